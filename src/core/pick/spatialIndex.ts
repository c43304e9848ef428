/**
 * Which entities lie near a box: a uniform grid over the boxes of what is visible. Picking asks it on
 * every click, object snaps on every pointer move, in drawings of a million entities.
 *
 * An indexed entity is known by a number, its entry. What belongs to an entry stands in typed arrays at
 * that number; the grid's cells are chains of entries. Endless lines and whatever covers very many cells
 * are kept in a list of their own. An entry keeps its box for as long as the entity object stays the
 * same, through any number of rebuilds.
 *
 * Nothing here notices that the content of a block changed. After such a change make a new index.
 */
import { bboxOf as kernelBox } from '../geometry/bounds.ts'
import { boxDist, finiteOrNull, INF_BOX, normBox, widened } from '../geometry/boxes.ts'
import { clipOn } from '../geometry/clip/clipPolygon.ts'
import { dist, unionBox } from '../geometry/matrix.ts'
import { vpFrozen } from '../layouts/frozenLayers.ts'
import { isPaperViewport } from '../layouts/viewports.ts'
import { getLayer } from '../model/document.ts'
import { placeOf } from '../model/entityPlaces.ts'
import type { Moved } from '../model/journal.ts'
import { ShownContent } from '../model/shownContent.ts'
import { drain, type Steps } from '../model/steps.ts'
import type { AttributeText, Box, Document, Entity, InsertEntity, Point } from '../model/types.ts'
import type { EntityFinder } from '../scene/entityFinder.ts'
import { IdIndex } from '../scene/idIndex.ts'
import { bandReach } from '../scene/outlines.ts'
import { isCheaperAnew } from '../scene/rebuilding.ts'
import { drawnBox } from '../scene/textItems.ts'
import { centreOf } from './centres.ts'
import { Extent, Grid, grown } from './indexGrid.ts'
import { BOX_CHUNK, BoxAllowance, insertBoxSteps } from './insertBox.ts'
import { TextBounds } from './shownTexts.ts'

/** An entry that covers more cells goes to the oversize list. */
const OVERSIZE_CELLS = 256
/** Deeper nesting adds no leaves. */
const MAX_NESTING = 64
/** Pausing costs more than a small entity. */
const PAUSE_AFTER = 16
/** Up to so many changed entities are looked up one by one, */
const FEW = 32
/** each among so many. */
const NEARBY = 64

const NOTHING: readonly string[] = []

export type VisibilityTest = (e: Entity) => boolean

/**
 * A layout's view of its own paper never shows; without it other programs take one of the layout's windows for it.
 */
function isShown(content: ShownContent, e: Entity): boolean {
  return !(e.type === 'VIEWPORT' && isPaperViewport(e)) && content.shows(e)
}

export function isLocked(doc: Document, e: Entity): boolean {
  return getLayer(doc, e.layer)?.locked === true
}

/** What is hidden or locked can't be selected. */
export function isWithinReach(content: ShownContent, e: Entity): boolean {
  return isShown(content, e) && !isLocked(content.doc, e)
}

export function isAttributeWithinReach(
  content: ShownContent,
  insert: InsertEntity,
  attribute: AttributeText,
): boolean {
  const isShown = content.showsIn(insert, attribute)
  return isShown && isWithinReach(content, insert) && !isLocked(content.doc, attribute)
}

/** Grown by the insertion point of an INSERT or text and by the width of a polyline, where they are found too. */
function reachOf(e: Entity, box: Box): Box {
  if (e.type === 'LWPOLYLINE' && e.width && e.width > 0) return widened(box, bandReach(e.width))
  if (e.type !== 'INSERT' && e.type !== 'TEXT' && e.type !== 'MTEXT') return box
  const { x, y } = e.p
  if (!Number.isFinite(x) || !Number.isFinite(y)) return box
  return {
    minx: Math.min(box.minx, x),
    miny: Math.min(box.miny, y),
    maxx: Math.max(box.maxx, x),
    maxy: Math.max(box.maxy, y),
  }
}

