/*
 * Checks the reader and the writer of plot style tables against each other, then the reader alone
 * on files put together by hand. `byColour` wraps pens in the text of a table, and `file` puts the
 * header and the sizes in front of its stream. The refusals use streams that are cut, altered or
 * far too large once inflated, so they end at different checks.
 */
import { deflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { BUILTIN_TABLES } from '../plotStyleTable.ts'
import { HEADER } from './format.ts'
import { parsePlotStyleTable } from './read.ts'
import { writePlotStyleTable } from './write.ts'

/** A file as other programs write it, from its text or from a finished stream. */
function file(content: string | Uint8Array, longSizes = false): Uint8Array {
  const stream =
    typeof content === 'string' ? deflateSync(Buffer.from(`${content}\0`, 'latin1')) : content
  // Of the three sizes the reader uses just the last, the length of the stream: it lands at byte
  // 56 of the file, or at 64 when each size takes eight bytes.
  const sizes = Buffer.alloc(longSizes ? 24 : 12)
  sizes.writeUInt32LE(stream.length, longSizes ? 16 : 8)
  return new Uint8Array(Buffer.concat([Buffer.from(HEADER), sizes, stream]))
}

/**
 * The last brace closes whatever section `pens` leaves open, so a test can close plot_style itself
 * and go on with another one.
 */
const byColour = (pens: string) => `aci_table_available=true\r\nplot_style{\r\n${pens}\r\n}\r\n`

test('what is written is read back, for every kind of pen', () => {
  for (const table of BUILTIN_TABLES.values()) {
    expect(parsePlotStyleTable(writePlotStyleTable(table))).toEqual(table)
  }
  const pens = [
    { name: 'Größe €', color: [255, 0, 0] as const, lineweight: 0.33, screening: 40 },
    { grayscale: true, dither: false, linetype: 3, penNumber: 7, localizedName: '图' },
  ]
  const named = parsePlotStyleTable(writePlotStyleTable({ kind: 'stb', styles: pens }))
  expect(named.styles).toMatchObject([
    pens[0],
    { ...pens[1], name: 'Style_1', localizedName: '?', color: null, lineweight: null },
  ])
  expect(named.lineweights[27]).toBe(0.33)
})

test('pens are read as plotting programs write them', () => {
  const table = parsePlotStyleTable(
    file(
      byColour(`
0{
 name="Color_1
 color=-1023475712
 screen=150
 lineweight=2
 linetype=0
 linepattern_size=0.7 (+7.Z+A)
}
1{
 color=-1
 mode_color=-1023475712
 color_policy=2
}
300{
 screen=0
}
}
custom_lineweight_table{
0=0.1
2=12`),
      true,
    ),
  )
  expect(table).toMatchObject({ kind: 'ctb', lineweights: [0.1, 0, 10] })
  expect(table.styles).toHaveLength(255)
  // -1023475712 is 0xC2FF0000 as a signed number, and its lower three bytes are 255, 0, 0.
  // Lineweight 2 picks the 12 mm, which are held at 10.
  expect(table.styles[0]).toMatchObject({
    name: 'Color_1',
    color: [255, 0, 0],
    screening: 100,
    lineweight: 10,
    linetype: 0,
    linetypeScale: 0.7,
  })
  expect(table.styles[1]).toMatchObject({ color: null, grayscale: true, dither: false })
  expect(table.styles[254]).toMatchObject({ name: 'Color_255', screening: 100, lineweight: 0.1 })
})

const whole = deflateSync(byColour(''))
const wrongSum = new Uint8Array(whole)
wrongSum[wrongSum.length - 1] ^= 1
const bomb = deflateSync(new Uint8Array(20 * 1024 * 1024), { level: 9 })

test.each<[what: string, bytes: Uint8Array, message: string]>([
  ['another kind of file', new Uint8Array(100), 'not a CTB/STB file (bad header)'],
  ['a cut file', file(whole).subarray(0, -1), 'the file is truncated'],
  ['a cut stream', file(whole.subarray(0, -6)), 'the compressed data is'],
  ['a wrong checksum', file(wrongSum), 'the compressed data is'],
  ['20 MB in a small file', file(bomb), 'the table is too large (over 1 MB decompressed)'],
  ['no pens', file('description="x'), 'no plot_style section'],
  ['an open section', file('plot_style{'), 'the table text ends inside a { } section'],
  ['deep nesting', file('a{\n'.repeat(17)), 'not a plot style table (nested too deeply, line 17)'],
  ['a stray line', file('plot_style{\n}\n}'), 'unexpected line 3: "}"'],
])('%s is refused', (_what, bytes, message) => {
  // A part of the message is enough for toThrow, so "the compressed data is" covers both a failure
  // of the inflater and a checksum that doesn't match.
  expect(() => parsePlotStyleTable(bytes)).toThrow(`Plot style table: ${message}`)
})
