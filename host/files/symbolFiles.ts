/** The symbol files of one folder: which there are, and reading one without ever leaving the folder. */
import { basename, dirname, extname, isAbsolute, join, resolve, sep } from 'node:path'
import type { SymbolFileInfo, SymbolListing } from '../../src/api/contract.ts'
import { files as disk, isSilence } from './drives.ts'

const SYMBOL_EXT = /\.(dxf|dwg)$/i
const MAX_SYMBOL_FILES = 2000
const MAX_SYMBOL_DEPTH = 6
const MAX_SYMBOL_FILE_BYTES = 8 * 1024 * 1024
/** A whole drive with few drawings must not be walked for minutes. */
const MAX_VISITED = 50_000

/** Lists the symbol files below `root`, folder by folder; links are never followed. */
export async function listSymbolFiles(
  root: string,
  { max = MAX_SYMBOL_FILES, maxVisited = MAX_VISITED } = {},
): Promise<SymbolListing> {
  const files: SymbolFileInfo[] = []
  let visited = 0
  const isFull = () => files.length >= max || visited >= maxVisited

  /** False when a limit ended the walk. */
  async function walk(folder: string, category: string, depth: number): Promise<boolean> {
    const entries = await disk.readdir(folder, { withFileTypes: true }).catch(unlessSilent([]))
    entries.sort((one, other) => one.name.localeCompare(other.name))
    for (const entry of entries) {
      if (isFull()) return false
      visited++
      const path = join(folder, entry.name)
      const rel = category ? `${category}/${entry.name}` : entry.name
      if (entry.isDirectory()) {
        if (depth < MAX_SYMBOL_DEPTH && !(await walk(path, rel, depth + 1))) return false
      } else if (entry.isFile() && SYMBOL_EXT.test(entry.name)) {
        const found = await disk.lstat(path).catch(unlessSilent(null))
        if (!found) continue
        const { size, mtimeMs } = found
        files.push({ rel, name: entry.name, category, size, mtimeMs: Math.round(mtimeMs) })
      }
    }
    return true
  }

  const isWhole = await walk(resolve(root), '', 0)
  return { files, truncated: !isWhole }
}

/** What can't be looked at is left out, but a drive that doesn't answer makes no folder empty. */
const unlessSilent =
  <Nothing>(nothing: Nothing) =>
  (error: unknown): Nothing => {
    if (isSilence(error)) throw error
    return nothing
  }

/** The full path of a listed file; refuses whatever could name a file elsewhere. */
function symbolFilePath(root: string, rel: unknown): string {
  const refused = new TypeError('invalid symbol path')
  if (typeof rel !== 'string' || rel.length > 1024 || rel.includes('\0') || !SYMBOL_EXT.test(rel))
    throw refused
  const parts = rel.split(/[\\/]/)
  if (parts.some((part) => !part || part === '.' || part === '..')) throw refused
  if (isAbsolute(rel) || /^[A-Za-z]:/.test(rel)) throw refused
  const folder = resolve(root)
  const path = join(folder, ...parts)
  if (!path.startsWith(folder.endsWith(sep) ? folder : folder + sep)) throw refused
  return path
}

/** A listed file as it is on the disk now. A link is no symbol file, nor is anything behind one. */
export async function findSymbolFile(root: string, rel: unknown) {
  const path = symbolFilePath(root, rel)
  const [folder, holder] = [await disk.realpath(root), await disk.realpath(dirname(path))]
  if (holder !== folder && !holder.startsWith(folder.endsWith(sep) ? folder : folder + sep))
    throw new TypeError('invalid symbol path')
  const found = await disk.lstat(path)
  if (!found.isFile()) throw new Error('not a file')
  return { path, size: found.size, mtimeMs: found.mtimeMs }
}

export async function readSymbolFile(root: string, rel: unknown) {
  const { path, size } = await findSymbolFile(root, rel)
  if (size > MAX_SYMBOL_FILE_BYTES) throw new RangeError('symbol file too large')
  const bytes: Uint8Array = await disk.readFile(path)
  const sourceFormat = extname(path).toLowerCase() === '.dwg' ? 'dwg' : 'dxf'
  return { name: basename(path), sourceFormat, bytes } as const
}
