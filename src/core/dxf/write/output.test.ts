/*
 * Checks how values become DXF text and whether a save is counted correctly before it happens. The
 * first tests send numbers and strings both through the plain functions and through `Out`, which
 * has faster paths of its own, and expect the same text from each. Then come the cutting of long
 * texts and the snapping of lineweights. The last two build small drawings and compare what
 * `unkeptObjects` foretells, once with and once without dimensions as geometry.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { addLinetype, newDocument } from '../../model/document.ts'
import { makeDimension, makeHatch, makeInsert, makeLine, makeText } from '../../model/entities.ts'
import type { ProxyEntity } from '../../model/types.ts'
import { makeMLeader } from '../../objects/mleader.ts'
import { chunkEncoded, encode, num, snapLw } from './numberText.ts'
import { Out } from './output.ts'
import { unkeptObjects, type WriteOptions } from './unwritable.ts'
import { writeDxf } from './writeDxf.ts'

/**
 * Writes the values as groups with code 40 and returns just the value lines.
 */
const written = (...values: (number | string)[]): string[] => {
  const o = new Out()
  for (const value of values) o.p(40, value)
  const text = o
    .pieces(() => '')
    .map((piece) => new TextDecoder().decode(piece))
    .join('')
  // Lines alternate between code and value, so odd indexes are values. The empty string after the
  // last line end has an even index and drops out.
  return text.split('\r\n').filter((_, i) => i % 2)
}

// Edge cases for the paths in `Out`: 16777216 is beyond the 1e7 limit of the fast path and goes
// through `num`, 1/3 needs more than eight decimals, and for -Infinity the minus sign already
// written has to be taken back.
test.each([
  [1e21, `1${'0'.repeat(21)}`],
  [1e-7, '0.0000001'],
  [-1.2e-7, '-0.00000012'],
  [2.5e-10, '0.00000000025'],
  [1 / 3, `0.${'3'.repeat(16)}`],
  [16777216, '16777216'],
  [-0, '0'],
  [Number.NaN, '0'],
  [-Infinity, '0'],
])('%d is written as %s', (value, text) => {
  expect([num(value), ...written(value)]).toEqual([text, text])
})

test('every number reads back exactly, without an exponent, in its shortest digits', () => {
  // Random doubles seldom have few decimals, so these quotients are added to reach the fast paths
  // for four and eight places, and those with up to twelve to pass beyond them.
  const decimals = fc
    .tuple(fc.integer(), fc.integer({ min: 0, max: 12 }))
    .map(([n, d]) => n / 10 ** d)
  fc.assert(
    fc.property(
      fc.oneof(fc.double({ noNaN: true, noDefaultInfinity: true }), decimals),
      (value) => {
        const [text] = written(value)
        expect(text).toBe(num(value))
        expect(text).toMatch(/^-?\d+(\.\d*[1-9])?$/)
        // `toBe` tells -0 from 0, and -0 is written as 0, so zero is compared separately.
        expect(Number(text)).toBe(value === 0 ? 0 : value)
        // Strips sign, point and outer zeros to count the significant digits: `-0.00000012` leaves
        // `12`. No double needs more than 17.
        expect(text.replace(/^-?0?\.?0*|\.|0+$/g, '').length).toBeLessThanOrEqual(17)
      },
    ),
    { numRuns: 2000 },
  )
})

// Line ends and tabs become caret escapes, another control character a space, and a caret itself
// gets a space after it. A character outside the basic plane is written as its two UTF-16 halves,
// while text that is already an escape stays unchanged.
test.each([
  ['A\r\nB', 'A^M^JB'],
  ['a\tm^2\x01', 'a^Im^ 2 '],
  ['€ é', '\\U+20AC \\U+00E9'],
  ['😀', '\\U+D83D\\U+DE00'],
  ['\\U+20AC', '\\U+20AC'],
  [undefined, ''],
])('%j is encoded as %s', (text, encoded) => {
  expect(encode(text)).toBe(encoded)
  expect(written(text ?? '')).toEqual([encoded])
})

test('long texts are cut between escapes', () => {
  // Each é takes seven characters as an escape, so 34 of them, 238 characters, fit into 240. Eight
  // such pieces hold 272, and the remaining 28 make 196.
  expect(chunkEncoded('é'.repeat(300)).map(({ length }) => length)).toEqual([
    ...Array(8).fill(238),
    196,
  ])
  expect([chunkEncoded(''), chunkEncoded('x'.repeat(500)).map(({ length }) => length)]).toEqual([
    [''],
    [240, 240, 20],
  ])
})

