/** BREAK, BREAKATPOINT, JOIN and REVERSE. */
import { applyEditSet, type EditSet } from '../../../src/core/edit/editCommands.ts'
import { breakAt, breakAtPoint, breakBetween } from '../../../src/core/edit/engines/breaking.ts'
import { join } from '../../../src/core/edit/engines/joining.ts'
import { reverse } from '../../../src/core/edit/engines/reversing.ts'
import { dist, SAME_PLACE } from '../../../src/core/geometry/matrix.ts'
import { getEntity } from '../../../src/core/model/document.ts'
import type { Entity, Point } from '../../../src/core/model/types.ts'
import type { ToolEvent } from '../../viewport/types.ts'
import { lineSelector, ModifyTool, pickToChange } from '../modifyTool.ts'
import { Tool, type ToolKey } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { applyOrRefuse, drawSet, quiet, tellJoined } from './kit.ts'

/** The one object that the command is about. */
abstract class OneObjectTool extends Tool {
  protected id: number | null = null

  /** As it is now: an undo may have changed it, or taken it away. */
  protected get entity(): Entity | null {
    return this.id === null ? null : getEntity(this.vp.doc, this.id)
  }

  override click(p: Point, ev?: ToolEvent): void {
    const { entity } = this
    if (entity) {
      this.pointGiven(entity, p)
      return
    }
    const picked = pickToChange(this.vp, ev?.raw ?? p)
    if (!picked) return
    this.id = picked.id
    this.mark(picked)
    this.picked(p)
  }

  protected picked(_p: Point): void {}
  protected abstract pointGiven(entity: Entity, p: Point): void

  protected end(): void {
    this.vp.setSelection([])
    this.cancel()
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Enter' && key !== 'Escape') return false
    this.end()
    return true
  }
}

class BreakTool extends OneObjectTool {
  private first: Point = { x: 0, y: 0 }
  private asksFirst = false

  override get prompt(): string {
    if (!this.entity) return 'BREAK  select object (the pick point is the first break point)'
    return this.asksFirst
      ? 'BREAK  first break point'
      : 'BREAK  second break point or [First point]  (@ = break at the first point)'
  }

  /** Beside a sloped line or a circle, ortho would cut elsewhere than it is clicked. */
  override get ignoresOrtho(): boolean {
    return this.entity !== null
  }

  override activate(): void {
    super.activate()
    this.startOver()
  }

  private startOver(): void {
    this.id = null
    this.asksFirst = false
    this.vp.lastPoint = null
    this.unmark()
  }

  protected override picked(p: Point): void {
    this.first = p
    this.asksFirst = false
    this.vp.lastPoint = p
  }

  protected pointGiven(entity: Entity, p: Point): void {
    if (this.asksFirst) this.picked(p)
    else this.break(() => this.pieces(entity, p))
  }

  private pieces(entity: Entity, second: Point): EditSet {
    const { first } = this
    return dist(first, second) <= SAME_PLACE
      ? breakAt(entity, first)
      : breakBetween(entity, first, second)
  }

  private break(compute: () => EditSet): void {
    applyOrRefuse(this.h, 'Break', compute)
    this.end()
  }

  override text(typed: string): boolean {
    const { entity, first } = this
    const option = typed.trim().toLowerCase()
    if (!entity) return false
    if (option === 'f') this.asksFirst = true
    else if (option === '@' || option === '@0,0') this.break(() => breakAt(entity, first))
    else return false
    return true
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Escape' || !this.entity) return super.key(ev)
    this.startOver()
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { entity, first, vp } = this
    if (!entity || this.asksFirst || dist(first, vp.cursor) <= SAME_PLACE) return
    drawSet(
      vp,
      ctx,
      quiet(() => breakBetween(entity, first, vp.cursor)),
    )
  }
}

class BreakAtPointTool extends OneObjectTool {
  override readonly withSelected = 'takes'
  override get prompt(): string {
    return `BREAKATPOINT  ${this.entity ? 'specify break point' : 'select object'}`
  }

  override activate(): void {
    super.activate()
    const [id, ...others] = this.vp.selection
    this.id = others.length ? null : (id ?? null)
    if (this.id === null) this.vp.setSelection([])
  }

  protected pointGiven(entity: Entity, p: Point): void {
    applyOrRefuse(this.h, 'Break', () => breakAtPoint(entity, p), 'BREAKATPOINT')
    this.end()
  }
}

class JoinTool extends ModifyTool {
  readonly name = 'JOIN'
  override readonly sel = lineSelector(this.vp)

  override get prompt(): string {
    return this.selPrompt
  }

  protected begin(): void {
    const chosen = this.chosen()
    const set = applyOrRefuse(this.h, 'Join', () => join(chosen))
    if (set) {
      const joined = set.remove.length + 1
      tellJoined(this.h, `${joined} objects joined into 1`, chosen.length - joined)
    }
    this.done()
  }
}

class ReverseTool extends ModifyTool {
  readonly name = 'REVERSE'
  override readonly sel = lineSelector(this.vp)

  override get prompt(): string {
    return this.selPrompt
  }

  protected begin(): void {
    const set = reverse(this.chosen())
    applyEditSet(this.h.session, 'Reverse', set)
    const { length: failed } = set.failed
    const others = failed
      ? `; ${failed} could not be (lines, arcs, polylines and splines only)`
      : ''
    this.h.toast(`${set.change.length} object(s) direction has been reversed${others}.`, 2500)
    this.done()
  }
}

export const breakTools = {
  create: (host) => ({
    break: new BreakTool(host),
    breakatpoint: new BreakAtPointTool(host),
    join: new JoinTool(host),
    reverse: new ReverseTool(host),
  }),
  names: { break: ['br'], breakatpoint: [], join: ['j'], reverse: [] },
} satisfies ToolFamily
