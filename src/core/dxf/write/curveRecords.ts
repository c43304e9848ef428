/** The bodies of SPLINE and HATCH records, which share their knots. */
import { isClosedRing } from '../../geometry/hatch/edgeRings.ts'
import { hasPattern, patternLines } from '../../geometry/hatch/hatchPatterns.ts'
import { DEG, directionAt, type EllipseShape, STRAIGHT_BULGE, TAU } from '../../geometry/matrix.ts'
import type {
  HatchEdge,
  HatchEntity,
  HatchLoop,
  Pair,
  PatternLine,
  Point,
  SplineEntity,
} from '../../model/types.ts'
import { isSolid } from './changes.ts'
import type { Out } from './output.ts'

/**
 * Bits of a path's group 92. POLYLINE is set by the form of the loop alone, so tiedPaths strips it
 * from marks that were read and hatchLoops puts it back where it holds.
 */
const OUTSIDE = 1
const POLYLINE = 2
const DERIVED = 4
const TEXT_BOX = 8
const OUTERMOST = 16
const NOT_CLOSED = 32

/** The knots of a curve that starts and ends on its first and last of `count` control points. */
function clamped(count: number, degree: number): number[] {
  // The first and last knots stand degree + 1 times, which makes the curve touch its end points.
  // With 5 points of degree 3, `last` is 2 and the 9 knots are 0 0 0 0 1 2 2 2 2.
  const last = count - degree
  return Array.from({ length: count + degree + 1 }, (_, i) =>
    Math.min(Math.max(i - degree, 0), last),
  )
}

/** A curve can't have more degree than its points carry, nor any other number of knots. */
function splineShape(
  degree: number,
  knots: readonly number[],
  count: number,
): { degree: number; knots: readonly number[] } {
  // A degree of 0 counts as 3 before it is held down to count - 1, so two points give a straight
  // piece of degree 1.
  const fitting = Math.min(degree || 3, count - 1)
  // Given knots stay only if their number suits the fitted degree. Three points of degree 3 with 7
  // knots become degree 2, which needs 6, so the knots are made anew: 0 0 0 1 1 1.
  return {
    degree: fitting,
    knots: knots.length === count + fitting + 1 ? knots : clamped(count, fitting),
  }
}

export function splineBody(o: Out, spline: SplineEntity): void {
  const { fit = [], startTan, endTan } = spline
  // One control point makes no curve, so it is dropped and the spline goes by its fit points,
  // without knots.
  const ctrl = spline.ctrl.length < 2 ? [] : spline.ctrl
  const { degree, knots } = ctrl.length
    ? splineShape(spline.degree, spline.knots, ctrl.length)
    : { degree: spline.degree || 3, knots: [] }
  // Weights count only when there is one for each control point; otherwise none are written and
  // flag 4 stays off, so flags and groups agree.
  const weights = ctrl.length && spline.weights?.length === ctrl.length ? spline.weights : []
  o.ready('100\r\nAcDbSpline\r\n210\r\n0\r\n220\r\n0\r\n230\r\n1\r\n')
  // 1 is closed, 4 rational and 8 planar: a closed spline with weights gets 13.
  o.p(70, (spline.closed ? 1 : 0) + (weights.length ? 4 : 0) + 8)
  o.p(71, degree)
  o.p(72, knots.length)
  o.p(73, ctrl.length)
  o.p(74, fit.length)
  o.ready('42\r\n0.0000001\r\n43\r\n0.0000001\r\n44\r\n0.0000000001\r\n')
  for (const knot of knots) o.p(40, knot)
  for (const weight of weights) o.p(41, weight)
  for (const { x, y } of ctrl) o.pt(10, x, y)
  for (const { x, y } of fit) o.pt(11, x, y)
  // End tangents belong to the fit points and are left out when there are none.
  if (fit.length && startTan) o.pt(12, startTan.x, startTan.y)
  if (fit.length && endTan) o.pt(13, endTan.x, endTan.y)
}

/** What a file holds of where part of an ellipse ends, by its parameter there. */
type EllipseEnd = typeof directionAt

