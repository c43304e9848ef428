/** Numbers and lengths that are typed for a tool, where a point could be meant and where none can. */
import { parseCoordinate } from '../../src/core/geometry/coordinates.ts'
import type { AppHost } from '../app/host.ts'
import { shownUnits } from '../app/units.ts'

/**
 * The number that a text spells in digits with a point. Unlike `num` it leaves "5,0" to be read as a
 * point of the drawing.
 */
export function numOf(typed: string): number | null {
  const text = typed.trim()
  return /^[+-]?(\d+(\.\d+)?|\.\d+)$/.test(text) ? Number(text) : null
}

/** As `numOf`, where no point can be meant: a comma is a decimal one there. */
export function sizeOf(typed: string): number | null {
  return numOf(typed.replace(',', '.'))
}

/**
 * The length that a text spells: in feet and inches too, where the drawing counts in them. It leaves "5,0" to be read
 * as a point of the drawing.
 */
export function bareLengthOf(host: AppHost, typed: string): number | null {
  return parseCoordinate(typed, undefined, null, null, shownUnits(host))?.distance ?? null
}

/** As `bareLengthOf`, where a size is meant: a comma is a decimal one there. */
export function lengthOf(host: AppHost, typed: string): number | null {
  return bareLengthOf(host, typed.replace(',', '.'))
}

/** What to add when "240,50" was read as a number where a point could have been meant. */
export function pointHint(typed: string): string {
  return typed.includes(',') ? ` For a point, type ${typed.trim().replace(',', ';')}.` : ''
}
