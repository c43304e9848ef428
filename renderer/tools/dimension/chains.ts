/** DIMCONTINUE and DIMBASELINE: each point adds a dimension that goes on from another. */
import { baselineDimension, continueDimension } from '../../../src/core/dimension/chain.ts'
import { getEntity } from '../../../src/core/model/document.ts'
import type {
  DimensionDefinition,
  DimensionEntity,
  Entity,
  Point,
} from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { TO_READ } from '../../viewport/types.ts'
import type { ToolKey } from '../tool.ts'
import { DimTool } from './dimTool.ts'

/** What a chain can go on from. */
function baseOf(e: Entity | null): DimensionDefinition | null {
  const def = e?.type === 'DIMENSION' ? e.def : null
  return def && ['linear', 'aligned', 'angular3'].includes(def.kind) ? def : null
}

export class DimChainTool extends DimTool {
  override readonly withSelected = 'takes'
  readonly name: string
  private readonly mode: 'continue' | 'baseline'
  /** What this run goes on from. */
  private start: number | null = null
  /** The dimensions of this run, the newest last: an undo makes the one before it the base again. */
  private chain: number[] = []

  constructor(host: AppHost, mode: 'continue' | 'baseline') {
    super(host)
    this.mode = mode
    this.name = `DIM${mode.toUpperCase()}`
  }

  override activate(): void {
    this.chain = []
    super.activate()
  }

  /** Goes on from the dimension that is selected, else from the last one. */
  protected startOver(): void {
    const [selected, ...others] = this.vp.selectedEntities()
    const isChosen = !!selected && !others.length && !!baseOf(selected)
    this.start = isChosen ? selected.id : this.vars.lastId
    // The next run goes on from the end of this one.
    this.vp.setSelection([])
  }

  protected override get former(): DimensionEntity | null {
    const { chain, start, vp } = this
    const last = chain.findLast((id) => getEntity(vp.doc, id)) ?? start
    const entity = last === null ? null : getEntity(vp.doc, last)
    return entity?.type === 'DIMENSION' ? entity : null
  }

  private get base(): DimensionDefinition | null {
    return baseOf(this.former)
  }

  protected get question(): string {
    if (this.base) return 'second extension line origin (Enter = done)'
    return this.mode === 'continue' ? 'select continued dimension' : 'select base dimension'
  }

  override get placesByOneClick(): boolean {
    return this.base !== null
  }

  protected take(p: Point, raw: Point): void {
    if (this.base) {
      const def = this.next(p)
      if (def) this.chain.push(this.place(def).id)
      return
    }
    const entity = this.vp.pick(raw, TO_READ)
    if (entity && baseOf(entity)) {
      this.start = entity.id
      this.picked = [entity]
    } else this.h.toast('Select a linear, aligned or angular dimension.')
  }

  private next(p: Point): DimensionDefinition | null {
    const { base } = this
    if (!base) return null
    return this.mode === 'continue'
      ? continueDimension(base, p)
      : baselineDimension(base, p, this.style)
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter') return super.key(ev)
    this.cancel()
    return true
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    this.drawDef(ctx, this.next(cursor))
  }
}
