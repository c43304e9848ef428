/**
 * The picture of model space. As long as the hand moves, the last picture is moved or scaled; a large
 * drawing is drawn in slices over it, and an edit or a selection renews only the places it touches.
 */
import { nextTask, type Steps } from '../../src/core/model/steps.ts'
import type { Box, DisplayView } from '../../src/core/model/types.ts'
import { drawGrid } from '../../src/core/scene/draw/draftingGrid.ts'
import { drawScene, drawSceneSteps } from '../../src/core/scene/draw/drawScene.ts'
import { isOutlineLong } from '../../src/core/scene/draw/highlight.ts'
import { itemsBox, type Scene } from '../../src/core/scene/scene.ts'
import {
  exposedStrips,
  type FrameKey,
  type FramePlan,
  frameKey,
  framePlan,
  type PixelRect,
  type Placement,
  pixelsOf,
  placeFrame,
  sameKey,
  sameView,
} from '../../src/core/view/frameCache.ts'
import { Bitmap, type LastFrame } from './bitmap.ts'
import { drawPointer } from './overlays.ts'
import { OVERHANG, RegionPainter } from './regionPainter.ts'
import type { Viewport } from './viewport.ts'

/** Scenes of so many items are drawn in slices. */
export const PROGRESSIVE_ITEMS = 50000
export const PROGRESSIVE_SLICE_MS = 25
/** Of a smaller scene so many outlined lines are: dashes take a canvas far longer than lines. */
const PROGRESSIVE_SELECTED = 5000

/** How long a frame may draw the parts that are missing: little while the hand moves the picture. */
const MOVING_MS = 4
const RESTING_MS = 10
/** Between two looks at the clock while a slice is drawn. */
const SETTLE_EVERY = 4
/** Up to so many objects are looked at one by one when only their places are renewed. */
export const MAX_RENEWED = 500
const MAX_RECTS = 24
/** The share of the picture up to which it is repaired rather than drawn anew. */
const MOST_REPAIRED = 0.2

/** A picture in the making. */
interface Progress {
  key: FrameKey
  view: DisplayView
  highlighted: Highlighted
  steps: Steps<void>
  /** Where the last picture lies below it. */
  under: Placement | undefined
}

/** The selection as it was drawn; null when it was large. */
type Highlighted = readonly number[] | null

/** Where a scene changed from one version to another; null boxes stand for everywhere. */
interface Damage {
  scene: Scene
  from: number
  to: number
  boxes: Box[] | null
}

export class ModelPicture {
  private readonly vp: Viewport
  private readonly last: LastFrame
  private readonly growing = new Bitmap('painted')
  private readonly regions: RegionPainter
  private progress: Progress | null = null
  private highlighted: Highlighted = null
  private damage: Damage | null = null

  constructor(vp: Viewport, last: LastFrame) {
    this.vp = vp
    this.last = last
    this.regions = new RegionPainter(vp)
  }

  get isWhole(): boolean {
    return !this.progress && this.regions.isIdle
  }

  draw(): void {
    const { vp, last, regions } = this
    const { ctx, view, dpr } = vp
    const key = this.key()
    if (this.progress && !(sameKey(this.progress.key, key) && sameView(this.progress.view, view))) {
      this.interrupt(key)
    }
    let plan: FramePlan = { mode: 'blit' }
    if (!this.progress) {
      plan = framePlan(last.cached, key, view, vp.gesture)
      if (plan.mode === 'full') this.renew(key, plan.under)
      else if (plan.mode === 'shift') this.shift(key, plan)
    }
    if (last.cached && !regions.isIdle) {
      const ms = vp.gesture ? MOVING_MS : RESTING_MS
      if (!regions.paint(last.bitmap.context, last.cached.view, ms)) vp.requestRender()
    }

    this.drawUnderlay()
    if (this.progress) {
      const { under } = this.progress
      if (under) last.bitmap.drawOn(ctx, under, dpr)
      this.growing.drawOn(ctx)
    } else {
      last.bitmap.drawOn(ctx, plan.mode === 'scale' ? plan : undefined, dpr)
    }
  }

  /** Shows the last picture where it lies in the view now, and where the pointer is. */
  drawLast(): void {
    const { vp, last } = this
    this.drawUnderlay()
    if (last.cached) last.bitmap.drawOn(vp.ctx, placeFrame(last.cached.view, vp.view), vp.dpr)
    drawPointer(vp)
  }

