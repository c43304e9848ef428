/*
 * Puts misbehaving scripts and programs that can't start through `runConverter`, and checks the
 * answer that each run resolves to. The registry is looked at afterwards, because a child that has
 * ended must not stay in it. The last tests cover the temporary folders: which ones a sweep
 * removes, and what is thrown when none can be made.
 */
import { mkdir, readdir, symlink, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import {
  createConverterRegistry,
  inTempFolder,
  runConverter,
  sweepConverterTemp,
} from './processes.ts'
import { misbehaviour, program, testFolder } from './standIns.ts'

const fine = { code: null, signal: null, timedOut: false, cancelled: false, stuck: false }

describe.skipIf(process.platform === 'win32')('a converter', () => {
  // The signal tells the two apart: the first script ends at SIGTERM, the second only at the
  // SIGKILL that follows 100 ms later.
  test.each([
    ['hangs', { timeout: 1000 }, { ...fine, timedOut: true, signal: 'SIGTERM' }],
    ['ignoresTermination', { timeout: 1000 }, { ...fine, timedOut: true, signal: 'SIGKILL' }],
  ] as const)('that %s is ended at its time limit', async (name, options, expected) => {
    const registry = createConverterRegistry()
    const file = await program(await testFolder(), 'converter', misbehaviour[name])
    expect(await runConverter(file, [], { registry, graceMs: 100, ...options })).toEqual(expected)
    expect(registry.children.size).toBe(0)
  })

  test('is ended with the program it launched when cancelled', async () => {
    const registry = createConverterRegistry()
    const file = await program(await testFolder(), 'converter', misbehaviour.launchesAnother)
    const cancel = new AbortController()
    const run = runConverter(file, [], {
      registry,
      timeout: 30_000,
      signal: cancel.signal,
      // Cancelling at the first output makes sure that the program already runs.
      onOutput: () => cancel.abort(),
    })
    // Cancelling skips SIGTERM and kills at once.
    expect(await run).toEqual({ ...fine, cancelled: true, signal: 'SIGKILL' })
    // This signal is aborted already, so nothing is started and no signal is reported.
    const again = runConverter(file, [], { registry, timeout: 1, signal: cancel.signal })
    expect(await again).toEqual({ ...fine, cancelled: true })
  })

  test('and its folder do not outlive the host', async () => {
    const registry = createConverterRegistry()
    const folder = await testFolder()
    const file = await program(folder, 'converter', misbehaviour.ignoresTermination)
    await mkdir(join(folder, 'work/in'), { recursive: true })
    registry.addDir(join(folder, 'work'))
    // `killAll` sets no flag on the run, which just sees its program end by SIGKILL.
    const onOutput = () => registry.killAll()
    const run = await runConverter(file, [], { registry, timeout: 30_000, onOutput })
    expect(run.signal).toBe('SIGKILL')
    expect(await readdir(folder)).toEqual(['converter'])
  })
})

// Node reports ENOENT by an `error` event but throws ENOTDIR from `spawn` itself; both must end up
// in `error`.
test.skipIf(process.platform === 'win32').each([
  ['/no/such/program', 'ENOENT'],
  [`${process.execPath}/program`, 'ENOTDIR'],
])('a program that can not start is an answer: %s', async (file, code) => {
  const registry = createConverterRegistry()
  const run = await runConverter(file, [], { registry, timeout: 1000 })
  expect(run).toMatchObject({ code: null, error: { code } })
  expect(registry.children.size).toBe(0)
})

test('only old folders of converters are swept', async () => {
  const root = await testFolder()
  const now = Date.now()
  const hoursAgo = (hours: number) => new Date(now - hours * 3_600_000)
  // `short` has five characters where the pattern wants six.
  const folders = ['kelvane-oda-aB3dE6', 'kelvane-dwg-aaaaaa', 'kelvane-oda-short', 'other']
  for (const name of folders) {
    await mkdir(join(root, name))
    await writeFile(join(root, name, 'drawing.dwg'), '')
    // The time is set after the file is written, because adding a file renews the folder's own
    // time. One hour is below the minimum age of two, three hours are above it.
    await utimes(join(root, name), now / 1000, hoursAgo(name.includes('dwg') ? 1 : 3))
  }
  await writeFile(join(root, 'kelvane-oda-ffffff'), '')
  await utimes(join(root, 'kelvane-oda-ffffff'), now / 1000, hoursAgo(3))
  // A link is not listed as a directory, so the sweep passes over it.
  await symlink(join(root, 'other'), join(root, 'kelvane-oda-llllll'))
  expect(await sweepConverterTemp(root, { now })).toEqual(['kelvane-oda-aB3dE6'])
})

test('a temporary folder that is gone is named as what it is', async () => {
  const place = {
    registry: createConverterRegistry(),
    tmpRoot: '/gone',
    prefix: 'kelvane-dwg-',
  } as const
  // `mkdtemp` fails here, so the work is never called.
  await expect(inTempFolder(place, async () => {})).rejects.toThrow(
    "The temporary folder /gone can't be used (ENOENT), ",
  )
})
