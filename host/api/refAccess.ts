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

const serverOf = (path: string) => /^[\\/]{2}([^\\/?.][^\\/]*)/.exec(path)?.[1].toLowerCase()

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

  /** Whether looking for `path` contacts a server that the drawing doesn't lie on itself, maybe by a drive's letter. */
  async function isOnOtherServer(path: string, host: string): Promise<boolean> {
    if (!isUncOrDevicePath(path)) return false
    const server = serverOf(path)
    if (!server || server === serverOf(host)) return !server
    const folder = await realPath(pathLib.dirname(host)).catch(() => host)
    return server !== serverOf(folder)
  }

  /** Where a link in the drawing's folder leads when that is elsewhere; null when it stays inside. */
  async function escapesTo(host: string, path: string): Promise<string | null> {
    const folder = await realPath(pathLib.dirname(host))
    const real = await realPath(path)
    return inside(pathLib.join(folder, 'drawing'), real) ? null : real
  }

  /** Whether they are one file by two names: through a link, or the letter of a drive. */
  async function isSameFile(one: string, other: string): Promise<boolean> {
    const [first, second] = await Promise.all(
      [one, other].map((path) => realPath(path).catch(() => path)),
    )
    return key(first) === key(second)
  }

  /**
   * The file for `reference` that may be read, else those the user has to agree to. The one that it names comes first:
   * another of that name, beside the drawing, stands in only where none is known to be there.
   */
  async function find(
    host: string,
    reference: string,
    accept: (extension: string) => boolean,
  ): Promise<Found> {
    const consent = consentFor(host)
    const isAllowed = (path: string) => isGranted(path) || consent.approved.has(key(path))
    const refused: string[] = []

    const [named, ...others] = xrefCandidates(host, reference, pathLib)
    // A drawing doesn't stand in for a missing one of its own name.
    const beside = others.filter((other) => key(other) !== key(host))
    for (const path of [named, ...beside]) {
      if (!accept(pathLib.extname(path).toLowerCase())) continue
      const isOutside = !isAllowed(path) && !inside(host, path)
      const isRemote =
        isOutside &&
        ((await isOnOtherServer(reference, host)) || (await isOnOtherServer(path, host)))
      if (isRemote || (isOutside && consent.declined)) {
        refused.push(path)
        // It was there when the user was asked.
        if (!isRemote && consent.offered.has(key(path))) break
        continue
      }
      if (!(await isFile(path))) continue
      if (isOutside && beside.length && (await isSameFile(path, beside[0]))) continue
      const elsewhere = isOutside ? path : isAllowed(path) ? null : await escapesTo(host, path)
      if (!elsewhere || isAllowed(elsewhere)) return { path }
      refused.push(elsewhere)
      break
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
