/**
 * STRETCH: what lies wholly inside a window moves; of everything else, the points inside do. Which those
 * are doesn't depend on the displacement, so `stretcher` finds them once for all frames of a preview.
 */
import { rebuildDimension, redefined } from '../../dimension/dimension.ts'
import type { Definition } from '../../dimension/straight.ts'
import { boxOrNull } from '../../geometry/bounds.ts'
import { around, boxesTouch, boxInside, widened } from '../../geometry/boxes.ts'
import {
  type SplineData,
  type SplineEnds,
  splineFromFit,
} from '../../geometry/curves/splineFromFit.ts'
import {
  apply,
  boxOfPoints,
  bulgeToArc,
  ccwSweep,
  cornersOf,
  DEG,
  dist,
  mid,
  rotation,
  roundOff,
  translation,
} from '../../geometry/matrix.ts'
import { tessellate } from '../../geometry/tessellate.ts'
import { minus, plus, polar, scaled } from '../../geometry/vectors.ts'
import type {
  ArcEntity,
  Box,
  DimensionEntity,
  Document,
  Entity,
  Point,
  SplineEntity,
} from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import {
  clone,
  emptySet,
  geometryError,
  NO_LENGTH,
  placed,
  standIn,
  storedAngle,
} from './editSets.ts'

type Ordinate = Definition<'ordinate'>

/** On a twisted view the box is given in the frame turned by `rot`, the twist, as for a selection. */
export interface StretchWindow extends Box {
  rot?: number
}

export function stretch(
  entities: readonly Entity[],
  window: StretchWindow,
  dx: number,
  dy: number,
  doc: Document | null = null,
): EditSet {
  return stretcher(entities, window, doc)(dx, dy)
}

/** The stretch of the same objects and window by any displacement, for a preview only of the first `most`. */
export function stretcher(
  entities: readonly Entity[],
  window: StretchWindow,
  doc: Document | null = null,
): (dx: number, dy: number, most?: number) => EditSet {
  const frame = new WindowFrame(window)
  const { holds } = frame
  const going = goingDatums(entities, frame, doc)
  const takesDatum = (def: Ordinate): boolean =>
    holds(def.feature) && going.has(placeOf(datumOf(def)))
  const grabbed: { e: Entity; isWhole: boolean }[] = []
  for (const entity of entities) {
    const e = entity.type === 'DIMENSION' ? heldByItsEnd(entity) : entity
    const points = grips(e)
    const held = points.filter(holds).length
    const hasAll = held > 0 && held === points.length
    const ordinate = ordinateOf(e)
    const isWhole = ordinate ? hasAll && takesDatum(ordinate) : hasAll || !!frame.boxWithin(e, doc)
    const text = e.type === 'DIMENSION' && lineOf(e) ? e.p : null
    if (held || isWhole || (text && holds(text))) {
      grabbed.push({ e: isWhole ? entity : e, isWhole })
    }
  }
  return (dx, dy, most = grabbed.length) => {
    const matrix = translation(dx, dy)
    const moved = (p: Point): Point => (holds(p) ? apply(matrix, p) : { ...p })
    const set = emptySet()
    for (const { e, isWhole } of grabbed.slice(0, most)) {
      const copy = isWhole ? placed(set, e, matrix) : reshaped(e, moved)
      const [was, now] = [ordinateOf(e), ordinateOf(copy)]
      if (was && now && takesDatum(was)) now.origin = moved(datumOf(was))
      if (copy.type === 'DIMENSION')
        standIn(set, copy, (drawing) => rebuildDimension(drawing, copy))
      set.change.push(copy)
    }
    return set
  }
}

/**
 * The `caught` objects, and the dimensions that measure a point in the window. None of their lines has to touch it:
 * extension lines begin beside the points, and an angle may have none. Radii stay as true as they were, and other
 * things than their circle may lie at the centre.
 */
export function withMeasures(
  entities: readonly Entity[],
  window: StretchWindow,
  caught: ReadonlySet<number>,
): Entity[] {
  const { holds } = new WindowFrame(window)
  return entities.filter((e) => {
    if (caught.has(e.id)) return true
    if (e.type !== 'DIMENSION') return false
    const { def } = e
    if (def?.kind === 'radius' || def?.kind === 'diameter') return false
    // An arc's length can't be measured anew, which the user has to know.
    const points = def?.kind === 'arc' ? [def.p1, def.p2] : grips(heldByItsEnd(e))
    return points.some(holds)
  })
}

/**
 * What the window touches and can't take hold of, such as a hatch: it only moves as a whole. A VIEWPORT follows the
 * boundary that clips it.
 */
export function leftBehind(entities: readonly Entity[], { change }: EditSet): Entity[] {
  const moved = new Set(change.map(({ id }) => id))
  const follows = (e: Entity) => e.type === 'VIEWPORT' && !!e.clipId && moved.has(e.clipId)
  return entities.filter((e) => !moved.has(e.id) && !grips(e).length && !follows(e))
}

class WindowFrame {
  private readonly rot: number
  private readonly box: Box