  private key(): FrameKey {
    const { scene, settings, selection, dpr, canvas } = this.vp
    const { width: pxWidth, height: pxHeight } = canvas
    const key = frameKey({ scene, settings, selection, dpr, pxWidth, pxHeight })
    return { ...key, grid: settings.grid }
  }

  private drawUnderlay(): void {
    const { ctx, canvas, dpr, view, settings } = this.vp
    ctx.setTransform(1, 0, 0, 1, 0, 0)
    ctx.fillStyle = this.vp.background
    ctx.fillRect(0, 0, canvas.width, canvas.height)
    if (!settings.grid) return
    const { gridMajor: major, gridStyle: style } = settings
    ctx.setTransform(dpr, 0, 0, dpr, 0, 0)
    drawGrid(ctx, view, { spacing: this.vp.gridSnapSpacing(), major, style }, settings.dark)
    ctx.setTransform(1, 0, 0, 1, 0, 0)
  }

  /** Draws the picture anew, as much of it as has to be and as time allows. */
  private renew(key: FrameKey, under: Placement | undefined): void {
    if (this.repair(key)) return
    this.regions.forget()
    const { scene, selection } = this.vp
    if (scene.count >= PROGRESSIVE_ITEMS || isOutlineLong(scene, selection, PROGRESSIVE_SELECTED)) {
      this.start(key, under ?? this.outdated(key))
      return
    }
    const { last, vp } = this
    last.bitmap.clear(key.pxWidth, key.pxHeight)
    drawScene(last.bitmap.context, vp.scene, vp.view, { ...vp.sceneOpts(), noClear: true })
    this.keep(key, vp.view, true, this.selected())
  }

  private keep(key: FrameKey, view: DisplayView, exact: boolean, highlighted: Highlighted): void {
    this.last.cached = { key, view: { ...view }, exact }
    if (exact) this.last.prepareSpare()
    this.highlighted = highlighted
    // Shown now: what changes next must not have these places renewed again.
    if (this.damage?.to === key.version) this.damage = null
  }

  private selected(): Highlighted {
    const { selection } = this.vp
    return selection.size <= MAX_RENEWED ? [...selection] : null
  }

  private shift(key: FrameKey, { dx, dy, view }: Extract<FramePlan, { mode: 'shift' }>): void {
    const { last, regions } = this
    const { pxWidth, pxHeight } = key
    last.spare.clear(pxWidth, pxHeight)
    last.spare.context.drawImage(last.bitmap.canvas, dx, dy)
    last.swap()
    regions.move(dx, dy, pxWidth, pxHeight)
    regions.add(exposedStrips(dx, dy, pxWidth, pxHeight))
    this.keep(key, view, false, this.highlighted)
  }

  // Growing pictures

  private start(key: FrameKey, under: Placement | undefined): void {
    const { vp, growing } = this
    growing.clear(key.pxWidth, key.pxHeight)
    const view = { ...vp.view }
    const options = { ...vp.sceneOpts(), noClear: true }
    const steps = drawSceneSteps(growing.context, vp.scene, view, options)
    const progress = { key, view, highlighted: this.selected(), steps, under }
    this.progress = progress
    if (this.drawSlice(progress)) this.finish(progress)
    else void this.goOn(progress)
  }

  private async goOn(progress: Progress): Promise<void> {
    for (;;) {
      await nextTask()
      if (this.progress !== progress || this.vp.isBuilding) return
      // The scene was patched, say: the next frame begins anew.
      if (!sameKey(progress.key, this.key())) return
      const isDone = this.drawSlice(progress)
      if (isDone) this.finish(progress)
      this.vp.requestRender()
      if (isDone) return
    }
  }

  private drawSlice({ steps }: Progress): boolean {
    const started = performance.now()
    let settled = started
    for (;;) {
      const isDone = !!steps.next().done
      if (isDone || performance.now() - settled >= SETTLE_EVERY) {
        this.growing.settle()
        settled = performance.now()
      }
      if (isDone || performance.now() - started >= this.vp.progressiveSliceMs) return isDone
    }
  }

  private finish({ key, view, highlighted }: Progress): void {
    const { bitmap } = this.last
    bitmap.clear(key.pxWidth, key.pxHeight)
    this.growing.drawOn(bitmap.context)
    this.progress = null
    this.keep(key, view, true, highlighted)
  }

