/** FILLET and CHAMFER: two objects are picked one after the other, or a polyline for all its corners. */
import type { EditSet } from '../../../src/core/edit/editCommands.ts'
import {
  type ChamferSize,
  type CornerSet,
  chamfer,
  chamferPolyline,
  fillet,
  filletPolyline,
} from '../../../src/core/edit/engines/corners.ts'
import { getEntity } from '../../../src/core/model/document.ts'
import type { Document, Entity, Point } from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { num } from '../../dialogs/numberField.ts'
import type { ToolEvent } from '../../viewport/types.ts'
import { fmt } from '../labels.ts'
import { pickToChange } from '../modifyTool.ts'
import { PickTool, type ToolKey } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { lengthOf } from '../typedNumbers.ts'
import { applyOrRefuse, drawSet, quiet } from './kit.ts'

/** What FILLET and CHAMFER remember for each space of a drawing while the window is open. */
interface CornerValues {
  radius: number
  /** The first distance, or the length on the first line. */
  first: number
  second: number
  /** Degrees from the first line. */
  angle: number
  byAngle: boolean
}

/** Shared by the two commands. */
class CornerSettings {
  trim = true
  private readonly values = new WeakMap<Document, CornerValues>()

  of(doc: Document): CornerValues {
    const known = this.values.get(doc)
    if (known) return known
    const values = { radius: 0, first: 0, second: 0, angle: 45, byAngle: false }
    this.values.set(doc, values)
    return values
  }
}

/** The value that is being asked for. */
type Question = 'radius' | 'first' | 'second' | 'length' | 'angle'

const QUESTIONS: Readonly<Record<Question, string>> = {
  radius: 'fillet radius',
  first: 'first chamfer distance',
  second: 'second chamfer distance',
  length: 'chamfer length on the first line',
  angle: 'chamfer angle from the first line',
}

abstract class CornerTool extends PickTool {
  abstract readonly name: string
  /** The options that ask for a value. */
  protected abstract readonly options: Readonly<Record<string, Question>>
  protected abstract readonly optionNames: string
  protected abstract readonly done: string

  protected readonly settings: CornerSettings
  /** Kept from one run to the next. */
  private isMultiple = false
  private first: { id: number; pick: Point } | null = null
  private question: Question | null = null
  private isPolyline = false

  constructor(host: AppHost, settings: CornerSettings) {
    super(host)
    this.settings = settings
  }

  protected get values(): CornerValues {
    return this.settings.of(this.vp.doc)
  }

  protected abstract get size(): string
  protected abstract corner(e1: Entity, pick1: Point, e2: Entity, pick2: Point): EditSet
  protected abstract polylineCorners(e: Entity): CornerSet

  override get prompt(): string {
    const { name, question, settings } = this
    if (question) return `${name}  ${QUESTIONS[question]} <${fmt(this.current(question))}>`
    if (this.first && !this.isPolyline) return `${name}  select second object`
    const trim = settings.trim ? 'Trim' : 'No trim'
    const state = `(${this.size}, ${trim}${this.isMultiple ? ', Multiple' : ''})`
    return this.isPolyline
      ? `${name}  ${state}  select 2D polyline`
      : `${name}  ${state}  select first object or [${this.optionNames}/Trim/Polyline/Multiple]`
  }

  private current(question: Question): number {
    const { radius, first, second, angle } = this.values
    return { radius, first, second, length: first, angle }[question]
  }

  override activate(): void {
    super.activate()
    this.question = null
    this.startOver()
  }

  private startOver(): void {
    this.first = null
    this.isPolyline = false
    this.unmark()
  }

  override text(typed: string): boolean {
    if (this.question) {
      const value = this.question === 'angle' ? num(typed) : lengthOf(this.h, typed)
      this.answer(this.question, value)
      return true
    }
    const option = typed.trim().toLowerCase()
    const { settings } = this
    if (Object.hasOwn(this.options, option)) this.question = this.options[option]
    else if (option === 't') settings.trim = !settings.trim
    else if (option === 'n') settings.trim = false
    else if (option === 'm') this.isMultiple = !this.isMultiple
    else if (option === 'p') {
      this.startOver()
      this.isPolyline = true
    } else return false
    return true
  }

  private answer(question: Question, value: number | null): void {
    const { values } = this
    const isAngle = question === 'angle'
    if (value === null || value < 0 || (isAngle && value >= 90)) {
      this.h.toast(isAngle ? 'Enter an angle from 0 to 90.' : 'Enter a value of 0 or more.')
      return
    }
    if (question === 'radius' || question === 'second' || isAngle) values[question] = value
    else values.first = value
    this.goOn(question)
  }

