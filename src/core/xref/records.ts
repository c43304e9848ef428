/**
 * External references: blocks that stand for another drawing file. While one is loaded its block holds
 * that drawing's model, and the layers, styles and blocks that came with it are named "<reference>|<name>". None
 * of that is saved but how the drawing shows the layers, and loading it is no change of the drawing.
 */
import { ATT_INVISIBLE, hasAttribute, isAttributeDefinition } from '../blocks/attributes.ts'
import { addBlock, addLayer, newDocument, ownLists, rootOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Tx } from '../model/session.ts'
import { drain, type Steps } from '../model/steps.ts'
import type {
  Block,
  Document,
  ExternalReference,
  InsertEntity,
  LackingReference,
  Layer,
} from '../model/types.ts'
import { partsOf } from '../objects/entityNames.ts'
import { type Content, ReferenceCopier, TABLES } from './content.ts'
import { keepLook, layerHere, withNewLook } from './layerLooks.ts'

export interface XrefBlock extends Block {
  xref: ExternalReference
}

export interface XrefRow {
  name: string
  path: string
  status: 'Unreferenced' | 'Loaded' | 'Unloaded' | 'Not found'
  block: XrefBlock
  /** How many INSERTs place it, and how large they show it. */
  inserts: number
  scales: ReadonlySet<number>
}

/** What was last loaded with each reference, beside the entities in its block. */
const contents = new WeakMap<ExternalReference, Content>()

export const isXref = (block: Block | undefined): block is XrefBlock => block?.xref !== undefined

/** The drawing's own references, not those that one of them brought in. */
export function ownXrefs(doc: Document): XrefBlock[] {
  return [...doc.blocks.values()].filter(isXref).filter(({ xrefDep }) => xrefDep === undefined)
}

/**
 * Those that are to be loaded: somebody placed them, and nobody unloaded them. Where the last INSERT was erased, the
 * block remains in the drawing and its file is of no use.
 */
export function wantedXrefs(doc: Document): XrefBlock[] {
  const own = ownXrefs(doc).filter(({ xref }) => xref.status !== 'unloaded')
  if (!own.length) return own
  const inserts = insertsByBlock(rootOf(doc))
  return own.filter(({ name }) => inserts.has(name))
}

export function listXrefs(doc: Document): XrefRow[] {
  const inserts = insertsByBlock(rootOf(doc))
  return [...doc.blocks.values()].filter(isXref).map((block) => {
    const { name, xref } = block
    const placed = inserts.get(name) ?? []
    const scales = new Set(placed.map(({ sx, sy }) => Math.sqrt(Math.abs(sx * sy))))
    const status = statusLabel(xref, placed.length)
    return { name, path: xref.path, status, block, inserts: placed.length, scales }
  })
}

function statusLabel({ status }: ExternalReference, inserts: number): XrefRow['status'] {
  if (!inserts) return 'Unreferenced'
  if (status === 'loaded') return 'Loaded'
  return status === 'unloaded' ? 'Unloaded' : 'Not found'
}

function insertsByBlock(doc: Document): Map<string, InsertEntity[]> {
  const inserts = new Map<string, InsertEntity[]>()
  const blocks = [...doc.blocks.values()].filter(({ xrefDep }) => xrefDep === undefined)
  for (const { entities } of [doc, ...blocks, ...(doc.layouts ?? [])]) {
    for (const entity of entities) {
      if (entity.type !== 'INSERT') continue
      const placed = inserts.get(entity.block)
      if (placed) placed.push(entity)
      else inserts.set(entity.block, [entity])
    }
  }
  return inserts
}

/** Takes the content out again; false when `name` is no external reference. */
export function unloadXref(
  doc: Document,
  name: string,
  status: ExternalReference['status'] = 'unloaded',
): boolean {
  const block = doc.blocks.get(name)
  if (!isXref(block)) return false
  takeOut(doc, (dependent) => dependent !== name)
  block.entities.length = 0
  block.xref.status = status
  delete block.xref.lacking
  delete block.xref.inner
  return true
}

