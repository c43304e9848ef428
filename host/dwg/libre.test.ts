/*
 * Checks the bridge to the DWG converters and the corrections made to what LibreDWG writes. The
 * tests of whole conversions build a DWG in memory, send it through a bridge in a folder of its
 * own and look at the DXF, either as text or as what the program's own reader makes of it. Others
 * call a single correction directly, with a small file or a made-up memory of LibreDWG, and need
 * no converter. Shell programs stand in for installed converters where a certain failure or answer
 * is wanted.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { open, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { readDxf } from '../../src/core/dxf/read/readDxf.ts'
import { records } from '../../src/core/dxf/records.ts'
import { tokenizeDxf } from '../../src/core/dxf/tokens.ts'
import { readViewport } from '../../src/core/layouts/viewports.ts'
import type { Point } from '../../src/core/model/types.ts'
import { dwgFile } from '../../test/harness/dwgFile.ts'
import { doubles, oldDwgFile, oldObject } from '../../test/harness/oldDwgFile.ts'
import { createDwgBridge } from './libre.ts'
import { amendments } from './libredwg/amendments.js'
import { extendedDataOf } from './libredwg/extendedData.js'
import { lackingKinds, writeWith } from './libredwg/insert.js'
import { ownProperties } from './libredwg/properties.js'
import { HEADER, repairFile } from './libredwg/repair.js'
import { createConverterRegistry } from './processes.ts'
import { DXF, misbehaviour, program, testFolder } from './standIns.ts'

const script = fileURLToPath(new URL('libredwg/dwg2dxf.js', import.meta.url))

/**
 * Puts the given shell programs, by name, into the folder that the bridge searches. With none
 * given, the bridge falls back to `ownProgram`, by default the real built-in converter.
 */
async function bridge(
  programs: Record<string, string> = {},
  timeoutMs?: number,
  ownProgram = script,
) {
  const folder = await testFolder()
  for (const [name, text] of Object.entries(programs)) await program(folder, name, text)
  const registry = createConverterRegistry()
  // Runs after a failed test too, so a converter that hangs or waits for a drawing doesn't outlive
  // its test.
  onTestFinished(() => registry.killAll())
  const options = {
    folders: [folder],
    script: ownProgram,
    tmpRoot: folder,
    registry,
    timeoutMs,
  }
  // `running` is the registry's live set and not a copy, so a test can watch converters come and
  // go in it.
  return { ...createDwgBridge(options), running: registry.children }
}

/**
 * Writes `code=value` groups as DXF text, with the code padded to three places: `8=0` becomes "
 * 8", a line end, "0" and a line end. A value ends at the first space, so tests that need spaces
 * within one write `#` and replace it afterwards. An empty value, as in `1=`, gives an empty line.
 */
const lines = (groups: string) =>
  groups.replace(/ *([^ =]+)=(\S*)/g, (_, code, value) => `${code.padStart(3)}\r\n${value}\r\n`)

test('the built-in converter reads a DWG', async () => {
  const libre = await bridge()
  expect(await libre.available()).toMatchObject({
    available: true,
    version: expect.stringMatching(/^0\.\d+/),
    canWrite: false,
  })
  const dwg = dwgFile({
    layers: [{ name: '0' }, { name: 'Hidden', off: true, color: 3 }],
    lines: [
      [
        { x: 1, y: 2 },
        { x: 11, y: 12 },
      ],
    ],
  })
  const { dxfBytes, errorCount } = await libre.toDxf(dwg)
  const text = Buffer.from(dxfBytes).toString()
  expect(errorCount).toBe(0)
  expect(text).toContain(lines('100=AcDbLine 10=1.0 20=2.0 30=0.0 11=11.0 21=12.0'))
  expect(text).toMatch(/\n0\r\n 70\r\n +0\r\n 62\r\n *7\r\n/)
  // A layer that is off has its colour negated, so colour 3 must come out as -3, while the flags
  // in group 70 stay 0.
  expect(text).toMatch(/\nHidden\r\n 70\r\n +0\r\n 62\r\n *-3\r\n/)

  // A DWG cut off after 400 bytes must be rejected with the converter's own error text, not
  // answered with part of a drawing.
  await expect(libre.toDxf(dwg.subarray(0, 400))).rejects.toThrow(/^exit code 1: ERROR/)
  await expect(libre.fromDxf(dxfBytes, 'r2000')).rejects.toThrow('dxf2dwg, which is not installed')
})

