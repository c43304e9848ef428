/**
 * Reads a DXF file into a document. The sections are read in the order in which they need each other,
 * whatever their order in the file.
 */
import { currentDimStyle, resolveDimStyle } from '../../model/dimensionStyles.ts'
import { newDocument } from '../../model/document.ts'
import { CodedError } from '../../model/errors.ts'
import { drain, type Steps } from '../../model/steps.ts'
import type { Document } from '../../model/types.ts'
import { viewFromDxf, viewKey } from '../../model/views.ts'
import { mtextPlain } from '../../text/mtext.ts'
import { utf8Decoder } from '../encoding.ts'
import { type Sections, sections } from '../records.ts'
import { type TokenStream, tokenizeDxf } from '../tokens.ts'
import { nameDynamicBlocks, readBlocks } from './blockDefinitions.ts'
import { applyDrawOrder } from './drawOrder.ts'
import { entityListSteps } from './entities/entityLoop.ts'
import { drawMissingPictures, noteBlockNames } from './entities/missingPictures.ts'
import { drawMovedPictures, noteMovedPictures } from './entities/movedPictures.ts'
import { footprint } from './footprint.ts'
import { readHeaderSection } from './header.ts'
import { ClipObjects } from './insertClips.ts'
import { assembleLayouts, readDefinitions } from './objects.ts'
import { completeOldStyles } from './oldDimensionStyles.ts'
import { readProperties } from './properties.ts'
import { ReadContext } from './readContext.ts'
import { decodedTags, readTables } from './tables.ts'

export interface ReadOptions {
  /** Gets the share of the work that is done, 0 to 1. */
  onProgress?: ((fraction: number) => void) | null
  /**
   * Gets the document once everything that the entities of model space refer to is in it. They follow in
   * their final order. Not called for a file that puts its entities into an order at its end.
   */
  onModelSpace?: ((doc: Document) => void) | null
  /**
   * Gets the memory that the entities will take, in bytes, before any is made; and the most that is taken while
   * they go on to another thread, where some are there twice. Ends the reading by throwing.
   */
  onFootprint?: ((bytes: number, atMost: number) => void) | null
}

export function readDxf(bytes: Uint8Array, options: ReadOptions = {}): Document {
  return drain(readDxfSteps(bytes, options))
}

/** Reads a file, pausing now and then while the entities of model space come in. */
export function* readDxfSteps(bytes: Uint8Array, options: ReadOptions = {}): Steps<Document> {
  const { onProgress } = options
  if (!onProgress) return yield* parse(tokenizeDxf(bytes), null, options)
  const tk = tokenizeDxf(bytes, { onProgress: (fraction) => onProgress(fraction / 2) })
  let reported = 0.5
  const tick = (pair: number) => {
    // Sections may be read out of their order in the file; progress never goes back.
    reported = Math.max(reported, 0.5 + pair / tk.count / 2)
    onProgress(reported)
  }
  const doc = yield* parse(tk, tick, options)
  onProgress(1)
  return doc
}

/** Reads a DXF file that is a text already. */
export function parseDxf(text: string): Document {
  return drain(parseDxfSteps(text))
}

export function* parseDxfSteps(text: string): Steps<Document> {
  const tk = tokenizeDxf(new TextEncoder().encode(text), { decoder: utf8Decoder() })
  return yield* parse(tk, null)
}

/** The display string of a text value from a file. */
export function plainText(raw: string): string {
  return mtextPlain(raw)
}

function* parse(
  tk: TokenStream,
  tick: ((pair: number) => void) | null,
  { onModelSpace, onFootprint }: ReadOptions = {},
): Steps<Document> {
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

  for (const part of parts('HEADER')) readHeaderSection(tk, part, doc)
  readProperties(tk, parts('HEADER'), context)
  const tables = readTables(tk, parts('TABLES'), context)
  const objects = parts('OBJECTS')
  const { orderTables, keeper } = readDefinitions(tk, objects, tables.layerDictionary, context)
  if (onFootprint) {
    const blocks = footprint(tk, parts('BLOCKS'))
    const whole = blocks + footprint(tk, parts('ENTITIES'))
    onFootprint(whole, whole + (orderTables.length ? whole : blocks))
  }
  noteBlockNames(tk, parts('BLOCKS'), context)
  noteMovedPictures(tk, [...parts('BLOCKS'), ...parts('ENTITIES')], context)
  for (const part of parts('BLOCKS')) readBlocks(tk, part, context)
  drawMovedPictures(context)
  completeOldStyles(tk, { header: parts('HEADER'), entities: parts('ENTITIES') }, context)
  drawMissingPictures(tk, parts('ENTITIES'), context)
  if (doc.header.dimVariables) {
    doc.header.dimVariablesStyle = { ...resolveDimStyle(doc, currentDimStyle(doc)) }
  }
  nameDynamicBlocks(tables, context)
  if (!orderTables.length) onModelSpace?.(doc)
  for (const part of parts('ENTITIES')) yield* entityListSteps(tk, part, doc.entities, context)
  assembleLayouts(tk, objects, context, parts('HEADER'))
  keeper?.keep(parts('TABLES'))
  context.ties.finish(context)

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
