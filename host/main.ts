/**
 * The host process from start to end. It owns everything outside the drawing; the window reaches it
 * only through `api`.
 */
import { randomBytes } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join, sep } from 'node:path'
import {
  type SettingKey,
  SYMBOL_PLACE_SETTINGS,
  TOOL_SETTINGS,
} from '../src/core/settings/settings.ts'
import { createDispatch } from './api/dispatch.ts'
import { createGrants } from './api/grants.ts'
import { createHandlers } from './api/handlers.ts'
import { createDwg } from './dwg/dwg.ts'
import { createAutosaveStore } from './files/autosave.ts'
import { openLastSession } from './files/lastSession.ts'
import { createSettings, type Settings } from './files/settings.ts'
import { createJsonStores, isRecord } from './files/stores.ts'
import { createSymbolLibrary } from './files/symbolFolders.ts'
import { createUnfinishedWrites } from './files/unfinished.ts'
import { createLaunchFiles, drawingArgs, missingText } from './launch.ts'
import { lockData, onSecondInstance } from './secondCopy.ts'
import type { Services } from './services.ts'
import { createAppFileServer } from './shell/appFiles.ts'
import type { Shell, ShellWindow } from './shell/shell.ts'
import { requestInstanceLock, type SecondCopy } from './shell/singleInstance.ts'
import { asBounds, DEFAULT_SIZE, MINIMUM_SIZE, visibleBounds } from './windowPlace.ts'

/** What the host starts from; tests give it a folder and a desktop of their own. */
export interface HostOptions {
  shell: Shell
  /** The command line: the program itself, then what the user gave it. */
  argv: string[]
  cwd: string
  /** The folder of the built program, which also tells two copies of it apart. */
  appFolder: string
  version: string
  userData: string
  documents: string
}

export interface Host {
  services: Services
  /** Settles when the window is closed and all that belongs to the host has ended. */
  ended: Promise<void>
  /** Closes the window as its close button does: unsaved work is asked about first. */
  quit(): Promise<void>
  /** Ends the host at once. */
  end(): Promise<void>
}