/**
 * Takes out what came with references, but for what `stays`. Layers that something of the drawing's own lies
 * on remain with their linetypes, and how the others looked is remembered. True when something went.
 */
function takeOut(
  doc: Document,
  stays: (reference: string, table: keyof Content, key: string) => boolean,
): boolean {
  let known: InUse | null = null
  const inUse = () => (known ??= layersInUse(doc))
  let changed = false
  for (const table of TABLES) {
    const records = doc[table]
    for (const [key, record] of records ?? []) {
      const { xrefDep } = record
      if (xrefDep === undefined || stays(xrefDep, table, key)) continue
      if (table === 'layers') {
        keepLook(doc, record as Layer)
        if (inUse().layers.has(key)) continue
      }
      if (table === 'linetypes' && inUse().linetypes.has(key)) continue
      records?.delete(key)
      changed = true
    }
  }
  return changed
}

interface InUse {
  layers: ReadonlySet<string>
  linetypes: ReadonlySet<string>
}

/** The layers that the drawing's own objects lie on, and the linetypes of these layers. */
function layersInUse(doc: Document): InUse {
  const used = new Set<string>()
  for (const entities of ownLists(doc)) {
    for (const entity of entities) {
      used.add(entity.layer)
      for (const { layer } of partsOf(entity)) used.add(layer)
    }
  }
  const linetypes = Array.from(used, (name) => nameKey(doc.layers.get(name)?.linetype ?? ''))
  return { layers: used, linetypes: new Set(linetypes) }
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
  block = doc.blocks.get(name),
): Steps<XrefBlock> {
  if (!isXref(block)) throw new Error(`"${name}" is not an external reference`)
  const copier = new ReferenceCopier(name, source)
  const model = yield* copier.entities(source.entities)
  const blocks: Block[] = []
  for (const inner of source.blocks.values()) {
    // What a nested reference holds is here only when it was made a plain block before.
    if (inner.xref) continue
    const entities = yield* copier.entities(inner.entities)
    const { effectiveName } = inner
    blocks.push({
      name: `${name}|${inner.name}`,
      base: { ...inner.base },
      entities,
      xrefDep: name,
      ...(effectiveName ? { effectiveName: `${name}|${effectiveName}` } : {}),
    })
  }

  // Taken back while it was being read.
  if (doc.blocks.get(name)?.xref !== block.xref) return block
  unloadXref(doc, name)
  const { linetypes, textStyles, mlineStyles } = copier
  const content: Content = {
    linetypes,
    textStyles,
    mlineStyles,
    layers: new Map(),
    blocks: new Map(),
  }
  putAll(linetypes, doc.linetypes)
  putAll(textStyles, doc.textStyles)
  if (mlineStyles.size) {
    doc.mlineStyles ??= new Map()
    putAll(mlineStyles, doc.mlineStyles)
  }
  for (const layer of source.layers.values()) {
    if (layer.name === '0') continue
    const added = addLayer(
      doc,
      layerHere(doc, name, { ...layer, linetype: copier.linetype(layer.linetype) }),
    )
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
  const hasDashes = [...linetypes.values()].some(({ pattern }) => pattern.length > 0)
  block.xref.ltscale = hasDashes ? source.header.ltscale || 1 : undefined
  noteLacking(block.xref, [...missingFrom(source, block.xref), ...lackingIn(source)])
  return block
}

function putAll<Value>(source: ReadonlyMap<string, Value>, target: Map<string, Value>): void {
  for (const [key, value] of source) target.set(key, value)
}

export function noteLacking(xref: ExternalReference, lacking: LackingReference[]): void {
  if (lacking.length) xref.lacking = lacking
  else delete xref.lacking
}

/** The file itself, when its end was missing or some of its objects can't be shown. */
export function missingFrom(source: Document, { path }: { path: string }): LackingReference[] {
  const missing: LackingReference[] = []
  if (source.header.incomplete) missing.push({ path, status: 'cut' })
  const undrawn = undrawnIn(source)
  if (undrawn.size) missing.push({ path, status: 'undrawn', undrawn })
  return missing
}

/**
 * What was not read, objects of other programs that came without a picture, and attributes: only a block
 * placed within a drawing has texts for them.
 */
function undrawnIn({ skipped, entities, blocks }: Document): Map<string, number> {
  const undrawn = new Map(skipped)
  const attributes = entities.filter(
    (e) => isAttributeDefinition(e) && !(e.attdef.flags & ATT_INVISIBLE) && hasAttribute(e),
  )
  if (attributes.length) undrawn.set('ATTDEF', attributes.length)
  for (const holder of [{ entities }, ...blocks.values()]) {
    for (const entity of holder.entities) {
      if (entity.type !== 'PROXY' || entity.parts.length) continue
      undrawn.set(entity.name, (undrawn.get(entity.name) ?? 0) + 1)
    }
  }
  return undrawn
}

/** The references of a drawing that lack their content against its will, and those that do further down. */
export function lackingIn(source: Document): LackingReference[] {
  return wantedXrefs(source).flatMap(({ xref }) => {
    const { path, status, lacking = [] } = xref
    if (status === 'loaded') return lacking
    return status === 'unloaded' ? [] : [{ path, status }]
  })
}

/**
 * Undo and redo exchange references and layers, and know nothing of what was loaded since: this gives each
 * reference what came with it, and takes out that of references that are gone or unloaded. True when there was
 * something to do.
 */
export function matchContent(doc: Document): boolean {
  const holders = new Map<string, Content>()
  for (const { name, xref } of ownXrefs(doc)) {
    const content = xref.status === 'loaded' && contents.get(xref)
    if (content) holders.set(name, content)
  }
  let changed = takeOut(doc, (name, table, key) => holders.get(name)?.[table].has(key) === true)
  for (const content of holders.values()) {
    for (const table of ['linetypes', 'textStyles', 'mlineStyles', 'blocks'] as const) {
      if (!content[table].size) continue
      if (table === 'mlineStyles') doc.mlineStyles ??= new Map()
      if (putMissing<unknown>(content[table], doc[table] as Map<string, unknown>)) changed = true
    }
    for (const [name, latest] of content.layers) {
      const shown = doc.layers.get(name)
      const known = shown ?? doc.referenceLayers?.get(nameKey(name))
      const layer = known ? withNewLook(known, latest) : latest
      if (layer === shown) continue
      doc.layers.set(name, layer)
      changed = true
    }
  }
  return changed
}

function putMissing<Value>(source: ReadonlyMap<string, Value>, target: Map<string, Value>) {
  let changed = false
  for (const [key, value] of source) {
    if (target.get(key) === value) continue
    target.set(key, value)
    changed = true
  }
  return changed
}

/** A block name made from a file's name that no block has, whatever the letter case. */
export function uniqueXrefName(doc: Document, fileName: string): string {
  const file = fileName.slice(fileName.search(/[^\\/]*$/))
  const plain = file.replace(/\.[^.]*$/, '').replace(/[<>/\\:;?*|,="`]/g, '_')
  const stem = nameKey(plain.trim()) || 'XREF'
  const taken = new Set(Array.from(doc.blocks.keys(), nameKey))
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
  addBlock(scratch, name).xref = { path, status: 'pending' }
  const block = loadXref(scratch, name, source, resolvedPath)
  const { root } = tx
  if (scratch.mlineStyles && !root.mlineStyles) tx.set(root, 'mlineStyles', new Map())
  for (const table of ['linetypes', 'textStyles', 'mlineStyles'] as const) {
    const target = root[table] as Map<string, unknown>
    for (const [key, record] of scratch[table] ?? []) {
      if (record.xrefDep) tx.set(target, key, record)
    }
  }
  for (const layer of scratch.layers.values()) if (layer.xrefDep) tx.layer(layer.name, layer)
  for (const inner of scratch.blocks.values()) if (inner.xrefDep) tx.block(inner.name, inner)
  tx.block(name, block)
  return block
}
