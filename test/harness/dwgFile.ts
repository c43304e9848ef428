/**
 * Writes a small DWG of AutoCAD 2000 for tests: layers and lines in model space. It holds only what a
 * reader needs to find them; every setting of the drawing is zero.
 */
import type { Point } from '../../src/core/model/types.ts'

export interface DwgContent {
  layers?: { name: string; off?: boolean; color?: number; isHairline?: boolean }[]
  lines?: [Point, Point][]
  /** Objects of a kind that the drawing defines itself, by their saved pictures; they follow the lines. */
  walls?: Buffer[]
  /** A polyline that has another width at each end of its lines, and no arcs. */
  tapered?: (Point & { widths: readonly [start: number, end: number] })[]
  /** The definition of an attribute. */
  attribute?: { tag: string; text: string; flags: number }
  texts?: string[]
  /** Where the model space is inserted into itself, by a kind of object as Inventor has it. */
  sheetParts?: Point[]
  /** Whether there is an index of where objects lie, which no reader can make out. */
  isIndexed?: boolean
  /** How long the drawing was worked on. */
  worked?: { days: number; milliseconds: number }
  /** An old-style polyline, the last object. */
  polyline?: (Point & { bulge: number; width: number })[]
}

/** The format packs values bit by bit; most types begin with two bits that tell how short the rest is. */
class BitWriter {
  readonly bits: number[] = []

  raw(value: number, count: number): this {
    for (let bit = count - 1; bit >= 0; bit--) this.bits.push(Math.floor(value / 2 ** bit) % 2)
    return this
  }

  bytes(bytes: Iterable<number>): this {
    for (const byte of bytes) this.raw(byte, 8)
    return this
  }

  short(value: number): this {
    if (value === 0) return this.raw(2, 2)
    if (value === 256) return this.raw(3, 2)
    if (value < 256) return this.raw(1, 2).raw(value, 8)
    return this.raw(0, 2).bytes([value & 255, value >> 8])
  }

  long(value: number): this {
    if (value === 0) return this.raw(2, 2)
    if (value < 256) return this.raw(1, 2).raw(value, 8)
    return this.raw(0, 2).bytes(new Uint8Array(Uint32Array.of(value).buffer))
  }

  double(value: number): this {
    return this.bytes(new Uint8Array(Float64Array.of(value).buffer))
  }

  text(value: string): this {
    return this.short(value.length).bytes(Buffer.from(value, 'latin1'))
  }

  /** `kind` tells who owns whom. */
  handle(kind: number, value: number): this {
    const bytes = value > 255 ? [value >> 8, value & 255] : value ? [value] : []
    return this.raw(kind, 4).raw(bytes.length, 4).bytes(bytes)
  }

  pack(): Buffer {
    const packed = Buffer.alloc(Math.ceil(this.bits.length / 8))
    for (const [at, bit] of this.bits.entries()) if (bit) packed[at >> 3] |= 128 >> (at & 7)
    return packed
  }
}

type Write = (writer: BitWriter) => unknown

const [OWNER, POINTER] = [3, 5]
const [BLOCKS, LAYERS, MODEL_SPACE, BLOCK_BEGIN, BLOCK_END, FIRST_LAYER, FIRST_LINE] = [
  1, 2, 0x1f, 0x20, 0x21, 0x30, 0x80,
]

/** The settings in their order, a letter for the type of each, then runs of handles. */
const SETTINGS = [
  'DDDDTTTTLLHBBBBBBBBBBBBBBBBBBBBSSSSSSSSSSSSSSSSSSSSSSSSSSS',
  'DDDDDDDDDDDDDDDDDDDDDTLLLLLLLLSHHHHHHD',
  'DDDDDDDDDRRRRDDDDDDDDDDHHSHDDDDDDDDDDDDDDDDDD'.repeat(2),
  'TTDDDDDDDDDBBBBBBSSSDDDDDDDDDBSBBBBSSSSSSSSSSSSSSBBSSSSBSHHHHHSS',
].join('')

/** Where among them the days stand that the drawing was worked on; the milliseconds follow. */
const WORKED = SETTINGS.indexOf('LLLLLLLL') + 4

