/**
 * The undo and redo journal of one drawing.
 *
 * - Every change goes through `transact`: what its function does is one step, or nothing if it throws.
 * - Undo and redo are exact: the same objects in the same places. Entity lists are changed in place and
 *   never swapped, because steps made in other spaces hold on to them.
 * - A step belongs to the space it changed and is replayed there, whichever space is shown.
 * - A state is known by the id of its top step. Whatever changes what a step holds gives it a new id.
 * - A block editor's session keeps its own entities; everything shared goes into the drawing's step.
 */
import { addEntity, getLayer, removeEntities, rootOf } from './document.ts'
import { placeOf } from './entityPlaces.ts'
import {
  dimStylesOf,
  type HeaderValues,
  headerValues,
  type Moved,
  type Operation,
  overwrite,
  type Placed,
  placeOfKey,
  putLayer,
  putValue,
  redoOperations,
  Touched,
  undoOperations,
  valueAt,
  writeHeader,
} from './journal.ts'
import type { Block, DimensionStyle, Document, Entity, Layer, Point } from './types.ts'

export const UNDO_LIMIT = 500

/** An object that is being written: it becomes a step once it is done, or nothing. */
export interface Draft {
  /** With the id of the object that it will replace, or none. */
  entity: Entity
  /** Another text after every change. */
  state: string
}

export interface UndoStep {
  id: number
  label: string
  ops: Operation[]
  doc: Document
}

/** What a listener needs to bring its picture of `doc` up to date. */
export interface ChangeInfo {
  ids: number[]
  /** Very many entities that changed in nothing but their place; they are not among `ids`. */
  moved: Moved | null
  /** True when patching those entities isn't enough. */
  structure: boolean
  kind: 'do' | 'undo' | 'redo'
  label: string
  doc: Document
}

export class Session {
  /** The space that the next transaction changes. */
  doc: Document
  /** The drawing's session, when this one edits a copy of a block. */
  readonly tableSession: Session | null
  /** Objects beside the copied entities that belong to the block editor, not to the drawing. */
  readonly local: Set<object>
  undoStack: UndoStep[] = []
  redoStack: UndoStep[] = []
  onChange: ((change: ChangeInfo) => void) | null = null
  /** Called right before anything changes. */
  onBegin: (() => void) | null = null
  stepSeq = 0
  /** The top step at the last save; 0 when there was none, -1 when no state here is the saved one. */
  savedStep = 0
  /** Something without an undo step changed since the last save. */
  viewTouched = false
  /** The view of a VIEWPORT moved and isn't a step yet. */
  viewPending = false
  /** Gives what is being written in `doc`, null while that changes nothing. */
  draft: (() => Draft | null) | null = null

  constructor(
    doc: Document,
    options: { tableSession?: Session | null; local?: Iterable<object> } = {},
  ) {
    this.doc = doc
    this.tableSession = options.tableSession ?? null
    this.local = new Set(options.local ?? [])
  }

  get dirty(): boolean {
    return this.viewTouched || this.viewPending || this.topStep !== this.savedStep
  }

  /** The id of the step that undo would take back, 0 when there is none. */
  get topStep(): number {
    return this.undoStack.at(-1)?.id ?? 0
  }

  get canUndo(): boolean {
    return this.undoStack.length > 0
  }

  get canRedo(): boolean {
    return this.redoStack.length > 0
  }

  get undoLabel(): string {
    return this.undoStack.at(-1)?.label ?? ''
  }

  get redoLabel(): string {
    return this.redoStack.at(-1)?.label ?? ''
  }

  /** `step` is the top step of the state that was saved, for edits made while it was being written. */
  markSaved(step = this.topStep): void {
    this.savedStep = step
    this.viewTouched = false
    this.viewPending = false
  }

  /** Runs `change` as one undo step and returns its result. */
  transact<Result>(label: string, change: (tx: Tx) => Result): Result {
    const { tableSession } = this
    if (!tableSession) return this.record(label, change, null)
    return tableSession.transact(label, (shared) => this.record(label, change, shared))
  }

