/**
 * The drawing canvas: shows one session, follows its changes, and keeps what belongs to working on it: the
 * view, the selection, the cursor, the drafting switches. It tells everybody else by events.
 */
import {
  boxBetween,
  boxInside,
  givesScale,
  longerSide,
  overlap,
} from '../../src/core/geometry/boxes.ts'
import { apply, rotation } from '../../src/core/geometry/matrix.ts'
import { withClipPartners } from '../../src/core/layouts/viewports.ts'
import { inDrawOrder } from '../../src/core/model/entityPlaces.ts'
import type { Moved } from '../../src/core/model/journal.ts'
import { paperMmPerUnit, paperRects } from '../../src/core/model/layouts.ts'
import type { ChangeInfo, Session } from '../../src/core/model/session.ts'
import { drain, type Steps } from '../../src/core/model/steps.ts'
import type {
  Box,
  DisplayView,
  Document,
  Entity,
  Layout,
  Point,
  ViewportEntity,
} from '../../src/core/model/types.ts'
import { asPart, UnfinishedWork } from '../../src/core/model/unfinishedWork.ts'
import type { GripPick } from '../../src/core/pick/grips.ts'
import {
  type PickOptions,
  pickEntity,
  selectInBox,
  selectInTurnedBox,
  showsAnythingIn,
} from '../../src/core/pick/pick.ts'
import { DEFAULT_KINDS } from '../../src/core/pick/snapModes.ts'
import type { SnapResult } from '../../src/core/pick/snaps.ts'
import { isLocked, SpatialIndex } from '../../src/core/pick/spatialIndex.ts'
import { type AcquiredPoint, pruneAcquired } from '../../src/core/pick/tracking.ts'
import {
  fitView,
  screenToWorld,
  worldToScreen,
  zoomAt,
  zoomLimits,
} from '../../src/core/scene/displayView.ts'
import { GRID_DEFAULTS } from '../../src/core/scene/draw/draftingGrid.ts'
import type { DrawingOptions } from '../../src/core/scene/draw/drawScene.ts'
import { isCheaperAnew, isLongPatch, LONG } from '../../src/core/scene/rebuilding.ts'
import {
  buildScene,
  buildSceneSteps,
  entitiesLeft,
  entityLookup,
  type Scene,
  updateScene,
} from '../../src/core/scene/scene.ts'
import type { Gesture } from '../../src/core/view/frameCache.ts'
import { ZOOMFACTOR_DEFAULT } from '../../src/core/view/zoomFactor.ts'
import type { ToolContract } from '../app/host.ts'
import { Frames } from './frames.ts'
import { changesOnlyLayers, keepsOthers } from './layerChanges.ts'
import { MAX_RENEWED, PROGRESSIVE_SLICE_MS } from './modelPicture.ts'
import { overlayColours } from './overlays.ts'
import { PointerInput } from './pointer.ts'
import { type Resolved, resolvePoint } from './resolvePoint.ts'
import { givenBack } from './staysSelected.ts'
import './textMeasure.ts'
import type { Painter, ViewportSettings } from './types.ts'

/** Reach of object snaps and of picking, in pixels. */
const SNAP_PX = 12
export const PICK_PX = 6
export const CANVAS_BG = { light: '#ffffff', dark: '#1b1f23' }
/** Pixels to a unit where there is nothing to fit. */
const NEW_ZOOM = 1
/** Left free on every side of what is fitted. */
const FIT_MARGIN = 0.04
/** How much of the time for building goes into the scene, about. */
const SCENE_SHARE = 0.6
/** To bring more objects in blocks up to date at once would hold the window for seconds. */
const MOST_PIECES = 200_000

interface Shown {
  scene: Scene
  index: SpatialIndex
}

export interface ViewportEvents {
  view: []
  selection: [selection: Set<number>]
  doc: []
  change: [change: ChangeInfo]
  structure: []
  /** The share of the picture that is built after a large change; null when it is done. */
  building: [share: number | null]
  cursor: [point: Point | null]
}