/** Starts the host; null when another copy runs and has taken over this one's files. */
export async function startHost(options: HostOptions): Promise<Host | null> {
  const { shell, argv, cwd, appFolder, version, userData } = options
  const isDeveloping = argv.includes('--dev')
  let window: ShellWindow | null = null

  // Drawings from outside wait until the window asks for them.
  const grants = createGrants()
  const launch = createLaunchFiles(grants, () => window)

  const tellMissing = async (given: string[], folder: string) => {
    const message = await missingText(given, folder)
    if (message === null) return
    await shell.dialogs.inform({ title: 'Quillmere', message, attached: true }).catch(() => {})
  }

  // Only one copy runs for one user-data folder.
  const me = lockData({ exe: appFolder, version })
  const takeOver = async (other: SecondCopy) => {
    await onSecondInstance(other, {
      me,
      drawingArgs,
      openFile: launch.forward,
      notify: (message) =>
        void shell.dialogs.inform({ title: 'Quillmere', message }).catch(() => {}),
      focus: () => void window?.bringToFront().catch(() => {}),
    })
    await tellMissing(other.argv, other.cwd)
  }
  const mine = { argv, cwd, additionalData: me }
  // Whoever sent something else is no copy of the program.
  const lock = await requestInstanceLock(
    userData,
    mine,
    (other) => void takeOver(other).catch(() => {}),
  )
  if (!lock) return null

  for (const path of await drawingArgs(argv, cwd)) launch.forward(path)

  // The services behind the window's requests.
  const stores = createJsonStores(userData)
  const settings = createSettings(stores)
  const dwg = createDwg({ appFolder, userData, tmpRoot: tmpdir(), settings })
  dwg.sweep()
  const services: Services = {
    version,
    userData,
    documents: options.documents,
    shell,
    window: () => window,
    grants,
    launch,
    stores,
    settings,
    lastSession: await openLastSession({
      stores,
      settings,
      grants,
      hasLaunchFiles: () => !launch.isEmpty,
    }),
    autosave: createAutosaveStore({ dir: () => join(userData, 'autosave'), appVersion: version }),
    writes: createUnfinishedWrites(),
    symbols: createSymbolLibrary({
      dir: () => userData,
      stores,
      pickFolder: () => shell.dialogs.openFolder({ title: 'Add a symbol folder' }),
      toDxf: (bytes) => dwg.toDxf(bytes),
      newId: () => randomBytes(8).toString('hex'),
    }),
    dwg,
  }
  const handlers = createHandlers(services)

  // The end: once the window is closed, nothing can be cancelled any more.
  let ending: Promise<void> | null = null
  let hasEnded = () => {}
  const ended = new Promise<void>((resolve) => {
    hasEnded = resolve
  })
  const end = () => {
    ending ??= (async () => {
      window = null
      // Whoever starts the program now wants a window of its own.
      lock.letWait()
      services.lastSession.finish()
      dwg.end()
      await shell.dispose()
      await services.writes.ended()
      await stores.written()
      await lock.release()
      hasEnded()
    })()
    return ending
  }
  const quit = async () => {
    await (window ? window.close().catch(end) : end())
  }

  // The window, where it was when it last closed.
  const storedPlace = await stores.loadJson('window-state.json').catch(() => null)
  const place = isRecord(storedPlace) ? storedPlace : {}
  try {
    window = await shell.openWindow({
      startPath: '/renderer/index.html',
      startQuery: await firstLook(settings),
      look: (await settings.get('theme')) === 'dark' ? DARK : LIGHT,
      place: {
        wished: asBounds(place.bounds),
        settle: (workAreas) => visibleBounds(place.bounds, workAreas),
        size: DEFAULT_SIZE,
        minimum: MINIMUM_SIZE,
        maximized: place.maximized === true,
      },
      developerTools: isDeveloping,
      operations: Object.keys(handlers),
      serve: createAppFileServer({
        root: appFolder,
        servedDirs: [`${appFolder}${sep}renderer${sep}`],
        openPrefix: '/_open/',
        take: dwg.handoff.take,
      }),
      request: createDispatch(handlers, () => window?.startUrl),
      closing: (now) => {
        void stores.saveJson('window-state.json', now).catch(() => {})
      },
      held: () => closeIsAllowed(services),
      closed: () => {
        launch.windowClosed()
        void end()
      },
    })
    await window.load()
    // Only now does the window stay below.
    void tellMissing(argv, cwd)
  } catch (error) {
    await end()
    throw error
  }
  return { services, ended, quit, end }
}

/** The page holds the window because of unsaved work: it asks about each drawing once it is ready. */
async function closeIsAllowed({ launch, shell, window }: Services): Promise<boolean> {
  if (launch.windowIsReady) {
    window()?.send('onCloseRequest', undefined)
    return false
  }
  return shell.dialogs.confirm({
    title: 'Unsaved changes',
    message: 'There are unsaved changes.\n\nIf you close now, they will be lost.',
    stay: 'Keep working',
    proceed: 'Discard changes and close',
  })
}

/** In the `--surface` of each theme, as the window's style sheet has it. */
const LIGHT = { background: '#f6f7f8', isDark: false }
const DARK = { background: '#262b31', isDark: true }

const FIRST_LOOK: readonly SettingKey[] = [
  'theme',
  'side.mode',
  'side.width',
  ...SYMBOL_PLACE_SETTINGS,
  ...TOOL_SETTINGS,
]
/** The window asks for a longer value itself; an address has its limits. */
const LONGEST_IN_ADDRESS = 3000

/** The settings that shape the first picture of the window, so that nothing moves once it shows. */
async function firstLook(settings: Settings): Promise<string> {
  const query = new URLSearchParams()
  for (const key of FIRST_LOOK) {
    const value = await settings.get(key)
    if (value === undefined) continue
    const text = typeof value === 'string' ? value : JSON.stringify(value)
    if (text.length <= LONGEST_IN_ADDRESS) query.set(key, text)
  }
  return query.size ? `?${query}` : ''
}
