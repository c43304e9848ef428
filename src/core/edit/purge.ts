/**
 * PURGE: finds the blocks, layers, linetypes and styles that nothing refers to, and removes them. What
 * goes is planned on a copy of the tables first, so that a person can see and choose.
 */
import { retireBlockNames } from '../dimension/dimension.ts'
import { currentDimStyle } from '../model/dimensionStyles.ts'
import type { Session } from '../model/session.ts'
import type { Block, DimensionOverrides, Document, Entity, Layout } from '../model/types.ts'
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

type Usage = Record<Kind, Set<string>>
type Names = Record<Kind, string[]>

const fold = (name: string): string => name.toUpperCase()

function perKind<Value>(make: (kind: Kind) => Value): Record<Kind, Value> {
  return Object.fromEntries(KINDS.map((kind) => [kind, make(kind)])) as Record<Kind, Value>
}

function* allEntities(doc: Document): Generator<Entity, void, void> {
  const owners = [doc, ...(doc.layouts ?? []), ...doc.blocks.values()]
  for (const { entities } of owners) {
    for (const entity of entities) {
      yield entity
      if (entity.type === 'INSERT') yield* entity.attribs ?? []
      else if (entity.type === 'PROXY') yield* entity.parts
    }
  }
}

const STYLE_NAMES: readonly (readonly [Kind, readonly string[]])[] = [
  ['Text styles', ['DIMTXSTY']],
  ['Blocks', ['DIMBLK', 'DIMBLK1', 'DIMBLK2', 'DIMLDRBLK']],
  ['Linetypes', ['DIMLTYPE', 'DIMLTEX1', 'DIMLTEX2']],
]

/** The names in use, folded; a name counts wherever it stands, also in a block that nothing inserts. */
function usage(doc: Document): Usage {
  const used: Usage = perKind(() => new Set())
  const use = (kind: Kind, name: unknown) => {
    if (typeof name === 'string' && name) used[kind].add(fold(name))
  }
  const useVariables = (variables: DimensionOverrides | undefined) => {
    if (!variables) return
    for (const [kind, names] of STYLE_NAMES) for (const name of names) use(kind, variables[name])
  }
  for (const entity of allEntities(doc)) {
    use('Layers', entity.layer ?? '0')
    use('Linetypes', entity.linetype)
    switch (entity.type) {
      case 'INSERT':
        use('Blocks', entity.block)
        break
      case 'LEADER':
        use('Dimension styles', entity.style)
        useVariables(entity.dimOverrides)
        break
      case 'DIMENSION':
        use('Blocks', entity.block)
        use('Dimension styles', entity.style)
        useVariables(entity.dimOverrides)
        break
      case 'TEXT':
      case 'MTEXT':
        use('Text styles', entity.style ?? 'STANDARD')
        break
      case 'MLEADER':
        use('Text styles', entity.textStyle)
        break
      case 'VIEWPORT':
        for (const layer of entity.frozen ?? []) use('Layers', layer)
        break
      case 'LINE':
      case 'XLINE':
      case 'RAY':
      case 'CIRCLE':
      case 'ARC':
      case 'ELLIPSE':
      case 'LWPOLYLINE':
      case 'SPLINE':
      case 'POINT':
      case 'SOLID':
      case '3DFACE':
      case 'HATCH':
      case 'MLINE':
      case 'IMAGE':
      case 'WIPEOUT':
      case 'OLE2FRAME':
      case 'PROXY':
        break
      default:
        entity satisfies never
    }
  }
  for (const layer of doc.layers.values()) use('Linetypes', layer.linetype)
  for (const style of doc.mlineStyles?.values() ?? []) {
    for (const element of style.elements) use('Linetypes', element.linetype)
  }
  for (const style of doc.dimStyles?.values() ?? []) useVariables(style)
  use('Dimension styles', currentDimStyle(doc))
  return used
}

function isProtected(doc: Document, kind: Kind, name: string, current: CurrentProperties): boolean {
  if (name.includes('|')) return true
  const is = (...names: (string | undefined)[]) =>
    names.some((other) => other !== undefined && fold(other) === fold(name))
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
export function drawingDimStyleNames(doc: Document): string[] {
  const names = new Map<string, string>()
  for (const name of [...(doc.header.dimStyles ?? []), ...(doc.dimStyles?.keys() ?? [])]) {
    if (!names.has(fold(name))) names.set(fold(name), name)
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

/** What could go now, sorted by name. `doc` is the whole drawing. */
export function purgeable(doc: Document, current: CurrentProperties = {}): Names {
  const used = usage(doc)
  return perKind((kind) => {
    const names =
      kind === 'Dimension styles' ? drawingDimStyleNames(doc) : [...tableOf(doc, kind).keys()]
    return names
      .filter((name) => !used[kind].has(fold(name)) && !isProtected(doc, kind, name, current))
      .sort((a, b) => a.localeCompare(b))
  })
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
  const shadow: Document = {
    ...doc,
    blocks: new Map(doc.blocks),
    layers: new Map(doc.layers),
    linetypes: new Map(doc.linetypes),
    textStyles: new Map(doc.textStyles),
    dimStyles: new Map(doc.dimStyles),
    header: { ...doc.header, dimStyles: [...(doc.header.dimStyles ?? [])] },
  }
  const first = purgeable(shadow, options)
  const offered = perKind((kind) => new Set(first[kind]))
  let names: Names =
    pick === 'all'
      ? first
      : perKind((kind) => [...new Set(pick[kind] ?? [])].filter((name) => offered[kind].has(name)))
  const plan: PurgeItem[] = []
  for (;;) {
    const items = KINDS.flatMap((kind) => names[kind].map((name) => ({ kind, name })))
    if (!items.length) return plan
    for (const item of items) drop(shadow, item)
    plan.push(...items)
    if (!nested) return plan
    const next = purgeable(shadow, options)
    names =
      pick === 'all'
        ? next
        : perKind((kind) => next[kind].filter((name) => !offered[kind].has(name)))
  }
}

function drop(shadow: Document, { kind, name }: PurgeItem): void {
  if (kind !== 'Dimension styles') {
    tableOf(shadow, kind).delete(name)
    return
  }
  const others = (other: string) => fold(other) !== fold(name)
  for (const key of [...shadow.dimStyles!.keys()]) if (!others(key)) shadow.dimStyles!.delete(key)
  shadow.header.dimStyles = shadow.header.dimStyles!.filter(others)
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
      return !mtextPlain(e.text).trim()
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
  s.transact('Purge', (tx) => {
    for (const { kind, name } of plan) {
      if (kind !== 'Dimension styles') {
        tx.set(tableOf(doc, kind), name)
        continue
      }
      const others = (other: string) => fold(other) !== fold(name)
      const { dimStyles = new Map<string, never>(), header } = doc
      for (const key of [...dimStyles.keys()]) if (!others(key)) tx.set(dimStyles, key)
      if (header.dimStyles && !header.dimStyles.every(others)) {
        tx.set(header, 'dimStyles', header.dimStyles.filter(others))
      }
    }
    for (const { owner, entities } of cleanup) tx.set(owner, 'entities', entities)
  })
  return { items: plan.length, geometry: cleanup.reduce((sum, { removed }) => sum + removed, 0) }
}
