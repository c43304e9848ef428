import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, inject, onTestFinished, test } from 'vitest'
import { startHost } from '../host/main.ts'
import { BrowserShell } from '../host/shell/browserShell.ts'
import { ScriptedDialogs } from '../host/shell/fakeShell.ts'
import { findBrowser } from '../host/shell/findBrowser.js'
import { requestInstanceLock } from '../host/shell/singleInstance.ts'
import { openQuillmere } from './harness/quillmere.ts'

/** "Number arguments" of every process. A fresh Linux may have no program that lists them. */
function allProcesses(): string[] {
  if (process.platform !== 'linux')
    return spawnSync('ps', ['-eo', 'pid=,args='], { encoding: 'utf8' }).stdout.split('\n')
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((id) => {
      try {
        return `${id} ${readFileSync(`/proc/${id}/cmdline`, 'utf8')}`
      } catch {
        return []
      }
    })
}

/** The processes that use a user-data folder, the browser's many among them; all, or those of one type. */
const processesOf = (userData: string, type = /^/) =>
  allProcesses()
    .filter((line) => line.includes(`--user-data-dir=${userData}`) && type.test(line))
    .map((line) => Number.parseInt(line, 10))

const PAGE = /--type=renderer/
/** The browser's main process; for a moment also one that it starts and that has no command line of its own yet. */
const MAIN = /^(?!.*--type=)/

test.skipIf(process.platform === 'win32').each([
  ['the host is asked to end', 'host', 'SIGTERM'],
  ['the host is killed', 'host', 'SIGKILL'],
  ['the browser is killed', 'browser', 'SIGKILL'],
] as const)('nothing stays behind when %s', async (_, victim, signal) => {
  const folder = await mkdtemp(join(tmpdir(), 'quillmere-end-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
  const userData = join(folder, 'Quillmere-data')
  const host = spawn(process.execPath, [join(inject('appFolder'), 'program.js'), '--headless'], {
    env: { ...process.env, PORTABLE_EXECUTABLE_DIR: folder },
  })
  const ended = once(host, 'exit')
  // A script that starts the browser has several processes as well, but no page.
  await expect.poll(() => processesOf(userData, PAGE)).not.toEqual([])
  const victims = victim === 'host' ? [host.pid!] : processesOf(userData, MAIN)
  for (const id of victims) process.kill(id, signal)
  await ended
  await expect.poll(() => processesOf(userData)).toEqual([])

  const started = { argv: [], cwd: folder, additionalData: null }
  const lock = await requestInstanceLock(userData, started, () => {})
  expect(lock).not.toBeNull()
  await lock?.release()
})

test.skipIf(process.platform === 'win32').each([
  ['fails', 'SIGTRAP', false, true],
  ['is told to end', 'SIGTERM', false, false],
  ['fails after its window was closed', 'SIGTRAP', true, false],
] as const)('a browser that %s', async (_, signal, isClosedFirst, hasFailed) => {
  const { host, page } = await openQuillmere({ ownBrowser: true })
  const kill = () => page.browser().process()?.kill(signal)
  if (isClosedFirst) {
    page.once('close', kill)
    await host.quit()
  } else kill()
  await host.ended
  expect((host.services.shell as BrowserShell).hasFailed).toBe(hasFailed)
})

test('a window that is closed while it loads is known as that', async () => {
  const userData = await mkdtemp(join(tmpdir(), 'quillmere-closed-'))
  onTestFinished(() => rm(userData, { recursive: true, force: true, maxRetries: 5 }))
  const shell = new BrowserShell({
    program: findBrowser()!,
    profile: join(userData, 'browser'),
    bridge: '',
    dialogs: new ScriptedDialogs(),
    headless: true,
    onPage: (page) => void page.close(),
  })
  const folders = { cwd: userData, appFolder: inject('appFolder'), userData, documents: userData }
  const starting = startHost({ shell, argv: [], version: 'test', ...folders })
  await expect(starting).rejects.toThrow()
  expect(shell.wasClosed).toBe(true)
})
