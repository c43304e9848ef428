import type { Point } from '../../src/core/model/types.ts'
import type { ToolEvent } from '../viewport/types.ts'
import type { Viewport } from '../viewport/viewport.ts'

/** Adds what is clicked, or lies in a dragged box, to the selection, for commands that only look at it. */
export class Gatherer {
  private readonly vp: Viewport
  private start: Point | null = null

  constructor(vp: Viewport) {
    this.vp = vp
  }

  /** Forgets a press that another command began. */
  reset(): void {
    this.start = null
  }

  down(ev: ToolEvent): void {
    this.start = ev.raw
  }

  up(ev: ToolEvent): void {
    const { start, vp } = this
    this.start = null
    if (!start) return
    const picked = ev.dragged ? null : vp.pick(ev.raw)
    const found = ev.dragged
      ? vp.box(start, ev.raw, vp.crossingDrag(start, ev.raw))
      : picked
        ? [picked.id]
        : []
    if (found.length) vp.setSelection([...vp.selection, ...found])
  }
}
