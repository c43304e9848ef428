/**
 * The factories of entities: each copies the points it is given and fills in what its type defaults to.
 * The fields are assigned to the common ones, not spread beside them: a spread gives every single
 * object a hidden class of its own, which makes all later work on many entities slow.
 */
import { BYLAYER } from './document.ts'
import type {
  ArcEntity,
  CircleEntity,
  DimensionEntity,
  EllipseEntity,
  EntityHead,
  HatchEntity,
  HatchLoop,
  InsertEntity,
  LeaderEntity,
  LineEntity,
  MTextEntity,
  Point,
  PointEntity,
  PolylineEntity,
  SolidEntity,
  SplineEntity,
  TextEntity,
  Vertex,
  XlineEntity,
} from './types.ts'

/** What says something of one entity only, and of no other that is made from it. */
type OwnProperty = 'id' | 'invisible' | 'xdata' | 'parent'
/** The properties that every entity may be made with. */
export type HeadProperties = Omit<EntityHead, OwnProperty>
export type HeadOptions = Partial<HeadProperties>

/** Those of an entity, to make another one with. */
export function headOptions(entity: Readonly<HeadOptions>): HeadOptions {
  const { layer, color, linetype, lineweight, ltscale, alpha } = entity
  const options = { layer, color, linetype, lineweight, ltscale, alpha }
  return options satisfies Record<keyof HeadProperties, unknown>
}

/** The fields of one type that its factory takes as options. */
type Options<E extends EntityHead, Keys extends keyof E> = HeadOptions & Partial<Pick<E, Keys>>

const copied = (p: Point): Point => ({ x: p.x, y: p.y })

/** The common fields, in the order in which every entity has them. */
export function entityHead<T extends string>(
  type: T,
  o: HeadOptions = {},
): EntityHead & { type: T } {
  const head: EntityHead & { type: T } = {
    id: 0,
    type,
    layer: o.layer ?? '0',
    color: o.color ?? BYLAYER,
    linetype: o.linetype ?? 'BYLAYER',
    lineweight: o.lineweight ?? -1,
    ltscale: o.ltscale ?? 1,
  }
  if (o.alpha !== undefined) head.alpha = o.alpha
  return head
}

export function makeLine(p1: Point, p2: Point, o?: HeadOptions): LineEntity {
  return Object.assign(entityHead('LINE', o), { p1: copied(p1), p2: copied(p2) })
}

/** Null when `dir` has no direction. */
export function makeXline(
  type: 'XLINE' | 'RAY',
  p: Point,
  dir: Point,
  o?: HeadOptions,
): XlineEntity | null {
  const length = Math.hypot(dir.x, dir.y)
  if (!(length > 0 && length < Infinity)) return null
  return Object.assign(entityHead(type, o), {
    p: copied(p),
    dir: { x: dir.x / length, y: dir.y / length },
  })
}

export function makeCircle(c: Point, r: number, o?: HeadOptions): CircleEntity {
  return Object.assign(entityHead('CIRCLE', o), { c: copied(c), r })
}

export function makeArc(c: Point, r: number, a0: number, a1: number, o?: HeadOptions): ArcEntity {
  return Object.assign(entityHead('ARC', o), { c: copied(c), r, a0, a1 })
}

export function makeEllipse(
  c: Point,
  major: Point,
  ratio: number,
  a0 = 0,
  a1 = 2 * Math.PI,
  o?: HeadOptions,
): EllipseEntity {
  return Object.assign(entityHead('ELLIPSE', o), {
    c: copied(c),
    major: copied(major),
    ratio,
    a0,
    a1,
  })
}

export function makePolyline(
  vertices: readonly (Point & { bulge?: number })[],
  closed = false,
  o?: HeadOptions,
): PolylineEntity {
  const copies: Vertex[] = vertices.map((v) => ({ x: v.x, y: v.y, bulge: v.bulge ?? 0 }))
  return Object.assign(entityHead('LWPOLYLINE', o), { vertices: copies, closed })
}

export function makeRect(p1: Point, p2: Point, o?: HeadOptions): PolylineEntity {
  const corners = [p1, { x: p2.x, y: p1.y }, p2, { x: p1.x, y: p2.y }]
  return makePolyline(corners, true, o)
}