/** An index without its entities: plain records and arrays, which can cross threads. */
export interface PackedIndex {
  /** How many entries there are. */
  count: number
  placed: number
  columns: { places: Int32Array<ArrayBuffer> } & Record<string, ArrayBufferView<ArrayBuffer>>
  oversize: number[]
  grid: object
}

/** Entries taken over between two pauses. */
const UNPACK_TICK = 4096

const NOT_PLACED = 0
const IN_CELLS = 1
const OVERSIZE = 2

export class SpatialIndex {
  readonly doc: Document
  readonly isVisible: VisibilityTest
  /** The layers that a layout's window doesn't show, when the drawing is seen through one. */
  frozenHere: (() => readonly string[]) | null = null
  /** What shows everywhere, and what shows here. */
  private whole: ShownContent
  private content: ShownContent
  private contentFrozen = NOTHING

  private readonly entryOf = new IdIndex()
  private readonly free: number[] = []
  private entities: (Entity | null)[] = []
  /** Four numbers an entry; the first is not a number when the entity has no box. */
  private boxes = new Float64Array(4 * 64)
  private reaches = new Float64Array(4 * 64)
  private ids = new Float64Array(64)
  /** Places in the document's list when last seen: hints. */
  private places = new Int32Array(64)
  private states = new Uint8Array(64)
  private marks = new Uint32Array(64)
  private stamp = 0
  private placed = 0

  private oversize: number[] = []
  private grid = new Grid(new Extent())
  private readonly leaves = new Map<string, number>()
  private readonly texts: TextBounds

  constructor(doc: Document, options: { isVisible?: VisibilityTest; deferred?: boolean } = {}) {
    this.doc = doc
    this.texts = new TextBounds(doc)
    this.whole = new ShownContent(doc)
    this.content = this.whole
    this.isVisible = options.isVisible ?? ((e) => isShown(this.whole, e))
    if (!options.deferred) this.rebuild()
  }

  /** What the entities show. Whatever is derived from it can be kept for as long as this object. */
  get shown(): ShownContent {
    const frozen = this.frozenHere?.() ?? NOTHING
    if (frozen !== this.contentFrozen) {
      this.contentFrozen = frozen
      this.content = this.contentHere()
    }
    return this.content
  }

  /** Whether the entity can be seen: what can't is neither picked nor met. */
  sees(e: Entity): boolean {
    return this.shows(e) && !this.isFrozenHere(e)
  }

  private contentHere(): ShownContent {
    const frozen = this.contentFrozen
    if (!frozen.length) return this.whole
    return new ShownContent(this.doc, (layer) => vpFrozen({ frozen }, layer))
  }

  private isFrozenHere(e: Entity): boolean {
    return !!this.frozenHere?.().length && !this.shown.shows(e)
  }

  rebuild(): void {
    drain(this.rebuildSteps())
  }

  /** Run to its end before anything else is asked. */
  *rebuildSteps(): Steps<void> {
    const { entities } = this.doc
    const n = entities.length
    this.whole = new ShownContent(this.doc)
    this.content = this.contentHere()
    this.states.fill(NOT_PLACED)
    this.marks.fill(0)
    this.stamp = 0
    this.placed = 0
    if (n > this.states.length) this.makeRoom(n)
    const order = new Int32Array(n)
    let count = 0
    const extent = new Extent()
    const known = new Uint8Array(this.entities.length + n)
    const allowance = new BoxAllowance()
    for (let i = 0; i < n; i++) {
      const entity = entities[i]
      if (!entity) continue
      const fraction = (0.9 * i) / n
      if (i % PAUSE_AFTER === 0) yield fraction
      let entry = this.entryFor(entity)
      if (this.shows(entity)) {
        if (entry < 0) entry = yield* this.addSteps(entity, fraction, allowance)
        this.places[entry] = i
        if (!Number.isNaN(this.boxes[4 * entry])) {
          order[count++] = entry
          extent.include(this.reaches, entry)
        }
      }
      if (entry >= 0) known[entry] = 1
    }
    for (let entry = 0; entry < this.entities.length; entry++) {
      if (!known[entry] && this.entities[entry]) this.drop(entry)
    }
    yield 0.9
    this.startGrid(extent)
    for (let k = 0; k < count; k++) {
      this.place(order[k])
      if (k % PAUSE_AFTER === 0) yield 0.9 + (0.1 * (k + 1)) / count
    }
  }

