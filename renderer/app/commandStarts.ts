/**
 * Commands that can begin only once something has answered, such as the system's clipboard. What is typed and
 * clicked meanwhile is meant for them and waits (`heldInput.ts`), unless the user gives up or begins something else.
 */
import { type ProgressToast, progressToast, toast } from '../dialogs/kit.ts'

/** Whoever waits longer wants to know what for. */
const UNNOTICED_MS = 1000
/** What hasn't answered by now never will. */
const LONGEST_MS = 30_000

interface Start {
  name: string
  stop(): void
}

export class CommandStarts {
  /** Told when one of them can begin, or when they were given up. */
  onEnd: ((isReady: boolean) => void) | null = null
  private readonly waiting = new Set<Start>()

  constructor() {
    addEventListener('keydown', (event) => this.onKey(event), { capture: true })
  }

  get areWaiting(): boolean {
    return this.waiting.size > 0
  }

  /**
   * Answers what the command `name` begins with, which comes from `source`; null when it was given up, which the
   * user was told.
   */
  async wait<Ready>(name: string, source: string, ready: Promise<Ready>): Promise<Ready | null> {
    let stop = () => {}
    const stopped = new Promise<null>((resolve) => {
      stop = () => resolve(null)
    })
    const start = { name, stop }
    this.waiting.add(start)
    let progress: ProgressToast | null = null
    const timers = [
      setTimeout(() => {
        progress = progressToast(`${name}…`, () => this.cancel())
      }, UNNOTICED_MS),
      setTimeout(() => {
        this.cancel(`There was no answer from ${source}; what was typed since is dropped.`)
      }, LONGEST_MS),
    ]
    try {
      return await Promise.race([ready, stopped])
    } finally {
      for (const timer of timers) clearTimeout(timer)
      ;(progress as ProgressToast | null)?.close()
      if (this.waiting.delete(start)) this.onEnd?.(true)
    }
  }

  cancel(why = 'Nothing has changed.'): void {
    if (!this.areWaiting) return
    const starts = [...this.waiting]
    this.waiting.clear()
    for (const { stop } of starts) stop()
    toast(`${starts[0].name} was cancelled. ${why}`)
    this.onEnd?.(false)
  }

  private onKey(event: KeyboardEvent): void {
    if (!this.areWaiting || event.key !== 'Escape' || document.querySelector('dialog[open]')) return
    event.preventDefault()
    event.stopImmediatePropagation()
    this.cancel()
  }
}
