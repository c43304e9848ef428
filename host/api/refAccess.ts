/**
 * Which files a drawing may bring in. Those in its own folder or below are read without asking, and
 * so are files the user opened; any other only after the user agreed to it for this drawing.
 */
import { type PathRules, xrefCandidates } from '../../src/core/xref/candidates.ts'

type PathLib = PathRules & {
  relative(from: string, to: string): string
  isAbsolute(path: string): boolean
  extname(path: string): string
}

interface Options {
  /** The path rules of the host; its separator tells whether case counts. */
  pathLib: PathLib
  isFile(path: string): Promise<boolean>
  /** The path behind all links in `path`. */
  realPath(path: string): Promise<string>
  isGranted(path: string): boolean
}

type Found = { path: string } | { refused: string[]; declined: boolean } | null

/** What the user was asked and answered for one drawing. */
interface Consent {
  offered: Set<string>
  approved: Set<string>
  declined: boolean
}

/** On Windows, merely asking whether such a path exists already contacts its server. */
export function isUncOrDevicePath(path: string): boolean {
  return /^([\\/]{2}|[\\/]\?\?[\\/])/.test(path)
}

export function createRefAccess({ pathLib, isFile, realPath, isGranted }: Options) {
  const consents = new Map<string, Consent>()

  const key = (path: string) => {
    const resolved = pathLib.resolve(path)
    return pathLib.sep === '\\' ? resolved.toLowerCase() : resolved
  }

  function consentFor(host: string): Consent {
    const known = consents.get(key(host))
    if (known) return known
    const fresh = { offered: new Set<string>(), approved: new Set<string>(), declined: false }
    consents.set(key(host), fresh)
    return fresh
  }

  /** Whether `path` lies in the folder of the drawing `host` or below. */
  function inside(host: string, path: string): boolean {
    const way = pathLib.relative(pathLib.dirname(key(host)), key(path))
    return way !== '' && way.split(pathLib.sep)[0] !== '..' && !pathLib.isAbsolute(way)
  }

  /** Where a link in the drawing's folder leads when that is elsewhere; null when it stays inside. */
  async function escapesTo(host: string, path: string): Promise<string | null> {
    const folder = await realPath(pathLib.dirname(host))
    const real = await realPath(path)
    return inside(pathLib.join(folder, 'drawing'), real) ? null : real
  }

  /** The first file for `reference` that may be read, else those the user has to agree to. */
  async function find(
    host: string,
    reference: string,
    accept: (extension: string) => boolean,
  ): Promise<Found> {
    const consent = consentFor(host)
    const isAllowed = (path: string) => isGranted(path) || consent.approved.has(key(path))
    const refused: string[] = []

    const candidates = xrefCandidates(host, reference, pathLib)
    for (const candidate of candidates) {
      if (!accept(pathLib.extname(candidate).toLowerCase())) continue
      // A missing reference that is named like its drawing is not that drawing.
      if (candidate !== candidates[0] && key(candidate) === key(host)) continue
      if (!isAllowed(candidate) && !inside(host, candidate)) {
        // A relative path stays on the share where the drawing lies.
        const isRemote =
          isUncOrDevicePath(reference) ||
          (isUncOrDevicePath(candidate) && pathLib.isAbsolute(reference))
        const isThere =
          !isRemote &&
          (consent.declined ? consent.offered.has(key(candidate)) : await isFile(candidate))
        if (isThere || isRemote || consent.declined) refused.push(candidate)
        // This is the file that is meant, not one beside the drawing that has the same name.
        if (isThere) break
        continue
      }
      if (!(await isFile(candidate))) continue
      const elsewhere = isAllowed(candidate) ? null : await escapesTo(host, candidate)
      if (!elsewhere || isAllowed(elsewhere)) return { path: candidate }
      refused.push(elsewhere)
    }

    if (!refused.length) return null
    if (!consent.declined) for (const path of refused) consent.offered.add(key(path))
    return { refused, declined: consent.declined }
  }

  /** The user's answer. Only what was reported for this drawing can be agreed to. */
  function decide(host: string, load: boolean, paths: unknown): boolean {
    const consent = consentFor(host)
    if (!load) {
      consent.declined = true
      return true
    }
    if (consent.declined || !Array.isArray(paths)) return false
    for (const path of paths)
      if (typeof path === 'string' && consent.offered.has(key(path)))
        consent.approved.add(key(path))
    return true
  }

  return { inside, find, decide }
}
