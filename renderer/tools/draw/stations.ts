/** POINT; DIVIDE and MEASUREPOINTS: points or blocks at even distances along a curve. */
import { insertableBlocks, placeableBlocks } from '../../../src/core/blocks/blocks.ts'
import { selfReference } from '../../../src/core/blocks/nesting.ts'
import { addEntities } from '../../../src/core/edit/editCommands.ts'
import {
  DIVIDE_MAX,
  divideStations,
  measureStations,
  placeAt,
  type Station,
} from '../../../src/core/edit/engines/stations.ts'
import { getEntity } from '../../../src/core/model/document.ts'
import { makePoint } from '../../../src/core/model/entities.ts'
import { isSameName } from '../../../src/core/model/names.ts'
import type { Block, Entity, EntityType, Point } from '../../../src/core/model/types.ts'
import { TO_READ, type ToolEvent } from '../../viewport/types.ts'
import { orRefuse } from '../modify/kit.ts'
import { PickTool, Tool, type ToolKey } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { lengthOf, sizeOf } from '../typedNumbers.ts'

const CURVES: ReadonlySet<EntityType> = new Set([
  'LINE',
  'ARC',
  'CIRCLE',
  'ELLIPSE',
  'LWPOLYLINE',
  'SPLINE',
])

/** What is asked of the chosen curve: the value may be asked again once a block is chosen. */
type Question = 'value' | 'block' | 'align' | 'blockValue'

class PointTool extends Tool {
  override get prompt(): string {
    return 'POINT  location'
  }

  override get placesByOneClick(): boolean {
    return true
  }

  override click(p: Point): void {
    this.add(makePoint(p, this.props()))
  }
}

abstract class PlaceTool extends PickTool {
  override readonly withSelected = 'takes'
  protected abstract readonly name: string
  protected abstract readonly verb: string
  protected abstract readonly label: string
  protected abstract readonly valuePrompt: string

  private chosen: { id: number; pick: Point | null } | null = null
  private question: Question = 'value'
  private block: string | null = null
  private align = true

  protected abstract valueIn(typed: string): number | null
  /** What is wrong with a typed value; null when nothing is. */
  protected abstract faultOf(value: number): string | null
  protected abstract stations(curve: Entity, value: number, pick: Point | null): Station[]

  /** As it is now: an undo may have changed it, or taken it away. */
  private get curve(): Entity | null {
    const entity = this.chosen && getEntity(this.vp.doc, this.chosen.id)
    return entity && CURVES.has(entity.type) ? entity : null
  }

  override get prompt(): string {
    return `${this.name}  ${this.curve ? this.ask() : `select object to ${this.verb}`}`
  }

  private ask(): string {
    switch (this.question) {
      case 'value':
        return `${this.valuePrompt} or [Block]`
      case 'block':
        return 'enter name of block to insert'
      case 'align':
        return 'align block with object? [Yes/No] <Y>'
      case 'blockValue':
        return this.valuePrompt
    }
  }

  override activate(): void {
    super.activate()
    const [id, ...others] = this.vp.selection
    this.choose(id === undefined || others.length ? null : { id, pick: null })
    if (!this.curve) this.vp.setSelection([])
  }

  private choose(chosen: typeof this.chosen): void {
    this.chosen = chosen
    this.question = 'value'
    this.block = null
    this.align = true
  }

  override click(p: Point, ev?: ToolEvent): void {
    const entity = this.curve ? null : this.vp.pickLine(ev?.raw ?? p, TO_READ)
    if (!entity) return
    if (!CURVES.has(entity.type)) {
      this.h.toast(
        `${this.name}: cannot ${this.verb} that object (lines, arcs, circles, ellipses, polylines and splines).`,
      )
      return
    }
    this.choose({ id: entity.id, pick: p })
    this.mark(entity)
  }

  override text(typed: string): boolean {
    const { curve, question } = this
    if (!curve) return false
    const word = typed.trim().toLowerCase()
    if (question === 'block') {
      this.findBlock(typed.trim())
      return true
    }
    if (question === 'align') {
      if (!/^(y|yes|n|no)$/.test(word)) return false
      this.setAlign(word.startsWith('y'))
      return true
    }
    if (question === 'value' && (word === 'b' || word === 'block')) {
      this.question = 'block'
      return true
    }
    const value = this.valueIn(typed)
    if (value !== null) this.place(curve, value)
    return value !== null
  }

  private findBlock(typed: string): void {
    const name = insertableBlocks(this.vp.doc).find((known) => isSameName(known, typed))
    if (name === undefined) {
      this.h.toast(`${this.name}: block "${typed}" not found.`)
      return
    }
    if (!placeableBlocks(this.vp.doc).includes(name)) {
      this.h.toast(`${this.name}: ${selfReference(this.vp.doc.blockEdit?.name ?? name)}`)
      return
    }
    this.block = name
    this.question = 'align'
  }

  private setAlign(align: boolean): void {
    this.align = align
    this.question = 'blockValue'
  }

  private place(curve: Entity, value: number): void {
    const { h, name, align } = this
    const fault = this.faultOf(value)
    if (fault) {
      h.toast(`${name}: ${fault}`)
      return
    }
    const block = this.chosenBlock()
    if (block === undefined) return
    const pick = this.chosen?.pick ?? null
    const stations = orRefuse(h, name, () => this.stations(curve, value, pick))
    if (!stations) return
    const placed = placeAt(stations, { props: this.props(), block, align })
    if (placed.length) {
      addEntities(h.session, placed, this.label)
      this.added(placed)
    } else h.toast(`${name}: the segment length is longer than the object; nothing placed.`)
    this.end()
  }

  /** Null for points; undefined when an undo has taken the block away, which is asked for again. */
  private chosenBlock(): Block | null | undefined {
    if (this.block === null) return null
    const block = this.vp.doc.blocks.get(this.block)
    if (!block) {
      this.h.toast(`${this.name}: block "${this.block}" not found.`)
      this.question = 'block'
    }
    return block
  }

  private end(): void {
    this.vp.setSelection([])
    this.cancel()
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Escape' && key !== 'Enter') return false
    if (key === 'Enter' && this.curve && this.question === 'align') this.setAlign(true)
    else this.end()
    return true
  }
}

class DivideTool extends PlaceTool {
  protected readonly name = 'DIVIDE'
  protected readonly verb = 'divide'
  protected readonly label = 'Divide'
  protected readonly valuePrompt = 'enter the number of segments'
  protected readonly valueIn = sizeOf

  protected faultOf(value: number): string | null {
    const isCount = Number.isInteger(value) && value >= 2 && value <= DIVIDE_MAX
    return isCount ? null : `enter an integer between 2 and ${DIVIDE_MAX}.`
  }

  protected stations(curve: Entity, value: number): Station[] {
    return divideStations(curve, value)
  }
}

class MeasurePointsTool extends PlaceTool {
  protected readonly name = 'MEASURE'
  protected readonly verb = 'measure'
  protected readonly label = 'Measure'
  protected readonly valuePrompt = 'specify length of segment'

  protected valueIn(typed: string): number | null {
    return lengthOf(this.h, typed)
  }

  protected faultOf(value: number): string | null {
    return value > 0 ? null : 'the segment length must be greater than 0.'
  }

  protected stations(curve: Entity, value: number, pick: Point | null): Station[] {
    return measureStations(curve, value, pick)
  }
}

export const stationTools = {
  create: (host) => ({
    point: new PointTool(host),
    divide: new DivideTool(host),
    measurepoints: new MeasurePointsTool(host),
  }),
  names: { point: ['po'], divide: ['div'], measurepoints: ['me'] },
} satisfies ToolFamily
