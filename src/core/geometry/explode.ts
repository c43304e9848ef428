/** Taking compound entities apart, one level deep. */
import { BYBLOCK, copyEntity } from '../model/document.ts'
import { type HeadOptions, headOptions, makeArc, makeLine } from '../model/entities.ts'
import { CodedError } from '../model/errors.ts'
import { drain, type Steps } from '../model/steps.ts'
import type {
  ArcEntity,
  AttributeText,
  DimensionEntity,
  Document,
  Entity,
  InsertEntity,
  LineEntity,
  Matrix,
  PolylineEntity,
} from '../model/types.ts'
import { BlockWalker, InsertCells, MAX_PIECES } from './blockWalker.ts'
import { dimensionContent } from './dimensionContent.ts'
import { bulgeToArc, DEG, dist, EPS, normAngle, STRAIGHT_BULGE, translation } from './matrix.ts'
import { mlineParts } from './parts/mlines.ts'
import { transformEntity } from './transform.ts'

const STEP_PIECES = 512

/**
 * The pieces of an entity; none when it has no parts. Pieces from a block keep the ids they have there
 * and name their source as `parent`. Throws "SHEAR" for a piece that can't be placed.
 */
export function* explodeSteps(e: Entity, doc: Document | null): Steps<Entity[]> {
  switch (e.type) {
    case 'LWPOLYLINE':
      return polylinePieces(e, e)
    case 'MLINE':
      return mlineParts(e, doc?.mlineStyles?.get(e.styleH)).flatMap((part) =>
        part.type === 'LINE'
          ? [makeLine(part.p1, part.p2, headOptions(e))]
          : polylinePieces(part, e),
      )
    case 'INSERT': {
      const block = doc?.blocks.get(e.block)
      if (!doc || !block) return []
      const cells = new InsertCells(e, block.base)
      if (new BlockWalker().enter(block, cells.count) < cells.count) {
        throw new CodedError(
          `This array of blocks is too large to explode (more than ${MAX_PIECES} pieces).`,
          'TOO_LARGE',
        )
      }
      const pieces: Entity[] = []
      for (let cell = 0; cell < cells.count; cell++) {
        yield* placeBlock(e, block.entities, cells.matrix(cell), doc, pieces)
      }
      for (const attribute of e.attribs ?? []) {
        if ((attribute.attrib?.flags ?? 0) & 1) continue
        const piece = copyEntity<AttributeText>(attribute, 'attrib')
        piece.id = 0
        piece.parent = e
        pieces.push(piece)
      }
      return pieces
    }
    case 'DIMENSION': {
      const block = doc?.blocks.get(e.block)
      if (!doc || !block) return []
      const { entities, regenerated } = dimensionContent(e, doc)
      if (regenerated) {
        return entities.map((entity) => {
          const piece = copyEntity(entity)
          piece.parent = e
          return piece
        })
      }
      const pieces: Entity[] = []
      yield* placeBlock(e, entities, translation(-block.base.x, -block.base.y), doc, pieces)
      return pieces
    }
    case 'LINE':
    case 'XLINE':
    case 'RAY':
    case 'CIRCLE':
    case 'ARC':
    case 'ELLIPSE':
    case 'SPLINE':
    case 'TEXT':
    case 'MTEXT':
    case 'POINT':
    case 'SOLID':
    case '3DFACE':
    case 'HATCH':
    case 'LEADER':
    case 'MLEADER':
    case 'IMAGE':
    case 'WIPEOUT':
    case 'OLE2FRAME':
    case 'VIEWPORT':
    case 'PROXY':
      return []
    default:
      return e satisfies never
  }
}

export function explode(e: Entity, doc: Document | null): Entity[] {
  return drain(explodeSteps(e, doc))
}

/** One LINE or ARC for each segment, with the properties of `source`. */
function polylinePieces(
  { vertices, closed }: Pick<PolylineEntity, 'vertices' | 'closed'>,
  source: Entity,
): (LineEntity | ArcEntity)[] {
  const pieces: (LineEntity | ArcEntity)[] = []
  const segments = closed ? vertices.length : vertices.length - 1
  for (let i = 0; i < segments; i++) {
    const from = vertices[i]
    const to = vertices[(i + 1) % vertices.length]
    if (Math.abs(from.bulge) > STRAIGHT_BULGE && dist(from, to) > EPS) {
      const { c, r, a0, sweep } = bulgeToArc(from, to, from.bulge)
      const start = normAngle(sweep > 0 ? a0 : a0 + sweep) / DEG
      const end = normAngle(sweep > 0 ? a0 + sweep : a0) / DEG
      pieces.push(makeArc(c, r, start, end, headOptions(source)))
    } else {
      pieces.push(makeLine(from, to, headOptions(source)))
    }
  }
  return pieces
}

/** Adds the entities of a block, placed by `matrix`, to `pieces`. */
function* placeBlock(
  source: InsertEntity | DimensionEntity,
  entities: readonly Entity[],
  matrix: Matrix,
  doc: Document,
  pieces: Entity[],
): Steps<void> {
  const place = (entity: Entity): void => {
    const piece = transformEntity(entity, matrix)
    piece.parent = source
    pieces.push(piece)
  }
  for (const entity of entities) {
    if ('attdef' in entity && entity.attdef) {
      const shown = constantText(entity)
      if (!shown) continue
      place(shown)
    } else if (entity.type === 'PROXY') {
      for (const part of entity.parts) place(part)
    } else {
      if (entity.type === 'DIMENSION') {
        const content = dimensionContent(entity, doc)
        if (content.regenerated) {
          for (const part of content.entities) place({ ...part, ...inherited(part, entity) })
          continue
        }
      }
      place(entity)
    }
    if (pieces.length % STEP_PIECES === 0) yield
  }
}

/** An attribute definition shows in an INSERT when it is constant (flag 2) and not invisible (flag 1). */
function constantText(definition: AttributeText): AttributeText | null {
  const { attdef, ...text } = definition
  return attdef && (attdef.flags & 3) === 2 ? { ...text, text: attdef.default } : null
}

/** How a piece of a block or dimension looks, with what it takes from that. */
export function inherited(piece: Entity, source: Entity): HeadOptions {
  const { layer, color, linetype, lineweight, alpha } = piece
  return {
    layer: !layer || layer === '0' ? source.layer : layer,
    color: color === BYBLOCK ? source.color : color,
    linetype: !linetype || /^byblock$/i.test(linetype) ? source.linetype : linetype,
    lineweight: lineweight === -2 ? source.lineweight : lineweight,
    alpha: alpha === -2 ? source.alpha : alpha,
  }
}
