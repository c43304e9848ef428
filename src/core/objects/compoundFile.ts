/**
 * A reader of OLE compound files: a small file system of storages and streams inside one byte array.
 * Every number followed is checked and every walk is bounded, so a damaged file ends in an error.
 */
import { CodedError } from '../model/errors.ts'

export interface CompoundEntry {
  name: string
  /** The names from the root down, joined with "/". */
  path: string
  type: 'storage' | 'stream' | 'root'
  size: number
}

export interface CompoundFile {
  entries: CompoundEntry[]
  /** A stream's bytes; null when the path names none. Throws when it can't be read. */
  read(path: string): Uint8Array | null
}

interface DirectoryEntry {
  name: string
  type: CompoundEntry['type'] | null
  left: number
  right: number
  child: number
  start: number
  size: number
}

const SIGNATURE = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]
const END = 0xfffffffe
const FREE = 0xffffffff
const ENTRY_SIZE = 128
/** Storages nested deeper than this are not entered. */
const MAX_DEPTH = 64
const TYPES: Readonly<Record<number, CompoundEntry['type']>> = {
  1: 'storage',
  2: 'stream',
  5: 'root',
}

const unreadable = (reason: string): CodedError =>
  new CodedError(`Not a readable OLE compound file: ${reason}`, 'CFB')

export function isCfb(bytes: Uint8Array): boolean {
  return bytes.length >= 512 && SIGNATURE.every((byte, i) => bytes[i] === byte)
}

export function readCfb(bytes: Uint8Array): CompoundFile {
  if (!isCfb(bytes)) throw unreadable('no signature')
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const word = (offset: number) => view.getUint32(offset, true)
  const sectorShift = view.getUint16(30, true)
  if (sectorShift !== 9 && sectorShift !== 12) throw unreadable('sector size')
  const sectorSize = 2 ** sectorShift
  const miniSectorSize = 2 ** view.getUint16(32, true)
  const miniCutoff = word(56)

  const sectorCount = Math.floor(bytes.length / sectorSize)
  const fat = readFat(bytes, sectorSize, sectorCount)
  const readChain = (chain: readonly number[], size: number) => {
    if (size > chain.length * sectorSize) throw unreadable('stream is longer than its sectors')
    const data = gather(bytes, chain, sectorSize, sectorSize, size)
    if (!data) throw unreadable('stream runs past the end of the file')
    return data
  }
  const readWhole = (start: number) => {
    const chain = walkChain(fat, start, sectorCount)
    return readChain(chain, chain.length * sectorSize)
  }

  const directory = readWhole(word(48))
  if (!directory.length) throw unreadable('no directory')
  const records = readDirectory(directory)
  const root = records[0]
  if (root?.type !== 'root') throw unreadable('no root entry')
  const miniStream = root.size
    ? readChain(walkChain(fat, root.start, sectorCount), root.size)
    : new Uint8Array()
  const miniFat = word(60) < END ? toWords(readWhole(word(60))) : new Uint32Array()

  const readMini = (start: number, size: number) => {
    const most = Math.ceil(miniStream.length / miniSectorSize)
    const chain = walkChain(miniFat, start, most)
    if (!(size <= chain.length * miniSectorSize)) {
      throw unreadable('mini stream is longer than its sectors')
    }
    const data = gather(miniStream, chain, miniSectorSize, 0, size)
    if (!data) throw unreadable('mini stream runs short')
    return data
  }

  const listed = listEntries(records)
  return {
    entries: listed.map(({ entry }) => entry),
    read(path) {
      const found = listed.findLast(({ entry }) => entry.path === path)
      if (found?.entry.type !== 'stream') return null
      const { start, size } = found.record
      if (size === 0) return new Uint8Array()
      return size < miniCutoff
        ? readMini(start, size)
        : readChain(walkChain(fat, start, sectorCount), size)
    },
  }
}