  constructor({ rot = 0, ...box }: StretchWindow) {
    this.rot = rot
    this.box = box
  }

  readonly holds = (p: Point): boolean => {
    const { x, y } = this.turned(p)
    return boxInside({ minx: x, miny: y, maxx: x, maxy: y }, this.reach(p))
  }

  /** The box of an entity that lies wholly in the window. */
  boxWithin(e: Entity, doc: Document | null): Box | null {
    const own = boxOrNull(e, doc)
    if (!own || cornersOf(own).every(this.holds)) return own
    if (!this.rot) return null
    // The corners of an upright box may lie outside a turned window that holds the whole entity.
    const seen = boxOfPoints(
      outlinesOf(e, doc)
        .flat()
        .map((p) => this.turned(p)),
    )
    return seen && boxInside(seen, this.reach({ x: own.maxx, y: own.maxy })) ? own : null
  }

  private turned(p: Point): Point {
    return this.rot ? apply(rotation(this.rot), p) : p
  }

  private reach(p: Point): Box {
    return widened(this.box, NO_LENGTH + roundOff(p))
  }
}

/**
 * The places that ordinates measure from and that go along: where the window holds all that measure from there, or
 * their view. The others stay, so that ordinates agree with each other and with those drawn later.
 */
function goingDatums(
  entities: readonly Entity[],
  frame: WindowFrame,
  doc: Document | null,
): Set<string> {
  const { holds } = frame
  const isHeld = ({ feature, end }: Ordinate): boolean => holds(feature) && holds(end)
  const ordinates = ordinatesByDatum(doc?.entities ?? entities, holds)
  const going = new Set(ordinates.keys())
  const doubtful = [...ordinates].filter(([, defs]) => !defs.every(isHeld))
  if (!doubtful.length) return going

  const parts = entities.filter((e) => !BESIDE_PARTS.has(e.type))
  const whole = parts.map((e) => frame.boxWithin(e, doc)).filter((box) => box !== null)
  const isNothingCut = whole.length === parts.length
  for (const [place, defs] of doubtful) {
    const datum = around(datumOf(defs[0]), ROUNDED)
    // Any two of these tell that the view moves. One alone is also true of some holes in a plate, or one part of many.
    const signs = [
      defs.every(({ feature }) => holds(feature)),
      // The ordinate of the datum itself may go with a mere part that lies there.
      isNothingCut && defs.some((def) => isHeld(def) && placeOf(def.feature) !== place),
      whole.some((box) => boxesTouch(box, datum)),
    ]
    if (signs.filter(Boolean).length < 2) going.delete(place)
  }
  return going
}

/** Those whose datum the window holds. */
function ordinatesByDatum(
  entities: readonly Entity[],
  holds: (p: Point) => boolean,
): Map<string, Ordinate[]> {
  const found = new Map<string, Ordinate[]>()
  for (const e of entities) {
    const def = ordinateOf(e)
    if (!def || !holds(datumOf(def))) continue
    const place = placeOf(datumOf(def))
    const others = found.get(place)
    if (others) others.push(def)
    else found.set(place, [def])
  }
  return found
}

/** What may reach out of a view that moves as a whole. */
const BESIDE_PARTS: ReadonlySet<Entity['type']> = new Set([
  'DIMENSION',
  'LEADER',
  'MLEADER',
  'TEXT',
  'MTEXT',
  'XLINE',
  'RAY',
])

/** How far apart files may put points that are one. */
const ROUNDED = 1e-6

/** The same for such points. */
const placeOf = ({ x, y }: Point): string => `${Math.round(x / ROUNDED)} ${Math.round(y / ROUNDED)}`

function outlinesOf(e: Entity, doc: Document | null): Point[][] {
  try {
    return tessellate(e, doc)
  } catch {
    return []
  }
}

/**
 * The points by which the window may take hold of an entity that it doesn't wholly contain. With all of
 * them it has the entity: a circle by its centre, an INSERT by its insertion point.
 */
function grips(e: Entity): readonly Point[] {
  switch (e.type) {
    case 'LINE':
      return [e.p1, e.p2]
    case 'LWPOLYLINE':
      return e.vertices
    case 'SPLINE':
      return refit(e) ? e.fit : [...e.ctrl, ...e.fit]
    case 'LEADER':
    case 'SOLID':
      return e.pts
    case 'CIRCLE':
    case 'ELLIPSE':
      return [e.c]
    case 'XLINE':
    case 'RAY':
    case 'TEXT':
    case 'MTEXT':
    case 'INSERT':
    case 'POINT':
      return [e.p]
    case 'ARC':
      return arcEnds(e)
    case 'DIMENSION':
      return dimensionGrips(e)
    default:
      return []
  }
}

/**
 * How a spline runs through its points once they moved; null when it doesn't run through them. Other programs
 * give it ends of their own, which stay.
 */
