/**
 * The scene: the display list of one document, every entity flattened into items in drawing order.
 * Built once, in steps, and then patched with the entities of each edit, at a cost that depends on
 * those entities and not on the drawing around them.
 */
import { boxInside, INF_BOX, isSomewhere } from '../geometry/boxes.ts'
import { isComposite } from '../geometry/drawnContent.ts'
import { IDENTITY, unionBox } from '../geometry/matrix.ts'
import type { Moved } from '../model/journal.ts'
import { drain, type Steps } from '../model/steps.ts'
import type { Box, Document, Entity } from '../model/types.ts'
import { Builder } from './buildScene.ts'
import { EntityFinder } from './entityFinder.ts'
import { IdIndex } from './idIndex.ts'
import { hides, type ItemList, ItemTable, Row } from './itemTable.ts'
import { isCheaperAnew } from './rebuilding.ts'
import { SceneGrid } from './sceneGrid.ts'
import type { SceneItem } from './sceneItems.ts'

/** From so many items on, a build also lays the grid, in steps, so that the first frame needn't. */
const GRID_AHEAD = 20000
const GRID_TICK = 2000
/** Gaps are closed once there are more of them than items, and at least so many. */
const MOST_GAPS = 20000
/** To put so many items in order takes no longer than to look whether that is needed. */
const FEW = 50_000
/** A view of more than this share of the drawing reads through the table: faster than sorting what a grid finds. */
const GRID_SHARE = 0.05

export class Scene {
  readonly doc: Document
  /** Counts the patches since the build. */
  version = 0
  grid: SceneGrid | null = null
  /** True when an array or nested blocks were larger than can be shown, and only a part was built. */
  cut = false
  /** False while items of a large drawing lie above others that belong over them, but hide nothing there. */
  isInOrder = true
  finder = new EntityFinder()
  /** In drawing order; erased items leave a gap. */
  table: ItemTable

  private gaps = 0
  /** The gap that each entity left last, for when an undo brings it back. */
  private readonly left = new Map<number, { first: number; count: number }>()
  private listed: SceneItem[] | null = null
  private firstOf = new IdIndex()
  private placeholders = 0
  private extents: Box | null = null
  private extentsAreOfPlaceholders = false
  private extentsAreStale = false

  /** Takes over the list that a builder adds its items to. */
  constructor(doc: Document, items: SceneItem[]) {
    this.doc = doc
    let maker: Builder | null = null
    this.table = new ItemTable(items, {
      itemOf(leaf, style) {
        maker ??= new Builder(doc)
        return maker.remake(leaf, style)
      },
      itemsOf(entity) {
        // A builder has only so much block content to give.
        if (isComposite(entity)) maker = null
        maker ??= new Builder(doc)
        const builder = maker
        builder.items = []
        builder.emit(entity, IDENTITY, null, entity.id)
        return builder.items
      },
    })
  }

  /** All items, in drawing order. Only to be read. */
  get items(): readonly SceneItem[] {
    this.listed ??= listedItems(this.table)
    return this.listed
  }

  /** How many items there are: cheaper to ask for than the length of the list. */
  get count(): number {
    return this.table.length - this.gaps
  }

  /** The items of one top-level entity, in the order in which they were made. */
  readonly byId = {
    get: (id: number): SceneItem[] | undefined => {
      const first = this.firstOf.get(id)
      if (first === undefined) return undefined
      const { table } = this
      const found: SceneItem[] = []
      for (let at = first; table.idAt(at) === id; at++) {
        const item = table.itemAt(at)
        if (item) found.push(item)
      }
      return found
    },
    has: (id: number): boolean => this.firstOf.get(id) !== undefined,
  }

  get bbox(): Box | null {
    if (this.extentsAreStale) {
      const { table, placeholders } = this
      const drawn = table.extents(placeholders ? (place) => table.isPlaceholder(place) : undefined)
      this.extentsAreOfPlaceholders = !drawn
      this.extents = drawn ?? (placeholders ? table.extents() : null)
      this.extentsAreStale = false
    }
    return this.extents
  }

  set bbox(box: Box | null) {
    this.extents = box
    this.extentsAreStale = false
    this.extentsAreOfPlaceholders = false
  }

  /** The places of all items that touch the box, in drawing order. */
  *placesIn(box: Box): Steps<Uint32Array> {
    const extents = this.bbox
    if (!extents || boxInside(extents, box)) return yield* this.table.all()
    if (this.grid && shareOf(extents, box) < GRID_SHARE) return yield* this.gridPlaces(box)
    return yield* this.table.within(box)
  }

