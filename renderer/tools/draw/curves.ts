/** CIRCLE, ARC and ELLIPSE. */
import { arcFrom3 } from '../../../src/core/geometry/curves/threePoints.ts'
import { dist, inTurn } from '../../../src/core/geometry/matrix.ts'
import { makeArc, makeCircle, makeEllipse } from '../../../src/core/model/entities.ts'
import type { ArcEntity, EllipseEntity, Point } from '../../../src/core/model/types.ts'
import { fmt } from '../labels.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { bareLengthOf, lengthOf, pointHint } from '../typedNumbers.ts'
import { PointsTool } from './pointsTool.ts'

const NO_LENGTH = 1e-12
/** A half axis shorter than this share of the other is taken for a slip of the hand. */
const FLAT = 1e-6

class CircleTool extends PointsTool {
  override get prompt(): string {
    return this.points.length ? 'CIRCLE  radius (click or type)' : 'CIRCLE  center point'
  }

  override click(p: Point): void {
    const [center] = this.points
    if (center) this.finish(dist(center, p))
    else this.hold(p)
  }

  override text(typed: string): boolean {
    const radius = lengthOf(this.h, typed)
    if (!this.points.length || radius === null || radius <= 0) return false
    const hint = pointHint(typed)
    if (hint) this.h.toast(`CIRCLE: the radius is ${radius}.${hint}`)
    this.finish(radius)
    return true
  }

  private finish(radius: number): void {
    if (radius > NO_LENGTH) this.add(makeCircle(this.points[0], radius, this.props()))
    else this.h.toast('CIRCLE: the radius must be above 0.')
    this.startOver()
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    const [center] = this.points
    const radius = dist(center, cursor)
    this.outline(ctx, makeCircle(center, radius))
    this.line(ctx, center, cursor)
    this.dyn(ctx, `R ${fmt(radius)}`, cursor)
  }
}

class ArcTool extends PointsTool {
  override get prompt(): string {
    return ['ARC  start point', 'ARC  second point (on the arc)', 'ARC  end point'][
      this.points.length
    ]
  }

  override click(p: Point): void {
    if (this.points.length < 2) {
      this.hold(p)
      return
    }
    const arc = this.arcTo(p)
    if (arc) this.add(arc)
    else this.h.toast('The three points are in a line.')
    this.startOver()
  }

  private arcTo(end: Point): ArcEntity | null {
    const arc = arcFrom3(this.points[0], this.points[1], end)
    if (!arc) return null
    const { c, r, a0, a1 } = arc
    return makeArc(c, r, inTurn(a0), inTurn(a1), this.props())
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    const arc = this.points.length === 2 ? this.arcTo(cursor) : null
    if (arc) this.outline(ctx, arc)
    else this.poly(ctx, [...this.points, cursor])
  }
}

class EllipseTool extends PointsTool {
  override get prompt(): string {
    return ['ELLIPSE  center', 'ELLIPSE  end of first axis', 'ELLIPSE  distance to the other axis'][
      this.points.length
    ]
  }

  /** How far the last point lies from the first axis is all that counts of it. */
  override get ignoresOrtho(): boolean {
    return this.points.length === 2
  }

  override click(p: Point): void {
    if (this.points.length < 2) {
      this.hold(p)
      return
    }
    this.finish(this.distanceFromAxis(p))
  }

  /** A length is the other half axis, wherever the cursor is. */
  override text(typed: string): boolean {
    const other = bareLengthOf(this.h, typed)
    if (this.points.length < 2 || other === null || other <= 0) return false
    this.finish(other)
    return true
  }

  private finish(other: number): void {
    const [center, end] = this.points
    const length = dist(center, end)
    if (length < NO_LENGTH) {
      this.points.pop()
      this.h.toast('ELLIPSE: the end of the first axis must differ from the center.')
    } else if (other <= length * FLAT) {
      this.h.toast(
        'ELLIPSE: pick a point off the first axis (its distance from the axis is the other half-axis).',
      )
    } else {
      this.add(this.ellipse(other))
      this.startOver()
    }
  }

  private distanceFromAxis(p: Point): number {
    const [center, end] = this.points
    const cross = (p.x - center.x) * (end.y - center.y) - (p.y - center.y) * (end.x - center.x)
    return Math.abs(cross) / dist(center, end)
  }

  /** The longer half axis is the major one, whichever was drawn first. */
  private ellipse(other: number): EllipseEntity {
    const [center, end] = this.points
    const first = { x: end.x - center.x, y: end.y - center.y }
    const length = dist(center, end)
    if (other <= length) {
      return makeEllipse(center, first, other / length, undefined, undefined, this.props())
    }
    const k = other / length
    const turned = { x: -first.y * k, y: first.x * k }
    return makeEllipse(center, turned, length / other, undefined, undefined, this.props())
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    const [center, end] = this.points
    if (!end) this.line(ctx, center, cursor)
    else if (dist(center, end) >= NO_LENGTH) {
      const halfPixel = 0.5 / this.vp.view.zoom
      this.outline(ctx, this.ellipse(Math.max(this.distanceFromAxis(cursor), halfPixel)))
    }
  }
}

export const curveTools = {
  create: (host) => ({
    circle: new CircleTool(host),
    arc: new ArcTool(host),
    ellipse: new EllipseTool(host),
  }),
  names: { circle: ['c'], arc: ['a'], ellipse: ['el'] },
} satisfies ToolFamily
