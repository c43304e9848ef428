/**
 * Entities moved through an affine matrix. The result is a copy with the same id that shares nothing
 * with its source; what an entity can't represent is refused with the code "SHEAR".
 */
import { separate } from '../model/document.ts'
import { entityHead } from '../model/entities.ts'
import { CodedError } from '../model/errors.ts'
import type {
  ArcEntity,
  AttributeText,
  CircleEntity,
  DimensionEntity,
  EllipseEntity,
  Entity,
  EntityHead,
  HatchEdge,
  HatchEntity,
  HatchLoop,
  InsertEntity,
  LineEntity,
  Matrix,
  MTextEntity,
  OleFrameEntity,
  PatternLine,
  Point,
  PolylineEntity,
  SplineEntity,
  TextEntity,
  Vertex,
  ViewportEntity,
  XlineEntity,
} from '../model/types.ts'
import { scaledLengths } from '../text/plainText.ts'
import { CLOSELY } from './chords.ts'
import { hatchLoopPoints, polylinePoints } from './curvePoints.ts'
import { nurbsOf, splineEntity } from './curves/nurbs.ts'
import { patternLines } from './hatch/hatchPatterns.ts'
import {
  apply,
  applyVec,
  ccwSweep,
  compose,
  DEG,
  det,
  dist,
  EPS,
  ellipseAxes,
  inTurn,
  isSimilarity,
  LEAST_RATIO,
  linearAngle,
  matScale,
  normAngle,
  onSweep,
  rotation,
  STRAIGHT_BULGE,
  scaling,
  TAU,
} from './matrix.ts'
import { mirroredAttachment, mirroredText } from './mirroredText.ts'
import { transformMLeader } from './parts/mleaders.ts'
import { transformMline } from './parts/mlines.ts'
import { transformImage } from './parts/rasters.ts'
import { unit } from './vectors.ts'

/** A deep copy in which some fields are replaced by new values; those are taken as they are. */
function changed<E extends Entity>(e: E, fields: Partial<E>): E {
  const copy: E = { ...e, ...fields }
  if (copy.parent) delete copy.parent
  return separate(copy, e)
}

function refuse(message: string): never {
  throw new CodedError(message, 'SHEAR')
}

const degrees = (radians: number): number => radians / DEG
const directionOf = (v: Point): number => degrees(Math.atan2(v.y, v.x))

export function transformEntity(e: Entity, m: Matrix): Entity {
  switch (e.type) {
    case 'LINE':
      return changed(e, { p1: apply(m, e.p1), p2: apply(m, e.p2) })
    case 'XLINE':
    case 'RAY':
      return changed<XlineEntity>(e, { p: apply(m, e.p), dir: turnedDir(m, e.dir) })
    case 'POINT':
      return changed(e, { p: apply(m, e.p) })
    case 'IMAGE':
    case 'WIPEOUT': {
      const { p, u, v } = transformImage({ p: e.p, u: e.u, v: e.v, size: e.size, clip: e.clip }, m)
      return changed<typeof e>(e, { p, u, v })
    }
    case 'SOLID':
    case '3DFACE':
    case 'LEADER':
      return changed<typeof e>(e, { pts: e.pts.map((p) => apply(m, p)) })
    case 'PROXY':
      return refuse(
        'This object is shown from its saved graphics and cannot be moved, copied, rotated or scaled.',
      )
    case 'OLE2FRAME':
      return transformOleFrame(e, m)
    case 'VIEWPORT': {
      const { sheetWindow, ring } = transformViewport(e, m)
      if (ring)
        refuse('A viewport turned off the axes needs a clip boundary (use ROTATE / MIRROR).')
      return sheetWindow
    }
    case 'MLEADER':
      return changed(e, transformMLeader(e, m))
    case 'MLINE':
      return changed(e, transformMline(e, m))
    case 'SPLINE':
      return transformSpline(e, m)
    case 'CIRCLE':
      if (!isSimilarity(m)) return circleToEllipseTransformed(e, m)
      return changed(e, { c: apply(m, e.c), r: e.r * matScale(m) })
    case 'ARC':
      return transformArc(e, m)
    case 'ELLIPSE':
      return transformEllipse(e, m)
    case 'LWPOLYLINE':
      return transformPolyline(e, m)
    case 'TEXT':
      return transformText(e, m)
    case 'MTEXT':
      return transformMText(e, m)
    case 'HATCH':
      return transformHatch(e, m)
    case 'INSERT':
      return transformInsert(e, m)
    case 'DIMENSION':
      return placeDimensionBlock(e, m)
    default:
      return changed(e satisfies never as Entity, {})
  }
}

