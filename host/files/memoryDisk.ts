/**
 * A disk in memory that fails or loses power at a chosen step. As on a real one, content counts as
 * written only once it is flushed, and names only once their folder is.
 */
import { constants } from 'node:fs'
import { basename, dirname, normalize } from 'node:path'
import type { Disk } from './disk.ts'

interface Node {
  content: Buffer
  /** What a power cut leaves for certain; null while nothing was flushed. */
  flushed: Buffer | null
}

/** What a place on a network, or somebody else's folder, may refuse. */
interface Refusals {
  /** Names can be made, but neither removed nor changed. */
  removing?: boolean
  /** All is written at once instead. */
  flushing?: boolean
  /** Its files have access lists, which only they themselves keep. */
  lists?: boolean
}

/** `once`: one operation fails. `broken`: every one from there on. `power`: the program ends there. */
export type Trouble = 'once' | 'broken' | 'power'

const failure = (code: string) => Object.assign(new Error(`${code}: made up`), { code })

export class MemoryDisk implements Disk {
  readonly usual = new Map<string, string>()
  readonly waits = [1, 1]
  sleep = async () => {}
  private readonly made = Date.now()
  /** How many steps were made so far. */
  steps = 0
  /** Renames over these names are refused, as when another program holds the file. */
  readonly held = new Set<string>()
  private readonly refuses: Refusals
  private names = new Map<string, Node>()
  private flushedNames = new Map<string, Node>()
  private trouble: { kind: Trouble; step: number } | null = null

  constructor(files: Record<string, string>, refuses: Refusals = {}) {
    this.refuses = refuses
    for (const [path, text] of Object.entries(files)) {
      const content = Buffer.from(text)
      this.names.set(normalize(path), { content, flushed: content })
    }
    this.flushedNames = new Map(this.names)
  }

  /** The `step`th operation from now on goes wrong. */
  plan(kind: Trouble, step: number): void {
    this.trouble = { kind, step: this.steps + step }
  }

  /** What stands on the disk now, for a program that runs on. */
  get contents(): Map<string, string> {
    return new Map([...this.names].map(([path, node]) => [path, node.content.toString()]))
  }

  /** What a power cut leaves. The system may have written names early, or only when it was asked to. */
  afterPowerCut(names: 'early' | 'late'): MemoryDisk {
    if (this.refuses.flushing) return new MemoryDisk(Object.fromEntries(this.contents))
    const kept = names === 'early' ? this.names : this.flushedNames
    const left = [...kept].map(([path, { content, flushed }]) => {
      const isWhole = flushed?.equals(content)
      return [path, isWhole ? `${content}` : `${content.subarray(0, content.length / 2)}`]
    })
    return new MemoryDisk(Object.fromEntries(left))
  }

  /** Every operation passes here. */
  private step(): void {
    this.steps++
    if (!this.trouble) return
    const { kind, step } = this.trouble
    if (kind === 'once' ? this.steps === step : this.steps >= step) throw failure('EIO')
  }

  /** After a power cut nothing changes any more. */
  private get isOff(): boolean {
    return this.trouble?.kind === 'power' && this.steps >= this.trouble.step
  }

  private find(path: string): Node {
    const node = this.names.get(path)
    if (!node) throw failure('ENOENT')
    return node
  }

