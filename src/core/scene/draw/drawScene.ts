/**
 * Paints a scene on a canvas for one view: at once, or in steps between which the window lives on. Both
 * give the same pixels.
 */
import { drain, type Steps } from '../../model/steps.ts'
import type { Box, DisplayView } from '../../model/types.ts'
import { turnedFrame } from '../displayView.ts'
import { infiniteItem } from '../infiniteItem.ts'
import { type ItemTable, PAGE_BITS, PAGE_MASK, Row } from '../itemTable.ts'
import type { Scene } from '../scene.ts'
import type { SceneItem, WipeoutItem } from '../sceneItems.ts'
import { PathTracer } from './deepZoom.ts'
import { drawItems, type Frame } from './drawItems.ts'
import type { CanvasTransform, DrawingContext } from './drawingContext.ts'
import { luminance } from './strokeLook.ts'
import { wipeoutLevels } from './wipeoutLevels.ts'

export { infiniteItem } from '../infiniteItem.ts'
export { MAX_HATCH_DASHES } from './drawHatch.ts'
export { dashFor, luminance, rgbCss } from './strokeLook.ts'

export interface DrawingOptions {
  /** Also the colour of wipeouts, and what tells whether automatic colours are white or black. */
  background?: string
  dpr?: number
  /** Used instead of the scale by `dpr`. */
  baseTransform?: CanvasTransform | null
  noClear?: boolean
  /** The entities to outline. */
  highlight?: ReadonlySet<number> | null
  highlightColor?: string
  transparency?: boolean
  showLineweight?: boolean
  pixelsPerMm?: number
  /** The zoom by which dashes are scaled; the view's when absent. */
  ltZoom?: number
  /** The opacity of hatches too dense to show their lines. */
  patternFallbackAlpha?: number
  /** Told the name of each phase once it is done. */
  profile?: (phase: string, detail?: unknown) => void
}

/** Beyond the screen, so that the rounded end of a cut line is never seen. */
const INFINITE_PAD_PX = 16

export function drawScene(
  canvas: DrawingContext,
  scene: Scene,
  view: DisplayView,
  options: DrawingOptions = {},
): void {
  drain(drawSceneSteps(canvas, scene, view, options))
}

/** Between two steps the canvas belongs to this drawing: nothing else may draw on it. */
export function* drawSceneSteps(
  canvas: DrawingContext,
  scene: Scene,
  view: DisplayView,
  options: DrawingOptions = {},
): Steps<void> {
  const { background = '#1b1f23', dpr = 1, baseTransform, noClear, profile } = options
  const { a, b, c, d, e, f } = baseTransform ?? { a: dpr, b: 0, c: 0, d: dpr, e: 0, f: 0 }
  canvas.setTransform(a, b, c, d, e, f)
  if (!noClear) {
    canvas.fillStyle = background
    canvas.fillRect(0, 0, view.width, view.height)
  }
  const upright = turnedFrame(canvas, view)
  canvas.lineJoin = 'round'
  canvas.lineCap = 'round'

  const { table } = scene
  const highest = yield* wipeoutLevels(scene)
  const places = yield* scene.placesIn(viewBox(upright, 0))
  profile?.('query', places.length)
  const frame: Frame = {
    canvas,
    doc: scene.doc,
    table,
    view: upright,
    tracer: new PathTracer(canvas, upright),
    reach: viewBox(upright, INFINITE_PAD_PX),
    isDark: luminance(background) < 0.5,
    transparency: options.transparency ?? true,
    pixelsPerMm: options.showLineweight ? (options.pixelsPerMm ?? 3.78) : 0,
    ltZoom: options.ltZoom ?? view.zoom,
    faintness: options.patternFallbackAlpha ?? 0.25,
    profile,
  }
  if (!scene.wipeouts) {
    yield* drawItems(frame, places)
  } else {
    for (const level of byLevel(table, places, highest)) {
      if (!level.length) continue
      for (const place of level) {
        if (table.rowAt(place) !== Row.wipeout) continue
        mask(frame, (table.itemAt(place) as WipeoutItem).ops, background)
      }
      yield* drawItems(frame, level)
    }
  }
  if (options.highlight instanceof Set && options.highlight.size) {
    const colour = options.highlightColor ?? '#4dd2ff'
    yield* drawHighlight(frame, scene, places, options.highlight, colour)
  }
}