function refit(e: SplineEntity): ((fit: readonly Point[]) => SplineData | null) | null {
  const { ctrl, fit, closed } = e
  const free = splineFromFit(fit, closed)
  if (free?.ctrl.length !== ctrl.length) return null
  // Its own knots may be of another scale: SCALE leaves them as they were.
  const { knots } = free
  const last = ctrl.length - 1
  const rounding = 1e-6 * knots[last + 1]
  const isSame = (drawn: SplineData | null) =>
    drawn?.ctrl.every((p, i) => dist(p, ctrl[i]) <= rounding)
  if (!e.startTan && !e.endTan && isSame(free)) return (points) => splineFromFit(points, closed)
  const ends: SplineEnds = [
    scaled(minus(ctrl[1], ctrl[0]), 3 / (knots[4] - knots[3])),
    scaled(minus(ctrl[last], ctrl[last - 1]), 3 / (knots[last + 1] - knots[last])),
  ]
  const through = (points: readonly Point[]) => splineFromFit(points, closed, ends)
  return isSame(through(fit)) ? through : null
}

/** The line of a straight dimension is held at its second end, as files have it, and not where it was clicked. */
function heldByItsEnd(e: DimensionEntity): DimensionEntity {
  const { def, defPoint } = e
  const isStraight = def?.kind === 'linear' || def?.kind === 'aligned'
  return isStraight && defPoint ? { ...e, def: { ...def, at: defPoint } } : e
}

const ordinateOf = (e: Entity): Ordinate | null =>
  e.type === 'DIMENSION' && e.def?.kind === 'ordinate' ? e.def : null

const datumOf = ({ origin }: Ordinate): Point => origin ?? { x: 0, y: 0 }

/** A radius goes with its circle. The arcs of other kinds can't be told from some of their points. */
function dimensionGrips({ def }: DimensionEntity): readonly Point[] {
  switch (def?.kind) {
    case 'linear':
    case 'aligned':
      return [def.p1, def.p2, def.at]
    case 'angular':
      return [...def.l1, ...def.l2, def.at]
    case 'angular3':
      return [def.vertex, def.p1, def.p2, def.at]
    case 'radius':
    case 'diameter':
      return [def.center]
    case 'ordinate':
      return [def.feature, def.end]
    default:
      return []
  }
}

/** The point of a dimension that its line goes through, and its text with that. */
function lineOf({ def }: DimensionEntity): Point | null {
  if (!def || def.kind === 'arc' || def.kind === 'jogged') return null
  if (def.kind === 'ordinate') return def.end
  return 'at' in def ? def.at : null
}

/** A copy of which some grips moved. */
function reshaped(e: Entity, moved: (p: Point) => Point): Entity {
  switch (e.type) {
    case 'LINE':
      return { ...clone(e), p1: moved(e.p1), p2: moved(e.p2) }
    case 'LWPOLYLINE': {
      const copy = clone(e)
      for (const vertex of copy.vertices) Object.assign(vertex, moved(vertex))
      return copy
    }
    case 'SPLINE': {
      const again = refit(e)?.(e.fit.map(moved))
      if (again) return { ...clone(e), ...again }
      // By its controls it no longer passes through the points that it was made of.
      return e.ctrl.length
        ? { ...clone(e), ctrl: e.ctrl.map(moved), fit: [] }
        : { ...clone(e), fit: e.fit.map(moved) }
    }
    case 'LEADER':
    case 'SOLID':
      return { ...clone(e), pts: e.pts.map(moved) }
    case 'ARC':
      return stretchArc(e, moved)
    case 'DIMENSION':
      return stretchDimension(e, moved)
    default:
      return clone(e)
  }
}

function stretchDimension(e: DimensionEntity, moved: (p: Point) => Point): DimensionEntity {
  const copy = clone(e)
  if (!copy.def) return copy
  const datum = ordinateOf(copy)?.origin
  copy.def = redefined(copy.def, (p) => (p === datum ? p : moved(p)))
  const [before, line] = [lineOf(e), lineOf(copy)]
  if (!e.p || !before || !line || dist(before, line) > 0) return copy
  // A window around nothing but the text moves the line.
  Object.assign(line, plus(line, minus(moved(e.p), e.p)))
  return copy
}

const arcEnds = (e: ArcEntity): [Point, Point] => [
  polar(e.c, e.r, e.a0 * DEG),
  polar(e.c, e.r, e.a1 * DEG),
]

/** The arc between its new ends that rises as high above its chord as before. */
function stretchArc(e: ArcEntity, moved: (p: Point) => Point): ArcEntity {
  const start = e.a0 * DEG
  const [S, E] = arcEnds(e)
  const height = dist(polar(e.c, e.r, start + ccwSweep(start, e.a1 * DEG) / 2), mid(S, E))
  const [S2, E2] = [moved(S), moved(E)]
  const chord = dist(S2, E2)
  if (chord < NO_LENGTH) throw geometryError('stretch would collapse the arc')
  const { c, r, a0, sweep } = bulgeToArc(S2, E2, (2 * height) / chord)
  return { ...clone(e), c, r, a0: storedAngle(a0), a1: storedAngle(a0 + sweep) }
}