  private open(path: string, flags: string) {
    this.step()
    const isFolder = !this.names.has(path) && flags === 'r'
    if (flags === 'wx') {
      if (this.names.has(path)) throw failure('EEXIST')
      this.names.set(path, { content: Buffer.alloc(0), flushed: null })
    }
    const node = isFolder ? null : this.find(path)
    const content = () => node?.content ?? Buffer.alloc(0)
    const set = (bytes: Buffer) => {
      if (node) node.content = bytes
    }
    let position = 0
    return {
      read: async (piece: Buffer) => {
        this.step()
        const bytesRead = content().copy(piece, 0, position)
        position += bytesRead
        return { bytesRead }
      },
      writeFile: async (bytes: Uint8Array) => {
        const put = (part: Uint8Array) =>
          set(Buffer.concat([content().subarray(0, position), part]))
        if (!this.isOff) put(bytes.subarray(0, bytes.length / 2))
        this.step()
        put(bytes)
        position += bytes.length
      },
      readFile: async () => {
        this.step()
        return content()
      },
      write: async (bytes: Uint8Array, offset: number, length: number, position: number) => {
        const written = bytes.subarray(offset, offset + length)
        const put = (part: Uint8Array) =>
          set(
            Buffer.concat([
              content().subarray(0, position),
              part,
              content().subarray(position + part.length),
            ]),
          )
        // What fails has often written a part.
        if (!this.isOff) put(written.subarray(0, length / 2))
        this.step()
        put(written)
        return { bytesWritten: length }
      },
      truncate: async (length: number) => {
        this.step()
        set(content().subarray(0, length))
      },
      sync: async () => {
        this.step()
        if (this.refuses.flushing) throw failure('EINVAL')
        if (node) node.flushed = node.content
        else this.flushNames(path)
      },
      stat: async () => {
        this.step()
        return { size: content().length }
      },
      chmod: async () => this.step(),
      chown: async () => this.step(),
      close: async () => this.step(),
    }
  }

  private flushNames(folder: string): void {
    for (const path of this.flushedNames.keys())
      if (dirname(path) === folder && !this.names.has(path)) this.flushedNames.delete(path)
    for (const [path, node] of this.names)
      if (dirname(path) === folder) this.flushedNames.set(path, node)
  }

  private look(path: string) {
    this.step()
    const isFolder = [...this.names.keys()].some((name) => dirname(name) === path)
    const content = isFolder ? '' : this.find(path).content
    return {
      isFile: () => !isFolder,
      isSymbolicLink: () => false,
      mode: isFolder ? 0o40755 : 0o100644,
      uid: 0,
      gid: 0,
      mtimeMs: this.made,
      size: content.length,
    }
  }

  readonly rights = {
    haveLists: async () => this.refuses.lists === true,
    copyList: async () => {
      this.step()
      return false
    },
  }

  readonly files = {
    access: async (path: string) => void this.look(path),
    stat: async (path: string) => this.look(path),
    lstat: async (path: string) => this.look(path),
    realpath: async (path: string) => {
      this.look(path)
      return path
    },
    mkdir: async () => this.step(),
    readdir: async (folder: string) => {
      this.step()
      return [...this.names.keys()]
        .filter((path) => dirname(path) === folder)
        .map((path) => basename(path))
    },
    readFile: async (path: string, encoding?: string) => {
      this.step()
      const { content } = this.find(path)
      return encoding ? content.toString() : content
    },
    copyFile: async (from: string, to: string, mode = 0) => {
      // It can't clone.
      if (mode & constants.COPYFILE_FICLONE_FORCE) throw failure('ENOTSUP')
      const { content } = this.find(from)
      if (!this.isOff)
        this.names.set(to, { content: content.subarray(0, content.length / 2), flushed: null })
      this.step()
      this.names.set(to, { content, flushed: null })
    },
    link: async (from: string, to: string) => {
      this.step()
      if (this.names.has(to)) throw failure('EEXIST')
      this.names.set(to, this.find(from))
    },
    rename: async (from: string, to: string) => {
      this.step()
      if (this.held.has(to)) throw failure('EBUSY')
      if (this.refuses.removing) throw failure('EACCES')
      this.names.set(to, this.find(from))
      this.names.delete(from)
    },
    unlink: async (path: string) => {
      this.step()
      if (this.refuses.removing) throw failure('EACCES')
      this.find(path)
      this.names.delete(path)
    },
    open: async (path: string, flags: string) => this.open(path, flags),
  } as unknown as Disk['files']
}
