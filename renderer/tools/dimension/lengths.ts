/** DIMLINEAR, DIMALIGNED and DIMORDINATE: distances between points, and from the origin. */
import { dist, mid, roundOff } from '../../../src/core/geometry/matrix.ts'
import type { DimensionDefinition, Point } from '../../../src/core/model/types.ts'
import { num } from '../../dialogs/numberField.ts'
import { TO_READ } from '../../viewport/types.ts'
import type { ToolKey } from '../tool.ts'
import { DimTool, SAME_POINT } from './dimTool.ts'

/** Lines of other programs that are meant to be upright or level miss it by less than this part of their length. */
const AS_GOOD_AS_SQUARE = 1e-6

/**
 * Whether the dimension line is horizontal (0) or vertical (90) with the cursor at `c`. It never takes the
 * direction in which there is nothing to measure.
 */
function linearAngleFor(p1: Point, p2: Point, c: Point): 0 | 90 {
  const nothing = Math.max(SAME_POINT, roundOff(p1), AS_GOOD_AS_SQUARE * dist(p1, p2))
  if (Math.abs(p2.x - p1.x) <= nothing) return 90
  if (Math.abs(p2.y - p1.y) <= nothing) return 0
  const isBetween = (value: number, a: number, b: number) =>
    value > Math.min(a, b) && value < Math.max(a, b)
  const insideX = isBetween(c.x, p1.x, p2.x)
  const insideY = isBetween(c.y, p1.y, p2.y)
  if (insideX !== insideY) return insideX ? 0 : 90
  const middle = mid(p1, p2)
  return Math.abs(c.y - middle.y) >= Math.abs(c.x - middle.x) ? 0 : 90
}

export class DimLinearTool extends DimTool {
  readonly name: string = 'DIMLINEAR'
  protected p1: Point | null = null
  protected p2: Point | null = null
  private isSelecting = false
  private isAskingAngle = false
  private angle: number | null = null

  protected startOver(): void {
    this.p1 = null
    this.p2 = null
    this.isSelecting = false
    this.isAskingAngle = false
    this.angle = null
  }

  protected get question(): string {
    if (this.isAskingAngle) return 'angle of dimension line <0>'
    if (this.p2) return this.locationQuestion
    if (this.p1) return 'second extension line origin'
    return this.isSelecting
      ? 'select object to dimension'
      : 'first extension line origin or <select object>'
  }

  protected get locationQuestion(): string {
    return 'dimension line location or [Rotated]'
  }

  protected take(p: Point, raw: Point): void {
    const { vp, p1, p2 } = this
    if (this.isAskingAngle) return
    if (p1 && p2) this.finish(this.definition(p1, p2, p))
    else if (p1) {
      if (dist(p1, p) < SAME_POINT) return
      this.p2 = p
      vp.lastPoint = null
    } else if (this.isSelecting) this.select(raw)
    else {
      this.p1 = p
      vp.lastPoint = p
    }
  }

  override takeBack(): Point | null {
    const { p1, p2, picked, angle, vp } = this
    // The ends of a line that was picked are no points given.
    if (picked.length) {
      const taken = super.takeBack()
      this.isSelecting = true
      this.angle = angle
      return taken
    }
    this.isAskingAngle = false
    if (p2) this.p2 = null
    else this.p1 = null
    vp.lastPoint = this.p1
    return p2 ?? p1
  }

  private select(at: Point): void {
    const line = this.vp.pickLine(at, TO_READ)
    if (line?.type !== 'LINE') {
      this.h.toast('Select a line.')
      return
    }
    this.picked = [line]
    this.p1 = { ...line.p1 }
    this.p2 = { ...line.p2 }
    this.vp.lastPoint = null
  }

  protected definition(p1: Point, p2: Point, at: Point): DimensionDefinition {
    return { kind: 'linear', p1, p2, at, angle: this.angle ?? linearAngleFor(p1, p2, at) }
  }

  protected get canRotate(): boolean {
    return this.p2 !== null
  }

  override text(typed: string): boolean {
    if (this.isAskingAngle) {
      const angle = num(typed)
      if (angle === null) this.h.toast('Enter the angle in degrees.')
      else this.turn(angle)
      return true
    }
    if (!this.canRotate || typed.trim().toLowerCase() !== 'r') return false
    this.isAskingAngle = true
    return true
  }

  private turn(angle: number): void {
    this.angle = angle
    this.isAskingAngle = false
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter') return super.key(ev)
    if (this.isAskingAngle) this.turn(0)
    else if (!this.p1) this.isSelecting = true
    return true
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    const { p1, p2 } = this
    if (p1 && p2) this.drawDef(ctx, this.definition(p1, p2, cursor))
    else if (p1) this.dashed(ctx, p1, cursor)
  }
}

export class DimAlignedTool extends DimLinearTool {
  override readonly name = 'DIMALIGNED'

  protected override get locationQuestion(): string {
    return 'dimension line location'
  }

  protected override get canRotate(): boolean {
    return false
  }

  protected override definition(p1: Point, p2: Point, at: Point): DimensionDefinition {
    return { kind: 'aligned', p1, p2, at }
  }
}

export class DimOrdinateTool extends DimTool {
  readonly name = 'DIMORDINATE'
  private feature: Point | null = null
  /** The datum the user has asked for; null: the leader's direction tells. */
  private xType: boolean | null = null

  protected startOver(): void {
    this.feature = null
    this.xType = null
  }

  protected get question(): string {
    return this.feature ? 'leader endpoint or [Xdatum/Ydatum]' : 'specify feature location'
  }

  protected take(p: Point): void {
    if (this.feature) this.finish(this.definition(this.feature, p))
    else {
      this.feature = p
      this.vp.lastPoint = p
    }
  }

  override takeBack(): Point | null {
    const { feature } = this
    this.feature = null
    this.vp.lastPoint = null
    return feature
  }

  private definition(feature: Point, end: Point): DimensionDefinition {
    const isUpright = Math.abs(end.y - feature.y) >= Math.abs(end.x - feature.x)
    return { kind: 'ordinate', feature, end, xType: this.xType ?? isUpright }
  }

  override text(typed: string): boolean {
    const option = typed.trim().toLowerCase()
    const isX = option === 'x' || option === 'xdatum'
    if (!this.feature || !(isX || option === 'y' || option === 'ydatum')) return false
    this.xType = isX
    return true
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    if (this.feature) this.drawDef(ctx, this.definition(this.feature, cursor))
  }
}
