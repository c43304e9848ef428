/**
 * How much of the window's memory drawings take. The browser ends a page that runs out of it, and every
 * drawing in it is gone: one that doesn't fit beside the others is refused instead.
 */
import type { Document } from '../../../src/core/model/types.ts'

/** The rest is for what is done with the drawings. */
const SHARE = 0.8
/** All threads of a page share so much, whatever the machine has. */
const MOST = 2 ** 32
/** What a browser that doesn't tell surely has. */
const LEAST = 2 ** 31

const footprints = new WeakMap<Document, number>()

/** Files from this size on, in bytes, are read only once everything unsaved has a copy. */
export const LARGE_FILE = 64 * 2 ** 20

export function noteFootprint(doc: Document, bytes: number): void {
  footprints.set(doc, (footprints.get(doc) ?? 0) + bytes)
}

export function footprintOf(docs: readonly Document[]): number {
  return docs.reduce((sum, doc) => sum + (footprints.get(doc) ?? 0), 0)
}

/** What another drawing may take beside these, in bytes. */
export function roomBeside(docs: readonly Document[]): number {
  const { memory } = performance as { memory?: { jsHeapSizeLimit: number } }
  const all = Math.min(memory?.jsHeapSizeLimit ?? LEAST, MOST)
  return SHARE * all - footprintOf(docs)
}
