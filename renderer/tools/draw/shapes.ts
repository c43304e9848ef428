/** POLYGON, SPLINE and DONUT. */
import { splineFromFit } from '../../../src/core/geometry/curves/splineFromFit.ts'
import { dist, SAME_PLACE } from '../../../src/core/geometry/matrix.ts'
import {
  donutPolyline,
  polygonFromEdge,
  polygonFromRadius,
} from '../../../src/core/geometry/shapes.ts'
import { makeCircle, makePolyline, makeSpline } from '../../../src/core/model/entities.ts'
import type { Point } from '../../../src/core/model/types.ts'
import { fmt } from '../labels.ts'
import { previewStroke, Tool, type ToolKey } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { bareLengthOf, lengthOf, numOf } from '../typedNumbers.ts'
import { PointsTool } from './pointsTool.ts'
import { RunTool } from './runTool.ts'

const MIN_SIDES = 3
const MAX_SIDES = 1024

type PolygonStep = 'sides' | 'center' | 'mode' | 'radius' | 'edgeStart' | 'edgeEnd'

class PolygonTool extends Tool {
  // Kept from one run to the next.
  private sides = 4
  private inscribed = true

  private step: PolygonStep = 'sides'
  /** The centre, or the first end of the edge. */
  private from: Point | null = null

  override get prompt(): string {
    const prompts: Record<PolygonStep, string> = {
      sides: `number of sides <${this.sides}>`,
      center: 'center of polygon or [Edge]',
      mode: `[Inscribed in circle/Circumscribed about circle] <${this.inscribed ? 'I' : 'C'}>`,
      radius: 'radius of circle (click or type)',
      edgeStart: 'first endpoint of edge',
      edgeEnd: 'second endpoint of edge',
    }
    return `POLYGON  ${prompts[this.step]}`
  }

  override activate(): void {
    super.activate()
    this.startOver()
  }

  private startOver(): void {
    this.step = 'sides'
    this.from = null
    this.vp.lastPoint = null
  }

  override click(p: Point): void {
    const { step } = this
    if (step === 'sides' || step === 'center') this.start(p, 'mode')
    else if (step === 'edgeStart') this.start(p, 'edgeEnd')
    else {
      // A point where the kind of circle is asked keeps the kind and gives the radius.
      if (step === 'mode') this.step = 'radius'
      if (dist(this.from!, p) > SAME_PLACE) this.finish(this.cornersTo(p))
    }
  }

  private start(p: Point, next: PolygonStep): void {
    this.from = p
    this.vp.lastPoint = p
    this.step = next
  }

  override takeBack(): Point | null {
    const { from } = this
    if (!from) return null
    this.step = this.step === 'edgeEnd' ? 'edgeStart' : 'center'
    this.from = null
    this.vp.lastPoint = null
    return from
  }

  private cornersTo(p: Point): Point[] {
    const { from, sides, inscribed } = this
    return this.step === 'edgeEnd'
      ? polygonFromEdge(from!, p, sides)
      : polygonFromRadius(from!, sides, inscribed, p)
  }

  private finish(corners: Point[]): void {
    this.add(makePolyline(corners, true, this.props()))
    this.startOver()
  }

  override text(typed: string): boolean {
    const option = typed.trim().toLowerCase()
    const number = numOf(typed)
    switch (this.step) {
      case 'sides':
        return number !== null && this.takeSides(number)
      case 'center':
        if (option !== 'e' && option !== 'edge') return false
        this.step = 'edgeStart'
        return true
      case 'mode': {
        const isInscribed = option === 'i' || option === 'inscribed'
        if (!isInscribed && option !== 'c' && option !== 'circumscribed') return false
        this.inscribed = isInscribed
        this.step = 'radius'
        return true
      }
      case 'radius':
        return this.takeRadius(typed)
      default:
        return false
    }
  }

  private takeSides(sides: number): true {
    if (Number.isInteger(sides) && sides >= MIN_SIDES && sides <= MAX_SIDES) {
      this.sides = sides
      this.step = 'center'
    } else this.h.toast(`Enter an integer between ${MIN_SIDES} and ${MAX_SIDES}.`)
    return true
  }

