/** LINE, PLINE and RECTANGLE. */
import { bearing } from '../../../src/core/geometry/coordinates.ts'
import { makeLine, makePolyline, makeRect } from '../../../src/core/model/entities.ts'
import type { ChangeInfo } from '../../../src/core/model/session.ts'
import type { Point } from '../../../src/core/model/types.ts'
import { entityLookup } from '../../../src/core/scene/scene.ts'
import { fmt } from '../labels.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { PointsTool } from './pointsTool.ts'

/** A side thinner than this spans no rectangle. */
const NO_SIDE = 1e-12

interface Segment {
  id: number
  /** The undo step that drew it. */
  step: number
  end: Point
}

/** Each segment is added at once. `points` holds the start of the chain and the end of each segment. */
class LineTool extends PointsTool {
  private start: Point | null = null
  /** Also those that an undo took away: a redo brings them back. */
  private segments: Segment[] = []
  private stopFollowing: (() => void) | null = null

  override get prompt(): string {
    return this.points.length
      ? 'LINE  next point (U = undo, C = close, Enter = end)'
      : 'LINE  first point'
  }

  override activate(): void {
    super.activate()
    this.startOver()
    this.stopFollowing?.()
    this.stopFollowing = this.vp.on('change', (change) => this.follow(change))
  }

  override deactivate(): void {
    // Its segments are in the drawing.
    this.startOver()
    super.deactivate()
    this.stopFollowing?.()
    this.stopFollowing = null
  }

  /** An undo or redo from anywhere moves the end of the chain. */
  private follow({ kind }: ChangeInfo): void {
    if (kind === 'do' || !this.start || !this.points.length) return
    this.points = [this.start, ...this.drawn().map(({ end }) => end)]
    this.vp.lastPoint = this.points.at(-1) ?? null
  }

  /** The segments that are in the drawing. */
  private drawn(): Segment[] {
    const entity = entityLookup(this.vp.entities)
    return this.segments.filter(({ id }) => entity(id))
  }

  protected override startOver(): void {
    super.startOver()
    this.start = null
    this.segments = []
  }

  protected override enter(): void {
    this.startOver()
  }

  override click(p: Point): void {
    if (this.points.length) this.drawTo(p)
    else if (p !== this.start) {
      this.start = p
      this.segments = []
    }
    this.hold(p)
  }

  private drawTo(end: Point): void {
    const { id } = this.add(makeLine(this.points.at(-1)!, end, this.props()))
    this.segments = [...this.drawn(), { id, step: this.h.session.topStep, end }]
  }

  override text(typed: string): boolean {
    const option = typed.trim().toLowerCase()
    if (option === 'u' && this.points.length) return this.undoSegment()
    if (option !== 'c' || this.points.length < 3) return false
    this.drawTo(this.points[0])
    this.startOver()
    return true
  }

  /** Segments are undo steps; a start without any is not. A redo may bring it back, and them after it. */
  override takeBack(): Point | null {
    return this.drawn().length ? null : super.takeBack()
  }

  /** Takes back a segment of this chain, and never a step that is something else. */
  private undoSegment(): boolean {
    const { session } = this.h
    if (this.segments.some(({ step }) => step === session.topStep)) {
      session.undo()
      return true
    }
    // With segments left, a later step is on top, and the command line takes that back.
    if (this.drawn().length) return false
    this.h.toast('LINE: nothing to undo.')
    return true
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    const from = this.points.at(-1)!
    this.line(ctx, from, cursor)
    const length = Math.hypot(cursor.x - from.x, cursor.y - from.y)
    const angle = bearing(from, cursor, this.vp.doc.header)
    this.dyn(ctx, `${fmt(length)} < ${fmt(angle)}°`, cursor)
  }
}

class PolylineTool extends PointsTool {
  override get closingPoint(): Point | null {
    return this.points.length > 2 ? this.points[0] : null
  }

  override get prompt(): string {
    return this.points.length
      ? 'PLINE  next point (U = undo point, C = close, Enter = finish, Esc = cancel)'
      : 'PLINE  first point'
  }

  override click(p: Point): void {
    this.hold(p)
  }

  override text(typed: string): boolean {
    const option = typed.trim().toLowerCase()
    if (option === 'u') {
      if (this.points.length) this.h.undo()
      else this.h.toast('PLINE: nothing to undo.')
      return true
    }
    if (option !== 'c' || this.points.length < 3) return false
    this.finish(true)
    return true
  }

  protected override enter(): void {
    this.finish(false)
  }

  private finish(closed: boolean): void {
    if (this.points.length > 1) this.add(makePolyline(this.points, closed, this.props()))
    this.startOver()
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    this.poly(ctx, [...this.points, cursor])
  }
}

class RectTool extends PointsTool {
  override get prompt(): string {
    return this.points.length
      ? 'RECTANGLE  opposite corner (or @width,height)'
      : 'RECTANGLE  first corner'
  }

  override get ignoresOrtho(): boolean {
    return this.points.length > 0
  }

  override click(p: Point): void {
    const [corner] = this.points
    if (!corner) {
      this.hold(p)
      return
    }
    if (Math.abs(p.x - corner.x) > NO_SIDE && Math.abs(p.y - corner.y) > NO_SIDE) {
      this.add(makeRect(corner, p, this.props()))
    } else this.h.toast('RECTANGLE: the corners must differ in both directions.')
    this.startOver()
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    const [corner] = this.points
    const { vertices } = makeRect(corner, cursor)
    this.poly(ctx, vertices, true)
    const width = Math.abs(cursor.x - corner.x)
    const height = Math.abs(cursor.y - corner.y)
    this.dyn(ctx, `${fmt(width)} × ${fmt(height)}`, cursor)
  }
}

export const lineTools = {
  create: (host) => ({
    line: new LineTool(host),
    pline: new PolylineTool(host),
    rect: new RectTool(host),
  }),
  names: { line: ['l'], pline: ['pl', 'polyline'], rect: ['rec', 'rectangle'] },
} satisfies ToolFamily
