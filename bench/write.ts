/**
 * How long a large drawing takes to write, beside how long it takes to read. Both grow with its size.
 *
 *   node scripts/bench.js write [entities] [runs]
 */
import { readDxf } from '../src/core/dxf/read/readDxf.ts'
import { writeDxfPieces } from '../src/core/dxf/write/writeDxf.ts'
import { generateDrawing } from './generateDrawing.ts'

export interface WritingTimes {
  megabytes: number
  entities: number
  /** Milliseconds, the best of the runs. */
  read: number
  write: number
}

export function measureWriting(count: number, runs: number): WritingTimes {
  const bytes = generateDrawing(count)
  const times: WritingTimes = { megabytes: 0, entities: 0, read: Infinity, write: Infinity }
  for (let run = 0; run < runs; run++) {
    const started = performance.now()
    const doc = readDxf(bytes)
    const read = performance.now()
    const pieces = writeDxfPieces(doc)
    times.write = Math.min(times.write, performance.now() - read)
    times.read = Math.min(times.read, read - started)
    times.megabytes = pieces.reduce((sum, { length }) => sum + length, 0) / 1e6
    times.entities = doc.lastWriteReport?.entities ?? 0
  }
  return times
}
