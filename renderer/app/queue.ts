/** Runs what may take long and ask questions one after another, in the order it was asked for. */
export class Queue {
  private last: Promise<unknown> = Promise.resolve()

  run<Result>(task: () => Result | Promise<Result>): Promise<Result> {
    const ended = this.last.then(task)
    this.last = ended.catch(() => {})
    return ended
  }
}
