/**
 * The small JSON files of the user-data folder: settings, window place, last session, recent files,
 * symbol folders. What a file held is never written over unseen: one that could not be read in full
 * is set aside before its first write.
 */
import { extname, join } from 'node:path'
import { type Disk, realDisk } from './disk.ts'
import { durableWrite } from './ownFiles.ts'

export type JsonStores = ReturnType<typeof createJsonStores>

export function createJsonStores(folder: string, disk: Disk = realDisk) {
  const { files, waits, sleep } = disk
  /** The last write of each file; the next one follows it. */
  const writing = new Map<string, Promise<void>>()
  /** Files whose content is not all in memory. */
  const notRead = new Set<string>()

  /** Other programs hold a file for a moment, so a refused reading is tried again. */
  async function readText(name: string): Promise<string | null> {
    for (let attempt = 0; ; attempt++) {
      try {
        return await files.readFile(join(folder, name), 'utf8')
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
        if (attempt === waits.length) throw error
        await sleep(waits[attempt])
      }
    }
  }

  async function write(name: string, text: string): Promise<void> {
    await files.mkdir(folder, { recursive: true, mode: 0o700 })
    if (notRead.has(name)) {
      await setAside(name)
      notRead.delete(name)
    }
    await durableWrite(join(folder, name), text, disk)
  }

  async function setAside(name: string): Promise<void> {
    const ending = extname(name)
    const time = new Date().toISOString().replace(/[:.]/g, '-')
    const aside = `${name.slice(0, -ending.length)} (unreadable ${time})${ending}`
    const [from, to] = [join(folder, name), join(folder, aside)]
    try {
      await files.copyFile(from, to)
    } catch {
      // Who may not read a file may often still rename it.
      await files.rename(from, to).catch((error) => {
        if (error.code !== 'ENOENT') throw error
      })
    }
  }

  return {
    /**
     * The value in the file; undefined when there is no file or nothing of it can be understood.
     * Fails when the file can't be read, which may pass.
     */
    async loadJson(name: string): Promise<unknown> {
      let text: string | null
      try {
        text = await readText(name)
      } catch (error) {
        notRead.add(name)
        throw error
      }
      if (text === null) return undefined
      try {
        const value: unknown = JSON.parse(text)
        notRead.delete(name)
        return value
      } catch {
        notRead.add(name)
        return wholeEntries(text)
      }
    },

    /** Writes the value as it is now. Writes of one file follow one another. */
    saveJson(name: string, value: unknown): Promise<void> {
      const text = JSON.stringify(value, null, 2)
      const before = writing.get(name) ?? Promise.resolve()
      const now = before.catch(() => {}).then(() => write(name, text))
      writing.set(name, now)
      return now
    },

    /** Settles when nothing waits to be written any more. */
    async written(): Promise<void> {
      await Promise.allSettled(writing.values())
    },
  }
}

/** What stands whole in a file that was cut off: our own files begin each entry on a line of its own. */
function wholeEntries(text: string): unknown {
  const lastEntry = [...text.matchAll(/,\r?\n {2}(?=\S)/g)].at(-1)?.index
  if (lastEntry === undefined) return undefined
  try {
    return JSON.parse(text.slice(0, lastEntry) + (text.startsWith('[') ? ']' : '}'))
  } catch {
    return undefined
  }
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
