/**
 * PURGE: finds the blocks, layers, linetypes and styles that nothing refers to, and removes them. What
 * goes is planned first, so that a person can see and choose.
 */
import { retireBlockNames } from '../dimension/blockNames.ts'
import { currentDimStyle } from '../model/dimensionStyles.ts'
import { nameKey } from '../model/names.ts'
import type { Session } from '../model/session.ts'
import type {
  Block,
  DimensionOverrides,
  Document,
  Entity,
  KeptName,
  Layout,
} from '../model/types.ts'
import {
  type NamedTable,
  namesIn,
  namesInLinetype,
  namesInVariables,
  partsOf,
  type TellName,
} from '../objects/entityNames.ts'
import { mtextPlain } from '../text/mtext.ts'

export const KINDS = ['Blocks', 'Layers', 'Linetypes', 'Text styles', 'Dimension styles'] as const
export type Kind = (typeof KINDS)[number]

export interface PurgeItem {
  kind: Kind
  name: string
}

export interface CurrentProperties {
  currentLayer?: string
  currentLinetype?: string
}

export interface Cleanup {
  owner: Document | Layout | Block
  /** What stays. */
  entities: Entity[]
  removed: number
}

/** Takes down one use of a name. */
type Use = (kind: Kind, name: string | undefined) => void
/** How often each name is in use, folded. */
type Usage = Record<Kind, Map<string, number>>
type Names = Record<Kind, string[]>

function perKind<Value>(make: (kind: Kind) => Value): Record<Kind, Value> {
  return Object.fromEntries(KINDS.map((kind) => [kind, make(kind)])) as Record<Kind, Value>
}

const KIND_OF: Readonly<Record<NamedTable, Kind | null>> = {
  blocks: 'Blocks',
  layers: 'Layers',
  linetypes: 'Linetypes',
  textStyles: 'Text styles',
  dimStyles: 'Dimension styles',
  mlineStyles: null,
}

/** What records kept for other programs refer to stays, too. */
const KIND_OF_RECORD: Readonly<Record<KeptName, Kind | null>> = {
  BLOCK_RECORD: 'Blocks',
  LAYER: 'Layers',
  LTYPE: 'Linetypes',
  STYLE: 'Text styles',
  DIMSTYLE: 'Dimension styles',
  LAYOUT: null,
  SHEET: null,
}

const telling =
  (use: Use): TellName =>
  (table, name) => {
    const kind = KIND_OF[table]
    if (kind) use(kind, name)
  }

function useVariables(variables: DimensionOverrides, use: Use): void {
  namesInVariables(variables, telling(use))
}

function useEntities(entities: readonly Entity[], use: Use): void {
  const tell = telling(use)
  for (const entity of entities) {
    namesIn(entity, tell)
    for (const part of partsOf(entity)) namesIn(part, tell)
  }
}

/** The names in use; one counts wherever it stands, also in a block that nothing inserts. */
function usage(doc: Document): Usage {
  const used: Usage = perKind(() => new Map())
  const use: Use = (kind, name) => {
    if (!name) return
    const key = nameKey(name)
    used[kind].set(key, (used[kind].get(key) ?? 0) + 1)
  }
  const owners = [doc, ...(doc.layouts ?? []), ...doc.blocks.values()]
  for (const { entities } of owners) useEntities(entities, use)
  // A dynamic block stands in the drawing by its shapes.
  for (const { effectiveName } of doc.blocks.values()) use('Blocks', effectiveName)
  for (const layer of doc.layers.values()) use('Linetypes', layer.linetype)
  for (const linetype of doc.linetypes.values()) namesInLinetype(linetype, telling(use))
  for (const style of doc.mlineStyles?.values() ?? []) {
    for (const element of style.elements) use('Linetypes', element.linetype)
  }
  for (const style of doc.dimStyles?.values() ?? []) useVariables(style, use)
  for (const target of doc.kept?.targets ?? []) {
    const kind = 'name' in target && KIND_OF_RECORD[target.kind]
    if (kind) use(kind, target.name)
  }
  use('Dimension styles', currentDimStyle(doc))
  return used
}

