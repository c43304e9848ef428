/**
 * Exact points where no object snap lies: on lines through acquired points, on the extension of lines and
 * arcs, and at polar or right angles from the last point. Angles are degrees counter-clockwise.
 */
import { type AngleBase, angleFromWorld } from '../geometry/coordinates.ts'
import { ccwSweep, DEG, dist, inTurn, normAngle, TAU } from '../geometry/matrix.ts'
import { segArcIntersect } from '../geometry/primitives.ts'
import { polar } from '../geometry/vectors.ts'
import type { Entity, Point } from '../model/types.ts'
import type { SnapKind } from './snapModes.ts'
import type { SnapResult, TrackingLine } from './snaps.ts'

/** Where a line or arc goes on beyond one of its ends, `from`. */
export type ExtensionPath =
  | { from: Point; dir: Point; c?: undefined }
  | {
      from: Point
      dir?: undefined
      c: Point
      r: number
      /** Radians. */
      a0: number
      sweep: number
      /** It leaves from the end of the arc, not from its start. */
      ccw: boolean
    }

export interface AcquiredPoint {
  at: Point
  /** Only for an end acquired for the extension snap, with the entity it belongs to. */
  path?: ExtensionPath
  id?: number
}

const MAX_ACQUIRED = 7

/** The kinds whose points may be acquired. */
export const ACQUIRE_KINDS: ReadonlySet<SnapKind> = new Set([
  'end',
  'mid',
  'cen',
  'gcen',
  'node',
  'quad',
  'int',
  'ins',
  'per',
  'tan',
] as const)

/** The ends of a LINE or ARC and how each goes on. */
export function extensionEnds(e: Entity): { at: Point; path: ExtensionPath }[] {
  if (e.type === 'LINE') {
    const length = dist(e.p1, e.p2)
    if (!(length > 0)) return []
    const x = (e.p2.x - e.p1.x) / length
    const y = (e.p2.y - e.p1.y) / length
    return [
      { at: copied(e.p1), path: { from: copied(e.p1), dir: { x: -x, y: -y } } },
      { at: copied(e.p2), path: { from: copied(e.p2), dir: { x, y } } },
    ]
  }
  if (e.type !== 'ARC' || !(e.r > 0)) return []
  const a0 = e.a0 * DEG
  const sweep = ccwSweep(a0, e.a1 * DEG)
  if (sweep >= TAU - 1e-12) return []
  return [false, true].map((ccw) => {
    const from = polar(e.c, e.r, ccw ? a0 + sweep : a0)
    return { at: copied(from), path: { from, c: copied(e.c), r: e.r, a0, sweep, ccw } }
  })
}

const copied = ({ x, y }: Point): Point => ({ x, y })

/** `p` moved onto the path, when that is beyond the end and at most `tol` away. */
function extensionPoint(path: ExtensionPath, p: Point, tol: number): Point | null {
  if (!path.c) {
    const { from, dir } = path
    const t = (p.x - from.x) * dir.x + (p.y - from.y) * dir.y
    const q = { x: from.x + t * dir.x, y: from.y + t * dir.y }
    return t > 0 && dist(q, p) <= tol ? q : null
  }
  const { c, r, a0, sweep } = path
  const d = dist(c, p)
  if (!(d > 0 && Math.abs(d - r) <= tol)) return null
  const angle = Math.atan2(p.y - c.y, p.x - c.x)
  const t = normAngle(angle - a0)
  return t > sweep + 1e-9 && t < TAU - 1e-9 ? polar(c, r, angle) : null
}

/** More tracking lines through one point than a person could use. */
const MAX_ANGLES = 3600

/** The angles of the tracking lines through each acquired point, ascending. */
export function trackAngles(
  isPolar: boolean,
  step: number,
  extra: readonly number[] = [],
): number[] {
  const angles = new Set([0, 90])
  if (isPolar) {
    const rounded = (angle: number): number => Number(angle.toFixed(9))
    const count = step > 0 ? Math.min(MAX_ANGLES, Math.ceil((180 - 1e-9) / step)) : 0
    for (let i = 0; i < count; i++) angles.add(rounded(i * step))
    for (const angle of extra) angles.add(rounded(((angle % 180) + 180) % 180))
  }
  return [...angles].sort((a, b) => a - b)
}

/** The unit direction of an angle; exact along the axes. */
function direction(deg: number): Point {
  const turned = inTurn(deg)
  if (turned % 90 === 0) {
    return [
      { x: 1, y: 0 },
      { x: 0, y: 1 },
      { x: -1, y: 0 },
      { x: 0, y: -1 },
    ][turned / 90]
  }
  return { x: Math.cos(deg * DEG), y: Math.sin(deg * DEG) }
}