  /** The value is settled: some are followed by another. */
  private goOn(question: Question): void {
    const { values } = this
    this.question = null
    if (question === 'first') {
      values.second = values.first
      values.byAngle = false
      this.question = 'second'
    } else if (question === 'length') {
      values.byAngle = true
      this.question = 'angle'
    }
  }

  override key(ev: ToolKey): boolean {
    if (ev.key === 'Enter') {
      if (this.question) this.goOn(this.question)
      else this.cancel()
      return true
    }
    if (ev.key !== 'Escape' || !(this.question || this.first || this.isPolyline)) {
      return super.key(ev)
    }
    this.question = null
    this.startOver()
    return true
  }

  override click(p: Point, ev?: ToolEvent): void {
    const pick = ev?.raw ?? p
    const entity = this.question ? null : pickToChange(this.vp, pick)
    if (!entity) return
    const first = this.firstEntity()
    if (this.isPolyline) this.cutPolyline(entity)
    else if (!this.first || !first) {
      this.first = { id: entity.id, pick }
      this.mark(entity)
    } else if (first.id === entity.id) {
      this.h.toast('Select a different object (use Polyline for polyline corners).')
    } else this.cut(first, this.first.pick, entity, pick)
  }

  /** As it is now: an undo may have changed it, or taken it away. */
  private firstEntity(): Entity | null {
    return this.first && getEntity(this.vp.doc, this.first.id)
  }

  private cutPolyline(entity: Entity): void {
    if (entity.type !== 'LWPOLYLINE') {
      this.h.toast('That is not a 2D polyline.')
      return
    }
    const set = applyOrRefuse(this.h, this.name, () => this.polylineCorners(entity))
    this.isPolyline = false
    if (set) this.h.toast(`${set.count} corner(s) ${this.done}`, 2000)
    if (!this.isMultiple) this.cancel()
  }

  private cut(e1: Entity, pick1: Point, e2: Entity, pick2: Point): void {
    this.startOver()
    const set = applyOrRefuse(this.h, this.name, () => this.corner(e1, pick1, e2, pick2))
    if (set && !this.isMultiple) this.cancel()
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { first, vp } = this
    const entity = first && !this.question ? vp.pickLine(vp.cursor) : null
    const firstEntity = entity && this.firstEntity()
    if (!first || !firstEntity || !entity || entity.id === first.id) return
    drawSet(
      vp,
      ctx,
      quiet(() => this.corner(firstEntity, first.pick, entity, vp.cursor)),
    )
  }
}

class FilletTool extends CornerTool {
  readonly name = 'FILLET'
  protected readonly options = { r: 'radius' } as const
  protected readonly optionNames = 'Radius'
  protected readonly done = 'filleted'

  protected get size(): string {
    return `radius ${fmt(this.values.radius)}`
  }

  protected corner(e1: Entity, pick1: Point, e2: Entity, pick2: Point): EditSet {
    return fillet(e1, pick1, e2, pick2, this.values.radius, this.settings)
  }

  protected polylineCorners(e: Entity): CornerSet {
    return filletPolyline(e, this.values.radius)
  }
}

class ChamferTool extends CornerTool {
  readonly name = 'CHAMFER'
  protected readonly options = { d: 'first', a: 'length' } as const
  protected readonly optionNames = 'Distance/Angle'
  protected readonly done = 'chamfered'

  protected get size(): string {
    const { first, second, angle, byAngle } = this.values
    return byAngle
      ? `length ${fmt(first)}, angle ${fmt(angle)}°`
      : `distances ${fmt(first)}, ${fmt(second)}`
  }

  private get chamferSize(): ChamferSize {
    const { first, second, angle, byAngle } = this.values
    return byAngle ? { d1: first, angle } : { d1: first, d2: second }
  }

  protected corner(e1: Entity, pick1: Point, e2: Entity, pick2: Point): EditSet {
    return chamfer(e1, pick1, e2, pick2, this.chamferSize, this.settings)
  }

  protected polylineCorners(e: Entity): CornerSet {
    return chamferPolyline(e, this.chamferSize)
  }
}

export const cornerTools = {
  create: (host) => {
    const settings = new CornerSettings()
    return { fillet: new FilletTool(host, settings), chamfer: new ChamferTool(host, settings) }
  },
  names: { fillet: ['f'], chamfer: ['cha'] },
} satisfies ToolFamily
