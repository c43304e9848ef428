/**
 * How long a large drawing takes to read, beside the floor: merely decoding its bytes to text and
 * splitting that into lines.
 *
 *   node scripts/bench.js read [entities] [runs]
 */
import { readDxf } from '../src/core/dxf/read/readDxf.ts'
import { generateDrawing } from './generateDrawing.ts'

export interface ReadingTimes {
  megabytes: number
  entities: number
  /** Milliseconds, the best of the runs. */
  floor: number
  read: number
}

export function measureReading(count: number, runs: number): ReadingTimes {
  const bytes = generateDrawing(count)
  const times: ReadingTimes = {
    megabytes: bytes.length / 1e6,
    entities: 0,
    floor: Number.POSITIVE_INFINITY,
    read: Number.POSITIVE_INFINITY,
  }
  for (let run = 0; run < runs; run++) {
    times.read = Math.min(
      times.read,
      elapsed(() => {
        times.entities = readDxf(bytes).entities.length
      }),
    )
    times.floor = Math.min(
      times.floor,
      elapsed(() => new TextDecoder().decode(bytes).split('\n').length),
    )
  }
  return times
}

function elapsed(work: () => unknown): number {
  const started = performance.now()
  work()
  return performance.now() - started
}
