/**
 * The Select tool, which waits whenever no command runs. It chooses objects and edits them by their
 * grips: a grip that was pressed is hot, and the next point stretches its object or, in the other modes,
 * moves, turns, scales or mirrors all that is selected.
 */
import { around } from '../../src/core/geometry/boxes.ts'
import type { Point } from '../../src/core/model/types.ts'
import {
  GRIP_MODES,
  type GripArgument,
  type GripMode,
  gripMatrix,
  gripModeEdit,
  nextGripMode,
} from '../../src/core/pick/gripCommands.ts'
import { type GripPick, gripAt, visitGrips } from '../../src/core/pick/grips.ts'
import { entityLookup } from '../../src/core/scene/scene.ts'
import type { AppHost } from '../app/host.ts'
import { closePopUp, popMenu } from '../dialogs/kit.ts'
import { num } from '../dialogs/numberField.ts'
import { GRIP_OBJECTS } from '../viewport/overlays.ts'
import type { ToolEvent } from '../viewport/types.ts'
import { ghost } from './ghost.ts'
import { drawStretched, gripEdit, gripsStretch, gripsStretchCopy } from './grips.ts'
import { Selector } from './modifyTool.ts'
import { Tool, type ToolKey } from './tool.ts'
import type { ToolFamily } from './toolFamily.ts'

/** How far from a grip, in pixels, a press still takes it. */
const GRIP_PX = 5

const GRIP_ASK: Record<GripMode, string> = {
  STRETCH: 'specify stretch point',
  MOVE: 'specify move point (or @dx,dy)',
  ROTATE: 'specify rotation angle (click or type degrees)',
  SCALE: 'specify scale factor (click or type)',
  MIRROR: 'specify second point of mirror line',
}

const isSame = (a: GripPick, b: GripPick | null): boolean => a.id === b?.id && a.i === b.i

class SelectTool extends Tool {
  override readonly withSelected = 'leaves'
  readonly sel = new Selector(this.vp, true)
  hot: GripPick | null = null
  /** The press that made the grip hot isn't released yet: it may become a drag. */
  private fresh = false
  private mode: GripMode = 'STRETCH'
  private base: Point = { x: 0, y: 0 }
  private copy = false
  /** The undo step that holds the copies made so far. */
  private step: number | null = null
  /** The next point is the new base point. */
  private pickBase = false
  /** What STRETCH moves. */
  private hots: GripPick[] = []
  /** The grips chosen with Shift. */
  private multi: GripPick[] = []

  constructor(host: AppHost) {
    super(host)
    this.vp.on('change', () => this.dropLostGrips())
    this.vp.on('selection', () => this.dropLostGrips())
  }

  override get prompt(): string {
    const { hot, mode, copy, pickBase, step } = this
    if (!hot) return 'Select objects (picks add, Shift = remove, drag right-to-left = crossing)'
    if (pickBase) return `** ${mode} **  specify base point`
    const more = copy && step !== null ? 'Enter = done' : 'Space/Enter = next mode'
    const title = `** ${mode}${copy ? ' (multiple)' : ''} **`
    return `${title}  ${GRIP_ASK[mode]}  [B = base point, C = copy, ${more}, Esc = exit]`
  }

  override get tracks(): boolean {
    return this.hot !== null
  }

  override deactivate(): void {
    super.deactivate()
    this.sel.drop()
    if (this.hot) closePopUp()
    this.hot = null
    this.setMulti([])
    this.vp.gripHot = null
    this.vp.gripHover = null
  }

  override cancel(): void {
    this.h.pendingEnter = null
    if (this.hot) this.endGrip()
    this.setMulti([])
    this.sel.drop()
    this.vp.setSelection([])
  }

  private gripAt(sx: number, sy: number): GripPick | null {
    const { vp } = this
    if (!vp.selection.size || vp.selection.size > GRIP_OBJECTS) return null
    // On a turned view the square of the screen needs a larger one here.
    const near = around(vp.toWorld(sx, sy), (2 * GRIP_PX) / vp.view.zoom)
    let found: GripPick | null = null
    for (const entity of vp.selectedEntities()) {
      visitGrips(entity, near, (grip, i) => {
        const { x, y } = vp.toScreen(grip)
        if (Math.abs(x - sx) > GRIP_PX || Math.abs(y - sy) > GRIP_PX) return false
        found = { id: entity.id, i, base: { x: grip.x, y: grip.y } }
        return true
      })
      if (found) break
    }
    return found
  }

