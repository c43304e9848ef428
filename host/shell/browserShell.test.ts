import { chmod, mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { BrowserShell } from './browserShell.ts'
import { ScriptedDialogs } from './fakeShell.ts'
import { findBrowser, wrongBrowser } from './findBrowser.js'

test.skipIf(process.platform === 'win32')(
  'a browser that is too old to answer is told as that',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'browser-'))
    const program = join(folder, 'chromium')
    await writeFile(
      program,
      '#!/bin/sh\nif [ "$1" = --version ]; then echo Chromium 96.0.4664.45; else exec sleep 20; fi\n',
    )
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
    const opening = shell.openWindow({ startPath: '/', look, place, serve: () => null } as never)
    await expect(opening).rejects.toThrow(/too old: .* has version 96/)
  },
)

test('a browser that is named wrongly is told, and no other taken for it', () => {
  const environment = { QUILLMERE_BROWSER: '/gone/chromium', PATH: process.env.PATH }
  expect(findBrowser(environment)).toBe(null)
  expect(wrongBrowser(environment)).toContain('"/gone/chromium"')
  expect(wrongBrowser({})).toBe(null)
})
