/** The base of the tools that draw an object from the points given, one after another. */
import type { Point } from '../../../src/core/model/types.ts'
import { previewStroke, Tool, type ToolKey, takeLastPoint, tellDropped } from '../tool.ts'

export abstract class PointsTool extends Tool {
  /** The points of the object being drawn. */
  protected points: Point[] = []

  override activate(): void {
    super.activate()
    this.points = []
  }

  override deactivate(): void {
    tellDropped(this.h, this.prompt.split(' ')[0], this.points)
    this.points = []
    super.deactivate()
  }

  protected hold(p: Point): void {
    this.points.push(p)
    this.vp.lastPoint = p
  }

  override takeBack(): Point | null {
    return takeLastPoint(this.vp, this.points)
  }

  protected startOver(): void {
    this.points = []
    this.vp.lastPoint = null
  }

  /** What Enter does. */
  protected enter(): void {}

  override key(ev: ToolKey): boolean {
    if (ev.key === 'Enter') this.enter()
    else if (ev.key === 'Escape' && this.points.length) this.startOver()
    else return super.key(ev)
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    if (!this.points.length) return
    previewStroke(ctx, this.vp)
    this.sketch(ctx, this.vp.cursor)
  }

  /** Paints what a click at the cursor would add, in dashes. */
  protected abstract sketch(ctx: CanvasRenderingContext2D, cursor: Point): void
}