function isProtected(doc: Document, kind: Kind, name: string, current: CurrentProperties): boolean {
  if (name.includes('|')) return true
  const is = (...names: (string | undefined)[]) =>
    names.some((other) => other !== undefined && nameKey(other) === nameKey(name))
  switch (kind) {
    case 'Blocks': {
      const block = doc.blocks.get(name)
      return /^[*$](model|paper)_space/i.test(name) || !!block?.xref || !!block?.xrefDep
    }
    case 'Layers':
      return is('0', 'DEFPOINTS', current.currentLayer ?? '0') || !!doc.layers.get(name)?.xrefDep
    case 'Linetypes':
      return is('CONTINUOUS', 'BYLAYER', 'BYBLOCK', current.currentLinetype)
    case 'Text styles':
      return is('STANDARD')
    case 'Dimension styles':
      return is('STANDARD', currentDimStyle(doc))
  }
}

/** The names of the file's style table, then of the styles that were read, each once. */
function drawingDimStyleNames(doc: Document): string[] {
  const names = new Map<string, string>()
  for (const name of [...(doc.header.dimStyles ?? []), ...(doc.dimStyles?.keys() ?? [])]) {
    if (!names.has(nameKey(name))) names.set(nameKey(name), name)
  }
  return [...names.values()]
}

function tableOf(doc: Document, kind: Exclude<Kind, 'Dimension styles'>): Map<string, unknown> {
  switch (kind) {
    case 'Blocks':
      return doc.blocks
    case 'Layers':
      return doc.layers
    case 'Linetypes':
      return doc.linetypes
    case 'Text styles':
      return doc.textStyles
  }
}

function namesOf(doc: Document, kind: Kind): string[] {
  return kind === 'Dimension styles' ? drawingDimStyleNames(doc) : [...tableOf(doc, kind).keys()]
}

/** What could go now, sorted by name. `doc` is the whole drawing. */
export function purgeable(doc: Document, current: CurrentProperties = {}): Names {
  return unusedNames(doc, usage(doc), current)
}

function unusedNames(doc: Document, used: Usage, current: CurrentProperties): Names {
  return perKind((kind) =>
    namesOf(doc, kind)
      .filter((name) => !used[kind].has(nameKey(name)) && !isProtected(doc, kind, name, current))
      .sort((a, b) => a.localeCompare(b)),
  )
}

/**
 * What to remove, in order: everything that can go, or of it what was picked. `nested` goes on with what
 * that sets free, but never takes something that could have been picked and wasn't.
 */
export function planPurge(
  doc: Document,
  options: CurrentProperties & { pick?: 'all' | Partial<Names>; nested?: boolean } = {},
): PurgeItem[] {
  const { pick = 'all', nested = false } = options
  const used = usage(doc)
  const first = unusedNames(doc, used, options)
  let names = first
  if (pick !== 'all') {
    const offered = perKind((kind) => new Set(first[kind]))
    names = perKind((kind) => [...new Set(pick[kind])].filter((name) => offered[kind].has(name)))
  }
  const itemsOf = (each: Names): PurgeItem[] =>
    KINDS.flatMap((kind) => each[kind].map((name) => ({ kind, name })))
  const plan = itemsOf(names)
  if (!nested || !plan.length) return plan

  // Blocks can lie in each other thousands deep: each pass looks only at what the one before it set free.
  const spellings = perKind((kind) => byFoldedName(namesOf(doc, kind), (name) => name))
  const styles = byFoldedName([...(doc.dimStyles ?? [])], ([name]) => name)
  for (let from = 0; from < plan.length; ) {
    const freed: Names = perKind(() => [])
    const release: Use = (kind, name) => {
      if (!name) return
      const key = nameKey(name)
      const left = (used[kind].get(key) ?? 0) - 1
      used[kind].set(key, left)
      if (left) return
      const known = spellings[kind].get(key) ?? []
      freed[kind].push(...known.filter((each) => !isProtected(doc, kind, each, options)))
    }
    for (; from < plan.length; from++) {
      const { kind, name } = plan[from]
      if (kind === 'Blocks') {
        const block = doc.blocks.get(name)
        useEntities(block?.entities ?? [], release)
        release('Blocks', block?.effectiveName)
      } else if (kind === 'Layers') release('Linetypes', doc.layers.get(name)?.linetype)
      else if (kind === 'Linetypes') namesInLinetype(doc.linetypes.get(name), telling(release))
      else if (kind === 'Dimension styles') {
        for (const [, style] of styles.get(nameKey(name)) ?? []) useVariables(style, release)
      }
    }
    for (const kind of KINDS) freed[kind].sort((a, b) => a.localeCompare(b))
    for (const item of itemsOf(freed)) plan.push(item)
  }
  return plan
}

