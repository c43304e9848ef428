/** What is said once for each drawing: a message that comes every time is read by nobody. */
import { rootOf } from '../../src/core/model/document.ts'
import type { Document } from '../../src/core/model/types.ts'

const told = new WeakMap<Document, Set<string>>()

/** False when it was said of this drawing before. */
export function isNews(text: string, doc: Document): boolean {
  const drawing = rootOf(doc)
  const known = told.get(drawing) ?? new Set()
  if (known.has(text)) return false
  told.set(drawing, known.add(text))
  return true
}
