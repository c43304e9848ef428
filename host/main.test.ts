import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startHost } from './main.ts'
import { FakeShell } from './shell/fakeShell.ts'

/** A started host with a folder that holds the drawings a.dxf and b.dwg. */
async function start({ args = [], exe = 'app' }: { args?: string[]; exe?: string } = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'host-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  await writeFile(join(folder, 'a.dxf'), 'dxf')
  await writeFile(join(folder, 'b.dwg'), 'dwg')
  await mkdir(join(folder, 'folder.dxf'))
  const copy = async (program: string, argv: string[]) => {
    const shell = new FakeShell()
    const host = await startHost({
      shell,
      argv: ['quillmere', ...argv],
      cwd: folder,
      appFolder: program,
      version: '1.2.3',
      userData: join(folder, 'user-data'),
      documents: folder,
    })
    if (host) onTestFinished(() => host.end())
    return { shell, host }
  }
  const { shell, host } = await copy(exe, args)
  return { shell, host: host!, folder, copy }
}

const LONG_NAME = 'long'.repeat(99)
const opened = (folder: string, name: string) => ({ path: join(folder, name), name })

test('drawings of the command line wait for the window, later ones go straight to it, missing ones are told', async () => {
  const args = [
    '--dev',
    'a.dxf',
    '-x.dxf',
    'missing.dxf',
    `${LONG_NAME}.dxf`,
    'folder.dxf',
    'notes.txt',
    'b.dwg',
  ]
  const { shell, folder, copy } = await start({ args })
  expect(await shell.request('getLaunchFiles')).toEqual([
    opened(folder, 'a.dxf'),
    opened(folder, 'b.dwg'),
  ])

  const second = await copy('app', ['a.dxf'])
  expect(second.host).toBeNull()
  expect(second.shell.options).toBeNull()
  await expect.poll(() => shell.done).toContain('front')
  expect(shell.sent).toEqual([{ event: 'onOpenFile', data: opened(folder, 'a.dxf') }])
  await copy('app', ['gone.dwg'])
  await copy('app', ['H\ufffdhe.dxf'])
  const [none, unreadable] = [
    'Not opened, because there is no such file:',
    "Not opened, because the name isn't written in UTF-8; rename the file first:",
  ]
  const missing = [
    [none, 'missing.dxf', `${LONG_NAME}.dxf`, 'folder.dxf'],
    [none, 'gone.dwg'],
    [unreadable, 'H\ufffdhe.dxf'],
  ]
  await expect
    .poll(() => shell.dialogs.shown.map(({ options }) => options))
    .toMatchObject(
      missing.map(([why, ...names]) => ({
        message: [why, ...names.map((name) => join(folder, name))].join('\n'),
      })),
    )
})

test('a copy from elsewhere is told apart', async () => {
  const { shell, copy } = await start({ exe: '/here' })
  await copy('/there', ['a.dxf'])
  await expect
    .poll(() => shell.dialogs.shown)
    .toEqual([
      {
        kind: 'inform',
        options: {
          title: 'Quillmere',
          message:
            'Quillmere 1.2.3 is already running from /here. The copy you started (1.2.3, /there) shares the same settings, so it was not opened. Close this window first to use the other copy. The drawing you opened is shown in this window.',
        },
      },
    ])
})

test('only the window on its own page is answered', async () => {
  const { shell } = await start()
  const startUrl = 'http://quillmere.localhost:1/renderer/index.html'
  const ask = (senderUrl: string, fromWindow = true) =>
    shell.options!.request({ senderUrl, fromWindow, operation: 'version', args: [] })
  expect(await ask(`${startUrl}?a#b`)).toBe('1.2.3')
  for (const refused of [
    ask('http://quillmere.localhost:1/renderer/other.html'),
    ask(''),
    ask(startUrl, false),
  ])
    await expect(refused).rejects.toThrow('unauthorised sender')
})

test('the window asks about unsaved work, the host only while the window is not ready', async () => {
  const { shell } = await start()
  shell.dialogs.answerNext(false)
  expect(await shell.options!.held()).toBe(false)
  shell.dialogs.answerNext(true)
  expect(await shell.options!.held()).toBe(true)
  expect(shell.sent).toEqual([])

  await shell.request('getLaunchFiles')
  expect(await shell.options!.held()).toBe(false)
  expect(shell.sent).toEqual([{ event: 'onCloseRequest', data: undefined }])
})

