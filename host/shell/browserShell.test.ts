import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { BrowserShell } from './browserShell.ts'
import { ScriptedDialogs } from './fakeShell.ts'
import { findBrowser, wrongBrowser } from './findBrowser.js'

/** Opens the window with a program that does what `script` says in place of a browser. */
async function openWith(script: string): Promise<unknown> {
  const folder = await mkdtemp(join(tmpdir(), 'browser-'))
  // Registered before anything can fail, so the folder goes even when the opening rejects, as it
  // does in these tests.
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
  const program = join(folder, 'chromium')
  await writeFile(program, script)
  // A newly written file may not be executed, and the shell starts this one directly.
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
  // Disposing also closes the page server, which runs before the browser is launched.
  return opening.finally(() => shell.dispose())
}

test.skipIf(process.platform === 'win32')(
  'a browser that is too old to answer is told as that',
  async () => {
    // The script stays silent for longer than the 5 seconds after which the shell asks for the
    // version; 96 is below the 114 needed, so the opening rejects without waiting for the sleep to
    // end.
    const opening = openWith(
      '#!/bin/sh\nif [ "$1" = --version ]; then echo Chromium 96.0.4664.45; else exec sleep 20; fi\n',
    )
    await expect(opening).rejects.toThrow(/too old: .* has version 96/)
  },
)

/** Answers what it is asked; ends once it is asked for its windows, of which it tells first. */
const browserWith = (...windows: object[]) => `#!${process.execPath}
  const { createReadStream, writeSync } = require('node:fs')
  const say = (message) => writeSync(4, JSON.stringify(message) + '\\0')
  createReadStream('', { fd: 3 }).on('data', (part) => {
    for (const asked of String(part).split('\\0').filter(Boolean)) {
      const { id, method } = JSON.parse(asked)
      const isLast = method === 'Target.setAutoAttach'
      if (isLast) for (const window of ${JSON.stringify(windows)}) say(window)
      say({ id, result: {} })
      if (isLast) process.kill(process.pid, 'SIGKILL')
    }
  })`
/**
 * A tab alone doesn't end the wait: the shell looks for a target of type "page" at its server's
 * address.
 */
const TAB = {
  method: 'Target.attachedToTarget',
  params: { sessionId: 'S', targetInfo: { targetId: 'T', type: 'tab', url: '' } },
}

/** A real browser, which starts its pages with this script, too: they are killed before they have said anything. */
const LOSING_ITS_PAGE = `#!/bin/sh
case "$*" in *--type=renderer*) sleep 1; kill -9 $$; esac
exec '${findBrowser()}' --renderer-cmd-prefix="$0" "$@"`

test.skipIf(process.platform === 'win32').each([
  ['ends at once', '#!/bin/sh\n'],
  ['ends before it has a window', browserWith()],
  ['ends before its window has a page', browserWith(TAB)],
  ['loses its page', LOSING_ITS_PAGE],
])('a browser that %s is not waited for', async (_, script) => {
  await expect(openWith(script)).rejects.toThrow('The browser that shows the window has failed')
})

test('a browser that is named wrongly is told, and no other taken for it', () => {
  // PATH stays, so an installed browser could still be found; null shows that it isn't used
  // instead.
  const environment = { QUILLMERE_BROWSER: '/gone/chromium', PATH: process.env.PATH }
  expect(findBrowser(environment)).toBe(null)
  expect(wrongBrowser(environment)).toContain('"/gone/chromium"')
  expect(wrongBrowser({})).toBe(null)
})
