/** Blocks in blocks: a block that leads to itself could never be drawn. */
import { rootOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Document, Entity } from '../model/types.ts'

/** Whether an INSERT among the entities leads to the block `name`, directly or through other blocks. */
export function reachesBlock(doc: Document, entities: readonly Entity[], name: string): boolean {
  const leading = blocksLeadingTo(doc, name)
  return insertedBlocks(entities).some((inner) => leading.has(inner))
}

export function selfReference(name: string): string {
  return `Block "${name}" cannot contain a reference to itself.`
}

/** The keys of the names of a block and of all that show it, at any depth. */
export function blocksLeadingTo(doc: Document, name: string): ReadonlySet<string> {
  const holders = new Map<string, string[]>()
  for (const [key, { entities }] of rootOf(doc).blocks) {
    for (const inner of new Set(insertedBlocks(entities))) {
      const known = holders.get(inner)
      if (known) known.push(nameKey(key))
      else holders.set(inner, [nameKey(key)])
    }
  }
  // A set grows while it is walked through.
  const leading = new Set([nameKey(name)])
  for (const inner of leading) for (const holder of holders.get(inner) ?? []) leading.add(holder)
  return leading
}

function insertedBlocks(entities: readonly Entity[]): string[] {
  return entities.flatMap((entity) => (entity.type === 'INSERT' ? [nameKey(entity.block)] : []))
}
