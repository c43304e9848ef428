/** The kinds of dimension with a straight dimension line or leader. */
import { DEG, dist, mid } from '../geometry/matrix.ts'
import { along, cross, direction, dot, leftOf, minus } from '../geometry/vectors.ts'
import type { DimensionDefinition, Point } from '../model/types.ts'
import {
  type Measured,
  readable,
  roundingAt,
  type Sketch,
  type TextPlacement,
  towards,
} from './sketch.ts'
import { lengthText, onOneSide } from './text.ts'
import { numberOf } from './variables.ts'

export type Definition<Kind extends DimensionDefinition['kind']> = Extract<
  DimensionDefinition,
  { kind: Kind }
>

/** A length as measured (times DIMLFAC) and as shown, with the sign of its kind in front. */
export function measuredLength(
  sketch: Sketch,
  length: number,
  def: DimensionDefinition,
  sign = '',
): { measurement: number; text: string } {
  const { style } = sketch
  const measurement = length * (numberOf(style, 'DIMLFAC', 1) || 1)
  return { measurement, text: lengthText(measurement, sign, style, def.text) }
}

/**
 * How far text interrupts a dimension line along `t` to either side of its middle: not at all beside the line.
 * What stays level is only beside a line that is nearly level, too.
 */
function halfBreak(sketch: Sketch, text: string, t: Point, inside: boolean): number {
  const { textAside, textGap } = sketch
  const { width, height } = sketch.roomFor(text)
  const baseline = direction(sketch.textAngle(t, inside))
  const [ahead, across] = [Math.abs(dot(baseline, t)), Math.abs(cross(baseline, t))]
  const isBeside = textAside && (across * width) / 2 <= ahead * textGap + 1e-6 * height
  if (isBeside || !text) return 0
  return Math.min((width / 2 + textGap) / ahead, (height / 2 + textGap) / across)
}

/**
 * The dimension line between two points with its arrows, the line broken around text that stands in
 * it. Where arrows (and text) don't fit between the points, the arrows point in from outside.
 */
function dimensionLine(
  sketch: Sketch,
  d1: Point,
  d2: Point,
  text: string,
  arrows: readonly [boolean, boolean] = [true, true],
): TextPlacement {
  const { arrowSize, textGap } = sketch
  const length = dist(d1, d2)
  const t = towards(d1, d2)
  const back = { x: -t.x, y: -t.y }
  const needed = 2 * (arrowSize + halfBreak(sketch, text, t, true))
  // A dimension exactly as long as that must look the same whenever it is built again.
  const fits = length >= needed - roundingAt(d1)
  const half = halfBreak(sketch, text, t, fits)

  const justified = numberOf(sketch.style, 'DIMJUST', 0)
  const fromEnd = 2 * arrowSize + (half ? half - textGap : sketch.roomFor(text).width / 2)
  let textAt = mid(d1, d2)
  if (justified === 1 || justified === 3) textAt = along(d1, t, fromEnd)
  else if (justified === 2 || justified === 4) textAt = along(d2, t, -fromEnd)
  const placement = sketch.placeText(text, textAt, t, fits)
  if (half) placement.mid = textAt

  const a = fits ? d1 : along(d1, t, -2 * arrowSize)
  const b = fits ? d2 : along(d2, t, 2 * arrowSize)
  if (fits || sketch.isOn('DIMTOFL')) {
    if (!half) sketch.line(a, b)
    else {
      const middle = dot(minus(placement.mid, a), t)
      if (middle - half > 0) sketch.line(a, along(a, t, middle - half))
      if (middle + half < dist(a, b)) sketch.line(along(a, t, middle + half), b)
    }
  }
  if (!fits) {
    sketch.line(a, d1)
    sketch.line(d2, b)
  }
  if (arrows[0]) sketch.arrow(0, d1, fits ? back : t)
  if (arrows[1]) sketch.arrow(1, d2, fits ? t : back)
  return placement
}

export function drawLinear(sketch: Sketch, def: Definition<'linear' | 'aligned'>): Measured {
  const { p1, p2, at } = def
  const u = def.kind === 'linear' ? direction((def.angle ?? 0) * DEG) : towards(p1, p2)
  const { measurement, text } = measuredLength(sketch, Math.abs(dot(minus(p2, p1), u)), def)
  const onLine = (p: Point) => along(at, u, dot(minus(p, at), u))
  const [d1, d2] = [onLine(p1), onLine(p2)]
  const n = leftOf(u)
  for (const [p, d] of [
    [p1, d1],
    [p2, d2],
  ]) {
    const height = dot(minus(at, p), n)
    if (Math.abs(height) < roundingAt(p)) continue
    const sign = Math.sign(height)
    sketch.extensionLine(along(p, n, sign * sketch.originGap), along(d, n, sign * sketch.beyond))
  }
  return { measurement, text, placement: dimensionLine(sketch, d1, d2, text), P10: d2 }
}