  /** Gives away what a new index holds, and the memory to move with it; it is of no use afterwards. */
  pack(): { index: PackedIndex; transfer: ArrayBuffer[] } {
    const { boxes, reaches, ids, places, states, marks, placed, oversize, grid } = this
    const columns = { boxes, reaches, ids, places, states, marks }
    return {
      index: { count: this.entities.length, placed, columns, oversize, grid: { ...grid } },
      transfer: [...Object.values(columns), ...grid.arrays].map(({ buffer }) => buffer),
    }
  }

  /** Takes over an index that was made for an equal document. Run to its end like `rebuildSteps`. */
  *unpackSteps({ count, placed, columns, oversize, grid }: PackedIndex): Steps<void> {
    const { entities } = this.doc
    for (let entry = 0; entry < count; entry++) {
      const entity = entities[columns.places[entry]]
      this.entities[entry] = entity
      this.entryOf.set(entity.id, entry)
      if (entry % UNPACK_TICK === 0) yield entry / count
    }
    Object.assign(this, columns)
    this.placed = placed
    this.oversize = oversize
    this.grid = Object.assign(new Grid(new Extent()), grid)
  }

  /**
   * Renews exactly the entities with these ids, added, changed or gone, and those that only moved. A finder that has
   * just been asked for them spares looking for them again.
   */
  update(
    ids: readonly number[],
    moved: Moved | null = null,
    finder: EntityFinder | null = null,
  ): void {
    const { entities } = this.doc
    if (isCheaperAnew(ids.length, this.placed, entities.length)) {
      this.rebuild()
      return
    }
    if (moved) this.move(moved)
    const wanted = new Set(ids)
    const allowance = new BoxAllowance()
    const found = finder
      ? [...wanted].filter((id) => finder.at(entities, id)).map((id) => finder.placeOf(id))
      : wanted.size <= FEW
        ? [...wanted].map((id) => this.likelyPlace(id))
        : [-1]
    const outdated = [...wanted].flatMap((id) => this.entryOf.get(id) ?? [])
    this.unplace(outdated)
    for (const entry of outdated) this.drop(entry)
    if (!found.includes(-1)) {
      for (const place of found.sort((a, b) => a - b)) this.addAt(place, allowance)
    } else {
      for (let i = 0; i < entities.length; i++)
        if (wanted.has(entities[i]?.id)) this.addAt(i, allowance)
    }
    if (this.placed > 4 * this.grid.laidFor + 1000) this.layAgain()
  }

  private move({ entities, indexes, dx, dy }: Moved): void {
    const { boxes, reaches } = this
    entities.forEach((entity, i) => {
      const entry = this.entryOf.get(entity.id)
      if (entry === undefined) return
      this.entities[entry] = entity
      this.places[entry] = indexes[i]
      for (let side = 4 * entry; side < 4 * entry + 4; side += 2) {
        boxes[side] += dx
        boxes[side + 1] += dy
        reaches[side] += dx
        reaches[side + 1] += dy
      }
    })
    this.layAgain()
  }

  /** The entities whose box touches `box`. */
  query(box: Box): Entity[] {
    const wanted = normBox(box)
    const found: Entity[] = []
    for (const entry of this._query(wanted)) {
      if (this.touches(entry, wanted)) found.push(this.entityAt(entry))
    }
    return found
  }

  /**
   * The box around all that touches `view`. A block that reaches out of it may hold a whole site: it
   * counts as the view.
   */
  extentAround(view: Box): Box | null {
    const extent = new Extent()
    let isFilled = false
    for (let entry = 0; entry < this.entities.length; entry++) {
      if (this.states[entry] === NOT_PLACED || !this.touches(entry, view)) continue
      if (!this.isInside(entry, view) && this.entityAt(entry).type === 'INSERT') isFilled = true
      else extent.include(this.boxes, entry)
    }
    if (isFilled) return unionBox(extent.box, view)
    return extent.count ? extent.box : null
  }

