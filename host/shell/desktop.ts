/** Small services of the operating system: its file manager, its browser, its folders. */
import { type SpawnOptions, spawn } from 'node:child_process'
import { accessSync, constants, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { windowsProgram } from './windowsProgram.ts'

type Command = [program: string, ...args: string[]]

/** Runs a program without a shell, so that a path is never anything but an argument. */
function run([program, ...args]: Command, options: SpawnOptions = {}): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true, ...options })
    child.once('error', () => resolve(false))
    child.once('exit', (code) => resolve(code === 0))
    child.unref()
  })
}

async function runFirst(commands: Command[], failure: string): Promise<void> {
  for (const command of commands) if (await run(command)) return
  throw new Error(failure)
}

export async function showInFileManager(path: string): Promise<void> {
  if (process.platform === 'win32') {
    // It takes a path with blanks only with quotation marks right around that, and reports failure even when it
    // did what it was asked for.
    await run([windowsProgram('explorer.exe'), `/select,"${path}"`], {
      windowsVerbatimArguments: true,
    })
    return
  }
  if (process.platform === 'darwin') return void (await run(['open', '-R', path]))
  const item = pathToFileURL(path).href
  await runFirst(
    [
      [
        'gdbus',
        'call',
        '--session',
        '--dest=org.freedesktop.FileManager1',
        '--object-path=/org/freedesktop/FileManager1',
        '--method=org.freedesktop.FileManager1.ShowItems',
        `['${item.replaceAll("'", '%27')}']`,
        '',
      ],
      ['xdg-open', dirname(path)],
    ],
    `No file manager could be opened for ${path}.`,
  )
}

/** Opens an address that was checked before in the user's own browser. */
export async function openAddress(address: string): Promise<void> {
  const commands: Partial<Record<NodeJS.Platform, Command>> = {
    win32: [windowsProgram('System32', 'rundll32.exe'), 'url.dll,FileProtocolHandler', address],
    darwin: ['open', address],
  }
  const command: Command = commands[process.platform] ?? ['xdg-open', address]
  await runFirst([command], `No browser could be opened for ${address}.`)
}

/** Where the program keeps its own files; a portable copy keeps them beside itself. */
export function userDataFolder(environment = process.env): string {
  if (environment.PORTABLE_EXECUTABLE_DIR)
    return join(environment.PORTABLE_EXECUTABLE_DIR, 'Quillmere-data')
  if (process.platform === 'win32' && environment.APPDATA)
    return join(environment.APPDATA, 'Quillmere')
  if (process.platform === 'darwin')
    return join(homedir(), 'Library', 'Application Support', 'Quillmere')
  return join(environment.XDG_CONFIG_HOME || join(homedir(), '.config'), 'quillmere')
}

/** The user's documents folder, under whatever name the system's language gives it. It may not be there now. */
export function documentsFolder(environment = process.env): string {
  const home = homedir()
  if (process.platform === 'linux') {
    const config = environment.XDG_CONFIG_HOME || join(home, '.config')
    try {
      const list = readFileSync(join(config, 'user-dirs.dirs'), 'utf8')
      const named = /^XDG_DOCUMENTS_DIR="(.+)"$/m.exec(list)?.[1]?.replace('$HOME', home)
      if (named) return named
    } catch {
      // Not every desktop keeps this list.
    }
  }
  return join(home, 'Documents')
}

/** The browser puts a socket into a folder of its own there, and system calls refuse longer addresses. */
const LONGEST_TEMP = 60

/**
 * Takes the system's own temporary folder where the environment names one that is gone or no use: without it
 * neither the browser nor a converter runs.
 */
export function settleTempFolder(environment = process.env): void {
  if (process.platform === 'win32' || !environment.TMPDIR) return
  try {
    accessSync(environment.TMPDIR, constants.W_OK | constants.X_OK)
    if (Buffer.byteLength(environment.TMPDIR) <= LONGEST_TEMP) return
  } catch {
    // As good as none.
  }
  environment.TMPDIR = '/tmp'
}

/**
 * Makes other programs take and give names in UTF-8. In the locale "C" dialogs print "?" for every other letter,
 * which may well name another file, and the browser ends when a file with such a name is dropped on it. `CHARSET`
 * serves dialogs of GTK where the locale isn't installed, either.
 */
export function utf8Environment(environment = process.env): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = environment
  const isUtf8 = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '')
  const others = { LC_ALL: '', LANG: LC_ALL || LANG || '', LC_CTYPE: 'C.UTF-8' }
  return { ...environment, CHARSET: 'UTF-8', ...(isUtf8 ? {} : others) }
}
