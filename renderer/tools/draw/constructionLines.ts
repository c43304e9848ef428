/** XLINE and RAY: endless lines to construct with. */
import {
  bisectorDir,
  lineOf,
  offsetXline,
  type StraightLine,
} from '../../../src/core/geometry/constructionLines.ts'
import { DEG, SAME_PLACE } from '../../../src/core/geometry/matrix.ts'
import { clipInfinite } from '../../../src/core/geometry/tessellate.ts'
import { makeXline } from '../../../src/core/model/entities.ts'
import type { Point } from '../../../src/core/model/types.ts'
import { visibleWorldBox } from '../../../src/core/scene/displayView.ts'
import { TO_READ, type ToolEvent } from '../../viewport/types.ts'
import { fmt } from '../labels.ts'
import { previewStroke, type ToolKey } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { lengthOf, sizeOf } from '../typedNumbers.ts'
import { RunTool } from './runTool.ts'

const isApart = (a: Point, b: Point) => Math.hypot(b.x - a.x, b.y - a.y) > SAME_PLACE

abstract class InfiniteTool extends RunTool {
  protected abstract readonly type: 'XLINE' | 'RAY'

  override get placesByOneClick(): boolean {
    return true
  }

  /** Adds nothing without a line. */
  protected place(line: StraightLine | null): void {
    const entity = line && makeXline(this.type, line.p, line.dir, this.props())
    if (entity) this.add(entity)
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter') return super.key(ev)
    this.cancel()
    return true
  }

  /** The line that a click at the cursor would add. */
  protected abstract lineTo(cursor: Point): StraightLine | null

  override draw(ctx: CanvasRenderingContext2D): void {
    const { vp, type } = this
    const line = this.lineTo(vp.cursor)
    const seen = line && clipInfinite(line.p, line.dir, type === 'RAY', visibleWorldBox(vp.view))
    if (!seen) return
    previewStroke(ctx, vp)
    this.line(ctx, ...seen)
  }
}

function lineThrough(from: Point, to: Point): StraightLine | null {
  const length = Math.hypot(to.x - from.x, to.y - from.y)
  if (length <= SAME_PLACE) return null
  return { p: from, dir: { x: (to.x - from.x) / length, y: (to.y - from.y) / length } }
}

type XlineStep =
  | 'first'
  | 'through'
  | 'angle'
  | 'vertex'
  | 'angleStart'
  | 'angleEnd'
  | 'distance'
  | 'source'
  | 'side'

const HORIZONTAL = { x: 1, y: 0 }
const VERTICAL = { x: 0, y: 1 }

class XlineTool extends InfiniteTool {
  protected readonly type = 'XLINE'

  // Kept from one run to the next.
  private angle = 0
  /** Null for lines through a point. */
  private distance: number | null = null

  private step: XlineStep = 'first'
  /** The first point, or the vertex of an angle. */
  private from: Point | null = null
  private angleStart: Point | null = null
  /** The fixed direction of Hor, Ver and Ang. */
  private dir: Point | null = null
  private source: (StraightLine & { pick: Point }) | null = null

  override get prompt(): string {
    const { angle, distance } = this
    const prompts: Record<XlineStep, string> = {
      first: 'specify a point or [Hor/Ver/Ang/Bisect/Offset]',
      through: 'through point (Enter = exit)',
      angle: `angle of xline (${fmt(angle)})`,
      vertex: 'angle vertex point',
      angleStart: 'angle start point',
      angleEnd: 'angle end point (Enter = exit)',
      distance: `offset distance or [Through] <${distance === null ? 'Through' : fmt(distance)}>`,
      source: 'select a line object (Enter = exit)',
      side: distance === null ? 'through point' : 'specify side to offset',
    }
    return `XLINE  ${prompts[this.step]}`
  }

  override activate(): void {
    super.activate()
    this.step = 'first'
    this.from = null
    this.angleStart = null
    this.dir = null
    this.source = null
    this.vp.lastPoint = null
  }

  override deactivate(): void {
    super.deactivate()
    this.release()
  }

  /** The source is shown selected only while its parallel is asked for. */
  private release(): void {
    if (this.source) this.unmark()
    this.source = null
  }

  override click(p: Point, ev?: ToolEvent): void {
    switch (this.step) {
      case 'first':
        this.start(p, 'through')
        return
      case 'vertex':
        this.start(p, 'angleStart')
        return
      case 'angleStart':
        if (!isApart(this.from!, p)) return
        this.angleStart = p
        this.step = 'angleEnd'
        return
      case 'through':
      case 'angleEnd':
        this.place(this.lineTo(p))
        return
      case 'source':
        this.choose(ev?.raw ?? p)
        return
      case 'side': {
        const line = this.lineTo(p)
        if (!line) return
        this.place(line)
        this.release()
        this.step = 'source'
        return
      }
      case 'angle':
      case 'distance':
        return
      default:
        this.step satisfies never
    }
  }

