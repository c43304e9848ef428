/** Grips: the points by which the objects that are selected can be taken hold of and reshaped. */
import { boxesTouch, longerSide } from '../geometry/boxes.ts'
import { ccwSweep, DEG, ellipseAxes, mid } from '../geometry/matrix.ts'
import { plus, polar, scaled } from '../geometry/vectors.ts'
import type { Box, DimensionDefinition, Entity, Point } from '../model/types.ts'
import { isLong, type Line, lineOf, pointRuns, segmentCount, segmentEnds } from './longLines.ts'

export type GripKind =
  'end' | 'mid' | 'vtx' | 'seg' | 'cen' | 'quad' | 'axis' | 'ins' | 'def' | 'text' | 'dir'

export interface Grip extends Point {
  kind: GripKind
}

/** One grip of one object, by its number; `base` is where it was when it was taken. */
export interface GripPick {
  id: number
  i: number
  base: Point
}

/** How far the direction grips of endless lines lie from the base point, in drawing units. */
const XLINE_GRIP_DIST = 10

/** The grips of an entity, always in the same order. */
export function gripsOf(e: Entity): Grip[] {
  switch (e.type) {
    case 'XLINE':
      return [grip('mid', e.p), along(e, XLINE_GRIP_DIST), along(e, -XLINE_GRIP_DIST)]
    case 'RAY':
      return [grip('end', e.p), along(e, XLINE_GRIP_DIST)]
    case 'LINE':
      return [grip('end', e.p1), grip('end', e.p2), grip('mid', mid(e.p1, e.p2))]
    case 'LWPOLYLINE':
      return Array.from({ length: gripCount(e) }, (_, i) => pointGrip(lineOf(e), i))
    case 'CIRCLE':
      return [
        grip('cen', e.c),
        ...[0, 90, 180, 270].map((angle) => grip('quad', polar(e.c, e.r, angle * DEG))),
      ]
    case 'ARC': {
      const start = e.a0 * DEG
      const half = ccwSweep(start, e.a1 * DEG) / 2
      return [
        grip('end', polar(e.c, e.r, start)),
        grip('end', polar(e.c, e.r, e.a1 * DEG)),
        grip('mid', polar(e.c, e.r, start + half)),
        grip('cen', e.c),
      ]
    }
    case 'ELLIPSE': {
      const { u, v } = ellipseAxes(e)
      return [
        grip('cen', e.c),
        ...[u, scaled(u, -1), v, scaled(v, -1)].map((axis) => grip('axis', plus(e.c, axis))),
      ]
    }
    case 'TEXT':
    case 'MTEXT':
    case 'INSERT':
    case 'POINT': {
      const second = 'p2' in e ? e.p2 : null
      return second ? [grip('ins', e.p), grip('ins', second)] : [grip('ins', e.p)]
    }
    case 'LEADER':
      return e.pts.map((point) => grip('vtx', point))
    case 'DIMENSION': {
      if (!e.def) return []
      const points = definitionPoints(e.def).map((point) => grip('def', point))
      return e.p && textHold(e.def) ? [...points, grip('text', e.p)] : points
    }
    case 'SPLINE':
    case 'SOLID':
    case '3DFACE':
    case 'HATCH':
    case 'MLEADER':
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

const grip = (kind: GripKind, { x, y }: Point): Grip => ({ x, y, kind })
function along({ p, dir }: { p: Point; dir: Point }, distance: number): Grip {
  return grip('dir', { x: p.x + dir.x * distance, y: p.y + dir.y * distance })
}

/** The points come first, then the middle of each segment. */
function pointGrip(line: Line, i: number): Grip {
  const { points } = line
  if (i < points.length) return grip('vtx', points[i])
  const [a, b] = segmentEnds(line, i - points.length)
  // A bulged one rises from its chord by half the chord times the bulge.
  const rise = (a.bulge ?? 0) / 2
  const x = (a.x + b.x) / 2 + (b.y - a.y) * rise
  const y = (a.y + b.y) / 2 + (a.x - b.x) * rise
  return { x, y, kind: 'seg' }
}

/** The points that a dimension can be reshaped by, in the order of their grips. */
export function definitionPoints(def: DimensionDefinition): Point[] {
  switch (def.kind) {
    case 'linear':
    case 'aligned':
      return [def.p1, def.p2, def.at].filter(Boolean)
    case 'angular':
      return [...def.l1, ...def.l2, def.at]
    case 'angular3':
      return [def.vertex, def.p1, def.p2, def.at].filter(Boolean)
    case 'radius':
    case 'diameter':
      return [def.center, def.p].filter(Boolean)
    case 'ordinate':
      return [def.feature, def.end].filter(Boolean)
    case 'arc':
    case 'jogged':
      return []
    default:
      return def satisfies never
  }
}

/** The point that moves with the text; radii and diameters have their text where their line puts it. */
export function textHold(def: DimensionDefinition): Point | null {
  return def.kind === 'ordinate' ? def.end : 'at' in def ? def.at : null
}

/** An edit replaces the entity, so what was worked out for one stays true. */
const knownGrips = new WeakMap<Entity, readonly Grip[]>()

/** As `gripsOf`, kept for an entity that is asked for again in every frame. */
function keptGripsOf(e: Entity): readonly Grip[] {
  let grips = knownGrips.get(e)
  if (!grips) {
    grips = gripsOf(e)
    knownGrips.set(e, grips)
  }
  return grips
}

/** One of `gripsOf`, without the others of a line that may have millions. */
export function gripAt(e: Entity, i: number): Grip | undefined {
  if (!isLong(e)) return keptGripsOf(e)[i]
  return i < gripCount(e) ? pointGrip(lineOf(e), i) : undefined
}

export function gripCount(e: Entity): number {
  if (e.type === 'LWPOLYLINE') return e.vertices.length + segmentCount(lineOf(e))
  return e.type === 'LEADER' ? e.pts.length : keptGripsOf(e).length
}

/**
 * Hands on the grips that may lie in `box`, in their order, until `visit` answers true. Where a long line has
 * many within a square of `apart`, one stands for them.
 */
export function visitGrips(
  e: Entity,
  box: Box,
  visit: (grip: Grip, i: number) => boolean,
  apart = 0,
): void {
  if (!isLong(e)) {
    keptGripsOf(e).some(visit)
    return
  }
  const line = lineOf(e)
  const count = gripCount(e)
  const runs = pointRuns(line).filter((run) => boxesTouch(run.box, box))
  for (const first of [0, line.points.length]) {
    for (const run of runs) {
      const to = longerSide(run.box) < apart ? run.from + 1 : run.to
      const end = Math.min(first + to, count)
      for (let i = first + run.from; i < end; i++) if (visit(pointGrip(line, i), i)) return
    }
  }
}
