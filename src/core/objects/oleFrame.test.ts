/*
 * Builds compound files, metafiles and bitmaps byte by byte and checks what the readers decode,
 * refuse or leave unchanged. The pieces nest: a two-pixel bitmap goes into metafile records, these
 * into a presentation stream, and that into a compound file. A frame header and this file, both as
 * hexadecimal text, then form the data of an entity, which one test follows through preview,
 * document and scene. The other tests damage the container, move the frame's corners or decode
 * small bitmaps directly.
 */
import { expect, test } from 'vitest'
import { translation } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { addEntity, newDocument } from '../model/document.ts'
import { entityHead } from '../model/entities.ts'
import { buildScene, updateScene } from '../scene/scene.ts'
import { decodeDib } from './bitmaps.ts'
import { readCfb } from './compoundFile.ts'
import {
  oleBytes,
  oleDataWithCorners,
  oleFrameCorners,
  olePreview,
  olePreviewOf,
} from './oleFrame.ts'

const hex = (bytes: Uint8Array) => [...bytes].map((b) => b.toString(16).padStart(2, '0')).join('')

function filled(length: number, write: (view: DataView) => void): Uint8Array {
  const bytes = new Uint8Array(length)
  write(new DataView(bytes.buffer))
  return bytes
}

interface Entry {
  name: string
  type: number
  right?: number
  child?: number
  start?: number
  size?: number
}

/**
 * NONE marks a missing link or an unused slot, END the last sector of a chain.
 */
const NONE = 0xffffffff
const END = 0xfffffffe

/** A compound file of 512-byte sectors: FAT, directory sectors, then the streams' sectors. */
function compound(entries: Entry[], content: Uint8Array, cutoff = 0): Uint8Array {
  // Four directory entries of 128 bytes fill one sector.
  const directorySectors = Math.ceil(entries.length / 4)
  const contentSectors = Math.ceil(content.length / 512)
  const file = filled(512 * (2 + directorySectors + contentSectors), (view) => {
    for (const [i, byte] of [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1].entries())
      view.setUint8(i, byte)
    // Sector sizes are stored as powers of two: 9 for 512 bytes, 6 for 64. With the cutoff at 0,
    // streams of any size lie in ordinary sectors, so no small-sector table is needed.
    view.setUint16(30, 9, true)
    view.setUint16(32, 6, true)
    view.setUint32(48, 1, true)
    view.setUint32(56, cutoff, true)
    view.setUint32(60, END, true)
    view.setUint32(68, END, true)
    for (let i = 0; i < 109; i++) view.setUint32(76 + 4 * i, i ? NONE : 0, true)
    for (let i = 0; i < 128; i++) {
      // Sector 0 is the table itself, then come two chains, directory and content. With one
      // directory sector the content starts at sector 2, which is why the streams below say start:
      // 2. The single table has 128 slots, so a file built here must stay within that many
      // sectors.
      const isLast = i === 0 || i === directorySectors || i >= directorySectors + contentSectors
      view.setUint32(512 + 4 * i, isLast ? END : i + 1, true)
    }
    entries.forEach(({ name, type, right = NONE, child = NONE, start = END, size = 0 }, i) => {
      const at = 1024 + 128 * i
      for (let c = 0; c < name.length; c++) view.setUint16(at + 2 * c, name.charCodeAt(c), true)
      // The length counts bytes and includes the closing zero, so a one-letter name has 4.
      view.setUint16(at + 64, 2 * name.length + 2, true)
      view.setUint8(at + 66, type)
      for (const [offset, value] of [
        [68, NONE],
        [72, right],
        [76, child],
        [116, start],
        [120, size],
      ]) {
        view.setUint32(at + offset, value, true)
      }
    })
  })
  file.set(content, 512 * (2 + directorySectors))
  return file
}

/** Two pixels, red above blue. */
const dib = filled(40 + 8, (view) => {
  // Rows run from the bottom up and are padded to 4 bytes, with colours as blue, green, red. Byte
  // 40 is thus the blue of the lower pixel, and byte 46, which is 44 + 2, the red of the upper
  // one.
  view.setUint32(0, 40, true)
  view.setInt32(4, 1, true)
  view.setInt32(8, 2, true)
  view.setUint16(14, 24, true)
  view.setUint8(40, 255)
  view.setUint8(46, 255)
})
const RED_OVER_BLUE = [255, 0, 0, 255, 0, 0, 255, 255]