type Listener<Name extends keyof ViewportEvents> = (...args: ViewportEvents[Name]) => void

export interface SessionOptions {
  /** Shows the whole drawing when there is no `view`. */
  fit?: boolean
  view?: Pick<DisplayView, 'cx' | 'cy' | 'zoom' | 'rot'> | null
  selection?: Iterable<number>
  scene?: Scene | null
  index?: SpatialIndex | null
  /** The view that the file was saved with. */
  initialView?: Box | null
  rot?: number
  /** The sheet that is drawn, and the window of it that the model is worked on through. */
  layout?: Layout | null
  mspace?: ModelSpace | null
}

/** The model worked on through a window of a layout. */
export interface ModelSpace {
  sheetWindow: ViewportEntity
  paperView: DisplayView
  paperScene: Scene
  zoomExtents(): void
  /** Shows the box in the window; false when the whole sheet moves instead. */
  zoomBox(box: Box, margin: number): boolean
  /** The middle of the window on the canvas, unless the whole sheet moves. */
  readonly middle: Point | null
  /** Whether the window doesn't show what the model does. */
  hides(entity: Entity): boolean
  /** The part of the model that lies within its frame: beside it the sheet is seen, and nothing can be chosen. */
  readonly frame: Box
  /** Whether the point lies in that part, and in what a boundary leaves of it. */
  holds(p: Point): boolean
}

export class Viewport {
  readonly canvas: HTMLCanvasElement
  readonly ctx: CanvasRenderingContext2D
  view: DisplayView = { cx: 0, cy: 0, zoom: NEW_ZOOM, width: 800, height: 600 }
  dpr = devicePixelRatio || 1

  // What is shown. There is nothing here before the first `setSession`.
  session!: Session
  doc!: Document
  private shownScene!: Scene
  private shownIndex!: SpatialIndex
  private building: UnfinishedWork<Shown> | null = null
  selection = new Set<number>()
  layout: Layout | null = null
  /** The model as seen through a layout's windows, without the layers of these names. */
  modelScene: ((frozen: string[]) => Scene) | null = null
  mspace: ModelSpace | null = null

  readonly settings: ViewportSettings = {
    snap: true,
    kinds: new Set(DEFAULT_KINDS),
    ortho: false,
    polar: false,
    polarStep: 45,
    polarExtra: [],
    otrack: false,
    lineweights: false,
    transparency: true,
    dark: false,
    zoomFactor: ZOOMFACTOR_DEFAULT,
    grid: GRID_DEFAULTS.on,
    gridSpacing: GRID_DEFAULTS.spacing,
    gridMajor: GRID_DEFAULTS.major,
    gridStyle: GRID_DEFAULTS.style,
    gridPaperSpacing: GRID_DEFAULTS.paperSpacing,
    gridSnap: GRID_DEFAULTS.snap,
  }

  // The hand: where it is, what it has entered, what it works with.
  tool: ToolContract | null = null
  cursor: Point = { x: 0, y: 0 }
  rawCursor: Point = { x: 0, y: 0 }
  snapMarker: SnapResult | null = null
  gridMarker: Point | null = null
  acquired: AcquiredPoint[] = []
  /** The direction of the parallel snap, and where and from which line it was taken. */
  parallel: { dir: Point; at: Point; id: number } | null = null
  panTool = false
  busy = false
  showCross = false

  // Painted over the drawing.
  preview: Painter | null = null
  /** What lies over the drawing and under the grips whatever tool runs, in this order. */
  readonly overlays = new Set<Painter>()
  rubber: { a: Point; b: Point; crossing: boolean } | null = null
  gripHover: GripPick | null = null
  gripHot: GripPick | null = null
  gripHots: GripPick[] | null = null

  /** The time slice of a large drawing's picture; 0 for one step at a time. */
  progressiveSliceMs = PROGRESSIVE_SLICE_MS

