/** LENGTHEN: measures lines and arcs, and changes the length of the end that is picked. */
import { type LengthenOptions, lengthen } from '../../../src/core/edit/engines/lengthen.ts'
import { ccwSweep, DEG, dist } from '../../../src/core/geometry/matrix.ts'
import { getEntity } from '../../../src/core/model/document.ts'
import type { Entity, Point } from '../../../src/core/model/types.ts'
import { num } from '../../dialogs/numberField.ts'
import type { ToolEvent } from '../../viewport/types.ts'
import { fmt } from '../labels.ts'
import { pickToChange } from '../modifyTool.ts'
import { PickTool, type ToolKey } from '../tool.ts'
import { lengthOf } from '../typedNumbers.ts'
import { applyOrRefuse, drawSet, quiet } from './kit.ts'

type Mode = NonNullable<LengthenOptions['mode']>

const MODES: ReadonlyMap<string, Mode> = new Map([
  ['de', 'delta'],
  ['delta', 'delta'],
  ['p', 'percent'],
  ['percent', 'percent'],
  ['t', 'total'],
  ['total', 'total'],
  ['dy', 'dynamic'],
  ['dynamic', 'dynamic'],
])
const OPTIONS = '[DElta/Percent/Total/DYnamic]'
/** What Enter takes where a percentage is asked. */
const WHOLE = 100

export class LengthenTool extends PickTool {
  // Kept from one run to the next.
  private mode: Mode | null = null
  private value: number | null = null
  /** The value is degrees of an arc's angle. */
  private angle = false

  private isAsking = false
  /** The end that waits for its new place. */
  private end: { id: number; pick: Point } | null = null

  private get isReady(): boolean {
    return this.mode === 'dynamic' || (this.mode !== null && this.value !== null)
  }

  /** As it is now: an undo may have changed it, or taken it away. */
  private get pending(): Entity | null {
    return this.end && getEntity(this.vp.doc, this.end.id)
  }

  override get prompt(): string {
    return `LENGTHEN  ${this.question}`
  }

  private get question(): string {
    const { mode } = this
    if (this.isAsking) {
      if (mode === 'percent') return `percentage length <${WHOLE}>`
      return this.angle ? `${mode} angle (degrees)` : `${mode} length or [Angle]`
    }
    if (this.pending) return 'specify new end point'
    return this.isReady
      ? `(${this.description})  select an object to change or ${OPTIONS}`
      : `select an object to measure or ${OPTIONS}`
  }

  private get description(): string {
    const { mode, value, angle } = this
    if (value === null) return `${mode}`
    return `${mode} ${fmt(value)}${mode === 'percent' ? '%' : angle ? '°' : ''}`
  }

  override activate(): void {
    super.activate()
    this.startOver()
  }

  private startOver(): void {
    this.isAsking = false
    this.release()
  }

  private release(): void {
    this.end = null
    this.vp.lastPoint = null
    this.unmark()
  }

  override text(typed: string): boolean {
    const option = typed.trim().toLowerCase()
    if (this.isAsking) {
      if (option === 'a' && this.mode !== 'percent') this.angle = true
      else this.answer(this.asksLength ? lengthOf(this.h, typed) : num(typed))
      return true
    }
    const mode = this.pending ? undefined : MODES.get(option)
    if (!mode) return false
    this.mode = mode
    this.value = null
    this.angle = false
    this.isAsking = mode !== 'dynamic'
    return true
  }

  private get asksLength(): boolean {
    return this.mode !== 'percent' && !this.angle
  }

  private answer(value: number | null): void {
    if (value === null || (this.mode !== 'delta' && value <= 0)) {
      this.h.toast('Enter a valid number.')
      return
    }
    this.value = value
    this.isAsking = false
  }

  override click(p: Point, ev?: ToolEvent): void {
    if (this.isAsking) return
    const { end, pending } = this
    if (end && pending) {
      applyOrRefuse(this.h, 'Lengthen', () => this.upTo(pending, end.pick, p))
      this.release()
      return
    }
    const pick = ev?.raw ?? p
    const entity = pickToChange(this.vp, pick)
    if (!entity) return
    if (!this.isReady) this.h.toast(measured(entity), 4000)
    else if (this.mode === 'dynamic') {
      this.end = { id: entity.id, pick }
      this.mark(entity)
    } else applyOrRefuse(this.h, 'Lengthen', () => lengthen(entity, pick, this.options))
  }

  private get options(): LengthenOptions {
    return { mode: this.mode ?? undefined, value: this.value ?? undefined, angle: this.angle }
  }

  private upTo(entity: Entity, pick: Point, point: Point) {
    return lengthen(entity, pick, { ...this.options, point })
  }

  override key(ev: ToolKey): boolean {
    if (ev.key === 'Enter') {
      if (this.isAsking) this.enter()
      else this.cancel()
      return true
    }
    if (ev.key !== 'Escape' || !(this.isAsking || this.pending)) return super.key(ev)
    this.startOver()
    return true
  }

  private enter(): void {
    this.isAsking = false
    if (this.mode === 'percent') this.value = WHOLE
    else this.mode = null
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { end, pending, vp } = this
    if (!end || !pending) return
    drawSet(
      vp,
      ctx,
      quiet(() => this.upTo(pending, end.pick, vp.cursor)),
    )
  }
}

function measured(e: Entity): string {
  if (e.type === 'LINE') return `Current length: ${fmt(dist(e.p1, e.p2))}`
  if (e.type !== 'ARC') return `${e.type}: LENGTHEN works on lines and arcs.`
  const sweep = ccwSweep(e.a0 * DEG, e.a1 * DEG)
  return `Current length: ${fmt(e.r * sweep)}, included angle: ${fmt(sweep / DEG)}°`
}
