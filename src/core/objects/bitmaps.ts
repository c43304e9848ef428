/**
 * Bitmaps as Windows programs save them: bare, in a BMP file, or drawn by a metafile, of which only the
 * largest picture is taken. All numbers are little-endian and every read stays inside the input.
 */

export interface Bitmap {
  width: number
  height: number
  /** Red, green, blue and alpha of each pixel, top row first; opaque. */
  rgba: Uint8ClampedArray<ArrayBuffer>
}

/** Left, top, right and bottom as fractions of a frame, from its upper left corner. */
export type FrameBox = [x0: number, y0: number, x1: number, y1: number]

export type PlacedBitmap = Bitmap & { box: FrameBox }

export const WHOLE_FRAME: Readonly<FrameBox> = [0, 0, 1, 1]

const MAX_PIXELS = 64e6

const viewOf = (bytes: Uint8Array): DataView =>
  new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

interface Format {
  width: number
  height: number
  isTopDown: boolean
  depth: number
  hasMasks: boolean
  /** Where the colour table starts, its length in entries, and the bytes of an entry. */
  table: number
  tableLength: number
  tableStep: number
}

function readFormat(view: DataView, info: number): Format | null {
  if (view.byteLength < info + 12) return null
  const headerSize = view.getUint32(info, true)
  const isCore = headerSize === 12
  if (!isCore && (headerSize < 40 || view.byteLength < info + 40)) return null
  const width = isCore ? view.getUint16(info + 4, true) : view.getInt32(info + 4, true)
  const storedHeight = isCore ? view.getInt16(info + 6, true) : view.getInt32(info + 8, true)
  const depth = view.getUint16(info + (isCore ? 10 : 14), true)
  const compression = isCore ? 0 : view.getUint32(info + 16, true)
  const colorsUsed = isCore ? 0 : view.getUint32(info + 32, true)
  const height = Math.abs(storedHeight)
  if (!(width > 0 && height > 0 && width * height <= MAX_PIXELS)) return null
  if (![1, 4, 8, 16, 24, 32].includes(depth)) return null
  if (compression !== 0 && compression !== 3) return null
  const indexed = depth <= 8 ? 2 ** depth : 0
  return {
    width,
    height,
    isTopDown: storedHeight < 0,
    depth,
    hasMasks: compression === 3,
    table: info + headerSize + (compression === 3 && headerSize === 40 ? 12 : 0),
    tableLength: indexed ? Math.min(colorsUsed || indexed, indexed) : colorsUsed,
    tableStep: isCore ? 3 : 4,
  }
}

/** The part of a pixel value that a mask covers, as 0 to 255. */
function channel(mask: number): (value: number) => number {
  if (!mask) return () => 0
  const shift = 31 - Math.clz32(mask & -mask)
  const most = mask >>> shift
  return (value) => Math.round((((value & mask) >>> shift) * 255) / most)
}

/** Null for a form it doesn't know, such as run-length compression. Pixels follow the colour table unless `bits` says where they are. */
export function decodeDib(
  bytes: Uint8Array,
  info: number,
  bits: number | null = null,
): Bitmap | null {
  const view = viewOf(bytes)
  const format = readFormat(view, info)
  if (!format) return null
  const { width, height, depth, hasMasks, table, tableLength, tableStep } = format
  if (hasMasks && info + 52 > bytes.length) return null
  const stride = Math.floor((width * depth + 31) / 32) * 4
  const start = bits ?? table + tableLength * tableStep
  const end = start + stride * (height - 1) + Math.ceil((width * depth) / 8)
  if (start < 0 || end > bytes.length) return null

  const palette = new Uint8Array(3 * 256)
  if (depth <= 8) {
    for (let i = 0; i < tableLength; i++) {
      const entry = table + i * tableStep
      if (entry + 3 > bytes.length) break
      for (let c = 0; c < 3; c++) palette[3 * i + c] = bytes[entry + 2 - c]
    }
  }
  const mask = (i: number, plain: number) =>
    channel(hasMasks ? view.getUint32(info + 40 + 4 * i, true) : plain)
  const [red, green, blue] = [mask(0, 0x7c00), mask(1, 0x03e0), mask(2, 0x001f)]

  const rgba = new Uint8ClampedArray(width * height * 4)
  for (let y = 0, out = 0; y < height; y++) {
    const row = start + stride * (format.isTopDown ? y : height - 1 - y)
    for (let x = 0; x < width; x++, out += 4) {
      if (depth <= 8) {
        const bit = x * depth
        const shift = 8 - depth - (bit & 7)
        const index = 3 * ((bytes[row + (bit >> 3)] >> shift) & (2 ** depth - 1))
        rgba[out] = palette[index]
        rgba[out + 1] = palette[index + 1]
        rgba[out + 2] = palette[index + 2]
      } else if (depth === 24 || (depth === 32 && !hasMasks)) {
        const pixel = row + x * (depth >> 3)
        rgba[out] = bytes[pixel + 2]
        rgba[out + 1] = bytes[pixel + 1]
        rgba[out + 2] = bytes[pixel]
      } else {
        const value =
          depth === 16 ? view.getUint16(row + 2 * x, true) : view.getUint32(row + 4 * x, true)
        rgba[out] = red(value)
        rgba[out + 1] = green(value)
        rgba[out + 2] = blue(value)
      }
      rgba[out + 3] = 255
    }
  }
  return { width, height, rgba }
}

