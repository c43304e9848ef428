import { nextTask, type Steps } from './steps.ts'

const SLICE_MS = 12

/**
 * Work that goes on in slices beside the window's life, until somebody can't wait for its result and has it
 * finished at once.
 */
export class UnfinishedWork<Result> {
  private readonly make: () => Steps<Result>
  private readonly ended: (result: Result) => void
  private steps: Steps<Result>
  private isOver = false

  constructor(make: () => Steps<Result>, ended: (result: Result) => void) {
    this.make = make
    this.ended = ended
    this.steps = make()
  }

  /** For when what the work goes by is about to change. */
  restart(): void {
    this.steps.return(undefined as never)
    this.steps = this.make()
  }

  stop(): void {
    this.isOver = true
    this.steps.return(undefined as never)
  }

  finish(): void {
    while (!this.isOver) this.advance()
  }

  /** Tells after each slice which share is done. */
  async run(told: (share: number) => void): Promise<void> {
    for (;;) {
      await nextTask()
      const started = performance.now()
      let share = 0
      do {
        if (this.isOver) return
        share = this.advance()
      } while (performance.now() - started < SLICE_MS)
      if (!this.isOver) told(share)
    }
  }

  private advance(): number {
    let step: IteratorResult<number | undefined, Result>
    try {
      step = this.steps.next()
    } catch (error) {
      // Whoever needs the result hears of it, too.
      this.restart()
      throw error
    }
    if (!step.done) return step.value ?? 0
    this.isOver = true
    this.ended(step.value)
    return 1
  }
}

/** Runs steps as the part of a longer work that lies between two shares of it. */
export function* asPart<Result>(steps: Steps<Result>, from: number, to: number): Steps<Result> {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
    yield from + (to - from) * (step.value ?? 0)
  }
}