  /** Runs `change` as one undo step of another space than the one worked in. */
  transactIn<Result>(doc: Document, label: string, change: (tx: Tx) => Result): Result {
    const shown = this.doc
    this.doc = doc
    try {
      return this.transact(label, change)
    } finally {
      this.doc = shown
    }
  }

  private record<Result>(label: string, change: (tx: Tx) => Result, shared: Tx | null): Result {
    const { doc } = this
    this.onBegin?.()
    const tx = new Tx(this, shared)
    const sharedBefore = shared?.ops.length ?? 0
    let result: Result
    try {
      result = change(tx)
    } catch (error) {
      undoOperations(doc, tx.ops, new Touched())
      throw error
    }
    const changedShared = (shared?.ops.length ?? 0) > sharedBefore
    if (tx.ops.length) {
      this.undoStack.push({ id: ++this.stepSeq, label, ops: tx.ops, doc })
      if (this.undoStack.length > UNDO_LIMIT) {
        this.undoStack.shift()
        // An empty stack no longer stands for the state that was opened.
        if (this.savedStep === 0) this.savedStep = -1
      }
      this.redoStack = []
    }
    if (tx.ops.length || changedShared) {
      const structure = tx.structure || changedShared
      const { ids, moved } = tx
      this.onChange?.({ ids: ids.list, moved, structure, kind: 'do', label, doc })
    }
    return result
  }

  undo(): boolean {
    const step = this.undoStack.pop()
    if (!step) return false
    this.onBegin?.()
    const touched = new Touched()
    undoOperations(step.doc ?? this.doc, step.ops, touched)
    this.redoStack.push(step)
    this.announce(step, 'undo', touched)
    return true
  }

  redo(): boolean {
    const step = this.redoStack.pop()
    if (!step) return false
    this.onBegin?.()
    const touched = new Touched()
    redoOperations(step.doc ?? this.doc, step.ops, touched)
    this.undoStack.push(step)
    this.announce(step, 'redo', touched)
    return true
  }

  private announce(step: UndoStep, kind: 'undo' | 'redo', touched: Touched): void {
    const { label, doc = this.doc } = step
    const { ids, moved, structure } = touched
    this.onChange?.({ ids: ids.list, moved, structure, kind, label, doc })
  }

  /**
   * Makes the newest step part of `earlier`, the one right below it, so that a run of the same command is
   * undone at once. `earlier` takes the newer id. False when there is no such pair in one space.
   */
  fold(earlier: UndoStep | null | undefined): boolean {
    const newest = this.undoStack.at(-1)
    if (!earlier || !newest || this.undoStack.at(-2) !== earlier || newest.doc !== earlier.doc) {
      return false
    }
    this.undoStack.pop()
    for (const op of newest.ops) earlier.ops.push(op)
    earlier.id = newest.id
    return true
  }

  /** Makes the top `count` steps one new step; null when they aren't there or not all in one space. */
  merge(count: number, label: string): UndoStep | null {
    if (count < 1 || count > this.undoStack.length) return null
    const steps = this.undoStack.slice(-count)
    const { doc } = steps[0]
    if (steps.some((step) => step.doc !== doc)) return null
    const merged = { id: ++this.stepSeq, label, ops: steps.flatMap((step) => step.ops), doc }
    if (this.savedStep === this.topStep) this.savedStep = merged.id
    this.undoStack.splice(-count, count, merged)
    return merged
  }
}

/** One open transaction: each operation changes the document at once and is recorded. */
export class Tx extends Touched {
  readonly session: Session
  /** The drawing's transaction, which takes the changes of what the whole drawing shares. */
  readonly tt: Tx | null
  readonly ops: Operation[] = []
  private own: Set<object> | null = null
  /** Behind the entity replaced last: very many are replaced in their order. */
  private next = 0

  constructor(session: Session, tt: Tx | null = null) {
    super()
    this.session = session
    this.tt = tt
  }

  get doc(): Document {
    return this.session.doc
  }

  /** The whole drawing. */
  get root(): Document {
    return this.doc.modelDoc ?? (this.tt ? rootOf(this.tt.doc) : this.doc)
  }

