import { chmod, mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { BrowserShell } from './browserShell.ts'
import { ScriptedDialogs } from './fakeShell.ts'
import { findBrowser, wrongBrowser } from './findBrowser.js'

/** Opens the window with a program that does what `script` says in place of a browser. */
async function openWith(script: string): Promise<unknown> {
  const folder = await mkdtemp(join(tmpdir(), 'browser-'))
  const program = join(folder, 'chromium')
  await writeFile(program, script)
  await chmod(program, 0o700)
  const dialogs = new ScriptedDialogs()
  const shell = new BrowserShell({
    program,
    profile: join(folder, 'profile'),
    bridge: '',
    dialogs,
    headless: true,
  })
  const look = { background: '#fff', isDark: false }
  const size = { width: 800, height: 600 }
  const place = { size, minimum: size, wished: null, maximized: false, settle: () => null }
  return shell.openWindow({ startPath: '/', look, place, serve: () => null } as never)
}

test.skipIf(process.platform === 'win32')(
  'a browser that is too old to answer is told as that',
  async () => {
    const opening = openWith(
      '#!/bin/sh\nif [ "$1" = --version ]; then echo Chromium 96.0.4664.45; else exec sleep 20; fi\n',
    )
    await expect(opening).rejects.toThrow(/too old: .* has version 96/)
  },
)

/** Ends once it has said this in answer to who asks for its windows. */
const browserSaying = (...said: object[]) => `#!${process.execPath}
  const { createReadStream, writeSync } = require('node:fs')
  const say = (message) => writeSync(4, JSON.stringify(message) + '\\0')
  createReadStream('', { fd: 3 }).on('data', (part) => {
    if (part.includes('setDiscoverTargets')) say({ id: 1, result: {} })
    if (!part.includes('setAutoAttach')) return
    for (const message of ${JSON.stringify(said)}) say(message)
    process.kill(process.pid, 'SIGKILL')
  })`
const TAB = {
  method: 'Target.attachedToTarget',
  params: { sessionId: 'S', targetInfo: { targetId: 'T', type: 'tab', url: '' } },
}
const DONE = { id: 2, result: {} }

test.skipIf(process.platform === 'win32').each([
  ['at once', '#!/bin/sh\n'],
  ['before it has a window', browserSaying(DONE)],
  ['before its window has a page', browserSaying(TAB, DONE)],
])('a browser that ends %s is not waited for', async (_, script) => {
  await expect(openWith(script)).rejects.toThrow('The browser that shows the window has failed')
})

test('a browser that is named wrongly is told, and no other taken for it', () => {
  const environment = { QUILLMERE_BROWSER: '/gone/chromium', PATH: process.env.PATH }
  expect(findBrowser(environment)).toBe(null)
  expect(wrongBrowser(environment)).toContain('"/gone/chromium"')
  expect(wrongBrowser({})).toBe(null)
})
