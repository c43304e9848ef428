/**
 * The files that the window may name: those the user opened, chose, dropped or handed over in this
 * run of the program. Nothing is ever taken out again.
 */
import { resolve } from 'node:path'

/** As long as a path can be on Linux. */
export const LONGEST_PATH = 4096

export type Grants = ReturnType<typeof createGrants>

/** One file spelled in two cases is one file on Windows. */
export function pathKey(path: string): string {
  return process.platform === 'win32' ? resolve(path).toLowerCase() : resolve(path)
}

export function createGrants() {
  const granted = new Set<string>()
  const recovered = new Set<string>()

  function checked(path: unknown, isKnown: (key: string) => boolean): string {
    if (typeof path !== 'string' || !path || path.length > LONGEST_PATH || path.includes('\0'))
      throw new TypeError('invalid path')
    if (!isKnown(pathKey(path))) throw new Error('path was not opened or chosen in this session')
    return resolve(path)
  }

  const isHome = (key: string) => granted.has(key) || recovered.has(key)

  return {
    /** Grants a path and gives it back resolved. */
    grant(path: string): string {
      granted.add(pathKey(path))
      return resolve(path)
    },

    isGranted: (path: string): boolean => granted.has(pathKey(path)),

    /** The resolved path, when the window may name it. */
    grantedPath: (path: unknown): string => checked(path, (key) => granted.has(key)),

    /** A copy of this drawing was recovered: its references may be read from there, and no more. */
    recover: (path: string): void => void recovered.add(pathKey(path)),

    isHome: (path: string): boolean => isHome(pathKey(path)),

    /** The resolved path of a drawing whose references the window may ask for. */
    homePath: (path: unknown): string => checked(path, isHome),
  }
}