/** `p` moved onto the line through `from`: `d` away from it, `t` along it. */
function projectOnTrack(
  from: Point,
  deg: number,
  p: Point,
): Point & { d: number; t: number; dir: Point } {
  const dir = direction(deg)
  const t = (p.x - from.x) * dir.x + (p.y - from.y) * dir.y
  const foot = { x: from.x + t * dir.x, y: from.y + t * dir.y }
  return { ...foot, d: dist(foot, p), t, dir }
}

/** Where two lines cross, each given by a point and an angle. */
function trackIntersection(a: Point, da: number, b: Point, db: number): Point | null {
  const u = direction(da)
  const v = direction(db)
  const den = u.x * v.y - u.y * v.x
  if (Math.abs(den) < 1e-12) return null
  const s = ((b.x - a.x) * v.y - (b.y - a.y) * v.x) / den
  return { x: a.x + s * u.x, y: a.y + s * u.y }
}

export interface TrackingOptions {
  otrack?: boolean
  ext?: boolean
  angles?: readonly number[]
}

/** The crossing of two tracking lines near `p`, or else the nearest tracking or extension line. */
export function trackingSnap(
  acquired: readonly AcquiredPoint[],
  p: Point,
  tol: number,
  { otrack = false, ext = false, angles = [0, 90] }: TrackingOptions = {},
): SnapResult | null {
  let best: SnapResult | null = null
  let least = Infinity
  const offer = (result: SnapResult, distance: number): void => {
    if (distance >= least) return
    least = distance
    best = result
  }
  if (otrack) {
    const lines = acquired.flatMap(({ at }) =>
      angles.map((deg) => ({ at, deg, foot: projectOnTrack(at, deg, p) })),
    )
    const near = lines.filter(({ foot }) => foot.d <= tol)
    const crossing = nearestCrossing(near, p, tol)
    if (crossing) return crossing
    for (const { at, deg, foot } of near) {
      if (Math.abs(foot.t) <= 1e-12) continue
      offer({ ...along('track', at, foot), deg }, foot.d)
    }
  }
  if (ext) {
    for (const { path } of acquired) {
      const q = path && extensionPoint(path, p, tol)
      if (!q) continue
      const result: SnapResult = { ...along('ext', path.from, q), path }
      if (path.c) delete result.track
      offer(result, dist(q, p))
    }
  }
  return best
}

function nearestCrossing(
  lines: readonly { at: Point; deg: number }[],
  p: Point,
  tol: number,
): SnapResult | null {
  let best: SnapResult | null = null
  let least = Infinity
  lines.forEach((a, i) => {
    for (const b of lines.slice(i + 1)) {
      const q = a.at === b.at ? null : trackIntersection(a.at, a.deg, b.at, b.deg)
      const distance = q ? dist(q, p) : Infinity
      if (!q || distance > tol || distance >= least) continue
      least = distance
      const line = ({ at, deg }: { at: Point; deg: number }): TrackingLine => ({ from: at, deg })
      best = { x: q.x, y: q.y, kind: 'trackint', lines: [line(a), line(b)] }
    }
  })
  return best
}

/** A result at `q` on a straight path from `from`. */
function along(kind: 'track' | 'ext', from: Point, q: Point): SnapResult {
  const length = dist(from, q)
  const result: SnapResult = {
    x: q.x,
    y: q.y,
    kind,
    from,
    dist: length,
    angle: angleTo(from, q),
  }
  if (length > 0) {
    result.track = { from, dir: { x: (q.x - from.x) / length, y: (q.y - from.y) / length } }
  }
  return result
}

/** 0 up to 360. */
function angleTo(from: Point, q: Point): number {
  const angle = Math.atan2(q.y - from.y, q.x - from.x) / DEG
  return inTurn(angle)
}

/** An object snap under the pointer wins over every tracking line. */
export function resolveTracking(
  osnap: SnapResult | null,
  acquired: readonly AcquiredPoint[],
  p: Point,
  tol: number,
  options: TrackingOptions = {},
): SnapResult | null {
  if (osnap || !acquired.length) return osnap
  return trackingSnap(acquired, p, tol, options)
}

