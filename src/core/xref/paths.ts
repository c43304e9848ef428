/**
 * Paths as drawings write them, which may come from another kind of machine than this one: with "\" or
 * "/", with a drive letter, or on a network.
 */

export const isAbsolute = (path: string): boolean => /^([A-Za-z]:)?[\\/]/.test(path)
const isWindowsLike = (path: string): boolean => /^[A-Za-z]:|\\/.test(path)
const separatorOf = (path: string): string => (isWindowsLike(path) ? '\\' : '/')

/**
 * The names along a path. The first of an absolute path is its root: the drive, an empty text, or for a
 * network path a separator, so that joining them gives the path again.
 */
function namesOf(path: string): string[] {
  const names = path.split(/[\\/]+/).filter((name, i) => name || i === 0)
  if (/^[\\/]{2}/.test(path)) names[0] = separatorOf(path)
  return names
}

export function lastName(path: string): string {
  return path.slice(path.search(/[^\\/]*$/))
}

export function folderOf(path: string): string {
  return namesOf(path).slice(0, -1).join(separatorOf(path))
}

/** Whether both are there and name the same file. */
export function samePath(a?: string | null, b?: string | null): boolean {
  return !!a && !!b && comparable(a) === comparable(b)
}

function comparable(path: string): string {
  return isWindowsLike(path) ? path.replaceAll('/', '\\').toLowerCase() : path
}

/** `target` as a drawing at `host` would write it; unchanged when no relative path leads there. */
export function relativePath(host: string | null | undefined, target: string): string {
  if (!host || !isAbsolute(host) || !isAbsolute(target)) return target
  const separator = separatorOf(host)
  const from = namesOf(host).slice(0, -1)
  const to = namesOf(target)
  const isSame = (a: string, b: string): boolean =>
    separator === '\\' ? a.toLowerCase() === b.toLowerCase() : a === b
  let shared = 0
  while (shared < from.length && shared < to.length - 1 && isSame(from[shared], to[shared])) {
    shared++
  }
  // No way leads from one drive, or one share of a server, to another.
  const root = /^[\\/]+$/.test(from[0]) ? 3 : 1
  if (shared < root) return target
  const up = from.slice(shared).map(() => '..')
  return [...(up.length ? up : ['.']), ...to.slice(shared)].join(separator)
}

/** The path `reference` of a drawing that lies in `folder`. */
export function joinRel(folder: string, reference: string): string {
  if (!folder || isAbsolute(reference)) return reference
  // A drawing from another kind of machine may write its own separator.
  const separator = separatorOf(isAbsolute(folder) ? folder : folder + reference)
  const names = namesOf(folder).filter((name) => name !== '.')
  for (const name of namesOf(reference)) {
    if (name === '.' || !name) continue
    const last = names.at(-1)
    const canGoUp = last !== undefined && last !== '..' && !/^([A-Za-z]:|[\\/]*)$/.test(last)
    if (name === '..' && canGoUp) names.pop()
    else names.push(name)
  }
  return names.join(separator)
}
