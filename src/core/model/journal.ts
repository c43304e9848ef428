/**
 * The journal's operations: plain records of one change each, which can be taken back and repeated.
 * They hold the entities themselves, so undo and redo give back the very same objects.
 */
import { addLayer, removeEntities, rootOf } from './document.ts'
import { placeOf } from './entityPlaces.ts'
import type { Block, DimensionStyle, Document, Entity, Layer, Point } from './types.ts'

export interface HeaderValues {
  units?: number
  luprec?: number
  ltscale?: number
}

/** `idx` is the place a deleted entry had in its table, -1 for none. */
interface EntryChange<Value> {
  name: string
  before: Value | null
  after: Value | null
  idx: number
}

export interface Placed {
  e: Entity
  index: number
}

type Key = string | number | symbol
type Slots = Record<Key, unknown>

export type Operation =
  | { k: 'add'; e: Entity }
  | { k: 'insert' | 'remove'; items: Placed[] }
  | { k: 'replace'; index: number; before: Entity; after: Entity }
  /** A large part of the drawing, changed in nothing but its place. */
  | { k: 'move'; indexes: Int32Array; before: Entity[]; after: Entity[]; shift: Point }
  | ({ k: 'block' } & EntryChange<Block>)
  | ({ k: 'dimstyle' } & EntryChange<DimensionStyle>)
  | ({ k: 'layer' } & EntryChange<Layer>)
  | {
      k: 'header'
      target: Document
      before: HeaderValues
      after: HeaderValues
      rebuild: boolean
    }
  | {
      k: 'set'
      obj: object
      key: unknown
      before: unknown
      after: unknown
      idx: number
      quiet?: boolean
    }
  | { k: 'props'; obj: object; before: object; after: object }
  /** The layer for new objects went along. It is chosen without a step, too, and what was chosen since stays. */
  | { k: 'current'; obj: { layer: string }; before: string; after: string }
  | { k: 'order'; before: Entity[]; after: Entity[]; rebuild: true }

/** Entities that all went the same way and changed in nothing else. */
export interface Moved {
  entities: readonly Entity[]
  /** Where they stand in the drawing order. */
  indexes: Int32Array
  dx: number
  dy: number
}

/**
 * Ids, each once, in the order in which they came. Those of very many entities rise or fall all the way: it takes
 * no table to see that none of them is known.
 */
export class TouchedIds {
  readonly list: number[] = []
  private least = Infinity
  private most = -Infinity
  private table: Set<number> | null = null

  add(id: number): void {
    if (id === this.least || id === this.most) return
    const isBetween = id > this.least && id < this.most
    if (isBetween && this.has(id)) return
    if (id < this.least) this.least = id
    if (id > this.most) this.most = id
    this.list.push(id)
    this.table?.add(id)
  }

  has(id: number): boolean {
    this.table ??= new Set(this.list)
    return this.table.has(id)
  }
}

/** What a replay touched: ids to patch and what moved as a whole, or a structure to build again. */
export class Touched {
  readonly ids = new TouchedIds()
  moved: Moved | null = null
  structure = false

  /** Two moves may hold the same entities: after both, building again is simplest. */
  noteMove(moved: Moved): void {
    if (this.moved) this.structure = true
    this.moved = moved
  }
}

/** Takes the operations back, last first. */
export function undoOperations(doc: Document, ops: readonly Operation[], touched: Touched): void {
  for (let i = ops.length - 1; i >= 0; i--) {
    note(ops[i], touched, true)
    const deleted = deletedEntry(doc, ops[i])
    if (!deleted) {
      settle(doc, ops[i], 'before')
      continue
    }
    const entries = [deleted]
    for (; i > 0; i--) {
      const next = deletedEntry(doc, ops[i - 1])
      if (next?.table !== deleted.table) break
      note(ops[i - 1], touched, true)
      entries.push(next)
    }
    restoreEntries(deleted.table, entries)
  }
}

/** Repeats the operations in their order. */
export function redoOperations(doc: Document, ops: readonly Operation[], touched: Touched): void {
  for (const op of ops) {
    note(op, touched, false)
    settle(doc, op, 'after')
  }
}

