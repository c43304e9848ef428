import type { Point } from '../../src/core/model/types.ts'
import type { ToolEvent } from '../viewport/types.ts'
import type { Viewport } from '../viewport/viewport.ts'

/**
 * Adds what is clicked, or lies in a dragged box, to the selection, for commands that only look at it. What was
 * selected before is selected again at their end.
 */
export class Gatherer {
  private readonly vp: Viewport
  private start: Point | null = null
  private before: ReadonlySet<number> = new Set()

  constructor(vp: Viewport) {
    this.vp = vp
  }

  begin(): void {
    // Another command may have begun a press.
    this.start = null
    this.before = this.vp.selection
  }

  end(): void {
    if (this.vp.selection !== this.before) this.vp.setSelection(this.before)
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