function byFoldedName<Item>(items: readonly Item[], nameOf: (item: Item) => string) {
  const found = new Map<string, Item[]>()
  for (const item of items) {
    const key = nameKey(nameOf(item))
    const known = found.get(key)
    if (known) known.push(item)
    else found.set(key, [item])
  }
  return found
}

/** Whether an entity has no length, no radius or no text. */
export function isZeroOrEmpty(e: Entity): boolean {
  const coincide = (a: { x: number; y: number }, b: { x: number; y: number }) =>
    Math.abs(a.x - b.x) < 1e-12 && Math.abs(a.y - b.y) < 1e-12
  switch (e.type) {
    case 'LINE':
      return coincide(e.p1, e.p2)
    case 'LWPOLYLINE':
      return e.vertices.every((vertex) => coincide(vertex, e.vertices[0]))
    case 'CIRCLE':
    case 'ARC':
      return !(e.r > 0)
    case 'TEXT':
      return !e.attdef && !(e.text ?? '').trim()
    case 'MTEXT':
      return !e.attdef && !mtextPlain(e.text).trim()
    case 'XLINE':
    case 'RAY':
    case 'ELLIPSE':
    case 'SPLINE':
    case 'POINT':
    case 'SOLID':
    case '3DFACE':
    case 'INSERT':
    case 'HATCH':
    case 'DIMENSION':
    case 'LEADER':
    case 'MLEADER':
    case 'MLINE':
    case 'IMAGE':
    case 'WIPEOUT':
    case 'OLE2FRAME':
    case 'VIEWPORT':
    case 'PROXY':
      return false
    default:
      return e satisfies never
  }
}

/** The entity lists that hold such entities, as they are without them. */
export function zeroLengthCleanup(doc: Document): Cleanup[] {
  const blocks = [...doc.blocks.values()].filter((block) => !block.xref && !block.xrefDep)
  return [doc, ...(doc.layouts ?? []), ...blocks].flatMap((owner) => {
    const entities = owner.entities.filter((entity) => !isZeroOrEmpty(entity))
    const removed = owner.entities.length - entities.length
    return removed ? [{ owner, entities, removed }] : []
  })
}

/** Removes what was planned, in one step. `doc` is the whole drawing. */
export function applyPurge(
  s: Session,
  doc: Document,
  plan: readonly PurgeItem[],
  { zeroLength = false }: { zeroLength?: boolean } = {},
): { items: number; geometry: number } {
  const cleanup = zeroLength ? zeroLengthCleanup(doc) : []
  retireBlockNames(
    doc,
    plan.filter(({ kind }) => kind === 'Blocks').map(({ name }) => name),
  )
  const gone = perKind(() => new Set<string>())
  for (const { kind, name } of plan)
    gone[kind].add(kind === 'Dimension styles' ? nameKey(name) : name)
  s.transact('Purge', (tx) => {
    for (const kind of KINDS) {
      if (kind === 'Dimension styles') continue
      const table = tableOf(doc, kind)
      // In the table's order, in which a step finds the place of each entry many times faster.
      for (const name of [...table.keys()]) if (gone[kind].has(name)) tx.set(table, name)
    }
    const stays = (name: string) => !gone['Dimension styles'].has(nameKey(name))
    const { dimStyles = new Map<string, never>(), header } = doc
    for (const name of [...dimStyles.keys()]) if (!stays(name)) tx.set(dimStyles, name)
    if (header.dimStyles && !header.dimStyles.every(stays)) {
      tx.set(header, 'dimStyles', header.dimStyles.filter(stays))
    }
    for (const { owner, entities } of cleanup) tx.set(owner, 'entities', entities)
  })
  return { items: plan.length, geometry: cleanup.reduce((sum, { removed }) => sum + removed, 0) }
}
