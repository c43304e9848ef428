/**
 * Which program may be run as the ODA File Converter. The user picks it in a dialog of the host, so the
 * window can name no other.
 */
import { readdir } from 'node:fs/promises'
import { join, posix, win32 } from 'node:path'
import { isRegularFile } from '../api/checks.ts'
import { isUncOrDevicePath } from '../api/refAccess.ts'

export const ODA_EXE = 'ODAFileConverter.exe'

/** Why a path can't be the converter; null when it can. */
export function odaPathProblem(path: unknown, platform = process.platform): string | null {
  const isWindows = platform === 'win32'
  const rules = isWindows ? win32 : posix
  const full = `the ODA path must be the full path of ${ODA_EXE}`
  if (typeof path !== 'string' || !path || path.includes('\0')) return full
  if (isUncOrDevicePath(path))
    return `choose ${ODA_EXE} on a local drive (network and device paths are not allowed)`
  if (!rules.isAbsolute(path)) return full
  const name = rules.basename(path)
  if (/^ODAFileConverter(\.exe)?$/i.test(name)) return null
  const wanted = isWindows ? ODA_EXE : 'ODAFileConverter'
  return `choose the program named ${wanted} (the file chosen is named "${name.slice(0, 80)}")`
}

/** The program behind what was chosen. On a Mac that is a folder, which ends in ".app" and looks like a program. */
export function chosenProgram(path: string, platform = process.platform): string {
  const [app, name] = (platform === 'darwin' && /([^/]+)\.app\/?$/i.exec(path)) || []
  return app ? posix.join(path, 'Contents/MacOS', name) : path
}

export function isSafeOdaPath(path: unknown, platform = process.platform): path is string {
  return odaPathProblem(path, platform) === null
}

interface PathChange {
  requested: unknown
  saved: string
  /** What the host's own dialog gave last in this run. */
  browsed: string | null
  platform?: NodeJS.Platform
}

/** The path to store when the window saves its preferences. */
export function resolveOdaPathChange({ requested, saved, browsed, platform }: PathChange): string {
  if (requested === '') return ''
  if (typeof requested !== 'string' || (requested !== saved && requested !== browsed))
    throw new TypeError('the ODA path can only be chosen with Browse…')
  const problem = odaPathProblem(requested, platform)
  if (problem) throw new TypeError(problem)
  return requested
}

/** The program folders of Windows, where the converter's installer puts it. */
export function programFolders(environment = process.env): string[] {
  const { ProgramW6432, ProgramFiles } = environment
  const folders = [ProgramW6432, ProgramFiles, 'C:\\Program Files']
  return [...new Set(folders.filter((folder): folder is string => Boolean(folder)))]
}

/** The newest installed converter; of two equal ones the first found. */
export async function findOdaConverter(roots: readonly string[]): Promise<string | null> {
  let newest: { path: string; version: number[] } | null = null
  for (const root of roots) {
    const folder = join(root, 'ODA')
    const names = await readdir(folder).catch(() => [])
    for (const name of names) {
      const path = join(folder, name, ODA_EXE)
      if (!/^ODAFileConverter/i.test(name) || !(await isRegularFile(path))) continue
      const version = versionIn(name)
      if (!newest || isNewer(version, newest.version)) newest = { path, version }
    }
  }
  return newest?.path ?? null
}

/** Told by the name of the folder that holds the program. */
export function odaVersion(exe: string): string {
  const folder = exe.split(/[\\/]/).at(-2) ?? ''
  return versionIn(folder).join('.') || 'unknown'
}

function versionIn(name: string): number[] {
  const digits = /\d[\d.]*/.exec(name)?.[0] ?? ''
  return digits.split('.').filter(Boolean).map(Number)
}

function isNewer(version: number[], than: number[]): boolean {
  for (let at = 0; at < Math.max(version.length, than.length); at++) {
    const difference = (version[at] ?? -1) - (than[at] ?? -1)
    if (difference) return difference > 0
  }
  return false
}