  add<E extends Entity>(entity: E): E {
    // Its layer may have gone with an undo; what brings it back must take it away again.
    if (!getLayer(this.doc, entity.layer)) this.layer(entity.layer, {})
    addEntity(this.doc, entity)
    this.ops.push({ k: 'add', e: entity })
    this.ids.add(entity.id)
    this.claim(entity)
    return entity
  }

  /** Removes the entities with these ids and returns them in drawing order. */
  remove(ids: Iterable<number>): Entity[] {
    const wanted = ids instanceof Set ? (ids as Set<number>) : new Set(ids)
    const items: Placed[] = []
    if (wanted.size) {
      this.doc.entities.forEach((e, index) => {
        if (wanted.has(e.id)) items.push({ e, index })
      })
    }
    if (!items.length) return []
    const removed = removeEntities(this.doc, wanted)
    this.ops.push({ k: 'remove', items })
    for (const { id } of removed) this.ids.add(id)
    return removed
  }

  /** Puts new entities where each of these was, so that what lay over it lies over them; returns what went. */
  exchange(others: ReadonlyMap<number, readonly Entity[]>): Entity[] {
    const { doc } = this
    const list = doc.entities
    const first = list.findIndex(({ id }) => others.has(id))
    if (first < 0) return []
    for (const pieces of others.values()) {
      for (const { layer } of pieces) if (!getLayer(doc, layer)) this.layer(layer, {})
    }
    const removed: Placed[] = []
    const added: Placed[] = []
    list.splice(first).forEach((e, place) => {
      const pieces = others.get(e.id)
      if (!pieces) list.push(e)
      else removed.push({ e, index: first + place })
      for (const piece of pieces ?? [])
        added.push({ e: addEntity(doc, piece), index: list.length - 1 })
    })
    this.ops.push({ k: 'remove', items: removed }, { k: 'insert', items: added })
    for (const { e } of removed) this.ids.add(e.id)
    for (const { e } of added) {
      this.ids.add(e.id)
      this.claim(e)
    }
    return removed.map(({ e }) => e)
  }

  /** Puts the entity in place of the one with its id; false when there is none. */
  replace(after: Entity): boolean {
    const list = this.doc.entities
    const { next } = this
    const index = list[next]?.id === after.id ? next : placeOf(list, after.id)
    if (index < 0) return false
    this.next = index + 1
    this.ops.push({ k: 'replace', index, before: list[index], after })
    list[index] = after
    this.ids.add(after.id)
    this.claim(after)
    return true
  }

  /** Puts the entity in place of the one there, in the list of any space. */
  replaceAt(list: Entity[], place: number, after: Entity): void {
    if (list === this.doc.entities) this.replace(after)
    else this.set(list, place, after)
  }

  /** Puts entities that went by `shift` in place of those at these indexes, which have their ids. */
  move(indexes: Int32Array, after: Entity[], shift: Point): void {
    const list = this.doc.entities
    const before = Array.from(indexes, (index) => list[index])
    after.forEach((entity, i) => {
      list[indexes[i]] = entity
      this.claim(entity)
    })
    this.ops.push({ k: 'move', indexes, before, after, shift })
    this.noteMove({ entities: after, indexes, dx: shift.x, dy: shift.y })
  }

  /** Stores a block definition, or deletes it when `block` is null. */
  block(name: string, block: Block | null): void {
    if (this.tt) {
      this.tt.block(name, block)
      return
    }
    this.entry('block', this.doc.blocks, name, block)
  }

  dimStyle(name: string, style: DimensionStyle | null): void {
    if (this.tt) {
      this.tt.dimStyle(name, style)
      return
    }
    this.entry('dimstyle', dimStylesOf(this.doc), name, style)
  }

  private entry<Value extends Block | DimensionStyle>(
    k: 'block' | 'dimstyle',
    table: Map<string, Value>,
    name: string,
    after: Value | null,
  ): void {
    const before = table.get(name) ?? null
    if (!before && !after) return
    const idx = after ? -1 : placeOfKey(table, name)
    if (after) table.set(name, after)
    else table.delete(name)
    this.ops.push({ k, name, before, after, idx } as Operation)
    this.structure = true
  }

