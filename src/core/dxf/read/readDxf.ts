/**
 * Reads a DXF file into a document. The sections are read in the order in which they need each other,
 * whatever their order in the file.
 */
import { newDocument } from '../../model/document.ts'
import { CodedError } from '../../model/errors.ts'
import type { Document } from '../../model/types.ts'
import { viewFromDxf, viewKey } from '../../model/views.ts'
import { mtextPlain } from '../../text/mtext.ts'
import { utf8Decoder } from '../encoding.ts'
import { type Sections, sections, type TokenStream, tokenizeDxf } from '../records.ts'
import { nameDynamicBlocks, readBlocks } from './blockDefinitions.ts'
import { applyDrawOrder } from './drawOrder.ts'
import { readEntityList } from './entityLoop.ts'
import { readHeader } from './header.ts'
import { ClipObjects } from './insertClips.ts'
import { assembleLayouts, readDefinitions } from './objects.ts'
import { ReadContext } from './readContext.ts'
import { decodedTags, readTables } from './tables.ts'

export { decodeDxfBytes } from '../records.ts'
export { normHandle, XDATA_APPS } from './readContext.ts'

export interface ReadOptions {
  /** Gets the share of the work that is done, 0 to 1. */
  onProgress?: ((fraction: number) => void) | null
}

export function readDxf(bytes: Uint8Array, { onProgress }: ReadOptions = {}): Document {
  if (!onProgress) return parse(tokenizeDxf(bytes), null)
  const tk = tokenizeDxf(bytes, { onProgress: (fraction) => onProgress(fraction / 2) })
  let reported = 0.5
  const doc = parse(tk, (pair) => {
    // Sections may be read out of their order in the file; progress never goes back.
    reported = Math.max(reported, 0.5 + pair / tk.count / 2)
    onProgress(reported)
  })
  onProgress(1)
  return doc
}

/** Reads a DXF file that is a text already. */
export function parseDxf(text: string): Document {
  return parse(tokenizeDxf(new TextEncoder().encode(text), { decoder: utf8Decoder() }), null)
}

/** The display string of a text value from a file. */
export function plainText(raw: string): string {
  return mtextPlain(raw)
}

function parse(tk: TokenStream, tick: ((pair: number) => void) | null): Document {
  const found = sections(tk)
  const parts = (name: string) => found.ranges.get(name) ?? []
  if (!['HEADER', 'TABLES', 'ENTITIES'].some((name) => found.ranges.has(name))) {
    throw new CodedError(
      'This file does not look like a DXF drawing (no HEADER, TABLES or ENTITIES section).',
      'BAD_DXF',
    )
  }
  const doc = newDocument()
  const context = new ReadContext(doc, new ClipObjects(tk.count), tick)

  for (const part of parts('HEADER')) readHeader(tk, part, doc)
  const tables = readTables(tk, parts('TABLES'), context)
  const objects = parts('OBJECTS')
  const orderTables = readDefinitions(tk, objects, tables.layerDictionary, context)
  for (const part of parts('BLOCKS')) readBlocks(tk, part, context)
  nameDynamicBlocks(tables, context)
  for (const part of parts('ENTITIES')) readEntityList(tk, part, doc.entities, context)
  assembleLayouts(tk, objects, context)

  const layouts = doc.layouts ?? []
  for (const record of tables.views) {
    const view = viewFromDxf(decodedTags(record), layouts)
    if (!view) continue
    doc.views ??= new Map()
    doc.views.set(viewKey(view.name), view)
  }
  applyDrawOrder(orderTables, context)

  if (context.errors.length) doc.header.readErrors = context.errors
  if (tk.repaired) doc.header.repairedValues = tk.repaired
  noteIfCutShort(tk, found, doc)
  return doc
}

/** A file that ends early is still worth opening, but whoever opens it must know. */
function noteIfCutShort(tk: TokenStream, { unterminated }: Sections, doc: Document): void {
  const last = tk.codes.lastIndexOf(0)
  const hasEnd = last >= 0 && tk.val(last).trim() === 'EOF'
  if (hasEnd && unterminated === undefined) return
  let objects = doc.entities.length
  for (const { entities } of doc.layouts ?? []) {
    for (const { type } of entities) if (type !== 'VIEWPORT') objects++
  }
  doc.header.incomplete = { section: unterminated ?? null, objects }
}
