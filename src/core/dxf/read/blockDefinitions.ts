/** The BLOCKS section: ordinary blocks, external references, and the blocks that hold a layout's entities. */
import { addBlock } from '../../model/document.ts'
import { nameKey } from '../../model/names.ts'
import type { Block, Point } from '../../model/types.ts'
import { type PairRange, Rec, recordEnd } from '../records.ts'
import type { TokenStream } from '../tokens.ts'
import { readEntityList } from './entities/entityLoop.ts'
import { pointAt } from './entities/points.ts'
import type { ReadContext } from './readContext.ts'
import type { TableFindings } from './tables.ts'

const XREF = 4
const XREF_OVERLAY = 8
const XREF_DEPENDENT = 16

interface Definition {
  name: string
  base: Point
  flags: number
  path: string
  description: string
  /** Whether the drawing that it refers to is not to be shown, as the converter of DWGs says. */
  isUnloaded: boolean
  /** The first pair of its content. */
  from: number
}

export function readBlocks(tk: TokenStream, { from, to }: PairRange, context: ReadContext): void {
  let open: Definition | null = null
  for (let i = from; i < to; i++) {
    if (tk.codes[i] !== 0) continue
    const begins = tk.is(i, 'BLOCK')
    if (!begins && !tk.is(i, 'ENDBLK')) continue
    if (open) keepDefinition(tk, open, i, context)
    open = begins ? readDefinition(new Rec(tk, i, recordEnd(tk, i, to))) : null
  }
  if (open) keepDefinition(tk, open, to, context)
}

function readDefinition(rec: Rec): Definition {
  return {
    name: rec.str(2),
    base: pointAt(rec, 10),
    flags: rec.int(70),
    path: rec.str(1).trim(),
    description: rec.str(4),
    isUnloaded: rec.int(71) === 1,
    from: rec.b,
  }
}

function keepDefinition(
  tk: TokenStream,
  definition: Definition,
  to: number,
  context: ReadContext,
): void {
  const { name, base, flags, path, isUnloaded, from } = definition
  const content = { from, to }
  const isEmpty = from >= to
  // Some converters leave the flag of an external reference out; a bound one keeps its path but has content.
  const unflagged = isEmpty && !(flags & XREF_DEPENDENT) && /\.(dwg|dxf)$/i.test(path)
  if (flags & XREF || unflagged) {
    const block = addBlock(context.doc, name, base)
    const overlay = (flags & XREF_OVERLAY) !== 0
    const status = isUnloaded || context.unloadedReferences.has(name) ? 'unloaded' : 'pending'
    block.xref = { path, flags: flags | XREF, overlay, status }
    return
  }
  if (flags & XREF_DEPENDENT) return
  const space = /^[*$](model_space|paper_space)(.*)$/is.exec(name)
  if (!space) {
    const block = addBlock(context.doc, name, base)
    const units = context.blockUnits.get(name)
    if (units !== undefined) block.units = units
    if (definition.description) block.description = definition.description
    readEntityList(tk, content, block.entities, context)
  } else if (nameKey(space[1]) === 'PAPER_SPACE' && space[2] !== '') {
    readEntityList(tk, content, context.paperList(name), context)
  }
  // Model space and the current layout are read from the ENTITIES section.
}

/** An anonymous block made from a dynamic one goes by the dynamic block's name. */
export function nameDynamicBlocks(found: TableFindings, context: ReadContext): void {
  const { blocks } = context.doc
  let byUpperName: Map<string, Block> | null = null
  for (const { name, from, source = '' } of found.dynamicBlocks) {
    const effectiveName = from ?? context.blockRecords.get(source)
    if (!effectiveName || effectiveName === name || effectiveName.startsWith('*')) continue
    let block = blocks.get(name)
    if (!block) {
      byUpperName ??= firstByUpperName(blocks)
      block = byUpperName.get(nameKey(name))
    }
    if (block) block.effectiveName = effectiveName
  }
}

function firstByUpperName(blocks: ReadonlyMap<string, Block>): Map<string, Block> {
  const index = new Map<string, Block>()
  for (const [name, block] of blocks) {
    const upper = nameKey(name)
    if (!index.has(upper)) index.set(upper, block)
  }
  return index
}