  private start(p: Point, next: XlineStep): void {
    this.from = p
    this.vp.lastPoint = p
    this.step = next
  }

  override takeBack(): Point | null {
    const { from, angleStart, source } = this
    if (source) {
      this.release()
      this.step = 'source'
      return source.pick
    }
    if (!from || this.hasPlaced) return null
    if (angleStart) {
      this.angleStart = null
      this.step = 'angleStart'
      return angleStart
    }
    this.from = null
    this.vp.lastPoint = null
    this.step = this.step === 'through' ? 'first' : 'vertex'
    return from
  }

  private choose(at: Point): void {
    const entity = this.vp.pickLine(at, TO_READ)
    const line = lineOf(entity, at)
    if (!entity || !line) {
      this.h.toast('Select a line, construction line, ray or straight polyline segment.')
      return
    }
    this.source = { ...line, pick: at }
    this.mark(entity)
    this.step = 'side'
  }

  protected lineTo(p: Point): StraightLine | null {
    const { step, from, dir, source, distance } = this
    if (step === 'through') return dir ? { p, dir } : lineThrough(from!, p)
    if (step === 'angleEnd') {
      const half = bisectorDir(from!, this.angleStart!, p)
      return half && { p: from!, dir: half }
    }
    if (step !== 'side' || !source) return null
    return distance === null ? { p, dir: source.dir } : offsetXline(source, distance, p)
  }

  override text(typed: string): boolean {
    const option = typed.trim().toLowerCase()
    if (this.step === 'first') return this.choosesOption(option)
    if (this.step === 'angle') return this.takesAngle(option)
    if (this.step === 'distance') return this.takesDistance(option)
    return false
  }

  private choosesOption(option: string): boolean {
    if (option === 'h' || option === 'hor') this.fix(HORIZONTAL)
    else if (option === 'v' || option === 'ver') this.fix(VERTICAL)
    else if (option === 'a' || option === 'ang') this.step = 'angle'
    else if (option === 'b' || option === 'bisect') this.step = 'vertex'
    else if (option === 'o' || option === 'offset') this.step = 'distance'
    else return false
    return true
  }

  private fix(dir: Point): void {
    this.dir = dir
    this.step = 'through'
  }

  private takesAngle(option: string): boolean {
    const angle = sizeOf(option)
    if (option === 'r' || option === 'reference') {
      this.h.toast('Reference is not available; type the angle in degrees.')
    } else if (angle === null) return false
    else {
      this.angle = angle
      this.fixAngle()
    }
    return true
  }

  private fixAngle(): void {
    this.fix({ x: Math.cos(this.angle * DEG), y: Math.sin(this.angle * DEG) })
  }

  private takesDistance(option: string): boolean {
    const distance = lengthOf(this.h, option)
    if (option === 't' || option === 'through') this.distance = null
    else if (distance === null) return false
    else if (distance <= 0) {
      this.h.toast('The offset distance must be positive.')
      return true
    } else this.distance = distance
    this.step = 'source'
    return true
  }

  override key(ev: ToolKey): boolean {
    if (ev.key === 'Enter' && this.step === 'angle') this.fixAngle()
    else if (ev.key === 'Enter' && this.step === 'distance') this.step = 'source'
    else return super.key(ev)
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    if (this.step !== 'angleStart') {
      super.draw(ctx)
      return
    }
    previewStroke(ctx, this.vp)
    this.line(ctx, this.from!, this.vp.cursor)
  }
}

class RayTool extends InfiniteTool {
  protected readonly type = 'RAY'
  private start: Point | null = null

  override get prompt(): string {
    return this.start ? 'RAY  through point (Enter = exit)' : 'RAY  specify start point'
  }

  override activate(): void {
    super.activate()
    this.start = null
  }

  override click(p: Point): void {
    if (this.start) this.place(this.lineTo(p))
    else {
      this.start = p
      this.vp.lastPoint = p
    }
  }

  override takeBack(): Point | null {
    const { start } = this
    if (!start || this.hasPlaced) return null
    this.start = null
    this.vp.lastPoint = null
    return start
  }

  protected lineTo(p: Point): StraightLine | null {
    return this.start && lineThrough(this.start, p)
  }
}

export const constructionLineTools = {
  create: (host) => ({ xline: new XlineTool(host), ray: new RayTool(host) }),
  names: { xline: ['xl'], ray: [] },
} satisfies ToolFamily
