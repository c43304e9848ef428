/** Numbers, texts and outlines as SVG writes them. Y runs down there: every y is written negated. */
import { DEG, TAU } from '../geometry/matrix.ts'
import { arcPoint, type PathOps } from '../geometry/outlines/pathOps.ts'
import type { Rgb } from '../model/colors.ts'
import type { Point } from '../model/types.ts'
import { walkOps } from './walkOps.ts'

/** What follows the whole part of a number, by its ten-thousandths. */
const FRACTIONS = Array.from({ length: 10_000 }, (_, i) => String(i / 10_000).slice(1))

/**
 * To the nearest 0.0001, without zeros at the end. Most of a large document is numbers: put together from
 * known pieces they take a fraction of the time.
 */
export function decimal(value: number): string {
  const rounded = Math.round(value * 1e4)
  const size = Math.abs(rounded)
  if (!(size <= Number.MAX_SAFE_INTEGER)) return String(value)
  const whole = Math.floor(size / 1e4)
  const text = whole + FRACTIONS[size - whole * 1e4]
  return rounded < 0 ? `-${text}` : text
}

/** The length of something that must be seen: one too short for `decimal` keeps four digits of its own. */
export function length(value: number): string {
  const text = decimal(value)
  if (text !== '0' || !(value > 0)) return text
  const places = Math.min(100, 3 - Math.floor(Math.log10(value)))
  return value.toFixed(places).replace(/0+$/, '')
}

export const rgb = (color: Rgb): string => `rgb(${color.map(Math.round).join(',')})`

const ESCAPES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go
const NOT_IN_XML = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|\p{Surrogate}/gu

/** Text and attribute values; characters that XML has no place for are left out. */
export function xmlEscape(value: unknown): string {
  return String(value)
    .replace(NOT_IN_XML, '')
    .replace(/[&<>"']/g, (character) => ESCAPES[character])
}

/** Outlines as path data; `bad` counts the commands left out. */
export function svgPathData(
  ops: PathOps,
  counter?: { bad: number },
  origin: Point = { x: 0, y: 0 },
): string {
  const parts: string[] = []
  const at = (p: Point): string => `${decimal(p.x - origin.x)} ${decimal(origin.y - p.y)}`
  const skipped = walkOps(ops, {
    moveTo: (x, y) => parts.push(`M${at({ x, y })}`),
    lineTo: (x, y) => parts.push(`L${at({ x, y })}`),
    close: () => parts.push('Z'),
    arc(arc, p0, p1) {
      const { rx, ry, rot, t0, sweep } = arc
      const shape = `${decimal(rx)} ${decimal(ry)} ${decimal(-rot / DEG)}`
      const turn = sweep > 0 ? 0 : 1
      const isLarge = Math.abs(sweep) > Math.PI
      // An arc can't end where it starts: it would not be drawn.
      if (Math.abs(sweep) >= TAU - 1e-9 || (isLarge && at(p0) === at(p1))) {
        const half = arcPoint(arc, t0 + sweep / 2)
        parts.push(`A${shape} 0 ${turn} ${at(half)}`, `A${shape} 0 ${turn} ${at(p1)}`)
      } else parts.push(`A${shape} ${isLarge ? 1 : 0} ${turn} ${at(p1)}`)
    },
  })
  if (counter) counter.bad += skipped
  return parts.join('')
}
