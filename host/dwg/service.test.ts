/*
 * Runs the service from createDwgService against fake converters, each of which returns fixed
 * bytes or throws a fixed error. Every call to a fake adds its name to the list `asked`, so a test
 * can check the order of attempts as well as the bytes, the message or the code that comes out.
 * Other tests call the checks in plausible.ts directly, with small DXF texts or plain sizes. DWG
 * input is built by hand, with just the bytes that the case at hand depends on.
 */
import { expect, test } from 'vitest'
import type { DwgMode } from '../../src/api/contract.ts'
import { TooLargeError } from './libre.ts'
import { emptyBlocksWarning, emptyReferencedBlocks, implausibleConversion } from './plausible.ts'
import { TempFolderError } from './processes.ts'
import { createDwgService } from './service.ts'
import { DXF } from './standIns.ts'

const MB = 2 ** 20
const dxf = (text = DXF) => new TextEncoder().encode(text)
const insert = (name: string) => `0\nINSERT\n2\n${name}\n`
/**
 * Defines a single block, Door, and inserts the names given. Codes and values take alternate
 * lines, so the 0 after the 8 is a value and starts nothing new.
 */
const drawing = (...inserted: string[]) =>
  `0\nSECTION\n2\nBLOCKS\n0\nBLOCK\n8\n0\n2\nDoor\n0\nENDBLK\n0\nENDSEC\n0\nSECTION\n2\nENTITIES\n${inserted.map(insert).join('')}0\nENDSEC\n0\nEOF\n`

type Outcome = Uint8Array | Error

interface Setup {
  mode?: DwgMode
  libre?: Outcome
  /** Absent: not installed. */
  oda?: Outcome
  odaPath?: string
}

/**
 * With no settings LibreDWG succeeds and ODA is not installed. As `isFile` answers false, a
 * non-empty `odaPath` stands for a converter that is gone.
 */
function service({ mode = 'auto', libre = dxf(), oda, odaPath = '' }: Setup) {
  const asked: string[] = []
  // The name is noted before the throw, so a converter that fails counts as asked. An outcome left
  // undefined becomes the error 'unexpected'.
  const answer = (name: string, outcome: Outcome = new Error('unexpected')) => {
    asked.push(name)
    if (outcome instanceof Error) throw outcome
    return outcome
  }
  const made = createDwgService({
    libre: {
      available: async () => ({ available: true, version: '0.13.3', canWrite: false }),
      toDxf: async () => ({ dxfBytes: answer('LibreDWG', libre), errorCount: 0, log: '' }),
      fromDxf: async () => ({ dwgBytes: answer('LibreDWG', libre) }),
    },
    getConfig: async () => ({ mode, odaPath }),
    detectOda: async () => (oda ? '/oda 25.12/ODAFileConverter' : null),
    isFile: async () => false,
    makeOda: (exe) => ({
      exe,
      version: '25.12',
      toDxf: async () => ({
        dxfBytes: answer('ODA', oda),
        errorCount: 0,
        log: '',
        converter: 'ODA',
      }),
      // One outcome serves both directions: the same bytes come back as DXF from toDxf and as DWG
      // from fromDxf.
      fromDxf: async () => ({ dwgBytes: answer('ODA', oda) }),
    }),
  })
  return { ...made, asked }
}

/**
 * At 200 bytes the DWG is too small for the short DXF to look incomplete beside it.
 */
const small = Buffer.from('AC1032'.padEnd(200))
/**
 * DOOR matches the defined Door, so two blocks are missing, TAG and *U13. That makes the service
 * try the other converter.
 */
const partial = dxf(drawing('DOOR', 'TAG', '*U13'))
const install = 'Install the free ODA File Converter and Quillmere will use it automatically.'
/**
 * The second line must not show up in a message, which quotes the first line only.
 */
const failed = new Error('exit code 1\nmore')

test.each<[string, Setup, string[], Uint8Array]>([
  ['LibreDWG first', { oda: partial }, ['LibreDWG'], dxf()],
  ['the other when it fails', { libre: failed, oda: dxf() }, ['LibreDWG', 'ODA'], dxf()],
  ['the other when blocks are missing', { libre: partial, oda: dxf() }, ['LibreDWG', 'ODA'], dxf()],
  [
    'what there is when the other fails',
    { libre: partial, oda: failed },
    ['LibreDWG', 'ODA'],
    partial,
  ],
  ['only the one the user wants', { mode: 'oda', oda: dxf() }, ['ODA'], dxf()],
])('a DWG is converted by %s', async (_, setup, order, result) => {
  const { toDxf, asked } = service(setup)
  expect((await toDxf(small)).dxfBytes).toEqual(result)
  expect(asked).toEqual(order)
})

