/**
 * Turns entities into scene items: walks into INSERTs, dimensions and the parts of composite entities,
 * leaves out what is hidden, resolves each style, and places every leaf in world coordinates.
 */
import { blockContentView } from '../blocks/attributes.ts'
import { BlockWalker, InsertCells } from '../geometry/blockWalker.ts'
import { hasFiniteSize } from '../geometry/boxes.ts'
import { clipOn, type WorldClip, worldClip } from '../geometry/clip/clipPolygon.ts'
import { leaderPoints } from '../geometry/curvePoints.ts'
import { dimensionContent } from '../geometry/dimensionContent.ts'
import { apply, compose, IDENTITY, isSimilarity, translation } from '../geometry/matrix.ts'
import { isMirroredText } from '../geometry/mirroredText.ts'
import { IN_PLACE, Placement, pen } from '../geometry/outlines/pen.ts'
import { mlineParts } from '../geometry/parts/mlines.ts'
import { clipInfinite, tessellate } from '../geometry/tessellate.ts'
import { transformEntity } from '../geometry/transform.ts'
import { hidesOwn, ShownContent } from '../model/shownContent.ts'
import { drain, type Steps } from '../model/steps.ts'
import type {
  Block,
  Document,
  Entity,
  InsertEntity,
  Matrix,
  MLeaderEntity,
  Point,
  PolylineEntity,
  TextEntity,
  XlineEntity,
} from '../model/types.ts'
import { clipItem } from './clipItem.ts'
import { hatchItem } from './hatchItems.ts'
import { type ItemTable, Leaf, Row } from './itemTable.ts'
import { leaderArrow } from './leaderArrow.ts'
import { missingReferenceLabel } from './missingReference.ts'
import { framedMLeaderParts } from './mleaderFrame.ts'
import { type OutlinedEntity, pointsPath, wideSegments, writeOutline } from './outlines.ts'
import { emitImage, emitOleFrame, emitWipeout, missingStyle } from './pictureItems.ts'
import {
  type ItemSink,
  pathItem,
  type ResolvedStyle,
  type SceneItem,
  type TextItem,
} from './sceneItems.ts'
import { layerOf, StyleTable } from './styles.ts'
import { emitText } from './textItems.ts'

const MAX_DEPTH = 8
/** Block entities handled between two pauses. */
const BUILD_TICK = 2000
/** Block content in one scene; what lies beyond is left out and reported. */
const MAX_BLOCK_ITEMS = 4_000_000
/** With edges of clip boundaries, in one scene. */
const MAX_COMPARISONS = 300_000_000

/** So many items are made at once: a drawing with no more shows them all in its first frame. */
const KEPT_ITEMS = 50_000
type Inherited = ResolvedStyle | null

/** Serves one build or one patch. */
export class Builder implements ItemSink {
  readonly doc: Document
  items: SceneItem[] = []
  /** Where items may wait as leaves; null when every item is wanted at once. */
  table: ItemTable | null = null
  /** The progress that the expansion of an INSERT pauses with. */
  frac = 0

  /** Made for the first INSERT on a layer that is off. */
  private shown: ShownContent | null = null
  private readonly styles: StyleTable
  private readonly walker = new BlockWalker({
    depth: MAX_DEPTH,
    pieces: MAX_BLOCK_ITEMS,
    comparisons: MAX_COMPARISONS,
  })
  /** The clips in force, outermost first. */
  private clips: WorldClip[] = []
  private isPlaceholder = false
  private work = 0
  private placed = IN_PLACE

  constructor(doc: Document) {
    this.doc = doc
    this.styles = new StyleTable(doc.header.ltscale || 1)
  }

  /** True once content was left out for its sheer amount or depth. */
  get cut(): boolean {
    return this.walker.cut
  }

