/** What ID and LIST say about points and objects, in the drawing's own units and precision. */
import { shownColor } from '../model/colors.ts'
import { BYBLOCK, BYLAYER } from '../model/document.ts'
import { symbolName } from '../model/names.ts'
import type { Color, Document, Entity, Point, Vertex } from '../model/types.ts'
import { seenHeight } from '../text/lettersHeight.ts'
import { boxOrNull } from './bounds.ts'
import { type AngleBase, angleFromWorld, bearing } from './coordinates.ts'
import { DEG, inTurn, TAU } from './matrix.ts'
import {
  closedLoop,
  entityMeasure,
  formatLength,
  formatNumber,
  loopMeasure,
  segmentLength,
} from './measure.ts'
import { toPlaces } from './rounding.ts'

export interface NumberForm {
  /** Decimals. */
  prec?: number
  /** The code of the drawing's units. */
  units?: number
}

const COLOUR_NAMES = ['red', 'yellow', 'green', 'cyan', 'blue', 'magenta', 'white']
const MOST_VERTICES = 50
/** Nobody reads more, and a page takes minutes to lay out the text of a whole drawing. */
const MOST_OBJECTS = 2000

export function formatId(p: Point, precision: number): string {
  return `X = ${formatNumber(p.x, precision)}   Y = ${formatNumber(p.y, precision)}`
}

export function plineLength(vertices: readonly Vertex[], closed: boolean): number {
  let length = 0
  for (let i = 1; i < vertices.length; i++) length += segmentLength(vertices[i - 1], vertices[i])
  return closed && vertices.length ? length + segmentLength(vertices.at(-1)!, vertices[0]) : length
}

export function listEntities(
  entities: readonly Entity[],
  doc: Document,
  form?: NumberForm,
): string {
  const blocks = entities.slice(0, MOST_OBJECTS).map((entity) => listEntity(entity, doc, form))
  const more = entities.length - blocks.length
  if (more) blocks.push(`… ${more} more objects`)
  return blocks.join('\n\n')
}

export function listEntity(
  e: Entity,
  doc: Document,
  { prec = 4, units = 0 }: NumberForm = {},
): string {
  const lines = [
    `${e.type}   Layer: "${e.layer || '0'}"`,
    `Handle = ${(e.id || 0).toString(16).toUpperCase()}`,
    `Color = ${colourText(e.color)}   Linetype = ${e.linetype || 'BYLAYER'}`,
    ...geometryLines(e, doc, new Wording(prec, units, doc.header)),
  ]
  return lines.join('\n    ')
}

function colourText(own: Color | undefined): string {
  const color = shownColor(own)
  if (color === null || color === BYLAYER) return 'ByLayer'
  if (typeof color === 'object') return `RGB ${color.r},${color.g},${color.b}`
  if (color === BYBLOCK) return 'ByBlock'
  const name = COLOUR_NAMES[color - 1]
  return name ? `${color} (${name})` : String(color)
}

class Wording {
  private readonly prec: number
  private readonly units: number
  private readonly angles: AngleBase

  constructor(prec: number, units: number, angles: AngleBase) {
    this.prec = prec
    this.units = units
    this.angles = angles
  }

  number(value: number): string {
    return formatNumber(value, this.prec)
  }

  length(value: number): string {
    return formatLength(value, this.prec, this.units)
  }

  area(value: number): string {
    return formatLength(value, this.prec, this.units, 2)
  }

  point({ x, y }: Point): string {
    return `X = ${this.number(x)}  Y = ${this.number(y)}`
  }

  /** How far an object is turned. Always with four decimals, whatever the drawing's lengths have. */
  turn(degrees = 0): string {
    const rounded = Number(toPlaces(inTurn(degrees), 4)) % 360
    return `${formatNumber(rounded, 4)}°`
  }

  /** Where something points, as the drawing counts angles. */
  direction(degrees: number): string {
    return this.turn(angleFromWorld(degrees, this.angles))
  }

  bearing(from: Point, to: Point): string {
    return this.turn(bearing(from, to, this.angles))
  }
}

function geometryLines(e: Entity, doc: Document, say: Wording): string[] {
  switch (e.type) {
    case 'LINE': {
      const dx = e.p2.x - e.p1.x
      const dy = e.p2.y - e.p1.y
      return [
        `from point, ${say.point(e.p1)}`,
        `to point,   ${say.point(e.p2)}`,
        `Length = ${say.length(Math.hypot(dx, dy))},  Angle in XY plane = ${say.bearing(e.p1, e.p2)}`,
        `Delta X = ${say.number(dx)},  Delta Y = ${say.number(dy)}`,
      ]
    }
    case 'CIRCLE':
      return [
        `center point, ${say.point(e.c)}`,
        `radius ${say.length(e.r)}`,
        `circumference ${say.length(TAU * e.r)}`,
        `area ${say.area(Math.PI * e.r * e.r)}`,
      ]
    case 'ARC': {
      const sweep = inTurn(e.a1 - e.a0) || 360
      return [
        `center point, ${say.point(e.c)}`,
        `radius ${say.length(e.r)}`,
        `start angle ${say.direction(e.a0)}`,
        `end angle ${say.direction(e.a1)}`,
        `length ${say.length(sweep * DEG * e.r)}`,
      ]
    }
    case 'LWPOLYLINE':
      return polylineLines(e.vertices, e.closed, say)
    case 'TEXT':
    case 'MTEXT':
      return [
        `${e.type === 'TEXT' ? 'start point' : 'location'}, ${say.point(e.p)}`,
        `height ${say.length(seenHeight(e))}`,
        `text "${e.text}"`,
        `rotation angle ${say.turn(e.rot)}`,
      ]
    case 'INSERT':
      return [
        `block name "${symbolName(e.block, doc.blocks)}"`,
        `at point ${say.point(e.p)}`,
        `X scale factor ${say.number(e.sx ?? 1)}`,
        `Y scale factor ${say.number(e.sy ?? 1)}`,
        `rotation angle ${say.turn(e.rot)}`,
      ]
    default: {
      const measure = entityMeasure(e)
      const box = boxOrNull(e, doc)
      return [
        ...(measure
          ? [`area ${say.area(measure.area)}`, `perimeter ${say.length(measure.perimeter)}`]
          : []),
        ...(box
          ? [
              `extents min ${say.point({ x: box.minx, y: box.miny })}`,
              `extents max ${say.point({ x: box.maxx, y: box.maxy })}`,
            ]
          : []),
      ]
    }
  }
}

function polylineLines(vertices: readonly Vertex[], closed: boolean, say: Wording): string[] {
  const count = vertices.length
  const lines = [
    `${closed ? 'Closed' : 'Open'},  ${count} vertices`,
    `length ${say.length(count < 2 ? 0 : plineLength(vertices, closed))}`,
  ]
  const loop = closedLoop(vertices, closed)
  if (loop && loop.length > 2) lines.push(`area ${say.area(loopMeasure(loop).area)}`)
  for (const vertex of vertices.slice(0, MOST_VERTICES)) {
    const bulge = vertex.bulge ? `  bulge ${say.number(vertex.bulge)}` : ''
    lines.push(`at point ${say.point(vertex)}${bulge}`)
  }
  if (count > MOST_VERTICES) lines.push(`… ${count - MOST_VERTICES} more vertices`)
  return lines
}
