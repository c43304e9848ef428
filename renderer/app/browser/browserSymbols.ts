/** Symbol folders in a plain browser page: chosen with its folder picker, kept as long as the page lives. */
import type { Api, SymbolFileInfo, SymbolFolder, SymbolListing } from '../../../src/api/contract.ts'
import { CodedError } from '../../../src/core/model/errors.ts'
import { pickFiles } from './browserFiles.ts'

const MAX_FILES = 2000
const MAX_SYMBOL_BYTES = 8 * 1024 * 1024
const MAX_THUMBNAIL_BYTES = 256 * 1024

interface Folder extends SymbolFolder {
  files: Map<string, File>
  truncated: boolean
}

type SymbolRequests = Pick<Api, Extract<keyof Api, `symbols${string}`>>

export function browserSymbols(): SymbolRequests {
  const folders = new Map<string, Folder>()
  const thumbnails = new Map<string, Uint8Array>()

  const folderOf = (id: string): Folder => {
    const folder = folders.get(id)
    if (!folder) throw new Error('unknown symbol folder')
    return folder
  }
  const fileOf = (id: string, rel: string): File => {
    const file = folderOf(id).files.get(rel)
    if (!file) throw new TypeError('invalid symbol path')
    return file
  }
  /** Names one version of a file, so that a changed one gets a new thumbnail. */
  const thumbnailKey = (id: string, rel: string): string => {
    const { lastModified, size } = fileOf(id, rel)
    return [id, rel, lastModified, size].join('|')
  }

  return {
    symbolsAddFolder: async () => {
      const folder = folderFrom(await pickFiles({ folder: true }))
      if (!folder) return null
      folders.set(folder.id, folder)
      return { ...described(folder), ...listing(folder) }
    },
    symbolsFolders: async () => [...folders.values()].map(described),
    symbolsRemoveFolder: async (id) => {
      folderOf(id)
      return folders.delete(id)
    },
    symbolsList: async (id) => listing(folderOf(id)),
    symbolsRead: async (id, rel) => {
      const file = fileOf(id, rel)
      if (/\.dwg$/i.test(file.name)) {
        throw new CodedError(
          `${file.name}: DWG symbols requires the desktop app (DWG conversion); save the symbol as DXF to use it here`,
          'DWG_DESKTOP_ONLY',
        )
      }
      if (file.size > MAX_SYMBOL_BYTES) throw new RangeError('symbol file too large')
      const bytes = new Uint8Array(await file.arrayBuffer())
      return { name: file.name, format: 'dxf', sourceFormat: 'dxf', bytes }
    },
    symbolsThumbGet: async (id, rel) => thumbnails.get(thumbnailKey(id, rel)) ?? null,
    symbolsThumbPut: async (id, rel, png) => {
      if (!(png instanceof Uint8Array) || png.length > MAX_THUMBNAIL_BYTES) {
        throw new TypeError('thumbnail must be a PNG of at most 256 KB')
      }
      thumbnails.set(thumbnailKey(id, rel), png)
      return true
    },
  }
}

/** The symbols among the files of a chosen folder; null when there are none. */
function folderFrom(files: readonly File[]): Folder | null {
  const found = files
    .filter(({ name }) => /\.(dxf|dwg)$/i.test(name))
    .map((file) => ({ file, path: file.webkitRelativePath || file.name }))
    .sort((a, b) => a.path.localeCompare(b.path))
  if (!found.length) return null
  const [top, ...below] = found[0].path.split('/')
  const id = crypto.getRandomValues(new Uint8Array(8))
  return {
    id: [...id].map((byte) => byte.toString(16).padStart(2, '0')).join(''),
    path: null,
    name: below.length ? top : 'Symbols',
    // Paths begin with the chosen folder's own name.
    files: new Map(
      found.slice(0, MAX_FILES).map(({ file, path }) => [path.replace(/^[^/]*\//, ''), file]),
    ),
    truncated: found.length > MAX_FILES,
  }
}

function described({ id, path, name }: Folder): SymbolFolder {
  return { id, path, name }
}

function listing({ files, truncated }: Folder): SymbolListing {
  const entries = [...files].map(
    ([rel, { name, size, lastModified }]): SymbolFileInfo => ({
      rel,
      name,
      category: rel.slice(0, Math.max(0, rel.lastIndexOf('/'))),
      size,
      mtimeMs: lastModified,
    }),
  )
  return { files: entries, truncated }
}
