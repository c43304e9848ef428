/** DIMRADIUS, DIMDIAMETER, DIMJOGGED and DIMARC: the sizes of arcs and circles. */
import { dist, mid, TAU } from '../../../src/core/geometry/matrix.ts'
import { type ArcPrimitive, onArc, toPrims } from '../../../src/core/geometry/primitives.ts'
import { angleOf, polar } from '../../../src/core/geometry/vectors.ts'
import type {
  ArcEntity,
  CircleEntity,
  DimensionDefinition,
  Entity,
  Point,
} from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { TO_READ } from '../../viewport/types.ts'
import { DimTool, SAME_POINT } from './dimTool.ts'

function pointTowards(center: Point, radius: number, p: Point): Point {
  const angle = dist(center, p) > SAME_POINT ? angleOf(center, p) : 0
  return polar(center, radius, angle)
}

/** The curve is asked for first. */
abstract class DimCurveTool extends DimTool {
  protected curve: Pick<CircleEntity | ArcEntity, 'c' | 'r'> | null = null

  protected startOver(): void {
    this.curve = null
  }

  protected select(at: Point): void {
    const curve = this.vp.pickLine(at, TO_READ)
    if (curve?.type === 'CIRCLE' || curve?.type === 'ARC') {
      this.picked = [curve]
      this.curve = curve
    } else this.h.toast('Select an arc or a circle.')
  }
}

export class DimRadialTool extends DimCurveTool {
  readonly name: string
  private readonly kind: 'radius' | 'diameter'

  constructor(host: AppHost, kind: 'radius' | 'diameter') {
    super(host)
    this.kind = kind
    this.name = `DIM${kind.toUpperCase()}`
  }

  protected get question(): string {
    return this.curve ? 'dimension line location' : 'select arc or circle'
  }

  protected take(p: Point, raw: Point): void {
    const def = this.definition(p)
    if (def) this.finish(def)
    else this.select(raw)
  }

  private definition(at: Point): DimensionDefinition | null {
    if (!this.curve) return null
    const { c, r } = this.curve
    return { kind: this.kind, center: { ...c }, p: pointTowards(c, r, at) }
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    this.drawDef(ctx, this.definition(cursor))
  }
}

export class DimJoggedTool extends DimCurveTool {
  readonly name = 'DIMJOGGED'
  /** The centre shown in place of the true one. */
  private nearer: Point | null = null
  private at: Point | null = null

  protected override startOver(): void {
    super.startOver()
    this.nearer = null
    this.at = null
  }

  protected get question(): string {
    if (this.at) return 'specify jog location'
    if (this.nearer) return 'specify dimension line location'
    return this.curve ? 'specify center location override' : 'select arc or circle'
  }

  protected take(p: Point, raw: Point): void {
    if (!this.curve) this.select(raw)
    else if (!this.nearer) this.nearer = p
    else if (!this.at) this.at = p
    else {
      const def = this.definition(p)
      if (def) this.finish(def)
    }
  }

  override takeBack(): Point | null {
    const { at, nearer } = this
    if (at) this.at = null
    else this.nearer = null
    return at ?? nearer ?? super.takeBack()
  }

  /** With the cursor as the next point. */
  private definition(cursor: Point): DimensionDefinition | null {
    const { curve, nearer } = this
    if (!curve || !nearer) return null
    const at = this.at ?? cursor
    return {
      kind: 'jogged',
      center: { ...curve.c },
      chord: pointTowards(curve.c, curve.r, at),
      override: nearer,
      jog: this.at ? cursor : mid(at, nearer),
      at,
      jogAngle: Math.PI / 4,
    }
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    this.drawDef(ctx, this.definition(cursor))
  }
}

/** The arc of an ARC or a polyline that was meant by a click at `p`. */
function arcPieceAt(e: Entity | null, p: Point): ArcPrimitive | null {
  if (e?.type !== 'ARC' && e?.type !== 'LWPOLYLINE') return null
  const arcs = toPrims(e).filter(
    (piece): piece is ArcPrimitive => piece.k === 'arc' && piece.sweep < TAU - 1e-9,
  )
  const missOf = ({ c, r }: ArcPrimitive) => Math.abs(r - dist(c, p))
  const least = Math.min(...arcs.map(missOf))
  // The arcs of one circle differ by rounding alone.
  const near = arcs.filter((arc) => missOf(arc) <= least + 1e-6 * arc.r)
  return near.find((arc) => onArc(arc, p)) ?? near[0] ?? null
}

export class DimArcTool extends DimTool {
  readonly name = 'DIMARC'
  private arc: ArcPrimitive | null = null

  protected startOver(): void {
    this.arc = null
  }

  protected get question(): string {
    return this.arc ? 'specify arc length dimension location' : 'select arc or polyline arc segment'
  }

  protected take(p: Point, raw: Point): void {
    const def = this.definition(p)
    if (def) {
      this.finish(def)
      return
    }
    const entity = this.vp.pickLine(raw, TO_READ)
    this.arc = arcPieceAt(entity, p)
    if (entity && this.arc) this.picked = [entity]
    else this.h.toast('Select an arc or a polyline arc segment.')
  }

  /** The location is kept on the middle of the arc, so that never the rest of the circle is measured. */
  private definition(cursor: Point): DimensionDefinition | null {
    if (!this.arc) return null
    const { c, r, a0, sweep } = this.arc
    const away = dist(c, cursor)
    return {
      kind: 'arc',
      center: { ...c },
      p1: polar(c, r, a0),
      p2: polar(c, r, a0 + sweep),
      at: polar(c, away > SAME_POINT ? away : r, a0 + sweep / 2),
    }
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    this.drawDef(ctx, this.definition(cursor))
  }
}
