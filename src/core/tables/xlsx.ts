/**
 * Spreadsheets (.xlsx) without a library: a list of worksheets becomes the parts of a workbook, packed into
 * a zip archive. Texts stand in their cells, and no cell is a formula.
 */
import { CellFormats, type CellStyle } from './cellFormats.ts'
import { xmlText as escaped, SheetNames } from './sheetNames.ts'
import { type ZipEntry, zipStored } from './zip.ts'

export interface TextRun {
  text: string
  /** RRGGBB, with or without "#". */
  color?: string
  bold?: boolean
  italic?: boolean
}

export interface RichText {
  runs: readonly TextRun[]
}

export type CellValue = string | number | boolean | RichText | null | undefined
export type Cell = CellValue | { v: CellValue; style?: CellStyle }

export interface Worksheet {
  name: string
  rows?: readonly (readonly Cell[])[]
  /** In characters, from the first column on. */
  colWidths?: readonly number[]
  /** By their places from 0; the first row when absent. */
  boldRows?: readonly number[]
  /** Drop-down lists in the cells of a range such as "F6:F9". */
  validations?: readonly { sqref: string; list: readonly string[] }[]
}

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const SPREADSHEET = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
const DOCUMENT_LINKS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const CONTENT = 'application/vnd.openxmlformats'
const DEFAULT_WIDTH = 10

export function xlsxBytes(sheets: readonly Worksheet[]): Uint8Array<ArrayBuffer> {
  return zipStored(xlsxParts(sheets))
}

/** The parts of the workbook as path and text, in the order of the archive. */
export function xlsxParts(sheets: readonly Worksheet[]): [path: string, xml: string][] {
  const names = new SheetNames()
  const formats = new CellFormats()
  const listed = sheets.map(({ name }, i) => ({ name: names.take(name), number: i + 1 }))
  // Their cells say which formats the workbook has.
  const written = sheets.map((sheet) => worksheet(sheet, formats))
  const parts: ZipEntry[] = [
    ['[Content_Types].xml', contentTypes(listed.map(({ number }) => number))],
    ['_rels/.rels', relationships([['officeDocument', 'xl/workbook.xml']])],
    ['xl/workbook.xml', workbook(listed)],
    [
      'xl/_rels/workbook.xml.rels',
      relationships([
        ...listed.map(({ number }) => ['worksheet', `worksheets/sheet${number}.xml`] as const),
        ['styles', 'styles.xml'],
      ]),
    ],
    ['xl/styles.xml', `<styleSheet xmlns="${SPREADSHEET}">${formats.xml()}</styleSheet>`],
    ...written.map((xml, i): ZipEntry => [`xl/worksheets/sheet${i + 1}.xml`, xml]),
  ]
  return parts.map(([path, xml]) => [path, DECLARATION + xml])
}

function contentTypes(sheets: readonly number[]): string {
  const part = (path: string, kind: string) =>
    `<Override PartName="/xl/${path}" ContentType="${CONTENT}-officedocument.spreadsheetml.${kind}+xml"/>`
  return (
    `<Types xmlns="${PACKAGE}/content-types">` +
    `<Default Extension="rels" ContentType="${CONTENT}-package.relationships+xml"/>` +
    '<Default Extension="xml" ContentType="application/xml"/>' +
    part('workbook.xml', 'sheet.main') +
    part('styles.xml', 'styles') +
    sheets.map((number) => part(`worksheets/sheet${number}.xml`, 'worksheet')).join('') +
    '</Types>'
  )
}

function relationships(links: readonly (readonly [type: string, target: string])[]): string {
  const rows = links.map(
    ([type, target], i) =>
      `<Relationship Id="rId${i + 1}" Type="${DOCUMENT_LINKS}/${type}" Target="${target}"/>`,
  )
  return `<Relationships xmlns="${PACKAGE}/relationships">${rows.join('')}</Relationships>`
}

function workbook(sheets: readonly { name: string; number: number }[]): string {
  const rows = sheets.map(
    ({ name, number }) =>
      `<sheet name="${escaped(name)}" sheetId="${number}" r:id="rId${number}"/>`,
  )
  return (
    `<workbook xmlns="${SPREADSHEET}" xmlns:r="${DOCUMENT_LINKS}">` +
    `<sheets>${rows.join('')}</sheets></workbook>`
  )
}

function worksheet(sheet: Worksheet, formats: CellFormats): string {
  const { rows = [], colWidths = [], boldRows = [0], validations = [] } = sheet
  const columns = colWidths.map(
    (width, i) =>
      `<col min="${i + 1}" max="${i + 1}" width="${Number(width) || DEFAULT_WIDTH}" customWidth="1"/>`,
  )
  const bold = new Set(boldRows)
  const lines = rows.map((cells, row) => {
    const written = cells.map((cell, column) => {
      const place = colName(column) + (row + 1)
      const { v, style } = isStyled(cell) ? cell : { v: cell, style: undefined }
      const format = formats.indexOf({ ...style, bold: style?.bold ?? bold.has(row) })
      return cellXml(place, v, format)
    })
    return `<row r="${row + 1}">${written.join('')}</row>`
  })
  return (
    `<worksheet xmlns="${SPREADSHEET}">` +
    (columns.length ? `<cols>${columns.join('')}</cols>` : '') +
    `<sheetData>${lines.join('')}</sheetData>` +
    dropDowns(validations) +
    '</worksheet>'
  )
}

function isStyled(cell: Cell): cell is { v: CellValue; style?: CellStyle } {
  return typeof cell === 'object' && cell !== null && 'v' in cell
}

function cellXml(place: string, value: CellValue, format: number): string {
  const head = `<c r="${place}"${format ? ` s="${format}"` : ''}`
  if (isEmpty(value)) return format ? `${head}/>` : ''
  if (typeof value === 'number' && Number.isFinite(value)) return `${head}><v>${value}</v></c>`
  const text =
    typeof value === 'object' && value !== null
      ? value.runs.map(runXml).join('')
      : textXml(String(value))
  return `${head} t="inlineStr"><is>${text}</is></c>`
}

function isEmpty(value: CellValue): boolean {
  if (typeof value === 'object' && value !== null) return value.runs.every(({ text }) => !text)
  return value === null || value === undefined || value === ''
}

const textXml = (text: string) => `<t xml:space="preserve">${escaped(text)}</t>`

function runXml({ text, color, bold, italic }: TextRun): string {
  const flag = (name: string, on: boolean | undefined) =>
    on === undefined ? '' : `<${name}${on ? '' : ' val="0"'}/>`
  const hue = color?.replace(/^#/, '').toUpperCase()
  return (
    '<r><rPr><rFont val="Calibri"/>' +
    flag('b', bold) +
    flag('i', italic) +
    (hue ? `<color rgb="FF${hue}"/>` : '') +
    `<sz val="11"/></rPr>${textXml(text)}</r>`
  )
}

function dropDowns(validations: NonNullable<Worksheet['validations']>): string {
  if (!validations.length) return ''
  const rows = validations.map(
    ({ sqref, list }) =>
      '<dataValidation type="list" allowBlank="1" showInputMessage="1" showErrorMessage="1" ' +
      `sqref="${escaped(sqref)}"><formula1>${escaped(`"${list.join(',')}"`)}</formula1></dataValidation>`,
  )
  return `<dataValidations count="${rows.length}">${rows.join('')}</dataValidations>`
}

/** The letters of a column, counted from 0: A to Z, then AA. */
export function colName(index: number): string {
  const letter = String.fromCharCode(65 + (index % 26))
  return index < 26 ? letter : colName(Math.floor(index / 26) - 1) + letter
}
