/**
 * The boxes of a long row of neighbours, such as the segments of a contour. These lie close together, so what
 * misses the box around a run of them needn't ask each; the runs have runs of their own.
 */
import type { Box, Point } from '../model/types.ts'
import { boxDist } from './boxes.ts'

const RUN = 32

export class BoxRuns {
  /** Four numbers a box: minx, miny, maxx, maxy. The first level is the row itself, the last a single run. */
  private readonly levels: Float64Array[]

  constructor(row: Float64Array) {
    this.levels = [row]
    for (let level = row; level.length > 4 * RUN; this.levels.push(level)) level = runsOf(level)
  }

  /** The numbers, in order, of the boxes that are wanted. One that isn't may hold none that is. */
  where(isWanted: (box: Box) => boolean): number[] {
    const { levels } = this
    const found: number[] = []
    const visit = (level: number, from: number): void => {
      const boxes = levels[level]
      const end = Math.min(from + RUN, boxes.length / 4)
      for (let i = from; i < end; i++) {
        if (!isWanted(boxAt(boxes, i))) continue
        if (level) visit(level - 1, i * RUN)
        else found.push(i)
      }
    }
    visit(levels.length - 1, 0)
    return found
  }

  /** The number of a box near a point, if not always the nearest. */
  near(p: Point): number {
    let near = 0
    for (const boxes of this.levels.toReversed()) {
      const from = near * RUN
      let least = Infinity
      for (let i = from; i < Math.min(from + RUN, boxes.length / 4); i++) {
        const distance = boxDist(boxAt(boxes, i), p)
        if (distance < least) [near, least] = [i, distance]
      }
    }
    return near
  }

  /** The box around all. */
  get around(): Box {
    return boxAt(runsOf(this.levels[this.levels.length - 1]), 0)
  }
}

function boxAt(boxes: Float64Array, i: number): Box {
  const at = 4 * i
  return { minx: boxes[at], miny: boxes[at + 1], maxx: boxes[at + 2], maxy: boxes[at + 3] }
}

function runsOf(boxes: Float64Array): Float64Array {
  const runs = new Float64Array(4 * Math.ceil(boxes.length / 4 / RUN))
  for (let run = 0; run < runs.length; run += 4) {
    const end = Math.min(boxes.length, (run + 4) * RUN)
    let [minx, miny, maxx, maxy] = [Infinity, Infinity, -Infinity, -Infinity]
    for (let at = run * RUN; at < end; at += 4) {
      minx = Math.min(minx, boxes[at])
      miny = Math.min(miny, boxes[at + 1])
      maxx = Math.max(maxx, boxes[at + 2])
      maxy = Math.max(maxy, boxes[at + 3])
    }
    runs.set([minx, miny, maxx, maxy], run)
  }
  return runs
}
