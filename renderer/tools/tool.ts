/**
 * The base of every interactive command. The viewport feeds the active tool with points, the app with
 * keys and typed text. A tool lives as long as the window and is used again and again: what belongs to
 * one run is set up in `activate`.
 */
import { addEntities } from '../../src/core/edit/editCommands.ts'
import { reasonInWords } from '../../src/core/edit/refusals.ts'
import type { EditOutcome } from '../../src/core/edit/transformCommands.ts'
import { boxesTouch } from '../../src/core/geometry/boxes.ts'
import { tessellate } from '../../src/core/geometry/tessellate.ts'
import { vpFrozen } from '../../src/core/layouts/frozenLayers.ts'
import type { HeadOptions } from '../../src/core/model/entities.ts'
import type { Box, DisplayView, Entity, Point } from '../../src/core/model/types.ts'
import type { AppHost } from '../app/host.ts'
import type { ToolEvent } from '../viewport/types.ts'
import type { Viewport } from '../viewport/viewport.ts'

/** A key for a tool: "Escape", "Enter" or " ". */
export interface ToolKey {
  key: string
}

/** What to say while the current layer is frozen in the window that is worked in. */
export const frozenHere = (layer: string): string =>
  `The current layer ${layer} is frozen in this viewport; new objects on it won't show here.`

/**
 * What a command does with the objects that are selected when it begins: it takes them for its own, or leaves them
 * alone, as it only looks or sets something. All others drop them: nothing stays selected where something is drawn.
 */
export type WithSelected = 'takes' | 'leaves' | 'drops'

/** After adding to the current layer: the user may look for what can't be seen. Blocks that were `placed` have others. */
export function addedToLayer(host: AppHost, placed: readonly Entity[] = []): void {
  const { vp, state, fileDoc } = host
  const { layer } = state
  const { frozen, visible } = fileDoc.layers.get(layer) ?? { visible: true }
  const window = vp.mspace?.sheetWindow
  if (frozen || !visible) {
    const why = frozen ? 'frozen' : 'off'
    host.toast(`The current layer ${layer} is ${why}; new objects on it won't show.`)
  } else if (window && vpFrozen(window, layer)) host.toast(frozenHere(layer))
  else if (placed.length && !placed.some((entity) => vp.sees(entity))) {
    host.toast("What was placed won't show: all of it is on hidden layers.")
  } else if (vp.mspace && isNewestBeside(vp, vp.mspace.frame)) {
    host.toast(
      "This lies in the model, beside the window, and won't show here. To draw on the sheet, undo, and type PSPACE first.",
    )
  }
}

/** Whoever forgot to leave the window means the sheet. */
function isNewestBeside({ doc, index }: Viewport, frame: Box): boolean {
  const newest = doc.entities.at(-1)
  const box = newest ? index.bboxOf(newest) : null
  return box !== null && !boxesTouch(box, frame)
}

export class Tool {
  readonly h: AppHost
  readonly vp: Viewport
  /** Goes on from what a dialog was told, which is lost when something else comes between. */
  readonly followsDialog: boolean = false
  readonly withSelected: WithSelected = 'drops'
  /** While objects are selected only to show what the command is about: the step that undo would have taken back before. */
  markedAt: number | null = null
  /** The lines of such an object where it can't be selected. */
  private marked: Point[][] = []

  constructor(host: AppHost) {
    this.h = host
    this.vp = host.vp
  }

  /** What the command line shows while the tool is active. */
  get prompt(): string {
    return ''
  }

  /** The tool asks for a point: grid snap applies, tracking points may be acquired. */
  get tracks(): boolean {
    return true
  }

  /** The next point counts where it is clicked: ortho and polar would flatten a rectangle into a line. */
  get ignoresOrtho(): boolean {
    return false
  }

  /** Where an outline being drawn began: the drawing doesn't hold it yet, but the next point may close it there. */
  get closingPoint(): Point | null {
    return null
  }

  /** One click places an object: the second of a double click would put another on the same spot. */
  get placesByOneClick(): boolean {
    return false
  }

  /** The tool waits for objects, which only the pointer can choose: a typed point means nothing to it. */
  get choosesObjects(): boolean {
    return false
  }

  activate(): void {
    this.vp.preview = (ctx, view) => {
      if (this.marked.length) previewStroke(ctx, this.vp)
      for (const points of this.marked) this.poly(ctx, points)
      this.draw?.(ctx, view)
    }
  }

  deactivate(): void {
    this.vp.preview = null
    this.vp.rubber = null
    this.vp.lastPoint = null
    if (this.markedAt !== null) this.unmark()
  }

  /** Shows which object the command is about. Panels change what is selected, so what is locked isn't. */
  protected mark(entity: Entity): void {
    this.markAll([entity.id])
    this.marked = this.vp.selection.has(entity.id) ? [] : previewOutline(this.vp, entity)
  }

  protected markAll(ids: readonly number[]): void {
    this.markedAt = this.h.session.topStep
    this.vp.selectWithinReach(ids)
  }

  protected unmark(): void {
    this.markedAt = null
    this.marked = []
    this.vp.setSelection([])
  }

  /** Leaves the command. */
  cancel(): void {
    this.h.setTool('select')
  }

  /** The left button went down; `p` is the snapped point, `ev.raw` the pointer itself. */
  down?(p: Point, ev: ToolEvent): void
  move?(p: Point, ev: ToolEvent): void

  up(p: Point, ev: ToolEvent): void {
    if (ev.dragged || (ev.isSecond && this.placesByOneClick)) return
    this.vp.givenPoint = p
    this.click(p, ev)
  }