  readonly listeners = new Map<keyof ViewportEvents, ((...args: never) => void)[]>()
  private from: Point | null = null
  private readonly given = new WeakMap<Document, Point>()
  private readonly frames: Frames
  private readonly input: PointerInput

  constructor(canvas: HTMLCanvasElement) {
    this.canvas = canvas
    this.ctx = canvas.getContext('2d')!
    this.frames = new Frames(this)
    this.input = new PointerInput(this)
    document.fonts.addEventListener('loadingdone', () => this.invalidate())
  }

  get scene(): Scene {
    this.building?.finish()
    return this.shownScene
  }

  get index(): SpatialIndex {
    this.building?.finish()
    return this.shownIndex
  }

  /** What finds the entities of the drawing by their ids: there at any time, unlike a scene that fits them. */
  get entities(): Pick<Scene, 'doc' | 'finder'> {
    return this.shownScene
  }

  finishBuilding(): void {
    this.building?.finish()
  }

  /** The picture is that of the drawing before its last change. */
  get isBuilding(): boolean {
    return this.building !== null
  }

  // Events

  on<Name extends keyof ViewportEvents>(name: Name, listener: Listener<Name>): () => void {
    this.listeners.set(name, [...(this.listeners.get(name) ?? []), listener])
    return () => this.off(name, listener)
  }

  off<Name extends keyof ViewportEvents>(name: Name, listener: Listener<Name>): void {
    const left = this.listeners.get(name)?.filter((known) => known !== listener)
    if (left) this.listeners.set(name, left)
  }

  emit<Name extends keyof ViewportEvents>(name: Name, ...args: ViewportEvents[Name]): void {
    const listeners = (this.listeners.get(name) ?? []) as Listener<Name>[]
    for (const listener of listeners) listener(...args)
  }

  // The session

  setSession(session: Session, options: SessionOptions = {}): void {
    const { fit = true, view, selection = [], scene, index, initialView } = options
    this.stopBuilding()
    if (this.session && this.session !== session) {
      this.session.onChange = null
      this.session.onBegin = null
      this.frames.forgetLast()
    }
    this.session = session
    this.doc = session.doc
    this.layout = options.layout ?? null
    this.mspace = options.mspace ?? null
    this.shownScene = scene ?? buildScene(this.doc)
    this.useIndex(index ?? new SpatialIndex(this.doc))
    this.selection = new Set(selection)
    this.lastPoint = null
    session.onChange = (change) => this.follow(change)
    session.onBegin = () => this.building?.restart()

    const rot = (view ? view.rot : options.rot) || 0
    this.view = turned(this.view, this.isModel ? rot : 0)
    if (view) {
      const { cx, cy, zoom } = view
      this.show({ ...this.view, cx, cy, zoom })
    } else if (fit && this.isModel && savedViewUsable(initialView, this)) {
      this.zoomBox(initialView, 0)
    } else if (fit) {
      this.zoomExtents()
    } else {
      this.requestRender()
    }
    this.emit('selection', this.selection)
    this.emit('doc')
  }

  private follow(change: ChangeInfo): void {
    const { ids, moved, structure, doc } = change
    if (structure && !keepsOthers(this.session, change)) {
      // Layers and blocks are shared: a step made in another space shows here too.
      this.rebuild(changesOnlyLayers(this.session, change))
    } else if (this.building) {
      this.building.restart()
    } else if (doc === this.doc) {
      this.patch(ids, moved)
    }
    const { selection } = this
    const lost = this.withdrawn(structure ? [...selection] : ids.filter((id) => selection.has(id)))
    for (const id of lost) selection.delete(id)
    this.requestRender()
    this.emit('change', change)
    if (lost.length) this.emit('selection', this.selection)
  }

  private patch(ids: readonly number[], moved: Moved | null): void {
    const { scene, index } = this
    const isLong = isLongPatch(ids.length, scene.finder.length, this.doc.entities.length)
    if (isLong || this.showMuch(ids)) {
      this.build(true, scene)
      return
    }
    this.frames.change(scene, moved ? null : ids, () => updateScene(scene, ids, moved))
    index.update(ids, moved, scene.finder)
  }