test('a converter starts while files are chosen, one for each DWG, and ends without one', async () => {
  const { whileChoosing, toDxf, running } = await bridge()
  // Gives its paths back only once a converter runs, which proves that the start doesn't wait for
  // the user's choice.
  const choose = (...paths: string[]) =>
    whileChoosing(async () => {
      await vi.waitFor(() => expect(running.size).toBeGreaterThan(0), 20_000)
      return paths
    })
  // No DWG is among the files, so the converter that was started in advance has to end unused.
  await choose('a.dxf')
  await vi.waitFor(() => expect(running.size).toBe(0), 20_000)

  // Two drawings are expected now, and the ending counts in capitals as well.
  await choose('a.dwg', 'B.DWG')
  const [first] = running
  const dwg = dwgFile({ lines: [] })
  expect((await toDxf(dwg)).isEmpty).toBe(true)
  // An exit code of 0 shows that the waiting converter did this conversion and ended by itself;
  // one that was killed would have no exit code.
  expect(first.exitCode).toBe(0)
  // The second DWG is still to come, so another converter gets ready for it.
  await vi.waitFor(() => expect(running.size).toBe(1), 20_000)
  const [second] = running
  // So it goes when the host is killed.
  second.stdin?.end()
  await vi.waitFor(() => expect(second.exitCode).toBe(0), 20_000)
  // The converter that waited is gone, so the bridge must notice this and convert with a new one.
  // Afterwards none is kept ready, as both expected drawings are done.
  expect((await toDxf(dwg)).isEmpty).toBe(true)
  expect(running.size).toBe(0)
}, 60_000)

test.skipIf(process.platform === 'win32')(
  'a conversion ends with a host that was killed',
  async () => {
    const folder = await testFolder()
    const dwg = join(folder, 'endless.dwg')
    // A named pipe blocks whoever reads it until data or its end arrives, so the conversion can't
    // finish by itself.
    execFileSync('mkfifo', [dwg])
    const args = [process.execPath, script, '-o', join(folder, 'a.dxf'), dwg]
    // The shell plays the host: it runs the converter in the background and waits. Killing the
    // shell therefore doesn't kill the converter, which has to end by its own doing.
    const host = spawn('sh', ['-c', '"$@" & wait', 'sh', ...args], { stdio: 'pipe' })
    // Opens once the converter reads, and then keeps it waiting.
    const end = await open(dwg, 'w')
    // The pipe must stay open until the test is over. Closed earlier, it would give the converter
    // an end of file, and the converter would end for that reason instead.
    onTestFinished(() => end.close())
    host.kill('SIGKILL')
    // The converter holds the other end of its output.
    await once(host, 'close')
  },
  30_000,
)

test.skipIf(process.platform === 'win32')('installed programs are used in its place', async () => {
  // The output path is the third argument and the input the fifth; after `shift 2` they are `$1`
  // and `$3`.
  const write = `shift 2; printf 'ERROR: a\\nERROR: b\\n' >&2; cp "$3" "$1"; echo "$@" >&2`
  const libre = await bridge({
    dwg2dxf: `if [ "$1" = --version ]; then echo dwg2dxf 0.12.5; else ${write}; fi`,
    dxf2dwg: `test "$1 $2" = "--as r14" && cp "$6" "$5"`,
  })
  expect(await libre.available()).toEqual({ available: true, version: '0.12.5', canWrite: true })
  const dxf = Buffer.from(`${DXF}m^ 2 x ^  y^I^ I`)
  expect(await libre.fromDxf(dxf, 'r14')).toEqual({ dwgBytes: Buffer.from(`${DXF}m^2 x ^ y\t^I`) })
  // `createDwg` makes this part of what it tells the cache about the converter, so an installed
  // program has to show in it.
  expect(await libre.identity()).toMatch(/dwg2dxf \d+ /)
})

test.skipIf(process.platform === 'win32').each([
  ['fails', 'echo "ERROR: bad header" >&2; exit 1', 'exit code 1: ERROR: bad header'],
  ['says nothing', ':', 'it wrote no drawing'],
  ['stops half way', 'echo 0 >"$3"', 'it wrote only part of the drawing'],
  [
    'has no memory left',
    'exit 12',
    'the drawing needs more memory than the built-in converter can use; LibreDWG’s own program dwg2dxf has no such limit',
  ],
  ['hangs', misbehaviour.hangs, 'timed out after 1 s'],
])('a converter that %s is told of', async (_, dwg2dxf, message) => {
  // The limit of 1000 ms is the "1 s" in the message of the program that hangs; the other cases
  // end well before it.
  const libre = await bridge({ dwg2dxf }, 1000)
  await expect(libre.toDxf(Buffer.from('AC1015'))).rejects.toThrow(new Error(message))
})

