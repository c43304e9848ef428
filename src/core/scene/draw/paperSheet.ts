/**
 * A layout as a sheet of paper: the model seen through each of its viewports, the paper's own entities
 * over them, and the frames of the viewports on top.
 */
import { isSomewhere } from '../../geometry/boxes.ts'
import { cornersOf, unionBox } from '../../geometry/matrix.ts'
import { pen } from '../../geometry/outlines/pen.ts'
import { vpFrozen } from '../../layouts/frozenLayers.ts'
import {
  isPaperViewport,
  paperToModel,
  viewportClipRing,
  viewportScale,
} from '../../layouts/viewports.ts'
import { resolveColor } from '../../model/colors.ts'
import type { PaperRects } from '../../model/layouts.ts'
import { hidesOwn } from '../../model/shownContent.ts'
import type {
  Box,
  DisplayView,
  Document,
  Layer,
  Layout,
  Point,
  ViewportEntity,
} from '../../model/types.ts'
import type { Scene } from '../scene.ts'
import { type PathItem, pathItem } from '../sceneItems.ts'
import { StyleTable } from '../styles.ts'
import type { DrawingContext } from './drawingContext.ts'
import { type DrawingOptions, drawScene } from './drawScene.ts'
import { rgbCss } from './strokeLook.ts'

export const PAPER_COLOUR = '#ffffff'
export const PAPER_SURROUND = '#8a8f96'
const SELECTED_COLOUR = '#0a6fd1'

export interface LayoutOptions extends DrawingOptions {
  surround?: string
  /** Draws the grid on the sheet. */
  paperGrid?: ((canvas: DrawingContext, view: DisplayView) => void) | null
  /** Draws the model's grid inside the viewport that is worked in. */
  modelGrid?: ((canvas: DrawingContext, view: DisplayView) => void) | null
  /** The viewport through which the model is worked on. */
  activeVp?: ViewportEntity | null
  /** Model entities outlined in that viewport. */
  modelHighlight?: ReadonlySet<number> | null
}

/** The viewports that show the model, in the order of the layout's entities. */
export function layoutViewports(paperScene: Pick<Scene, 'doc'>): ViewportEntity[] {
  const viewports: ViewportEntity[] = []
  for (const entity of paperScene.doc.entities) {
    if (entity?.type !== 'VIEWPORT' || isPaperViewport(entity) || entity.on === false) continue
    if (entity.width > 0 && entity.height > 0) viewports.push(entity)
  }
  return viewports
}

/** A clipped viewport has no frame: its boundary is an object of the sheet. */
function hasFrame(
  { layer }: ViewportEntity,
  ring: readonly Point[] | null,
  doc: Document,
): boolean {
  return !ring && !hidesOwn(doc.layers.get(layer || '0'))
}

/** The frames that show on the sheet, to be drawn over all else. */
export function viewportFrames(paperScene: Pick<Scene, 'doc'>): PathItem[] {
  const { doc } = paperScene
  const styles = new StyleTable(doc.header.ltscale || 1)
  return layoutViewports(paperScene)
    .filter((viewport) => hasFrame(viewport, viewportClipRing(viewport, doc.entities), doc))
    .map((viewport) => {
      const name = viewport.layer || '0'
      pen.begin().ring(cornersOf(frameBox(viewport)))
      return pathItem(pen.ops, styles.styleFor(viewport, doc.layers.get(name), null, name), pen.box)
    })
}

export function frameBox({ c, width, height }: ViewportEntity): Box {
  const [x, y] = [width / 2, height / 2]
  return { minx: c.x - x, miny: c.y - y, maxx: c.x + x, maxy: c.y + y }
}

/** All that a layout shows: what is drawn on it, which `bbox` holds, and its viewports. */
export function layoutExtents({ doc, bbox }: Pick<Scene, 'doc' | 'bbox'>): Box | null {
  let box = bbox
  for (const frame of layoutViewports({ doc }).map(frameBox)) {
    if (isSomewhere(frame)) box = unionBox(box, frame)
  }
  return box
}

/** Paper units for each unit of the model. */
function scaleOf(sheetWindow: ViewportEntity): number {
  return 1 / viewportScale(sheetWindow)
}