function settings({ days, milliseconds }: NonNullable<DwgContent['worked']>): Buffer {
  const writer = new BitWriter()
  for (const [at, type] of [...SETTINGS].entries()) {
    if (at === WORKED) writer.long(days)
    else if (at === WORKED + 1) writer.long(milliseconds)
    else if (type === 'R') writer.double(0)
    else if (type === 'B') writer.raw(0, 1)
    else if (type === 'H') writer.handle(POINTER, 0)
    else writer.raw(2, 2)
  }
  writer.handle(OWNER, BLOCKS).handle(OWNER, LAYERS)
  for (let others = 0; others < 11; others++) writer.handle(OWNER, 0)
  writer.short(0).short(0).text('').text('')
  writer.handle(POINTER, 0).handle(POINTER, 0).handle(POINTER, 0)
  writer.long(0).short(0).short(0).text('').text('')
  writer.handle(POINTER, 0).handle(POINTER, MODEL_SPACE)
  for (let linetypes = 0; linetypes < 3; linetypes++) writer.handle(POINTER, 0)
  for (let unknown = 0; unknown < 4; unknown++) writer.short(0)
  return writer.pack()
}

/** Fifteen bits in each two bytes, of which the last bit says that more follow. */
function sizeOf({ length }: Buffer): Buffer {
  const [low, high] = [length & 0x7fff, length >> 15]
  return Buffer.from(Uint16Array.from(high ? [low | 0x8000, high] : [low]).buffer)
}

function object(type: number, handle: number, data: Write, handles: Write): [number, Buffer] {
  const start = new BitWriter().short(type)
  const content = new BitWriter().handle(0, handle).short(0)
  data(content)
  const size = start.bits.length + 32 + content.bits.length
  start.bytes(new Uint8Array(Uint32Array.of(size).buffer))
  for (const bit of content.bits) start.bits.push(bit)
  handles(start)
  const packed = start.pack()
  return [handle, Buffer.concat([sizeOf(packed), packed, Buffer.alloc(2)])]
}

const [WALL, SHEET_PART, INDEX] = [500, 501, 502]
const [ENTITY, OBJECT] = [0x1f2, 0x1f3]

function classes(): Buffer {
  const writer = new BitWriter()
  for (const [type, name, kind] of [
    [WALL, 'WALL', ENTITY],
    [SHEET_PART, 'ACIDBLOCKREFERENCE', ENTITY],
    [INDEX, 'SPATIAL_INDEX', OBJECT],
  ] as const) {
    writer.short(type).short(0).text('an add-on').text(name).text(name).raw(0, 1).short(kind)
  }
  return writer.pack()
}

function entity(
  type: number,
  handle: number,
  data: Write,
  { picture, owner, handles }: { picture?: Buffer; owner?: number; handles?: Write } = {},
): [number, Buffer] {
  const inModelSpace = owner ? 0 : 2
  const common: Write = (writer) =>
    data(
      (picture
        ? writer.raw(1, 1).bytes([picture.length, 0, 0, 0]).bytes(picture)
        : writer.raw(0, 1)
      )
        .raw(inModelSpace, 2)
        .long(0)
        .raw(1, 1)
        .short(256)
        .raw(1, 2)
        .raw(0, 4)
        .short(0)
        .raw(29, 8),
    )
  return object(type, handle, common, (writer) => {
    if (owner) writer.handle(4, owner)
    writer.handle(OWNER, 0).handle(POINTER, FIRST_LAYER)
    handles?.(writer)
  })
}

const [TEXT, ATTDEF, LWPOLYLINE] = [1, 3, 77]
const HAS_WIDTHS = 32

function taperedPolyline(handle: number, points: NonNullable<DwgContent['tapered']>) {
  return entity(LWPOLYLINE, handle, (to) => {
    to.short(HAS_WIDTHS).long(points.length).long(points.length)
    for (const [index, { x, y }] of points.entries()) {
      // Each but the first point begins with what it shares with the one before: nothing.
      for (const value of [x, y]) (index ? to.raw(3, 2) : to).double(value)
    }
    for (const width of points.flatMap(({ widths }) => widths)) to.raw(0, 2).double(width)
  })
}