  private setMulti(picks: GripPick[]): void {
    this.multi = picks
    this.vp.gripHots = picks.length ? picks : null
  }

  override down(p: Point, ev: ToolEvent): void {
    if (this.hot) return
    const grip = this.gripAt(ev.sx, ev.sy)
    if (!grip) {
      this.setMulti([])
      this.sel.down(p, ev)
    } else if (ev.shiftKey) {
      const others = this.multi.filter((pick) => !isSame(pick, grip))
      this.setMulti(others.length < this.multi.length ? others : [...others, grip])
    } else this.heat(grip)
  }

  private heat(grip: GripPick): void {
    this.hot = grip
    this.fresh = true
    this.mode = 'STRETCH'
    this.base = grip.base
    this.copy = false
    this.step = null
    this.pickBase = false
    this.hots = this.multi.some((pick) => isSame(pick, grip)) ? this.multi : [grip]
    this.vp.gripHot = grip
    this.vp.lastPoint = grip.base
    this.h.refreshPrompt()
  }

  override move(p: Point, ev: ToolEvent): void {
    if (this.hot) return
    this.sel.move(p, ev)
    if (!ev.dragging) this.vp.gripHover = this.gripAt(ev.sx, ev.sy)
  }

  override up(p: Point, ev: ToolEvent): void {
    if (!this.hot) {
      this.sel.up(p, ev)
      return
    }
    const isFirstClick = this.fresh && !ev.dragged
    this.fresh = false
    // A double click on a grip opens the object: the hand may have slipped a little, but moves nothing.
    if (!isFirstClick && (ev.dragged || !ev.isSecond)) this.place(p)
  }

  override letGo(): void {
    if (!this.fresh) return
    const { multi } = this
    this.endGrip()
    this.setMulti(multi)
  }

  override click(p: Point): void {
    if (this.hot) {
      this.place(p)
      return
    }
    // Only a redo gives a point here: that of the grip that was let go.
    const at = this.vp.toScreen(p)
    const grip = this.gripAt(at.x, at.y)
    if (grip) this.heat(grip)
    this.fresh = false
  }

  /** Lets go of the grip; the copies made with it are undone first. */
  override takeBack(): Point | null {
    const { hot, step } = this
    if (!hot || step === this.h.session.topStep) return null
    this.endGrip()
    return hot.base
  }

  private place(p: Point): void {
    const { hot, hots, mode } = this
    if (!hot) return
    this.vp.givenPoint = p
    if (this.pickBase) {
      this.base = p
      this.vp.lastPoint = p
      this.pickBase = false
      this.h.refreshPrompt()
      return
    }
    if (mode !== 'STRETCH') {
      this.apply({ p })
      return
    }
    const { session } = this.h
    const d = { x: p.x - hot.base.x, y: p.y - hot.base.y }
    if (this.copy) {
      const step = gripsStretchCopy(session, hots, d, this.step)
      if (step === null) this.h.toast('That grip edit cannot be applied.')
      else this.awaitNextCopy(step)
      return
    }
    this.endGrip()
    // Put back where it was: nothing to undo.
    if (!d.x && !d.y) return
    const isDone =
      hots.length > 1 ? gripsStretch(session, hots, d) : gripEdit(session, hot.id, hot.i, p)
    if (!isDone) this.h.toast('That grip edit cannot be applied.')
  }

  private apply(arg: GripArgument): void {
    const { mode, base, copy, step, vp } = this
    const outcome = gripModeEdit(this.h.session, vp.selection, mode, base, arg, {
      copy,
      join: step,
    })
    if (!outcome) {
      this.h.toast(`${mode}: that point gives no transformation.`)
      return
    }
    this.report(outcome, mode)
    if (copy) this.awaitNextCopy(outcome.step)
    else this.endGrip()
  }