export function viewportToPaper(sheetWindow: ViewportEntity, p: Point): Point {
  const scale = scaleOf(sheetWindow)
  const c = Math.cos(sheetWindow.twist || 0) * scale
  const s = Math.sin(sheetWindow.twist || 0) * scale
  const dx = p.x - sheetWindow.viewCenter.x
  const dy = p.y - sheetWindow.viewCenter.y
  return { x: sheetWindow.c.x + dx * c - dy * s, y: sheetWindow.c.y + dx * s + dy * c }
}

/** The document with these layers frozen too; all else is shared with the one given. */
export function docWithFrozen(doc: Document, names: readonly string[]): Document {
  if (!names.length) return doc
  const layers = new Map<string, Layer>()
  for (const [name, layer] of doc.layers) {
    layers.set(name, vpFrozen({ frozen: names }, name) ? { ...layer, frozen: true } : layer)
  }
  return { ...doc, layers }
}

type ModelSceneOf = (frozen: string[]) => Scene

export function drawLayout(
  canvas: DrawingContext,
  paperScene: Scene,
  view: DisplayView,
  layout: Layout,
  paperRectsOf: (layout: Layout) => PaperRects,
  modelScene: ModelSceneOf,
  options: LayoutOptions = {},
): void {
  drawSheetWithModel(canvas, paperScene, view, paperRectsOf(layout), modelScene, options)
  drawSheetContent(canvas, paperScene, view, options)
}

/** The lower half: the paper, and on it the model as its viewports show it. */
export function drawSheetWithModel(
  canvas: DrawingContext,
  paperScene: Scene,
  view: DisplayView,
  rects: PaperRects,
  modelScene: ModelSceneOf,
  options: LayoutOptions,
): void {
  const sheet = new Sheet(canvas, upright(view), options)
  sheet.drawPaper(rects)
  const { header, entities } = paperScene.doc
  const ltZoom = header.psltscale === 0 ? undefined : view.zoom
  for (const sheetWindow of layoutViewports(paperScene)) {
    const ring = viewportClipRing(sheetWindow, entities)
    sheet.drawModel(sheetWindow, ring, ltZoom, () => modelScene(sheetWindow.frozen ?? []))
  }
}

/** The upper half: the sheet's own entities and the frames of its viewports. */
export function drawSheetContent(
  canvas: DrawingContext,
  paperScene: Scene,
  view: DisplayView,
  options: LayoutOptions,
): void {
  const sheet = new Sheet(canvas, upright(view), options)
  drawScene(canvas, paperScene, sheet.view, {
    ...options,
    background: PAPER_COLOUR,
    noClear: true,
  })
  const { doc } = paperScene
  for (const sheetWindow of layoutViewports(paperScene)) {
    sheet.drawFrame(sheetWindow, viewportClipRing(sheetWindow, doc.entities), doc)
  }
}

function upright({ cx, cy, zoom, width, height }: DisplayView): DisplayView {
  return { cx, cy, zoom, width, height }
}

class Sheet {
  readonly view: DisplayView
  private readonly canvas: DrawingContext
  private readonly options: LayoutOptions

  constructor(canvas: DrawingContext, view: DisplayView, options: LayoutOptions) {
    this.canvas = canvas
    this.view = view
    this.options = options
  }

  private x(x: number): number {
    return (x - this.view.cx) * this.view.zoom + this.view.width / 2
  }

  private y(y: number): number {
    return this.view.height / 2 - (y - this.view.cy) * this.view.zoom
  }

  private useScreenPixels(): void {
    const dpr = this.options.dpr ?? 1
    this.canvas.setTransform(dpr, 0, 0, dpr, 0, 0)
  }

  private onScreen(box: Box): [x: number, y: number, width: number, height: number] {
    const { zoom } = this.view
    return [
      this.x(box.minx),
      this.y(box.maxy),
      (box.maxx - box.minx) * zoom,
      (box.maxy - box.miny) * zoom,
    ]
  }