/** The table that names, for each sector, the one after it. */
function readFat(bytes: Uint8Array, sectorSize: number, sectorCount: number): Uint32Array {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const perSector = sectorSize / 4
  const sectors = new Set<number>()
  const add = (offset: number) => {
    const sector = view.getUint32(offset, true)
    if (sector < sectorCount) sectors.add(sector)
  }
  for (let i = 0; i < 109; i++) add(76 + 4 * i)
  let sector = view.getUint32(68, true)
  const most = Math.min(view.getUint32(72, true), sectorCount)
  for (let visited = 0; visited < most && sector < sectorCount; visited++) {
    const offset = sectorSize * (sector + 1)
    if (offset + sectorSize > bytes.length) break
    for (let i = 0; i < perSector - 1; i++) add(offset + 4 * i)
    sector = view.getUint32(offset + sectorSize - 4, true)
  }
  const fat = new Uint32Array(sectors.size * perSector).fill(FREE)
  let position = 0
  for (const fatSector of sectors) {
    const offset = sectorSize * (fatSector + 1)
    for (let i = 0; i < perSector; i++, position++) {
      if (offset + 4 * i + 4 <= bytes.length) {
        fat[position] = view.getUint32(offset + 4 * i, true)
      }
    }
  }
  return fat
}

/** At most `most` sectors from `start` on, as many as there are; a loop ends at its first repeat. */
function walkChain(table: Uint32Array, start: number, most: number): number[] {
  const chain: number[] = []
  const taken = new Uint8Array(table.length)
  for (let next = start; next < table.length && !taken[next] && chain.length < most; ) {
    taken[next] = 1
    chain.push(next)
    next = table[next]
  }
  return chain
}

/** The first `size` bytes of the sectors in their order; null when the source ends before. */
function gather(
  source: Uint8Array,
  chain: readonly number[],
  sectorSize: number,
  firstOffset: number,
  size: number,
): Uint8Array | null {
  const data = new Uint8Array(size)
  let held = 0
  for (const sector of chain) {
    if (held === size) break
    const offset = firstOffset + sector * sectorSize
    const piece = source.subarray(offset, offset + Math.min(sectorSize, size - held))
    data.set(piece, held)
    held += piece.length
  }
  return held === size ? data : null
}

function toWords(bytes: Uint8Array): Uint32Array {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  return Uint32Array.from({ length: bytes.length >> 2 }, (_, i) => view.getUint32(4 * i, true))
}

function readDirectory(bytes: Uint8Array): DirectoryEntry[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  return Array.from({ length: Math.floor(bytes.length / ENTRY_SIZE) }, (_, id) => {
    const offset = id * ENTRY_SIZE
    const link = (at: number) => view.getUint32(offset + at, true)
    const units = Math.ceil((Math.min(view.getUint16(offset + 64, true), 64) - 2) / 2)
    let name = ''
    for (let i = 0; i < units; i++) {
      name += String.fromCharCode(view.getUint16(offset + 2 * i, true))
    }
    return {
      name,
      type: TYPES[bytes[offset + 66]] ?? null,
      left: link(68),
      right: link(72),
      child: link(76),
      start: link(116),
      size: link(120),
    }
  })
}

/** The entries in tree order: left siblings, the entry, what is in it, right siblings. */
function listEntries(
  records: readonly DirectoryEntry[],
): { entry: CompoundEntry; record: DirectoryEntry }[] {
  const listed: { entry: CompoundEntry; record: DirectoryEntry }[] = []
  const visited = new Uint8Array(records.length)
  visited[0] = 1
  const open = [{ id: records[0].child, prefix: '', depth: 0, leftIsDone: false }]
  for (let step = open.pop(); step; step = open.pop()) {
    const { id, prefix, depth, leftIsDone } = step
    const record = records[id]
    if (!record) continue
    if (!leftIsDone) {
      if (visited[id]) continue
      visited[id] = 1
      open.push({ ...step, leftIsDone: true }, { ...step, id: record.left })
      continue
    }
    open.push({ id: record.right, prefix, depth, leftIsDone: false })
    const { name, type, size } = record
    if (!type) continue
    const path = prefix + name
    listed.push({ entry: { name, path, type, size }, record })
    if (type === 'storage' && depth < MAX_DEPTH) {
      open.push({ id: record.child, prefix: `${path}/`, depth: depth + 1, leftIsDone: false })
    }
  }
  return listed
}
