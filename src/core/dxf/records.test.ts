/*
 * Feeds hand-written DXF bytes to the tokenizer and checks the pairs that come out, first on the
 * token stream, then through records and sections. Pairs are addressed by index, so the expected
 * positions follow from counting pairs in the input, and a record runs from one code 0 to the
 * next. Later tests cover how bytes become text: decoding by version and code page, caret escapes,
 * and rejoining texts that were cut in the middle of a letter.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { decodeDxfBytes } from './encoding.ts'
import { type Rec, records, sections } from './records.ts'
import { tokenizeDxf } from './tokens.ts'

const bytes = (text: string) => new TextEncoder().encode(text)
/**
 * Each character becomes one byte, so the text may only hold characters up to U+00FF: a higher one
 * would wrap modulo 256.
 */
const singleBytes = (text: string) => Uint8Array.from(text, (c) => c.charCodeAt(0))

/**
 * The LINE pair in front takes index 0, which look-ups skip, so they search exactly the pairs of
 * `text`.
 */
function record(text: string): Rec {
  const tk = tokenizeDxf(bytes(`0\nLINE\n${text}`))
  return records(tk, 0, tk.count)[0]
}

test.each([
  ['line feeds', '  0\nLINE\n 10\n1.5\n', [0, 10], ['LINE', '1.5']],
  ['carriage returns', '0\r\nLINE\r\n1\r\n a \r\n', [0, 1], ['LINE', ' a ']],
  ['no line end at the end', '0\nLINE\n40\n7', [0, 40], ['LINE', '7']],
  ['a code without a value', '0\nLINE\n40', [0], ['LINE']],
  ['a value broken over lines', '1\nab\ncd\n\nef\n40\n7\n', [1, 40], ['abcdef', '7']],
  ['text after the end', '0\nEOF\nnot\na\ndrawing', [0], ['EOF']],
  ['a code with blanks around it', '\t10 \n1\n-5\n2\n', [10, -5], ['1', '2']],
  ['trailing letters after a code', '10abc\n1\n', [10], ['1']],
])('pairs with %s', (_, text, codes, values) => {
  const tk = tokenizeDxf(bytes(text))
  expect([...tk.codes]).toEqual(codes)
  expect(codes.map((_, i) => tk.val(i))).toEqual(values)
  // The broken value takes in three further lines, one of them empty, and still counts as one
  // repair.
  expect(tk.repaired).toBe(text.includes('ab\ncd') ? 1 : 0)
})

// A line that is no group code is refused after a number or a type, whereas the broken text of
// code 1 above is joined.
test.each([
  ['AutoCAD Binary DXF\r\n', 'BINARY_DXF', /binary DXF/],
  ['40\n1\nhello\n2\n', 'BAD_DXF', 'Not a DXF file (bad group code "hello" near line 3).'],
  ['0\nLINE\nmore\n2\n', 'BAD_DXF', /"more" near line 3/],
])('refuses %j', (text, code, message) => {
  const read = () => tokenizeDxf(bytes(text))
  expect(read).toThrow(message)
  expect(read).toThrow(expect.objectContaining({ code }))
})

test('numbers are exactly those that the language reads', () => {
  // The forms include exponents and more digits than a double holds. `toBe` also tells -0 from 0:
  // -0.001 with two decimals is written as -0.00 and must read as -0.
  const written = fc.oneof(
    fc.double({ noNaN: true, noDefaultInfinity: true }).map(String),
    fc
      .tuple(fc.double({ min: -1e7, max: 1e7, noNaN: true }), fc.nat(20))
      .map(([x, d]) => x.toFixed(d)),
    fc.stringMatching(/^ {0,2}[+-]?\d{0,18}\.\d{1,25} {0,2}$/),
  )
  fc.assert(
    fc.property(written, (text) => {
      const tk = tokenizeDxf(bytes(`40\n${text}\n`))
      expect(tk.num(0)).toBe(Number(text))
    }),
    { numRuns: 2000 },
  )
})

test('look-ups take the first pair of a code, and defaults where it says nothing', () => {
  // Group 300 is there but empty, so it gives an empty text and not the fallback, while code 0
  // occurs only as the type and gives 3. As an integer, 2.9 is read up to the point and 1e3 up to
  // the e, hence 2 and 1.
  const rec = record('1\n20\\U+00B0\n40\nabc\n41\n1e-3\n70\n2.9\n71\n1e3\n41\n5\n300\n\n')
  expect([rec.str(1), rec.str(2, 'none'), rec.str(300, 'none')]).toEqual(['20°', 'none', ''])
  expect([rec.num(40, 5), rec.num(41), rec.num(0, 3)]).toEqual([5, 0.001, 3])
  expect([rec.int(70), rec.int(71), rec.int(40, 9)]).toEqual([2, 1, 9])
  expect(rec.allNum(41)).toEqual([0.001, 5])
  expect(rec.tags()[0]).toEqual([1, '20\\U+00B0'])
})

test('behind a caret, a blank or an I belongs to it, but for LibreDWG, which writes carets as they are', () => {
  const read = (head: string) => {
    const tk = tokenizeDxf(bytes(`${head}0\nTEXT\n1\nx ^ y^I\n`))
    return records(tk, 0, tk.count)[0].str(1)
  }
  expect([read(''), read('999\nLibreDWG 0.13\n')]).toEqual(['x ^y\t', 'x ^ y^I'])
})

