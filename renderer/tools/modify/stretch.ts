/** STRETCH: moves what a crossing window holds, and of the objects that reach out of it the part inside. */
import { dimRegenNotes } from '../../../src/core/dimension/picture.ts'
import type { EditSet } from '../../../src/core/edit/editCommands.ts'
import {
  leftBehind,
  type StretchWindow,
  stretcher,
  withMeasures,
} from '../../../src/core/edit/engines/stretch.ts'
import type { Entity, Point } from '../../../src/core/model/types.ts'
import { TO_READ, type ToolEvent } from '../../viewport/types.ts'
import { stillThere } from '../modifyTool.ts'
import { previewStroke, Tool, type ToolKey } from '../tool.ts'
import { applyOrRefuse, drawSet, PREVIEW_ENTITIES, quiet } from './kit.ts'

/** The objects of a state of the drawing, ready to be moved by any displacement. */
interface Held {
  step: number
  count: number
  by: ReturnType<typeof stretcher>
}

export class StretchTool extends Tool {
  /** Of a window given by two clicks. */
  private corner: Point | null = null
  private dragStart: Point | null = null
  private caught: { ids: number[]; locked: number[]; window: StretchWindow } | null = null
  private base: Point | null = null
  private known: Held | null = null

  override get prompt(): string {
    if (this.held) return `STRETCH  ${this.base ? 'second point (or @dx,dy)' : 'base point'}`
    return this.corner
      ? 'STRETCH  other corner of the crossing window'
      : 'STRETCH  select objects to stretch by crossing window (drag, or click two corners)'
  }

  override activate(): void {
    super.activate()
    this.startOver()
  }

  private startOver(): void {
    this.corner = null
    this.dragStart = null
    this.caught = null
    this.base = null
    this.known = null
    this.vp.lastPoint = null
    this.vp.rubber = null
    this.unmark()
  }

  /** Found once for all frames; null before there is a window, and when an undo has taken all its objects away. */
  private get held(): Held | null {
    const { caught, vp } = this
    if (!caught) return null
    const step = this.h.session.topStep
    if (this.known?.step !== step) {
      const entities = stillThere(vp, caught.ids)
      const by = stretcher(entities, caught.window, vp.doc)
      this.known = { step, count: entities.length, by }
    }
    return this.known.count ? this.known : null
  }

  override down(_p: Point, ev: ToolEvent): void {
    this.dragStart = this.held ? null : ev.raw
  }

  override move(_p: Point, ev: ToolEvent): void {
    if (!this.dragStart || !ev.dragging) return
    this.vp.rubber = { a: this.dragStart, b: ev.raw, crossing: true }
  }

  override up(p: Point, ev: ToolEvent): void {
    const { dragStart } = this
    this.dragStart = null
    this.vp.rubber = null
    if (!ev.dragged) super.up(p, ev)
    else if (dragStart) this.catch(dragStart, ev.raw)
  }

  override click(p: Point, ev?: ToolEvent): void {
    const { held, base } = this
    const raw = ev?.raw ?? p
    if (held && base) this.stretch(held, p.x - base.x, p.y - base.y)
    else if (held) {
      this.base = p
      this.vp.lastPoint = p
    } else if (this.corner) this.catch(this.corner, raw)
    else this.corner = raw
  }

  override takeBack(): Point | null {
    const { base, corner } = this
    if (base) this.base = null
    else this.corner = null
    this.vp.lastPoint = null
    return base ?? corner
  }

  private catch(a: Point, b: Point): void {
    const { vp } = this
    const ids: number[] = []
    const locked: number[] = []
    const seen = vp.seenWindow(a, b)
    const found = new Set(vp.box(a, b, true, TO_READ))
    for (const entity of seen ? withMeasures(vp.doc.entities, seen, found) : []) {
      if (!vp.sees(entity)) continue
      const among = vp.isSelectable(entity) ? ids : locked
      among.push(entity.id)
    }
    this.startOver()
    if (!ids.length) {
      this.h.toast(
        locked.length
          ? 'All that crosses that window is on locked layers.'
          : 'No objects cross that window.',
      )
      return
    }
    this.caught = { ids, locked, window: vp.window(a, b) }
    this.markAll(ids)
  }

  private stretch({ by }: Held, dx: number, dy: number): void {
    const entities = stillThere(this.vp, this.caught?.ids ?? [])
    const heldBack = this.heldBack(dx, dy)
    const set = applyOrRefuse(this.h, 'Stretch', () => by(dx, dy))
    if (set) this.tellLosses(entities, set, heldBack)
    this.cancel()
  }

  /** How many objects would have changed, too, were their layers not locked: dimensions then keep their old number. */
  private heldBack(dx: number, dy: number): number {
    const { caught, vp } = this
    if (!caught?.locked.length) return 0
    const locked = stillThere(vp, caught.locked)
    const set = quiet(() => stretcher(locked, caught.window, vp.doc)(dx, dy))
    return set?.change.length ?? 0
  }

  /** What stayed as it was, and dimensions that look another way for being built here. */
  private tellLosses(entities: readonly Entity[], set: EditSet, heldBack: number): void {
    const counts = new Map<string, number>()
    for (const { type } of leftBehind(entities, set)) counts.set(type, (counts.get(type) ?? 0) + 1)
    const list = Array.from(counts, ([type, count]) => `${count} ${type}`).join(', ')
    const reshaped = new Set(set.change.filter((e) => e.type === 'DIMENSION').map(({ id }) => id))
    const notes = dimRegenNotes(
      this.vp.doc,
      entities.filter(({ id }) => reshaped.has(id)),
    )
    if (list) {
      notes.unshift(`Not stretched: ${list}. These only move when they lie wholly in the window.`)
    }
    if (heldBack) notes.unshift(`${heldBack} object(s) on locked layers stayed as they were.`)
    if (notes.length) this.h.toast(notes.join(' '), 6000)
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Enter' && key !== 'Escape') return false
    // Enter ends the choosing of objects in other commands: here, the window did.
    if (key === 'Enter' && this.held && !this.base) return true
    if (key === 'Escape' && (this.held || this.corner)) this.startOver()
    else this.cancel()
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { held, base, corner, vp } = this
    const { cursor } = vp
    if (held && base) {
      drawSet(
        vp,
        ctx,
        quiet(() => held.by(cursor.x - base.x, cursor.y - base.y, PREVIEW_ENTITIES)),
      )
      // Also where the stretch is refused and nothing was painted before.
      previewStroke(ctx, vp)
      ctx.setLineDash([])
      this.line(ctx, base, cursor)
    } else if (!held && corner) {
      const from = vp.toScreen(corner)
      const to = vp.toScreen(cursor)
      previewStroke(ctx, vp)
      ctx.setLineDash([6, 4])
      ctx.strokeRect(from.x, from.y, to.x - from.x, to.y - from.y)
    }
  }
}
