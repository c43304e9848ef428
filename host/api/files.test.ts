/*
 * Runs the file operations of a real host against real files in a temporary folder, with only the
 * shell and its dialogs faked. Each test queues the user's answers to the dialogs, sends requests
 * as the window would, and then compares the result with what is on the disk. One host and one
 * shell serve all tests, so granted paths last from test to test, while the folder is new each
 * time. The answers are used in the order they were queued, which must therefore match the order
 * in which the host asks.
 */
import {
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { SaveResult } from '../../src/api/contract.ts'
import { type Host, startHost } from '../main.ts'
import { FakeShell } from '../shell/fakeShell.ts'

const bytes = (text: string) => new TextEncoder().encode(text)
const filters = [{ name: 'AutoCAD DXF', extensions: ['dxf'] }]
const shell = new FakeShell()
const { dialogs } = shell
let host: Host
let root: string
let folder: string
const at = (name: string) => join(folder, name)
const read = (name: string) => readFile(at(name), 'utf8')

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'files-'))
  const started = await startHost({
    shell,
    argv: ['quillmere'],
    cwd: root,
    appFolder: 'app',
    version: '1',
    userData: join(root, 'data'),
    documents: root,
  })
  if (!started) throw new Error('not started')
  host = started
})
beforeEach(async () => {
  // What was granted stays granted until the host ends. With a folder of its own, no test profits
  // from a path that an earlier one opened.
  folder = await mkdtemp(join(root, 'drawings-'))
  // The shell outlives each test, and some tests compare the whole list of dialogs shown.
  dialogs.shown.length = 0
})
afterAll(async () => {
  // The host ends first, because its user data lies inside the folder that is removed next.
  await host.end()
  await rm(root, { recursive: true, force: true })
})

/**
 * Grants the path and, as these files are small, reads the content at once. That reading is what
 * later saves are measured against.
 */
const open = async (name: string) => {
  dialogs.answerNext([at(name)])
  await shell.request('openFiles')
}
const save = (name: string, text: string, version: unknown) =>
  shell.request('writeFile', at(name), bytes(text), version) as Promise<SaveResult>

test('a place chosen for content that comes later can be written, and read only after that', async () => {
  await writeFile(at('old.dxf'), 'one')
  dialogs.answerNext(at('old.dxf'))
  expect(await shell.request('saveTarget', { filters })).toBe(at('old.dxf'))
  // saveTarget only notes the path as awaited. It is granted once the first write has succeeded.
  await expect(shell.request('readFile', at('old.dxf'))).rejects.toThrow('not opened or chosen')
  const { backup } = await save('old.dxf', 'two', null)
  expect(await readFile(backup ?? '', 'utf8')).toBe('one')
  expect(await shell.request('readFile', at('old.dxf'))).toEqual(Buffer.from('two'))

  // A save that failed leaves nothing behind that another could use.
  await mkdir(at('new.dxf'))
  // A folder already has this name, so the save must fail. writeFile drops the awaited entry
  // before it saves and grants the path only afterwards, so the second try finds neither.
  dialogs.answerNext(at('new.dxf'))
  await shell.request('saveTarget', { filters })
  await expect(save('new.dxf', 'one', null)).rejects.toThrow('could not be saved')
  await expect(save('new.dxf', 'one', null)).rejects.toThrow('not opened or chosen')
})

test('what another program wrote since a drawing was read is kept through every later save', async () => {
  await writeFile(at('plan.dxf'), 'one')
  await open('plan.dxf')
  // Before the window, which may still be busy with another drawing, asks for the version it was given.
  await writeFile(at('plan.dxf'), 'of another program')
  // Must stand for the content read on opening, 'one', and not for what is on the disk by now.
  // Otherwise the save below would have nothing to warn about.
  const version = await shell.request('fileVersion', at('plan.dxf'))

  const { backup, warning } = await save('plan.dxf', 'two', version)
  expect(await readFile(backup ?? '', 'utf8')).toBe('of another program')
  expect(warning).toMatch(
    /^Another program changed plan\.dxf since it was read.*it is kept as plan/,
  )

  // Again within the same second, and then no more.
  const written = await shell.request('fileVersion', at('plan.dxf'))
  // The time of the file may hardly differ from that of the save before, yet the change must be
  // noticed.
  await writeFile(at('plan.dxf'), 'of another program again')
  await save('plan.dxf', 'three', written)
  const last = await shell.request('fileVersion', at('plan.dxf'))
  // Some shares forget the fractions of a second later.
  const second = Math.floor((await stat(at('plan.dxf'))).mtimeMs / 1000)
  // Only the time changes here, to the whole second, while the content is still 'three'. This must
  // not pass for a change by another program, so the save below gives no warning and just the
  // usual backup.
  await utimes(at('plan.dxf'), second, second)
  expect(await save('plan.dxf', 'four', last)).toEqual({
    path: at('plan.dxf'),
    backup: at('plan.dxf.bak'),
  })
  // Exactly two copies may exist, one for each foreign content. What the program wrote itself,
  // 'two' and 'three', must not be kept this way.
  const kept = (await readdir(folder)).filter((name) => name.includes('(previous '))
  expect(await Promise.all(kept.sort().map(read))).toEqual([
    'of another program',
    'of another program again',
  ])
})

