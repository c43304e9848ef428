/** What is kept about how a drawing came from a DWG, and how the window tells it. */
import type { DwgConversion } from '../../../src/api/contract.ts'
import type { Document } from '../../../src/core/model/types.ts'
import { counted, grouped } from '../../dialogs/counted.ts'

export type DwgConverter = 'ODA' | 'LibreDWG'

export interface ConversionRecord {
  converter: DwgConverter
  errorCount: number
  log: string
  /** How many objects the converted drawing held. */
  objects: number
  /** Object types that were read but can't be shown, with their counts. */
  skipped: Map<string, number>
  /** The version code the DWG begins with; empty when unknown. */
  dwgHeader: string
}

/** Where nobody knows what is in a DWG, a larger one that turns out empty was not converted. */
export const EMPTY_DWG_MIN = 100 * 1024

const ODA_INSTALL = 'Install the free ODA File Converter and Quillmere will use it automatically.'
export const TRY_DXF = 'Try opening it in your CAD program and saving it as DXF.'

const LOG_LINES = 20

export function converterOf(answer: Partial<DwgConversion>): DwgConverter {
  return answer.converter === 'ODA' || answer.engine === 'oda' ? 'ODA' : 'LibreDWG'
}

/** Objects in the model and on the layouts; the views on a layout are no objects of their own. */
export function objectsRead(doc: Document): number {
  let count = doc.entities.length
  for (const { entities } of doc.layouts ?? []) {
    for (const { type } of entities) if (type !== 'VIEWPORT') count++
  }
  return count
}

/** Whether the objects of a DWG were lost on the way. `isEmptyDwg`: whether it had none, if that is known. */
export function isEmptyConversion(dwgSize: number, doc: Document, isEmptyDwg?: boolean): boolean {
  if (objectsRead(doc) > 0) return false
  return isEmptyDwg === undefined ? dwgSize > EMPTY_DWG_MIN : !isEmptyDwg && !doc.skipped.size
}

export function emptyConversionText(
  dwgSize: number,
  { converter, errorCount, log }: ConversionRecord,
): string {
  const isOda = converter === 'ODA'
  const who = isOda ? 'The ODA File Converter' : 'The built-in converter'
  const errors = errorCount
    ? ` and reported ${counted(errorCount, 'error', grouped(errorCount))}`
    : ''
  const hint = isOda ? TRY_DXF : ODA_INSTALL
  return (
    `${who} produced an incomplete drawing from this DWG: the ${sizeText(dwgSize)} file read as a ` +
    `drawing with no objects${errors}. It was not opened, so that you do not work on a drawing with ` +
    `missing objects. ${hint}${isOda ? '' : logTail(log)}`
  )
}

/** The log in brackets, which the window splits off again: no bracket within may end it early. */
function logTail(log: string): string {
  const lines = log.split(/\r?\n/).filter((line) => line.trim())
  if (!lines.length) return ''
  const text = lines.slice(0, LOG_LINES).join('\n')
  return ` [${text.replaceAll('[', '(').replaceAll(']', ')')}]`
}

function sizeText(bytes: number): string {
  const mebibyte = 1024 * 1024
  return bytes >= mebibyte
    ? `${(bytes / mebibyte).toFixed(1)} MB`
    : `${Math.round(bytes / 1024)} KB`
}

/** The status bar's note on the conversion, and its tooltip. */
export function conversionSummary(conversion: ConversionRecord): { text: string; title: string } {
  const { converter, errorCount, log, objects, skipped } = conversion
  const isOda = converter === 'ODA'
  const name = isOda ? 'ODA File Converter' : 'LibreDWG'
  const found = errorCount
    ? counted(errorCount, 'converter error', grouped(errorCount))
    : 'no converter errors'
  const types = [...skipped].map(([type, count]) => `${grouped(count)} ${type}`)
  const lines = [
    `Converted from DWG with ${name}.`,
    `Objects read: ${grouped(objects)}.`,
    `Object types not shown: ${types.join(', ') || 'none'}.`,
    ...(isOda ? [] : [`Converter errors: ${grouped(errorCount)}.`]),
    'Click for the converter log.',
  ]
  const text = isOda ? (log.trim() ? 'log' : 'no messages') : found
  return { text: `${name} · ${text}`, title: lines.join('\n') }
}