  /** Emits an entity's items; `matrix` takes its coordinates to the world's. */
  emit(entity: Entity, matrix: Matrix, inherited: Inherited, rootId: number): void {
    if (entity.type === 'INSERT') {
      drain(this.emitSteps(entity, matrix, inherited, rootId))
      return
    }
    if (entity.invisible) return
    const { name, layer } = layerOf(this.doc, entity, inherited)
    if (hidesOwn(layer)) return
    const style = this.styles.styleFor(entity, layer, inherited, name)
    switch (entity.type) {
      case 'DIMENSION':
        this.emitDimension(entity, matrix, style, rootId)
        return
      case 'MLINE': {
        const parts = mlineParts(entity, this.doc.mlineStyles?.get(entity.styleH))
        for (const part of parts) this.emit(part, matrix, style, rootId)
        return
      }
      case 'MLEADER':
        this.emitMLeader(entity, matrix, style, rootId)
        return
      case 'LEADER':
        this.emitLeaf(entity, matrix, style, rootId)
        for (const part of leaderArrow(entity, this.doc)) this.emit(part, matrix, style, rootId)
        return
      case 'PROXY':
        for (const part of entity.parts) this.emitLeaf(part, matrix, style, rootId)
        return
      default:
        this.emitLeaf(entity, matrix, style, rootId)
    }
  }

  private emitDimension(
    entity: Extract<Entity, { type: 'DIMENSION' }>,
    matrix: Matrix,
    style: ResolvedStyle,
    rootId: number,
  ): void {
    const { entities, regenerated } = dimensionContent(entity, this.doc)
    const block = regenerated ? undefined : this.doc.blocks.get(entity.block)
    if (!regenerated && !(block && this.walker.enter(block))) return
    const { x, y } = block?.base ?? { x: 0, y: 0 }
    const placement = x || y ? compose(matrix, translation(-x, -y)) : matrix
    for (const part of entities) {
      const shown = blockContentView(part)
      if (shown) this.emit(shown, placement, style, rootId)
    }
    if (!regenerated) this.walker.leave()
  }

  private emitMLeader(
    entity: MLeaderEntity,
    matrix: Matrix,
    style: ResolvedStyle,
    rootId: number,
  ): void {
    for (const part of framedMLeaderParts(entity, this.doc)) {
      this.emit(part, matrix, style, rootId)
    }
  }

  /**
   * Leaves keep their kind under a similarity; any other matrix may make a circle an ellipse. Text in a
   * mirrored block is placed so that it can be read.
   */
  private emitLeaf(entity: Entity, matrix: Matrix, style: ResolvedStyle, rootId: number): void {
    const known = matrix === IDENTITY ? IN_PLACE : this.placed
    const mirrored = isMirroredText(entity, matrix)
    if (matrix === known.matrix && !mirrored) {
      this.build(entity, known, style, rootId)
      return
    }
    if (!mirrored && isSimilarity(matrix)) {
      this.placed = new Placement(matrix)
      this.build(entity, this.placed, style, rootId)
      return
    }
    let transformed: Entity
    try {
      transformed = transformEntity(entity, matrix)
    } catch {
      return
    }
    this.build(transformed, IN_PLACE, style, rootId)
  }

  /** Makes the item of a leaf again. */
  remake({ entity, placement, id }: Leaf, style: ResolvedStyle): SceneItem {
    this.items = []
    this.build(entity, placement, style, id)
    return this.items[0]
  }

  /** The same as `emit` for an INSERT, pausing within large blocks. */
  *emitSteps(
    insert: InsertEntity,
    matrix: Matrix,
    inherited: Inherited,
    rootId: number,
  ): Steps<void> {
    if (insert.invisible) return
    const { name, layer } = layerOf(this.doc, insert, inherited)
    const isOff = hidesOwn(layer)
    if (layer?.frozen || (isOff && !this.bringsOthers(insert))) return
    const block = this.doc.blocks.get(insert.block)
    if (!block) return
    const label = missingReferenceLabel(insert, block)
    if (label) {
      if (isOff) return
      const why = block.xref?.status === 'unloaded' ? 'unloaded' : 'missing'
      this.nameMissingReference(label, why, matrix, name, rootId)
      return
    }
    if (this.walker.isHollow(insert, this.doc)) return
    const cells = new InsertCells(insert, block.base)
    const allowed = this.walker.enter(block, cells.count)
    if (!allowed) return
    const style = this.styles.styleFor(insert, layer, inherited, name)
    const outer = this.clips
    let own: WorldClip[] = []
    try {
      own = yield* this.insertCells(insert, block, cells, allowed, matrix, style, rootId)
    } finally {
      this.clips = outer
      this.walker.leave()
    }
    for (const clip of own) {
      pen.begin().ring(clip.poly)
      const { ops, box } = pen
      this.push({ kind: 'clipFrame', ops, style, bbox: box, id: 0, pos: 0 }, rootId)
    }
  }