// Messages are compared whole, since their hints change with the preference and the kind of
// failure. In the last case spaces fill the DXF up to exactly 1 MB, against a DWG of 3 MB.
test.each<[string, Setup, Uint8Array, string]>([
  [
    'both',
    { libre: failed, oda: new Error('ODA File Converter failed (exit code 2)') },
    small,
    'This DWG file could not be converted (LibreDWG: exit code 1; ODA File Converter: ODA File Converter failed (exit code 2)).',
  ],
  [
    'the built-in one',
    { libre: failed, mode: 'libredwg' },
    small,
    `The built-in converter could not read this DWG (AutoCAD 2018 format files from some programs are not fully supported). ${install} (Preferences > DWG converter must be Automatic or ODA File Converter.) [LibreDWG: exit code 1]`,
  ],
  [
    'its memory',
    { libre: new TooLargeError() },
    small,
    `This DWG is too large for the built-in converter. ${install} LibreDWG’s own program dwg2dxf, once installed, is used as well. [LibreDWG: the drawing needs more memory than the built-in converter can use; LibreDWG’s own program dwg2dxf has no such limit]`,
  ],
  [
    'the size of what came out',
    { libre: dxf(DXF + ' '.repeat(MB - DXF.length)) },
    Buffer.from('AC1032'.padEnd(3 * MB)),
    `The built-in converter produced an incomplete drawing from this DWG: a 3.0 MB DWG file gave only 1.0 MB of drawing data. It was not opened, so that you do not work on a drawing with missing objects. ${install} [LibreDWG: produced an incomplete drawing (a 3.0 MB DWG file gave only 1.0 MB of drawing data)]`,
  ],
])('a failure of %s says what helps', async (_, setup, dwg, message) => {
  await expect(service(setup).toDxf(dwg)).rejects.toMatchObject({
    message,
    code: setup.oda ? 'FAILED' : 'TRY_ODA',
  })
})

test('what solids are made of gives no drawing data, and nothing is missing', async () => {
  const dwg = Buffer.from('AC1032'.padEnd(5 * MB))
  // Each word is masked with the offset of the page, so the page reads correctly only at 0x100.
  // There the mask is 0x4164536b ^ 0x100 = 0x4164526b. The page takes 4 of the 5 MB.
  const [at, size, section] = [0x100, 4 * MB, 13]
  for (const [index, word] of [0x4163043b, section, size, size].entries())
    dwg.writeInt32LE(word ^ 0x4164536b ^ at, at + 4 * index)
  const { toDxf } = service({})
  expect((await toDxf(dwg)).dxfBytes).toEqual(dxf())
  // What follows them is a drawing as large as any.
  await expect(toDxf(Buffer.concat([dwg, dwg]))).rejects.toThrow('a 10.0 MB DWG file gave only')
})

test('no other converter starts once the user has cancelled', async () => {
  const cancel = new AbortController()
  const { toDxf, asked } = service({ libre: failed, oda: dxf() })
  const conversion = toDxf(small, { signal: cancel.signal })
  // The abort comes while toDxf still waits for the configuration, so the first check for
  // cancelling already ends the conversion.
  cancel.abort()
  await expect(conversion).rejects.toMatchObject({ code: 'CANCELLED' })
  expect(asked).not.toContain('ODA')
})

test('a full temporary folder is no fault of the drawing, and stops every converter', async () => {
  const full = new TempFolderError('/tmp', 'ENOSPC')
  const { toDxf, asked } = service({ libre: full, oda: dxf() })
  await expect(toDxf(small)).rejects.toThrow(/^The temporary folder \/tmp is full, /)
  // ODA would have succeeded here, but this error is passed on at once and ends the attempts.
  expect(asked).toEqual(['LibreDWG'])
})

test('what is available follows the preference', async () => {
  const none = { available: false, reason: 'not used (Built-in selected)' }
  expect(await service({ mode: 'libredwg', oda: dxf() }).available()).toMatchObject({
    engine: 'libredwg',
    version: 'LibreDWG 0.13.3',
    oda: none,
    write: { oda: false, odaVersions: [], libredwg: false },
  })
  // A saved path that is gone is reported as such, with no search for another installation.
  // toEqual also proves that `libredwg` carries no `version: null`.
  expect(await service({ mode: 'oda', odaPath: '/gone/ODAFileConverter' }).available()).toEqual({
    available: false,
    mode: 'oda',
    engine: null,
    version: null,
    reason: 'ODA File Converter not found at /gone/ODAFileConverter',
    oda: { available: false, reason: 'ODA File Converter not found at /gone/ODAFileConverter' },
    libredwg: { available: false, reason: 'not used (ODA File Converter selected)' },
    write: { oda: false, odaVersions: [], libredwg: false },
  })
})

test('each version of DWG is written by the converter that can', async () => {
  const both = service({ libre: small, oda: dxf() })
  expect(await both.fromDxf(dxf(), 'acad2018')).toEqual({ dwgBytes: dxf(), engine: 'oda' })
  // LibreDWG writes r14 although ODA is there, because r14 is not among the versions that ODA is
  // used for.
  expect(await both.fromDxf(dxf(), 'r14')).toEqual({ dwgBytes: small, engine: 'libredwg' })
  await expect(service({ mode: 'libredwg' }).fromDxf(dxf(), 'acad2013')).rejects.toThrow(
    `Saving DWG 2013 needs the ODA File Converter (the DWG converter preference is Built-in (LibreDWG)). ${install}`,
  )
})