  /** The box of an entity; null when it has no finite one. */
  bboxOf(e: Entity): Readonly<Box> | null {
    if (e.type === 'XLINE' || e.type === 'RAY') return INF_BOX
    const entry = this.entryFor(e)
    return entry < 0 ? this.measuredBox(e) : this.boxAt(entry)
  }

  /** The entries that may be found in `box`: each once, by rows and columns, oversize ones last. */
  _query(given: Box): number[] {
    const box = normBox(given)
    const found: number[] = []
    if (!this.placed) return found
    const stamp = ++this.stamp
    const { grid, marks } = this
    const { columns, heads, links } = grid
    const [c0, r0, c1, r1] = grid.rangeOf(box.minx, box.miny, box.maxx, box.maxy)
    for (let row = r0; row <= r1; row++) {
      for (let cell = row * columns + c0; cell <= row * columns + c1; cell++) {
        for (let link = heads[cell]; link >= 0; link = links[2 * link + 1]) {
          const entry = links[2 * link]
          if (marks[entry] === stamp) continue
          marks[entry] = stamp
          if (this.isFound(entry, box)) found.push(entry)
        }
      }
    }
    for (const entry of this.oversize) if (this.isFound(entry, box)) found.push(entry)
    return found
  }

  /** How many entities a block shows, nested ones included. */
  _leafCount(name: string): number {
    return this.countLeaves(name, [])
  }

  entityAt(entry: number): Entity {
    return this.entities[entry]!
  }

  idAt(entry: number): number {
    return this.ids[entry]
  }

  /** Whether the entity's own box touches `box`. */
  touches(entry: number, box: Box): boolean {
    const { boxes } = this
    const at = 4 * entry
    return (
      boxes[at] <= box.maxx &&
      boxes[at + 2] >= box.minx &&
      boxes[at + 1] <= box.maxy &&
      boxes[at + 3] >= box.miny
    )
  }

  isInside(entry: number, box: Box): boolean {
    const { boxes } = this
    const at = 4 * entry
    return (
      boxes[at] >= box.minx &&
      boxes[at + 2] <= box.maxx &&
      boxes[at + 1] >= box.miny &&
      boxes[at + 3] <= box.maxy
    )
  }

  /** From a point to where the entity may be found, its insertion point or centre included. */
  reachDistance(entry: number, p: Point): number {
    const { reaches } = this
    const at = 4 * entry
    const dx = Math.max(reaches[at] - p.x, 0, p.x - reaches[at + 2])
    const dy = Math.max(reaches[at + 1] - p.y, 0, p.y - reaches[at + 3])
    const distance = Math.sqrt(dx * dx + dy * dy)
    const centre = distance > 0 && centreOf(this.entityAt(entry))
    return centre ? Math.min(distance, dist(centre, p)) : distance
  }

  /** Where the entity stands in the drawing order now. */
  orderOf(entry: number): number {
    const { entities } = this.doc
    const entity = this.entityAt(entry)
    if (entities[this.places[entry]] !== entity) {
      this.places[entry] = placeOf(entities, entity.id)
    }
    return this.places[entry]
  }

  /** How many entities it holds. */
  get size(): number {
    return this.placed
  }

  /** The side of a grid cell, about as large as the room that one entity has. */
  get cellSize(): number {
    return this.grid.cell
  }

  private shows(e: Entity): boolean {
    try {
      return this.isVisible(e)
    } catch {
      return false
    }
  }

  /** Mostly an entity stands where it stood or a little before, or is new and stands at the end; else -1. */
  private likelyPlace(id: number): number {
    const { entities } = this.doc
    const entry = this.entryOf.get(id)
    const last = entities.length - 1
    const hint = entry === undefined ? last : Math.min(this.places[entry], last)
    for (let i = hint; i >= 0 && i > hint - NEARBY; i--) if (entities[i]?.id === id) return i
    return -1
  }

  /** The entry of this very object, or -1. */
  private entryFor(e: Entity): number {
    const entry = this.entryOf.get(e.id)
    return entry !== undefined && this.entities[entry] === e ? entry : -1
  }

