/**
 * From the pointer to the point a tool receives. An object snap wins; then a tracking line, where it meets the
 * line of ortho or polar through the last point; otherwise the grid, and then ortho or polar alone.
 */
import { dist } from '../../src/core/geometry/matrix.ts'
import type { Point } from '../../src/core/model/types.ts'
import { findSnap, type SnapResult } from '../../src/core/pick/snaps.ts'
import {
  keptLine,
  keptTo,
  orthoPoint,
  polarPoint,
  resolveTracking,
  trackAngles,
} from '../../src/core/pick/tracking.ts'
import { snapToGrid } from '../../src/core/scene/draw/draftingGrid.ts'
import type { Viewport } from './viewport.ts'

export interface Resolved {
  /** What a tool receives. */
  p: Point
  /** The pointer itself. */
  raw: Point
  /** The snap that decided `p`. */
  marker: SnapResult | null
  /** The grid point, when it is what `p` became. */
  grid: Point | null
}

const POLAR_TOLERANCE = 5

/** Where the lines begin that ortho and polar keep the pointer to. */
export function keptFrom({ tool, lastPoint }: Viewport): Point | null {
  return tool?.ignoresOrtho ? null : lastPoint
}

export function resolvePoint(vp: Viewport, sx: number, sy: number, snap: boolean): Resolved {
  const { settings } = vp
  const lastPoint = keptFrom(vp)
  const raw = vp.toWorld(sx, sy)
  vp.dropLostTracking()
  const marker = snap && vp.index ? snapAt(vp, raw, lastPoint) : null
  if (marker) return { p: { x: marker.x, y: marker.y }, raw, marker, grid: null }

  const usesGrid = settings.gridSnap && vp.tool?.tracks === true
  const grid = usesGrid ? snapToGrid(raw, vp.gridSnapSpacing()) : null
  let p = grid ?? raw
  if (lastPoint && settings.ortho) {
    p = orthoPoint(lastPoint, p)
  } else if (lastPoint && settings.polar) {
    const { polarStep, polarExtra } = settings
    const { x, y } = polarPoint(lastPoint, p, polarStep, POLAR_TOLERANCE, polarExtra)
    p = { x, y }
  }
  const isOnGrid = grid !== null && p.x === grid.x && p.y === grid.y
  return { p, raw, marker: null, grid: isOnGrid ? grid : null }
}

/** Its first corner closes an outline being drawn, unless an end in the drawing is nearer. */
function orClosing({ tool, settings, tolWorld }: Viewport, raw: Point, found: SnapResult | null) {
  const start = tool?.closingPoint
  if (!start || !settings.kinds.has('end')) return found
  const reach = found?.kind === 'end' ? dist(found, raw) : tolWorld
  return dist(start, raw) < reach ? { x: start.x, y: start.y, kind: 'end' as const } : found
}

function snapAt(vp: Viewport, raw: Point, base: Point | null): SnapResult | null {
  const { settings, lastPoint, parallel, tolWorld } = vp
  const { kinds, polar, polarStep, polarExtra } = settings
  const inDrawing = findSnap(vp.index, raw, tolWorld, {
    kinds,
    from: lastPoint,
    parallel: lastPoint && kinds.has('par') ? parallel?.dir : null,
  })
  const found = orClosing(vp, raw, inDrawing)
  const tracked = resolveTracking(found, vp.acquired, raw, tolWorld, {
    otrack: settings.otrack,
    ext: kinds.has('ext'),
    angles: trackAngles(polar, polarStep, polarExtra),
  })
  if (!tracked || tracked === found || !base || !(settings.ortho || polar)) return tracked
  const kept = keptLine(base, raw, settings)
  return kept ? keptTo(kept, tracked, raw) : tracked
}
