/** Choosing objects by click and window, and the base of the commands that act on chosen objects. */
import { type TransformedAhead, transformedAhead } from '../../src/core/edit/transformCommands.ts'
import { withClipPartners } from '../../src/core/layouts/viewports.ts'
import { inDrawOrder } from '../../src/core/model/entityPlaces.ts'
import type { Steps } from '../../src/core/model/steps.ts'
import type { Entity, Matrix, Point } from '../../src/core/model/types.ts'
import type { PickOptions } from '../../src/core/pick/pick.ts'
import { LONG } from '../../src/core/scene/rebuilding.ts'
import { entitiesLeft } from '../../src/core/scene/scene.ts'
import type { AppHost } from '../app/host.ts'
import { toast } from '../dialogs/kit.ts'
import { addedTo } from '../viewport/staysSelected.ts'
import { TO_READ, type ToolEvent } from '../viewport/types.ts'
import type { Viewport } from '../viewport/viewport.ts'
import { piecesOf } from './ghost.ts'
import { Tool, type ToolKey } from './tool.ts'

/** So many points of a polyline take as long to change as a line. */
const POINTS_PER_LINE = 3

/** Who chooses something for a command would wonder why it takes nothing. */
const LOCKED = 'What is there lies on a locked layer.'

/** The ids of what a click means, or a box dragged from `start`. */
export function idsAt(
  vp: Viewport,
  start: Point,
  { raw, dragged }: ToolEvent,
  options: PickOptions,
): number[] {
  if (dragged) return vp.box(start, raw, vp.crossingDrag(start, raw), options)
  const picked = vp.pick(raw, { ...options, byPattern: true })
  return picked ? [picked.id] : []
}

/** Picks and window-selects for the tool that forwards its pointer events. */
export class Selector {
  readonly vp: Viewport
  /** A click on nothing clears the selection: only in the idle Select tool. */
  readonly clearOnEmpty: boolean
  private readonly picking: PickOptions
  start: Point | null = null

  constructor(vp: Viewport, clearOnEmpty = false, picking: PickOptions = {}) {
    this.vp = vp
    this.clearOnEmpty = clearOnEmpty
    this.picking = picking
  }

  down(_p: Point, ev: ToolEvent): void {
    this.start = ev.raw
  }

  move(_p: Point, ev: ToolEvent): void {
    if (!this.start || !ev.dragging) return
    const crossing = this.vp.crossingDrag(this.start, ev.raw)
    this.vp.rubber = { a: this.start, b: ev.raw, crossing }
  }

  /** Forgets a window that isn't finished. */
  drop(): void {
    this.start = null
    this.vp.rubber = null
  }

  /** False when no press began here. */
  up(_p: Point, ev: ToolEvent): boolean {
    const { start, vp } = this
    this.drop()
    if (!start) return false
    let found = idsAt(vp, start, ev, this.picking)
    // A window may have chosen more than lines.
    if (ev.shiftKey && !found.some((id) => vp.selection.has(id))) found = idsAt(vp, start, ev, {})
    if (!found.length) {
      if (!this.clearOnEmpty) this.tellLocked(start, ev)
      else if (!ev.dragged && !ev.shiftKey) vp.setSelection([])
      return true
    }
    const chosen = vp.layout ? withClipPartners(vp.doc.entities, found) : found
    const selection = new Set(ev.shiftKey ? vp.selection : addedTo(vp))
    for (const id of chosen) {
      if (ev.shiftKey) selection.delete(id)
      else selection.add(id)
    }
    vp.setSelection(selection)
    return true
  }

  private tellLocked(start: Point, ev: ToolEvent): void {
    if (!ev.shiftKey && idsAt(this.vp, start, ev, { ...this.picking, ...TO_READ }).length) {
      toast(LOCKED)
    }
  }
}

/** The line that a command is to change. */
export function pickToChange(vp: Viewport, p: Point): Entity | null {
  const entity = vp.pickLine(p)
  if (!entity && vp.pickLine(p, TO_READ)) toast(LOCKED)
  return entity
}

/** For commands that need lines. */
export function lineSelector(vp: Viewport): Selector {
  return new Selector(vp, false, { onlyByLines: true })
}

/** The entities of these ids that an undo has left in the drawing shown, in the order of the ids. */
export function stillThere(vp: Viewport, ids: readonly number[]): Entity[] {
  return entitiesLeft(vp.entities, ids)
}

/**
 * A command on chosen objects. It starts at once on an existing selection; otherwise it first lets the
 * user choose ("select") and then runs ("go").
 */
export abstract class ModifyTool extends Tool {
  override readonly withSelected = 'takes'
  readonly sel = new Selector(this.vp)
  /** The objects the command acts on, in the order they were chosen. */
  ids: number[] = []
  private isGoing = false
  /** The command's name, in upper case. */
  abstract readonly name: string