  private awaitNextCopy(step: number | null): void {
    this.step = step
    this.vp.lastPoint = this.base
    this.h.refreshPrompt()
  }

  override text(typed: string): boolean {
    if (!this.hot) return false
    const entry = typed.trim().toLowerCase()
    if (entry === 'c' || entry === 'copy') this.copy = !this.copy
    else if (entry === 'b' || entry === 'base') this.pickBase = true
    else if (entry === 'x' || entry === 'exit') this.endGrip()
    else {
      const takesNumber = !this.pickBase && (this.mode === 'ROTATE' || this.mode === 'SCALE')
      const value = takesNumber ? num(entry) : null
      if (value === null) return false
      this.apply({ value })
    }
    this.h.refreshPrompt()
    return true
  }

  override key({ key }: ToolKey): boolean {
    if (key === 'Escape') {
      if (this.hot) this.endGrip()
      else this.cancel()
      return true
    }
    if (!this.hot || (key !== 'Enter' && key !== ' ')) return false
    if (this.copy && this.step !== null) this.endGrip()
    else this.setMode(nextGripMode(this.mode))
    return true
  }

  private setMode(mode: GripMode): void {
    this.mode = mode
    this.pickBase = false
    this.h.refreshPrompt()
    this.vp.requestRender()
  }

  private endGrip(): void {
    closePopUp()
    this.hot = null
    this.fresh = false
    this.step = null
    this.pickBase = false
    this.vp.gripHot = null
    this.setMulti([])
    this.vp.lastPoint = null
    this.h.refreshPrompt()
    this.vp.requestRender()
  }

  /** An undo or a deletion may take away what is being edited, and a frozen layer hide it. */
  private dropLostGrips(): void {
    if (!this.hot && !this.multi.length) return
    const find = entityLookup(this.vp.entities)
    const isThere = ({ id, i, base }: GripPick): boolean => {
      const entity = this.vp.selection.has(id) ? find(id) : null
      const grip = entity && gripAt(entity, i)
      return grip?.x === base.x && grip.y === base.y
    }
    if (this.hot && !isThere(this.hot)) {
      this.endGrip()
      return
    }
    this.hots = this.hots.filter(isThere)
    if (this.multi.length) this.setMulti(this.multi.filter(isThere))
  }

  override rightClick(_p: Point, ev: ToolEvent): void {
    if (!this.hot) {
      this.offerBlock(ev)
      return
    }
    const capitalised = (mode: string): string => mode[0] + mode.slice(1).toLowerCase()
    const option = (entry: string) => () => {
      this.vp.canvas.focus()
      this.text(entry)
    }
    popMenu(ev, [
      ...GRIP_MODES.map(
        (mode) =>
          [
            capitalised(mode),
            () => {
              this.vp.canvas.focus()
              this.setMode(mode)
            },
          ] as const,
      ),
      ['Base point', option('base')],
      [this.copy ? 'Copy (on)' : 'Copy', option('copy')],
      ['Exit', option('exit')],
    ])
  }

  private offerBlock(ev: ToolEvent): void {
    const { vp, h } = this
    const [insert, ...others] = vp.selectedEntities()
    if (others.length || insert?.type !== 'INSERT') return
    popMenu(ev, [
      ['Edit block', () => h.commands.run('bedit')],
      ['Enter', () => h.submit('')],
    ])
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { hot, hots, mode, base, vp } = this
    if (!hot || this.pickBase) return
    const { cursor } = vp
    if (mode === 'STRETCH') {
      drawStretched(ctx, vp, hots, { x: cursor.x - hot.base.x, y: cursor.y - hot.base.y })
    } else {
      const m = gripMatrix(mode, base, { p: cursor })
      if (m) ghost(vp, vp.selection, m)(ctx)
    }
    ctx.setLineDash([])
    ctx.strokeStyle = vp.inkColor
    ctx.lineWidth = 1
    this.line(ctx, base, cursor)
  }
}

export const selectTools = {
  create: (host) => ({ select: new SelectTool(host) }),
  names: { select: ['s'] },
} satisfies ToolFamily
