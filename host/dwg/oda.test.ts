/*
 * Runs the ODA bridge with small shell scripts in place of the converter, then checks how a
 * program path is found, judged and stored. `bridge` hands out the folder for temporary files too,
 * so a test can see what a conversion left there. Path tests pass the platform as an argument, so
 * the rules of one system are checked on another. The tests that start scripts are skipped on
 * Windows.
 */
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { createOdaBridge, odaTimeoutFor } from './oda.ts'
import {
  chosenProgram,
  findOdaConverter,
  odaPathProblem,
  odaVersion,
  resolveOdaPathChange,
} from './odaSettings.ts'
import { createConverterRegistry } from './processes.ts'
import { DXF, misbehaviour, program, testFolder } from './standIns.ts'

const dwg = Buffer.from('AC1032 drawing')

describe.skipIf(process.platform === 'win32')('the ODA File Converter', () => {
  async function bridge(script: string, timeoutMs?: number) {
    const folder = await testFolder()
    const tmpRoot = join(folder, 'tmp')
    await mkdir(tmpRoot)
    const exe = await program(folder, 'ODAFileConverter', script)
    const registry = createConverterRegistry()
    return { tmpRoot, oda: createOdaBridge(exe, { tmpRoot, registry, timeoutMs }) }
  }

  test('gets one file in a folder of its own, which is gone afterwards', async () => {
    // `shift 2` drops the two folder paths, so `$2` is the output type and `$@` begins with the
    // version. The relative `in` and `out` work because the program runs inside the conversion's
    // folder.
    const { oda, tmpRoot } = await bridge(
      `shift 2; cp in/* "out/drawing.$(echo $2 | tr A-Z a-z)"; printf 'a warning' >out/drawing.err; echo "$@"`,
    )
    expect(await oda.toDxf(dwg)).toEqual({
      dxfBytes: dwg,
      errorCount: 0,
      log: 'ACAD2018 DXF 0 1 drawing.dwg\na warning',
      converter: 'ODA',
    })
    expect(await oda.fromDxf(Buffer.from(DXF), 'acad2004')).toEqual({ dwgBytes: Buffer.from(DXF) })
    expect(await readdir(tmpRoot)).toEqual([])
  })

  // An exit code of 0 is not enough: the output folder is read afterwards, and a missing or empty
  // drawing is an error. The ending `.ERR` is found because names are compared in lower case.
  test.each([
    ['says nothing', ':', 'ODA File Converter produced no DXF'],
    [
      'reports a fault',
      'echo bad header >out/drawing.ERR',
      'ODA File Converter produced no DXF: bad header',
    ],
    ['writes nothing', ': >out/drawing.dxf', 'ODA File Converter produced an empty file'],
    ['fails', 'exit 2', 'ODA File Converter failed (exit code 2)'],
    ['hangs', misbehaviour.hangs, 'ODA File Converter failed (timed out after 1 s)'],
  ])('that %s is told of', async (_, script, message) => {
    const { oda, tmpRoot } = await bridge(script, 1000)
    // An error object makes `toThrow` compare the whole message; a string would match a part of
    // it.
    await expect(oda.toDxf(dwg)).rejects.toThrow(new Error(message))
    expect(await readdir(tmpRoot)).toEqual([])
  })

  test('refuses what it can not convert before it starts', async () => {
    // Had this script been started, the error would name its exit code instead.
    const { oda } = await bridge('exit 1')
    await expect(oda.toDxf(new Uint8Array())).rejects.toThrow('DWG data is empty')
    await expect(oda.fromDxf(dwg, 'acad2019')).rejects.toThrow(
      'unsupported DWG output version "acad2019"; use one of acad2018, acad2013',
    )
  })
})

test('the newest installed converter is found', async () => {
  const root = await testFolder()
  // Versions compare as numbers, part by part: 12 beats 4. A part that is absent counts as -1, so
  // 25.12.0 beats 25.12.
  const installed = [
    'ODAFileConverter 25.4.0',
    'ODAFileConverter 25.12.0',
    'ODAFileConverter 25.12',
  ]
  for (const name of [...installed, 'Other 99.0']) {
    await mkdir(join(root, 'ODA', name), { recursive: true })
    await writeFile(join(root, 'ODA', name, 'ODAFileConverter.exe'), '')
  }
  const found = await findOdaConverter([join(root, 'missing'), root])
  expect(found).toBe(join(root, 'ODA/ODAFileConverter 25.12.0/ODAFileConverter.exe'))
  expect(odaVersion(found as string)).toBe('25.12.0')
})

// On Linux a backslash is an ordinary character, so `evil\ODAFileConverter` is one file name and
// not a folder with the program in it.
test.each([
  ['C:\\ODA\\ODAFileConverter.exe', 'win32', null],
  ['/opt/oda/ODAFileConverter', 'linux', null],
  ['\\\\server\\share\\ODAFileConverter.exe', 'win32', 'on a local drive'],
  ['//?/C:/ODA/ODAFileConverter.exe', 'win32', 'on a local drive'],
  ['\\??\\C:\\ODAFileConverter.exe', 'win32', 'on a local drive'],
  ['ODAFileConverter', 'linux', 'must be the full path'],
  ['C:\\Tools\\convert.exe', 'win32', 'the file chosen is named "convert.exe"'],
  ['/tmp/evil\\ODAFileConverter', 'linux', 'the file chosen is named "evil\\ODAFileConverter"'],
] as const)('%s may be run on %s: %s', (path, platform, problem) => {
  const found = odaPathProblem(path, platform)
  if (problem) expect(found).toContain(problem)
  else expect(found).toBeNull()
})

test.each([
  ['/Applications/ODAFileConverter.app/', 'darwin', '.app/Contents/MacOS/ODAFileConverter', null],
  ['/Applications/Other.app/', 'darwin', '.app/Contents/MacOS/Other', 'is named "Other"'],
  ['/opt/ODAFileConverter', 'darwin', '/opt/ODAFileConverter', null],
  ['/opt/ODAFileConverter.app', 'linux', '.app', 'is named "ODAFileConverter.app"'],
] as const)('choosing %s on %s means %s', (chosen, platform, program, problem) => {
  const path = chosenProgram(chosen, platform)
  expect(path).toContain(program)
  expect(odaPathProblem(path, platform) ?? '').toContain(problem ?? '')
})

test('the window can hand back only the path that was saved or chosen', () => {
  const known = { saved: '/a/ODAFileConverter', browsed: '/b/ODAFileConverter' }
  // An empty request clears the stored path, and is answered before any comparison.
  for (const requested of [known.saved, known.browsed, ''])
    expect(resolveOdaPathChange({ ...known, requested, platform: 'linux' })).toBe(requested)
  // The name would be accepted, but the path is neither the saved nor the browsed one.
  expect(() => resolveOdaPathChange({ ...known, requested: '/c/ODAFileConverter' })).toThrow(
    'can only be chosen with Browse…',
  )
})

test('large drawings get more time', () => {
  // Each megabyte gives 15 s, held between 10 and 60 minutes: 100 MB gives 1500 s, which is 25
  // minutes, and 240 MB just reaches the upper limit.
  const minutes = [5, 40, 100, 240, 1500].map((mb) => odaTimeoutFor(mb * 2 ** 20) / 60_000)
  expect(minutes).toEqual([10, 10, 25, 60, 60])
})
