/** Keeps a long plot from holding the window: progress, turns for others, and a look at whether it was cancelled. */
import { CodedError } from '../model/errors.ts'
import { nextTask, type Steps } from '../model/steps.ts'

export interface Watcher {
  /** Gets the share done, 0 to 1; the work goes on when it has completed. */
  onProgress?: ((share: number) => unknown) | null
  signal?: { readonly aborted: boolean } | null
}

/** Milliseconds of work between two turns. */
const BUDGET = 12

export class Pace {
  private readonly watcher: Watcher
  private readonly kind: string
  private started = performance.now()

  constructor(watcher: Watcher, kind = 'PDF') {
    this.watcher = watcher
    this.kind = kind
  }

  get isDue(): boolean {
    return performance.now() - this.started >= BUDGET
  }

  async pause(share: number): Promise<void> {
    this.stopIfCancelled()
    await this.watcher.onProgress?.(share)
    await nextTask()
    this.stopIfCancelled()
    this.started = performance.now()
  }

  async run<Result>(steps: Steps<Result>, share: number): Promise<Result> {
    for (;;) {
      const step = steps.next()
      if (step.done) return step.value
      if (this.isDue) await this.pause(share)
    }
  }

  private stopIfCancelled(): void {
    if (this.watcher.signal?.aborted)
      throw new CodedError(`${this.kind} export cancelled`, 'CANCELLED')
  }
}
