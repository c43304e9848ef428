/**
 * The parallel of a polyline that doesn't cross itself. Its segments are moved to one side and mitred at outer
 * corners; all that is cut at every crossing, and what lies nowhere nearer to the polyline than the distance is
 * joined again. So a recess that is too narrow closes, and a shape may fall into several, or vanish.
 */
import { boxesTouch, widened } from '../../../geometry/boxes.ts'
import { dist } from '../../../geometry/matrix.ts'
import { type PolylineSegment, segParam, segPoint } from '../../../geometry/polylineParams.ts'
import { primIntersections } from '../../../geometry/primitives.ts'
import type { Point } from '../../../model/types.ts'
import { ClearanceTest, distanceTo, Nearby, openParts } from './clearance.ts'
import { joined, type Outline, type Piece, withoutDeadEnds, withoutTwins } from './joinedPieces.ts'
import { boxOf, primOf, runsOf } from './movedSegments.ts'
import { farSide, type Strand, strandsOf } from './outerCorners.ts'

/**
 * `shift` is the distance, positive to the left of the polyline. Points closer than `tolerance` are the same one;
 * `isOnSide` tells whether a point lies on the wanted side of a closed polyline.
 */
export function parallelOutlines(
  segments: readonly PolylineSegment[],
  closed: boolean,
  shift: number,
  tolerance: number,
  isOnSide: (p: Point) => boolean,
): Outline[] {
  const source = new Nearby(segments)
  const { strands, mitres } = strandsOf(segments, closed, shift, tolerance)
  const own = strands.flatMap((strand) => openParts(strand, source, Math.abs(shift) - tolerance))
  const others = closed ? [] : farSide(segments, shift, tolerance)
  const test = new ClearanceTest(source, mitres, shift, tolerance, isOnSide)
  const pieces = piecesOf(own, others, tolerance).filter((piece) => test.isKept(piece))
  const reach = 100 * tolerance
  const single = withoutTwins(pieces, reach)
  const outlines = joined(closed ? withoutDeadEnds(single, reach) : single, reach).filter(
    ({ vertices }) => vertices.some((p) => dist(p, vertices[0]) > reach),
  )
  // Around a closed polyline, only what encloses nothing is open, such as the middle of a slot.
  return closed ? outlines.filter((outline) => outline.closed) : outlines
}

/** Every strand cut where it meets another. */
function piecesOf(
  own: readonly Strand[],
  others: readonly PolylineSegment[],
  tolerance: number,
): Piece[] {
  const strands = [...own, ...others]
  const runs = runsOf(strands)
  const met = own.map((): Point[] => [])
  const inLine = own.map((_strand, i) => [i])
  // Strands that come so near run into each other, and shorter pieces are none.
  const slack = 10 * tolerance
  own.forEach((strand, i) => {
    const box = widened(boxOf(strand), slack)
    for (const j of runs.where((other) => boxesTouch(other, box))) {
      if (j <= i) continue
      const ends = endsOnEachOther(strand, strands[j], slack)
      // Two in one line, or on one circle, may be said to cross anywhere along it.
      const isInLine = ends.length > 1 && runTogether(strand, strands[j], ends, slack)
      const points = isInLine
        ? ends
        : [...ends, ...primIntersections(primOf(strand), primOf(strands[j]))]
      met[i].push(...points)
      met[j]?.push(...points)
      if (!isInLine || !met[j]) continue
      inLine[i].push(j)
      inLine[j].push(i)
    }
  })
  return own.flatMap((strand, i) => {
    // What cuts one of two in line cuts both, so that their pieces match.
    const cuts = inLine[i].flatMap((j) => met[j].map((p) => segParam(strand, p)))
    const pieces: Piece[] = []
    let from = 0
    for (const to of [...cuts, 1].sort((f, g) => f - g)) {
      if ((to - from) * strand.len <= slack) continue
      pieces.push({ strand, from, to, start: segPoint(strand, from), end: segPoint(strand, to) })
      from = to
    }
    return pieces
  })
}

function endsOnEachOther(s: PolylineSegment, t: PolylineSegment, tolerance: number): Point[] {
  return [
    ...[t.a, t.b].filter((p) => distanceTo(s, p) <= tolerance),
    ...[s.a, s.b].filter((p) => distanceTo(t, p) <= tolerance),
  ]
}

/** Whether two segments are the same between the ends that lie on both. */
function runTogether(
  s: PolylineSegment,
  t: PolylineSegment,
  ends: readonly Point[],
  tolerance: number,
): boolean {
  const far = ends.find((p) => dist(p, ends[0]) > tolerance)
  if (!far) return false
  const middle = segPoint(s, (segParam(s, ends[0]) + segParam(s, far)) / 2)
  return distanceTo(t, middle) <= tolerance
}