function textObject(type: number, handle: number, text: string, rest: Write = () => {}) {
  const isPlain = 255
  const data: Write = (to) => {
    to.raw(isPlain, 8).double(0).double(0).raw(3, 2).double(1).text(text)
    rest(to)
  }
  return entity(type, handle, data, { handles: (to) => to.handle(POINTER, 0) })
}

function attributeDefinition(
  handle: number,
  { tag, text, flags }: NonNullable<DwgContent['attribute']>,
) {
  return textObject(ATTDEF, handle, text, (to) => to.text(tag).short(0).raw(flags, 8).text(''))
}

function sheetPart(handle: number, { x, y }: Point) {
  const data: Write = (to) =>
    to.raw(0, 2).double(x).raw(0, 2).double(y).raw(2, 2).raw(3, 2).raw(0x152, 9)
  return entity(SHEET_PART, handle, data, { handles: (to) => to.handle(POINTER, MODEL_SPACE) })
}

/** Its size seems to be 16 MB. */
function indexObject(): [number, Buffer] {
  const data: Write = (to) => {
    to.long(0).long(0).long(0)
    for (let numbers = 0; numbers < 6; numbers++) to.raw(2, 2)
    to.long(0).raw(0, 2).bytes([0, 0, 0, 1])
  }
  return object(INDEX, BLOCK_END + 1, data, (to) => to.handle(4, 0).handle(OWNER, 0))
}

const [POLYLINE, VERTEX, SEQEND] = [15, 10, 6]

function polylineObjects(
  first: number,
  points: NonNullable<DwgContent['polyline']>,
): [number, Buffer][] {
  const end = first + points.length + 1
  const ends: Write = (to) =>
    to
      .handle(4, first + 1)
      .handle(4, end - 1)
      .handle(OWNER, end)
  const vertices = points.map(({ x, y, bulge, width }, index) =>
    entity(
      VERTEX,
      first + 1 + index,
      (to) =>
        to
          .raw(0, 8)
          .raw(0, 2)
          .double(x)
          .raw(0, 2)
          .double(y)
          .raw(2, 2)
          .raw(0, 2)
          .double(width)
          .raw(0, 2)
          .double(width)
          .raw(0, 2)
          .double(bulge)
          .raw(2, 2),
      { owner: first },
    ),
  )
  return [
    entity(
      POLYLINE,
      first,
      (to) => to.short(0).short(0).raw(2, 2).raw(2, 2).raw(1, 1).raw(2, 2).raw(1, 1),
      {
        handles: ends,
      },
    ),
    ...vertices,
    entity(SEQEND, end, () => {}, { owner: first }),
  ]
}

/** Surrounded by marks that readers look for. */
function section(begin: string, body: Buffer, end: string): Buffer {
  const size = Buffer.alloc(4)
  size.writeUInt32LE(body.length)
  return Buffer.concat([
    Buffer.from(begin, 'hex'),
    size,
    body,
    Buffer.alloc(2),
    Buffer.from(end, 'hex'),
  ])
}

/** Seven bits a byte, the eighth says that more follow; signed numbers keep one bit for the sign. */
function packed(value: number, last = 127): number[] {
  const bytes = []
  for (; value > last; value >>= 7) bytes.push((value & 127) | 128)
  return [...bytes, value]
}

