/**
 * Writes a drawing as the text of an ASCII DXF file, release 2000. Entities are written first, since the
 * header, classes and tables depend on what they turned out to need.
 */
import { arrowEntities } from '../../dimension/arrows.ts'
import { isDimensionBlock } from '../../dimension/blockNames.ts'
import { docExtentsSteps } from '../../geometry/extents.ts'
import { ARROW_VARIABLES, CLOSED_FILLED } from '../../model/dimensionStyles.ts'
import { rootOf } from '../../model/document.ts'
import { freeNames, nameElsewhere, nameKey } from '../../model/names.ts'
import { drain, runSliced, type Steps } from '../../model/steps.ts'
import type { Block, Box, Document, Entity, WriteReport } from '../../model/types.ts'
import { layersElsewhere, restyledLayers } from '../../xref/layerLooks.ts'
import { blocksSection, EntityWriter, entitiesSection, planSheets } from './blocks.ts'
import { changesOfTables, namesakes } from './changes.ts'
import { classesSection, headerSection, SEED } from './header.ts'
import { keptRecordSteps, referredSteps } from './keptRecords.ts'
import { objectsSection } from './objects.ts'
import { Out, STYLE_MARK } from './output.ts'
import { tablesSection } from './tables.ts'
import { tieEntities } from './ties.ts'
import { keptTieSteps, unreadCounts, unwritable, type WriteOptions } from './unwritable.ts'
import { FIXED, hex, Writing } from './writing.ts'

/** The file's bytes in pieces, which a file or a Blob takes as they are: no text of the whole file is made. */
export type DxfPieces = Uint8Array<ArrayBuffer>[]

export interface SlicedWrite {
  signal?: { readonly aborted: boolean } | null
  sliceMs?: number
}

export function writeDxf(doc: Document, options: WriteOptions = {}): string {
  return drain(writeDxfSteps(doc, options))
}

/** The same text, written in slices. The document must not change until it is settled. */
export function writeDxfAsync(
  doc: Document,
  options: WriteOptions = {},
  slices: SlicedWrite = {},
): Promise<string> {
  return runWrite(writeDxfSteps(doc, options), slices)
}

export function writeDxfPieces(doc: Document, options: WriteOptions = {}): DxfPieces {
  return drain(piecesSteps(doc, options))
}

export function writeDxfPiecesAsync(
  doc: Document,
  options: WriteOptions = {},
  slices: SlicedWrite = {},
): Promise<DxfPieces> {
  return runWrite(piecesSteps(doc, options), slices)
}

function runWrite<Result>(
  steps: Steps<Result>,
  { signal = null, sliceMs = 30 }: SlicedWrite,
): Promise<Result> {
  const cancelMessage = 'Writing the DXF was cancelled.'
  return runSliced(steps, { budgetMs: sliceMs, signal, cancelMessage })
}

export function* writeDxfSteps(doc: Document, options: WriteOptions = {}): Steps<string> {
  const { pieces, report } = yield* writeSteps(doc, options)
  const decoder = new TextDecoder()
  const texts: string[] = []
  for (const piece of pieces) {
    texts.push(decoder.decode(piece))
    if (piece.length >= LONG_PIECE) yield
  }
  const text = texts.join('')
  rootOf(doc).lastWriteReport = report
  return text
}

function* piecesSteps(doc: Document, options: WriteOptions): Steps<DxfPieces> {
  const { pieces, report } = yield* writeSteps(doc, options)
  rootOf(doc).lastWriteReport = report
  return pieces
}

function* writeSteps(
  document: Document,
  options: WriteOptions,
): Steps<{ pieces: DxfPieces; report: WriteReport }> {
  const doc = rootOf(document)
  const writing = new Writing(doc, options)
  drawLayerHandles(writing)
  yield* gatherBlocks(writing)
  renameBlocks(writing)
  const images = writing.handle()
  const wipeoutVariables = writing.handle()

  const referred = yield* referredSteps(writing)
  const ties = yield* keptTieSteps(doc, options)
  tieEntities(writing, ties.held)
  const blocks = new Out()
  const entities = new Out()
  const writer = new EntityWriter(writing)
  yield* writer.blocks(blocks)
  yield* writer.list(entities, doc.entities, FIXED.modelRecord)
  const sheets = planSheets(writing)
  yield* writer.sheets(blocks, entities, sheets)
  const extents = yield* extentsSteps(writing)

  const o = new Out()
  headerSection(writing, o, extents)
  classesSection(writing, o)
  const { textStyles, layerStates } = tablesSection(writing, o, extents, sheets)
  blocksSection(writing, o, blocks)
  entitiesSection(o, entities)
  const kept = yield* keptRecordSteps(writing, sheets, referred)
  objectsSection(writing, o, sheets, { images, wipeoutVariables, layerStates }, kept)
  o.p(0, 'EOF')

  const pieces = o.pieces((name) => {
    if (name === SEED) return hex(writing.handleSeed)
    const style = textStyles.get(name.slice(STYLE_MARK.length)) ?? textStyles.get('STANDARD')
    return hex(style ?? 0)
  })
  finishReport(writing, ties.lost)
  return { pieces, report: writing.report }
}

const LONG_PIECE = 1 << 16
const BOXES_PER_STEP = 64