  /** Whether the blocks among these hold very many objects, and much of the drawing: all the seats of a hall do. */
  private showMuch(ids: readonly number[]): boolean {
    // When so few are undone, each of their items is looked at: slow after a build, which puts off making them.
    if (ids.length <= MAX_RENEWED) return false
    // The scene's finder notes how long the drawing is, and the patch has yet to hear how long it was.
    const wanted = new Set(ids)
    let pieces = 0
    for (const e of this.doc.entities) {
      if (e.type === 'INSERT' && wanted.has(e.id)) pieces += this.shownIndex._leafCount(e.block)
    }
    const { count } = this.shownScene
    return pieces > MOST_PIECES && isCheaperAnew(pieces, count, count)
  }

  private rebuild(keepsBoxes: boolean): void {
    // Boxes that an unfinished build would have measured anew still have to be.
    const wasBuilding = this.stopBuilding()
    const keeps = keepsBoxes && !wasBuilding
    if (Math.max(this.shownScene.count, this.doc.entities.length) >= LONG) this.build(keeps, null)
    else this.install(drain(this.buildSteps(keeps)), null)
  }

  /** Has the scene and the index built in steps, beside which the window lives on. */
  private build(keepsBoxes: boolean, renewed: Scene | null): void {
    this.input.resting.end()
    this.snapMarker = null
    this.building = new UnfinishedWork(
      () => this.buildSteps(keepsBoxes),
      (shown) => {
        this.building = null
        this.install(shown, renewed)
        this.emit('building', null)
        this.requestRender()
        // Not at once: whoever asked for the picture is in the middle of something.
        setTimeout(() => this.renewPointer())
      },
    )
    const { building } = this
    void building
      .run((share) => this.emit('building', share))
      .catch((error) => {
        // The window must not wait for ever for a picture that can't be built.
        if (this.building === building) this.stopBuilding()
        throw error
      })
  }

  private *buildSteps(keepsBoxes: boolean): Steps<Shown> {
    const scene = yield* asPart(buildSceneSteps(this.doc), 0, SCENE_SHARE)
    const index = keepsBoxes ? this.shownIndex : new SpatialIndex(this.doc, { deferred: true })
    yield* asPart(index.rebuildSteps(), SCENE_SHARE, 1)
    return { scene, index }
  }

  /** A scene that is only renewed lets the last picture stay until its own is drawn. */
  private install({ scene, index }: Shown, renewed: Scene | null): void {
    if (renewed) this.frames.change(renewed, null, () => renewed.takeOver(scene))
    else this.shownScene = scene
    this.useIndex(index)
  }

  /** True when something was being built. */
  private stopBuilding(): boolean {
    const { building } = this
    building?.stop()
    this.building = null
    if (building) this.emit('building', null)
    return building !== null
  }

  private useIndex(index: SpatialIndex): void {
    const { mspace } = this
    index.frozenHere = mspace && (() => mspace.sheetWindow.frozen)
    this.shownIndex = index
  }

  /** What is gone, hidden or locked by now: selected still, it would be erased or moved unseen. */
  private withdrawn(selected: readonly number[]): number[] {
    const left = entitiesLeft(this.entities, selected)
    const found = left.filter((entity) => this.isSelectable(entity))
    if (found.length === selected.length) return []
    const kept = this.withPartners(found.map(({ id }) => id))
    return selected.filter((id) => !kept.has(id))
  }

  /** For changes that don't come from the session: references, patterns, marks of a comparison. */
  refreshStructure(): void {
    this.refresh(false)
  }

  /** For when layers look different, or are shown or hidden, without an undo step. */
  refreshLayers(): void {
    this.refresh(true)
  }

  private refresh(keepsBoxes: boolean): void {
    this.rebuild(keepsBoxes)
    this.emit('structure')
    this.requestRender()
  }