  private bringsOthers(insert: InsertEntity): boolean {
    this.shown ??= new ShownContent(this.doc)
    return this.shown.bringsOthers(insert)
  }

  private *insertCells(
    insert: InsertEntity,
    block: Block,
    cells: InsertCells,
    allowed: number,
    matrix: Matrix,
    style: ResolvedStyle,
    rootId: number,
  ): Steps<WorldClip[]> {
    const outer = this.clips
    const own: WorldClip[] = []
    for (let cell = 0; cell < allowed; cell++) {
      const placement = compose(matrix, cells.matrix(cell))
      if (insert.clip && clipOn(insert)) {
        if (this.walker.isClippingSpent) break
        const clip = worldClip(insert.clip, (p: Point) => apply(placement, p), this.walker)
        own.push(clip)
        this.clips = [...outer, clip]
      }
      for (const entity of block.entities) {
        const shown = entity && blockContentView(entity)
        if (shown?.type === 'INSERT') yield* this.emitSteps(shown, placement, style, rootId)
        else if (shown) this.emit(shown, placement, style, rootId)
        if (++this.work >= BUILD_TICK) {
          this.work = 0
          yield this.frac
        }
      }
      // An array of an empty block is work too.
      if (!block.entities.length && ++this.work >= BUILD_TICK) {
        this.work = 0
        yield this.frac
      }
    }
    if (own.length) this.clips = [...outer, own[0]]
    for (const attribute of insert.attribs ?? []) {
      if (!((attribute.attrib?.flags ?? 0) & 1)) this.emit(attribute, matrix, style, rootId)
    }
    return own
  }

  /** An external reference that isn't loaded shows its path instead. */
  private nameMissingReference(
    label: TextEntity,
    why: TextItem['names'],
    matrix: Matrix,
    layerName: string,
    rootId: number,
  ): void {
    if (!isSimilarity(matrix)) return
    const first = this.items.length
    this.writeLabel(label, new Placement(matrix), missingStyle(layerName), rootId)
    for (const item of this.items.slice(first)) if (item.kind === 'text') item.names = why
  }

  private writeLabel(
    label: Parameters<typeof emitText>[1],
    place: Placement,
    style: ResolvedStyle,
    rootId: number,
  ): void {
    const outer = this.isPlaceholder
    this.isPlaceholder = true
    emitText(this, label, place, style, rootId, true)
    this.isPlaceholder = outer
  }

  /** Records a finished item: cut by the clips in force, and only when it can be shown at all. */
  push(given: SceneItem, rootId: number): void {
    let item = given
    for (const clip of this.clips) {
      const left = clipItem(item, clip, clipInfinite)
      if (!left) return
      item = left
    }
    const { bbox } = item
    if (bbox && !hasFiniteSize(bbox)) return
    item.id = rootId
    item.pos = this.items.length
    this.items.push(item)
    if (this.isPlaceholder) item.ui = true
  }