/** A presentation stream holding a metafile with a mirrored picture of 100 x 50 and a smaller one. */
function presentation(): Uint8Array {
  const blit = (w: number, h: number, x: number) => {
    const size = 6 + 22 + dib.length
    const bytes = filled(size, (view) => {
      // Record sizes count 16-bit words: 6 + 22 + 48 bytes make 38. The bitmap must start at byte
      // 28, right after the arguments, which are stored height first.
      view.setUint32(0, size / 2, true)
      view.setUint16(4, 0x0f43, true)
      for (const [i, value] of [h, w, 0, x].entries()) view.setInt16(6 + 14 + 2 * i, value, true)
    })
    bytes.set(dib, 28)
    return [...bytes]
  }
  const window = (type: number, y: number, x: number) => [
    5,
    0,
    0,
    0,
    type & 255,
    type >> 8,
    y,
    0,
    x,
    0,
  ]
  const head = filled(40, (view) => {
    view.setInt32(0, -1, true)
    // Format 3 is one of the metafile formats, and the 4 puts the picture at 8 + 4 + 28 = 40,
    // exactly the length of this head.
    view.setUint32(4, 3, true)
    view.setUint32(8, 4, true)
  })
  // These 18 bytes are the metafile's header; the 1 and the 9 are what send it to decodeWmf
  // instead of decodeEmf.
  const wmf = [1, 0, 9, 0, ...new Array(14).fill(0)]
  return Uint8Array.from([
    ...head,
    ...wmf,
    ...window(0x020b, 0, 0),
    ...window(0x020c, 50, 200),
    ...blit(20, 20, 0),
    ...blit(-100, 50, 150),
    3,
    0,
    0,
    0,
    0,
    0,
  ])
}

/**
 * Four corners of x, y and z follow the two signature bytes, clockwise from the upper left, and
 * end at byte 98. The 9s are z values, which the corner reader ignores.
 */
const header = filled(128, (view) => {
  view.setUint16(0, 0x5581, true)
  for (const [i, value] of [1, 4, 9, 3, 4, 9, 3, 2, 9, 1, 2, 9].entries()) {
    view.setFloat64(2 + 8 * i, value, true)
  }
})

test('the picture of a presentation stream is placed in the frame, and moves with it', () => {
  const content = presentation()
  const file = compound(
    [
      { name: 'Root Entry', type: 5, child: 1 },
      { name: 'Storage', type: 1, right: 2, child: 3 },
      { name: '\x02OlePres000', type: 2, start: 2, size: content.length },
      { name: 'Name', type: 2 },
    ],
    content,
  )
  expect(readCfb(file).entries.map(({ path }) => path)).toEqual([
    'Storage',
    'Storage/Name',
    '\x02OlePres000',
  ])
  const data = [hex(header), hex(file)]
  const preview = olePreviewOf({ data })
  // The larger picture wins. It starts at 150 and is -100 wide, so it covers 50 to 150 of a window
  // 200 wide, which is 0.25 to 0.75.
  expect(preview).toMatchObject({ width: 1, height: 2, box: [0.25, 0, 0.75, 1] })
  expect('rgba' in preview && [...preview.rgba]).toEqual(RED_OVER_BLUE)
  // The preview is cached by the identity of the data array, so the second call must return the
  // very same object.
  expect(olePreviewOf({ data })).toBe(preview)

  const doc = newDocument()
  const kind = { version: 2, desc: '', kind: 2, tile: 1 }
  addEntity(doc, { ...entityHead('OLE2FRAME'), ...kind, ...oleFrameCorners(data)!, data })
  const scene = buildScene(doc)
  // From its lower left corner, a pixel to the right and one up.
  expect(scene.items[0]).toMatchObject({
    image: { p: { x: 1.5, y: 2 }, u: { x: 1, y: 0 }, v: { x: 0, y: 1 } },
  })

  const entities = [transformEntity(doc.entities[0], translation(10, 0))]
  doc.entities.splice(0, 1, ...entities)
  // Shifting the scene in place has to give the same items as building it anew from the moved
  // entity.
  updateScene(scene, [], { entities, indexes: Int32Array.of(0), dx: 10, dy: 0 })
  expect(scene.items).toEqual(buildScene(doc).items)
})

