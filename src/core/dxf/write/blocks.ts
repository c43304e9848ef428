/** The BLOCKS and ENTITIES sections: block definitions, model space, and the sheets of paper space. */
import { ATT_CONSTANT, isAttributeDefinition } from '../../blocks/attributes.ts'
import { viewportClipEntity } from '../../layouts/viewports.ts'
import { isSameName } from '../../model/names.ts'
import type { Block, Entity, ExternalReference, Layout, Point } from '../../model/types.ts'
import { isVeryLong, verticesAheadSteps, writeEntity } from './entityRecords.ts'
import type { Out } from './output.ts'
import { FIXED, hex, type Writing } from './writing.ts'

const XREF = 4
const OVERLAY = 8
const ANONYMOUS = 1
const HAS_ATTRIBUTES = 2
const ENTITIES_PER_STEP = 1024

/** A sheet and where it goes: the one the file opens on is *Paper_Space, the others are blocks of their own. */
export interface Sheet {
  name: string
  /** Null for the sheet that a drawing without layouts gets. */
  layout: Layout | null
  blockName: string
  isActive: boolean
  record: number
  handle: number
}

/** The sheets in order; draws the handles of those that aren't active. */
export function planSheets(writing: Writing): Sheet[] {
  const { doc, options } = writing
  const layouts: (Layout | null)[] = doc.layouts?.length ? doc.layouts : [null]
  const names = layouts.map((layout) => layout?.name ?? 'Layout1')
  const wanted = (options.space ?? doc.header).activeLayout ?? ''
  const active = Math.max(
    0,
    names.findIndex((name) => isSameName(name, wanted)),
  )
  let number = 0
  return layouts.map((layout, i) => {
    const isActive = i === active
    return {
      name: names[i],
      layout,
      isActive,
      blockName: isActive ? '*Paper_Space' : `*Paper_Space${number++}`,
      record: isActive ? FIXED.paperRecord : writing.handle(),
      handle: isActive ? FIXED.paperLayout : writing.handle(),
    }
  })
}

/**
 * As they are drawn, but for what must come earlier: other programs take a sheet's first VIEWPORT as its view of
 * the paper, and a VIEWPORT names its clip boundary by the handle that this was written with.
 */
function paperOrder(entities: readonly Entity[], { clipBoundaries }: Writing): Entity[] {
  const ordered = new Set(entities.filter((e) => e.type === 'VIEWPORT' && e.paper))
  for (const entity of entities) {
    const boundary = entity.type === 'VIEWPORT' && clipBoundaries.get(entity)
    if (boundary) ordered.add(boundary)
    ordered.add(entity)
  }
  return [...ordered]
}

export class EntityWriter {
  private readonly writing: Writing
  private visited = 0

  constructor(writing: Writing) {
    this.writing = writing
  }

  /** Pauses now and then, counted over everything this writer writes. */
  *list(o: Out, entities: readonly Entity[], owner: number): Generator<undefined, void, void> {
    const ownerText = hex(owner)
    const { report } = this.writing
    for (const entity of entities) {
      if (isVeryLong(entity)) yield* verticesAheadSteps(this.writing, entity)
      if (writeEntity(this.writing, o, entity, ownerText)) report.entities++
      if (++this.visited % ENTITIES_PER_STEP === 0) yield
    }
  }

  *blocks(o: Out): Generator<undefined, void, void> {
    const { writing } = this
    for (const [block, record] of writing.blockRecords) {
      const { xref } = block
      const name = writing.blockName(block.name)
      blockHead(writing, o, record, name, {
        flags: blockFlags(block),
        base: block.base,
        path: xref?.path ?? '',
        description: block.description,
      })
      if (!xref) yield* this.list(o, block.entities, record)
      blockEnd(writing, o, record)
      writing.report.blocks++
    }
  }

  /** The active sheet goes among the entities, the others among the blocks. */
  *sheets(blocks: Out, entities: Out, sheets: readonly Sheet[]): Generator<undefined, void, void> {
    const { writing } = this
    for (const { layout } of sheets) if (layout) findBoundaries(writing, layout.entities)
    writing.isPaper = true
    for (const { layout, isActive, record, blockName } of sheets) {
      const content = paperOrder(layout?.entities ?? [], writing)
      writing.viewportNumbers.clear()
      if (isActive) {
        yield* this.list(entities, content, record)
        continue
      }
      blockHead(writing, blocks, record, blockName)
      yield* this.list(blocks, content, record)
      blockEnd(writing, blocks, record)
    }
    writing.isPaper = false
  }
}

function findBoundaries(writing: Writing, entities: readonly Entity[]): void {
  for (const entity of entities) {
    if (entity.type !== 'VIEWPORT') continue
    const boundary = viewportClipEntity(entity, entities)
    if (!boundary) continue
    writing.clipBoundaries.set(entity, boundary)
    writing.namedEntities.set(boundary, null)
  }
}

export const xrefFlags = ({ flags, overlay }: ExternalReference): number =>
  (flags || (overlay ? XREF | OVERLAY : XREF)) | XREF

function blockFlags({ name, xref, entities }: Block): number {
  if (xref) return xrefFlags(xref)
  // Without this one, some programs don't ask for the attributes of a block they place.
  const asks = entities.some((e) => isAttributeDefinition(e) && !(e.attdef.flags & ATT_CONSTANT))
  return (name.startsWith('*') ? ANONYMOUS : 0) + (asks ? HAS_ATTRIBUTES : 0)
}

function blockHead(
  writing: Writing,
  o: Out,
  record: number,
  name: string,
  {
    flags = 0,
    base = { x: 0, y: 0 },
    path = '',
    description = '',
  }: { flags?: number; base?: Point; path?: string; description?: string } = {},
): void {
  blockEntity(writing, o, 'BLOCK', record)
  o.p(100, 'AcDbBlockBegin')
  o.p(2, name)
  o.p(70, flags)
  o.pt(10, base.x, base.y)
  o.p(3, name)
  o.p(1, path)
  if (description) o.p(4, description)
}

function blockEnd(writing: Writing, o: Out, record: number): void {
  blockEntity(writing, o, 'ENDBLK', record)
  o.p(100, 'AcDbBlockEnd')
}

function blockEntity(writing: Writing, o: Out, type: string, record: number): void {
  o.p(0, type)
  o.p(5, hex(writing.handle()))
  o.p(330, hex(record))
  o.p(100, 'AcDbEntity')
  if (writing.isPaper) o.p(67, 1)
  o.p(8, '0')
}

export function blocksSection(writing: Writing, o: Out, blocks: Out): void {
  o.ready('0\r\nSECTION\r\n2\r\nBLOCKS\r\n')
  for (const [name, record] of [
    ['*Model_Space', FIXED.modelRecord],
    ['*Paper_Space', FIXED.paperRecord],
  ] as const) {
    blockHead(writing, o, record, name)
    blockEnd(writing, o, record)
  }
  o.append(blocks)
  o.p(0, 'ENDSEC')
}

export function entitiesSection(o: Out, entities: Out): void {
  o.ready('0\r\nSECTION\r\n2\r\nENTITIES\r\n')
  o.append(entities)
  o.p(0, 'ENDSEC')
}
