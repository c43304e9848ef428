/**
 * Edits of so many objects that working them out takes a while. That is done in steps, with progress and a way
 * to cancel; nothing in the drawing changes before the whole edit is made in one piece. Whoever leaves or saves
 * the drawing first has the edit finished; what the hand does meanwhile waits (`heldInput.ts`).
 */
import { drain, type Steps } from '../../src/core/model/steps.ts'
import { UnfinishedWork } from '../../src/core/model/unfinishedWork.ts'
import { isToastShown, type ProgressToast, progressToast, toast } from '../dialogs/kit.ts'
import type { Viewport } from '../viewport/viewport.ts'
import type { AppHost } from './host.ts'

interface LongEdit {
  work: Pick<UnfinishedWork<unknown>, 'finish' | 'stop'>
  name: string
  cancelled: () => void
}

export class LongEdits {
  /** Told when one was made, or cancelled. */
  onEnd: ((isMade: boolean) => void) | null = null
  private current: LongEdit | null = null

  private readonly app: Pick<AppHost, 'handOvers' | 'session'>

  constructor(app: LongEdits['app']) {
    this.app = app
    app.handOvers.add(() => this.finish())
    addEventListener('keydown', (event) => this.onKey(event), { capture: true })
  }

  get isRunning(): boolean {
    return this.current !== null
  }

  /** `ahead` works out in steps what `edit` then needs to make the edit. */
  run<Ahead>(
    name: string,
    ahead: () => Steps<Ahead>,
    edit: (ready: Ahead) => void,
    cancelled: () => void,
  ): void {
    this.finish()
    const { session } = this.app
    const { topStep } = session
    const work = new UnfinishedWork(ahead, (ready: Ahead) => {
      this.current = null
      progress.close()
      // Something that the user didn't do may have changed the drawing, such as a reference that arrived.
      edit(session.topStep === topStep ? ready : drain(ahead()))
      this.onEnd?.(true)
    })
    const progress = progressToast(`${name}…`, () => this.cancel())
    this.current = { work, name, cancelled }
    void work
      .run((share) => progress.set(share))
      .catch((error) => {
        if (this.current?.work === work) this.cancel()
        throw error
      })
  }

  finish(): void {
    this.current?.work.finish()
  }

  private cancel(): void {
    const { current } = this
    if (!current) return
    current.work.stop()
    this.current = null
    toast(`${current.name} was cancelled. Nothing has changed.`, 2500)
    current.cancelled()
    this.onEnd?.(false)
  }

  private onKey(event: KeyboardEvent): void {
    if (!this.current || event.key !== 'Escape') return
    event.preventDefault()
    event.stopImmediatePropagation()
    this.cancel()
  }
}

/** What takes no longer needs no progress. */
const UNNOTICED_MS = 300

/** Shows how far the picture of a large change is. What was just said about the change comes first. */
export function showBuilding(vp: Viewport): void {
  let progress: ProgressToast | null = null
  let began: number | null = null
  vp.on('building', (share) => {
    if (share === null) {
      progress?.close()
      progress = null
      began = null
      return
    }
    began ??= performance.now()
    const isLong = performance.now() - began > UNNOTICED_MS
    if (!progress && isLong && !isToastShown()) progress = progressToast('Preparing drawing…')
    progress?.set(share)
  })
}
