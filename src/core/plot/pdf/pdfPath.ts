/** Outlines as the path operators of a page. */
import { type ArcShape, arcPoint, type PathOps } from '../../geometry/outlines/pathOps.ts'
import type { Point } from '../../model/types.ts'
import { walkOps } from '../walkOps.ts'
import type { Placement } from './placement.ts'
import { coordinate, MAX_REAL } from './syntax.ts'

export interface PdfPath {
  /** Empty where nothing could be written. */
  operators: string
  /** How many commands were left out for numbers that have no place on the page. */
  bad: number
}

export function pdfPath(ops: PathOps, { k, ox, oy }: Placement): PdfPath {
  let operators = ''
  let bad = 0
  let isOpen = false
  /** A finite point can still land beyond all numbers. */
  const add = (x: number, y: number, operator: string): void => {
    const px = ox + x * k
    const py = oy + y * k
    if (Math.abs(px) <= MAX_REAL && Math.abs(py) <= MAX_REAL) {
      operators += `${coordinate(px)} ${coordinate(py)} ${isOpen ? operator : 'm'}\n`
      isOpen = true
    } else {
      bad++
      isOpen = false
    }
  }
  const skipped = walkOps(ops, {
    moveTo: (x, y) => add(x, y, 'm'),
    lineTo: (x, y) => add(x, y, 'l'),
    close() {
      if (isOpen) operators += 'h\n'
    },
    arc(arc, start) {
      if (!isOpen) add(start.x, start.y, 'm')
      const curves = isOpen ? arcCurves(arc, k, ox, oy) : null
      if (curves !== null) operators += curves
      else {
        bad++
        isOpen = false
      }
    },
  })
  return { operators, bad: bad + skipped }
}

/** At most a quarter turn to a curve: the eye can't tell it from an arc. Null when the arc reaches too far. */
function arcCurves(arc: ArcShape, k: number, ox: number, oy: number): string | null {
  const { t0, sweep } = arc
  const count = Math.max(1, Math.ceil(Math.abs(sweep) / (Math.PI / 2) - 1e-9))
  const step = sweep / count
  const reach = (4 / 3) * Math.tan(step / 4)
  let curves = ''
  let from = arcPoint(arc, t0)
  for (let i = 0; i < count; i++) {
    const start = t0 + i * step
    const to = arcPoint(arc, start + step)
    const leaving = slope(arc, start)
    const arriving = slope(arc, start + step)
    const numbers = [
      ox + (from.x + reach * leaving.x) * k,
      oy + (from.y + reach * leaving.y) * k,
      ox + (to.x - reach * arriving.x) * k,
      oy + (to.y - reach * arriving.y) * k,
      ox + to.x * k,
      oy + to.y * k,
    ]
    if (!numbers.every((number) => Math.abs(number) <= MAX_REAL)) return null
    curves += `${numbers.map(coordinate).join(' ')} c\n`
    from = to
  }
  return curves
}

function slope({ rx, ry, rot }: ArcShape, t: number): Point {
  const along = -rx * Math.sin(t)
  const across = ry * Math.cos(t)
  const cos = Math.cos(rot)
  const sin = Math.sin(rot)
  return { x: along * cos - across * sin, y: along * sin + across * cos }
}
