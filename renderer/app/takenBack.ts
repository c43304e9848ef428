/**
 * The points that undo took back of what is being drawn: redo gives them to the tool again, as long as nothing
 * else happened to it. What was undone of the drawing meanwhile comes back in its turn.
 */
import type { Point } from '../../src/core/model/types.ts'
import type { AppHost } from './host.ts'

export class TakenBack {
  private readonly app: AppHost
  private taken: { point: Point; undone: number }[] = []
  /** How undo or redo left the tool. */
  private left: unknown[] = []

  constructor(app: AppHost) {
    this.app = app
  }

  /** False when the tool holds no point, and no pick, that it could give back. */
  take(): boolean {
    this.forgetOld()
    const { tool, session } = this.app
    if (tool?.unpick?.()) return true
    const point = tool?.takeBack?.()
    if (point) this.taken.push({ point, undone: session.redoStack.length })
    return Boolean(point)
  }

  /** False when the drawing is to be redone instead. */
  giveAgain(): boolean {
    this.forgetOld()
    const { tool, session } = this.app
    const newest = this.taken.at(-1)
    if (!newest || session.redoStack.length > newest.undone) return false
    this.taken.pop()
    tool?.click?.(newest.point)
    return true
  }

  /** To be told after every undo and redo. */
  settle(): void {
    this.left = this.state()
  }

  /** Another command has begun, or the same one anew. */
  forget(): void {
    this.taken = []
  }

  private forgetOld(): void {
    const now = this.state()
    if (now.some((part, i) => part !== this.left[i])) this.forget()
  }

  private state(): unknown[] {
    const { tool, vp } = this.app
    return [tool?.prompt, vp.lastPoint, vp.givenPoint, vp.selection]
  }
}