export function drawRadius(sketch: Sketch, def: Definition<'radius' | 'diameter'>): Measured {
  const { center, p } = def
  const isRadius = def.kind === 'radius'
  const radius = dist(center, p)
  const from = isRadius ? center : { x: 2 * center.x - p.x, y: 2 * center.y - p.y }
  const length = isRadius ? radius : 2 * radius
  const { measurement, text } = measuredLength(sketch, length, def, isRadius ? 'R' : 'Ø')
  const placement = dimensionLine(sketch, from, p, text, [!isRadius, true])
  return { measurement, text, placement, P10: from }
}

/** The radius of a curve whose centre is far away, drawn from a centre put nearer, with a zig-zag. */
export function drawJogged(sketch: Sketch, def: Definition<'jogged'>): Measured {
  const { center, chord, override } = def
  const w = towards(center, chord)
  const n = leftOf(w)
  const onRadius = (p: Point) => along(center, w, dot(minus(p, center), w))
  const given = def.jogAngle ?? 0
  const jogAngle = given > 1e-6 && given < Math.PI - 1e-6 ? given : Math.PI / 4
  const sideways = dot(minus(override, center), n)
  const halfJog = Math.abs(sideways / Math.tan(jogAngle)) / 2
  const jog = onRadius(def.jog)
  const jogStart = along(jog, w, halfJog)
  const jogEnd = along(along(jog, w, -halfJog), n, sideways)

  const textFoot = onRadius(def.at)
  const textOutside = dot(minus(textFoot, chord), w) > 0
  sketch.line(textOutside ? textFoot : chord, jogStart)
  sketch.line(jogStart, jogEnd)
  sketch.line(jogEnd, override)
  sketch.arrow(1, chord, w)

  // The text may only move sideways: its middle is what a file keeps of `at`, and a text that moved
  // along the line would wander off a little further with every rebuild.
  const { measurement, text } = measuredLength(sketch, dist(center, chord), def, 'R')
  const { mid: textMid, rot } = sketch.placeText(text, textFoot, w)
  const placement = { mid: along(textFoot, n, dot(minus(textMid, textFoot), n)), rot }
  return { measurement, text, placement, P10: center }
}

export function drawOrdinate(sketch: Sketch, def: Definition<'ordinate'>): Measured {
  const { feature, end, xType } = def
  const origin = def.origin ?? { x: 0, y: 0 }
  const xAxis = direction((def.direction ?? 0) * DEG)
  const yAxis = leftOf(xAxis)
  // The leader runs across the axis that is measured along.
  const [measured, leader] = xType ? [xAxis, yAxis] : [yAxis, xAxis]
  const signed = dot(minus(feature, origin), measured)
  const value = def.isUnsigned ? Math.abs(signed) : signed
  const { measurement, text: ownText } = measuredLength(sketch, value, def)
  const text = onOneSide(ownText)

  /** A point from the feature: along the leader, then to its side. */
  const at = (ahead: number, aside: number): Point =>
    along(along(feature, leader, ahead), measured, aside)
  const v = minus(end, feature)
  const [ahead, aside] = [dot(v, leader), dot(v, measured)]
  const sign = ahead < 0 ? -1 : 1
  const start = sign * Math.min(sketch.originGap, Math.abs(ahead))
  if (Math.abs(aside) < roundingAt(feature)) sketch.line(at(start, 0), at(ahead, 0))
  else {
    const middle = (start + ahead) / 2
    const halfJog = (sign * Math.min(sketch.arrowSize, Math.abs(ahead - start) / 3)) / 2
    sketch.line(at(start, 0), at(middle - halfJog, 0))
    sketch.line(at(middle - halfJog, 0), at(middle + halfJog, aside))
    sketch.line(at(middle + halfJog, aside), at(ahead, aside))
  }

  const rot = sketch.isOn('DIMTIH') ? 0 : readable(Math.atan2(leader.y, leader.x))
  const baseline = direction(rot)
  const { width, height } = sketch.roomFor(text)
  const extent =
    Math.abs(dot(leader, baseline)) * width + Math.abs(cross(leader, baseline)) * height
  const textMid = at(ahead + sign * (extent / 2 + sketch.textGap), aside)
  return { measurement, text, placement: { mid: textMid, rot: rot / DEG }, P10: origin }
}
