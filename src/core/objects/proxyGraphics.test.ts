import { expect, test } from 'vitest'
import type { RawPair } from '../model/types.ts'
import { Bits } from './bits.ts'
import { lwpolylinePoints, parseProxyGraphics, proxyGraphicsBytes } from './proxyGraphics.ts'

type Field = ['i' | 'd', ...number[]]
const ints = (...values: number[]): Field => ['i', ...values]
const doubles = (...values: number[]): Field => ['d', ...values]

function record(type: number, ...fields: (Field | Uint8Array)[]): Uint8Array {
  const data = fields.flatMap((field) => {
    if (field instanceof Uint8Array) return [...field]
    const [kind, ...values] = field
    const numbers =
      kind === 'i' ? new Int32Array(values as number[]) : new Float64Array(values as number[])
    return [...new Uint8Array(numbers.buffer)]
  })
  return Uint8Array.from([
    ...new Uint8Array(new Int32Array([data.length + 8, type]).buffer),
    ...data,
  ])
}

const stream = (...records: Uint8Array[]): Uint8Array =>
  Uint8Array.from([0, 0, 0, 0, 0, 0, 0, 0, ...records.flatMap((bytes) => [...bytes])])

const latin = (text: string) => Uint8Array.from([...text, '\0'], (c) => c.charCodeAt(0))
const up = doubles(0, 0, 1)
const circle = record(2, doubles(5, 5, 0, 2), up)
const stretched = record(29, doubles(2, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1))
const mirrored = record(29, doubles(-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1))
const quarter = record(4, doubles(0, 0, 0, 1), doubles(0, 0, -1), doubles(1, 0, 0, Math.PI / 2))

/** A light polyline of two points with a bulge: closed, bit-coded. */
function lightPolyline(): Uint8Array {
  const bits: number[] = []
  const put = (value: number, count: number) => {
    for (let i = count - 1; i >= 0; i--) bits.push((value >> i) & 1)
  }
  const double = (value: number) => {
    for (const byte of new Uint8Array(new Float64Array([value]).buffer)) put(byte, 8)
  }
  put(0, 2)
  put((512 + 16) & 255, 8)
  put((512 + 16) >> 8, 8)
  for (const count of [2, 1]) {
    put(1, 2)
    put(count, 8)
  }
  double(1)
  double(2)
  put(3, 2)
  double(4)
  put(0, 2)
  put(1, 2)
  while (bits.length % 8) bits.push(0)
  const bytes = new Uint8Array(bits.length / 8)
  bits.forEach((bit, i) => {
    bytes[i >> 3] |= bit << (7 - (i & 7))
  })
  return bytes
}
const light = lightPolyline()

test.each<[string, Uint8Array[], object[]]>([
  ['a circle', [circle], [{ type: 'CIRCLE', c: { x: 5, y: 5 }, r: 2 }]],
  ['an arc seen from below', [quarter], [{ type: 'ARC', a0: -90, a1: 0 }]],
  [
    'collinear points',
    [record(3, doubles(0, 0, 0, 1, 0, 0, 2, 0, 0))],
    [{ vertices: [{ x: 0 }, { x: 2 }] }],
  ],
  [
    'properties',
    [
      record(14, ints(0)),
      record(18, ints(99)),
      record(23, ints(35)),
      circle,
      record(22, ints(0xc20102ff | 0)),
      circle,
    ],
    [{ color: 3, linetype: 'DASHED', lineweight: 0.35 }, { color: { r: 1, g: 2, b: 255 } }],
  ],
  [
    'text',
    [record(10, doubles(1, 2, 0), up, doubles(0, 1, 0), doubles(3, 0, 0), latin('A\xb0'))],
    [{ type: 'TEXT', text: 'A°', height: 3, rot: 90, widthFactor: 1 }],
  ],
  [
    'a mirrored light polyline',
    [mirrored, record(33, ints(light.length), light)],
    [
      {
        closed: true,
        vertices: [
          { x: -1, y: 2, bulge: -1 },
          { x: -4, y: 2 },
        ],
      },
    ],
  ],
  ['a mesh of no columns', [record(8, ints(2147483647, 0))], []],
  [
    'a shell',
    [record(9, ints(3), doubles(0, 0, 0, 1, 0, 0, 1, 1, 0), ints(5, -4, 0, 1, 2, 7))],
    [{ closed: true, vertices: [{}, {}, {}] }],
  ],
  [
    'what is short or unknown is passed over',
    [record(6, ints(9)), record(12), record(2), circle],
    [{ type: 'CIRCLE' }],
  ],
])('%s', (_, records, expected) => {
  const parts = parseProxyGraphics(stream(...records), { color: 3, linetype: 'DASHED' })
  expect(parts).toMatchObject(expected)
  expect(parts).toHaveLength(expected.length)
})

test('a stretched circle becomes a polyline', () => {
  const [part, arc] = parseProxyGraphics(stream(stretched, circle, quarter))
  expect(part).toMatchObject({ type: 'LWPOLYLINE', vertices: { length: 49 } })
  expect(arc).toMatchObject({ type: 'LWPOLYLINE', vertices: { length: 13 } })
})

test('an object stops at its most points', () => {
  const sizes = [150000, 60000].map((count) => 12 + 24 * count)
  const bytes = new Uint8Array(8 + sizes[0] + sizes[1] + circle.length)
  const view = new DataView(bytes.buffer)
  let offset = 8
  for (const size of sizes) {
    for (const [i, value] of [size, 6, (size - 12) / 24].entries()) {
      view.setInt32(offset + 4 * i, value, true)
    }
    offset += size
  }
  bytes.set(circle, offset)
  expect(parseProxyGraphics(bytes)).toHaveLength(1)
})

test('the bytes are those announced, from the first run of graphics', () => {
  const tags: RawPair[] = [
    [92, '4'],
    [70, '1'],
    [160, ' 9 '],
    [310, '0102030405060708'],
    [310, '090A0B'],
  ]
  expect(proxyGraphicsBytes(tags)).toEqual(Uint8Array.from([1, 2, 3, 4, 5, 6, 7, 8, 9]))
  expect(proxyGraphicsBytes(tags.slice(0, 2))).toBeNull()
})

test('a number is patched from the one before, and counts are bounded', () => {
  const bits = new Bits(Uint8Array.from([0b01000000, 0, 0, 0, 0]))
  expect(bits.dd(2)).toBe(2)
  const manyPoints = Uint8Array.from([0b10000000 | 0b00001111, 255, 255, 255, 255, 255])
  expect(() => lwpolylinePoints(manyPoints, '')).toThrow(RangeError)
})