test('the place of the window is written whenever it begins to close', async () => {
  const { shell, host, folder } = await start()
  const place = { bounds: { x: 1, y: 2, width: 800, height: 600 }, maximized: true }
  shell.options!.closing(place)
  shell.options!.closed()
  await host.ended
  const written = await readFile(join(folder, 'user-data/window-state.json'), 'utf8')
  expect(JSON.parse(written)).toEqual(place)
})

test('the host ends only after the saves and copies that it has begun', async () => {
  const { shell, host, folder } = await start({ args: ['a.dxf'] })
  const bytes = new Uint8Array(1 << 20).fill(65)
  const writes = [
    shell.request('writeFile', join(folder, 'a.dxf'), bytes),
    shell.request('autosaveWrite', 'tab-1', bytes, {}),
  ]
  shell.options!.closed()
  await host.ended
  for (const file of ['a.dxf', 'user-data/autosave/tab-1.dxf'])
    expect(await readFile(join(folder, file))).toHaveLength(bytes.length)
  await readFile(join(folder, 'user-data/autosave/tab-1.json'))
  await Promise.all(writes)
})

test('chosen drawings are granted and read, all but DWGs', async () => {
  const { shell, folder } = await start()
  const [dxf, dwg] = [join(folder, 'a.dxf'), join(folder, 'b.dwg')]
  await expect(shell.request('readFile', dxf)).rejects.toThrow(
    'path was not opened or chosen in this session',
  )
  shell.dialogs.answerNext([dxf, dwg])
  expect(await shell.request('openFiles', { multiple: true, defaultPath: folder })).toEqual([
    { ...opened(folder, 'a.dxf'), bytes: expect.any(Uint8Array) },
    opened(folder, 'b.dwg'),
  ])
  expect(shell.dialogs.shown[0].options).toMatchObject({ folder, multiple: true })
  await shell.request('writeFile', dwg, new Uint8Array([1]))
  expect(await shell.request('readFile', dwg)).toHaveLength(1)
})

test('a save is checked before its dialog, and grants the path only once it is saved', async () => {
  const { shell, folder } = await start()
  const bytes = new Uint8Array([65])
  for (const [options, message] of [
    [{ bytes: 'text' }, 'bytes must be a byte array'],
    [{ bytes, defaultPath: 5 }, 'invalid defaultPath'],
    [{ bytes, filters: [{ name: 'DXF', extensions: ['.dxf'] }] }, 'invalid filter extension'],
    [{ bytes, filters: Array(21).fill({ name: '', extensions: [] }) }, 'filters must be an array'],
  ] as const)
    await expect(shell.request('saveFile', options)).rejects.toThrow(message)
  expect(shell.dialogs.shown).toEqual([])

  shell.dialogs.answerNext(join(folder, 'missing/c.dxf'))
  await expect(shell.request('saveFile', { bytes })).rejects.toThrow()
  await expect(shell.request('readFile', join(folder, 'missing/c.dxf'))).rejects.toThrow(
    'not opened or chosen',
  )
  shell.dialogs.answerNext(join(folder, 'c.dxf'))
  const defaultPath = 'C:\\Drawings\\c.dxf'
  expect(await shell.request('saveFile', { bytes, defaultPath })).toEqual({
    path: join(folder, 'c.dxf'),
    backup: null,
  })
  expect(shell.dialogs.shown.at(-1)?.options).toMatchObject({ path: join(folder, 'c.dxf') })
})

test('links lead only to known sites', async () => {
  const { shell } = await start()
  await shell.request('openExternal', 'https://www.opendesign.com/page')
  expect(shell.done).toEqual(['open https://www.opendesign.com/page'])
  for (const address of [
    'http://www.opendesign.com/',
    'https://www.opendesign.com.attacker.example/',
    'file:///etc/passwd',
  ])
    await expect(shell.request('openExternal', address)).rejects.toThrow('link not allowed')
})