/** A BMP file that starts at `offset`. */
export function decodeBmp(bytes: Uint8Array, offset: number): Bitmap | null {
  if (bytes.length < offset + 26 || bytes[offset] !== 0x42 || bytes[offset + 1] !== 0x4d)
    return null
  return decodeDib(bytes, offset + 14, offset + viewOf(bytes).getUint32(offset + 10, true))
}

interface Area {
  x: number
  y: number
  w: number
  h: number
}

/** A picture that a metafile draws: where to, and how to decode it. */
interface Blit {
  target: Area
  decode(): Bitmap | null
}

/** The largest picture that can be decoded, the earlier one among equals. */
function largest(blits: Blit[], space: Area | null): PlacedBitmap | null {
  const size = ({ target }: Blit) => Math.abs(target.w * target.h)
  for (const blit of blits.sort((a, b) => size(b) - size(a))) {
    const bitmap = blit.decode()
    if (bitmap) return { ...bitmap, box: boxOf(blit.target, space ?? blit.target) }
  }
  return null
}

function boxOf(target: Area, space: Area): FrameBox {
  const x = [(target.x - space.x) / space.w, (target.x + target.w - space.x) / space.w]
  const y = [(target.y - space.y) / space.h, (target.y + target.h - space.y) / space.h]
  const box: FrameBox = [Math.min(...x), Math.min(...y), Math.max(...x), Math.max(...y)]
  return box.every(Number.isFinite) ? box : [...WHOLE_FRAME]
}

/** A Windows metafile at `offset`; `placed` is the box that a placeable header gives it. */
export function decodeWmf(
  bytes: Uint8Array,
  offset: number,
  placed: Area | null = null,
): PlacedBitmap | null {
  if (bytes.length < offset + 18) return null
  const view = viewOf(bytes)
  const blits: Blit[] = []
  let origin: { x: number; y: number } | null = null
  let extent: { x: number; y: number } | null = null
  let at = offset + 2 * view.getUint16(offset + 2, true)
  while (at + 6 <= bytes.length) {
    const words = view.getUint32(at, true)
    const end = at + 2 * words
    const type = view.getUint16(at + 4, true)
    if (type === 0 || words < 3 || end > bytes.length) break
    const parameters = at + 6
    const value = (i: number) =>
      parameters + i + 2 <= end ? view.getInt16(parameters + i, true) : 0
    const addBlit = (firstField: number, info: number) => {
      const [h, w, y, x] = [0, 2, 4, 6].map((i) => value(firstField + i))
      const record = bytes.subarray(0, end)
      blits.push({ target: { x, y, w, h }, decode: () => decodeDib(record, parameters + info) })
    }
    if (type === 0x020b) origin = { x: value(2), y: value(0) }
    else if (type === 0x020c) extent = { x: value(2), y: value(0) }
    else if (type === 0x0b41 && words !== 14) addBlit(12, 20)
    else if (type === 0x0f43) addBlit(14, 22)
    else if (type === 0x0940 && words !== 12) addBlit(8, 16)
    at = end
  }
  const window = origin && extent && { ...origin, w: extent.x, h: extent.y }
  return largest(blits, window ?? placed)
}

const PLACEABLE_KEY = 0x9ac6cdd7

/** A metafile with a placeable header, or an enhanced one at byte 0 or 4. */
export function decodeMetafile(bytes: Uint8Array): PlacedBitmap | null {
  if (bytes.length < 22) return null
  const view = viewOf(bytes)
  if (view.getUint32(0, true) !== PLACEABLE_KEY) return decodeEmf(bytes, 0) ?? decodeEmf(bytes, 4)
  const [left, top, right, bottom] = [6, 8, 10, 12].map((i) => view.getInt16(i, true))
  return decodeWmf(bytes, 22, { x: left, y: top, w: right - left, h: bottom - top })
}

function isEmf(bytes: Uint8Array, offset: number): boolean {
  if (bytes.length < offset + 88) return false
  const view = viewOf(bytes)
  return view.getUint32(offset, true) === 1 && view.getUint32(offset + 40, true) === 0x464d4520
}

/** An enhanced metafile at `offset`; null when none starts there. */
export function decodeEmf(bytes: Uint8Array, offset: number): PlacedBitmap | null {
  if (!isEmf(bytes, offset)) return null
  const view = viewOf(bytes)
  const int = (at: number) => view.getInt32(at, true)
  const blits: Blit[] = []
  let origin: { x: number; y: number } | null = null
  let extent: { x: number; y: number } | null = null
  for (let at = offset; at + 8 <= bytes.length; ) {
    const type = view.getUint32(at, true)
    const size = view.getUint32(at + 4, true)
    if (size < 8 || at + size > bytes.length) break
    if (type === 9 && size >= 16) extent = { x: int(at + 8), y: int(at + 12) }
    else if (type === 10 && size >= 16) origin = { x: int(at + 8), y: int(at + 12) }
    else if (type === 81 && size >= 80 && view.getUint32(at + 52, true) !== 0) {
      const record = bytes.subarray(at, at + size)
      const info = view.getUint32(at + 48, true)
      const bits = view.getUint32(at + 56, true)
      const target = { x: int(at + 24), y: int(at + 28), w: int(at + 72), h: int(at + 76) }
      blits.push({ target, decode: () => decodeDib(record, info, bits) })
    } else if (type === 14) break
    at += size
  }
  const [left, top, right, bottom] = [8, 12, 16, 20].map((i) => int(offset + i))
  const bounds = { x: left, y: top, w: right - left + 1, h: bottom - top + 1 }
  return largest(blits, origin && extent ? { ...origin, w: extent.x, h: extent.y } : bounds)
}