/** Acquires a point, or releases it when it was acquired before. */
export function toggleAcquired(
  list: readonly AcquiredPoint[],
  candidate: AcquiredPoint,
  eps = 1e-9,
): AcquiredPoint[] {
  const others = list.filter(({ at }) => dist(at, candidate.at) > eps)
  return others.length < list.length ? others : [...list, candidate].slice(-MAX_ACQUIRED)
}

/** Drops the points of entities that are gone; the same list when none are. */
export function pruneAcquired(
  list: AcquiredPoint[],
  exists: (id: number) => boolean,
): AcquiredPoint[] {
  const left = list.filter(({ id }) => id === undefined || exists(id))
  return left.length < list.length ? left : list
}

/** What the tooltip of a tracking or extension point says, its angles as the drawing counts them. */
export function trackLabel(
  result: SnapResult,
  fmt: (value: number) => string = (value) => String(Number(value.toFixed(4))),
  header?: AngleBase,
): string {
  const angle = (degrees: number) => `${fmt(angleFromWorld(degrees, header))}°`
  if (result.lines) {
    const [a, b] = result.lines
    return `Tracking: <${angle(a.deg)}, <${angle(b.deg)}`
  }
  const name = result.kind === 'ext' ? 'Extension' : 'Tracking'
  return `${name}: ${fmt(result.dist ?? 0)} < ${angle(result.angle ?? 0)}`
}

/** `p` turned about `base` to the nearest polar angle, when that is at most `tolDeg` away. */
export function polarPoint(
  base: Point,
  p: Point,
  stepDeg: number,
  tolDeg = 5,
  extra: readonly number[] = [],
): Point & { angle: number; snapped: boolean } {
  const angle = angleTo(base, p)
  const d = dist(base, p)
  const free = { x: p.x, y: p.y, angle, snapped: false }
  if (!(d > 0 && stepDeg > 0)) return free
  let nearest = Math.round(angle / stepDeg) * stepDeg
  for (const other of extra) {
    const difference = inTurn(other - angle + 180) - 180
    if (Math.abs(difference) < Math.abs(angle - nearest)) nearest = angle + difference
  }
  if (Math.abs(angle - nearest) > tolDeg) return free
  const snapped = inTurn(nearest)
  const { x, y } = direction(snapped)
  return { x: base.x + d * x, y: base.y + d * y, angle: snapped, snapped: true }
}

/** `p` moved onto the horizontal or vertical through `base`, whichever it lies nearer to. */
export function orthoPoint(base: Point, p: Point): Point {
  const isHorizontal = Math.abs(p.x - base.x) >= Math.abs(p.y - base.y)
  return isHorizontal ? { x: p.x, y: base.y } : { x: base.x, y: p.y }
}

/** The line through `base` that ortho or polar keeps `p` to; null where polar leaves it free. */
export function keptLine(
  base: Point,
  p: Point,
  { ortho, polarStep, polarExtra }: { ortho: boolean; polarStep: number; polarExtra: number[] },
): TrackingLine | null {
  if (ortho) return { from: base, deg: orthoPoint(base, p).y === base.y ? 0 : 90 }
  const { angle, snapped } = polarPoint(base, p, polarStep, undefined, polarExtra)
  return snapped ? { from: base, deg: angle % 180 } : null
}

/**
 * Moves a point found on tracking or extension lines along them to the line that it is kept to. Null where
 * they don't meet, or only farther from the pointer `p` than that line begins.
 */
export function keptTo(kept: TrackingLine, found: SnapResult, p: Point): SnapResult | null {
  const { from, deg } = kept
  const { d, t, dir } = projectOnTrack(from, deg, found)
  if (d <= 1e-9 * Math.abs(t)) return found
  let best: SnapResult | null = null
  let least = dist(from, p)
  const offer = (result: SnapResult): void => {
    if (!(dist(result, p) <= least)) return
    least = dist(result, p)
    best = result
  }
  const { path } = found
  if (path?.c) {
    const ahead = { x: from.x + dir.x, y: from.y + dir.y }
    for (const q of segArcIntersect(from, ahead, { ...path, a0: 0, sweep: TAU }, true)) {
      if (!extensionPoint(path, q, 1e-6 * path.r)) continue
      offer({ ...along('ext', path.from, q), path, track: undefined })
    }
    return best
  }
  const lines = found.lines ?? [{ from: found.from!, deg: found.deg ?? found.angle! }]
  for (const line of lines) {
    const q = trackIntersection(line.from, line.deg, from, deg)
    if (!q || (path && !extensionPoint(path, q, Infinity))) continue
    offer({ ...q, kind: 'trackint', lines: [line, kept] })
  }
  return best
}
