/** The points that an entity offers to object snaps by itself: ends, middles, centres, quadrants, nodes. */
import type { Document, Entity, Point } from '../model/types.ts'
import { ccwSweep, DEG, ellipsePoint, mid, onSweep, STRAIGHT_BULGE } from './matrix.ts'
import { plSegs, segPoint } from './polylineParams.ts'
import { polar } from './vectors.ts'

export type SnapKind = 'end' | 'mid' | 'cen' | 'quad' | 'node' | 'ins'

export interface SnapPoint extends Point {
  kind: SnapKind
  /** Of the centre of a circle: its radius. */
  r?: number
}

const QUADRANTS = [0, Math.PI / 2, Math.PI, (3 * Math.PI) / 2]

const snap = (kind: SnapKind, p: Point, r?: number): SnapPoint => ({ x: p.x, y: p.y, kind, r })

/** In the order in which equally good snaps are preferred. */
export function snapPoints(e: Entity, _doc?: Document | null): SnapPoint[] {
  switch (e.type) {
    case 'LINE':
      return [snap('end', e.p1), snap('end', e.p2), snap('mid', mid(e.p1, e.p2))]
    case 'RAY':
      return [snap('end', e.p)]
    case 'XLINE':
      return [snap('mid', e.p)]
    case 'LWPOLYLINE': {
      const snaps = e.vertices.map((vertex) => snap('end', vertex))
      for (const segment of plSegs(e)) {
        // A bulge between equal vertices has no arc, and so no middle.
        if (!segment.arc && Math.abs(segment.bulge) > STRAIGHT_BULGE) continue
        snaps.push(snap('mid', segPoint(segment, 0.5)))
      }
      return snaps
    }
    case 'CIRCLE':
      return [
        snap('cen', e.c, e.r),
        ...QUADRANTS.map((angle) => snap('quad', polar(e.c, e.r, angle))),
      ]
    case 'ARC': {
      const a0 = e.a0 * DEG
      const sweep = ccwSweep(a0, e.a1 * DEG)
      return [
        snap('cen', e.c),
        snap('end', polar(e.c, e.r, a0)),
        snap('end', polar(e.c, e.r, a0 + sweep)),
        snap('mid', polar(e.c, e.r, a0 + sweep / 2)),
        ...QUADRANTS.filter((angle) => onSweep(angle, a0, sweep)).map((angle) =>
          snap('quad', polar(e.c, e.r, angle)),
        ),
      ]
    }
    case 'ELLIPSE':
      return [snap('cen', e.c), ...QUADRANTS.map((t) => snap('quad', ellipsePoint(e, t)))]
    case 'POINT':
      return [snap('node', e.p)]
    case 'TEXT':
    case 'MTEXT':
    case 'INSERT':
      return [snap('ins', e.p)]
    case 'SPLINE': {
      const points = e.fit?.length ? e.fit : e.ctrl
      return points?.length ? [snap('end', points[0]), snap('end', points[points.length - 1])] : []
    }
    case 'SOLID':
    case 'LEADER':
      return e.pts.map((p) => snap('end', p))
    case 'MLEADER':
      return e.leaders.flatMap((leader) =>
        leader.lines.filter((line) => line.length).map((line) => snap('end', line[0])),
      )
    case '3DFACE':
    case 'HATCH':
    case 'DIMENSION':
    case 'MLINE':
    case 'IMAGE':
    case 'WIPEOUT':
    case 'OLE2FRAME':
    case 'VIEWPORT':
    case 'PROXY':
      return []
    default:
      return e satisfies never
  }
}
