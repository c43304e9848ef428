/**
 * Files that may lie on a network drive. Node.js works with files on four threads, and a call to a drive that
 * no longer answers keeps its thread for good: after four, no file could be opened or saved any more.
 *
 * So each such drive has a process of its own. When the drive falls silent, all that waits for it fails, the
 * process is ended, and one question stays behind that tells when the drive is back. Until then every call
 * fails at once. The disks of this computer are worked with directly.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { constants, promises as directFiles, Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { codeOf } from '../../src/core/model/errors.ts'

type Files = typeof directFiles

/** So many seconds without any answer, and the drive is asked whether it is there at all. */
const LOOK_AFTER = 5
/** So many, and it counts as silent. */
const SILENT_AFTER = 15
/** Content travels to the other process in pieces of this size. */
const PIECE_BYTES = 4 * 1024 * 1024
const KNOWN_MS = 1000
const MOST_LINKS = 40

const NETWORK = /^(fuse(?!blk)|nfs|cifs|smb|9p|afs|ceph|lustre|ncpfs|autofs)/
/** Each folder at the top of these leads to another server. */
const SEVERAL = /^(fuse\.gvfsd-fuse|autofs)$/

interface Call {
  /** The open file it is for; none for calls that name a path. */
  handle?: number
  method: string
  args: unknown[]
}

interface Answer {
  id: number
  value?: unknown
  handle?: number
  stats?: object
  entries?: [name: string, isFile: boolean, isFolder: boolean][]
  error?: { message: string; code?: string; path?: string }
}

interface Waiting {
  path: string
  resolve(answer: Answer): void
  reject(error: Error): void
}

/** What a call fails with when its drive doesn't answer. */
export const isSilence = (error: unknown): boolean => codeOf(error) === 'ETIMEDOUT'

export const silence = (root: string) =>
  Object.assign(
    new Error(
      `The drive ${root} doesn't answer. Its connection may be lost, or its server be off.`,
    ),
    { code: 'ETIMEDOUT' },
  )

const running = new Set<ChildProcess>()
process.once('exit', () => {
  for (const child of running) child.kill('SIGKILL')
})

export class Drive {
  private readonly root: string
  private readonly second: number
  private child: ChildProcess | null = null
  private readonly waiting = new Map<number, Waiting>()
  private lastId = 0
  private isSilent = false
  /** The process runs; on a busy computer its start takes a while. */
  private isUp = false
  private ticking: NodeJS.Timeout | undefined
  /** Counted, not measured: a computer that slept would find every drive silent when it wakes. */
  private secondsWithoutAnswer = 0

  /** `second`: how long one takes, for tests. */
  constructor(root: string, second = 1000) {
    this.root = root
    this.second = second
  }

  /** `path` is what the call is about. */
  async call(path: string, call: Call): Promise<unknown> {
    if (this.isSilent) throw silence(this.root)
    const { value, handle, stats, entries } = await this.send(path, call)
    if (handle !== undefined) return this.file(path, handle)
    if (stats) return Object.setPrototypeOf(stats, Stats.prototype)
    return (
      entries?.map(([name, isFile, isFolder]) => ({
        name,
        isFile: () => isFile,
        isDirectory: () => isFolder,
      })) ?? value
    )
  }