  private takeRadius(typed: string): boolean {
    const radius = bareLengthOf(this.h, typed)
    if (radius === null) return false
    if (radius > 0) {
      this.finish(polygonFromRadius(this.from!, this.sides, this.inscribed, radius))
    } else this.h.toast('The radius must be positive.')
    return true
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter') return super.key(ev)
    if (this.step === 'sides') this.step = 'center'
    else if (this.step === 'mode') this.step = 'radius'
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { step, from, vp } = this
    if (!from || (step !== 'radius' && step !== 'edgeEnd')) return
    const length = dist(from, vp.cursor)
    if (length <= SAME_PLACE) return
    previewStroke(ctx, vp)
    this.poly(ctx, this.cornersTo(vp.cursor), true)
    if (step === 'radius') this.line(ctx, from, vp.cursor)
    this.dyn(ctx, step === 'radius' ? `R ${fmt(length)}` : fmt(length), vp.cursor)
  }
}

class SplineTool extends PointsTool {
  override get closingPoint(): Point | null {
    return this.points.length > 2 ? this.points[0] : null
  }

  override get prompt(): string {
    const { length } = this.points
    if (!length) return 'SPLINE  first fit point'
    const close = length > 2 ? 'C = close, ' : ''
    return `SPLINE  next fit point (U = undo point, ${close}Enter = finish, Esc = cancel)`
  }

  override click(p: Point): void {
    const last = this.points.at(-1)
    if (!last || dist(last, p) > SAME_PLACE) this.hold(p)
  }

  override text(typed: string): boolean {
    const option = typed.trim().toLowerCase()
    if (option === 'u' || option === 'undo') {
      if (this.points.length) this.h.undo()
      else this.h.toast('SPLINE: nothing to undo.')
      return true
    }
    if ((option !== 'c' && option !== 'close') || this.points.length < 3) return false
    this.finish(true)
    return true
  }

  protected override enter(): void {
    this.finish(false)
  }

  override key(ev: ToolKey): boolean {
    // Escape drops the points and leaves.
    if (ev.key === 'Escape') this.startOver()
    return super.key(ev)
  }

  private finish(closed: boolean): void {
    const spline = splineFromFit(this.points, closed)
    if (spline) this.add(makeSpline({ ...this.props(), ...spline }))
    this.startOver()
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    const spline = splineFromFit([...this.points, cursor])
    if (spline) this.outline(ctx, makeSpline(spline))
  }
}

class DonutTool extends RunTool {
  // Kept from one run to the next.
  private inside = 0.5
  private outside = 1

  private step: 'inside' | 'outside' | 'centers' = 'inside'

  override get prompt(): string {
    if (this.step === 'inside') return `DONUT  inside diameter <${fmt(this.inside)}>`
    if (this.step === 'outside') return `DONUT  outside diameter <${fmt(this.outside)}>`
    return 'DONUT  center of donut (Enter = exit)'
  }

  override activate(): void {
    super.activate()
    this.step = 'inside'
  }

  override text(typed: string): boolean {
    const diameter = this.step === 'centers' ? null : lengthOf(this.h, typed)
    if (diameter === null) return false
    if (this.step === 'inside') {
      if (diameter < 0) this.h.toast('The inside diameter cannot be negative.')
      else {
        this.inside = diameter
        this.step = 'outside'
      }
    } else if (diameter <= 0) this.h.toast('The outside diameter must be positive.')
    else {
      this.outside = diameter
      this.step = 'centers'
    }
    return true
  }

  override get placesByOneClick(): boolean {
    return true
  }

  override click(p: Point): void {
    if (this.step !== 'centers') return
    const { inside, outside } = this
    const { vertices, closed, width } = donutPolyline(
      p,
      Math.min(inside, outside),
      Math.max(inside, outside),
    )
    this.add(Object.assign(makePolyline(vertices, closed, this.props()), { width }))
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter') return super.key(ev)
    if (this.step === 'centers') this.cancel()
    else this.step = this.step === 'inside' ? 'outside' : 'centers'
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    if (this.step !== 'centers') return
    previewStroke(ctx, this.vp)
    for (const diameter of [this.inside, this.outside]) {
      if (diameter > 0) this.outline(ctx, makeCircle(this.vp.cursor, diameter / 2))
    }
  }
}

export const shapeTools = {
  create: (host) => ({
    polygon: new PolygonTool(host),
    spline: new SplineTool(host),
    donut: new DonutTool(host),
  }),
  names: { polygon: ['pol'], spline: ['spl'], donut: ['do'] },
} satisfies ToolFamily