test('lineweights snap to the nearest, the thinner of two', () => {
  // 0.07 lies midway between 0.05 and 0.09 and goes to the thinner; 3 is above the largest weight
  // and ends at 211.
  expect([0.25, 0.07, 3, 0].map(snapLw)).toEqual([25, 5, 211, 0])
})

test('what a save leaves out is counted as the save will', () => {
  const doc = newDocument()
  const proxy: ProxyEntity = {
    ...makeLine({ x: 0, y: 0 }, { x: 1, y: 1 }),
    type: 'PROXY',
    name: 'ACAD_PROXY_ENTITY',
    parts: [],
    raw: [[100, 'AcDbProxyEntity']],
  }
  // The block is not in the drawing, so the insert is counted as missing, once, without a separate
  // count for its attribute.
  const insert = makeInsert('GONE', { x: 0, y: 0 })
  insert.attribs = [makeText({ x: 0, y: 0 }, 1, 'A')]
  doc.entities.push(proxy, insert)
  doc.skipped.set('3DSOLID', 2)
  const missing = ['INSERT (block missing)', 1]
  const unread = ['3DSOLID (not read)', 2]
  // Spreading the map compares the order of the kinds as well as their counts.
  expect([...unkeptObjects(doc)]).toEqual([missing, unread])
  expect([...unkeptObjects(doc, { dimensionsAsGeometry: true })]).toEqual([
    ['ACAD_PROXY_ENTITY', 1],
    missing,
    unread,
  ])
})

test('what a save changes is counted before it, in the kinds that it tells of afterwards', () => {
  const doc = newDocument()
  const at = { x: 0, y: 0 }
  doc.blocks.set('*T1', { name: '*T1', base: at, entities: [] })
  const table = { ...makeInsert('*T1', at), table: { raw: [] } }
  const loop = { closed: true, pts: [at, at, at].map((p) => ({ ...p, bulge: 0 })) }
  doc.entities.push(
    table,
    makeLine(at, at, { linetype: 'GONE' }),
    // The file that was read lacks this linetype, too, and the lines of the second pattern.
    makeLine(at, at, { linetype: 'LOST' }),
    { ...makeHatch([loop], { solid: false, pattern: 'GONE' }), patLines: [] },
    makeHatch([loop], { solid: false, pattern: 'GONE' }),
    makeDimension('*T1'),
    makeMLeader(at, at, 'A'),
  )
  const kept = [
    'table (saved as a block)',
    'dimension without full source data (saved as plain geometry)',
  ]
  const told = (options: WriteOptions) => {
    // Counted before the save, then held against its report, which must have one note for each
    // kind.
    const counts = unkeptObjects(doc, options)
    writeDxf(doc, options)
    expect(doc.lastWriteReport?.notes).toHaveLength(counts.size)
    return [...counts].map(([what, count]) => `${count} ${what}`)
  }
  addLinetype(doc, { name: 'GONE', pattern: [1, -1] }).xrefDep = 'SITE'
  doc.layers.get('0')!.linetype = 'GONE'
  // Gives two pairs of block names that differ only in capitals, `*T1` with `*t1` and Door with
  // DOOR, while the expected count below is 1.
  doc.blocks.set('*t1', { name: '*t1', base: at, entities: [] })
  for (const name of ['Door', 'DOOR']) doc.blocks.set(name, { name, base: at, entities: [] })
  const always = [
    '1 hatch without the lines of its pattern (saved by name only)',
    '1 object with a linetype that is not defined (saved as BYLAYER)',
    '1 layer or multiline style with a linetype that is not defined (saved as Continuous)',
    '1 block name that differs from another only in capital letters (saved with a number added)',
  ]
  expect(told({})).toEqual([...kept.map((what) => `1 ${what}`), ...always])
  // With this option the dimension is told of in other words, and the multileader is added, which
  // the default save does not mention.
  expect(told({ dimensionsAsGeometry: true })).toEqual([
    '1 table (saved as a block)',
    '1 dimension (saved as plain geometry)',
    '1 multileader (saved as plain geometry)',
    ...always,
  ])
})
