/**
 * Draws parts of the picture: the strips that a pan uncovers and what an edit has changed. A part that
 * takes longer than the frame allows is continued in the next, wherever it has moved by then.
 */
import type { Steps } from '../../src/core/model/steps.ts'
import type { DisplayView } from '../../src/core/model/types.ts'
import { drawSceneSteps } from '../../src/core/scene/draw/drawScene.ts'
import { type PixelRect, viewOfRect } from '../../src/core/view/frameCache.ts'
import { Bitmap } from './bitmap.ts'
import type { Viewport } from './viewport.ts'

/** Drawing work between two looks at the clock, in milliseconds. */
const SETTLE_EVERY = 2

/**
 * How far lineweights, arrowheads, point marks and leaning letters reach out of their boxes, in pixels. What
 * lies so near a part reaches into it; while the hand moves the picture that is not looked at.
 */
export const OVERHANG = 10

/**
 * A part being drawn, on a bitmap of its own: one that was just shown can't be drawn on again without the
 * browser copying all of it first.
 */
interface Region {
  rect: PixelRect
  bitmap: Bitmap
  steps: Steps<void>
}

export class RegionPainter {
  private readonly vp: Viewport
  private waiting: PixelRect[] = []
  private started: Region | null = null

  constructor(vp: Viewport) {
    this.vp = vp
  }

  get isIdle(): boolean {
    return !this.started && !this.waiting.length
  }

  add(rects: readonly PixelRect[]): void {
    this.waiting.push(...rects)
  }

  forget(): void {
    this.waiting = []
    this.interrupt()
  }

  /** What is being drawn has changed: it is begun anew. */
  restart(): void {
    if (this.started) this.waiting.unshift(this.started.rect)
    this.interrupt()
  }

  private interrupt(): void {
    this.started?.steps.return()
    this.started = null
  }

  /** The picture has moved by so many pixels. */
  move(dx: number, dy: number, pxWidth: number, pxHeight: number): void {
    const moved = ([x, y, width, height]: PixelRect): PixelRect | null => {
      const left = Math.max(0, x + dx)
      const top = Math.max(0, y + dy)
      const right = Math.min(pxWidth, x + dx + width)
      const bottom = Math.min(pxHeight, y + dy + height)
      return left < right && top < bottom ? [left, top, right - left, bottom - top] : null
    }
    this.waiting = this.waiting.map(moved).filter((rect) => rect !== null)
    if (!this.started) return
    if (moved(this.started.rect)) {
      this.started.rect[0] += dx
      this.started.rect[1] += dy
    } else {
      this.interrupt()
    }
  }

  /** Draws into `target`, a picture for `view`, for so many milliseconds; true when all is done. */
  paint(target: CanvasRenderingContext2D, view: DisplayView, ms: number): boolean {
    const end = performance.now() + ms
    for (;;) {
      this.started ??= this.start(view)
      if (!this.started) return true
      if (!this.work(end)) return false
      const [x, y, width, height] = this.started.rect
      const { canvas } = this.started.bitmap
      target.setTransform(1, 0, 0, 1, 0, 0)
      target.clearRect(x, y, width, height)
      target.drawImage(canvas, x, y)
      this.started = null
    }
  }

  private start(view: DisplayView): Region | null {
    const rect = this.waiting.shift()
    if (!rect) return null
    const { vp } = this
    const { dpr } = vp
    const [x, y, width, height] = rect
    const bitmap = new Bitmap('painted')
    bitmap.clear(width, height)
    const pad = vp.gesture ? 0 : Math.ceil(OVERHANG * dpr)
    const around: PixelRect = [x - pad, y - pad, width + 2 * pad, height + 2 * pad]
    const steps = drawSceneSteps(bitmap.context, vp.scene, viewOfRect(view, around, dpr), {
      ...vp.sceneOpts(),
      noClear: true,
      baseTransform: { a: dpr, b: 0, c: 0, d: dpr, e: -pad, f: -pad },
    })
    return { rect: [...rect], bitmap, steps }
  }

  private work(end: number): boolean {
    const { steps, bitmap } = this.started!
    let settleAt = performance.now() + SETTLE_EVERY
    for (;;) {
      const { done } = steps.next()
      const now = performance.now()
      if (done || now >= settleAt) {
        bitmap.settle()
        settleAt = performance.now() + SETTLE_EVERY
      }
      if (done) return true
      if (performance.now() >= end) return false
    }
  }
}
