/**
 * Points and distances as they are typed: absolute, relative with "@", polar with "<", a bare length
 * along the rubber band, a decimal comma when semicolons separate, feet and inches where a drawing is
 * measured in them. Angles follow the drawing's own zero direction and turning sense.
 */
import type { Header, Point } from '../model/types.ts'
import { DEG } from './matrix.ts'

/** How a drawing counts angles: its zero direction in radians, and 1 for clockwise. */
export type AngleBase = Pick<Header, 'angbase' | 'angdir'> | null | undefined

/** A point, a point at a typed distance along the rubber band, or a distance alone. */
export type TypedCoordinate =
  { x: number; y: number; distance?: number } | { x?: undefined; y?: undefined; distance: number }

/** $INSUNITS codes: those of today, and of US surveys. */
const INCHES = [1, 22]
const FEET = [2, 21]

const NUMBER = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?$/
const UNSIGNED = String.raw`(?:\d+(?:\.\d*)?|\.\d+)`
const FEET_AND_INCHES = new RegExp(
  String.raw`^([+-]?)(?:(${UNSIGNED})')?(?:-?(?:(${UNSIGNED})(?:-(\d+)/(\d+))?|(\d+)/(\d+))")?$`,
)

function parseNumber(token: string): number | null {
  const text = token.trim()
  if (!NUMBER.test(text)) return null
  const value = Number(text)
  return Number.isFinite(value) ? value : null
}

/** A length in drawing units. */
function parseLength(token: string, units: number): number | null {
  const plain = parseNumber(token)
  const isInFeet = FEET.includes(units)
  if (plain !== null || !(isInFeet || INCHES.includes(units))) return plain
  const match = FEET_AND_INCHES.exec(token.trim())
  if (!match) return null
  const [, sign, feet, inches, top, bottom, loneTop, loneBottom] = match
  if (feet === undefined && inches === undefined && loneTop === undefined) return null
  let value = 12 * Number(feet ?? 0) + Number(inches ?? 0)
  if (top !== undefined) value += Number(top) / Number(bottom)
  if (loneTop !== undefined) value += Number(loneTop) / Number(loneBottom)
  if (!Number.isFinite(value)) return null
  if (isInFeet) value /= 12
  return sign === '-' ? -value : value
}

/**
 * What was typed, or null when it is no coordinate. `last` is the point that relative entries start
 * from, `direction` that of the rubber band.
 */
export function parseCoordinate(
  text: string | null | undefined,
  last: Point = { x: 0, y: 0 },
  direction: Point | null = null,
  header: AngleBase = null,
  units = 0,
): TypedCoordinate | null {
  let typed = (text ?? '').trim()
  if (!typed) return null
  const relative = typed.startsWith('@')
  if (relative) typed = typed.slice(1)
  const from = relative ? last : { x: 0, y: 0 }

  const decimalComma = typed.includes(';')
  const parts = typed.split(decimalComma ? ';' : ',')
  if (parts.length > 3) return null
  if (parts.length > 1) {
    const lengths = parts.map((part) =>
      parseLength(decimalComma ? part.replace(',', '.') : part, units),
    )
    // A third coordinate has to be one, but drawings here are flat.
    if (lengths.includes(null)) return null
    const [x, y] = lengths as number[]
    return { x: from.x + x, y: from.y + y }
  }

  const polar = typed.split('<')
  if (polar.length === 2) {
    const distance = parseLength(polar[0], units)
    const degrees = parseNumber(polar[1])
    if (distance === null || degrees === null) return null
    const angle = angleToWorld(degrees, header) * DEG
    return { x: from.x + distance * Math.cos(angle), y: from.y + distance * Math.sin(angle) }
  }
  if (relative || polar.length > 2) return null

  const distance = parseLength(typed, units)
  if (distance === null) return null
  if (!direction || !Number.isFinite(direction.x) || !Number.isFinite(direction.y)) {
    return { distance }
  }
  const length = Math.hypot(direction.x, direction.y) || 1
  return {
    x: last.x + (distance * direction.x) / length,
    y: last.y + (distance * direction.y) / length,
    distance,
  }
}

/** A typed angle as one counter-clockwise from +X, both in degrees. */
export function angleToWorld(degrees: number, header?: AngleBase): number {
  return (header?.angbase ?? 0) / DEG + (header?.angdir === 1 ? -degrees : degrees)
}

/** A world angle in degrees as the drawing counts it, from 0 up to 360. */
export function angleFromWorld(degrees: number, header?: AngleBase): number {
  const fromBase = degrees - (header?.angbase ?? 0) / DEG
  const angle = (header?.angdir === 1 ? -fromBase : fromBase) % 360
  const positive = angle < 0 ? angle + 360 : angle
  // Rounding leaves north a hair short of a whole turn.
  return 360 - positive < 1e-9 ? 0 : positive || 0
}

/** The direction from `a` to `b` in degrees, as it is typed in the drawing. */
export function bearing(a: Point, b: Point, header?: AngleBase): number {
  return angleFromWorld(Math.atan2(b.y - a.y, b.x - a.x) / DEG, header)
}
