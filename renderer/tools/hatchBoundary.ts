/** The region to hatch or measure around a point that was clicked. */
import {
  boxOfLoop,
  findBoundary,
  findBoundaryNearby,
} from '../../src/core/geometry/boundary/boundary.ts'
import { Effort } from '../../src/core/geometry/boundary/effort.ts'
import { boxInside, INF_BOX, widened } from '../../src/core/geometry/boxes.ts'
import { unionBox } from '../../src/core/geometry/matrix.ts'
import { loopMeasure, signedLoopArea } from '../../src/core/geometry/measure.ts'
import { CodedError, codeOf } from '../../src/core/model/errors.ts'
import type { Box, Document, Point, PolylineLoop } from '../../src/core/model/types.ts'
import type { SpatialIndex } from '../../src/core/pick/spatialIndex.ts'
import { visibleWorldBox } from '../../src/core/scene/displayView.ts'
import type { Viewport } from '../viewport/viewport.ts'

/** Of the view's diagonal, far less than a pixel: files that give few digits leave such gaps where lines meet arcs. */
const UNSEEN_GAP = 1e-5

/** What a search beyond the view may spend, and the outlines it may collect: it gives up within a second. */
const BEYOND_VIEW = { effort: 30_000_000, outlines: 50_000 }

type Shown = Pick<Viewport, 'view' | 'index'>

/**
 * The smallest closed region around `p`, its outline first and then its islands; null when there is none.
 * With a viewport, gaps that nobody can see in it are none.
 */
export function findHatchBoundary(
  doc: Document,
  p: Point,
  vp?: Shown | null,
): PolylineLoop[] | null {
  if (!vp?.view.width || !vp.view.height) return findBoundary(doc, p)
  const view = visibleWorldBox(vp.view)
  const { index } = vp
  if (index.doc !== doc) return findBoundary(doc, p, { view }) ?? findBoundary(doc, p)
  const gapTol = UNSEEN_GAP * Math.hypot(view.maxx - view.minx, view.maxy - view.miny)
  const [exact, refusal] = unlessTooMany(() => findFrom(view, p, index))
  const gaps = { gapTol, effort: littleEffort() }
  if (!exact) {
    const [joined] = unlessTooMany(() => findFrom(view, p, index, gaps))
    if (!joined && refusal) throw refusal
    return joined
  }
  // Through a gap, a region runs out into what lies around: what closes it is found within.
  const within = widened(boxOfLoop(exact[0].pts), gapTol)
  const [joined] = unlessTooMany(() => findBoundaryNearby(index, p, within, gaps))
  return joined && isClearlySmaller(joined, exact, gapTol) ? joined : exact
}

/** Joined ends shift corners by up to a gap, which makes no other region. What they close within it is left out. */
function isClearlySmaller(joined: PolylineLoop[], exact: PolylineLoop[], gap: number): boolean {
  const { perimeter } = loopMeasure(exact[0].pts)
  return joined.length > exact.length || netArea(joined) < netArea(exact) - 2 * gap * perimeter
}

/** Islands run the other way round. */
const netArea = (loops: PolylineLoop[]) =>
  loops.reduce((sum, { pts }) => sum + signedLoopArea(pts), 0)

const littleEffort = () => new Effort(BEYOND_VIEW.effort, BEYOND_VIEW.outlines)

/** What lies in `box` is searched first, and the rest only where the region may reach out of it. */
function findFrom(
  box: Box,
  p: Point,
  index: SpatialIndex,
  options: Parameters<typeof findBoundaryNearby>[3] = {},
): PolylineLoop[] | null {
  const found = findBoundaryNearby(index, p, box, options)
  // A region that reaches out of the view may have islands there.
  const reach = found ? boxOfLoop(found[0].pts) : index.extentAround(INF_BOX)
  if (!reach || boxInside(reach, box)) return found
  try {
    const beyond = { ...options, effort: littleEffort() }
    return findBoundaryNearby(index, p, unionBox(box, reach)!, beyond)
  } catch (error) {
    if (codeOf(error) !== 'TOO_MANY') throw error
    throw new CodedError(
      'The area reaches out of the view, where too many objects lie to look for its boundary. Zoom out until the whole outline shows, or hide other layers, and try again.',
      'TOO_MANY',
    )
  }
}

/** What `find` finds, or why it gave up. */
function unlessTooMany<Found>(find: () => Found): [Found | null, unknown?] {
  try {
    return [find()]
  } catch (error) {
    if (codeOf(error) !== 'TOO_MANY') throw error
    return [null, error]
  }
}
