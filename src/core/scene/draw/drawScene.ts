/**
 * Paints a scene on a canvas for one view: at once, or in steps between which the window lives on. Both
 * give the same pixels.
 */
import { drain, type Steps } from '../../model/steps.ts'
import type { Box, DisplayView } from '../../model/types.ts'
import { turnedFrame } from '../displayView.ts'
import type { Scene } from '../scene.ts'
import { PathTracer } from './deepZoom.ts'
import { drawItems, type Frame } from './drawItems.ts'
import type { CanvasTransform, DrawingContext } from './drawingContext.ts'
import { drawHighlight } from './highlight.ts'
import { luminance } from './strokeLook.ts'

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
  /** What counts as a pixel for the paths of missing references, in drawing units; the canvas's own when absent. */
  pixel?: number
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

  const places = yield* scene.placesIn(viewBox(upright, 0))
  profile?.('query', places.length)
  const frame: Frame = {
    canvas,
    doc: scene.doc,
    table: scene.table,
    background,
    view: upright,
    tracer: new PathTracer(canvas, upright),
    reach: viewBox(upright, INFINITE_PAD_PX),
    isDark: luminance(background) < 0.5,
    transparency: options.transparency ?? true,
    pixelsPerMm: options.showLineweight ? (options.pixelsPerMm ?? 3.78) : 0,
    pixel: options.pixel ?? 1 / upright.zoom,
    ltZoom: options.ltZoom ?? view.zoom,
    faintness: options.patternFallbackAlpha ?? 0.25,
    profile,
  }
  yield* drawItems(frame, places)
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
