/**
 * Converters that start before their drawing is there, since most of what a small drawing takes is their
 * start. Each converts one drawing; one that gets none ends.
 */
import type { WaitingConverter } from './processes.ts'

/** A dialog that is answered at once needs no converter. */
const DIALOG_SHOWS_MS = 200
/** From the end of the dialog, or of the conversion before, until the next drawing must have come. */
const PATIENCE_MS = 10_000

export function createConvertersAhead(start: () => Promise<WaitingConverter | null>) {
  let waiting: Promise<WaitingConverter | null> | null = null
  /** How many of the chosen drawings have not come yet. */
  let due = 0
  let timer: NodeJS.Timeout | undefined

  function prepare(): void {
    waiting ??= start().catch(() => null)
  }

  function end(): void {
    clearTimeout(timer)
    due = 0
    void waiting?.then((converter) => converter?.end())
    waiting = null
  }

  function endUnlessTaken(): void {
    clearTimeout(timer)
    timer = setTimeout(end, PATIENCE_MS)
    timer.unref()
  }

  return {
    /** Starts a converter while the user chooses files, and has it wait for them when there are DWGs. */
    async whileChoosing(choose: () => Promise<string[]>): Promise<string[]> {
      clearTimeout(timer)
      timer = setTimeout(prepare, DIALOG_SHOWS_MS)
      let paths: string[] = []
      try {
        paths = await choose()
        return paths
      } finally {
        due = paths.filter((path) => /\.dwg$/i.test(path)).length
        if (due) endUnlessTaken()
        else end()
      }
    },

    /** The converter that waits, or null. */
    take(): Promise<WaitingConverter | null> {
      const taken = waiting
      waiting = null
      clearTimeout(timer)
      return taken ?? Promise.resolve(null)
    },

    /** A drawing was converted; the next of those chosen together gets a converter of its own. */
    converted(): void {
      if (--due <= 0) return
      prepare()
      endUnlessTaken()
    },
  }
}
