/** The writes of drawings and copies that run: the host ends after them, whatever became of its window. */
export type UnfinishedWrites = ReturnType<typeof createUnfinishedWrites>

export function createUnfinishedWrites() {
  const running = new Set<Promise<unknown>>()
  return {
    /** Gives back the write itself. */
    add<Result>(write: Promise<Result>): Promise<Result> {
      running.add(write)
      const remove = () => void running.delete(write)
      write.then(remove, remove)
      return write
    },

    async ended(): Promise<void> {
      await Promise.allSettled(running)
    },
  }
}
