/** A HATCH as one scene item: its boundary loops, and the line families that fill them. */
import { CLOSELY } from '../geometry/chords.ts'
import { cutOut } from '../geometry/clip/cutOut.ts'
import { hatchLoopPoints, polylinePoints } from '../geometry/curvePoints.ts'
import { fillingLoops } from '../geometry/hatch/filledPlaces.ts'
import { hasPattern, patternLines } from '../geometry/hatch/hatchPatterns.ts'
import { DEG } from '../geometry/matrix.ts'
import { type Placement, pen } from '../geometry/outlines/pen.ts'
import type { HatchEntity, PatternLine, Point } from '../model/types.ts'
import type { HatchItem, ResolvedStyle } from './sceneItems.ts'

/** An unknown pattern is drawn as this one, so that it still reads as a hatch. */
const STAND_IN = 'ANSI31'

/** Null when no loop encloses anything. */
export function hatchItem(
  e: HatchEntity,
  place: Placement,
  style: ResolvedStyle,
): HatchItem | null {
  pen.begin()
  const rings = ringsOf(e)
  if (!rings.length) return null
  for (const ring of rings) pen.ring(ring, place)
  const solid = e.solid || e.pattern === 'SOLID'
  return {
    kind: 'hatch',
    ops: pen.ops,
    style,
    bbox: pen.box,
    id: 0,
    pos: 0,
    solid,
    lines: solid ? null : hatchLines(e).map((line) => placed(line, place)),
  }
}

/** What to fill by the even-odd rule. */
function ringsOf(e: HatchEntity): Point[][] {
  const filling: Point[][] = []
  const textBoxes: Point[][] = []
  for (const loop of e.loops.filter(fillingLoops(e))) {
    const points = loop.pts
      ? polylinePoints({ vertices: loop.pts, closed: true }, CLOSELY)
      : hatchLoopPoints(loop, CLOSELY)
    if (points.length >= 3) (loop.textBox ? textBoxes : filling).push(points)
  }
  // The box of a text keeps free what is filled; where nothing is, it would fill it.
  return cutOut(filling, textBoxes)
}

/** The line families that fill it, unless it is solid. */
export function hatchLines(e: HatchEntity): PatternLine[] {
  if (e.patLines?.length) return e.patLines
  const name = hasPattern(e.pattern) ? e.pattern : STAND_IN
  return patternLines(name, e.scale || 1, e.angle || 0) ?? []
}

function placed(line: PatternLine, place: Placement): PatternLine {
  const direction = place.vector({
    x: Math.cos(line.angle * DEG),
    y: Math.sin(line.angle * DEG),
  })
  return {
    angle: Math.atan2(direction.y, direction.x) / DEG,
    base: place.point(line.base),
    offset: place.vector(line.offset),
    dashes: line.dashes.map((dash) => dash * place.scale),
  }
}