test('what LibreDWG writes wrongly is put right, wherever a piece of the file ends', async () => {
  const sizes = '274=0 272=0 271=0 171=0 147=0 141=0 44=0 43=0'
  // Knots for the spline that comes with fit points alone. Its points (0,0), (0,12) and (12,12)
  // lie 12 apart, which gives the parameters 0, 12 and 24; the ends stand four times, as a cubic
  // needs. Five control points and degree 3 make 5 + 3 + 1 = 9 knots.
  const knots = '40=0 40=0 40=0 40=0 40=12 40=24 40=24 40=24 40=24'
  // The curve must pass through the fit points. At the middle knot the three inner control points
  // weigh 1/4, 1/2 and 1/4: x is (-1 - 6 + 7) / 4 = 0 and y is (5 + 30 + 13) / 4 = 12, the second
  // fit point.
  const controls = [
    [0, 0],
    [-1, 5],
    [-3, 15],
    [7, 13],
    [12, 12],
  ]
    .map(([x, y]) => `10=${x} 20=${y} 30=0`)
    .join(' ')
  // Each pair holds a record as LibreDWG writes it and as it must be afterwards, with `#` for a
  // space. Some are put right without an amendment: layer 10 loses the minus of its colour,
  // whereas layer 1A keeps its own because an amendment says so.
  const records = [
    ['0=LAYER 5=10 2=Walls 62=####-7', '0=LAYER 5=10 2=Walls 62=7'],
    ['0=LAYER 5=1A 2=Off 62=####-3', '0=LAYER 5=1A 370=0 2=Off 62=-3'],
    ['0=DIMSTYLE 105=11 41=3.0 42=1.5', `0=DIMSTYLE 105=11 ${sizes} 41=3.0 42=1.5`],
    [
      '0=DIMENSION 5=20 10=1 20=2 30=0 100=AcDb2LineAngularDimension 13=5 16=3 26=4 36=0',
      '0=DIMENSION 5=20 16=1 26=2 36=0 100=AcDb2LineAngularDimension 13=5 10=3 20=4 30=0',
    ],
    ['0=DIMENSION 5=21 10=0 70=###166 13=4.5', '0=DIMENSION 5=21 10=0 70=102 13=4.5'],
    ['0=ACAD_TABLE 5=30 11=-2.0000000009 21=1.0 31=0.0', '0=ACAD_TABLE 5=30 11=1 21=0 31=0'],
    ['0=MLINESTYLE 5=31 62=0 49=1 62=0 49=2 62=0', '0=MLINESTYLE 5=31 62=256 49=1 62=1 49=2 62=0'],
    ['0=LINE 5=32 100=AcDbEntity', '0=LINE 5=32 440=16777216 100=AcDbEntity'],
    [
      '0=SPLINE 5=33 11=0 21=0 31=0 11=0 21=12 31=0 11=12 21=12 31=0 12=0 22=0',
      `0=SPLINE 5=33 ${knots} ${controls} 11=0 21=0 31=0 11=0 21=12 31=0 11=12 21=12 31=0 12=0 22=0`,
    ],
    [
      '0=ACAD_PROXY_ENTITY 5=37 160=8 310=08 100=AcDbProxyEntity 92=2 310=\u0001?',
      '0=ACAD_PROXY_ENTITY 5=37 160=8 310=08',
    ],
    ['0=VIEWPORT 5=35 68=1', '0=INSERT 5=36 2=Front'],
    ['0=INSERT 5=36 2=Front 10=9', ''],
    // A text that looks like the beginning of a record.
    ['0=ATTRIB 5=34 1=##0 50=1.5 32=0 7=A', '0=ATTRIB 5=34 1=##0 50=1.5 32=0 7=A'],
    ['0=ENDSEC', '0=ENDSEC'],
  ]
  // Keyed by handle, so `5=1A` is 0x1a. A group that the record has takes the new value, in order
  // where the code repeats: the first two 62 of the MLINESTYLE become 256 and 1, the third stays.
  // A group it lacks comes right after the handle. A list that starts with group 0 replaces the
  // whole record, and an empty list removes it.
  const amendments = new Map<number, [number, number | string][]>([
    [
      0x1a,
      [
        [62, -3],
        [370, 0],
      ],
    ],
    [0x21, [[70, 102]]],
    [
      0x31,
      [
        [62, 256],
        [62, 1],
      ],
    ],
    [0x32, [[440, 0x01000000]]],
    [
      0x35,
      [
        [0, 'INSERT'],
        [5, '36'],
        [2, 'Front'],
      ],
    ],
    [0x36, []],
  ])
  const text = (version: number) =>
    records
      .map((record) => lines(record[version]))
      .join('')
      .replaceAll('#', ' ')
  const path = join(await testFolder(), 'a.dxf')
  // Pieces of 7 cut through codes, values and line ends, while 10,000 takes in the whole file at
  // once. The file is changed in place, so each round has to write it anew.
  for (const piece of [7, 100, 10_000]) {
    await writeFile(path, text(0))
    repairFile(path, amendments, piece)
    expect(await readFile(path, 'utf8')).toBe(text(1))
  }
})

