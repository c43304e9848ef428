/**
 * Embedded objects of other programs. Their bytes are kept as read; a save only puts the frame's corners
 * into their header, and the screen shows the picture that the other program saved among them.
 */
import type { OleFrameEntity, Point } from '../model/types.ts'
import {
  type Bitmap,
  decodeBmp,
  decodeDib,
  decodeEmf,
  decodeMetafile,
  decodeWmf,
  type PlacedBitmap,
  WHOLE_FRAME,
} from './bitmaps.ts'
import { type CompoundFile, isCfb, readCfb } from './compoundFile.ts'
import { hexBytes } from './hexBytes.ts'

export type OlePreview = PlacedBitmap | { error: string }

const HEADER_SIZE = 128
const HEADER_DIGITS = 2 * HEADER_SIZE
const FIRST_CORNER = 2
const UPPER_LEFT = 0
const LOWER_RIGHT = 2

/** The bytes behind hexadecimal text, in an array of their own. */
export function oleBytes(chunks: readonly string[]): Uint8Array<ArrayBuffer> {
  return hexBytes(chunks)
}

const hasHeader = (bytes: Uint8Array): boolean =>
  bytes.length >= HEADER_SIZE && (bytes[0] & ~1) === 0x80 && bytes[1] === 0x55

/** How many chunks hold the header. */
function headChunkCount(chunks: readonly string[]): number {
  let count = 0
  for (let digits = 0; count < chunks.length && digits < HEADER_DIGITS; count++) {
    digits += chunks[count].length
  }
  return count
}

/** The frame as its data has it; null when the data has no usable one. */
export function oleFrameCorners(chunks: readonly string[]): { p1: Point; p2: Point } | null {
  const header = hexBytes(chunks.slice(0, headChunkCount(chunks)), HEADER_SIZE)
  if (!hasHeader(header)) return null
  const view = new DataView(header.buffer)
  const corner = (index: number): Point => ({
    x: view.getFloat64(FIRST_CORNER + 24 * index, true),
    y: view.getFloat64(FIRST_CORNER + 24 * index + 8, true),
  })
  const p1 = corner(UPPER_LEFT)
  const p2 = corner(LOWER_RIGHT)
  const isUsable = [p1.x, p1.y, p2.x, p2.y].every(Number.isFinite) && p1.x !== p2.x && p1.y !== p2.y
  return isUsable ? { p1, p2 } : null
}

/** The data with the frame's corners in its header: the same list when they are there already. */
export function oleDataWithCorners(chunks: string[], p1: Point, p2: Point): string[] {
  const held = oleFrameCorners(chunks)
  if (!held) return chunks
  const same = (a: Point, b: Point) => a.x === b.x && a.y === b.y
  if (same(held.p1, p1) && same(held.p2, p2)) return chunks

  const count = headChunkCount(chunks)
  const head = chunks.slice(0, count)
  const bytes = hexBytes(head)
  const view = new DataView(bytes.buffer)
  const corners = [p1, { x: p2.x, y: p1.y }, p2, { x: p1.x, y: p2.y }]
  corners.forEach(({ x, y }, i) => {
    for (const [j, value] of [x, y, 0].entries()) {
      view.setFloat64(FIRST_CORNER + 24 * i + 8 * j, value, true)
    }
  })
  let text = ''
  for (const byte of bytes) text += byte.toString(16).toUpperCase().padStart(2, '0')
  // A chunk may end between the two digits of a byte, so the last of them can be an odd one.
  text += head.join('').slice(text.length)
  let position = 0
  const written = head.map(({ length }) => {
    position += length
    return text.slice(position - length, position)
  })
  return [...written, ...chunks.slice(count)]
}

/** The picture saved in the data of an embedded object. */
export function olePreview(chunks: readonly string[] | null | undefined): OlePreview {
  if (!chunks?.length) return { error: 'no data' }
  const bytes = oleBytes(chunks)
  const object = hasHeader(bytes) ? bytes.subarray(HEADER_SIZE) : bytes
  if (!isCfb(object)) return { error: 'not an OLE compound file' }
  let file: CompoundFile
  try {
    file = readCfb(object)
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) }
  }
  for (const picture of [contentsBitmap, nativeBitmap, contentsMetafile, presentation]) {
    try {
      const preview = picture(file)
      if (preview) return preview
    } catch {
      // A damaged source counts as none; another may still hold a picture.
    }
  }
  return { error: 'no picture it can show' }
}

const filling = (bitmap: Bitmap | null): PlacedBitmap | null =>
  bitmap && { ...bitmap, box: [...WHOLE_FRAME] }

function contentsBitmap(file: CompoundFile): PlacedBitmap | null {
  const bytes = file.read('CONTENTS')
  return bytes && filling(decodeBmp(bytes, 0))
}

function nativeBitmap(file: CompoundFile): PlacedBitmap | null {
  const bytes = file.read('\x01Ole10Native')
  return bytes && filling(decodeBmp(bytes, 4))
}

function contentsMetafile(file: CompoundFile): PlacedBitmap | null {
  const bytes = file.read('CONTENTS')
  return bytes && decodeMetafile(bytes)
}

const METAFILE_FORMATS = [3, 14]
const BITMAP_FORMATS = [2, 8]

function presentation(file: CompoundFile): PlacedBitmap | null {
  const isPresentation = ({ name, path }: { name: string; path: string }) =>
    path.length === name.length && name.startsWith('\x02OlePres') && /^\d{3}$/.test(name.slice(8))
  const path = file.entries.find(isPresentation)?.path
  const bytes = path === undefined ? null : file.read(path)
  if (!bytes || bytes.length < 40) return null
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (view.getInt32(0, true) !== -1) return null
  const format = view.getUint32(4, true)
  const start = 8 + view.getUint32(8, true) + 28
  if (start >= bytes.length) return null
  if (BITMAP_FORMATS.includes(format)) return filling(decodeDib(bytes, start))
  if (!METAFILE_FORMATS.includes(format)) return null
  const isWindowsMetafile = bytes[start] <= 2 && bytes[start + 2] === 9
  return isWindowsMetafile ? decodeWmf(bytes, start) : decodeEmf(bytes, start)
}

/** All previews held together may take this many bytes; a drawing full of scans shows bare frames beyond. */
const MAX_HELD_BYTES = 512 * 2 ** 20

const previews = new WeakMap<readonly string[], OlePreview>()
let heldBytes = 0
let released: FinalizationRegistry<number> | null = null

/** The preview of an entity, decoded once for all that share its data. */
export function olePreviewOf(entity: Pick<OleFrameEntity, 'data'>): OlePreview {
  const { data } = entity
  if (!data) return { error: 'no data' }
  const known = previews.get(data)
  if (known) return known
  let preview = olePreview(data)
  if ('rgba' in preview) {
    const size = preview.rgba.length
    if (heldBytes + size > MAX_HELD_BYTES) preview = { error: 'too many large pictures' }
    else {
      heldBytes += size
      released ??= new FinalizationRegistry((bytes) => {
        heldBytes -= bytes
      })
      released.register(data, size)
    }
  }
  previews.set(data, preview)
  return preview
}