test('a name that repeats is told from one that it begins', () => {
  const tk = tokenizeDxf(bytes('8\nWALL\n8\nWALLS\n8\nWALL\n8\n\n8\nWALL\n8\nWALL'))
  expect([0, 1, 2, 3, 4, 5].map((i) => tk.name(i))).toEqual([
    'WALL',
    'WALLS',
    'WALL',
    '',
    'WALL',
    'WALL',
  ])
})

const header = (version: string, codepage: string) =>
  `0\nSECTION\n2\nHEADER\n9\n$ACADVER\n1\n${version}\n9\n$DWGCODEPAGE\n3\n${codepage}\n`

// AC1021 means UTF-8 whatever the code page says, so the lone byte cf turns into U+FFFD. In the
// older version, bytes that form valid UTF-8 win over the named code page.
test.each([
  ['the code page', singleBytes(`${header('AC1015', 'ansi_1251')}1\n\xcf\xeb\xe0\xed\n`), 'План'],
  ['an unknown code page', singleBytes(`${header('AC1015', 'dos437')}1\n\xe9t\xe9\n`), 'été'],
  ['UTF-8 under another name', bytes(`${header('AC1015', 'ANSI_1251')}1\nПлан\n`), 'План'],
  ['a newer version', singleBytes(`${header('AC1021', 'ANSI_1251')}1\n\xcfx\n`), '\ufffdx'],
  ['a byte order mark', bytes(`\ufeff${header('AC1015', 'ANSI_1251')}1\nПлан\n`), 'План'],
])('decodes by %s', (_, file, text) => {
  const tk = tokenizeDxf(file)
  expect(tk.val(tk.count - 1)).toBe(text)
  expect(decodeDxfBytes(file)).toContain(text)
})

/** Its letters take two bytes each, and every cut goes through one. */
const longText = `a${'Ш'.repeat(300)}`
/**
 * The leading a puts the start of each letter at an odd offset, so the cuts at 250 and 500 of the
 * 601 bytes fall between the two bytes of a letter.
 */
const inUtf8 = bytes(longText)
const inChinese = singleBytes(longText.replaceAll('Ш', '\xa7\xba'))

test.each([
  ['TEXT', 3, 1, inUtf8],
  ['TEXT', 3, 1, inChinese],
  ['DIMENSION', 3, 1, inUtf8],
  ['MULTILEADER', 3, 304, inUtf8],
  ['MULTILEADER', 306, 304, inUtf8],
  ['XRECORD', 3, 300, inChinese],
  ['XRECORD', 3, 1, inUtf8],
])('a long %s that LibreDWG cut into pieces of group %i is whole in group %i', (...given) => {
  const [type, piece, group, text] = given
  // The pieces are joined as bytes, because half a letter would not survive in a string. The STYLE
  // pair at the end has code 3 like most of the pieces, but must stay a pair of its own.
  const file = Buffer.concat([
    bytes(`999\r\nLibreDWG 0.13\r\n${header('AC1018', 'ANSI_936')}0\r\n${type}`),
    ...[piece, piece, group].flatMap((code, i) => [
      bytes(`\r\n${code}\r\n`),
      text.subarray(250 * i, i < 2 ? 250 * (i + 1) : undefined),
    ]),
    bytes('\r\n3\r\nSTYLE\r\n'),
  ])
  const tk = tokenizeDxf(file)
  const rec = records(tk, 0, tk.count)[1]
  expect([rec.str(group), rec.str(3)]).toEqual([longText, 'STYLE'])
  expect(tk.lines(rec.a + 1, rec.b)).toBe(`${group}\n${longText}\n3\nSTYLE`)
})

test('texts that an application cut itself stay as they are in its record', () => {
  // Unlike in the XRECORD rows above, this piece of 250 bytes ends between two letters.
  const pieces = `3\n${'x'.repeat(250)}\n1\nend`
  const tk = tokenizeDxf(bytes(`999\nLibreDWG 0.13\n0\nXRECORD\n${pieces}\n0\nEOF\n`))
  expect(tk.lines(2, 4)).toBe(pieces)
})

test('sections of a damaged file', () => {
  const part = (name: string, end = '0\nENDSEC\n') => `0\nSECTION\n2\n${name}\n0\nLINE\n${end}`
  const file = part('ENTITIES', '') + part('__proto__') + part('ENTITIES') + part('OBJECTS', '')
  const { ranges, unterminated } = sections(tokenizeDxf(bytes(file)))
  expect([...ranges.keys()]).toEqual(['ENTITIES', '__proto__', 'OBJECTS'])
  // The first part has no ENDSEC and stops at pair 3, where the next SECTION begins; that does not
  // make it unterminated, as the file goes on. The second one has its SECTION at pair 7, its name
  // at 8 and its LINE at 9.
  expect(ranges.get('ENTITIES')).toEqual([
    { from: 2, to: 3 },
    { from: 9, to: 10 },
  ])
  expect(unterminated).toBe('OBJECTS')
})