test('characters in two halves become whole, where a DXF is in UTF-8', async () => {
  const path = join(await testFolder(), 'a.dxf')
  // U+1F4BB as two surrogates, D83D and DCBB, each encoded by itself in three bytes. Proper UTF-8
  // has one character of four bytes here.
  const laptop = 'eda0bdedb2bb'
  const drawing = (version: string, hex: string) => {
    const header = lines(`0=SECTION 2=HEADER 9=$ACADVER 1=${version} 0=TEXT 5=1 1=`)
    // The first character, `ed959c`, starts with the same byte as a surrogate but is whole and
    // must stay. Two pairs in a row check that the halves are joined to the right partners.
    const text = Buffer.from(`ed959c${hex}${hex}21`, 'hex')
    // The header text ends with an empty value, so its last line end is cut off to put the raw
    // bytes on that line.
    return Buffer.concat([Buffer.from(header.slice(0, -2)), text, Buffer.from('\r\n')])
  }
  // DXF files are in UTF-8 from AC1021 on. In AC1018 the same bytes are characters of a code page
  // and must not be touched.
  for (const [version, written] of [
    ['AC1027', Buffer.from('💻').toString('hex')],
    ['AC1018', laptop],
  ]) {
    await writeFile(path, drawing(version, laptop))
    repairFile(path, new Map())
    expect(await readFile(path)).toEqual(drawing(version, written))
  }
})

test.each([
  ['AC1018', 'latin1'],
  ['AC1032', 'utf16le'],
] as const)('the own properties of a DWG of %s come into the header', async (version, encoding) => {
  // A string is stored with its length in two bytes, counted in characters and not in bytes,
  // including the zero at its end.
  const text = (content: string) => {
    const size = Buffer.alloc(2)
    size.writeUInt16LE(content.length + 1)
    return Buffer.concat([size, Buffer.from(`${content}\0`, encoding)])
  }
  const usual = ['Town hall', '', '', '', '', 'Ann', '', ''].map(text)
  const own = ['Project', 'Bridge à'].map(text)
  // Eight usual strings come first, then 24 bytes, then the number of own properties, here 1, and
  // the name and value of each.
  const page = Buffer.concat([...usual, Buffer.alloc(24), Buffer.of(1, 0), ...own])
  const [head, start] = [0x40, 0x60]
  // The text behind the page must not be read as a property, as the page's length excludes it.
  const dwg = Buffer.concat([Buffer.alloc(start), page, text('of something else')])
  dwg[0x20] = start
  // The fields of the page's header are masked with its own position, so they can be read
  // correctly only at 0x40. The length follows eight bytes further on.
  dwg.writeUInt32LE(0x4163043b ^ 0x4164536b ^ head, head)
  dwg.writeUInt32LE(0x4164536b ^ head ^ page.length, head + 8)
  const path = join(await testFolder(), 'a.dxf')
  const header = '0=SECTION 2=HEADER 9=$TITLE 1=A'
  await writeFile(path, lines(`${header} 0=ENDSEC`))
  repairFile(path, new Map([[HEADER, ownProperties(dwg, version)]]))
  const added = lines('9=$CUSTOMPROPERTYTAG 1=Project 9=$CUSTOMPROPERTY 1=Bridge#à')
  expect(await readFile(path, encoding === 'latin1' ? encoding : 'utf8')).toBe(
    `${lines(header)}${added.replace('#', ' ')}${lines('0=ENDSEC')}`,
  )
  // What ends early gives nothing, nor does something else that stands there.
  dwg.writeUInt32LE(0x4164536b ^ head ^ (page.length - 1), head + 8)
  // One byte less cuts into the last string, and then the property is dropped altogether instead
  // of coming in shortened.
  expect(ownProperties(dwg, version)).toEqual([])
  dwg[0x20] = start + 8
  expect(ownProperties(dwg, version)).toEqual([])
})

test('what the built-in converter could not put right is told', async () => {
  const faulty = join(await testFolder(), 'faulty.mjs')
  // An amendment that is none stands for a fault of the corrections.
  await writeFile(
    faulty,
    `import { writeFileSync } from 'node:fs'
    import { repairFile } from ${JSON.stringify(new URL('libredwg/repair.js', import.meta.url).href)}
    const path = process.argv.at(-2)
    writeFileSync(path, ${JSON.stringify(`${lines('0=LAYER 5=10 62=-7 0=LAYER 5=11 62=-7')}${DXF}`)})
    repairFile(path, new Map([[0x10, 1]]))`,
  )
  const { dxfBytes, warnings } = await (await bridge({}, 10_000, faulty)).toDxf(
    Buffer.from('AC1015'),
  )
  // The amendment for layer 10 is a number and can't be gone through, so that record stays as it
  // was. The failure must not stop the rest: layer 11 is still corrected, and the drawing arrives
  // with a warning.
  expect(Buffer.from(dxfBytes).toString()).toBe(lines('0=LAYER 5=10 62=-7 0=LAYER 5=11 62=7') + DXF)
  expect(warnings).toEqual([expect.stringContaining('could not correct all')])
})

