/**
 * Names of the anonymous blocks that show dimensions: "*D" and a number. A name is given out once. A
 * dimension that was changed keeps its old block for undo, and the steps of undo and redo remove and
 * restore blocks by name, so a name that came back would show the wrong dimension or none.
 */
import { rootOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Block, Document } from '../model/types.ts'

interface GivenNames {
  /** Every lower number was taken when it was passed over. */
  next: number
  retired: Set<number>
}

const given = new WeakMap<Document, GivenNames>()

function givenIn(doc: Document): GivenNames {
  const root = rootOf(doc)
  let names = given.get(root)
  if (!names) {
    names = { next: 1, retired: new Set() }
    given.set(root, names)
    // These may be purged later without anyone saying so.
    retireBlockNames(root, root.blocks.keys())
  }
  return names
}

function numberIn(name: string): number | null {
  const digits = /^\*D(\d+)$/i.exec(name)
  return digits ? Number(digits[1]) : null
}

export const isDimensionBlock = (name: string): boolean => numberIn(name) !== null

/**
 * Blocks that showed a dimension before it was changed or erased: they are there for undo alone, and in no file.
 * `shown` is the space that is worked in.
 */
export function formerPictures(shown: Document): Block[] {
  const root = rootOf(shown)
  const pictures = [...root.blocks.values()].filter(({ name }) => isDimensionBlock(name))
  if (!pictures.length) return []
  const inUse = new Set<string>()
  for (const { entities } of [shown, root, ...(root.layouts ?? []), ...root.blocks.values()]) {
    for (const entity of entities) if ('block' in entity) inUse.add(nameKey(entity.block))
  }
  return pictures.filter(({ name }) => !inUse.has(nameKey(name)))
}

/** The lowest name that no block of the drawing has or had while it was open. */
export function anonBlockName(doc: Document): string {
  const names = givenIn(doc)
  while (names.retired.has(names.next) || blockNamed(doc, `*D${names.next}`)) names.next++
  return `*D${names.next++}`
}

/** Called for blocks that leave the drawing: an undo may bring them back. */
export function retireBlockNames(doc: Document, blockNames: Iterable<string>): void {
  const { retired } = givenIn(doc)
  for (const name of blockNames) {
    const number = numberIn(name)
    if (number !== null) retired.add(number)
  }
}

/** The drawing's block of that name, exactly or else ignoring case; none for an empty name. */
export function blockNamed(doc: Document, name: string): Block | null {
  if (!name) return null
  const exact = doc.blocks.get(name)
  if (exact) return exact
  // Thousands of these are asked for in one go; only their letter can differ.
  if (numberIn(name) !== null) {
    return doc.blocks.get(name.toLowerCase()) ?? doc.blocks.get(name.toUpperCase()) ?? null
  }
  const wanted = nameKey(name)
  for (const block of doc.blocks.values()) {
    if (nameKey(block.name) === wanted) return block
  }
  return null
}