  /** The picture in the making is no longer wanted; what there is of it may still serve the hand. */
  private interrupt(key: FrameKey): void {
    const { progress, last } = this
    this.stop()
    if (!progress || !sameKey(progress.key, key)) return
    last.spare.clear(key.pxWidth, key.pxHeight)
    if (progress.under) last.bitmap.drawOn(last.spare.context, progress.under, key.dpr)
    this.growing.drawOn(last.spare.context)
    last.swap()
    this.regions.forget()
    this.keep(key, progress.view, false, null)
  }

  stop(): void {
    this.progress?.steps.return()
    this.progress = null
  }

  forget(): void {
    this.stop()
    this.regions.forget()
    this.damage = null
  }

  /** Where the last picture may stay until the new one is complete, though some objects have changed. */
  private outdated(key: FrameKey): Placement | undefined {
    const { cached } = this.last
    const { view } = this.vp
    const isClose =
      cached &&
      (cached.view.rot || 0) === (view.rot || 0) &&
      sameKey(cached.key, key, 'version', 'selection', 'selSize', 'pxWidth', 'pxHeight')
    return isClose ? placeFrame(cached.view, view) : undefined
  }

  // Repairs

  /** Changes the entities with these ids in the scene by `patch` and notes where that shows. */
  change(scene: Scene, ids: readonly number[] | null, patch: () => void): void {
    const from = scene.version
    const before = boxesOf(scene, ids)
    patch()
    const after = before && boxesOf(scene, ids)
    const boxes = before && after && [...before, ...after]
    const { damage } = this
    if (damage?.scene === scene && damage.to === from) {
      damage.to = scene.version
      damage.boxes = boxes && damage.boxes && [...damage.boxes, ...boxes]
    } else {
      this.damage = { scene, from, to: scene.version, boxes }
    }
  }

  /** Has only the places renewed where objects were changed, selected or released; false when that won't do. */
  private repair(key: FrameKey): boolean {
    const { last, vp, regions } = this
    const { cached } = last
    if (!cached?.exact || !sameView(cached.view, vp.view)) return false
    if (!sameKey(cached.key, key, 'version', 'selection', 'selSize')) return false
    const rects = this.outdatedRects(cached.key, key)
    if (!rects) return false
    regions.restart()
    regions.add(rects)
    this.keep(key, vp.view, true, this.selected())
    return true
  }

  private outdatedRects(drawn: FrameKey, key: FrameKey): PixelRect[] | null {
    const { vp, damage, highlighted } = this
    const boxes: Box[] = []
    if (drawn.version !== key.version) {
      const isKnown =
        damage?.scene === vp.scene && damage.from <= drawn.version && damage.to === key.version
      if (!isKnown || !damage.boxes) return null
      boxes.push(...damage.boxes)
    }
    const selected = this.selected()
    if (!selected || !highlighted) return null
    const toggled = [
      ...selected.filter((id) => !highlighted.includes(id)),
      ...highlighted.filter((id) => !vp.selection.has(id)),
    ]
    const places = boxesOf(vp.scene, toggled)
    if (!places) return null
    boxes.push(...places)
    const rects = boxes
      .map((box) => pixelsOf(box, vp.view, OVERHANG, key))
      .filter((rect) => rect !== null)
    const parts = rects.length > MAX_RECTS ? [around(rects)] : rects
    const area = parts.reduce((sum, [, , width, height]) => sum + width * height, 0)
    return area > MOST_REPAIRED * key.pxWidth * key.pxHeight ? null : parts
  }
}

function around(rects: readonly PixelRect[]): PixelRect {
  const left = Math.min(...rects.map(([x]) => x))
  const top = Math.min(...rects.map(([, y]) => y))
  const right = Math.max(...rects.map(([x, , width]) => x + width))
  const bottom = Math.max(...rects.map(([, y, , height]) => y + height))
  return [left, top, right - left, bottom - top]
}

/** The boxes of entities as drawn; null when they are many or one has no end. */
function boxesOf(scene: Scene, ids: readonly number[] | null): Box[] | null {
  if (!ids || ids.length > MAX_RENEWED) return null
  const boxes: Box[] = []
  for (const id of ids) {
    const items = scene.byId.get(id)
    if (!items) continue
    if (items.some((item) => !item.bbox)) return null
    boxes.push(itemsBox(items)!)
  }
  return boxes
}