test('a DWG keeps its hairlines, and the arcs and widths of old-style polylines', async () => {
  const polyline = [
    { x: 0, y: 0, bulge: 0.5, width: 2 },
    { x: 4, y: 0, bulge: 0, width: 0 },
  ]
  const dwg = dwgFile({ layers: [{ name: '0', isHairline: true }], polyline })
  const doc = readDxf((await (await bridge()).toDxf(dwg)).dxfBytes)
  // 0 is a real lineweight, the thinnest line, and must not be taken for a missing value.
  expect(doc.layers.get('0')?.lineweight).toBe(0)
  expect(doc.entities).toMatchObject([
    {
      type: 'LWPOLYLINE',
      vertices: [
        { bulge: 0.5, sw: 2, ew: 2 },
        { x: 4, bulge: 0 },
      ],
    },
  ])
})

test('a DWG keeps long and tapering polylines, constant attributes and the hours of work', async () => {
  // One tapering vertex and 20,000 more make the 20,001 expected below. The working time of 2 days
  // and 43,200,000 ms, which is half a day, must come out as 2.5 days.
  const dwg = dwgFile({
    tapered: [
      { x: 0, y: 0, widths: [2, 0.5] },
      ...Array.from({ length: 20_000 }, (_, x) => ({ x: x + 4, y: 0, widths: [0, 0] as const })),
    ],
    attribute: { tag: 'SCALE', text: '1:50', flags: 2 },
    worked: { days: 2, milliseconds: 43_200_000 },
  })
  const { dxfBytes } = await (await bridge()).toDxf(dwg)
  const [polyline, definition] = readDxf(dxfBytes).entities
  expect(polyline).toMatchObject({ vertices: { 0: { sw: 2, ew: 0.5 }, length: 20_001 } })
  expect(definition).toMatchObject({ attdef: { tag: 'SCALE', flags: 2 } })
  expect(Buffer.from(dxfBytes).toString()).toContain(lines('9=$TDINDWG 40=2.500000000'))
})

test('what Inventor puts on a sheet are references to blocks', async () => {
  const { dxfBytes } = await (await bridge()).toDxf(dwgFile({ sheetParts: [{ x: 3, y: 4 }] }))
  const reference = '100=AcDbBlockReference 2=*MODEL_SPACE 10=3.0 20=4.0 30=0.0'
  expect(Buffer.from(dxfBytes).toString()).toContain(lines(reference))
})

test('an index that is not understood takes no room', async () => {
  const { dxfBytes } = await (await bridge()).toDxf(dwgFile({ isIndexed: true }))
  // The record itself has to stay; it's the size checked next that shows its content was not
  // written out.
  expect(Buffer.from(dxfBytes).toString()).toContain('\nSPATIAL_INDEX\r\n')
  expect(dxfBytes.length).toBeLessThan(20_000)
})

test('texts with line feeds end where they end', async () => {
  // What one leaves in memory lies behind the next, which is shorter once it is written.
  const texts = Array.from({ length: 20 }, (_, i) => 'à'.repeat(i) + '\n'.repeat(100 - i))
  const { dxfBytes } = await (await bridge()).toDxf(dwgFile({ texts }))
  const written = Buffer.from(dxfBytes)
    .toString('latin1')
    .match(/.*\^J.*/g)
  // Each text has 100 characters, and a line feed takes two once written. The first becomes 200
  // long and the last, with 19 letters and 81 line feeds, 181, so anything left over from a longer
  // one would show at the end.
  expect(written).toEqual(texts.map((text) => text.replaceAll('\n', '^J')))
})

test('long texts come whole, also where LibreDWG would cut them into equal pieces', async () => {
  // The lengths lie at 250, just above it and at twice 250. The exclamation mark stands at the
  // very end, so a text that was cut doesn't match the pattern below.
  const texts = [250, 251, 500].map((length) => `${'é'.repeat(length - 1)}!`)
  const attribute = { tag: 'NOTE', text: texts[2], flags: 0 }
  const { dxfBytes } = await (await bridge()).toDxf(dwgFile({ texts, attribute }))
  const written = Buffer.from(dxfBytes)
    .toString('latin1')
    .match(/ +1\r\né+!/g)
  expect(written).toEqual([texts[2], ...texts].map((text) => `  1\r\n${text}`))
})

