/** References to blocks, and tables, which are shown through the block that holds their drawing. */
import { boxAround } from '../../../geometry/bounds.ts'
import { transformEntity } from '../../../geometry/transform.ts'
import { addBlock, addEntity } from '../../../model/document.ts'
import { headOptions, makeInsert, makeLine } from '../../../model/entities.ts'
import type { Entity, InsertEntity, ProxyEntity, RawPair } from '../../../model/types.ts'
import { placementOf, proxyGraphicsBytes } from '../../../objects/proxyGraphics.ts'
import type { Rec } from '../../records.ts'
import { normHandle, type ReadContext } from '../readContext.ts'
import type { CommonProperties } from './commonProperties.ts'
import { vectorDegrees } from './planProjection.ts'
import { pointAt } from './points.ts'
import { proxyEntity } from './proxyEntity.ts'

export function buildInsert(rec: Rec, o: CommonProperties, context: ReadContext): InsertEntity {
  const name = rec.name(2)
  const insert: InsertEntity = {
    id: 0,
    type: 'INSERT',
    layer: o.layer,
    color: o.color,
    linetype: o.linetype,
    lineweight: o.lineweight,
    ltscale: o.ltscale,
    block: context.blockAsDefined(name) ?? name,
    p: pointAt(rec, 10),
    sx: rec.num(41, 1),
    sy: rec.num(42, 1),
    rot: rec.num(50),
    cols: Math.max(1, rec.int(70, 1)),
    rows: Math.max(1, rec.int(71, 1)),
    colSp: rec.num(44),
    rowSp: rec.num(45),
  }
  if (context.clipObjects.size > 0 && rec.has(360)) {
    const clip = context.clipObjects.clipOf(rec.str(360), context.doc.blocks.get(insert.block))
    if (clip) insert.clip = clip
  }
  return insert
}

/** An ACAD_TABLE as an INSERT of its block. Its cells use the same groups for other things. */
export function buildTable(rec: Rec, o: CommonProperties, context: ReadContext): InsertEntity {
  const name = rec.name(2)
  const tags = rec.tags()
  const marker = (name: string, from: number) =>
    tags.findIndex(([code, value], i) => i >= from && code === 100 && value.trim() === name)
  const reference = marker('AcDbBlockReference', 0)
  const cells = reference < 0 ? -1 : marker('AcDbTable', reference + 1)
  const own = cells < 0 ? [] : tags.slice(reference + 1, cells)

  const direction = pointAt(rec, 11)
  const turned = rec.has(11) && (direction.x !== 0 || direction.y !== 0)
  const insert = makeInsert(context.blockAsDefined(name) ?? name, pointAt(rec, 10), {
    ...o,
    sx: firstNumber(own, 41) ?? 1,
    sy: firstNumber(own, 42) ?? 1,
    rot: firstNumber(own, 50) ?? (turned ? vectorDegrees(direction) : 0),
  })
  insert.table = { raw: reference < 0 ? [] : tags.slice(reference) }
  return insert
}

/**
 * A table of which a converter could read nothing but the picture that its drawing saved. The picture tells where
 * the table's block stands; without such a block it becomes one itself, so that the table is kept like others.
 * Undefined when there is none, or the record names its block.
 */
export function tableFromPicture(
  rec: Rec,
  o: CommonProperties,
  context: ReadContext,
): InsertEntity | ProxyEntity | undefined {
  if (rec.has(2)) return undefined
  const ahead = context.tablesAhead.get(rec.a)
  if (ahead) return ahead
  const placed = tableFromBlock(rec, o, context)
  if (placed) return placed
  const picture = proxyEntity(rec, o, context)
  const parts = picture?.parts.flatMap(partInTable) ?? []
  const box = boxAround(parts)
  if (!box) return picture
  const { doc } = context
  const corner = { x: box.minx, y: box.maxy }
  // No program begins such a number with a 0.
  const { name, entities } = addBlock(doc, `*T0${doc.blocks.size}`, corner)
  for (const part of parts) addEntity(doc, part, entities)
  return Object.assign(makeInsert(name, corner, o), { table: { raw: [] } })
}

function tableFromBlock(rec: Rec, o: CommonProperties, context: ReadContext): InsertEntity | null {
  const block = context.blockAsDefined(context.tableBlocks.get(normHandle(rec.get(5))) ?? '')
  if (block === undefined || context.emptyBlocks.has(block)) return null
  const graphics = proxyGraphicsBytes(rec.tags())
  const placement = graphics && placementOf(graphics)
  if (!placement) return null
  const table: InsertEntity = { ...makeInsert(block, { x: 0, y: 0 }, o), table: { raw: [] } }
  return transformEntity(table, placement) as InsertEntity
}

/** Pictures draw lines as polylines, and also the one without length that tables hide. */
function partInTable(part: Entity): Entity[] {
  if (part.type !== 'LWPOLYLINE' || part.vertices.length !== 2 || part.vertices[0].bulge)
    return [part]
  const [from, to] = part.vertices
  return from.x === to.x && from.y === to.y ? [] : [makeLine(from, to, headOptions(part))]
}

function firstNumber(pairs: readonly RawPair[], code: number): number | null {
  const value = Number.parseFloat(pairs.find((pair) => pair[0] === code)?.[1] ?? '')
  return Number.isFinite(value) ? value : null
}
