/** DIMANGULAR: the angle between two lines, of an arc, or between two points seen from a vertex. */
import { buildDimension } from '../../../src/core/dimension/build.ts'
import { DEG, dist, normAngle } from '../../../src/core/geometry/matrix.ts'
import { angleOf, cross, minus, polar } from '../../../src/core/geometry/vectors.ts'
import type {
  ArcEntity,
  DimensionDefinition,
  LineEntity,
  Point,
} from '../../../src/core/model/types.ts'
import { TO_READ } from '../../viewport/types.ts'
import type { ToolKey } from '../tool.ts'
import { DimTool, SAME_POINT } from './dimTool.ts'

/** What the angle is read from, as far as it is known. */
type Source =
  | { kind: 'lines'; first: LineEntity; second?: LineEntity }
  | { kind: 'arc'; arc: ArcEntity }
  | { kind: 'vertex'; vertex?: Point; p1?: Point; p2?: Point }

export class DimAngularTool extends DimTool {
  readonly name = 'DIMANGULAR'
  private source: Source | null = null

  protected startOver(): void {
    this.source = null
  }

  protected get question(): string {
    const { source } = this
    if (!source) return 'select arc, circle, line or <specify vertex>'
    if (source.kind === 'lines' && !source.second) return 'select second line'
    if (source.kind === 'vertex') {
      if (!source.vertex) return 'angle vertex'
      if (!source.p1) return 'first angle endpoint'
      if (!source.p2) return 'second angle endpoint'
    }
    return 'dimension arc line location'
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter') return super.key(ev)
    this.source ??= { kind: 'vertex' }
    return true
  }

  protected take(p: Point, raw: Point): void {
    const { source } = this
    const def = this.definition(p)
    if (def) this.placeAt(def)
    else if (!source) this.select(p, raw)
    else if (source.kind === 'lines') this.selectSecond(source.first, raw)
    else if (source.kind === 'vertex') this.takeVertexPoint(source, p)
  }

  private placeAt(def: DimensionDefinition): void {
    try {
      buildDimension(def, this.style)
    } catch (error) {
      this.h.toast((error as Error).message)
      return
    }
    this.finish(def)
  }

  private select(p: Point, raw: Point): void {
    const entity = this.vp.pickLine(raw, TO_READ)
    if (entity?.type === 'LINE') this.source = { kind: 'lines', first: entity }
    else if (entity?.type === 'ARC' && sweepOf(entity) > 1e-9)
      this.source = { kind: 'arc', arc: entity }
    else if (entity?.type === 'CIRCLE' || entity?.type === 'ARC') {
      const { c, r } = entity
      const p1 = polar(c, r, angleOf(c, p))
      this.source = { kind: 'vertex', vertex: { ...c }, p1 }
    } else {
      this.h.toast('Select an arc, circle or line, or press Enter to specify the vertex.')
      return
    }
    this.picked = [entity]
  }

  private selectSecond(first: LineEntity, raw: Point): void {
    const second = this.vp.pickLine(raw, TO_READ)
    if (second?.type !== 'LINE') {
      this.h.toast('Select a line.')
      return
    }
    const [u, v] = [first, second].map(({ p1, p2 }) => minus(p2, p1))
    if (Math.abs(cross(u, v)) <= 1e-9 * Math.hypot(u.x, u.y) * Math.hypot(v.x, v.y)) {
      this.h.toast('The lines are parallel; select a line at an angle to the first.')
      return
    }
    this.source = { kind: 'lines', first, second }
    this.picked = [first, second]
  }

  private takeVertexPoint(source: Source & { kind: 'vertex' }, p: Point): void {
    const { vertex, p1 } = source
    if (!vertex) {
      this.source = { ...source, vertex: p }
      this.vp.lastPoint = p
    } else if (dist(vertex, p) < SAME_POINT) return
    else if (!p1) this.source = { ...source, p1: p }
    else {
      this.source = { ...source, p2: p }
      this.vp.lastPoint = null
    }
  }

  override takeBack(): Point | null {
    const { source, picked, vp } = this
    if (source?.kind !== 'vertex') {
      const taken = super.takeBack()
      if (taken && source?.kind === 'lines' && source.second) {
        this.source = { kind: 'lines', first: source.first }
        this.picked = [source.first]
      }
      return taken
    }
    const { vertex, p1, p2 } = source
    // A circle that was picked gave the vertex and the first end.
    if (!vertex || (picked.length && !p2)) return super.takeBack()
    if (p2) this.source = { kind: 'vertex', vertex, p1 }
    else this.source = p1 ? { kind: 'vertex', vertex } : { kind: 'vertex' }
    vp.lastPoint = p1 && !picked.length ? vertex : null
    return p2 ?? p1 ?? vertex
  }

  /** Null while more must be picked. */
  private definition(at: Point): DimensionDefinition | null {
    const { source } = this
    if (source?.kind === 'arc') return arcAngle(source.arc, at)
    if (source?.kind === 'lines' && source.second) {
      const [l1, l2] = [source.first, source.second].map(({ p1, p2 }): [Point, Point] => [
        { ...p1 },
        { ...p2 },
      ])
      return { kind: 'angular', l1, l2, at }
    }
    if (source?.kind !== 'vertex') return null
    const { vertex, p1, p2 } = source
    return vertex && p1 && p2 ? { kind: 'angular3', vertex, p1, p2, at } : null
  }

  protected sketch(ctx: CanvasRenderingContext2D, cursor: Point): void {
    const def = this.definition(cursor)
    const { source } = this
    if (def) this.drawDef(ctx, def)
    else if (source?.kind === 'vertex' && source.vertex) {
      this.dashed(ctx, source.vertex, cursor)
      if (source.p1) this.dashed(ctx, source.vertex, source.p1)
    }
  }
}

/** In radians; 0 for an arc that goes all the way round. */
const sweepOf = ({ a0, a1 }: ArcEntity) => normAngle((a1 - a0) * DEG)

/** The arc's own angle, wherever the cursor is. */
function arcAngle(arc: ArcEntity, cursor: Point): DimensionDefinition {
  const { c, r } = arc
  const start = arc.a0 * DEG
  const sweep = sweepOf(arc)
  const turned = normAngle(angleOf(c, cursor) - start)
  // On a side of the angle, rounding would decide between it and the rest of the circle.
  const isInside = turned > 1e-9 && turned < sweep - 1e-9
  const away = dist(c, cursor)
  return {
    kind: 'angular3',
    vertex: { ...c },
    p1: polar(c, r, start),
    p2: polar(c, r, start + sweep),
    at: polar(c, away > SAME_POINT ? away : 1, start + (isInside ? turned : sweep / 2)),
  }
}