/** A unit vector; the zero vector stays what it is. */
const turnedDir = (m: Matrix, dir: Point): Point => unit(applyVec(m, dir)) ?? { x: 0, y: 0 }

/** How a matrix treats upright rectangles: they stay upright, turn by a quarter, or lean. */
function axesUnder(m: Matrix): 'kept' | 'swapped' | 'turned' {
  const [a, b, c, d] = m.map(Math.abs)
  const tolerance = 1e-9 * Math.max(a + b + c + d, 1)
  if (b < tolerance && c < tolerance) return 'kept'
  return a < tolerance && d < tolerance ? 'swapped' : 'turned'
}

function transformOleFrame(e: OleFrameEntity, m: Matrix): OleFrameEntity {
  if (axesUnder(m) === 'turned') refuse('Transform would turn this OLE frame off the axes.')
  const a = apply(m, e.p1)
  const b = apply(m, e.p2)
  return changed(e, {
    p1: { x: Math.min(a.x, b.x), y: Math.max(a.y, b.y) },
    p2: { x: Math.max(a.x, b.x), y: Math.min(a.y, b.y) },
  })
}

/**
 * A VIEWPORT keeps an upright frame. When the matrix leans the frame, the result is the upright frame
 * around it, and `ring` the leaning outline that must clip it.
 */
export function transformViewport(
  e: ViewportEntity,
  m: Matrix,
): { sheetWindow: ViewportEntity; ring: Point[] | null } {
  const axes = axesUnder(m)
  const mirrored = det(m) < 0
  const c = apply(m, e.c)
  if (axes === 'kept') {
    const halfTurn = !mirrored && m[0] < 0
    const sheetWindow = changed(e, {
      c,
      width: e.width * Math.abs(m[0]),
      height: e.height * Math.abs(m[3]),
      twist: twisted(e.twist, halfTurn ? Math.PI : 0),
    })
    return { sheetWindow, ring: null }
  }
  if (!isSimilarity(m)) refuse('Transform would shear this viewport.')
  const quarter = axes === 'swapped'
  const width = (quarter ? 0 : Math.abs(m[0])) * e.width + Math.abs(m[2]) * e.height
  const height = Math.abs(m[1]) * e.width + (quarter ? 0 : Math.abs(m[3])) * e.height
  const sheetWindow = changed(e, {
    c,
    width,
    height,
    viewHeight: e.height > 0 ? (e.viewHeight * height) / (e.height * matScale(m)) : e.viewHeight,
    twist: twisted(e.twist, mirrored ? 0 : linearAngle(m)),
  })
  if (quarter) return { sheetWindow, ring: null }
  const corner = (x: number, y: number): Point =>
    apply(m, { x: e.c.x + (x * e.width) / 2, y: e.c.y + (y * e.height) / 2 })
  return { sheetWindow, ring: [corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)] }
}

function twisted(twist: number | undefined, by: number): number {
  if (!by) return twist ?? 0
  const angle = (twist ?? 0) + by
  const result = Math.atan2(Math.sin(angle), Math.cos(angle))
  return Math.abs(result) < 1e-12 ? 0 : result
}

function transformSpline(e: SplineEntity, m: Matrix): SplineEntity {
  if (e.ctrl.length < 2 && !isSimilarity(m)) {
    // A curve through stretched points isn't the stretched curve.
    const curve = nurbsOf(e)
    if (curve) return transformSpline(splineEntity(e, curve, e.closed), m)
  }
  const fields: Partial<SplineEntity> = {
    ctrl: e.ctrl.map((p) => apply(m, p)),
    fit: (e.fit ?? []).map((p) => apply(m, p)),
  }
  if (e.startTan) fields.startTan = turnedDir(m, e.startTan)
  if (e.endTan) fields.endTan = turnedDir(m, e.endTan)
  return changed(e, fields)
}

function transformArc(e: ArcEntity, m: Matrix): ArcEntity | EllipseEntity | LineEntity {
  if (!isSimilarity(m)) return circleToEllipseTransformed(e, m)
  // Turning the stored angles, not mapped points, keeps them exact far from the origin.
  const turn = degrees(linearAngle(m))
  const [a0, a1] = det(m) < 0 ? [turn - e.a1, turn - e.a0] : [e.a0 + turn, e.a1 + turn]
  return changed(e, {
    c: apply(m, e.c),
    r: e.r * matScale(m),
    a0: inTurn(a0),
    a1: inTurn(a1),
  })
}