/** What LibreDWG has in memory. The handles of objects are their places there, too. */
function memory(records: ReadonlyMap<number, Record<string, unknown>>) {
  const field = (at: number, name: string) => records.get(at)?.[name]
  const value = (at: number, name: string) => ({ data: field(at, name) })
  const same = (at: number) => at
  // The heap is addressed in words of 32 bits, hence the division by 4: the `book` of the object
  // at 0x20 is at byte 32 + 72 = 104, which is word 26. Places of objects with such a reference
  // must be multiples of 4.
  const references = [...records].flatMap(([at, { book, end }]) => [
    ...(book ? [[(at + 72) / 4, book]] : []),
    ...(end ? [[(at + 120) / 4, end]] : []),
  ])
  return {
    HEAPU32: Object.fromEntries(references),
    dwg_get_num_objects: () => records.size,
    dwg_get_object: (_: number, index: number) => [...records.keys()][index],
    dwg_object_get_type: (at: number) => field(at, 'type'),
    dwg_object_get_dxfname: (at: number) => field(at, 'dxfname'),
    dwg_object_get_supertype: (at: number) => (field(at, 'isEntity') ? 0 : 1),
    dwg_object_get_handle_object: (at: number) => ({ value: at }),
    dwg_object_to_entity: same,
    dwg_object_to_entity_tio: same,
    dwg_object_to_object_tio: same,
    dwg_obj_generic_to_object: same,
    dwg_ref_get_object: same,
    dwg_entity_owner: (at: number) => field(at, 'owner'),
    dwg_dynapi_entity_value: value,
    dwg_dynapi_entity_field_offset: () => 0,
    // Leaves out the name of the subclass, so nested fields stand directly in the record of their
    // object.
    dwg_dynapi_subclass_value: (at: number, _: string, name: string) => value(at, name),
    dwg_dynapi_common_value: value,
  }
}

test('what LibreDWG has read but not written is known by handles', () => {
  const [ATTDEF, BLOCK, LINE, LAYER, DIMSTYLE] = [3, 4, 19, 51, 69]
  const entity = (type: number, fields: object = {}) => ({ type, isEntity: true, ...fields })
  // The highest byte tells the kind of colour: with 0xc3 the lowest byte is an index, with 0xc2
  // the lower three are red, green and blue. So 0xc2e29000 must come out as 0xe29000.
  const byIndex = (index: number) => ({ index: 256, rgb: 0xc3000000 + index })
  // By their handles, which are their places in memory as well.
  const records = new Map<number, Record<string, unknown>>([
    [0x10, { type: LAYER, color: byIndex(104), linewt: 5 }],
    [0x11, { type: LAYER, color: { index: 256, rgb: 0xc200a600 }, off: 1, linewt: 0 }],
    [0x12, { type: DIMSTYLE, DIMATFIT: 0 }],
    [0x20, entity(LINE, { book: 0x21 })],
    [0x21, { type: 531, dxfname: 'DBCOLOR', color: { index: 256, rgb: 0xc2e29000 } }],
    [0x22, entity(LINE)],
    [0x30, entity(ATTDEF, { mtext_type: 4, field_length: 293, flags: 75, layer: 0x32 })],
    [0x31, entity(ATTDEF, { mtext_type: 4, field_length: 0, flags: 1 })],
    [0x32, { type: 53, dxfname: 'STYLE', name: 'Ä' }],
    [0x40, entity(BLOCK, { owner: 0x41 })],
    [0x41, { type: 49, blkisxref: 1, xref_loaded: 1 }],
    [0x42, entity(BLOCK, { owner: 0x43 })],
    [0x43, { type: 49, blkisxref: 1, xref_loaded: 0 }],
  ])
  // Objects that need nothing must be absent, such as the line without a `book`, the attribute
  // whose `field_length` is 0 and the block whose reference isn't loaded. A layer that is off has
  // a negative colour here too. Names are given as the bytes of their UTF-8, one character for
  // each, so `Ä` becomes two.
  expect([...amendments(memory(records), 0, 'AC1032')]).toEqual([
    [0x10, [[62, 104]]],
    [
      0x11,
      [
        [62, -256],
        [370, 0],
      ],
    ],
    [0x12, [[289, 0]]],
    [0x20, [[420, 0xe29000]]],
    [
      0x30,
      [
        [70, 0],
        [7, 'Ã\x84'],
      ],
    ],
    [0x40, [[71, 1]]],
  ])
})

