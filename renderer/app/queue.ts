/** Runs what may take long and ask questions one after another, in the order it was asked for. */
export class Queue {
  private last: Promise<unknown> = Promise.resolve()

  run<Result>(task: () => Result | Promise<Result>): Promise<Result> {
    const ended = this.last.then(task)
    // Only that it ended: its result may be a drawing, which is closed long before the next task comes.
    const settled = () => {}
    this.last = ended.then(settled, settled)
    return ended
  }
}
