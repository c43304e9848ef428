/** DRAWORDER, TEXTTOFRONT and HATCHTOBACK: what is drawn over what. */
import {
  type DrawOrderMode,
  drawOrder,
  hatchToBack,
  textToFront,
} from '../../../src/core/edit/drawOrder.ts'
import type { Session } from '../../../src/core/model/session.ts'
import type { Point } from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import type { ToolEvent } from '../../viewport/types.ts'
import { ModifyTool } from '../modifyTool.ts'
import { Tool, type ToolKey } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'

const OPTIONS: ReadonlyMap<string, DrawOrderMode> = new Map([
  ['a', 'above'],
  ['above', 'above'],
  ['u', 'under'],
  ['under', 'under'],
  ['f', 'front'],
  ['front', 'front'],
  ['b', 'back'],
  ['back', 'back'],
])

class DrawOrderTool extends ModifyTool {
  readonly name = 'DRAWORDER'
  /** Chosen when objects to go by are being selected. */
  private mode: DrawOrderMode | null = null

  override get prompt(): string {
    if (this.phase === 'select') return this.selPrompt
    return this.mode
      ? `DRAWORDER  select reference objects (${this.vp.selection.size} selected, Enter = done)`
      : 'DRAWORDER  Enter object ordering option [Above objects/Under objects/Front/Back] <Back>'
  }

  protected begin(): void {
    this.mode = null
  }

  protected override reset(): void {
    this.mode = null
  }

  private get asksReferences(): boolean {
    return this.mode !== null && this.phase === 'go'
  }

  override get choosesObjects(): boolean {
    return this.asksReferences || super.choosesObjects
  }

  override down(p: Point, ev: ToolEvent): void {
    if (this.asksReferences) this.sel.down(p, ev)
    else super.down(p, ev)
  }

  override move(p: Point, ev: ToolEvent): void {
    if (this.asksReferences) this.sel.move(p, ev)
    else super.move(p, ev)
  }

  override up(p: Point, ev: ToolEvent): void {
    if (this.asksReferences) this.sel.up(p, ev)
    else super.up(p, ev)
  }

  override text(typed: string): boolean {
    if (this.phase === 'select' || this.mode) return false
    const mode = OPTIONS.get(typed.trim().toLowerCase())
    if (!mode) return false
    if (mode === 'front' || mode === 'back') this.order(mode)
    else {
      this.vp.setSelection([])
      this.mode = mode
    }
    return true
  }

  override key(ev: ToolKey): boolean {
    if (this.phase === 'select') return super.key(ev)
    if (ev.key === 'Enter') this.order(this.mode ?? 'back')
    else if (ev.key === 'Escape' && this.mode) this.done()
    else return super.key(ev)
    return true
  }

  private order(mode: DrawOrderMode): void {
    const ids = this.chosen().map(({ id }) => id)
    const moved = drawOrder(this.h.session, ids, mode, this.mode ? this.vp.selection : [])
    this.h.toast(moved ? `Draw order: ${moved} object(s) moved` : 'Draw order unchanged')
    this.done()
  }
}

/** Acts as soon as it is started, and is over. */
class OnceTool extends Tool {
  override readonly withSelected = 'leaves'
  private readonly name: string
  private readonly act: (session: Session) => string | null

  /** `act` answers what it has done, or null when there was nothing to do. */
  constructor(host: AppHost, name: string, act: (session: Session) => string | null) {
    super(host)
    this.name = name
    this.act = act
  }

  override get prompt(): string {
    return this.name
  }

  override activate(): void {
    super.activate()
    this.h.toast(`${this.name}: ${this.act(this.h.session) ?? 'nothing to move'}`)
    this.cancel()
  }
}

const told = (moved: number, what: string) => (moved ? `${moved} object(s) ${what}` : null)

export const drawOrderTools = {
  create: (host) => ({
    draworder: new DrawOrderTool(host),
    texttofront: new OnceTool(host, 'TEXTTOFRONT', (s) => told(textToFront(s), 'brought to front')),
    hatchtoback: new OnceTool(host, 'HATCHTOBACK', (s) => told(hatchToBack(s), 'sent to back')),
  }),
  names: { draworder: ['dr'], texttofront: [], hatchtoback: [] },
} satisfies ToolFamily
