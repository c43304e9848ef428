/** The kinds of dimension with a dimension arc: angles and arc lengths. */
import { dist, normAngle, roundOff, TAU } from '../geometry/matrix.ts'
import { along, angleOf, direction, dot, minus } from '../geometry/vectors.ts'
import { CodedError } from '../model/errors.ts'
import type { Point } from '../model/types.ts'
import { type Measured, roundingAt, type Sketch } from './sketch.ts'
import { type Definition, measuredLength } from './straight.ts'
import { angleText } from './text.ts'

/** One side of the measured angle: its direction, and the measured points that lie along it. */
interface Ray {
  angle: number
  points: Point[]
}

/** The measured angle, counter-clockwise from `start`. */
export interface Sector {
  center: Point
  start: number
  sweep: number
  rays: [Ray, Ray]
}

/** Of the two angles between the directions to `p1` and `p2`, the one that holds `at`. */
export function sectorAround(center: Point, p1: Point, p2: Point, at: Point): Sector {
  const first: Ray = { angle: angleOf(center, p1), points: [p1] }
  const second: Ray = { angle: angleOf(center, p2), points: [p2] }
  const sweep = normAngle(second.angle - first.angle)
  if (normAngle(angleOf(center, at) - first.angle) <= sweep) {
    return { center, start: first.angle, sweep, rays: [first, second] }
  }
  return { center, start: second.angle, sweep: TAU - sweep, rays: [second, first] }
}

/** Of the four angles where two lines cross, the one that holds `at`. */
function sectorBetweenLines(def: Definition<'angular'>): Sector {
  const center = crossing(def.l1, def.l2)
  if (!center) throw new CodedError('angular dimension: the lines are parallel', 'GEOMETRY')
  const halfLines = [def.l1, def.l2]
    .flatMap((points) => {
      const angle = angleOf(points[0], points[1])
      return [angle, angle + Math.PI].map((a) => ({ angle: normAngle(a), points }))
    })
    .sort((a, b) => a.angle - b.angle)
  const between = (i: number): Sector => {
    const rays: [Ray, Ray] = [halfLines[i], halfLines[(i + 1) % 4]]
    const start = rays[0].angle
    return { center, start, sweep: normAngle(rays[1].angle - start), rays }
  }
  const atAngle = angleOf(center, def.at)
  const sectors = [0, 1, 2, 3].map(between)
  return (
    sectors.find(
      ({ start, sweep, rays }) =>
        normAngle(atAngle - start) <= sweep && rays[0].points !== rays[1].points,
    ) ?? sectors[0]
  )
}

function crossing([a, b]: [Point, Point], [c, d]: [Point, Point]): Point | null {
  const [r, s] = [minus(b, a), minus(d, c)]
  const cross = r.x * s.y - r.y * s.x
  const lengths = [Math.hypot(r.x, r.y), Math.hypot(s.x, s.y)]
  // Far from the origin the directions themselves carry the rounding of the coordinates.
  const rounding = Math.max(...[a, b, c, d].map(roundOff))
  if (Math.abs(cross) <= 1e-12 * lengths[0] * lengths[1] + rounding * (lengths[0] + lengths[1])) {
    return null
  }
  const t = ((c.x - a.x) * s.y - (c.y - a.y) * s.x) / cross
  return { x: a.x + t * r.x, y: a.y + t * r.y }
}

/** The dimension arc's arrows, and the text at its middle. */
function arrowsAndText(sketch: Sketch, sector: Sector, radius: number, text: string) {
  const { center, start, sweep } = sector
  const end = start + sweep
  const tip = (angle: number) => along(center, direction(angle), radius)
  sketch.arrow(0, tip(start), { x: Math.sin(start), y: -Math.cos(start) })
  sketch.arrow(1, tip(end), { x: -Math.sin(end), y: Math.cos(end) })
  const middle = start + sweep / 2
  return sketch.placeText(text, tip(middle), direction(middle + Math.PI / 2))
}

export function drawAngular(sketch: Sketch, def: Definition<'angular' | 'angular3'>): Measured {
  const sector =
    def.kind === 'angular'
      ? sectorBetweenLines(def)
      : sectorAround(def.vertex, def.p1, def.p2, def.at)
  const { center, start, sweep } = sector
  const radius = dist(center, def.at)
  const rounding = roundingAt(center)
  sketch.arc(center, radius, start, sweep)
  for (const ray of sector.rays) {
    const w = direction(ray.angle)
    const distances = ray.points.map((p) => dot(minus(p, center), w))
    const far = Math.max(...distances)
    if (far <= -rounding) continue
    // A line that runs through the centre is already there from the centre on.
    const near = Math.max(0, Math.min(...distances))
    const line = (from: number, to: number) =>
      sketch.extensionLine(along(center, w, from), along(center, w, to))
    if (radius > far + rounding) line(far + sketch.originGap, radius + sketch.beyond)
    else if (radius < near - rounding) line(near - sketch.originGap, radius - sketch.beyond)
  }
  const text = angleText(sweep, sketch.style, def.text)
  return {
    measurement: sweep,
    text,
    placement: arrowsAndText(sketch, sector, radius, text),
    P10: def.kind === 'angular' ? def.l2[1] : def.at,
  }
}

export function drawArcLength(sketch: Sketch, def: Definition<'arc'>): Measured {
  const { center, at } = def
  const sector = sectorAround(center, def.p1, def.p2, at)
  const { start, sweep } = sector
  const measured = dist(center, def.p1)
  const radius = dist(center, at)
  // Short arcs have parallel extension lines, and the dimension arc runs from the one to the other.
  const isShort = sweep < Math.PI / 2 - 1e-9
  const aside = measured * Math.sin(sweep / 2)
  const half = isShort && aside < radius ? Math.asin(aside / radius) : sweep / 2
  const drawn = { ...sector, start: start + sweep / 2 - half, sweep: 2 * half }
  sketch.arc(center, radius, drawn.start, drawn.sweep)

  const line = (from: Point, w: Point, length: number) => {
    if (Math.abs(length) <= roundingAt(center)) return
    const sign = length < 0 ? -1 : 1
    sketch.extensionLine(
      along(from, w, sign * sketch.originGap),
      along(from, w, length + sign * sketch.beyond),
    )
  }
  const bisector = direction(start + sweep / 2)
  for (const angle of [start, start + sweep]) {
    const w = direction(angle)
    const arcEnd = along(center, w, measured)
    if (isShort) {
      const root = radius * radius - aside * aside
      if (root >= 0) line(arcEnd, bisector, Math.sqrt(root) - measured * Math.cos(sweep / 2))
    } else line(arcEnd, w, radius - measured)
  }
  const { measurement, text } = measuredLength(sketch, measured * sweep, def, '⌒')
  const placement = arrowsAndText(sketch, drawn, radius, text)
  return { measurement, text, placement, P10: at }
}