  // The view

  /** Plain model space, neither a layout nor through one. */
  private get isModel(): boolean {
    return !this.layout && !this.mspace
  }

  get modelRot(): number {
    return this.isModel ? this.view.rot || 0 : 0
  }

  show(view: DisplayView): void {
    this.view = view
    this.requestRender()
    this.emit('view')
  }

  resize(): void {
    const { canvas } = this
    const { width: laidWidth, height: laidHeight } = canvas.getBoundingClientRect()
    const width = Math.max(10, Math.round(laidWidth))
    const height = Math.max(10, Math.round(laidHeight))
    this.dpr = devicePixelRatio || 1
    canvas.width = Math.round(width * this.dpr)
    canvas.height = Math.round(height * this.dpr)
    this.view = { ...this.view, width, height }
    this.requestRender()
  }

  zoomExtents(): void {
    if (this.mspace) {
      this.mspace.zoomExtents()
      return
    }
    const box = this.layout ? paperRects(this.layout).sheet : this.scene.bbox
    this.fit(box, FIT_MARGIN, NEW_ZOOM)
  }

  zoomBox(box: Box, margin = FIT_MARGIN): void {
    if (this.mspace?.zoomBox(box, margin)) return
    this.fit(box, margin, Math.max(this.view.zoom, NEW_ZOOM))
  }

  /** What gives no scale, such as a point, comes to the middle with the zoom `otherwise`. */
  private fit(box: Box | null, margin: number, otherwise: number): void {
    const { width, height } = this.view
    const view = fitView(box, width, height, margin, this.modelRot)
    this.show(box && givesScale(box) ? view : { ...view, zoom: otherwise })
  }

  /** Fits the screen rectangle between two corners. */
  zoomCorners(a: Point, b: Point, margin = FIT_MARGIN): void {
    if (!this.modelRot) {
      this.zoomBox(boxBetween(a, b), margin)
      return
    }
    const { view } = this
    const from = this.toScreen(a)
    const to = this.toScreen(b)
    const w = Math.max(Math.abs(to.x - from.x) / view.zoom, 1e-9)
    const h = Math.max(Math.abs(to.y - from.y) / view.zoom, 1e-9)
    const zoom = Math.min(view.width / w, view.height / h) * (1 - 2 * margin)
    this.show({ ...view, cx: (a.x + b.x) / 2, cy: (a.y + b.y) / 2, zoom })
  }

  /** The point of the canvas that keeps its place in a zoom that no pointer aims. */
  private get middle(): Point {
    return this.mspace?.middle ?? { x: this.view.width / 2, y: this.view.height / 2 }
  }

  zoomBy(factor: number, sx = this.middle.x, sy = this.middle.y): void {
    const { view, layout, mspace, shownScene } = this
    const sheetOrDrawing = layout ? paperRects(layout).sheet : (shownScene?.bbox ?? null)
    const limits = zoomLimits(mspace ? null : sheetOrDrawing, view.width, view.height)
    const zoomed = zoomAt(view, sx, sy, factor, limits)
    if (zoomed !== view) this.show(zoomed)
  }

  panPixels(dx: number, dy: number): void {
    const { view } = this
    const { x: cx, y: cy } = this.toWorld(view.width / 2 - dx, view.height / 2 - dy)
    this.show({ ...view, cx, cy })
  }

  /** Turns the model; not an undo step, but saved with the drawing. */
  setRot(rot: number): void {
    if (!this.isModel || this.modelRot === rot) return
    this.doc.viewTwist = rot
    this.show(turned(this.view, rot))
  }

  /** Shows a saved view. The model turns with it. */
  showAgain({ cx, cy, zoom, rot = 0 }: DisplayView): void {
    if (this.isModel) this.doc.viewTwist = rot
    const view = this.isModel ? turned(this.view, rot) : this.view
    this.show({ ...view, cx, cy, zoom })
  }