  private boxAt(entry: number): Readonly<Box> | null {
    const [minx, miny, maxx, maxy] = this.boxes.subarray(4 * entry, 4 * entry + 4)
    if (Number.isNaN(minx)) return null
    return minx === -Infinity ? INF_BOX : { minx, miny, maxx, maxy }
  }

  private measuredBox(e: Entity): Readonly<Box> | null {
    if (e.type === 'XLINE' || e.type === 'RAY') return INF_BOX
    try {
      if (e.type === 'MTEXT') return drawnBox(e, this.doc)
      const box = kernelBox(e, this.doc)
      return e.type === 'INSERT' ? this.insertBox(e, box) : finiteOrNull(box)
    } catch {
      return null
    }
  }

  /** An INSERT that shows nothing but text is found by that text. */
  private insertBox(e: InsertEntity, drawn: Box | null): Box | null {
    return finiteOrNull(drawn ?? this.texts.of(e))
  }

  private *addSteps(
    e: Entity,
    fraction: number,
    allowance: BoxAllowance,
  ): Generator<number, number, void> {
    if (e.type !== 'INSERT' || clipOn(e) || this._leafCount(e.block) <= BOX_CHUNK) {
      return this.add(e, this.measuredBox(e))
    }
    try {
      const steps = insertBoxSteps(e, this.doc, (name) => this._leafCount(name), allowance)
      for (;;) {
        const step = steps.next()
        if (step.done) return this.add(e, this.insertBox(e, step.value))
        yield fraction
      }
    } catch {
      return this.add(e, null)
    }
  }

  private add(e: Entity, box: Readonly<Box> | null): number {
    const former = this.entryOf.get(e.id)
    if (former !== undefined) {
      this.unplace([former])
      this.drop(former)
    }
    const entry = this.free.pop() ?? this.entities.length
    if (entry >= this.states.length) this.makeRoom(2 * this.states.length)
    this.entities[entry] = e
    this.ids[entry] = e.id
    this.entryOf.set(e.id, entry)
    this.states[entry] = NOT_PLACED
    this.marks[entry] = 0
    this.boxes[4 * entry] = Number.NaN
    if (box) {
      writeBox(this.boxes, entry, box)
      writeBox(this.reaches, entry, reachOf(e, unionBox(box, this.texts.of(e))!))
    }
    return entry
  }

  private makeRoom(size: number): void {
    this.boxes = grown(this.boxes, new Float64Array(4 * size))
    this.reaches = grown(this.reaches, new Float64Array(4 * size))
    this.ids = grown(this.ids, new Float64Array(size))
    this.places = grown(this.places, new Int32Array(size))
    this.states = grown(this.states, new Uint8Array(size))
    this.marks = grown(this.marks, new Uint32Array(size))
  }

  private drop(entry: number): void {
    const entity = this.entities[entry]
    if (entity && this.entryOf.get(entity.id) === entry) this.entryOf.delete(entity.id)
    this.entities[entry] = null
    this.free.push(entry)
  }

  private addAt(place: number, allowance: BoxAllowance): void {
    const entity = this.doc.entities[place]
    if (!this.shows(entity)) return
    const entry =
      entity.type === 'INSERT'
        ? drain(this.addSteps(entity, 0, allowance))
        : this.add(entity, this.measuredBox(entity))
    this.places[entry] = place
    if (!Number.isNaN(this.boxes[4 * entry])) this.place(entry)
  }

  /** Makes a grid that fits what there is now. */
  private layAgain(): void {
    const entries = new Int32Array(this.placed)
    let count = 0
    this.doc.entities.forEach((entity, place) => {
      const entry = this.entryFor(entity)
      if (entry < 0 || this.states[entry] === NOT_PLACED) return
      this.places[entry] = place
      entries[count++] = entry
    })
    this.states.fill(NOT_PLACED)
    this.placed = 0
    const laid = entries.subarray(0, count)
    const extent = new Extent()
    for (const entry of laid) extent.include(this.reaches, entry)
    this.startGrid(extent)
    for (const entry of laid) this.place(entry)
  }

