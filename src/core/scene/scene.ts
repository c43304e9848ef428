/**
 * The scene: the display list of one document, every entity flattened into items in drawing order.
 * Built once, in steps, and then patched with the entities of each edit, at a cost that depends on
 * those entities and not on the drawing around them.
 */
import { IDENTITY, unionBox } from '../geometry/matrix.ts'
import { drain, type Steps } from '../model/steps.ts'
import type { Box, Document, Entity } from '../model/types.ts'
import { Builder } from './buildScene.ts'
import { IdIndex } from './idIndex.ts'
import { SceneGrid } from './sceneGrid.ts'
import type { SceneItem } from './sceneItems.ts'

export * from './sceneItems.ts'

/** From so many items on, a build also lays the grid, in steps, so that the first frame needn't. */
const GRID_AHEAD = 20000
const GRID_TICK = 2000

export class Scene {
  readonly doc: Document
  /** Counts the patches since the build. */
  version = 0
  grid: SceneGrid | null = null
  /** True when an array or nested blocks were larger than can be shown, and only a part was built. */
  cut = false
  /** How many items mask what lies below them. */
  wipeouts = 0
  /** How many lines have no end, and so no box. */
  endless = 0
  /** Where each entity was last seen in the document's list: a hint that is always checked. */
  readonly entIndex = new IdIndex()
  _entLen = 0
  /** The drawer's: how many wipeouts lie over one another, for one version of the scene. */
  _levels: { version: number; highest: number } | null = null

  /** In drawing order; erased items leave a hole until the whole list is next asked for. */
  private slots: (SceneItem | null)[]
  private holes = 0
  private readonly firstOf = new IdIndex()
  private extents: Box | null
  private extentsAreOfPlaceholders: boolean
  private extentsAreStale = false

  constructor(builder: Builder) {
    this.doc = builder.doc
    this.slots = builder.items
    this.extents = builder.bbox ?? builder.uiBox
    this.extentsAreOfPlaceholders = !builder.bbox
    this.cut = builder.cut
  }

  /** All items, in drawing order. Only to be read. */
  get items(): readonly SceneItem[] {
    if (this.holes) this.closeHoles()
    return this.slots as SceneItem[]
  }

  get count(): number {
    return this.slots.length - this.holes
  }

  /** The items of one top-level entity, in the order in which they were made. */
  readonly byId = {
    get: (id: number): SceneItem[] | undefined => {
      const first = this.firstOf.get(id)
      if (first === undefined) return undefined
      const found: SceneItem[] = []
      for (let at = first; this.slots[at]?.id === id; at++) found.push(this.slots[at]!)
      return found
    },
    has: (id: number): boolean => this.firstOf.get(id) !== undefined,
  }

  get bbox(): Box | null {
    if (this.extentsAreStale) {
      const drawn = boxOfItems(this.slots, false)
      this.extentsAreOfPlaceholders = !drawn
      this.extents = drawn ?? boxOfItems(this.slots, true)
      this.extentsAreStale = false
    }
    return this.extents
  }

  set bbox(box: Box | null) {
    this.extents = box
    this.extentsAreStale = false
    this.extentsAreOfPlaceholders = false
  }

  /** The items at these places, in drawing order. */
  inOrder(found: readonly SceneItem[]): SceneItem[] {
    const places = new Uint32Array(found.length)
    for (let i = 0; i < found.length; i++) places[i] = found[i].pos
    places.sort()
    const ordered = new Array<SceneItem>(found.length)
    for (let i = 0; i < places.length; i++) ordered[i] = this.slots[places[i]]!
    return ordered
  }

  /** Takes note of items that the builder has just added to the end of the list, from `first` on. */
  noteBuilt(id: number, first: number): void {
    const { slots } = this
    if (slots.length > first) this.firstOf.set(id, first)
    for (let at = first; at < slots.length; at++) {
      const item = slots[at]!
      item.pos = at
      this.tally(item, 1)
    }
  }

  private tally(item: SceneItem, by: 1 | -1): void {
    if (item.kind === 'wipeout') this.wipeouts += by
    if (!item.bbox) this.endless += by
  }

  /** Called once, when everything is built. */
  finish({ bbox, uiBox, cut }: Builder): void {
    this.extents = bbox ?? uiBox
    this.extentsAreOfPlaceholders = !bbox
    this.cut = cut
  }

  /**
   * Puts new items in the place of an entity's old ones. As many as before keep their places in the
   * drawing order; otherwise they go to its end.
   */
  replace(id: number, items: readonly SceneItem[]): void {
    const old = this.byId.get(id) ?? []
    for (const item of old) this.forget(item)
    if (items.length === old.length) {
      items.forEach((item, i) => {
        item.pos = old[i].pos
        this.slots[item.pos] = item
      })
    } else {
      for (const item of old) this.slots[item.pos] = null
      this.holes += old.length
      if (items.length) this.firstOf.set(id, this.slots.length)
      else this.firstOf.delete(id)
      for (const item of items) {
        item.pos = this.slots.length
        this.slots.push(item)
      }
    }
    for (const item of items) this.include(item)
  }

  private forget(item: SceneItem): void {
    this.grid?.remove(item)
    this.tally(item, -1)
    const { extents } = this
    const { bbox } = item
    if (this.extentsAreStale || !extents || !bbox) return
    this.extentsAreStale =
      bbox.minx <= extents.minx ||
      bbox.miny <= extents.miny ||
      bbox.maxx >= extents.maxx ||
      bbox.maxy >= extents.maxy
  }