  /** Builds the items of an entity that holds no others. */
  private build(e: Entity, place: Placement, style: ResolvedStyle, rootId: number): void {
    const { doc } = this
    const writeLabel = (label: Parameters<typeof emitText>[1], look: ResolvedStyle): void =>
      this.writeLabel(label, IN_PLACE, look, rootId)
    switch (e.type) {
      case 'LINE':
      case 'CIRCLE':
      case 'ARC':
      case 'ELLIPSE':
        this.pushOutline(e, place, style, rootId)
        return
      case 'XLINE':
      case 'RAY':
        this.pushInfinite(e, place, style, rootId)
        return
      case 'LWPOLYLINE':
        this.pushPolyline(e, place, style, rootId)
        return
      case 'SPLINE': {
        const points = tessellate(e, doc)[0] ?? []
        if (points.length > 1) this.push(pointsPath(points, e.closed, place, style), rootId)
        return
      }
      case 'LEADER': {
        if (e.pts.length < 2) return
        this.push(pointsPath(leaderPoints(e), false, place, style), rootId)
        return
      }
      case 'SOLID': {
        const ring = tessellate(e, doc)[0]?.slice(0, -1)
        if (!ring?.length) return
        pen.begin().ring(ring, place)
        this.push({ kind: 'fill', ops: pen.ops, style, bbox: pen.box, id: 0, pos: 0 }, rootId)
        return
      }
      case '3DFACE': {
        const edges = tessellate(e, doc)
        if (!edges.length) return
        pen.begin()
        for (const [from, to] of edges) {
          pen.move(place.x(from.x, from.y), place.y(from.x, from.y))
          pen.line(place.x(to.x, to.y), place.y(to.x, to.y))
        }
        this.push(pathItem(pen.ops, style, pen.box), rootId)
        return
      }
      case 'POINT': {
        const p = place.point(e.p)
        const bbox = { minx: p.x, miny: p.y, maxx: p.x, maxy: p.y }
        this.push({ kind: 'point', style, bbox, id: 0, pos: 0, p }, rootId)
        return
      }
      case 'HATCH': {
        const item = hatchItem(e, place, style)
        if (item) this.push(item, rootId)
        return
      }
      case 'IMAGE':
        emitImage(this, e, place, style, rootId, writeLabel)
        return
      case 'OLE2FRAME':
        emitOleFrame(this, e, place, style, rootId, writeLabel)
        return
      case 'WIPEOUT':
        emitWipeout(this, e, place, style, rootId)
        return
      case 'TEXT':
      case 'MTEXT':
        emitText(this, e, place, style, rootId)
        return
      // A layout's viewports are drawn with its sheet; what holds others never gets here.
      case 'VIEWPORT':
      case 'INSERT':
      case 'DIMENSION':
      case 'MLINE':
      case 'MLEADER':
      case 'PROXY':
        return
      default:
        e satisfies never
    }
  }

  private pushOutline(
    e: OutlinedEntity,
    place: Placement,
    style: ResolvedStyle,
    rootId: number,
  ): void {
    writeOutline(e, place)
    if (this.putOff(e, place, Row.path, style, rootId)) return
    this.push(pathItem(pen.ops, style, pen.box), rootId)
  }

  putOff(
    entity: Entity,
    place: Placement,
    row: number,
    style: ResolvedStyle,
    rootId: number,
  ): boolean {
    const { table } = this
    const isWanted = this.items.length < KEPT_ITEMS || this.clips.length || this.isPlaceholder
    if (!table || isWanted) return false
    const [minx, miny, maxx, maxy] = pen.reach
    if (Number.isFinite(maxx - minx) && Number.isFinite(maxy - miny)) {
      const isOwn = place === IN_PLACE && entity.id === rootId
      table.putOff(isOwn ? entity : new Leaf(entity, place, rootId), row, style, pen.reach)
    }
    return true
  }

  private pushInfinite(
    e: XlineEntity,
    place: Placement,
    style: ResolvedStyle,
    rootId: number,
  ): void {
    const direction = place.vector(e.dir)
    const length = Math.hypot(direction.x, direction.y) || 1
    const item = pathItem([], style, null)
    item.inf = {
      p: place.point(e.p),
      dir: { x: direction.x / length, y: direction.y / length },
      ray: e.type === 'RAY',
    }
    this.push(item, rootId)
  }

  private pushPolyline(
    e: PolylineEntity,
    place: Placement,
    style: ResolvedStyle,
    rootId: number,
  ): void {
    if (e.vertices.length < 2) return
    if (!(e.width && e.width > 0)) {
      this.pushOutline(e, place, style, rootId)
      return
    }
    for (const band of wideSegments(e, e.width, place, style)) this.push(band, rootId)
  }
}
