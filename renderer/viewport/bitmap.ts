/** Off-screen pictures in device pixels, and the pair of them that holds the last picture of the drawing. */
import type { CachedFrame, Placement } from '../../src/core/view/frameCache.ts'

export class Bitmap {
  readonly canvas = document.createElement('canvas')
  readonly context: CanvasRenderingContext2D

  /**
   * On a `painted` one drawing costs its full price where it is done, so that it can be held to a time
   * limit; on others the browser may put the work off, or hand it to the graphics card.
   */
  constructor(kind: 'kept' | 'painted' = 'kept') {
    this.context = this.canvas.getContext('2d', { willReadFrequently: kind === 'painted' })!
  }

  /** Empties it and gives it a size. */
  clear(width: number, height: number): void {
    const { canvas } = this
    if (canvas.width === width && canvas.height === height) {
      this.context.reset()
    } else {
      canvas.width = width
      canvas.height = height
    }
  }

  /** Has the browser do what it put off. */
  settle(): void {
    this.context.getImageData(0, 0, 1, 1)
  }

  /** Draws it on a canvas whose unit is the device pixel. */
  drawOn(target: CanvasRenderingContext2D, { s, ox, oy }: Placement = IN_PLACE, dpr = 1): void {
    const { width, height } = this.canvas
    if (width && height) {
      target.drawImage(this.canvas, ox * dpr, oy * dpr, width * s, height * s)
    }
  }
}

const IN_PLACE: Placement = { s: 1, ox: 0, oy: 0 }

/** The last picture, and a second bitmap in which the next one is put together from it. */
export class LastFrame {
  bitmap = new Bitmap()
  spare = new Bitmap()
  /** What the bitmap holds; null when that is of no use. */
  cached: CachedFrame | null = null

  /** Has the spare bitmap at hand before the first pan: a new one costs most of a frame. */
  prepareSpare(): void {
    const { width, height } = this.bitmap.canvas
    if (this.spare.canvas.width === width && this.spare.canvas.height === height) return
    this.spare.clear(width, height)
    this.bitmap.drawOn(this.spare.context)
  }

  swap(): void {
    ;[this.bitmap, this.spare] = [this.spare, this.bitmap]
  }
}
