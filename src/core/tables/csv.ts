/** The CSV files of the program, made for spreadsheets: any text reads well there and none is run. */

export type CsvValue = string | number | null | undefined

/** Tells a spreadsheet that the file is UTF-8. */
const BYTE_ORDER_MARK = '\uFEFF'

export function csvCell(value: CsvValue): string {
  if (typeof value === 'number') return String(value)
  const text = String(value ?? '')
  // A spreadsheet would take such a text for a formula.
  const guarded = /^[=+\-@\t\r]/.test(text) ? `'${text}` : text
  return /[",\r\n]/.test(guarded) ? `"${guarded.replaceAll('"', '""')}"` : guarded
}

export function csvText(header: readonly string[], rows: readonly (readonly CsvValue[])[]): string {
  const lines = [header, ...rows].map((row) => `${row.map(csvCell).join(',')}\r\n`)
  return BYTE_ORDER_MARK + lines.join('')
}
