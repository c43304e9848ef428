/** Points in a record: a group for x, the one ten above for y. Heights are never kept. */
import type { Point } from '../../../model/types.ts'
import type { Rec } from '../../records.ts'

/** The point whose x stands in `code` and whose y in the group ten above. */
export function pointAt(rec: Rec, code: number): Point {
  return rec.tk.point(rec.find(code), rec.find(code + 10))
}

/** Where a repeated point is read in order: a value that is no number counts as 0. */
export function coordinate(value: number): number {
  return Number.isFinite(value) ? value : 0
}

/** The points of a repeated group in order; a y without a point before it is ignored. */
export function pointsAt(rec: Rec, code: number): Point[] {
  const { tk, a, b } = rec
  const points: Point[] = []
  for (let i = a + 1; i < b; i++) {
    if (tk.codes[i] === code) points.push({ x: coordinate(tk.num(i)), y: 0 })
    else if (tk.codes[i] === code + 10 && points.length) {
      points[points.length - 1].y = coordinate(tk.num(i))
    }
  }
  return points
}