/** Pausing at every box would take longer than the boxes. */
function* extentsSteps({ doc, options, report }: Writing): Steps<Box | null> {
  const isWritten = (entity: Entity) => unwritable(entity, doc, options) === null
  const written = report.skipped.size ? { ...doc, entities: doc.entities.filter(isWritten) } : doc
  const boxes = docExtentsSteps(written)
  for (let count = 1; ; count++) {
    const step = boxes.next()
    if (step.done) return step.value
    if (count % BOXES_PER_STEP === 0) yield
  }
}

/**
 * Layers of external references come back with them. Only those shown otherwise here need a record, and those
 * frozen in a VIEWPORT, which names them by its handle.
 */
function drawLayerHandles(writing: Writing): void {
  const { doc, layerHandles, layerNames } = writing
  const add = (name: string) => {
    if (!layerHandles.has(name)) layerHandles.set(name, writing.handle())
  }
  for (const [name, layer] of doc.layers) {
    layerNames.set(nameKey(name), name)
    if (!layer.xrefDep) add(name)
  }
  const shared: string[][] = []
  for (const [key, namesakes] of layersElsewhere(doc)) {
    const [layer] = namesakes
    const kept = doc.referenceLayers?.get(key)
    if (namesakes.length === 1 && !layerNames.has(key)) {
      const name = nameElsewhere(layer.name)
      writing.layersElsewhere.set(name, layer)
      for (const each of [key, nameKey(layer.name)]) layerNames.set(each, name)
    } else if (kept) {
      if (!layerNames.has(key)) layerNames.set(key, kept.name)
      shared.push([kept.name, ...namesakes.map(({ name }) => name)])
    }
  }
  for (const { name } of restyledLayers(doc)) add(writing.layerName(name))
  for (const { entities } of doc.layouts ?? []) {
    for (const entity of entities) {
      if (entity.type !== 'VIEWPORT') continue
      for (const name of entity.frozen) if (name.includes('|')) add(writing.layerName(name))
    }
  }
  // One record can't tell of several layers: it stays as the file had it, and each has its own beside it.
  for (const names of shared) {
    const written = names.map((name) => writing.layerName(name))
    if (written.some((name) => layerHandles.has(name))) written.forEach(add)
  }
}

const LOOKED_PER_STEP = 1 << 14

/**
 * The drawing's blocks, and one for each arrowhead that is drawn here but named in the file. What a dimension
 * looked like before a change is only there for undo; a file would grow with every change.
 */
function* gatherBlocks(writing: Writing): Steps<void> {
  const { doc } = writing
  const blocks = [...doc.blocks.values()].filter(({ xrefDep }) => !xrefDep)
  const names = new Set(blocks.map(({ name }) => nameKey(name)))
  const addArrows = (variables: Readonly<Record<string, unknown>>, usual = '') => {
    for (const variable of ARROW_VARIABLES) {
      const name = variables[variable] === '' ? usual : variables[variable]
      if (typeof name !== 'string' || !name || names.has(nameKey(name))) continue
      names.add(nameKey(name))
      const arrow: Block = {
        name,
        base: { x: 0, y: 0 },
        entities: arrowEntities(name, { x: 0, y: 0 }, { x: 1, y: 0 }, 1),
      }
      blocks.push(arrow)
    }
  }
  let looked = 0
  const shown = new Set<string>()
  const lookAt = function* (entities: readonly Entity[]): Steps<void> {
    for (const entity of entities) {
      if ('block' in entity) shown.add(nameKey(entity.block))
      // A style says closed filled by naming no arrowhead; what is set besides it has to name it.
      if ('dimOverrides' in entity && entity.dimOverrides) {
        addArrows(entity.dimOverrides, CLOSED_FILLED)
      }
      if (++looked % LOOKED_PER_STEP === 0) yield
    }
  }
  for (const style of doc.dimStyles?.values() ?? []) addArrows(style)
  yield* lookAt(doc.entities)
  for (const { entities } of doc.blocks.values()) yield* lookAt(entities)
  for (const { entities } of doc.layouts ?? []) yield* lookAt(entities)
  for (const block of blocks) {
    if (shown.has(nameKey(block.name)) || !isDimensionBlock(block.name)) {
      writing.addBlockRecord(block)
    }
  }
}

/**
 * Blocks named *T belong to tables, which this release doesn't know; they become ordinary *U blocks. A bar in a
 * name would make a block part of an external reference, and of two names that differ only in letter case other
 * programs make one block.
 */
function renameBlocks(writing: Writing): void {
  const names = Array.from(writing.blockRecords.keys(), ({ name }) => name)
  let number = 1
  for (const name of names) {
    const used = /^\*U(\d+)$/i.exec(name)
    if (used) number = Math.max(number, Number(used[1]) + 1)
  }
  for (const name of names) {
    if (/^\*T/i.test(name)) writing.report.renamedBlocks.set(name, `*U${number++}`)
  }
  const { renamedBlocks } = writing.report
  const freeName = freeNames(names)
  for (const name of names) {
    if (name.includes('|')) renamedBlocks.set(name, freeName(name.replaceAll('|', '-')))
  }
  for (const name of namesakes(writing.blockRecords.keys())) {
    if (!renamedBlocks.has(name)) renamedBlocks.set(name, freeName(name))
  }
}

function finishReport({ doc, linetypes, report, changes }: Writing, lostTies: number): void {
  changesOfTables(doc, linetypes, changes.add)
  for (const [what, count] of unreadCounts(doc, lostTies)) report.skipped.set(what, count)
  report.notes = changes.notes
}