/** `tie` tells of the objects that the hatch follows. */
export function hatchBody(
  o: Out,
  hatch: HatchEntity,
  tie: readonly Pair[] = [],
  ellipseEnd: EllipseEnd = directionAt,
): void {
  const isFilled = isSolid(hatch)
  const lines = isFilled ? [] : linesOf(hatch)
  o.ready(
    '100\r\nAcDbHatch\r\n10\r\n0\r\n20\r\n0\r\n30\r\n0\r\n210\r\n0\r\n220\r\n0\r\n230\r\n1\r\n',
  )
  o.p(2, isFilled ? 'SOLID' : hatch.pattern)
  o.p(70, isFilled ? 1 : 0)
  o.p(71, tie.length ? 1 : 0)
  // The tied paths are matched to the loops by position, so both must be in the same order.
  hatchLoops(o, hatch.loops, tiedPaths(tie), ellipseEnd)
  o.p(75, hatch.islands ?? 0)
  // The pattern may have been changed to one that every program has.
  const isOwn = !isFilled && hatch.patternType !== undefined && !hasPattern(hatch.pattern)
  // 1 stands for a predefined pattern. The hatch's own type is kept only for a pattern that
  // hasPattern doesn't know, and 77 below follows the same choice.
  o.p(76, isOwn ? hatch.patternType! : 1)
  if (!isFilled) {
    o.p(52, hatch.angle ?? 0)
    o.p(41, hatch.scale ?? 1)
    o.p(77, isOwn && hatch.crossed ? 1 : 0)
    o.p(78, lines.length)
    for (const { angle, base, offset, dashes } of lines) {
      o.p(53, angle)
      o.p(43, base.x)
      o.p(44, base.y)
      o.p(45, offset.x)
      o.p(46, offset.y)
      o.p(79, dashes.length)
      for (const dash of dashes) o.p(49, dash)
    }
  }
  // What follows the last path or followed object in the tie is the tail of the record, written as
  // it was. Without either code findLastIndex gives -1, so the slice starts at 0 and takes the
  // whole tie; an empty tie gets the fixed tail below.
  const seeds = tie.slice(tie.findLastIndex(([code]) => code === PATH || code === FOLLOWED) + 1)
  if (seeds.length) o.pairs(seeds)
  else o.ready('47\r\n1\r\n98\r\n0\r\n')
}

const [PATH, FOLLOWED] = [92, 330]

interface TiedPath {
  marks: number
  /** The objects that it runs along. */
  followed: Pair[]
}

function tiedPaths(tie: readonly Pair[]): TiedPath[] {
  const paths: TiedPath[] = []
  for (const pair of tie) {
    // Each 92 opens a path and the 330s after it join that path; a 330 before the first 92 is
    // dropped. Marks of 7 are kept as 5, without POLYLINE.
    if (pair[0] === PATH) paths.push({ marks: Number(pair[1]) & ~POLYLINE, followed: [] })
    else if (pair[0] === FOLLOWED) paths.at(-1)?.followed.push(pair)
  }
  return paths
}

function linesOf({ pattern, patLines, scale, angle }: HatchEntity): PatternLine[] {
  // The hatch's own lines win over those made from the pattern's name. A name that gives none
  // leaves an empty list, and the record then says 0 lines.
  if (patLines?.length) return patLines
  return patternLines(pattern, scale ?? 1, angle ?? 0) ?? []
}

/**
 * Readers refuse an ellipse whose first axis is the shorter one: its axes change places, and its angles
 * count from the other one. Those of a clockwise edge are mirrored.
 */
export function longerAxisFirst(
  { c, major, ratio, a0 = 0, a1 = TAU }: EllipseShape,
  isClockwise = false,
): Required<EllipseShape> {
  // Written as a negation so that a ratio that is NaN also leaves the ellipse as it is.
  if (!(Math.abs(ratio) > 1)) return { c, major, ratio, a0, a1 }
  const turn = isClockwise ? Math.PI / 2 : -Math.PI / 2
  // Both angles get the same full turn, which keeps the sweep. With major (2, 0), ratio 2 and
  // angles 0 to π, the new axis is (0, 4), the ratio 1/2, and -π/2 to π/2 becomes 3π/2 to 5π/2.
  const toPositive = Math.min(a0, a1) + turn < 0 ? TAU : 0
  return {
    c,
    major: { x: -major.y * ratio, y: major.x * ratio },
    ratio: 1 / ratio,
    a0: a0 + turn + toPositive,
    a1: a1 + turn + toPositive,
  }
}

