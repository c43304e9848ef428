/**
 * When a picture is drawn: at most once per display frame, and exactly as soon as the hand rests. First
 * the drawing, then what belongs to the work on it.
 */
import type { Scene } from '../../src/core/scene/scene.ts'
import type { Gesture } from '../../src/core/view/frameCache.ts'
import { LastFrame } from './bitmap.ts'
import { LayoutPicture } from './layoutPicture.ts'
import { ModelPicture } from './modelPicture.ts'
import { drawOverlays } from './overlays.ts'
import type { Viewport } from './viewport.ts'

/** How long the hand rests before the exact picture follows. */
const SETTLE_MS = 120

export class Frames {
  gesture: Gesture = null
  private readonly vp: Viewport
  private readonly last = new LastFrame()
  private readonly model: ModelPicture
  private readonly sheet: LayoutPicture
  private requested: number | null = null
  private settling: ReturnType<typeof setTimeout> | undefined

  constructor(vp: Viewport) {
    this.vp = vp
    this.model = new ModelPicture(vp, this.last)
    this.sheet = new LayoutPicture(vp, this.last)
  }

  get isDrawn(): boolean {
    return this.requested === null && this.model.isWhole
  }

  request(): void {
    this.requested ??= requestAnimationFrame(() => this.render())
  }

  render(): void {
    const { vp } = this
    // A screen with another scale may leave the canvas its size, so that nothing else tells of it.
    if (vp.dpr !== devicePixelRatio) vp.resize()
    if (this.requested !== null) cancelAnimationFrame(this.requested)
    this.requested = null
    if (vp.isBuilding) {
      // The last picture stays until there is one of the drawing as it is now.
      if (!vp.layout) this.model.drawLast()
      return
    }
    if (!vp.scene) return
    if (vp.layout) {
      this.model.forget()
      this.sheet.draw()
    } else {
      this.model.draw()
    }
    drawOverlays(vp)
  }

  invalidate(): void {
    this.forgetLast()
    this.sheet.forget()
    this.request()
  }

  /** For when another drawing comes: the last picture would keep its own after that was closed. */
  forgetLast(): void {
    this.last.cached = null
    this.model.forget()
  }

  begin(kind: 'pan' | 'zoom'): void {
    clearTimeout(this.settling)
    this.gesture = kind
  }

  end(ms = SETTLE_MS): void {
    clearTimeout(this.settling)
    this.settling = setTimeout(() => {
      this.gesture = null
      this.request()
    }, ms)
  }

  /** Runs a patch of the shown scene, so that only what it touches is drawn again; without ids, all of it. */
  change(scene: Scene, ids: readonly number[] | null, patch: () => void): void {
    this.model.change(scene, ids, patch)
  }
}