export function dwgFile({
  layers = [{ name: '0' }],
  lines = [],
  walls = [],
  tapered,
  attribute,
  texts = [],
  sheetParts = [],
  isIndexed = false,
  worked = { days: 0, milliseconds: 0 },
  polyline = [],
}: DwgContent): Buffer {
  const layerHandles = layers.map((_, index) => FIRST_LAYER + index)
  const firstWall = FIRST_LINE + lines.length
  const firstOther = firstWall + walls.length
  const others = [
    ...(tapered ? [(handle: number) => taperedPolyline(handle, tapered)] : []),
    ...(attribute ? [(handle: number) => attributeDefinition(handle, attribute)] : []),
    ...texts.map((text) => (handle: number) => textObject(TEXT, handle, text)),
    ...sheetParts.map((place) => (handle: number) => sheetPart(handle, place)),
  ].map((make, index) => make(firstOther + index))
  const count = lines.length + walls.length + others.length
  const last = polyline.length ? FIRST_LINE + count : count && FIRST_LINE + count - 1
  const objects = [
    object(
      48,
      BLOCKS,
      (to) => to.long(0).long(0),
      (to) => to.handle(4, 0).handle(OWNER, 0).handle(OWNER, MODEL_SPACE).handle(OWNER, 0),
    ),
    object(
      50,
      LAYERS,
      (to) => to.long(0).long(layers.length),
      (to) => {
        to.handle(4, 0).handle(OWNER, 0)
        for (const layer of layerHandles) to.handle(2, layer)
      },
    ),
    object(
      49,
      MODEL_SPACE,
      (to) =>
        to
          .long(0)
          .text('*MODEL_SPACE')
          .raw(1, 1)
          .short(0)
          .raw(0, 6)
          .raw(42, 6)
          .text('')
          .raw(0, 8)
          .text('')
          .long(0),
      (to) =>
        to
          .handle(4, BLOCKS)
          .handle(OWNER, 0)
          .handle(POINTER, 0)
          .handle(OWNER, BLOCK_BEGIN)
          .handle(4, last && FIRST_LINE)
          .handle(4, last)
          .handle(OWNER, BLOCK_END)
          .handle(POINTER, 0),
    ),
    entity(4, BLOCK_BEGIN, (to) => to.text('*MODEL_SPACE')),
    entity(5, BLOCK_END, () => {}),
    ...(isIndexed ? [indexObject()] : []),
    ...layers.map(({ name, off, color = 7, isHairline }, index) =>
      object(
        51,
        layerHandles[index],
        (to) =>
          to
            .long(0)
            .text(name)
            .raw(1, 1)
            .short(0)
            .raw(0, 1)
            .short((isHairline ? 0x10 : 0x3f0) + (off ? 2 : 0))
            .short(color),
        (to) =>
          to
            .handle(4, LAYERS)
            .handle(OWNER, 0)
            .handle(POINTER, 0)
            .handle(POINTER, 0)
            .handle(POINTER, 0),
      ),
    ),
    ...lines.map(([from, to], index) =>
      entity(19, FIRST_LINE + index, (writer) =>
        writer
          .raw(1, 1)
          .double(from.x)
          .raw(3, 2)
          .double(to.x)
          .double(from.y)
          .raw(3, 2)
          .double(to.y)
          .raw(3, 2),
      ),
    ),
    ...walls.map((picture, index) => entity(WALL, firstWall + index, () => {}, { picture })),
    ...others,
    ...(polyline.length ? polylineObjects(last, polyline) : []),
  ]

  const head = Buffer.alloc(0x19 + 3 * 9 + 2)
  const start = Buffer.concat([
    head,
    Buffer.from('95a04e2899821ae55e41e05f9d3a4d00', 'hex'),
    section(
      'cf7b1f23fdde38a95f7c68b84e6d335f',
      settings(worked),
      '3084e0dc0221c756a0839747b192cca0',
    ),
  ])
  const kinds = section(
    '8da1c4b8c4a9f8c5c0dcf45fe7cfb68a',
    walls.length || sheetParts.length || isIndexed ? classes() : Buffer.alloc(0),
    '725e3b473b56073a3f230ba018304975',
  )
  const places: number[] = []
  let at = start.length + kinds.length
  let [lastHandle, lastAt] = [0, 0]
  for (const [handle, { length }] of objects) {
    places.push(...packed(handle - lastHandle), ...packed(at - lastAt, 63))
    lastHandle = handle
    lastAt = at
    at += length
  }
  const size = places.length + 2
  const map = Buffer.from([size >> 8, size & 255, ...places, 0, 0, 0, 2, 0, 0])

  head.write('AC1015')
  head.writeUInt16LE(30, 0x13)
  head.writeUInt32LE(3, 0x15)
  const settingsAt = head.length + 16
  const sections = [
    [settingsAt, start.length - settingsAt],
    [start.length, kinds.length],
    [at, map.length],
  ]
  for (const [index, [place, length]] of sections.entries()) {
    const record = 0x19 + index * 9
    head[record] = index
    head.writeUInt32LE(place, record + 1)
    head.writeUInt32LE(length, record + 5)
  }
  head.copy(start)
  return Buffer.concat([start, kinds, ...objects.map(([, bytes]) => bytes), map])
}