function viewBox({ cx, cy, width, height, zoom }: DisplayView, pad: number): Box {
  const hw = (width / 2 + pad) / zoom
  const hh = (height / 2 + pad) / zoom
  return { minx: cx - hw, miny: cy - hh, maxx: cx + hw, maxy: cy + hh }
}

/** The same places, level by level. */
function byLevel(table: ItemTable, places: Uint32Array, highest: number): Uint32Array[] {
  const levelOf = (place: number): number =>
    Math.min(highest, table.pages[place >> PAGE_BITS].levels[place & PAGE_MASK])
  const sizes = new Uint32Array(highest + 1)
  for (const place of places) sizes[levelOf(place)]++
  const levels = Array.from(sizes, (size) => new Uint32Array(size))
  const ends = new Uint32Array(highest + 1)
  for (const place of places) {
    const level = levelOf(place)
    levels[level][ends[level]++] = place
  }
  return levels
}

/** One by one: two masks in one path can cancel out where they overlap. */
function mask({ canvas, tracer }: Frame, ops: number[], background: string): void {
  canvas.globalAlpha = 1
  canvas.fillStyle = background
  canvas.beginPath()
  tracer.fillPath(ops)
  canvas.fill('evenodd')
}

const HIGHLIGHT_DASH = [6, 3]
const HIGHLIGHT_CHUNK = 1024

/** Outlines what is selected, above everything else. */
function* drawHighlight(
  frame: Frame,
  scene: Scene,
  places: Uint32Array,
  ids: ReadonlySet<number>,
  colour: string,
): Steps<void> {
  const { canvas } = frame
  canvas.globalAlpha = 1
  canvas.strokeStyle = colour
  canvas.lineWidth = 2
  canvas.setLineDash(HIGHLIGHT_DASH)
  canvas.beginPath()
  let traced = 0
  for (const item of selectedItems(scene, places, ids)) {
    if (item) traceOutline(frame, item)
    if (++traced % HIGHLIGHT_CHUNK) continue
    canvas.stroke()
    canvas.beginPath()
    yield
  }
  canvas.stroke()
  canvas.setLineDash([])
}

/** Few selected objects are looked up; of many, those in view are found among what was drawn. */
function* selectedItems(
  scene: Scene,
  places: Uint32Array,
  ids: ReadonlySet<number>,
): Generator<SceneItem | null> {
  if (ids.size < places.length) {
    for (const id of ids) yield* scene.byId.get(id) ?? []
    return
  }
  for (const place of places) {
    const id = scene.table.idAt(place)
    yield id !== undefined && ids.has(id) ? scene.table.itemAt(place) : null
  }
}

function traceOutline({ canvas, tracer, reach }: Frame, item: SceneItem): void {
  const { bbox } = item
  if (!bbox) {
    const cut = item.kind === 'path' ? infiniteItem(item, reach) : null
    if (cut) tracer.strokePath(cut.ops, 9)
    return
  }
  const isSeen =
    bbox.minx <= reach.maxx &&
    bbox.maxx >= reach.minx &&
    bbox.miny <= reach.maxy &&
    bbox.maxy >= reach.miny
  if (!isSeen) return
  if (item.kind === 'text' || item.kind === 'point') {
    const x = tracer.sx(bbox.minx) - 2
    const y = tracer.sy(bbox.maxy) - 2
    canvas.rect(x, y, tracer.sx(bbox.maxx) + 2 - x, tracer.sy(bbox.miny) + 2 - y)
  } else {
    tracer.strokePath(item.ops, 9)
  }
}