  private send(path: string, call: Call): Promise<Answer> {
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { path, resolve, reject })
      this.child ??= this.start()
      this.child.send({ id, ...call }, (error) => error && this.fail(id, error))
      this.ticking ??= setInterval(() => this.tick(), this.second)
    })
  }

  private fail(id: number, error: Error): void {
    this.waiting.get(id)?.reject(error)
    this.waiting.delete(id)
  }

  protected start(): ChildProcess {
    const script = fileURLToPath(new URL('driveProcess.js', import.meta.url))
    const child = spawn(process.execPath, [script], {
      // No folder of the drive.
      cwd: resolve('/'),
      windowsHide: true,
      env: { ...process.env, UV_THREADPOOL_SIZE: '16' },
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
    running.add(child)
    this.isUp = false
    child.unref()
    child.channel?.unref()
    child.on('message', (answer) => this.answered(answer as Answer))
    const ended = (error: Error) => {
      running.delete(child)
      if (this.child !== child) return
      this.child = null
      for (const id of [...this.waiting.keys()]) this.fail(id, error)
    }
    child.on('error', ended)
    child.on('exit', () => ended(new Error(`The files on ${this.root} can't be reached.`)))
    return child
  }

  private answered(answer: Answer): void {
    this.isUp = true
    this.secondsWithoutAnswer = 0
    const waiting = this.waiting.get(answer.id)
    this.waiting.delete(answer.id)
    const { error } = answer
    if (error) waiting?.reject(Object.assign(new Error(error.message), error))
    else waiting?.resolve(answer)
  }

  private tick(): void {
    if (!this.waiting.size || this.isSilent) {
      clearInterval(this.ticking)
      this.ticking = undefined
      this.secondsWithoutAnswer = 0
      return
    }
    if (!this.isUp) return
    const [{ path }] = this.waiting.values()
    this.secondsWithoutAnswer++
    if (this.secondsWithoutAnswer === LOOK_AFTER) this.look(path).catch(() => {})
    if (this.secondsWithoutAnswer === SILENT_AFTER) this.fallSilent(path)
  }

  /** Not at the file itself: whoever asks about one that is just being written may have to wait for its end. */
  private look(path: string): Promise<Answer> {
    return this.send(path, { method: 'look', args: [path === this.root ? path : dirname(path)] })
  }

  private fallSilent(path: string): void {
    this.isSilent = true
    const { child } = this
    this.child = null
    child?.kill('SIGKILL')
    for (const id of [...this.waiting.keys()]) this.fail(id, silence(this.root))
    const isBack = () => {
      this.isSilent = false
    }
    this.look(path).then(isBack, isBack)
  }

  /** An open file of the other process. */
  private file(path: string, handle: number): FileHandle {
    const call = (method: string, ...args: unknown[]) => this.call(path, { handle, method, args })
    const special = {
      read: async (
        into: Uint8Array,
        offset = 0,
        length = into.length - offset,
        position: number | null = null,
      ) => {
        const piece = await call('read', Math.min(length, PIECE_BYTES), position)
        into.set(piece as Uint8Array, offset)
        return { bytesRead: (piece as Uint8Array).length, buffer: into }
      },
      write: async (
        content: Uint8Array,
        offset = 0,
        length = content.length - offset,
        position: number | null = null,
      ) => {
        const piece = content.subarray(offset, offset + Math.min(length, PIECE_BYTES))
        const bytesWritten = await call('write', piece, 0, piece.length, position)
        return { bytesWritten, buffer: content }
      },
    }
    return new Proxy(special, {
      get(_, method) {
        // It is awaited, but no promise.
        if (method === 'then') return undefined
        if (method in special) return special[method as keyof typeof special]
        return (...args: unknown[]) => call(String(method), ...args)
      },
    }) as unknown as FileHandle
  }
}

const drives = new Map<string, Drive>()

/** The network drive that a path leads to; null when it stays on the disks of this computer. */
async function driveOf(path: string): Promise<Drive | null> {
  const root = await rootOf(path)
  if (root === null) return null
  const drive = drives.get(root) ?? new Drive(root)
  drives.set(root, drive)
  return drive
}

async function rootOf(path: string): Promise<string | null> {
  if (process.platform === 'win32') return /^\\\\[^\\]+\\[^\\]+/.exec(resolve(path))?.[0] ?? null
  if (process.platform === 'darwin') return /^\/Volumes\/[^/]+/.exec(resolve(path))?.[0] ?? null
  if (!known || Date.now() - known.at > KNOWN_MS)
    known = { at: Date.now(), placeOf: readMounts().then(placesAmong) }
  const placeOf = await known.placeOf
  return (await placeOf(resolve(path))).drive
}

/** Paths are asked for many times while a file is saved or a folder is listed. */
let known: { at: number; placeOf: Promise<ReturnType<typeof placesAmong>> } | null = null

interface Place {
  /** Without links, as far as they lie on this computer. */
  path: string
  drive: string | null
}

/**
 * Finds the first of these drives that a path leads to, by the kinds of the drives. It follows links itself:
 * to ask where the whole path leads could hang already.
 */
export function placesAmong(drives: ReadonlyMap<string, string>) {
  const found = new Map<string, Place>([['/', { path: '/', drive: null }]])

  async function placeOf(path: string, links = 0): Promise<Place> {
    if (!drives.size || links > MOST_LINKS) return { path, drive: null }
    const place = found.get(path) ?? (await look(path, links))
    found.set(path, place)
    return place
  }

  async function look(written: string, links: number): Promise<Place> {
    const folder = await placeOf(dirname(written), links)
    const path = join(folder.path, basename(written))
    if (folder.drive !== null) {
      const isAtTop = folder.path === folder.drive
      const isServer = isAtTop && SEVERAL.test(drives.get(folder.drive) ?? '')
      return { path, drive: isServer ? path : folder.drive }
    }
    if (drives.has(path)) return { path, drive: path }
    const target = await directFiles.readlink(path).catch(() => null)
    return target === null
      ? { path, drive: null }
      : placeOf(resolve(folder.path, target), links + 1)
  }

  return (path: string) => placeOf(path)
}

/** Where network drives are mounted, with their kinds. */
async function readMounts(): Promise<Map<string, string>> {
  const table = await directFiles.readFile('/proc/self/mountinfo', 'utf8').catch(() => '')
  const mounts = new Map<string, string>()
  for (const line of table.split('\n')) {
    const [, written, type] = /^(?:\S+ ){4}(\S+) .*? - (\S+)/.exec(line) ?? []
    if (!type) continue
    const place = written.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(parseInt(code, 8)))
    // The last one mounted at a place hides those before it.
    if (NETWORK.test(type)) mounts.set(place, type)
    else mounts.delete(place)
  }
  return mounts
}

/** These take a second path. */
const BETWEEN = new Set(['copyFile', 'link', 'rename'])

/** The files of Node.js, each call by way of the drive that `driveOf` finds for its path. */
export function filesOn(driveOf: (path: string) => Promise<Drive | null>): Files {
  return new Proxy(directFiles, {
    get(_, method: keyof Files) {
      const direct = directFiles[method]
      if (typeof direct !== 'function') return direct
      return async (...args: unknown[]) => {
        for (const path of args.slice(0, BETWEEN.has(method) ? 2 : 1).map(String)) {
          const drive = await driveOf(path)
          if (!drive) continue
          // Some drives fail to clone a file, and then hold its name for a while. Its copy takes the usual way.
          if (method === 'copyFile' && Number(args[2]) & constants.COPYFILE_FICLONE_FORCE) {
            throw Object.assign(new Error('drives clone no files'), { code: 'ENOTSUP' })
          }
          return drive.call(path, { method, args })
        }
        return (direct as (...args: unknown[]) => unknown)(...args)
      }
    },
  })
}

/** For every path that the user or a drawing names: no call waits for ever, and none keeps others waiting. */
export const files = filesOn(driveOf)
