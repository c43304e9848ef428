/** The CSV files of the program, made for spreadsheets: any text reads well there and none is run. */

export type CsvValue = string | number | null | undefined

/** Tells a spreadsheet that the file is UTF-8. */
const BYTE_ORDER_MARK = '\uFEFF'

/**
 * Where a spreadsheet would take what follows for a formula. Where decimals have a comma, it divides the file
 * at semicolons and pays no heed to quotes within such a cell, so that one can begin in the middle of a text.
 */
const FORMULA =
  /^(?=[=+\-@\t\r])|(?<=[;\t])(?=[=+\-@])|(?<=[\r\n])(?=[=+\-@][^;"\t\r\n]*[;"\t\r\n])/g

export function csvCell(value: CsvValue): string {
  if (typeof value === 'number') return String(value)
  const text = String(value ?? '')
  const guarded = text.replace(FORMULA, "'")
  return /[",\r\n]/.test(guarded) ? `"${guarded.replaceAll('"', '""')}"` : guarded
}

export function csvText(header: readonly string[], rows: readonly (readonly CsvValue[])[]): string {
  const lines = [header, ...rows].map((row) => `${row.map(csvCell).join(',')}\r\n`)
  return BYTE_ORDER_MARK + lines.join('')
}