  /** The items that touch the box, or all, to be gone through once: see `ItemList`. */
  *itemList(box?: Box): Steps<ItemList> {
    for (;;) {
      const { version, table } = this
      const list = yield* table.list(box ? yield* this.placesIn(box) : yield* table.all())
      // An edit in between can give items other places.
      if (version === this.version) return list
    }
  }

  *gridPlaces(box: Box): Steps<Uint32Array> {
    const places = Uint32Array.from(yield* sceneGrid(this).querySteps(box)).sort()
    // Another search in between two steps can have an item found twice.
    let count = 0
    for (let i = 0; i < places.length; i++) {
      if (i === 0 || places[i] !== places[i - 1]) places[count++] = places[i]
    }
    return places.subarray(0, count)
  }

  /** Takes note of items that the builder has just added to the end of the list, from `first` on. */
  noteBuilt(id: number, first: number): void {
    const { table } = this
    if (table.length > first) this.firstOf.set(id, first)
    for (let at = first; at < table.length; at++) {
      const item = table.enter(at)
      if (item?.ui) this.placeholders++
    }
  }

  /** Called once, when everything is built. */
  finish({ cut }: Builder): void {
    this.extentsAreStale = true
    this.cut = cut
  }

  /** Shows what another scene of the same document shows, which is of no use afterwards. */
  takeOver(fresh: Scene): void {
    this.table = fresh.table
    this.firstOf = fresh.firstOf
    this.finder = fresh.finder
    this.grid = fresh.grid
    this.placeholders = fresh.placeholders
    this.cut = fresh.cut
    this.isInOrder = true
    this.gaps = 0
    this.left.clear()
    this.listed = null
    this.extentsAreStale = true
    this.version++
  }

  /** Has the grid no longer find the items of these entities: before they are replaced. */
  leaveGrid(ids: Iterable<number>): void {
    const { grid, table } = this
    if (!grid) return
    const places: number[] = []
    for (const id of ids) {
      const first = this.firstOf.get(id) ?? table.length
      for (let at = first; at < table.length && table.idAt(at) === id; at++) places.push(at)
    }
    grid.remove(places)
  }

  /**
   * Puts new items in the place of an entity's old ones, which have left the grid. As many as before keep their
   * places in the drawing order, as do those that an undo brings back; others go to its end.
   */
  replace(id: number, items: readonly SceneItem[]): void {
    this.listed = null
    const { table } = this
    const first = this.firstOf.get(id) ?? table.length
    let end = first
    while (end < table.length && table.idAt(end) === id) end++
    for (let place = first; place < end; place++) this.forget(place)
    if (items.length === end - first) {
      items.forEach((item, i) => {
        table.set(first + i, item)
      })
    } else {
      const gap = this.left.get(id)
      for (let place = first; place < end; place++) table.clear(place)
      this.gaps += end - first
      if (end > first) this.left.set(id, { first, count: end - first })
      if (items.length) {
        const returns = gap?.count === items.length
        const start = returns ? gap.first : table.length
        if (returns) this.gaps -= gap.count
        this.firstOf.set(id, start)
        items.forEach((item, i) => {
          table.set(start + i, item)
        })
      } else {
        this.firstOf.delete(id)
      }
    }
    for (const item of items) this.include(item)
  }

  /** Whether the items of these entities, which were just found, lie between those of their neighbours. */
  areInOrder(ids: Iterable<number>): boolean {
    const { doc, finder, firstOf } = this
    const firstFrom = (start: number, way: 1 | -1): number | undefined => {
      for (let place = start; doc.entities[place]; place += way) {
        const first = firstOf.get(doc.entities[place].id)
        if (first !== undefined) return first
      }
    }
    for (const id of ids) {
      const first = firstOf.get(id)
      if (first === undefined) continue
      const place = finder.placeOf(id)
      if ((firstFrom(place - 1, -1) ?? -1) > first) return false
      if ((firstFrom(place + 1, 1) ?? Infinity) < first) return false
    }
    return true
  }

  /**
   * Whether an item of these entities hides another, or is hidden, otherwise than in the document. True also when that
   * would take long to see.
   */
  mayHideWrongly(ids: ReadonlySet<number>): boolean {
    const { table, finder } = this
    const grid = sceneGrid(this)
    const most = grid.looked + FEW
    const pairs: { id: number; other: number; isAbove: boolean }[] = []
    for (const id of ids) {
      for (const { pos, bbox } of this.byId.get(id) ?? []) {
        const isArea = hides(table.rowAt(pos))
        const places = drain(grid.querySteps(bbox ?? INF_BOX))
        if (grid.looked > most) return true
        for (const place of places) {
          const other = table.idAt(place)!
          if (other !== id && (isArea || hides(table.rowAt(place))))
            pairs.push({ id, other, isAbove: pos > place })
        }
      }
    }
    findEntities(
      this,
      pairs.map(({ other }) => other),
    )
    return pairs.some(
      ({ id, other, isAbove }) => finder.placeOf(id) > finder.placeOf(other) !== isAbove,
    )
  }