export function makeSpline(
  o: Options<
    SplineEntity,
    'degree' | 'ctrl' | 'knots' | 'weights' | 'fit' | 'closed' | 'startTan' | 'endTan'
  > = {},
): SplineEntity {
  const spline: SplineEntity = Object.assign(entityHead('SPLINE', o), {
    degree: o.degree ?? 3,
    ctrl: (o.ctrl ?? []).map(copied),
    knots: [...(o.knots ?? [])],
    weights: o.weights ? [...o.weights] : null,
    fit: (o.fit ?? []).map(copied),
    closed: o.closed ?? false,
  })
  if (o.startTan) spline.startTan = copied(o.startTan)
  if (o.endTan) spline.endTan = copied(o.endTan)
  return spline
}

export function makeText(
  p: Point,
  height: number,
  text: string,
  o: Options<
    TextEntity,
    'rot' | 'widthFactor' | 'style' | 'hAlign' | 'vAlign' | 'oblique' | 'genFlags' | 'p2'
  > = {},
): TextEntity {
  const entity: TextEntity = Object.assign(entityHead('TEXT', o), {
    p: copied(p),
    height,
    text,
    rot: o.rot ?? 0,
    widthFactor: o.widthFactor ?? 1,
    style: o.style ?? 'STANDARD',
    hAlign: o.hAlign ?? 0,
    vAlign: o.vAlign ?? 0,
  })
  if (o.oblique) entity.oblique = o.oblique
  if (o.genFlags) entity.genFlags = o.genFlags
  if (o.p2) entity.p2 = copied(o.p2)
  return entity
}

export function makeMText(
  p: Point,
  height: number,
  text: string,
  o: Options<MTextEntity, 'width' | 'rot' | 'attach' | 'style' | 'lineSpacing'> = {},
): MTextEntity {
  return Object.assign(entityHead('MTEXT', o), {
    p: copied(p),
    height,
    text,
    width: o.width ?? 0,
    rot: o.rot ?? 0,
    attach: o.attach ?? 1,
    style: o.style ?? 'STANDARD',
    lineSpacing: o.lineSpacing ?? 1,
  })
}

export function makePoint(p: Point, o?: HeadOptions): PointEntity {
  return Object.assign(entityHead('POINT', o), { p: copied(p) })
}

export function makeSolid(pts: readonly Point[], o?: HeadOptions): SolidEntity {
  return Object.assign(entityHead('SOLID', o), { pts: pts.map(copied) })
}

export function makeInsert(
  block: string,
  p: Point,
  o: Options<InsertEntity, 'sx' | 'sy' | 'rot' | 'cols' | 'rows' | 'colSp' | 'rowSp'> = {},
): InsertEntity {
  return Object.assign(entityHead('INSERT', o), {
    block,
    p: copied(p),
    sx: o.sx ?? 1,
    sy: o.sy ?? 1,
    rot: o.rot ?? 0,
    cols: o.cols ?? 1,
    rows: o.rows ?? 1,
    colSp: o.colSp ?? 0,
    rowSp: o.rowSp ?? 0,
  })
}

/** Keeps the loop list it is given, without copying it. */
export function makeHatch(
  loops: HatchLoop[],
  o: Options<HatchEntity, 'solid' | 'pattern' | 'angle' | 'scale'> = {},
): HatchEntity {
  return Object.assign(entityHead('HATCH', o), {
    loops,
    solid: o.solid ?? true,
    pattern: o.pattern ?? 'SOLID',
    angle: o.angle ?? 0,
    scale: o.scale ?? 1,
  })
}

export function makeDimension(
  block: string,
  o: Options<DimensionEntity, 'dimType' | 'p' | 'text'> = {},
): DimensionEntity {
  return Object.assign(entityHead('DIMENSION', o), {
    block,
    dimType: o.dimType ?? 0,
    p: o.p ? copied(o.p) : null,
    text: o.text ?? '',
  })
}

export function makeLeader(
  pts: readonly Point[],
  o: Options<LeaderEntity, 'arrow'> = {},
): LeaderEntity {
  return Object.assign(entityHead('LEADER', o), { pts: pts.map(copied), arrow: o.arrow ?? true })
}