  toWorld(sx: number, sy: number): Point {
    return screenToWorld(this.view, sx, sy)
  }

  toScreen(p: Point): Point {
    return worldToScreen(this.view, p)
  }

  get tolWorld(): number {
    return SNAP_PX / this.view.zoom
  }

  // Selecting

  setSelection(ids: Iterable<number>): void {
    this.selection = this.withPartners(ids)
    givenBack(ids, this.selection)
    this.requestRender()
    this.emit('selection', this.selection)
  }

  /** Leaves out what is hidden or locked, and answers how many. */
  selectWithinReach(ids: Iterable<number>): number {
    const given = entitiesLeft(this.entities, ids)
    const found = given.filter((entity) => this.isSelectable(entity))
    this.setSelection(found.map(({ id }) => id))
    return given.length - found.length
  }

  private withPartners(ids: Iterable<number>): Set<number> {
    return this.layout ? withClipPartners(this.doc.entities, ids) : new Set(ids)
  }

  isSelectable(entity: Entity): boolean {
    return this.sees(entity) && !isLocked(this.doc, entity)
  }

  /** Whether no layer hides the entity here. */
  sees(entity: Entity): boolean {
    return this.shownIndex.sees(entity)
  }

  /** The box of an entity, without waiting for an index that is being built. */
  boxOf(entity: Entity): Readonly<Box> | null {
    return this.shownIndex.bboxOf(entity)
  }

  selectedEntities(): Entity[] {
    return entitiesLeft(this.entities, this.selection)
  }

  pick(p: Point, options: PickOptions = {}): Entity | null {
    if (!this.shownIndex || this.mspace?.holds(p) === false) return null
    return pickEntity(this.index, p, PICK_PX / this.view.zoom, { skipLocked: true, ...options })
  }

  /** For work that needs lines. */
  pickLine(p: Point, options: PickOptions = {}): Entity | null {
    return this.pick(p, { ...options, onlyByLines: true })
  }