  header(values: HeaderValues, target: Document = this.doc): void {
    if (this.tt) {
      this.tt.header(values, target === this.doc ? this.root : target)
      return
    }
    const before = headerValues(target)
    writeHeader(target, values)
    const after = headerValues(target)
    // Linetype patterns are built into the scene; units and precision only change labels.
    const rebuild = before.ltscale !== after.ltscale
    this.ops.push({ k: 'header', target, before, after, rebuild })
    this.structure ||= rebuild
  }

  /**
   * Gives a map entry, a list item or a property a new value; without one it goes. `rebuild` false is for
   * data that nothing draws.
   */
  set<Key, Value>(map: Map<Key, Value>, key: Key, value?: Value, rebuild?: boolean): void
  set<Target extends object, Key extends keyof Target>(
    target: Target,
    key: Key,
    value?: Target[Key],
    rebuild?: boolean,
  ): void
  set(obj: object, key: unknown, value?: unknown, rebuild = true): void {
    if (this.tt && !this.keeps(obj) && !(obj === this.doc && key === 'entities')) {
      const target = (obj === this.doc ? this.root : obj) as Record<string, unknown>
      this.tt.set(target, key as string, value, rebuild)
      return
    }
    const before = valueAt(obj, key)
    if (before === undefined && value === undefined) return
    const idx = obj instanceof Map && value === undefined ? placeOfKey(obj, key) : -1
    const after = key === 'entities' && Array.isArray(value) ? [...value] : value
    putValue(obj, key, after, before)
    const op: Operation = { k: 'set', obj, key, before, after, idx }
    if (rebuild) this.structure = true
    else op.quiet = true
    this.ops.push(op)
  }

  /** Assigns properties in place, for what is read afresh at the next redraw. */
  props<Target extends object>(obj: Target, values: Partial<Target>): void {
    if (this.tt && !this.keeps(obj)) {
      this.tt.props(obj, values)
      return
    }
    const before: Partial<Target> = {}
    for (const key of Object.keys(values) as (keyof Target)[]) before[key] = obj[key]
    const after = { ...values }
    Object.assign(obj, after)
    this.ops.push({ k: 'props', obj, before, after })
  }

  /** Has new objects go to the layer `after`, if they went to `before`; so does an undo the other way round. */
  current(obj: { layer: string }, before: string, after: string): void {
    if (this.tt) {
      this.tt.current(obj, before, after)
      return
    }
    if (obj.layer === before) obj.layer = after
    this.ops.push({ k: 'current', obj, before, after })
  }

  /** The same entities in a new draw order. */
  order(list: readonly Entity[]): void {
    const before = [...this.doc.entities]
    const after = [...list]
    overwrite(this.doc.entities, after)
    this.ops.push({ k: 'order', before, after, rebuild: true })
    this.structure = true
  }

  /** Changes or adds a layer, or deletes it when `props` is null. */
  layer(name: string, props: Partial<Layer> | null): void {
    if (this.tt) {
      this.tt.layer(name, props)
      return
    }
    const layer = getLayer(this.doc, name)
    if (!layer && !props) return
    const before = layer && { ...layer }
    const idx = props ? -1 : placeOfKey(this.doc.layers, name)
    const changed = putLayer(this.doc, name, props)
    this.ops.push({ k: 'layer', name, before, after: changed && { ...changed }, idx })
    this.structure = true
  }

  /** Whether a block editor keeps this object's changes to itself. */
  private keeps(obj: object): boolean {
    if (this.session.local.has(obj) || obj === this.doc.entities) return true
    if (!this.own) {
      this.own = new Set()
      for (const entity of this.doc.entities) this.claim(entity)
    }
    return this.own.has(obj)
  }

  private claim(entity: Entity): void {
    if (!this.own) return
    this.own.add(entity)
    if (entity.type === 'INSERT')
      for (const attribute of entity.attribs ?? []) this.own.add(attribute)
  }
}