  constructor(host: AppHost) {
    super(host)
    this.vp.on('change', ({ structure }) => {
      if (structure && this.vp.tool === this) this.dropWithdrawn()
    })
  }

  /** What is on a layer that is hidden or locked by now would be changed unseen. */
  private dropWithdrawn(): void {
    const withdrawn = this.chosen().filter((entity) => !this.vp.isSelectable(entity))
    if (!withdrawn.length) return
    const lost = new Set(withdrawn.map(({ id }) => id))
    this.ids = this.ids.filter((id) => !lost.has(id))
    this.h.refreshPrompt()
  }

  /** The objects are known. May finish the command at once with `done`. */
  protected abstract begin(): void
  /** Clears what the running command holds; with it, Escape goes back to choosing objects, as undo always does. */
  protected reset?(): void

  /** An undo or a layer that takes all the chosen objects away leads back to choosing. */
  protected get phase(): 'select' | 'go' {
    return this.isGoing && this.isAnyLeft() ? 'go' : 'select'
  }

  /** Asked in every frame: one that stands where it stood is enough to know. */
  private isAnyLeft(): boolean {
    const { finder, doc } = this.vp.entities
    return this.ids.some((id) => finder.at(doc.entities, id)) || this.chosen().length > 0
  }

  /** Those of the chosen objects that are still in the drawing, in the order they were chosen. */
  protected chosen(): Entity[] {
    return stillThere(this.vp, this.ids)
  }

  /** The same as they cover each other, for whoever makes others of them that have to do so, too. */
  protected chosenInDrawOrder(): Entity[] {
    const ids = this.chosen().map(({ id }) => id)
    return stillThere(this.vp, inDrawOrder(this.vp.doc.entities, ids))
  }

  protected get selPrompt(): string {
    return `${this.name}  select objects (${this.vp.selection.size} selected, Enter = done)`
  }

  override get choosesObjects(): boolean {
    return this.phase === 'select'
  }

  override activate(): void {
    super.activate()
    this.ids = [...this.vp.selection]
    this.isGoing = this.ids.length > 0
    if (this.isGoing) this.begin()
  }

  override down(p: Point, ev: ToolEvent): void {
    if (this.phase === 'select') this.sel.down(p, ev)
  }

  override move(p: Point, ev: ToolEvent): void {
    if (this.phase === 'select') this.sel.move(p, ev)
  }

  override up(p: Point, ev: ToolEvent): void {
    if (this.phase === 'select') this.sel.up(p, ev)
    else super.up(p, ev)
  }

  override key(ev: ToolKey): boolean {
    if (ev.key === 'Escape') {
      if (this.reset && this.chooseAgain()) this.vp.setSelection([])
      else this.cancel()
      return true
    }
    if (ev.key !== 'Enter' || this.phase !== 'select') return false
    this.finishSelect()
    return true
  }

  override chooseAgain(): boolean {
    if (this.phase !== 'go') return false
    this.reset?.()
    this.isGoing = false
    return true
  }

  override rightClick(_p: Point, _ev: ToolEvent): void {
    this.key({ key: 'Enter' })
  }

  protected finishSelect(): void {
    this.ids = [...this.vp.selection]
    if (!this.ids.length) {
      this.cancel()
      return
    }
    this.isGoing = true
    this.begin()
    this.h.refreshPrompt()
  }

  /** Has `edit` transform the chosen objects: see `whenReady`. */
  protected transform(m: Matrix, edit: (ready?: TransformedAhead) => void): void {
    const { doc } = this.h
    const isLong = this.ids.length > LONG
    const lines = isLong ? 0 : this.chosen().reduce((sum, e) => sum + this.linesIn(e), 0)
    this.whenReady(() => transformedAhead(doc, new Set(this.ids), m), edit, lines)
  }

  /** As how many lines an object counts for the work it makes; a block is only placed anew. */
  private linesIn(e: Entity): number {
    return e.type === 'INSERT' ? 1 : 1 + piecesOf(this.vp, e) / POINTS_PER_LINE
  }

  /**
   * Has `edit` change the chosen objects: at once, or, when they are very many or as much work as so many
   * (`count`), as soon as what becomes of them is worked out.
   */
  protected whenReady<Ahead>(
    ahead: () => Steps<Ahead>,
    edit: (ready?: Ahead) => void,
    count = 0,
  ): void {
    const { h, ids, name } = this
    if (Math.max(ids.length, count) <= LONG) edit()
    else h.longEdits.run(name, ahead, edit, () => this.cancel())
  }

  /** The command has done its work. */
  protected done(): void {
    this.vp.lastPoint = null
    this.reset?.()
    // Whoever asks what it is about doesn't look for very many objects that are gone.
    this.ids = []
    this.vp.setSelection([])
    this.h.setTool('select')
  }
}
