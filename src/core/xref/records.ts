/**
 * External references: blocks that stand for another drawing file. While one is loaded its block holds
 * that drawing's model, and the layers and blocks that came with it are named "<reference>|<name>". None
 * of that is saved but how the drawing shows the layers, and loading it is no change of the drawing.
 */
import { addBlock, addLayer, newDocument, rootOf } from '../model/document.ts'
import type { Tx } from '../model/session.ts'
import { drain, type Steps } from '../model/steps.ts'
import type {
  Block,
  Document,
  Entity,
  ExternalReference,
  LackingReference,
  Layer,
} from '../model/types.ts'
import { withLayerNames } from '../objects/proxyNames.ts'
import { keepLooks, layerHere } from './layerLooks.ts'

export { type PathRules, xrefCandidates } from './candidates.ts'

export interface XrefBlock extends Block {
  xref: ExternalReference
}

export interface XrefRow {
  name: string
  path: string
  status: 'Unreferenced' | 'Loaded' | 'Unloaded' | 'Not found'
  block: XrefBlock
  /** How many INSERTs place it. */
  inserts: number
}

interface Content {
  layers: Map<string, Layer>
  blocks: Map<string, Block>
}

/** What was last loaded with each reference, beside the entities in its block. */
const contents = new WeakMap<ExternalReference, Content>()

/** Entities copied between two pauses. */
const COPY_TICK = 5000

const isXref = (block: Block | undefined): block is XrefBlock => block?.xref !== undefined

/** The drawing's own references, not those that one of them brought in. */
export function ownXrefs(doc: Document): XrefBlock[] {
  return [...doc.blocks.values()].filter(isXref).filter(({ xrefDep }) => xrefDep === undefined)
}

export function listXrefs(doc: Document): XrefRow[] {
  const inserts = insertCounts(rootOf(doc))
  return [...doc.blocks.values()].filter(isXref).map((block) => {
    const { name, xref } = block
    const count = inserts.get(name) ?? 0
    return { name, path: xref.path, status: statusLabel(xref, count), block, inserts: count }
  })
}

function statusLabel({ status }: ExternalReference, inserts: number): XrefRow['status'] {
  if (!inserts) return 'Unreferenced'
  if (status === 'loaded') return 'Loaded'
  return status === 'unloaded' ? 'Unloaded' : 'Not found'
}

function insertCounts(doc: Document): Map<string, number> {
  const counts = new Map<string, number>()
  const blocks = [...doc.blocks.values()].filter(({ xrefDep }) => xrefDep === undefined)
  for (const { entities } of [doc, ...blocks, ...(doc.layouts ?? [])]) {
    for (const entity of entities) {
      if (entity.type !== 'INSERT') continue
      counts.set(entity.block, (counts.get(entity.block) ?? 0) + 1)
    }
  }
  return counts
}

/** Takes the content out again; false when `name` is no external reference. */
export function unloadXref(
  doc: Document,
  name: string,
  status: ExternalReference['status'] = 'unloaded',
): boolean {
  const block = doc.blocks.get(name)
  if (!isXref(block)) return false
  keepLooks(doc, name)
  for (const table of [doc.layers, doc.blocks]) {
    for (const [key, { xrefDep }] of table) if (xrefDep === name) table.delete(key)
  }
  block.entities.length = 0
  block.xref.status = status
  delete block.xref.lacking
  return true
}

/** Puts the model of another drawing into the block, in place of what was loaded before. */
export function loadXref(
  doc: Document,
  name: string,
  source: Document,
  resolvedPath?: string | null,
): XrefBlock {
  return drain(loadXrefSteps(doc, name, source, resolvedPath))
}

/** The same in steps. The drawing changes only with the last one. */
export function* loadXrefSteps(
  doc: Document,
  name: string,
  source: Document,
  resolvedPath?: string | null,
): Steps<XrefBlock> {
  const block = doc.blocks.get(name)
  if (!isXref(block)) throw new Error(`"${name}" is not an external reference`)
  const styles = sameMlineStyles(source, doc)
  const model = yield* copySteps(source.entities, name, styles)
  const blocks: Block[] = []
  for (const inner of source.blocks.values()) {
    // What a nested reference holds is here only when it was made a plain block before.
    if (inner.xref) continue
    const entities = yield* copySteps(inner.entities, name, styles)
    const { effectiveName } = inner
    blocks.push({
      name: `${name}|${inner.name}`,
      base: { ...inner.base },
      entities,
      xrefDep: name,
      ...(effectiveName ? { effectiveName: `${name}|${effectiveName}` } : {}),
    })
  }

  unloadXref(doc, name)
  const content: Content = { layers: new Map(), blocks: new Map() }
  for (const layer of source.layers.values()) {
    if (layer.name === '0') continue
    const added = addLayer(doc, layerHere(doc, name, layer))
    content.layers.set(added.name, added)
  }
  for (const inner of blocks) {
    doc.blocks.set(inner.name, inner)
    content.blocks.set(inner.name, inner)
  }
  contents.set(block.xref, content)
  for (const entity of model) block.entities.push(entity)
  block.xref.status = 'loaded'
  if (resolvedPath) block.xref.resolved = resolvedPath
  noteLacking(block.xref, lackingIn(source))
  return block
}