test('a drawing whose file went away is saved anew, and that is told', async () => {
  await writeFile(at('plan.dxf'), 'one')
  await open('plan.dxf')
  const version = await shell.request('fileVersion', at('plan.dxf'))
  // The version passed below is not null, so writeFile checks whether the file is missing and adds
  // its own warning. With null it would not look.
  await rename(at('plan.dxf'), at('old.dxf'))
  const { warning } = await save('plan.dxf', 'two', version)
  expect(warning).toMatch(/^plan\.dxf was no longer there, so it was saved as a new file\./)
  expect(await read('plan.dxf')).toBe('two')
  const next = await shell.request('fileVersion', at('plan.dxf'))
  expect(await save('plan.dxf', 'three', next)).not.toHaveProperty('warning')
})

// Only the ending .dwg is replaced. '.v2' counts as part of the name and gets .dxf after it, and
// '.DXF' is accepted in capitals.
test.each([
  ['plan.dwg', 'plan.dxf'],
  ['plan', 'plan.dxf'],
  ['plan.v2', 'plan.v2.dxf'],
  ['Plan.DXF', 'Plan.DXF'],
])('a DXF named %s is saved as %s', async (chosen, name) => {
  dialogs.answerNext(at(chosen))
  const saved = await shell.request('saveFile', { bytes: bytes('new'), filters })
  const warning = 'The file is named plan.dxf, because it is a DXF file.'
  const isTold = chosen === 'plan.dwg'
  // Spreading false adds no key, so the other three rows also prove that no warning is given.
  expect(saved).toEqual({ path: at(name), backup: null, ...(isTold && { warning }) })
  expect(await readdir(folder)).toEqual([name])
})

test('a save dialog starts in the folder of a drawing, however long its path is', async () => {
  // Eight names of 200 characters, with their separators, add 1608 to the path. That is far beyond
  // the 260 of classic Windows paths, but below the 4096 that askTarget accepts.
  const deep = join(folder, ...Array(8).fill('a'.repeat(200)))
  await mkdir(deep, { recursive: true })
  const defaultPath = join(deep, 'plan.dxf')
  dialogs.answerNext(defaultPath)
  const saved = await shell.request('saveFile', { bytes: bytes('new'), filters, defaultPath })
  expect(saved).toMatchObject({ path: defaultPath })
  expect(dialogs.shown.at(-1)?.options).toMatchObject({ path: defaultPath })
})

test('a name that only gets its extension from the program is checked before it replaces a file', async () => {
  await writeFile(at('plan.dxf'), 'old')
  // The user names 'plan', declines to replace plan.dxf, and cancels the dialog that then comes up
  // again. The dialog itself knew only of 'plan', so the host has to ask about the file with the
  // extension added.
  for (const answer of [at('plan'), false, null]) dialogs.answerNext(answer)
  expect(await shell.request('saveFile', { bytes: bytes('new'), filters })).toBeNull()
  expect(await read('plan.dxf')).toBe('old')
  expect(dialogs.shown.map(({ kind }) => kind)).toEqual(['saveFile', 'confirm', 'saveFile'])

  for (const answer of [at('plan'), true]) dialogs.answerNext(answer)
  await shell.request('saveFile', { bytes: bytes('new'), filters })
  expect([await read('plan.dxf'), await read('plan.dxf.bak')]).toEqual(['new', 'old'])
})

test('a protected file is refused by every name that leads to it', async () => {
  await writeFile(at('plan.dxf'), 'all of it')
  if (process.platform !== 'win32') {
    await symlink(at('plan.dxf'), at('link.dxf'))
    // As on a disk that doesn't tell upper from lower case.
    await link(at('plan.dxf'), at('PLAN.dxf'))
  }
  // Needed for more than its content: protect is accepted only for a path that the window may
  // name.
  await open('plan.dxf')
  const others = process.platform === 'win32' ? ['PLAN.dxf'] : ['link', 'PLAN.dxf']
  // Each refused name must bring the dialog up again, until copy.dxf is accepted. 'link' becomes
  // link.dxf, which leads to the drawing as a symbolic link, while PLAN.dxf is a second hard link
  // to the same file.
  for (const name of ['plan.dxf', ...others, 'copy.dxf']) dialogs.answerNext(at(name))
  const options = { bytes: bytes('a part'), filters, protect: at('plan.dxf') }
  expect(await shell.request('saveFile', options)).toMatchObject({ path: at('copy.dxf') })
  expect(await read('plan.dxf')).toBe('all of it')
})
