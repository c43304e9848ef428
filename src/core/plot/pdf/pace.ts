/** Keeps a long plot from holding the window: progress, turns for others, and a look at whether it was cancelled. */
import { CodedError } from '../../model/errors.ts'
import { nextTask, type Steps } from '../../model/steps.ts'
import type { PdfOptions } from './options.ts'

/** Milliseconds of work between two turns. */
const BUDGET = 12

export class Pace {
  private readonly options: Pick<PdfOptions, 'onProgress' | 'signal'>
  private started = performance.now()

  constructor(options: Pick<PdfOptions, 'onProgress' | 'signal'>) {
    this.options = options
  }

  get isDue(): boolean {
    return performance.now() - this.started >= BUDGET
  }

  async pause(share: number): Promise<void> {
    this.stopIfCancelled()
    await this.options.onProgress?.(share)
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
    if (this.options.signal?.aborted) throw new CodedError('PDF export cancelled', 'CANCELLED')
  }
}