test('blocks that are inserted and not defined are found', async () => {
  const scan = (text: string) => emptyReferencedBlocks(dxf(text))
  const text = drawing('DOOR', 'Tür', 'tür', '*Model_Space', '*U13')
  // DOOR is found as Door whatever its case, Tür and tür count as one name, and *Model_Space is
  // not reported.
  const found = { count: 2, names: ['Tür', '*U13'] }
  expect(await scan(text)).toEqual(found)
  // The same drawing with indented codes, trailing blanks and CRLF line ends must give the same
  // answer.
  expect(await scan(text.replace(/^(\d)$/gm, '  $1').replaceAll('\n', ' \r\n'))).toEqual(found)

  // The count covers all 25 names, while the list stops at 20.
  const many = await scan(drawing(...Array.from({ length: 25 }, (_, index) => `B${index}`)))
  expect([many.count, many.names.length]).toEqual([25, 20])
  // A name of 41 characters is cut to 39 and an ellipsis. *U1 comes first in the input but last in
  // the text, and the final ellipsis stands for the rest of the 7.
  expect(emptyBlocksWarning({ count: 7, names: ['*U1', 'a'.repeat(41), 'TAG'] }, null, '')).toBe(
    `7 blocks are missing from the built-in converter's output (e.g. ${'a'.repeat(39)}…, TAG, *U1, …) — walls, tags or symbols may be missing. ${install}`,
  )
})

// Rows two and four are refused, one for its size and one for its errors alone: 100,000 errors
// still pass and 100,001 do not. 40,000 bytes would round to 0.0 MB, so the text says "less than
// 0.1 MB".
test.each([
  [2 * MB, 100_000, 0, null],
  [
    3 * MB,
    40_000,
    1,
    'a 3.0 MB DWG file gave only less than 0.1 MB of drawing data and reported 1 errors',
  ],
  [1 * MB, 9 * MB, 100_000, null],
  [
    1 * MB,
    9 * MB,
    100_001,
    'the converter reported 100,001 errors while reading the 1.0 MB DWG file',
  ],
])('%i bytes that give %i bytes and %i errors: %s', (dwgBytes, dxfBytes, errorCount, reason) => {
  expect(implausibleConversion({ dwgBytes, dxfBytes, errorCount })).toBe(reason)
})

/** A DWG of release 2018 with its list of pages at byte 456. */
function pagedDwg(length: number): string {
  const header = Buffer.alloc(0x6c)
  header.write('AcFssFcAJMB')
  // The stored position counts from 0x100: 200 + 256 = 456, the byte named above.
  header.writeUInt32LE(200, 0x54)
  let mask = 1
  const masked = header.map((byte) => {
    // The mask runs on from byte to byte, so the bytes must be handled in order. The first step
    // gives 0x343fd + 0x269ec3 = 0x29e2c0, whose bits 16 to 23 are 0x29, and so 'A' (0x41) is
    // stored as 0x68.
    mask = (Math.imul(mask, 0x343fd) + 0x269ec3) | 0
    return byte ^ ((mask >> 16) & 0xff)
  })
  // Uncut, this is 128 + 108 + 999 = 1235 bytes. As latin1 each byte is one character, and the
  // test turns the text back into the same bytes.
  return Buffer.concat([Buffer.from('AC1032'.padEnd(0x80)), masked, Buffer.alloc(999)])
    .subarray(0, length)
    .toString('latin1')
}

// The paged files show the exact limit: with 456 bytes the list at byte 456 has not begun, and
// with 457 its first byte is there. The last row has no AC1032 signature, so its message leaves
// out the remark on AutoCAD 2018.
test.each([
  ['', 'This DWG file is empty.'],
  [pagedDwg(456), 'This DWG file was cut off.'],
  [pagedDwg(457), 'The built-in converter could not read this DWG (AutoCAD 2018'],
  ['AC1015', 'This DWG file was cut off.'],
  [
    `AC1015${'\0'.repeat(15)}\x01\0\0\0\0\0\x01\0\0${'\0'.repeat(200)}`,
    'This DWG file was cut off.',
  ],
  ['x'.repeat(200), 'This DWG file holds no DWG drawing'],
  [`AC1.40${'\0'.repeat(200)}`, 'The built-in converter could not read this DWG. Install'],
])(
  'what is wrong with a damaged file is said in place of another converter (%#)',
  async (dwg, text) => {
    // The converter has to fail, because the service looks for damage only after a failure.
    const { toDxf } = service({ libre: failed })
    await expect(toDxf(Buffer.from(dwg, 'latin1'))).rejects.toThrow(text)
  },
)