  drawPaper({ sheet, printable }: PaperRects): void {
    const { canvas, view, options } = this
    this.useScreenPixels()
    canvas.globalAlpha = 1
    canvas.fillStyle = options.surround ?? PAPER_SURROUND
    canvas.fillRect(0, 0, view.width, view.height)
    const [x, y, width, height] = this.onScreen(sheet)
    canvas.fillStyle = 'rgba(0,0,0,0.35)'
    canvas.fillRect(x + 4, y + 4, width, height)
    canvas.fillStyle = PAPER_COLOUR
    canvas.fillRect(x, y, width, height)
    if (options.paperGrid) {
      canvas.save()
      canvas.beginPath()
      canvas.rect(x, y, width, height)
      canvas.clip()
      options.paperGrid(canvas, view)
      canvas.restore()
    }
    canvas.strokeStyle = '#888'
    canvas.lineWidth = 1
    canvas.setLineDash([4, 3])
    canvas.beginPath()
    canvas.rect(...this.onScreen(printable))
    canvas.stroke()
    canvas.setLineDash([])
  }

  private tracePolygon(ring: readonly Point[]): void {
    this.canvas.beginPath()
    for (const p of ring) this.canvas.lineTo(this.x(p.x), this.y(p.y))
    this.canvas.closePath()
  }

  /** Draws what can be seen of the model through a viewport, in a square that turns with it. */
  drawModel(
    sheetWindow: ViewportEntity,
    ring: readonly Point[] | null,
    ltZoom: number | undefined,
    modelScene: () => Scene,
  ): void {
    const { canvas, view, options } = this
    const hw = (sheetWindow.width * view.zoom) / 2
    const hh = (sheetWindow.height * view.zoom) / 2
    const left = Math.max(0, this.x(sheetWindow.c.x) - hw)
    const top = Math.max(0, this.y(sheetWindow.c.y) - hh)
    const right = Math.min(view.width, this.x(sheetWindow.c.x) + hw)
    const bottom = Math.min(view.height, this.y(sheetWindow.c.y) + hh)
    if (!(left < right && top < bottom)) return

    const middleX = (left + right) / 2
    const middleY = (top + bottom) / 2
    const side = Math.hypot(right - left, bottom - top) + 2
    const middle = paperToModel(sheetWindow, {
      x: view.cx + (middleX - view.width / 2) / view.zoom,
      y: view.cy + (view.height / 2 - middleY) / view.zoom,
    })
    const model: DisplayView = {
      cx: middle.x,
      cy: middle.y,
      zoom: scaleOf(sheetWindow) * view.zoom,
      width: side,
      height: side,
    }
    const isActive = sheetWindow === options.activeVp

    canvas.save()
    this.useScreenPixels()
    canvas.beginPath()
    canvas.rect(left, top, right - left, bottom - top)
    canvas.clip()
    if (ring) {
      this.tracePolygon(ring)
      canvas.clip()
    }
    canvas.translate(middleX, middleY)
    canvas.rotate(-(sheetWindow.twist || 0))
    canvas.translate(-side / 2, -side / 2)
    const placed = canvas.getTransform()
    drawScene(canvas, modelScene(), model, {
      ...options,
      background: PAPER_COLOUR,
      noClear: true,
      ltZoom,
      baseTransform: placed,
      highlight: isActive ? options.modelHighlight : null,
    })
    if (isActive) options.modelGrid?.(canvas, model)
    canvas.restore()
  }

  drawFrame(sheetWindow: ViewportEntity, ring: readonly Point[] | null, doc: Document): void {
    const { canvas, options } = this
    const isActive = sheetWindow === options.activeVp
    const isSelected = options.highlight?.has(sheetWindow.id) ?? false
    if (!isActive && !isSelected && !hasFrame(sheetWindow, ring, doc)) return
    const own = resolveColor(sheetWindow, doc.layers.get(sheetWindow.layer || '0'))
    this.useScreenPixels()
    canvas.globalAlpha = 1
    if (isSelected) canvas.strokeStyle = options.highlightColor ?? SELECTED_COLOUR
    else canvas.strokeStyle = own.auto ? '#000000' : rgbCss(own.rgb)
    canvas.lineWidth = isActive ? 3 : isSelected ? 2 : 1
    canvas.setLineDash([])
    if (ring) {
      this.tracePolygon(ring)
    } else {
      canvas.beginPath()
      canvas.rect(...this.onScreen(frameBox(sheetWindow)))
    }
    canvas.stroke()
  }
}