  private include(item: SceneItem): void {
    this.grid?.insert(item)
    this.tally(item, 1)
    if (this.extentsAreStale || !item.bbox) return
    if (item.ui) {
      if (!this.extents) this.extentsAreStale = true
    } else if (this.extents && this.extentsAreOfPlaceholders) {
      this.extentsAreStale = true
    } else {
      this.extents = unionBox(this.extents, item.bbox)
      this.extentsAreOfPlaceholders = false
    }
  }

  private closeHoles(): void {
    const { slots } = this
    let end = slots.indexOf(null)
    let lastId: number | undefined
    for (let at = end; at < slots.length; at++) {
      const item = slots[at]
      if (!item) continue
      if (item.id !== lastId) this.firstOf.set(item.id, end)
      lastId = item.id
      item.pos = end
      slots[end++] = item
    }
    slots.length = end
    this.holes = 0
  }
}

/** Builds the scene of a document at once. */
export function buildScene(doc: Document): Scene {
  return drain(buildSceneSteps(doc))
}

/** Builds the scene of a document, pausing with the share done after each entity and within large blocks. */
export function* buildSceneSteps(doc: Document): Steps<Scene> {
  const builder = new Builder(doc)
  const scene = new Scene(builder)
  const { entities } = doc
  const total = entities.length
  for (let i = 0; i < entities.length; i++) {
    const entity = entities[i]
    if (!entity) continue
    builder.frac = i / total
    const first = builder.items.length
    if (entity.type === 'INSERT') {
      yield* builder.emitSteps(entity, IDENTITY, null, entity.id)
    } else {
      builder.emit(entity, IDENTITY, null, entity.id)
    }
    scene.noteBuilt(entity.id, first)
    scene.entIndex.set(entity.id, i)
    yield (i + 1) / total
  }
  scene._entLen = total
  scene.finish(builder)
  if (scene.count >= GRID_AHEAD) yield* layGrid(scene)
  return scene
}

function* layGrid(scene: Scene): Steps<void> {
  const { items } = scene
  const grid = new SceneGrid(scene.bbox, items.length)
  for (let i = 0; i < items.length; i++) {
    grid.insert(items[i])
    if (i % GRID_TICK === 0) yield 1
  }
  scene.grid = grid
}

/** The scene's grid, laid on the first call. */
export function sceneGrid(scene: Scene): SceneGrid {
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
  const box = scene.bbox
  if (!box) return scene.items
  if (minx <= box.minx && miny <= box.miny && maxx >= box.maxx && maxy >= box.maxy) {
    return scene.items
  }
  return scene.inOrder(sceneGrid(scene).query({ minx, miny, maxx, maxy }))
}

/** The box of all items that have one. Placeholders count only when asked for, or when nothing else is there. */
export function itemsBox(items: readonly SceneItem[], placeholders = false): Box | null {
  return boxOfItems(items, placeholders) ?? (placeholders ? null : boxOfItems(items, true))
}

function boxOfItems(items: readonly (SceneItem | null)[], placeholders: boolean): Box | null {
  let minx = Infinity
  let miny = Infinity
  let maxx = -Infinity
  let maxy = -Infinity
  for (const item of items) {
    const box = item?.bbox
    if (!box || (item.ui && !placeholders)) continue
    if (box.minx < minx) minx = box.minx
    if (box.miny < miny) miny = box.miny
    if (box.maxx > maxx) maxx = box.maxx
    if (box.maxy > maxy) maxy = box.maxy
  }
  return minx <= maxx ? { minx, miny, maxx, maxy } : null
}

/** How far around its remembered place an entity is looked for, once others were erased before it. */
const NEARBY = 64

/** Finds top-level entities by id. The remembered places are only a hint, renewed at most once. */
export function entityLookup(scene: Scene): (id: number) => Entity | null {
  const { doc, entIndex } = scene
  let isRenewed = false

  const remembered = (id: number): Entity | null => {
    const hint = entIndex.get(id)
    if (hint === undefined) return null
    const { entities } = doc
    if (entities[hint]?.id === id) return entities[hint]
    for (let at = Math.min(hint, entities.length) - 1; at >= 0 && at >= hint - NEARBY; at--) {
      if (entities[at]?.id !== id) continue
      entIndex.set(id, at)
      return entities[at]
    }
    return null
  }
  const remember = (from: number): void => {
    const { entities } = doc
    for (let at = from; at < entities.length; at++) {
      const entity = entities[at]
      if (entity) entIndex.set(entity.id, at)
    }
    scene._entLen = entities.length
  }

  return (id) => {
    const known = remembered(id)
    if (known || isRenewed) return known
    const before = scene._entLen
    if (doc.entities.length > before) {
      remember(before)
      const added = remembered(id)
      if (added) return added
    }
    isRenewed = true
    entIndex.clear()
    remember(0)
    return remembered(id)
  }
}

/** Renews the items of the entities with these ids, and of no other. */
export function updateScene(scene: Scene, ids: Iterable<number>): Scene {
  const builder = new Builder(scene.doc)
  const find = entityLookup(scene)
  for (const id of new Set(ids)) {
    const entity = find(id)
    builder.items = []
    if (entity) builder.emit(entity, IDENTITY, null, id)
    scene.replace(id, builder.items)
  }
  scene.cut ||= builder.cut
  scene.version++
  return scene
}
