/**
 * The picture of a layout's sheet. It is drawn when something on it has changed; while paper or model are
 * being moved, the last one is, until the hand rests. The model on the sheet, which can be large, is kept
 * apart: drawing and selecting on the paper leave it as it is.
 */
import { viewportClipEntity, viewportClipRing } from '../../src/core/layouts/viewports.ts'
import { paperRects } from '../../src/core/model/layouts.ts'
import type { DisplayView, Layout } from '../../src/core/model/types.ts'
import { drawGrid, type GridSettings } from '../../src/core/scene/draw/draftingGrid.ts'
import type { DrawingContext } from '../../src/core/scene/draw/drawingContext.ts'
import {
  drawSheetContent,
  drawSheetWithModel,
  type LayoutOptions,
  layoutViewports,
  PAPER_COLOUR,
  PAPER_SURROUND,
} from '../../src/core/scene/draw/paperSheet.ts'
import type { Scene } from '../../src/core/scene/scene.ts'
import {
  type FrameKey,
  frameKey,
  framePlan,
  placeFrame,
  sameKey,
  sameView,
} from '../../src/core/view/frameCache.ts'
import { Bitmap, type LastFrame } from './bitmap.ts'
import type { Viewport } from './viewport.ts'

const HIGHLIGHT_ON_PAPER = '#0a6fd1'
/** The inner half of the frame around the viewport that is worked in. */
const FRAME_PX = 1.5
/** What may change without the paper and the model on it looking different. */
const ON_PAPER = ['scene', 'version', 'selection', 'selSize']

/**
 * Works with two bitmaps. `lower` takes the sheet with the model on it; `last` takes a copy of
 * that with the sheet's content drawn over it, and is what reaches the canvas. Selecting on the
 * paper therefore repeats only the second step.
 */
export class LayoutPicture {
  private readonly vp: Viewport
  private readonly last: LastFrame
  private readonly lower = new Bitmap()
  /** What `lower` shows, by its layout: it stays while other drawings are in front, and goes with its own. */
  private lowerDrawn = new WeakMap<Layout, { key: FrameKey; view: DisplayView }>()

  constructor(vp: Viewport, last: LastFrame) {
    this.vp = vp
    this.last = last
  }

  draw(): void {
    const { vp, last } = this
    const { mspace, view } = vp
    // While a viewport is worked in, vp.view belongs to the model, so the paper's view comes from
    // mspace and only the size from vp.view.
    const paper = mspace
      ? { ...mspace.paperView, width: view.width, height: view.height }
      : { ...view }
    const scene = mspace ? mspace.paperScene : vp.scene
    const key = this.key(scene)
    if (vp.gesture && this.moveLast(key, paper)) return
    // The plan is asked for without a gesture, and every answer but 'blit' leads to a newly drawn
    // sheet: nothing is shifted or scaled at rest.
    if (framePlan(last.cached, key, paper, null).mode !== 'blit') this.drawSheet(key, paper, scene)
    vp.ctx.setTransform(1, 0, 0, 1, 0, 0)
    last.bitmap.drawOn(vp.ctx)
  }

  /**
   * Gathers what the look of the sheet depends on. Each viewport adds four entries under its
   * index: the model scene for its frozen layers, that scene's version, its place and view, and
   * its clip entity. Whatever else comes to affect the sheet has to be added here, or an outdated
   * picture stays.
   */
  private key(scene: Scene): FrameKey {
    const { settings, selection, dpr, canvas, layout, mspace } = this.vp
    const { width: pxWidth, height: pxHeight } = canvas
    const { sheet, printable } = paperRects(layout!)
    const key: FrameKey = {
      ...frameKey({ scene, settings, selection, dpr, pxWidth, pxHeight }),
      layout,
      sheet: JSON.stringify([sheet, printable]),
      activeVp: mspace?.sheetWindow ?? null,
      grid: this.gridKey(),
      msView: '',
    }
    layoutViewports(scene).forEach((window, i) => {
      const { c, width, height, viewCenter, viewHeight, twist, frozen = [] } = window
      const seen = JSON.stringify([viewCenter.x, viewCenter.y, viewHeight])
      const isActive = window === mspace?.sheetWindow
      // The view of the active viewport goes into msView and is left blank in its `v` entry. That
      // way moveLast can pass over this one field and still notice a change in any other viewport.
      if (isActive) key.msView = seen
      const model = this.modelScene(frozen)
      const place = [c.x, c.y, width, height, isActive ? '' : seen, twist || 0, frozen]
      key[`m${i}`] = model
      key[`mv${i}`] = model.version
      key[`v${i}`] = JSON.stringify(place)
      key[`c${i}`] = viewportClipEntity(window, scene.doc.entities)
    })
    return key
  }

  private gridKey(): string {
    const { grid, gridMajor, gridStyle } = this.vp.settings
    // With the grid off, its spacing and style don't enter the key, so changing them draws nothing
    // anew.
    if (!grid) return ''
    return JSON.stringify([this.vp.gridSnapSpacing(), gridMajor, gridStyle])
  }

  private modelScene(frozen: string[]): Scene {
    const { vp } = this
    if (!vp.modelScene) throw new Error('a layout is shown without its model')
    return vp.modelScene(frozen)
  }

