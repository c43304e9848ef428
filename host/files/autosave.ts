/**
 * Timed copies of drawings with unsaved changes, offered for recovery after a crash. A copy is two
 * files named by its id: the drawing, then its description, which marks the copy as complete.
 */
import { join } from 'node:path'
import type { AutosaveEntry, FileVersion } from '../../src/api/contract.ts'
import { LONGEST_PATH } from '../api/grants.ts'
import { type Disk, realDisk, syncFolder } from './disk.ts'
import { durableWrite } from './ownFiles.ts'
import { isRecord } from './stores.ts'

export type AutosaveStore = ReturnType<typeof createAutosaveStore>

interface Options {
  /**
   * A function, because the folder is asked for anew each time a path is built.
   */
  dir(): string
  appVersion?: string
  now?(): number
  disk?: Disk
}

export function createAutosaveStore(options: Options) {
  const { dir, appVersion = '', now = Date.now, disk = realDisk } = options
  const { files } = disk
  const drawingOf = (id: string) => join(dir(), `${id}.dxf`)
  const descriptionOf = (id: string) => join(dir(), `${id}.json`)

  // Whatever goes wrong, from a missing file to broken JSON, gives null, so one bad copy can't
  // keep `list` from showing the others. Fields of the wrong type fall back to defaults instead of
  // ruling the copy out.
  async function entry(id: string): Promise<AutosaveEntry | null> {
    try {
      const stored: unknown = JSON.parse(await files.readFile(descriptionOf(id), 'utf8'))
      const drawing = await files.stat(drawingOf(id))
      if (!isRecord(stored) || !drawing.isFile()) return null
      return {
        id,
        originalPath: textUpTo(LONGEST_PATH, stored.originalPath),
        name: textUpTo(260, stored.name) ?? `${id}.dxf`,
        format: stored.format === 'dwg' ? 'dwg' : 'dxf',
        savedAt: textUpTo(64, stored.savedAt),
        appVersion: textUpTo(64, stored.appVersion) ?? '',
        ...readFrom(stored),
        ...roundOf(stored),
        size: drawing.size,
      }
    } catch {
      return null
    }
  }

  return {
    // A bad id or bytes of another type are refused with a TypeError before anything is written.
    // `meta` is never refused: what is unusable in it is replaced by a default or left out.
    async write(id: unknown, bytes: unknown, meta: unknown): Promise<AutosaveEntry> {
      const name = checkId(id)
      if (!(bytes instanceof Uint8Array)) throw new TypeError('the copy must be a byte array')
      const given = isRecord(meta) ? meta : {}
      const description: Omit<AutosaveEntry, 'id'> = {
        originalPath: textUpTo(LONGEST_PATH, given.originalPath),
        name: textUpTo(260, given.name) ?? 'Drawing.dxf',
        format: given.format === 'dwg' ? 'dwg' : 'dxf',
        savedAt: new Date(now()).toISOString(),
        appVersion,
        ...readFrom(given),
        ...roundOf(given),
      }
      await files.mkdir(dir(), { recursive: true, mode: 0o700 })
      // The drawing has to be written first. If that fails, no description is written that would
      // vouch for it.
      await durableWrite(drawingOf(name), bytes, disk)
      await durableWrite(descriptionOf(name), JSON.stringify(description, null, 2), disk)
      return { id: name, ...description }
    },

    /** The complete copies, the newest first. */
    async list(): Promise<AutosaveEntry[]> {
      // A folder that can't be read, such as one not yet made, counts as holding no copies.
      const names = await files.readdir(dir()).catch(() => [])
      const ids = names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -5))
      const found = await Promise.all(ids.filter(isId).map(entry))
      // Times in ISO form sort as text in order of time. A copy without a time counts as '' and so
      // comes last.
      const savedAt = (copy: AutosaveEntry) => copy.savedAt ?? ''
      return found
        .filter((copy) => copy !== null)
        .sort((one, other) => (savedAt(one) < savedAt(other) ? 1 : -1))
    },

    /** What is known of one copy; null unless it is complete. */
    find: async (id: unknown): Promise<AutosaveEntry | null> => entry(checkId(id)),

    // Doesn't ask for a description, and rejects if the drawing is not there.
    read: async (id: unknown): Promise<Uint8Array> => files.readFile(drawingOf(checkId(id))),

    async discard(id: unknown): Promise<boolean> {
      const name = checkId(id)
      // The description goes first: half a removal leaves nothing that is offered.
      for (const path of [descriptionOf(name), drawingOf(name)])
        await files.unlink(path).catch((error) => {
          // A file that is already gone is what was wanted, so discarding twice works. Any other
          // error stops the removal.
          if (error.code !== 'ENOENT') throw error
        })
      // After a power cut the copy would be back, and pass for newer than the drawing that was saved.
      await syncFolder(files, descriptionOf(name))
      return true
    },
  }
}

/**
 * Ids become file names. Without dots, slashes or capitals they can't lead out of the folder, nor
 * differ by case alone.
 */
const isId = (id: unknown): id is string => typeof id === 'string' && /^[a-z0-9-]{1,64}$/.test(id)

function checkId(id: unknown): string {
  if (!isId(id)) throw new TypeError('invalid autosave id')
  return id
}

/**
 * Path and version are of use only together, so if either is missing, empty or too long, both are
 * left out.
 */
function readFrom({ read }: Record<string, unknown>): { read?: FileVersion } {
  if (!isRecord(read)) return {}
  const realPath = textUpTo(LONGEST_PATH, read.realPath)
  const version = textUpTo(64, read.version)
  return realPath && version ? { read: { realPath, version } } : {}
}

function roundOf(given: Record<string, unknown>): { round?: string } {
  const round = textUpTo(64, given.round)
  return round ? { round } : {}
}

/**
 * Text over the limit is refused, not shortened: 261 characters against 260 give null. An empty
 * string passes, so callers that use `??` keep it, while readFrom and roundOf drop it.
 */
function textUpTo(limit: number, value: unknown): string | null {
  return typeof value === 'string' && value.length <= limit && !value.includes('\0') ? value : null
}