test('a view that one window of a sheet shows stands in its place, as it is seen there', () => {
  const [INSERT, VIEWPORT] = [7, 34]
  const view = { type: INSERT, isEntity: true, end: 0x20, block_header: 0x30, layer: 0x40 }
  const sheetWindow = { type: VIEWPORT, isEntity: true, owner: 0x1f, entmode: 1, layer: 0x41 }
  // The window shows 40 units in a height of 20, so at half size, and turned by 90 degrees.
  const seen = { height: 20, VIEWSIZE: 40, VIEWCTR: { x: 5, y: 10 }, twist_angle: Math.PI / 2 }
  const viewOf = (frozen: number) =>
    amendments(
      memory(
        new Map<number, Record<string, unknown>>([
          [
            0x10,
            {
              ...view,
              ...{ color: { index: 256 }, rotation: 0 },
              ...{ ins_pt: { x: 11, y: -3 }, scale: { x: 2, y: 2, z: 2 } },
            },
          ],
          [
            0x20,
            { ...sheetWindow, ...seen, center: { x: 100, y: 50 }, view_target: { x: 1, y: 0 } },
          ],
          [0x30, { block_entity: 0x31 }],
          [0x31, { name: '*I7' }],
          [0x40, { name: 'Views' }],
          [0x41, { frozen }],
        ]),
      ),
      0,
      'AC1027',
    )
  const shown = viewOf(0)
  // The insertion is taken out of its old place; its record stands where the window was and keeps
  // its own handle, 10.
  expect(shown.get(0x10)).toEqual([])
  const text = (shown.get(0x20) ?? []).map(([code, value]) => `${code}=${value}`).join(' ')
  // From the target (1,0) the insertion point (11,-3) lies at (10,-3), and turned by 90 degrees at
  // (3,10). Less the view centre (5,10) that is (-2,0), at half size (-1,0), and from the window's
  // centre (100,50) it gives (99,50). The scale is 2 × 20 / 40 = 1.
  expect(text).toBe(
    '0=INSERT 5=10 330=1F 100=AcDbEntity 67=1 8=Views 100=AcDbBlockReference 2=*I7 10=99 20=50 30=0 41=1 42=1 43=1 50=90',
  )
  // With the layer of the window frozen, the view must be hidden as well, which group 60 does.
  expect(viewOf(1).get(0x20)).toContainEqual([60, 1])
})

test('what LibreDWG leaves out is put where it belongs', async () => {
  const path = join(await testFolder(), 'a.dxf')
  const file = (inBlock: string, first: string, last: string) =>
    Buffer.from(
      lines(
        `2=BLOCKS 0=BLOCK 5=1 ${inBlock} 0=ENDBLK 5=2 0=ENDSEC 2=ENTITIES ${first} 0=LINE 5=A ${last} 0=ENDSEC 0=XRECORD 5=3`,
      ),
    )
  const dxf = file('', '0=ACAD_TABLE', '')
  // `ACAD_TABLE` counts as lacking although its name is in the file, because nothing follows the
  // name.
  expect(lackingKinds(dxf, ['LINE', 'WALL', 'ACAD_TABLE'])).toEqual(['WALL', 'ACAD_TABLE'])
  // `before` lists handles in order of preference. `gone` isn't in the file, so the wall goes
  // before handle 2, the end of the block. With no handle given, a record goes to the end of the
  // entities.
  const insertion = (record: string, ...before: string[]) => ({ before, record: lines(record) })
  writeWith(path, dxf, [
    insertion('0=WALL 8=last'),
    insertion('0=WALL 8=inside', 'gone', '2'),
    insertion('0=ACAD_TABLE 8=first', 'A'),
  ])
  // The bare `ACAD_TABLE` has made way for the full one, and nothing has slipped behind the
  // section's end to the XRECORD.
  const righted = file('0=WALL 8=inside', '0=ACAD_TABLE 8=first', '0=WALL 8=last')
  expect(await readFile(path, 'latin1')).toBe(righted.toString())
})

test('objects of an add-on come with their saved pictures', async () => {
  const line = [
    { x: 0, y: 0 },
    { x: 1, y: 1 },
  ] as [Point, Point]
  const walls = [Buffer.from('0c00000001000000aabbccdd', 'hex'), Buffer.alloc(8)]
  const libre = await bridge()
  const { dxfBytes, isEmpty } = await libre.toDxf(dwgFile({ lines: [line], walls }))
  const wall = (rest: string) => new RegExp(lines(`0=WALL 5=${rest}`).replaceAll('\r\n', '\\s+'))
  const text = Buffer.from(dxfBytes).toString()
  expect(text).toMatch(
    wall('81 330=1F 100=AcDbEntity 8=0 92=12 310=0C00000001000000AABBCCDD 0=WALL'),
  )
  // The second wall's eight zero bytes hold no picture, so groups 92 and 310 are left out, but the
  // wall itself is kept.
  expect(text).toMatch(wall('82 330=1F 100=AcDbEntity 8=0 0=ENDSEC'))
  expect(isEmpty).toBe(false)
  expect(await libre.toDxf(dwgFile({}))).toMatchObject({ isEmpty: true })
})