export function noteLacking(xref: ExternalReference, lacking: LackingReference[]): void {
  if (lacking.length) xref.lacking = lacking
  else delete xref.lacking
}

/** The references of a drawing without their content, and those that are missing further down. */
export function lackingIn(source: Document): LackingReference[] {
  return ownXrefs(source).flatMap(({ xref }) => {
    const { path, status, lacking = [] } = xref
    if (status === 'loaded') return lacking
    return [{ path, status: status === 'unloaded' ? 'pending' : status }]
  })
}

/** Styles are those of the drawing itself, found by their names; a multiline names its own by a handle of its file. */
function sameMlineStyles(source: Document, doc: Document): ReadonlyMap<string, string> {
  const byName = new Map<string, string>()
  for (const [handle, style] of doc.mlineStyles ?? []) byName.set(style.name.toLowerCase(), handle)
  const same = new Map<string, string>()
  for (const [handle, style] of source.mlineStyles ?? []) {
    same.set(handle, byName.get(style.name.toLowerCase()) ?? '')
  }
  return same
}

function* copySteps(
  entities: readonly Entity[],
  name: string,
  mlineStyles: ReadonlyMap<string, string>,
): Steps<Entity[]> {
  const copies: Entity[] = []
  for (const entity of entities) {
    const copy = copyInto(name, entity)
    if (copy.type === 'MLINE') copy.styleH = mlineStyles.get(copy.styleH) ?? ''
    copies.push(copy)
    if (copies.length % COPY_TICK === 0) yield
  }
  return copies
}

/** Entities are values, so all that isn't renamed can be shared with the original. */
function copyInto(name: string, entity: Entity): Entity {
  const copy = { ...entity }
  const layerOf = (layer: string) => (!layer || layer === '0' ? '0' : `${name}|${layer}`)
  copy.layer = layerOf(entity.layer)
  if (copy.type === 'PROXY') Object.assign(copy, withLayerNames(copy, layerOf))
  // Also when there is no such block: the drawing's own block of that name is another one.
  if ((copy.type === 'INSERT' || copy.type === 'DIMENSION') && copy.block) {
    copy.block = `${name}|${copy.block}`
  }
  if (copy.type === 'INSERT' && copy.attribs) {
    copy.attribs = copy.attribs.map((attribute) => copyInto(name, attribute) as typeof attribute)
  }
  return copy
}

/**
 * Undo and redo exchange references, and know nothing of what was loaded since: this gives each the
 * layers and blocks that came with it, and takes out those of references that are gone or unloaded. True
 * when there was something to do.
 */
export function matchContent(doc: Document): boolean {
  let changed = false
  const holders = new Map<string, Content>()
  for (const { name, xref } of ownXrefs(doc)) {
    const content = xref.status === 'loaded' && contents.get(xref)
    if (content) holders.set(name, content)
  }
  for (const table of ['layers', 'blocks'] as const) {
    for (const [name, { xrefDep }] of doc[table]) {
      if (xrefDep === undefined || holders.get(xrefDep)?.[table].has(name)) continue
      doc[table].delete(name)
      changed = true
    }
  }
  for (const { layers, blocks } of holders.values()) {
    for (const [name, layer] of layers) {
      if (doc.layers.has(name)) continue
      doc.layers.set(name, layer)
      changed = true
    }
    for (const [name, block] of blocks) {
      if (doc.blocks.get(name) === block) continue
      doc.blocks.set(name, block)
      changed = true
    }
  }
  return changed
}

/** A block name made from a file's name that no block has, whatever the letter case. */
export function uniqueXrefName(doc: Document, fileName: string): string {
  const file = fileName.slice(fileName.search(/[^\\/]*$/))
  const stem =
    file
      .replace(/\.[^.]*$/, '')
      .replace(/[<>/\\:;?*|,="`]/g, '_')
      .trim()
      .toUpperCase() || 'XREF'
  const taken = new Set(Array.from(doc.blocks.keys(), (name) => name.toUpperCase()))
  let name = stem
  for (let number = 2; taken.has(name); number++) name = `${stem}_${number}`
  return name
}

/** Adds a reference with its content; the caller's transaction also places it. */
export function attachXref(
  tx: Tx,
  name: string,
  path: string,
  source: Document,
  resolvedPath?: string | null,
): Block {
  const scratch = newDocument()
  scratch.mlineStyles = tx.doc.mlineStyles
  addBlock(scratch, name).xref = { path, status: 'pending' }
  const block = loadXref(scratch, name, source, resolvedPath)
  for (const layer of scratch.layers.values()) if (layer.xrefDep) tx.layer(layer.name, layer)
  for (const inner of scratch.blocks.values()) if (inner.xrefDep) tx.block(inner.name, inner)
  tx.block(name, block)
  return block
}