  private startGrid(extent: Extent): void {
    this.oversize = []
    this.grid = new Grid(extent)
  }

  private place(entry: number): void {
    if (this.states[entry] !== NOT_PLACED) return
    this.placed++
    const [c0, r0, c1, r1] = this.cellsOf(entry)
    const isEndless = this.reaches[4 * entry] === -Infinity
    if (isEndless || (c1 - c0 + 1) * (r1 - r0 + 1) > OVERSIZE_CELLS) {
      this.states[entry] = OVERSIZE
      this.oversize.push(entry)
      return
    }
    this.states[entry] = IN_CELLS
    const { grid } = this
    for (let row = r0; row <= r1; row++) {
      for (let column = c0; column <= c1; column++) grid.append(row * grid.columns + column, entry)
    }
    const centre = this.centreCell(entry)
    if (centre >= 0) grid.append(centre, entry)
  }

  /** Looks through each cell once: one stray object far away has a whole drawing lie in a single cell. */
  private unplace(entries: readonly number[]): void {
    const { grid, states } = this
    const cells = new Set<number>()
    let isOversize = false
    for (const entry of entries) {
      const state = states[entry]
      if (state === NOT_PLACED) continue
      this.placed--
      states[entry] = NOT_PLACED
      if (state === OVERSIZE) {
        isOversize = true
        continue
      }
      const [c0, r0, c1, r1] = this.cellsOf(entry)
      for (let row = r0; row <= r1; row++) {
        for (let column = c0; column <= c1; column++) cells.add(row * grid.columns + column)
      }
      const centre = this.centreCell(entry)
      if (centre >= 0) cells.add(centre)
    }
    const isGone = (entry: number): boolean => states[entry] === NOT_PLACED
    for (const cell of cells) grid.clear(cell, isGone)
    if (isOversize) this.oversize = this.oversize.filter((entry) => !isGone(entry))
  }

  private cellsOf(entry: number): readonly [number, number, number, number] {
    const { reaches, grid } = this
    const at = 4 * entry
    return grid.rangeOf(reaches[at], reaches[at + 1], reaches[at + 2], reaches[at + 3])
  }

  /** The cell where the centre of an arc lies; -1 for anything else. */
  private centreCell(entry: number): number {
    const centre = centreOf(this.entityAt(entry))
    if (!centre) return -1
    const { x, y } = centre
    const [column, row] = this.grid.rangeOf(x, y, x, y)
    return row * this.grid.columns + column
  }

  private isFound(entry: number, box: Box): boolean {
    if (!this.reachTouches(entry, box)) {
      const centre = centreOf(this.entityAt(entry))
      if (!centre || boxDist(box, centre) > 0) return false
    }
    return !(this.frozenHere && this.isFrozenHere(this.entityAt(entry)))
  }

  private reachTouches(entry: number, box: Box): boolean {
    const { reaches } = this
    const at = 4 * entry
    return (
      reaches[at] <= box.maxx &&
      reaches[at + 2] >= box.minx &&
      reaches[at + 1] <= box.maxy &&
      reaches[at + 3] >= box.miny
    )
  }

  private countLeaves(name: string, path: string[]): number {
    const known = this.leaves.get(name)
    if (known !== undefined) return known
    const block = this.doc.blocks.get(name)
    if (!block || path.length >= MAX_NESTING || path.includes(name)) return 0
    path.push(name)
    let count = 0
    for (const entity of block.entities) {
      if (entity.type !== 'INSERT') count++
      else {
        const cells = Math.max(1, entity.cols || 1) * Math.max(1, entity.rows || 1)
        count += cells * this.countLeaves(entity.block, path)
      }
    }
    path.pop()
    this.leaves.set(name, count)
    return count
  }
}

export function writeBox(boxes: Float64Array, entry: number, box: Readonly<Box>): void {
  const at = 4 * entry
  boxes[at] = box.minx
  boxes[at + 1] = box.miny
  boxes[at + 2] = box.maxx
  boxes[at + 3] = box.maxy
}
