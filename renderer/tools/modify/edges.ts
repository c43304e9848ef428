/** OFFSET, TRIM and EXTEND: each click takes one object, without choosing first. */
import {
  type CutOutcome,
  extendCommand,
  offsetCommand,
  trimCommand,
} from '../../../src/core/edit/editCommands.ts'
import { reasonInWords, wordsOf } from '../../../src/core/edit/refusals.ts'
import { boxesTouch, widened } from '../../../src/core/geometry/boxes.ts'
import { dist, SAME_PLACE } from '../../../src/core/geometry/matrix.ts'
import { clipInfinite } from '../../../src/core/geometry/tessellate.ts'
import { markupData } from '../../../src/core/markups/metadata.ts'
import type { Box, Entity, Point } from '../../../src/core/model/types.ts'
import type { ToolEvent } from '../../viewport/types.ts'
import { fmt } from '../labels.ts'
import { pickToChange } from '../modifyTool.ts'
import { PickTool, previewStroke, type ToolKey } from '../tool.ts'
import { lengthOf, pointHint } from '../typedNumbers.ts'

export class OffsetTool extends PickTool {
  /** Kept from one run to the next. */
  private distance: number | null = null
  /** The object that waits for its side. */
  private id: number | null = null
  /** The first point of a distance being measured. */
  private from: Point | null = null

  override get prompt(): string {
    if (this.id !== null) return 'OFFSET  click the side to offset to'
    return this.distance === null
      ? 'OFFSET  distance (type a number, or click two points)'
      : `OFFSET  (distance ${fmt(this.distance)})  click the object to offset`
  }

  override activate(): void {
    super.activate()
    this.id = null
    this.from = null
  }

  override click(p: Point, ev?: ToolEvent): void {
    const at = ev?.raw ?? p
    if (this.distance === null) this.measure(p)
    else if (this.id === null) this.choose(at)
    else this.offset(this.id, this.distance, at)
  }

  private measure(p: Point): void {
    if (!this.from) {
      this.from = p
      this.vp.lastPoint = p
      return
    }
    const distance = dist(this.from, p)
    if (distance > SAME_PLACE) this.setDistance(distance)
  }

  override takeBack(): Point | null {
    const { from } = this
    if (!from) return null
    this.from = null
    this.vp.lastPoint = null
    return from
  }

  private setDistance(distance: number): void {
    this.distance = distance
    this.from = null
    this.vp.lastPoint = null
  }

  private choose(p: Point): void {
    const entity = pickToChange(this.vp, p)
    if (!entity) return
    this.id = entity.id
    this.mark(entity)
  }

  private offset(id: number, distance: number, side: Point): void {
    const [failed] = offsetCommand(this.h.session, id, distance, side).failed
    if (failed) this.h.toast(`Cannot offset this object (${reasonInWords(failed)}).`)
    this.release()
  }

  private release(): void {
    this.id = null
    this.unmark()
  }

  override text(typed: string): boolean {
    const distance = lengthOf(this.h, typed)
    const hasComma = typed.includes(',')
    // "-5,0" can only be a point.
    if (distance === null || (distance <= 0 && hasComma)) return false
    if (distance <= 0) {
      this.h.toast('OFFSET: the distance must be above 0.')
      return true
    }
    // "240,50" may be meant for a point, and the prompt for the side doesn't show the distance.
    if (this.distance !== null) {
      this.h.toast(`OFFSET: the distance is now ${fmt(distance)}.${pointHint(typed)}`)
    }
    this.setDistance(distance)
    return true
  }

  override key(ev: ToolKey): boolean {
    if (ev.key === 'Enter') return true
    if (ev.key !== 'Escape' || this.id === null) return super.key(ev)
    this.release()
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    if (!this.from) return
    previewStroke(ctx, this.vp)
    this.line(ctx, this.from, this.vp.cursor)
  }
}

const NOTES: ReadonlySet<Entity['type']> = new Set(['DIMENSION', 'LEADER', 'MLEADER'])

/** Whether the lines of an object are about the drawing, and no part of what is drawn. */
const isNote = (e: Entity): boolean => NOTES.has(e.type) || (!!e.xdata && markupData(e) !== null)

/** Every other object that can be seen is an edge, but for notes, so none has to be chosen. */
abstract class EdgeTool extends PickTool {
  protected abstract readonly refusal: string
  protected abstract readonly verb: string

  override click(p: Point, ev?: ToolEvent): void {
    const at = ev?.raw ?? p
    const entity = pickToChange(this.vp, at)
    const [refused] = entity ? this.cut(entity, at).failed : []
    if (!refused) return
    const words = wordsOf(refused)
    this.h.toast(words ? `Cannot ${this.verb} this object (${words}).` : this.refusal)
  }

  /** The objects that may be met, by their boxes: a large drawing has many that can't. */
  protected edges(mayMeet: (box: Box) => boolean): number[] {
    const { index, doc, tolWorld } = this.vp
    const edges: number[] = []
    for (const entity of doc.entities) {
      const box = !isNote(entity) && index.sees(entity) && index.bboxOf(entity)
      if (box && mayMeet(widened(box, tolWorld))) edges.push(entity.id)
    }
    return edges
  }

  protected abstract cut(entity: Entity, pick: Point): CutOutcome

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter') return super.key(ev)
    this.cancel()
    return true
  }
}

export class TrimTool extends EdgeTool {
  protected readonly verb = 'trim'
  protected readonly refusal = 'No cutting edge crosses that object.'

  override get prompt(): string {
    return 'TRIM  click the part to remove (cutting edges = every other object)'
  }

  protected cut(entity: Entity, pick: Point): CutOutcome {
    const own = this.vp.index.bboxOf(entity)
    const edges = own ? this.edges((box) => boxesTouch(own, box)) : []
    return trimCommand(this.h.session, entity.id, edges, pick, this.vp.index.shown)
  }
}

export class ExtendTool extends EdgeTool {
  protected readonly verb = 'extend'
  protected readonly refusal = 'Nothing to extend to.'

  override get prompt(): string {
    return 'EXTEND  click near the end to extend (boundary = every other object)'
  }

  protected cut(entity: Entity, pick: Point): CutOutcome {
    const edges = this.edges((box) => liesAhead(entity, box))
    return extendCommand(this.h.session, entity.id, edges, pick, this.vp.index.shown)
  }
}

/** Whether an end of the entity may come to the box. Only straight lines are told apart. */
function liesAhead(entity: Entity, box: Box): boolean {
  const isEndless = !Number.isFinite(box.maxx - box.minx)
  if (entity.type !== 'LINE' || isEndless) return true
  const { p1, p2 } = entity
  return clipInfinite(p1, { x: p2.x - p1.x, y: p2.y - p1.y }, false, box) !== null
}
