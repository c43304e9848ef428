/**
 * A drawing without a folder can only name what it refers to by full paths. Once it has one they count from there,
 * as any other's: they lead to the same files when the folder is moved or copied with them.
 */
import { ownLists } from '../model/document.ts'
import type { Document, ImageEntity } from '../model/types.ts'
import { isAbsolute, relativePath } from './paths.ts'
import { ownXrefs } from './records.ts'

export function hasFullPaths(doc: Document): boolean {
  const named = [...ownXrefs(doc).map(({ xref }) => xref), ...ownPictures(doc)]
  return named.some(({ path }) => isAbsolute(path))
}

/**
 * Names them as seen from the drawing's file. That is no change of the drawing, and what comes back undoes it, should
 * the file not be written.
 */
export function countFrom(file: string, doc: Document): () => void {
  const before = new Map<{ path: string }, string>()
  const name = (named: { path: string }): void => {
    // Pictures may share the definition of one file.
    if (before.has(named)) return
    before.set(named, named.path)
    named.path = relativePath(file, named.path)
  }
  for (const { xref } of ownXrefs(doc)) name(xref)
  for (const picture of ownPictures(doc)) {
    const shown = doc.images?.get(picture.path)
    name(picture)
    if (picture.def) name(picture.def)
    if (shown) doc.images?.set(picture.path, shown)
  }
  return () => {
    for (const [named, path] of before) named.path = path
  }
}

function ownPictures(doc: Document): ImageEntity[] {
  return ownLists(doc).flatMap((entities) => entities.filter((e) => e.type === 'IMAGE'))
}
