import { IDENTITY } from '../../src/core/geometry/matrix.ts'
import type { Entity, Point } from '../../src/core/model/types.ts'
import { TO_READ, type ToolEvent } from '../viewport/types.ts'
import type { Viewport } from '../viewport/viewport.ts'
import { ghost } from './ghost.ts'
import { idsAt, stillThere } from './modifyTool.ts'

/**
 * Gathers what is clicked, or lies in a dragged box, with what is selected, for commands that only look at it.
 * Panels change what is selected, so what is locked is outlined instead. What was selected before is so again at the end.
 */
export class Gatherer {
  private readonly vp: Viewport
  private readonly locked = new Set<number>()
  private start: Point | null = null
  private before: ReadonlySet<number> = new Set()

  constructor(vp: Viewport) {
    this.vp = vp
  }

  begin(): void {
    this.locked.clear()
    // Another command may have begun a press.
    this.start = null
    this.before = this.vp.selection
  }

  end(): void {
    if (this.vp.selection !== this.before) this.vp.setSelection(this.before)
  }

  get entities(): Entity[] {
    return [...this.vp.selectedEntities(), ...stillThere(this.vp, [...this.locked])]
  }

  down(ev: ToolEvent): void {
    this.start = ev.raw
  }

  up(ev: ToolEvent): void {
    const { start, vp, locked } = this
    this.start = null
    if (!start) return
    const found = idsAt(vp, start, ev, TO_READ)
    if (!found.length) return
    vp.selectWithinReach([...vp.selection, ...found])
    for (const id of found) if (!vp.selection.has(id)) locked.add(id)
    vp.requestRender()
  }

  draw(ctx: CanvasRenderingContext2D): void {
    ghost(this.vp, this.locked, IDENTITY)(ctx)
  }
}