function note(op: Operation, touched: Touched, isUndo: boolean): void {
  switch (op.k) {
    case 'add':
      touched.ids.add(op.e.id)
      return
    case 'insert':
    case 'remove':
      for (const { e } of op.items) touched.ids.add(e.id)
      return
    case 'replace':
      touched.ids.add(op.after.id)
      return
    case 'move': {
      const { indexes, shift } = op
      touched.noteMove(
        isUndo
          ? { entities: op.before, indexes, dx: -shift.x, dy: -shift.y }
          : { entities: op.after, indexes, dx: shift.x, dy: shift.y },
      )
      return
    }
    case 'header':
      touched.structure ||= op.rebuild
      return
    case 'set':
      touched.structure ||= !op.quiet
      return
    case 'props':
    case 'current':
      return
    case 'block':
    case 'dimstyle':
    case 'layer':
    case 'order':
      touched.structure = true
      return
    default:
      op satisfies never
  }
}

/** Brings what the operation changed to how it was before it, or after it. */
function settle(doc: Document, op: Operation, side: 'before' | 'after'): void {
  const isUndo = side === 'before'
  const other = isUndo ? 'after' : 'before'
  switch (op.k) {
    case 'add':
      if (isUndo) takeOut(doc.entities, op.e.id)
      else doc.entities.push(op.e)
      return
    case 'insert':
    case 'remove':
      if (isUndo === (op.k === 'remove')) putIn(doc.entities, op.items)
      else takeAllOut(doc, op.items)
      return
    case 'replace':
      exchange(doc.entities, op.index, op[other].id, op[side])
      return
    case 'move':
      exchangeAll(doc.entities, op.indexes, op[side])
      return
    case 'block':
      putEntry(doc.blocks, op.name, op[side])
      return
    case 'dimstyle':
      putEntry(dimStylesOf(doc), op.name, op[side])
      return
    case 'layer': {
      const layer = op[side]
      putEntry(doc.layers, op.name, layer && { ...layer })
      return
    }
    case 'header':
      writeHeader(op.target, op[side])
      return
    case 'set':
      putValue(op.obj, op.key, op[side], op[other])
      return
    case 'props':
      Object.assign(op.obj, op[side])
      return
    case 'current':
      if (op.obj.layer === op[other]) op.obj.layer = op[side]
      return
    case 'order':
      overwrite(doc.entities, op[side])
      return
    default:
      op satisfies never
  }
}

/** Replaces the contents of a list, which stays the same list. */
export function overwrite<Item>(list: Item[], items: readonly Item[]): void {
  if (list === items) return
  for (let i = 0; i < items.length; i++) list[i] = items[i]
  list.length = items.length
}

function takeOut(list: Entity[], id: number): void {
  // What was added last is taken back first, so it nearly always stands at the end.
  if (list.at(-1)?.id === id) list.pop()
  else {
    const place = placeOf(list, id)
    if (place >= 0) list.splice(place, 1)
  }
}

/** Nearly always they stand where they were noted, and none has to be looked for. */
function takeAllOut(doc: Document, items: readonly Placed[]): void {
  const list = doc.entities
  if (items.some(({ e, index }) => list[index]?.id !== e.id)) {
    removeEntities(doc, new Set(items.map(({ e }) => e.id)))
    return
  }
  let to = items[0]?.index ?? list.length
  for (let from = to, item = 0; from < list.length; from++) {
    if (items[item]?.index === from) item++
    else list[to++] = list[from]
  }
  list.length = to
}

/** Merges entities into the list from its end, each entity moving once; `index` is where one comes to stand. */
function putIn(list: Entity[], items: readonly Placed[]): void {
  let from = list.length - 1
  let item = items.length - 1
  for (const { e } of items) list.push(e)
  for (let to = list.length - 1; item >= 0; to--) {
    if (from < 0 || items[item].index >= to) list[to] = items[item--].e
    else list[to] = list[from--]
  }
}

function exchange(list: Entity[], index: number, id: number, entity: Entity): void {
  const place = list[index]?.id === id ? index : placeOf(list, id)
  if (place >= 0) list[place] = entity
}

function exchangeAll(list: Entity[], indexes: Int32Array, entities: readonly Entity[]): void {
  for (let i = 0; i < entities.length; i++) {
    exchange(list, indexes[i], entities[i].id, entities[i])
  }
}

export function dimStylesOf(doc: Document): Map<string, DimensionStyle> {
  const root = rootOf(doc)
  root.dimStyles ??= new Map()
  return root.dimStyles
}