  /** Moves the items of very many entities; answers the ids of those that have to be built again. */
  move({ entities, dx, dy }: Moved): number[] {
    const { table, firstOf } = this
    const others: number[] = []
    let next = 0
    for (const entity of entities) {
      // Mostly they come one after another.
      const first = table.idAt(next) === entity.id ? next : firstOf.get(entity.id)
      if (first === undefined) continue
      if (this.placeholders && this.hasPlaceholder(first)) others.push(entity.id)
      else next = table.move(first, entity, dx, dy)
    }
    this.listed = null
    this.extentsAreStale = true
    if (this.grid) drain(layGrid(this))
    return others
  }

  private hasPlaceholder(first: number): boolean {
    const { table } = this
    const id = table.idAt(first)
    for (let at = first; table.idAt(at) === id; at++) if (table.isPlaceholder(at)) return true
    return false
  }

  /** A drawing that grew to several times its size gets a grid that fits it: in few cells all is slow to find. */
  fitGrid(): void {
    if (this.grid && this.table.length > 4 * this.grid.laidFor + 1000) drain(layGrid(this))
  }

  /** Erasing and restoring much of a drawing again and again must not let the list grow without end. */
  closeGaps(): void {
    if (this.gaps > Math.max(MOST_GAPS, this.count)) this.arrange()
  }

  /** Brings the items into the order in which the document has their entities: far quicker than to build all again. */
  arrange(): void {
    const { doc, table, firstOf } = this
    const order = new Uint32Array(table.length)
    let end = 0
    for (const { id } of doc.entities) {
      const first = firstOf.get(id)
      if (first === undefined) continue
      firstOf.set(id, end)
      for (let at = first; table.idAt(at) === id; at++) order[end++] = at
    }
    const places = table.arrange(order, end)
    this.grid?.renumber(places)
    this.isInOrder = true
    this.gaps = 0
    this.left.clear()
    this.listed = null
  }

  /** Looks at no item: most were never made. */
  private forget(place: number): void {
    const { table, extents } = this
    if (table.isPlaceholder(place)) this.placeholders--
    if (this.extentsAreStale || !extents || table.rowAt(place) === Row.endless) return
    this.extentsAreStale = table.reachesEdge(place, extents)
  }

  private include(item: SceneItem): void {
    this.grid?.insert(item.pos)
    if (item.ui) this.placeholders++
    if (this.extentsAreStale || !item.bbox || !isSomewhere(item.bbox)) return
    if (item.ui) {
      if (!this.extents) this.extentsAreStale = true
    } else if (this.extents && this.extentsAreOfPlaceholders) {
      this.extentsAreStale = true
    } else {
      this.extents = unionBox(this.extents, item.bbox)
      this.extentsAreOfPlaceholders = false
    }
  }
}

function listedItems(table: ItemTable): SceneItem[] {
  const items: SceneItem[] = []
  for (let place = 0; place < table.length; place++) {
    const item = table.itemAt(place)
    if (item) items.push(item)
  }
  return items
}

/** Builds the scene of a document at once. */
export function buildScene(doc: Document): Scene {
  return drain(buildSceneSteps(doc))
}

/** Pausing takes longer than a small entity. */
const ENTITIES_PER_STEP = 8

/** What a build pauses with while it has nothing to do until more entities arrive. */
export const WAITING = -1

/**
 * Builds the scene of a document, pausing with the share done after a few entities and within large blocks.
 * While `arriving` says so, entities are still being added at the end.
 */
export function* buildSceneSteps(
  doc: Document,
  arriving: { readonly more: boolean } = { more: false },
): Steps<Scene> {
  const builder = new Builder(doc)
  const scene = new Scene(doc, builder.items)
  builder.table = scene.table
  const { entities } = doc
  for (let i = 0; i < entities.length || arriving.more; i++) {
    while (i === entities.length && arriving.more) yield WAITING
    const entity = entities[i]
    if (!entity) continue
    builder.frac = i / entities.length
    const first = builder.items.length
    if (entity.type === 'INSERT') {
      yield* builder.emitSteps(entity, IDENTITY, null, entity.id)
    } else {
      builder.emit(entity, IDENTITY, null, entity.id)
    }
    scene.noteBuilt(entity.id, first)
    scene.finder.note(entity.id, i)
    if (i % ENTITIES_PER_STEP === 0) yield (i + 1) / entities.length
  }
  scene.finish(builder)
  if (scene.count >= GRID_AHEAD) yield* layGrid(scene)
  return scene
}