test('a damaged compound file is refused or read as far as it goes', () => {
  const root = { name: 'R', type: 5, child: 1 }
  // The entry names itself as its right sibling, so reading must also cope with a loop in the
  // directory.
  const stream = { name: 'A', type: 2, right: 1, start: 2, size: 600 }
  const whole = compound([root, stream], new Uint8Array(600).fill(7))
  expect(readCfb(whole).read('A')).toEqual(new Uint8Array(600).fill(7))
  expect(readCfb(whole).read('B')).toBeNull()
  // The content starts at byte 1536, so a cut at 1600 leaves its first sector incomplete.
  expect(() => readCfb(whole.subarray(0, 1600)).read('A')).toThrow('stream runs past the end')
  expect(() =>
    readCfb(compound([root, { ...stream, size: 5000 }], new Uint8Array(600))).read('A'),
  ).toThrow('stream is longer than its sectors')
  expect(() => readCfb(compound([stream], new Uint8Array()))).toThrow('no root entry')
  expect(olePreview([hex(whole)])).toEqual({ error: 'no picture it can show' })
  expect(olePreview(['00'])).toEqual({ error: 'not an OLE compound file' })
})

test('storages nested without end are followed only so far', () => {
  // 400 entries take 100 directory sectors, which still fit the one sector table.
  const entries: Entry[] = [{ name: 'R', type: 5, child: 1 }]
  for (let i = 1; i < 400; i++) entries.push({ name: 'S', type: 1, child: i + 1 })
  const { entries: listed } = readCfb(compound(entries, new Uint8Array()))
  expect(listed.length).toBeGreaterThan(1)
  expect(listed.length).toBeLessThan(100)
})

test('a moved frame has its corners in the header, chunk by chunk', () => {
  const text = `${hex(header)}abcdef`
  // Both cuts fall between the two digits of a byte. The header's 256 digits end in the second
  // chunk, so that chunk is rewritten with three digits that lie beyond the header and must
  // survive.
  const chunks = [text.slice(0, 101), text.slice(101, 259), text.slice(259)]
  expect(oleFrameCorners(chunks)).toEqual({ p1: { x: 1, y: 4 }, p2: { x: 3, y: 2 } })
  expect(oleDataWithCorners(chunks, { x: 1, y: 4 }, { x: 3, y: 2 })).toBe(chunks)
  const moved = oleDataWithCorners(chunks, { x: 11, y: 4 }, { x: 13, y: 2 })
  expect(moved.map(({ length }) => length)).toEqual(chunks.map(({ length }) => length))
  expect(oleFrameCorners(moved)).toEqual({ p1: { x: 11, y: 4 }, p2: { x: 13, y: 2 } })
  expect(oleBytes(moved).subarray(98)).toEqual(oleBytes(chunks).subarray(98))
  // Only the lowest bit of the first byte may vary, so 80 and 81 pass and 82 does not.
  expect(oleFrameCorners(['82', text.slice(2)])).toBeNull()
})

// In the second case the pixel's bit picks colour 1 of a table with one entry, which gives black.
// In the third it picks entry 0, stored as blue 9, green 8, red 7.
test.each([
  ['16 bits', 16, 0, [0xff, 0x7f, 0, 0], [255, 255, 255]],
  ['a short colour table', 1, 1, [9, 8, 7, 0, 0b10000000, 0, 0, 0], [0, 0, 0]],
  ['an indexed colour', 1, 1, [9, 8, 7, 0, 0, 0, 0, 0], [7, 8, 9]],
])('a bitmap with %s', (_, depth, colors, rest, rgb) => {
  const head = filled(40, (view) => {
    view.setUint32(0, 40, true)
    view.setInt32(4, 1, true)
    view.setInt32(8, 1, true)
    view.setUint16(14, depth, true)
    view.setUint32(32, colors, true)
  })
  expect([...(decodeDib(Uint8Array.from([...head, ...rest]), 0)?.rgba ?? [])]).toEqual([
    ...rgb,
    255,
  ])
  expect(decodeDib(head, 0)).toBeNull()
})