/** The common fields of an entity that goes on as one of another type. */
function headOf<T extends Entity['type']>(e: Entity, type: T): EntityHead & { type: T } {
  const head = entityHead(type, e)
  head.id = e.id
  if (e.invisible !== undefined) head.invisible = e.invisible
  return head
}

/** The ELLIPSE that a circle or arc becomes where circles don't stay round. */
function circleToEllipseTransformed(
  e: CircleEntity | ArcEntity,
  m: Matrix,
): EllipseEntity | LineEntity {
  const a0 = e.type === 'ARC' ? e.a0 * DEG : 0
  const sweep = e.type === 'ARC' ? ccwSweep(a0, e.a1 * DEG) : TAU
  const ellipse: EllipseEntity = Object.assign(headOf(e, 'ELLIPSE'), {
    c: e.c,
    major: { x: e.r, y: 0 },
    ratio: 1,
    a0,
    a1: a0 + sweep,
  })
  if (e.xdata !== undefined) ellipse.xdata = e.xdata
  return transformEllipse(ellipse, m)
}

/** An ellipse as flat as a line, such as a circle seen from its edge, as the line that it looks like. */
export function lineIfFlat(e: EllipseEntity): EllipseEntity | LineEntity {
  if (!(Math.abs(e.ratio) < LEAST_RATIO)) return e
  const { c, major, a0, a1 } = e
  const sweep = ccwSweep(a0, a1)
  const turns = [0, Math.PI].filter((turn) => onSweep(turn, a0, sweep))
  const reached = [a0, a1, ...turns].map(Math.cos)
  const at = (t: number): Point => ({ x: c.x + major.x * t, y: c.y + major.y * t })
  const line: LineEntity = Object.assign(headOf(e, 'LINE'), {
    p1: at(Math.min(...reached)),
    p2: at(Math.max(...reached)),
  })
  if (e.xdata !== undefined) line.xdata = e.xdata
  return line
}

/** Exact for any affine matrix. */
function transformEllipse(e: EllipseEntity, m: Matrix): EllipseEntity | LineEntity {
  const axes = ellipseAxes(e)
  const U = applyVec(m, axes.u)
  const V = applyVec(m, axes.v)
  const uu = U.x * U.x + U.y * U.y
  const vv = V.x * V.x + V.y * V.y
  const uv = U.x * V.x + U.y * V.y
  // The parameter of the new main axes. Mapped axes that are still square need no turn; without this
  // test the direction of a circle's axes would be rounding noise.
  const t0 = Math.abs(uv) <= 1e-12 * Math.sqrt(uu * vv) ? 0 : Math.atan2(2 * uv, uu - vv) / 2
  const co = Math.cos(t0)
  const si = Math.sin(t0)
  let major = { x: U.x * co + V.x * si, y: U.y * co + V.y * si }
  let minor = { x: V.x * co - U.x * si, y: V.y * co - U.y * si }
  let a0 = (e.a0 ?? 0) - t0
  let a1 = (e.a1 ?? TAU) - t0
  if (Math.hypot(minor.x, minor.y) > Math.hypot(major.x, major.y)) {
    ;[major, minor] = [minor, { x: -major.x, y: -major.y }]
    a0 -= Math.PI / 2
    a1 -= Math.PI / 2
  }
  const ratio = Math.hypot(minor.x, minor.y) / Math.hypot(major.x, major.y)
  if (!((major.x * minor.y - major.y * minor.x) * ratio > 0)) [a0, a1] = [-a1, -a0]
  if (Math.abs((e.a1 ?? TAU) - (e.a0 ?? 0)) >= TAU - 1e-9) {
    a0 = 0
    a1 = TAU
  } else {
    a0 = normAngle(a0)
    a1 = a0 + ccwSweep(a0, normAngle(a1))
    if (a1 > TAU + 1e-9) {
      a0 -= TAU
      a1 -= TAU
    }
  }
  return lineIfFlat(changed(e, { c: apply(m, e.c), major, ratio, a0, a1 }))
}

/** A width after `m`; one that is only moved or turned keeps its every digit. */
function placedWidth(width: number, m: Matrix): number {
  const scale = matScale(m)
  return Math.abs(scale - 1) < 1e-9 ? width : width * scale
}

function placedVertex(v: Vertex, m: Matrix): Vertex {
  const bulge = v.bulge || 0
  const vertex: Vertex = {
    x: m[0] * v.x + m[2] * v.y + m[4],
    y: m[1] * v.x + m[3] * v.y + m[5],
    bulge: bulge && det(m) < 0 ? -bulge : bulge,
  }
  if (v.sw !== undefined) vertex.sw = placedWidth(v.sw, m)
  if (v.ew !== undefined) vertex.ew = placedWidth(v.ew, m)
  return vertex
}