  private drawSheet(key: FrameKey, paper: DisplayView, scene: Scene): void {
    const { vp, last } = this
    const { mspace, selection, settings } = vp
    const { gridMajor: major, gridStyle: style } = settings
    const lines: GridSettings = { spacing: vp.gridSnapSpacing(), major, style }
    const grid = (canvas: DrawingContext, view: DisplayView) => drawGrid(canvas, view, lines, false)
    const options: LayoutOptions = {
      ...vp.sceneOpts(),
      highlightColor: HIGHLIGHT_ON_PAPER,
      highlight: mspace ? null : selection,
      modelHighlight: mspace ? selection : null,
      activeVp: mspace?.sheetWindow ?? null,
      modelGrid: settings.grid && mspace ? grid : null,
      paperGrid: settings.grid && !mspace ? grid : null,
    }
    // This has to come first: the copy below takes whatever `lower` holds.
    this.drawLower(key, paper, scene, options)
    last.bitmap.clear(key.pxWidth, key.pxHeight)
    this.lower.drawOn(last.bitmap.context)
    drawSheetContent(last.bitmap.context, scene, paper, options)
    // The model's view is copied, as moveModel later measures from it how far the model has moved
    // since this drawing.
    last.cached = { key, view: paper, exact: true, modelView: mspace ? { ...vp.view } : null }
  }

  private drawLower(key: FrameKey, view: DisplayView, scene: Scene, options: LayoutOptions): void {
    const { lower, vp } = this
    const layout = vp.layout!
    const drawn = this.lowerDrawn.get(layout)
    // Selecting in the model shows there.
    const skipped = vp.mspace ? [] : ON_PAPER
    // While no viewport is worked in, the fields in ON_PAPER may differ and `lower` is kept. The
    // models have their own entries in the key, so an edit to one of them still gets past this
    // line.
    if (drawn && sameKey(drawn.key, key, ...skipped) && sameView(drawn.view, view)) return
    lower.clear(key.pxWidth, key.pxHeight)
    const model = (frozen: string[]) => this.modelScene(frozen)
    drawSheetWithModel(lower.context, scene, view, paperRects(layout), model, options)
    // A fresh map drops the notes on other layouts, because the one bitmap has just been
    // overwritten with this one.
    this.lowerDrawn = new WeakMap([[layout, { key, view }]])
  }

  /** Forgets what was drawn: something changed that no scene tells of. */
  forget(): void {
    this.lowerDrawn = new WeakMap()
  }

  /** Shows the last sheet moved or scaled; false when that would be wrong. */
  private moveLast(key: FrameKey, paper: DisplayView): boolean {
    const { vp, last } = this
    const { cached } = last
    // Only a sheet drawn exactly may be moved. msView is left out of the comparison since a moved
    // model is dealt with below; any other difference needs a new drawing.
    if (!cached?.exact || !sameKey(cached.key, key, 'msView')) return false
    const from = cached.view
    if (from.width !== paper.width || from.height !== paper.height) return false
    const paperMoved = from.cx !== paper.cx || from.cy !== paper.cy || from.zoom !== paper.zoom
    const modelMoved = cached.key.msView !== key.msView
    // Equal flags mean that nothing moved or that both did. Neither can be shown by moving one
    // part of the old picture.
    if (paperMoved === modelMoved) return false
    if (modelMoved) return this.moveModel(paper)

    const { ctx, canvas, dpr } = vp
    ctx.setTransform(1, 0, 0, 1, 0, 0)
    ctx.fillStyle = PAPER_SURROUND
    ctx.fillRect(0, 0, canvas.width, canvas.height)
    last.bitmap.drawOn(ctx, placeFrame(from, paper), dpr)
    return true
  }

  /** Moves only what is seen through the viewport that is worked in. */
  private moveModel(paper: DisplayView): boolean {
    const { vp, last } = this
    const { ctx, dpr, mspace } = vp
    const drawn = last.cached?.modelView
    // modelView is null if the sheet was last drawn with no viewport worked in; there is then
    // nothing to measure the movement from.
    if (!mspace || !drawn) return false
    // What follows clips to a plain rectangle, which would show the model outside the outline of a
    // clipped viewport.
    if (viewportClipRing(mspace.sheetWindow, mspace.paperScene.doc.entities)) return false
    ctx.setTransform(1, 0, 0, 1, 0, 0)
    last.bitmap.drawOn(ctx)

    const { c, width, height } = mspace.sheetWindow
    const { zoom } = paper
    // The left edge inside the frame, in canvas units before dpr. With c.x and paper.cx both 100,
    // width 40, zoom 10 and a paper view 800 wide, x is -20 * 10 + 400 + 1.5 = 201.5, and w is 400
    // - 3 = 397. The y below starts from the upper edge, c.y + height / 2, as y runs down on the
    // canvas.
    const x = (c.x - width / 2 - paper.cx) * zoom + paper.width / 2 + FRAME_PX
    const y = paper.height / 2 - (c.y + height / 2 - paper.cy) * zoom + FRAME_PX
    const w = width * zoom - 2 * FRAME_PX
    const h = height * zoom - 2 * FRAME_PX
    // A viewport too small to have an inside is done: the sheet as last drawn is already on the
    // canvas.
    if (!(w > 0 && h > 0)) return true
    const inside = [x * dpr, y * dpr, w * dpr, h * dpr] as const
    const { s, ox, oy } = placeFrame(drawn, vp.view)
    ctx.save()
    ctx.beginPath()
    ctx.rect(...inside)
    ctx.clip()
    // Covers the unmoved model, which would otherwise show wherever the moved copy leaves a gap.
    ctx.fillStyle = PAPER_COLOUR
    ctx.fillRect(...inside)
    const moved = [(x * s + ox) * dpr, (y * s + oy) * dpr, w * s * dpr, h * s * dpr] as const
    // Copies from the bitmap and not from the canvas, so each frame starts from the sheet as drawn
    // and movements don't add up. With s 1, ox 30 and dpr 2, the x of 201.5 is read at 403 and
    // drawn at 463.
    ctx.drawImage(last.bitmap.canvas, ...inside, ...moved)
    ctx.restore()
    return true
  }
}