  /** The button's release will never come: whatever `down` began is to be undone. */
  letGo?(): void

  /** A point was chosen; one typed on the command line comes without an event. */
  click(_p: Point, _ev?: ToolEvent): void {}

  rightClick(_p: Point, _ev: ToolEvent): void {
    this.key({ key: 'Enter' })
  }

  /** A typed line; true when the tool took it. */
  text?(typed: string): boolean

  /**
   * Takes back the last point given for what isn't in the drawing yet, and answers it, or how to give again what
   * isn't a point; null when there is none. Undo asks for this first: it would take away what was drawn before.
   */
  takeBack?(): Point | (() => void) | null

  /** Goes back from a question about the chosen objects to choosing them; they stay selected. False where it can't. */
  chooseAgain?(): boolean

  /** True when the tool took the key. */
  key(ev: ToolKey): boolean {
    if (ev.key !== 'Escape') return false
    this.cancel()
    return true
  }

  /** Paints the preview, in pixels of the canvas. */
  draw?(ctx: CanvasRenderingContext2D, view: DisplayView): void

  /** Adds one new entity to what is shown, as one undo step. */
  protected add<E extends Entity>(entity: E): E {
    addEntities(this.h.session, [entity])
    this.added()
    return entity
  }

  protected added(placed?: readonly Entity[]): void {
    addedToLayer(this.h, placed)
  }

  /** The current properties for new objects. */
  protected props(): HeadOptions {
    return this.h.newProps()
  }

  /** Tells which objects an edit could not process, and what looks another way now. */
  protected report({ failed, notes = [] }: EditOutcome, verb: string): void {
    const told = [...notes]
    if (failed.length) {
      const reasons = [...new Set(failed.map(reasonInWords))].join(', ')
      const refused = `${verb}: ${failed.length} object(s) could not be processed (${reasons})`
      told.unshift(notes.length ? `${refused}.` : refused)
    }
    if (told.length) this.h.toast(told.join(' '))
  }

  protected line(ctx: CanvasRenderingContext2D, a: Point, b: Point): void {
    this.poly(ctx, [a, b])
  }

  protected poly(ctx: CanvasRenderingContext2D, points: readonly Point[], closed = false): void {
    strokePoints(ctx, this.vp, points, closed)
  }

  /** Strokes the outline of an entity that need not be in the drawing. */
  protected outline(ctx: CanvasRenderingContext2D, entity: Entity): void {
    for (const points of previewOutline(this.vp, entity)) this.poly(ctx, points)
  }

  /** A label beside the cursor. */
  protected dyn(ctx: CanvasRenderingContext2D, text: string, p: Point): void {
    const at = this.vp.toScreen(p)
    ctx.fillStyle = this.vp.inkColor
    ctx.font = '12px "Segoe UI", sans-serif'
    // The name of a snap comes first.
    ctx.fillText(text, at.x + 14, at.y + (this.vp.snapMarker ? 40 : 18))
  }
}

/** Takes back the last of the points given, for `takeBack`; the next one counts from the one before it. */
export function takeLastPoint(vp: Viewport, points: Point[]): Point | null {
  const taken = points.pop()
  if (!taken) return null
  vp.lastPoint = points.at(-1) ?? null
  return taken
}

/** For when something else ends a command: points given by hand don't vanish without a word. */
export function tellDropped(h: AppHost, command: string, { length }: readonly Point[]): void {
  if (length > 1) h.toast(`${command} was not finished: its ${length} points are dropped.`)
}

/** Its clicks pick objects or a part of the view: "@" still counts from the point given before. */
export class PickTool extends Tool {
  private given: Point | null = null

  override activate(): void {
    super.activate()
    this.given = this.vp.givenPoint
  }

  override deactivate(): void {
    super.deactivate()
    this.vp.givenPoint = this.given
  }
}

/** The dashes in which previews are drawn. */
export function previewStroke(ctx: CanvasRenderingContext2D, vp: Viewport): void {
  ctx.strokeStyle = vp.inkColor
  ctx.setLineDash([4, 3])
  ctx.lineWidth = 1
}

/** The rectangle on the screen from a corner to the cursor. */
export function previewWindow(ctx: CanvasRenderingContext2D, vp: Viewport, corner: Point): void {
  const from = vp.toScreen(corner)
  const to = vp.toScreen(vp.cursor)
  previewStroke(ctx, vp)
  ctx.strokeRect(from.x, from.y, to.x - from.x, to.y - from.y)
}

/** An outline as previews show it, its curves smooth to half a pixel. */
export function previewOutline(vp: Viewport, entity: Entity): Point[][] {
  return tessellate(entity, vp.doc, 0.5 / vp.view.zoom)
}

/** Strokes a line through world points in the context's current style. */
export function strokePoints(
  ctx: CanvasRenderingContext2D,
  vp: Viewport,
  points: readonly Point[],
  closed = false,
): void {
  if (points.length < 2) return
  ctx.beginPath()
  tracePoints(ctx, vp, points)
  if (closed) ctx.closePath()
  ctx.stroke()
}

/** Adds a line through world points to the context's path. */
export function tracePoints(
  ctx: CanvasRenderingContext2D,
  vp: Viewport,
  points: readonly Point[],
): void {
  for (const [position, point] of points.entries()) {
    const at = vp.toScreen(point)
    if (position) ctx.lineTo(at.x, at.y)
    else ctx.moveTo(at.x, at.y)
  }
}
