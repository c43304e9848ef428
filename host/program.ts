/** The program itself: the host over the real desktop of this machine. */
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { startHost } from './main.ts'
import { BrowserShell } from './shell/browserShell.ts'
import { documentsFolder, settleTempFolder, userDataFolder } from './shell/desktop.ts'
import { findBrowser, wrongBrowser } from './shell/findBrowser.js'
import { nativeDialogs } from './shell/nativeDialogs.ts'

const appFolder = dirname(fileURLToPath(import.meta.url))
const { version } = JSON.parse(readFileSync(join(appFolder, 'package.json'), 'utf8'))

const browser = findBrowser()
if (!browser) {
  console.error(
    wrongBrowser() ??
      'Quillmere shows its window with Chromium, Chrome or Edge, and found none of them.',
  )
  process.exit(1)
}

/** A person sits at this window, though the browser reports that a program drives it. */
const WELCOMES = 'globalThis.__kelvaneHelpWelcome = true'

const FAILED = {
  title: 'Quillmere',
  message:
    'The browser that shows the window of Quillmere has failed, so the window has closed.\n\nStart Quillmere again: it offers the copies that it made of unsaved drawings. Unsaved changes after the last copy are lost.',
}
/** Whoever hasn't closed the message by then isn't there. */
const FAILED_SHOWN_MS = 24 * 3600_000

settleTempFolder()
const userData = userDataFolder()
const dialogs = nativeDialogs()
const headless = process.argv.includes('--headless')
const shell = new BrowserShell({
  program: browser,
  profile: join(userData, 'browser'),
  bridge: `${readFileSync(join(appFolder, 'bridge.js'), 'utf8')}\n${WELCOMES}`,
  dialogs,
  headless,
})
const host = await startHost({
  shell,
  argv: process.argv.slice(1),
  // npm starts scripts in the project's folder and keeps the user's own in this variable.
  cwd: process.env.INIT_CWD ?? process.cwd(),
  appFolder,
  version,
  userData,
  documents: documentsFolder(),
}).catch(async (error: Error) => {
  // Whoever closes the window while it loads needs no explanation.
  if (shell.wasClosed) process.exit(0)
  console.error(error)
  // Who started it from the desktop sees no console.
  const message = `Quillmere could not start.\n\n${error.message}`
  if (!headless) await dialogs.inform({ title: 'Quillmere', message }).catch(() => {})
  process.exit(1)
})

if (host) {
  const toldToEnd = new Promise<void>((resolve) => {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
      process.on(signal, () => {
        resolve()
        void host.quit()
      })
  })
  // A fault in one request must not take the window with its unsaved drawings down.
  for (const fault of ['uncaughtException', 'unhandledRejection'] as const)
    process.on(fault, (error) => console.error(error))
  await host.ended
  if (shell.hasFailed && !headless)
    await Promise.race([toldToEnd, sleep(FAILED_SHOWN_MS), dialogs.inform(FAILED).catch(() => {})])
}
process.exit(0)
