/** The rules of the file tabs: which tab shows a path, comes next, or is closed by a menu entry. */
import type { DocState, FileRecord } from './docState.ts'

/** Windows compares paths without case and takes both slashes; elsewhere they are exact. */
export function pathKey(path: string): string {
  const isWindows = /^[a-z]:[\\/]/i.test(path) || path.startsWith('\\\\')
  return isWindows ? path.replaceAll('/', '\\').toLowerCase() : path
}

/** The tab that holds a file, by this name or, through links, by another. */
export function findTabByPath<Tab extends { file: Pick<FileRecord, 'path' | 'read'> }>(
  tabs: readonly Tab[],
  path: string | null | undefined,
  realPath: string | null | undefined = path,
): Tab | null {
  if (!path) return null
  const keys = [path, realPath ?? path].map(pathKey)
  const isHeld = ({ path, read }: Tab['file']) =>
    path !== null && [path, read?.realPath ?? path].some((name) => keys.includes(pathKey(name)))
  return tabs.find(({ file }) => isHeld(file)) ?? null
}

/** The files of an earlier session without those that are open as a recovered copy, which is the newer one. */
export function withoutRecovered<File extends { path: string | null }>(
  files: readonly File[],
  tabs: readonly Pick<DocState, 'recoveredFrom'>[],
): File[] {
  const recovered = new Set(
    tabs.flatMap(({ recoveredFrom: from }) =>
      from?.path && !from.isOutdated ? [pathKey(from.path)] : [],
    ),
  )
  return files.filter(({ path }) => !path || !recovered.has(pathKey(path)))
}

/** Where the tab to show stands once the tab at `closing` is gone; -1 when none is left. */
export function indexAfterClose(count: number, closing: number, active: number): number {
  if (count <= 1) return -1
  if (closing < active) return active - 1
  return Math.min(active, count - 2)
}

export function cycleIndex(count: number, active: number, step: number): number {
  return count ? (((active + step) % count) + count) % count : -1
}

/** An untouched new drawing, which may make room for an opened one. */
export function isBlankTab({ file, session, doc }: DocState): boolean {
  return !file.path && !session.dirty && !doc.entities.length
}

export type TabSelection = 'this' | 'others' | 'left' | 'right' | 'all'

/** The tabs that a menu entry of the tab `id` closes, in strip order. */
export function tabsToClose(ids: readonly number[], id: number, which: TabSelection): number[] {
  if (which === 'all') return [...ids]
  const place = ids.indexOf(id)
  if (place < 0) return []
  return ids.filter((_, index) => {
    if (which === 'this') return index === place
    if (which === 'others') return index !== place
    return which === 'left' ? index < place : index > place
  })
}
