/**
 * What undo takes back of a command under way, before it turns to the drawing: the last point, or the last choice of
 * objects. Redo gives that to the command again, as long as nothing else happened to it. What was undone of the
 * drawing meanwhile comes back in its turn.
 */
import type { AppHost } from './host.ts'

interface Taken {
  giveAgain(): void
  undone: number
}

export class TakenBack {
  private readonly app: AppHost
  /** Of the command under way. */
  run = newRun()
  private selected: ReadonlySet<number>
  /** How undo or redo left the tool. */
  private left: unknown[] = []

  constructor(app: AppHost) {
    this.app = app
    this.selected = app.vp.selection
    app.vp.on('selection', () => this.followSelection())
  }

  private followSelection(): void {
    const { tool, vp, session } = this.app
    const { selected, run } = this
    // An edit has taken some of it away. Asking the command about very many objects would hold the window.
    if (selected === vp.selection) return
    this.selected = vp.selection
    const isChoosing = tool?.choosesObjects === true
    if (!(isChoosing || run.choices.length) || isSameSet(selected, vp.selection)) return
    if (isChoosing) run.choices.push({ selected, chosenAt: run.chosenAt })
    else run.choices = []
    // Where Escape has led back to choosing, undo first means what the command has done.
    if (vp.selection.size) run.chosenAt = session.topStep
  }

  /** Whether the command under way was given objects, or has done something: it wasn't begun by mistake. */
  get isMeant(): boolean {
    const { choices, chosenAt } = this.run
    return choices.length > 0 || this.app.session.topStep > chosenAt
  }

  /** False when the drawing is to be undone instead. */
  take(): boolean {
    this.forgetOld()
    const { tool, toolId, session } = this.app
    const taken = tool?.takeBack?.()
    if (typeof taken === 'function') this.taken(taken)
    else if (taken) this.taken(() => tool?.click?.(taken))
    else if (typeof tool?.markedAt === 'number') {
      // What was done with the object comes first.
      if (tool.markedAt !== session.topStep) return false
      this.app.setTool(toolId as string)
    } else if (session.topStep > this.run.chosenAt) {
      // What the command or a panel did since the last choice comes first, too.
      return false
    } else if (tool?.choosesObjects || this.choosesAgain()) this.takeChoice()
    else return false
    return true
  }

  /** What was selected before the command stays its own. */
  private choosesAgain(): boolean {
    return this.run.choices.length > 0 && this.app.tool?.chooseAgain?.() === true
  }

  private takeChoice(): void {
    const { vp, tool, toast } = this.app
    const { choices } = this.run
    const earlier = choices.slice(0, -1)
    const before = choices.at(-1)
    if (!before) {
      const name = tool?.prompt.split(' ')[0]
      toast(`${name}: no choice is left to undo. To undo changes of the drawing, press Esc first.`)
      return
    }
    const chosen = vp.selection
    vp.selectWithinReach(before.selected)
    this.run.choices = earlier
    this.run.chosenAt = before.chosenAt
    this.taken(() => vp.selectWithinReach(chosen))
  }

  private taken(giveAgain: () => void): void {
    this.run.taken.push({ giveAgain, undone: this.app.session.redoStack.length })
  }

  /** False when the drawing is to be redone instead. */
  giveAgain(): boolean {
    this.forgetOld()
    const { taken } = this.run
    const newest = taken.at(-1)
    if (!newest || this.app.session.redoStack.length > newest.undone) return false
    taken.pop()
    newest.giveAgain()
    return true
  }

  /** To be told after every undo and redo. */
  settle(): void {
    this.left = this.state()
  }

  /** Another command has begun, or the same one anew. */
  forget(): void {
    this.run = newRun(this.app.session.topStep)
  }

  private forgetOld(): void {
    const now = this.state()
    if (now.some((part, i) => part !== this.left[i])) this.run.taken = []
  }

  private state(): unknown[] {
    const { tool, vp } = this.app
    return [tool?.prompt, vp.lastPoint, vp.givenPoint, vp.selection]
  }
}

function newRun(topStep = 0) {
  return {
    taken: [] as Taken[],
    /** How it was before each choice of the objects that the command asks for. */
    choices: [] as { selected: ReadonlySet<number>; chosenAt: number }[],
    /** The undo step on top at the last choice, or when the command began. */
    chosenAt: topStep,
  }
}

function isSameSet(a: ReadonlySet<number>, b: ReadonlySet<number>): boolean {
  return a.size === b.size && [...a].every((id) => b.has(id))
}
