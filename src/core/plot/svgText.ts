/** Colours, texts and outlines as SVG writes them. Y runs down there: every y is written negated. */
import { DEG, TAU } from '../geometry/matrix.ts'
import { arcPoint, type PathOps } from '../geometry/outlines/pathOps.ts'
import type { Rgb } from '../model/colors.ts'
import type { Point } from '../model/types.ts'
import { SOFT_HYPHEN } from '../text/plainText.ts'
import { decimal } from './decimals.ts'
import { walkOps } from './walkOps.ts'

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

/**
 * Text and attribute values. Characters that XML has no place for are left out, and soft hyphens, which some
 * programs would show.
 */
export function xmlEscape(value: unknown): string {
  return String(value)
    .replace(NOT_IN_XML, '')
    .replaceAll(SOFT_HYPHEN, '')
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
