/**
 * How much memory the entities of a file will take, told from its pairs before any of them is made. Measured
 * on drawings of many lines, of long polylines and of a mix: the estimate comes out a little above.
 */
import type { PairRange } from '../records.ts'
import type { TokenStream } from '../tokens.ts'

/** An entity with what the scene and the index note of it, in bytes. */
const ENTITY = 70
/** The first point, or a vertex of a polyline, which has room for a bulge as well. */
const VERTEX = 78
/** The second point of a line, or a further one of something else, which has no vertices then. */
const POINT = 14
const LETTER = 2
/** Pairs of these codes are the x of a point, the first for vertices. */
const [FIRST_X, LAST_X] = [10, 18]
/** Texts of an entity: its own, and the further parts of a long one. */
const [TEXT, MORE_TEXT] = [1, 3]

export function footprint(tk: TokenStream, ranges: readonly PairRange[]): number {
  let bytes = 0
  for (const { from, to } of ranges) {
    for (let i = from; i < to; i++) {
      const code = tk.codes[i]
      if (code === 0) bytes += ENTITY
      else if (code === FIRST_X) bytes += VERTEX
      else if (code > FIRST_X && code <= LAST_X) bytes += POINT
      else if (code === TEXT || code === MORE_TEXT) bytes += LETTER * tk.room(i)
    }
  }
  return bytes
}