  /** What is under a position in the window. */
  pickAt(
    { clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>,
    options: PickOptions = {},
  ): Entity | null {
    const { left, top } = this.canvas.getBoundingClientRect()
    return this.pick(this.toWorld(clientX - left, clientY - top), options)
  }

  /**
   * The ids in the screen rectangle between two points, in the order in which they are drawn: what is copied
   * or made a block of follows the order of the selection, and has to cover the same as before.
   */
  box(a: Point, b: Point, crossing: boolean, given: PickOptions = {}): number[] {
    const options = { skipLocked: true, ...given }
    const seen = this.seenWindow(a, b)
    if (!seen) return []
    const { rot, ...box } = seen
    const found = rot
      ? selectInTurnedBox(this.index, box, rot, crossing, options)
      : selectInBox(this.index, box, crossing, options)
    return inDrawOrder(this.index.doc.entities, found)
  }

  /** The screen rectangle between two points: a box in the frame turned by the twist of the view. */
  window(a: Point, b: Point): Box & { rot: number } {
    const rot = this.modelRot
    const upright = rotation(rot)
    return { ...boxBetween(apply(upright, a), apply(upright, b)), rot }
  }

  /** The part of that rectangle where the drawing shows: a layout's window ends at its frame. */
  seenWindow(a: Point, b: Point): (Box & { rot: number }) | null {
    const { rot, ...drawn } = this.window(a, b)
    const box = this.mspace ? overlap(drawn, this.mspace.frame) : drawn
    return box && { ...box, rot }
  }

  /** Right to left on the screen. */
  crossingDrag(a: Point, b: Point): boolean {
    return this.toScreen(b).x < this.toScreen(a).x
  }

  // Pointing

  /** The point that a position on the canvas means. */
  resolve(sx: number, sy: number, { snap = this.settings.snap } = {}): Resolved {
    return resolvePoint(this, sx, sy, snap)
  }

  /** In units of the space shown: what is set, not the coarser grid seen from afar. */
  gridSnapSpacing(): number {
    const { layout, mspace, settings } = this
    if (!layout || mspace) return settings.gridSpacing
    return settings.gridPaperSpacing / paperMmPerUnit(layout.plot)
  }

  /** The last point entered: what relative input, ortho, polar and some snaps are measured from. */
  get lastPoint(): Point | null {
    return this.from
  }

  set lastPoint(p: Point | null) {
    this.from = p
    if (p) this.givenPoint = p
    else this.clearTracking()
  }

  /** What "@" counts from while there is no last point: the latest one that any command was given here. */
  get givenPoint(): Point | null {
    return this.given.get(this.doc) ?? null
  }

  set givenPoint(p: Point | null) {
    if (p) this.given.set(this.doc, p)
    else this.given.delete(this.doc)
  }

  clearTracking(): void {
    this.parallel = null
    this.acquired = []
    this.input.resting.end()
  }

  /** Forgets tracking points and directions whose entity is gone. */
  dropLostTracking(): void {
    const { parallel, acquired } = this
    if (!this.shownScene || (!parallel && !acquired.length)) return
    const entity = entityLookup(this.entities)
    if (parallel && !entity(parallel.id)) this.parallel = null
    this.acquired = pruneAcquired(acquired, (id) => entity(id) !== null)
  }

  /** To be called when the last point, the view or a drafting switch changes under a resting pointer. */
  renewPointer(): void {
    this.input.renew()
  }

  /** Shows that a drawing is opening or a long command runs. */
  setBusy(on: boolean): void {
    this.busy = on
    this.input.refreshCursor()
    this.requestRender()
  }

  /** While it is on, the left button moves the view and reaches no tool. */
  setPanTool(on: boolean): void {
    this.panTool = on
    this.input.refreshCursor()
  }

  // Frames

  get gesture(): Gesture {
    return this.frames.gesture
  }

  /** True while nothing of the picture waits to be drawn. */
  get isDrawn(): boolean {
    return !this.building && this.frames.isDrawn
  }

  requestRender(): void {
    this.frames.request()
  }

  render(): void {
    this.frames.render()
  }

  /** Forgets the last picture: something changed that no scene tells of. */
  invalidate(): void {
    this.frames.invalidate()
  }

  /** From here until some time after `endGesture` the last picture may stand for the exact one. */
  beginGesture(kind: 'pan' | 'zoom'): void {
    this.frames.begin(kind)
    this.input.resting.endPoint()
  }

  endGesture(ms?: number): void {
    this.frames.end(ms)
  }

  sceneOpts(): DrawingOptions {
    const { settings, selection, dpr } = this
    return {
      background: this.background,
      showLineweight: settings.lineweights,
      transparency: settings.transparency,
      highlight: selection,
      highlightColor: settings.dark ? '#4dd2ff' : '#0a6fd1',
      dpr,
    }
  }

  // Colours

  get background(): string {
    return this.settings.dark ? CANVAS_BG.dark : CANVAS_BG.light
  }

  /** A layout is a white sheet whatever the model's background. */
  get overlayDark(): boolean {
    return this.settings.dark && !this.layout
  }

  get inkColor(): string {
    return overlayColours(this.overlayDark).ink
  }

  get crossColor(): string {
    return overlayColours(this.overlayDark).cross
  }
}

function turned({ cx, cy, zoom, width, height }: DisplayView, rot: number): DisplayView {
  return { cx, cy, zoom, width, height, ...(rot ? { rot } : {}) }
}

/** Some programs store a view whatever the drawing holds: it must show something of it. */
function savedViewUsable(
  saved: Box | null | undefined,
  { scene, index }: Pick<Viewport, 'scene' | 'index'>,
): saved is Box {
  if (!saved || !scene.bbox || saved.maxy - saved.miny > 4 * longerSide(scene.bbox)) return false
  // To search a large drawing for all that it has would hold the window.
  return boxInside(scene.bbox, saved) || showsAnythingIn(index, saved)
}
