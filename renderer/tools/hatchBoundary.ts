/** The region to hatch or measure around a point that was clicked. */
import {
  boxOfLoop,
  findBoundary,
  findBoundaryNearby,
} from '../../src/core/geometry/boundary/boundary.ts'
import { Effort } from '../../src/core/geometry/boundary/effort.ts'
import { boxInside, INF_BOX } from '../../src/core/geometry/boxes.ts'
import { unionBox } from '../../src/core/geometry/matrix.ts'
import { CodedError, codeOf } from '../../src/core/model/errors.ts'
import type { Document, Point, PolylineLoop } from '../../src/core/model/types.ts'
import { visibleWorldBox } from '../../src/core/scene/displayView.ts'
import type { Viewport } from '../viewport/viewport.ts'

/** What a search beyond the view may spend, and the outlines it may collect: it gives up within a second. */
const BEYOND_VIEW = { effort: 30_000_000, outlines: 50_000 }

/**
 * The smallest closed region around `p`, its outline first and then its islands; null when there is none.
 * With a viewport, what it shows is searched first, and the rest only where the region may reach out of it.
 */
export function findHatchBoundary(
  doc: Document,
  p: Point,
  vp?: Pick<Viewport, 'view' | 'index'> | null,
): PolylineLoop[] | null {
  if (!vp?.view.width || !vp.view.height) return findBoundary(doc, p)
  const view = visibleWorldBox(vp.view)
  const { index } = vp
  if (index.doc !== doc) return findBoundary(doc, p, { view }) ?? findBoundary(doc, p)
  const found = findBoundaryNearby(index, p, view)
  // A region that reaches out of the view may have islands there.
  const reach = found ? boxOfLoop(found[0].pts) : index.extentAround(INF_BOX)
  if (!reach || boxInside(reach, view)) return found
  try {
    const effort = new Effort(BEYOND_VIEW.effort, BEYOND_VIEW.outlines)
    return findBoundaryNearby(index, p, unionBox(view, reach)!, effort)
  } catch (error) {
    if (codeOf(error) !== 'TOO_MANY') throw error
    throw new CodedError(
      'The area reaches out of the view, where too many objects lie to look for its boundary. Zoom out until the whole outline shows, or hide other layers, and try again.',
      'TOO_MANY',
    )
  }
}