/** The boundary, the outermost loop first. */
function hatchLoops(
  o: Out,
  loops: readonly HatchLoop[],
  tied: readonly TiedPath[],
  ellipseEnd: EllipseEnd,
): void {
  o.p(91, loops.length)
  loops.forEach((loop, i) => {
    const { level = i === 0 ? 0 : null } = loop
    const place = level === 0 ? OUTSIDE | DERIVED : level === 1 ? OUTERMOST : 0
    // Marks from the tie replace the computed ones altogether, text box included. Without a tie, a
    // first loop that has no level gets 1 + 4 = 5, later ones without a level 0, and level 1 gets
    // 16.
    const { marks = place | (loop.textBox ? TEXT_BOX : 0), followed = [] } = tied[i] ?? {}
    if (loop.pts) {
      // Group 72 announces bulges for the whole loop, so one curved segment makes every vertex
      // write its 42, with 0 for the straight ones.
      const isBulged = loop.pts.some(({ bulge }) => Math.abs(bulge) > STRAIGHT_BULGE)
      o.p(PATH, marks | POLYLINE)
      o.p(72, isBulged ? 1 : 0)
      o.p(73, loop.closed === false ? 0 : 1)
      o.p(93, loop.pts.length)
      for (const { x, y, bulge } of loop.pts) {
        o.pt(10, x, y, 0, false)
        if (isBulged) o.p(42, bulge ?? 0)
      }
    } else {
      o.p(PATH, marks | (isClosedRing(loop.segs) ? 0 : NOT_CLOSED))
      o.p(93, loop.segs.length)
      for (const edge of loop.segs) hatchEdge(o, edge, ellipseEnd)
    }
    o.p(97, followed.length)
    o.pairs(followed)
  })
}

function hatchEdge(o: Out, edge: HatchEdge, ellipseEnd: EllipseEnd): void {
  const point = (code: number, { x, y }: Point) => o.pt(code, x, y, 0, false)
  switch (edge.type) {
    case 'line':
      o.p(72, 1)
      point(10, edge.p1)
      point(11, edge.p2)
      break
    case 'arc':
      o.p(72, 2)
      point(10, edge.c)
      o.p(40, edge.r)
      o.p(50, edge.a0)
      o.p(51, edge.a1)
      o.p(73, edge.ccw === false ? 0 : 1)
      break
    case 'ellipse': {
      const { major, ratio, a0, a1 } = longerAxisFirst(edge, edge.ccw === false)
      o.p(72, 3)
      point(10, edge.c)
      point(11, major)
      o.p(40, ratio)
      // The parameter is already counted from the longer axis here, so it must be converted with
      // the new ratio, not with that of the edge. Unlike in an ELLIPSE record, the ends are in
      // degrees.
      o.p(50, ellipseEnd(a0, ratio) / DEG)
      o.p(51, ellipseEnd(a1, ratio) / DEG)
      o.p(73, edge.ccw === false ? 0 : 1)
      break
    }
    case 'spline': {
      const { ctrl, weights } = edge
      const { degree, knots } = splineShape(edge.degree, edge.knots, ctrl.length)
      const isRational = weights?.length === ctrl.length
      o.p(72, 4)
      o.p(94, degree)
      o.p(73, isRational ? 1 : 0)
      o.p(74, 0)
      o.p(95, knots.length)
      o.p(96, ctrl.length)
      for (const knot of knots) o.p(40, knot)
      // A weight follows its own point under 42 here, whereas splineBody writes all weights under
      // 41 before the points.
      ctrl.forEach((p, i) => {
        point(10, p)
        if (isRational) o.p(42, weights[i])
      })
      break
    }
  }
}