function* layGrid(scene: Scene): Steps<void> {
  const { table } = scene
  const grid = new SceneGrid(scene.bbox, table)
  for (let place = 0; place < table.length; place++) {
    if (table.rowAt(place) !== Row.none) grid.insert(place)
    if (place % GRID_TICK === 0) yield 1
  }
  scene.grid = grid
}

/** The scene's grid, laid on the first call. */
function sceneGrid(scene: Scene): SceneGrid {
  if (!scene.grid) drain(layGrid(scene))
  return scene.grid!
}

/** What may be seen in a world box, in drawing order. With everything in view that is the scene's own list. */
export function visibleItems(
  scene: Scene,
  minx: number,
  miny: number,
  maxx: number,
  maxy: number,
): readonly SceneItem[] {
  const box = { minx, miny, maxx, maxy }
  if (!scene.bbox || boxInside(scene.bbox, box)) return scene.items
  const places = drain(scene.gridPlaces(box))
  return Array.from(places, (place) => scene.table.itemAt(place)).filter((item) => item !== null)
}

function shareOf(whole: Box, part: Box): number {
  const width = Math.min(whole.maxx, part.maxx) - Math.max(whole.minx, part.minx)
  const height = Math.min(whole.maxy, part.maxy) - Math.max(whole.miny, part.miny)
  const share = (width * height) / ((whole.maxx - whole.minx) * (whole.maxy - whole.miny))
  return Number.isFinite(share) ? Math.max(0, share) : 1
}

/** The box of all items that have one. Placeholders count only when asked for, or when nothing else is there. */
export function itemsBox(items: readonly SceneItem[], placeholders = false): Box | null {
  return boxOfItems(items, placeholders) ?? (placeholders ? null : boxOfItems(items, true))
}

function boxOfItems(items: readonly SceneItem[], placeholders: boolean): Box | null {
  let minx = Infinity
  let miny = Infinity
  let maxx = -Infinity
  let maxy = -Infinity
  for (const item of items) {
    const box = item.bbox
    if (!box || (item.ui && !placeholders)) continue
    if (box.minx < minx) minx = box.minx
    if (box.miny < miny) miny = box.miny
    if (box.maxx > maxx) maxx = box.maxx
    if (box.maxy > maxy) maxy = box.maxy
  }
  return minx <= maxx ? { minx, miny, maxx, maxy } : null
}

type Entities = Pick<Scene, 'doc' | 'finder'>

/** The top-level entities of the scene's document that have these ids. Many are found at the cost of one. */
export function findEntities(scene: Entities, ids: Iterable<number>): Map<number, Entity> {
  return scene.finder.find(scene.doc.entities, ids)
}

/** Those of the top-level entities with these ids that are still there, in the order of the ids. */
export function entitiesLeft(scene: Entities, ids: Iterable<number>): Entity[] {
  const { doc, finder } = scene
  const seen = Array.from(ids, (id) => finder.at(doc.entities, id) ?? id)
  const missed = seen.filter((each) => typeof each === 'number')
  // However many are gone, the drawing is looked through only once.
  const found = missed.length ? findEntities(scene, missed) : null
  return seen
    .map((each) => (typeof each === 'number' ? found?.get(each) : each))
    .filter((each) => each !== undefined)
}

/** Finds top-level entities of the scene's document by their ids: a few, or such as are mostly there. */
export function entityLookup(scene: Entities): (id: number) => Entity | null {
  const { doc } = scene
  return (id) => scene.finder.at(doc.entities, id) ?? findEntities(scene, [id]).get(id) ?? null
}

/**
 * Renews the items of the entities with these ids; those of all when they are most of a large drawing. What
 * only moved keeps its items' places and looks. All are put in order, in a large drawing only when something
 * would be hidden, or hide others, otherwise than in the document.
 */
export function updateScene(
  scene: Scene,
  ids: readonly number[],
  moved: Moved | null = null,
): Scene {
  if (isCheaperAnew(ids.length, scene.finder.length, scene.doc.entities.length)) {
    scene.takeOver(buildScene(scene.doc))
    return scene
  }
  const builder = new Builder(scene.doc)
  const wanted = new Set(ids)
  if (moved) for (const id of scene.move(moved)) wanted.add(id)
  const found = findEntities(scene, wanted)
  scene.leaveGrid(wanted)
  for (const id of wanted) {
    const entity = found.get(id)
    builder.items = []
    if (entity) builder.emit(entity, IDENTITY, null, id)
    scene.replace(id, builder.items)
  }
  scene.isInOrder &&= scene.areInOrder(wanted)
  if (!scene.isInOrder && (moved || scene.count < FEW || scene.mayHideWrongly(wanted)))
    scene.arrange()
  scene.closeGaps()
  scene.fitGrid()
  scene.cut ||= builder.cut
  scene.version++
  return scene
}