function transformPolyline(e: PolylineEntity, m: Matrix): PolylineEntity {
  const bulged = e.vertices.some((v) => Math.abs(v.bulge) > STRAIGHT_BULGE)
  const width = e.width ? { width: placedWidth(e.width, m) } : {}
  if (bulged && !isSimilarity(m)) {
    const points = polylinePoints(e, CLOSELY)
    if (e.closed) points.pop()
    const flattened = changed(e, {
      vertices: points.map((p) => ({ ...apply(m, p), bulge: 0 })),
      ...width,
    })
    // The curve was fitted to these vertices as an arc, which it no longer is.
    delete flattened.frame
    delete flattened.frameKind
    delete flattened.frameSegs
    return flattened
  }
  const placed = (v: Vertex) => placedVertex(v, m)
  const fields: Partial<PolylineEntity> = { vertices: e.vertices.map(placed), ...width }
  if (e.frame) fields.frame = e.frame.map(placed)
  return changed(e, fields)
}

/** Insertion point, height and rotation. Mirrored text is turned, not mirrored: it stays readable. */
function placedText(
  e: TextEntity | MTextEntity,
  m: Matrix,
): Pick<TextEntity, 'p' | 'height' | 'rot'> {
  let rot = e.rot + degrees(linearAngle(m))
  if (det(m) < 0) {
    const angle = e.rot * DEG
    rot = inTurn(directionOf(applyVec(m, { x: Math.cos(angle), y: Math.sin(angle) })))
    if (rot > 90 + 1e-9 && rot <= 270 + 1e-9) rot = inTurn(rot - 180)
  }
  return { p: apply(m, e.p), height: e.height * matScale(m), rot }
}

function transformText(e: TextEntity, m: Matrix): TextEntity {
  const fields: Partial<TextEntity> = placedText(e, m)
  if (e.p2 && fields.p) {
    fields.p2 = apply(m, e.p2)
    // Through the linear part: the difference of two far-away points would lose digits.
    fields.rot = directionOf(applyVec(m, { x: e.p2.x - e.p.x, y: e.p2.y - e.p.y }))
    if (det(m) < 0 && Math.abs(fields.rot) > 90 + 1e-9) {
      ;[fields.p, fields.p2] = [fields.p2, fields.p]
      fields.rot -= Math.sign(fields.rot) * 180
    }
  }
  const placed = changed(e, fields)
  return det(m) < 0 ? mirroredText(e, placed, m) : placed
}

function transformMText(e: MTextEntity, m: Matrix): MTextEntity {
  const scale = matScale(m)
  const { attdef } = e
  const placed = placedText(e, m)
  return changed(e, {
    ...placed,
    ...(det(m) < 0 ? { attach: mirroredAttachment(e, placed, m) } : {}),
    ...(e.width ? { width: e.width * scale } : {}),
    text: scaledLengths(e.text, scale),
    ...(attdef ? { attdef: { ...attdef, default: scaledLengths(attdef.default, scale) } } : {}),
  })
}

/** A loop keeps its edges and arcs where the matrix keeps circles round; elsewhere it becomes a polygon. */
function placedLoop(loop: HatchLoop, m: Matrix): HatchLoop {
  if (isSimilarity(m)) {
    if (loop.segs === undefined) {
      return { ...loop, pts: loop.pts.map((vertex) => placedVertex(vertex, m)) }
    }
    return { ...loop, segs: loop.segs.map((edge) => placedEdge(edge, m)) }
  }
  const points = hatchLoopPoints(loop, CLOSELY)
  // The loop closes by itself; a repeated end would be one more with every move.
  if (points.length > 1 && dist(points[0], points[points.length - 1]) <= EPS) points.pop()
  const placed: HatchLoop = {
    closed: true,
    pts: points.map((p) => ({ ...apply(m, p), bulge: 0 })),
  }
  if (loop.textBox) placed.textBox = true
  if (loop.level !== undefined) placed.level = loop.level
  return placed
}

