/** Drawings of the same name, as two revisions in two folders often are, are told apart by their folders. */
import type { CompareSource } from './chooseDrawings.ts'

type Named = Pick<CompareSource, 'tab'> & { file: Pick<CompareSource['file'], 'name' | 'path'> }

/** What each of these drawings is called beside the others. */
export function namesApart(sources: readonly Named[]): string[] {
  return sources.map((source) => {
    const { name, path } = source.file
    const others = sources.filter((other) => other !== source && other.file.name === name)
    const elsewhere = others.filter(({ file }) => file.path !== path)
    const isFileOfTab = !source.tab && elsewhere.length < others.length
    const marks = [folderApart(path, elsewhere), isFileOfTab && 'as saved'].filter(Boolean)
    return marks.length ? `(${marks.join(', ')}) ${name}` : name
  })
}

/** As little of the path as none of the others has. */
function folderApart(path: string | null, others: readonly Named[]): string {
  if (!path || !others.length) return ''
  const own = foldersOf(path)
  const rest = others.map(({ file }) => foldersOf(file.path ?? ''))
  let shared = 0
  while (shared < own.length && rest.every((folders) => folders[shared] === own[shared])) shared++
  let end = shared + 1
  while (end < own.length && rest.some((folders) => isSameUpTo(end, folders, own))) end++
  return own.slice(shared, end).reverse().join('/')
}

const isSameUpTo = (end: number, a: readonly string[], b: readonly string[]): boolean =>
  b.slice(0, end).every((folder, i) => folder === a[i])

/** The innermost first. */
function foldersOf(path: string): string[] {
  return path
    .split(/[\\/]+/)
    .filter(Boolean)
    .slice(0, -1)
    .reverse()
}