test('a drawing from before R13 comes whole', async () => {
  const [LINE, ARC, SEQEND, POLYLINE, VERTEX, DIMENSION] = [1, 8, 17, 19, 20, 23]
  const ERASED = 128
  const lineAt = (x: number, type = LINE) => oldObject(type, doubles(x, 0, x, 1))
  // `block` is the place of the dimension's block in the table of blocks, which is what tells two
  // blocks of the same name apart.
  const dimension = (block: number) =>
    oldObject(DIMENSION, Buffer.concat([Buffer.of(block, 0), doubles(3, 6, 2, 6, 1, 5, 3, 5)]), {
      own: 0x18,
    })
  const red = Buffer.of(1)
  const dwg = oldDwgFile(
    [
      oldObject(ARC, Buffer.concat([red, doubles(5, 5, 1, Math.PI / 2, Math.PI)]), { flags: 1 }),
      lineAt(7, LINE + ERASED),
      oldObject(POLYLINE, Buffer.of(1), { flags: 0x80, own: 1 }),
      oldObject(VERTEX, doubles(0, 0)),
      oldObject(VERTEX, doubles(4, 0)),
      oldObject(SEQEND, Buffer.of()),
      dimension(0),
      dimension(1),
    ],
    [
      ['*D', [lineAt(1)]],
      ['*D', [lineAt(2)]],
    ],
    [['HIDDEN', 0.5, -0.25]],
  )
  // The installed program would fail, so success shows that a drawing this old is converted
  // without it.
  const { dxfBytes } = await (await bridge({ dwg2dxf: 'exit 1' })).toDxf(dwg)
  const doc = readDxf(dxfBytes)
  // The erased line at x = 7 must be missing. Angles arrive in degrees, and the polyline, which
  // has no colour of its own, gets 256, the colour of its layer.
  expect(doc.entities).toMatchObject([
    { type: 'ARC', color: 1, a0: 90, a1: 180 },
    { type: 'LWPOLYLINE', color: 256, closed: true, vertices: [{ x: 0 }, { x: 4 }] },
    { type: 'DIMENSION', block: '*D0' },
    { type: 'DIMENSION', block: '*D1' },
  ])
  // Both blocks are called `*D` in the DWG. Numbering them by their place keeps each dimension
  // with its own lines: the second, `*D1`, has the line at x = 2.
  expect(doc.blocks.get('*D1')?.entities).toMatchObject([{ type: 'LINE', p1: { x: 2 } }])
  expect(doc.linetypes.get('HIDDEN')?.pattern).toEqual([0.5, -0.25])
})

test('what a view of an old layout shows is read from its extended data', () => {
  const text = Buffer.from('MVIEW')
  // Each item starts with its group code less 1000 in one byte: 0 is a text with its length, 1 the
  // index of an application, 2 a brace, 10 a point, 40 a number and 70 a short integer.
  const data = Buffer.concat([
    Buffer.of(1, 1, 0, 0, text.length),
    text,
    Buffer.of(2, 0, 70, 16, 0, 10),
    doubles(7, 8, 9),
    Buffer.of(10),
    doubles(0, 0, 1),
    ...[Math.PI / 2, 34, 5, 6, 50].flatMap((value) => [Buffer.of(40), doubles(value)]),
    Buffer.of(2, 1),
  ])
  const VIEWPORT = 24
  // The length's high byte is written as 0, so the data must stay shorter than 256 bytes.
  const view = oldObject(VIEWPORT, Buffer.concat([Buffer.of(2, data.length, 0), data]), {
    flags: 64,
  })
  const header = Buffer.alloc(0x24)
  header.write('AC1009')
  // The header tells where the entities start and end; the single view fills that range.
  header.writeUInt32LE(header.length, 0x14)
  header.writeUInt32LE(header.length + view.length, 0x18)
  const names = { layer: [], linetype: [], style: [], dimstyle: [], block: [] }
  const [{ type, groups }] = extendedDataOf(Buffer.concat([header, view]), {
    ...names,
    application: ['OTHER', 'ACAD'],
  })
  expect([type, groups.slice(0, 4)]).toEqual([
    VIEWPORT,
    [
      [1001, 'ACAD'],
      [1000, 'MVIEW'],
      [1002, '{'],
      [1070, 16],
    ],
  ])
  // The reader finds there what the view shows.
  const record = [[0, 'VIEWPORT'], ...groups].map((pair) => pair.join('\n')).join('\n')
  const tokens = tokenizeDxf(new TextEncoder().encode(`${record}\n`))
  const shown = readViewport([...records(tokens, 0, tokens.count)][0], new Map())
  expect(shown).toMatchObject({ target: { x: 7, y: 8 }, viewHeight: 34, twist: Math.PI / 2 })
  // The centre (5,6) is given in the turned view. Turned back by 90 degrees it is (6,-5), which is
  // added to the target (7,8) and gives (13,3).
  expect(shown.viewCenter.x).toBeCloseTo(7 + 6, 12)
  expect(shown.viewCenter.y).toBeCloseTo(8 - 5, 12)
})