function placedEdge(edge: HatchEdge, m: Matrix): HatchEdge {
  switch (edge.type) {
    case 'line':
      return { ...edge, p1: apply(m, edge.p1), p2: apply(m, edge.p2) }
    case 'arc': {
      // A clockwise edge stores mirrored angles: they turn the other way.
      const ccw = edge.ccw === det(m) >= 0
      const turn = degrees(linearAngle(m)) * (ccw ? 1 : -1)
      const { a0, a1 } = edge
      const c = apply(m, edge.c)
      return { ...edge, c, r: edge.r * matScale(m), a0: a0 + turn, a1: a1 + turn, ccw }
    }
    case 'ellipse':
      // Its angles count from the main axis, which turns with it.
      return {
        ...edge,
        c: apply(m, edge.c),
        major: applyVec(m, edge.major),
        ccw: edge.ccw === det(m) >= 0,
      }
    case 'spline':
      return {
        ...edge,
        ctrl: edge.ctrl.map((p) => apply(m, p)),
        fit: edge.fit.map((p) => apply(m, p)),
        knots: [...edge.knots],
        weights: edge.weights && [...edge.weights],
      }
    default:
      return edge satisfies never
  }
}

function transformHatch(e: HatchEntity, m: Matrix): HatchEntity {
  const fields: Partial<HatchEntity> = {
    loops: e.loops.map((loop) => placedLoop(loop, m)),
  }
  // A name and an angle can't say where a pattern begins, or that it is mirrored; its lines can.
  const named =
    (det(m) < 0 || isSimilarity(m)) && !e.solid && e.pattern !== 'SOLID' && !e.patLines?.length
      ? patternLines(e.pattern, e.scale || 1, e.angle || 0)
      : null
  const lines = named ?? e.patLines
  if (lines) fields.patLines = lines.map((line) => placedPatternLine(line, m))
  if (e.pattern !== 'SOLID') {
    fields.scale = (e.scale || 1) * matScale(m)
    const angle = e.angle || 0
    if (isSimilarity(m) && det(m) > 0) fields.angle = angle + degrees(linearAngle(m))
    else {
      // The lines have an angle of the pattern besides, such as 45°, which doesn't change with it.
      const line = lines?.[0]?.angle ?? angle
      fields.angle = inTurn(Number((placedAngle(line, m) - (line - angle)).toFixed(9)))
    }
  }
  return changed(e, fields)
}

const placedAngle = (angle: number, m: Matrix): number =>
  directionOf(applyVec(m, { x: Math.cos(angle * DEG), y: Math.sin(angle * DEG) }))

function placedPatternLine(line: PatternLine, m: Matrix): PatternLine {
  const scale = matScale(m)
  return {
    angle: placedAngle(line.angle, m),
    base: apply(m, line.base),
    offset: applyVec(m, line.offset),
    dashes: line.dashes.map((dash) => dash * scale),
  }
}

/** The linear part as a scaling along the axes followed by a turn (in radians). */
function decompose(m: Matrix): { rot: number; sx: number; sy: number } {
  const [a, b, c, d] = m
  const sx = Math.hypot(a, b)
  if (Math.abs(a * c + b * d) > 1e-6 * sx * Math.hypot(c, d)) {
    refuse('Transform would shear this object (non-uniform scale of a rotated block).')
  }
  return { rot: Math.atan2(b, a), sx, sy: sx <= EPS ? 0 : det(m) / sx }
}

function transformInsert(e: InsertEntity, m: Matrix): InsertEntity {
  const fields: Partial<InsertEntity> = { p: apply(m, e.p) }
  // A move leaves scales and rotation as they are, to the last digit.
  const isMove = m[0] === 1 && m[1] === 0 && m[2] === 0 && m[3] === 1
  if (!isMove) Object.assign(fields, turnedPlacement(e, m))
  if (e.attribs) fields.attribs = e.attribs.map((text) => transformEntity(text, m) as AttributeText)
  return changed(e, fields)
}

function turnedPlacement(e: InsertEntity, m: Matrix): Partial<InsertEntity> {
  const linear: Matrix = [m[0], m[1], m[2], m[3], 0, 0]
  const turned = rotation((e.rot || 0) * DEG)
  const { rot, sx, sy } = decompose(compose(linear, compose(turned, scaling(e.sx ?? 1, e.sy ?? 1))))
  // The spacing of an array is turned with the INSERT but not scaled by it.
  const spacing = compose(rotation(-rot), compose(linear, turned))
  return {
    rot: degrees(rot),
    sx,
    sy,
    colSp: spacing[0] * (e.colSp || 0),
    rowSp: spacing[3] * (e.rowSp || 0),
  }
}

/** A dimension that can't be built anew becomes an INSERT of the block that shows it. */
function placeDimensionBlock(e: DimensionEntity, m: Matrix): InsertEntity {
  const { rot, sx, sy } = decompose(m)
  return Object.assign(headOf(e, 'INSERT'), {
    block: e.block,
    p: { x: m[4], y: m[5] },
    sx,
    sy,
    rot: degrees(rot),
    cols: 1,
    rows: 1,
    colSp: 0,
    rowSp: 0,
  })
}
