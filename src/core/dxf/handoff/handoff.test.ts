import fc from 'fast-check'
import { expect, test } from 'vitest'
import { addBlock, addEntity, newDocument } from '../../model/document.ts'
import { makeCircle, makeLine, makePolyline } from '../../model/entities.ts'
import type { Document } from '../../model/types.ts'
import { decodeEnts, encodeEnts } from './batches.ts'
import { batchCredits, type DocumentMessage, docAssembler, postDocInBatches } from './handoff.ts'

const sent = <Message>(message: Message, transfer: ArrayBuffer[]): Message =>
  structuredClone(message, { transfer })

function carried(values: unknown[]): unknown[] {
  const { packet, transfer } = encodeEnts(values)
  return decodeEnts(sent(packet, transfer))
}

/** Equal with the keys in the same order, -0 told from 0, and a key without a value from no key. */
function expectSame(values: unknown[]): void {
  const arrived = carried(values)
  expect(arrived).toStrictEqual(values)
  expect(JSON.stringify(arrived)).toBe(JSON.stringify(values))
}

test.each<[what: string, value: unknown]>([
  ['an entity with usual properties', makeLine({ x: 0, y: -0 }, { x: Number.NaN, y: 1e308 })],
  ['properties that only resemble the usual ones', { layer: 0, color: -0, ltscale: '1' }],
  [
    'the same keys in another order',
    [
      { y: 1, x: 2 },
      { x: 1, y: 2 },
    ],
  ],
  [
    'points with one odd one among them',
    {
      pts: [
        { x: 1, y: 2 },
        { x: 1, y: 2, z: 3 },
      ],
    },
  ],
  ['numbers with a text among them', { list: [1, 'a'], after: 2 }],
  ['empty things', { a: [], b: {}, c: '', d: null, e: undefined, f: [{}] }],
  ['a list with a hole', { list: new Array(3) }],
  ['things that are no entities', null],
  ['maps and bytes', { map: new Map([[1, 2]]), bytes: new Uint8Array([1, 2]) }],
  ['a key that would change the prototype', JSON.parse('{"__proto__": {"x": 1}, "a": 1}')],
])('carries %s', (_, value) => {
  expectSame([value, value, { x: 1, y: 2 }])
})

test('carries whatever an entity may hold', () => {
  const value = fc.anything({ withSparseArray: true, withMap: true, withNullPrototype: false })
  fc.assert(
    fc.property(fc.array(value, { maxLength: 4 }), (values) => {
      expect(carried(values)).toStrictEqual(structuredClone(values))
    }),
  )
})

function drawing(): Document {
  const doc = newDocument()
  const line = () => makeLine({ x: 1, y: 2 }, { x: 3, y: 4 }, { color: 5 })
  for (const [name, count] of [
    ['', 130],
    ['EMPTY', 0],
    ['DOOR', 3],
  ] as const) {
    const { entities } = addBlock(doc, name)
    for (let i = 0; i < count; i++) addEntity(doc, line(), entities)
  }
  for (let i = 0; i < 70; i++) addEntity(doc, makeCircle({ x: i, y: 0 }, i))
  addEntity(
    doc,
    makePolyline(
      [
        { x: 0, y: 0, bulge: 1 },
        { x: 1, y: 0 },
      ],
      true,
    ),
  )
  return doc
}

test('a document arrives whole, one batch at a time', async () => {
  const doc = drawing()
  const credits = batchCredits()
  const assembler = docAssembler()
  const fractions: number[] = []
  let underWay = 0
  const post = (message: DocumentMessage, transfer: ArrayBuffer[]) => {
    const received = sent(message, transfer)
    const isBatch = 'ents' in message
    if (isBatch) expect(++underWay).toBe(1)
    setTimeout(() => {
      if (assembler.accept(received)) fractions.push(assembler.fraction)
      if (!isBatch) return
      underWay--
      credits.give()
    })
  }
  await postDocInBatches(doc, post, { first: 100, ready: credits.ready })
  await new Promise((resolve) => setTimeout(resolve, 5))
  expect(assembler.doc).toStrictEqual(doc)
  expect(fractions.length).toBeGreaterThan(2)
  expect(fractions).toEqual([...fractions].sort((a, b) => a - b))
  expect(assembler.fraction).toBe(1)
})

test('thousands of small blocks share a few batches', () => {
  const doc = newDocument()
  for (let i = 0; i < 5000; i++) addBlock(doc, `*D${i}`, undefined, [makeCircle({ x: i, y: 0 }, 1)])
  const assembler = docAssembler()
  let messages = 0
  postDocInBatches(doc, (message, transfer) => {
    messages++
    assembler.accept(sent(message, transfer))
  })
  expect(assembler.doc).toStrictEqual(doc)
  expect(messages).toBeLessThan(200)
})

test('a batch size follows the time a full batch took', () => {
  const doc = newDocument()
  for (let i = 0; i < 100_000; i++) addEntity(doc, makeCircle({ x: i, y: 0 }, i))
  const sizes: number[] = []
  const post = (message: DocumentMessage) => {
    if ('ents' in message && !Array.isArray(message.ents)) sizes.push(message.ents.count)
  }
  postDocInBatches(doc, post, { first: 10, targetMs: 1e9 })
  expect(sizes).toEqual([10, 50_000, 49_990])
  sizes.length = 0
  postDocInBatches(doc, post, { first: 90_000, targetMs: 1e-9 })
  expect(sizes.slice(0, 3)).toEqual([90_000, 50, 50])
})

test('a batch without its drawing fails', () => {
  expect(() => docAssembler().accept({ shares: [[null, 0]], ents: [] })).toThrow()
})