function putEntry<Value>(table: Map<string, Value>, name: string, value: Value | null): void {
  if (value === null) table.delete(name)
  else table.set(name, value)
}

export function writeHeader(doc: Document, values: HeaderValues): void {
  const root = rootOf(doc)
  if (values.units !== undefined) root.units = values.units
  if (values.luprec === undefined && values.ltscale === undefined) return
  root.header ??= {}
  if (values.luprec !== undefined) root.header.luprec = values.luprec
  if (values.ltscale !== undefined) root.header.ltscale = values.ltscale
}

export function headerValues(doc: Document): Required<HeaderValues> {
  const { units, header } = rootOf(doc)
  return { units: units ?? 0, luprec: header?.luprec ?? 4, ltscale: header?.ltscale || 1 }
}

/**
 * Gives `key` the value `next` in place of `last`; an absent value means that the entry isn't there. In
 * a list that closes or opens the gap, and an entity list takes over contents instead of being swapped.
 */
export function putValue(obj: object, key: unknown, next: unknown, last: unknown): void {
  if (obj instanceof Map) {
    if (next === undefined) obj.delete(key)
    else obj.set(key, next)
  } else if (Array.isArray(obj) && typeof key === 'number') {
    if (next === undefined) obj.splice(key, 1)
    else if (last === undefined) obj.splice(key, 0, next)
    else obj[key] = next
  } else if (isEntityList(key, next) && isEntityList(key, (obj as Slots).entities)) {
    overwrite((obj as { entities: Entity[] }).entities, next as Entity[])
  } else if (next === undefined) delete (obj as Slots)[key as Key]
  else (obj as Slots)[key as Key] = next
}

/** The current value as the journal keeps it: an entity list lives on, so its contents are copied. */
export function valueAt(obj: object, key: unknown): unknown {
  if (obj instanceof Map) return obj.get(key)
  const value = (obj as Slots)[key as Key]
  return isEntityList(key, value) ? [...(value as Entity[])] : value
}

function isEntityList(key: unknown, value: unknown): boolean {
  return key === 'entities' && Array.isArray(value)
}

/** The place of a key in its table, counted in the order of insertion. */
export function placeOfKey<Key>(table: ReadonlyMap<Key, unknown>, key: Key): number {
  let place = 0
  for (const other of table.keys()) {
    if (other === key) return place
    place++
  }
  return -1
}

interface DeletedEntry {
  table: Map<unknown, unknown>
  key: unknown
  value: unknown
  idx: number
}

function deletedEntry(doc: Document, op: Operation): DeletedEntry | null {
  switch (op.k) {
    case 'block':
    case 'dimstyle':
    case 'layer': {
      if (op.after !== null || op.before === null) return null
      const table: Map<string, unknown> =
        op.k === 'block' ? doc.blocks : op.k === 'layer' ? doc.layers : dimStylesOf(doc)
      const value = op.k === 'layer' ? { ...op.before } : op.before
      return { table: table as Map<unknown, unknown>, key: op.name, value, idx: op.idx }
    }
    case 'set':
      if (!(op.obj instanceof Map) || op.after !== undefined || op.before === undefined) return null
      return { table: op.obj, key: op.key, value: op.before, idx: op.idx }
    default:
      return null
  }
}

/** Puts deleted entries back at their places, one after another, with the table rebuilt once. */
function restoreEntries(table: Map<unknown, unknown>, entries: readonly DeletedEntry[]): void {
  const keys = [...table.keys()]
  let moved = false
  for (const { key, value, idx } of entries) {
    if (!table.has(key)) {
      if (idx >= 0 && idx < keys.length) {
        keys.splice(idx, 0, key)
        moved = true
      } else keys.push(key)
    }
    table.set(key, value)
  }
  if (!moved) return
  const ordered = keys.map((key) => [key, table.get(key)] as const)
  table.clear()
  for (const [key, value] of ordered) table.set(key, value)
}

/** Merges `props` into the layer, or adds it; a layer without `props` goes. */
export function putLayer(doc: Document, name: string, props: Partial<Layer> | null): Layer | null {
  const layer = doc.layers.get(name)
  if (props === null) {
    doc.layers.delete(name)
    return null
  }
  if (layer) {
    Object.assign(layer, props)
    if (layer.alpha === undefined) delete layer.alpha
    return layer
  }
  return addLayer(doc, { ...props, name })
}
