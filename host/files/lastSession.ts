/**
 * The drawings open when the program last ran, and the recently opened ones. The window reports its
 * tabs; at the next start the last report is offered to the user again.
 */
import { basename, dirname, isAbsolute } from 'node:path'
import type {
  OpenedFile,
  RecentFile,
  RestoredSession,
  SessionInfo,
} from '../../src/api/contract.ts'
import { mayBeFile } from '../api/checks.ts'
import { type Grants, pathKey } from '../api/grants.ts'
import type { Settings } from './settings.ts'
import { isRecord, type JsonStores } from './stores.ts'

const RECENT_MAX = 15
const SESSION_MAX_FILES = 200
const WRITE_DELAY_MS = 1000

export interface Session {
  files: string[]
  active: string | null
}

const NO_SESSION: Session = { files: [], active: null }

export type LastSession = Awaited<ReturnType<typeof openLastSession>>

interface Options {
  stores: JsonStores
  settings: Settings
  grants: Grants
  /** Drawings given at this start come first: the last session is then only offered. */
  hasLaunchFiles(): boolean
}

/** Reads what the last run left, and settles what this one offers. */
export async function openLastSession({ stores, settings, grants, hasLaunchFiles }: Options) {
  const mode = () => settings.read('startup.mode')
  const stored = await stores.loadJson('session.json').catch(() => null)
  const saved = cleanSession(stored) ?? NO_SESSION
  // One of its files may be what ended the program: reopening them unasked could do so for ever.
  const wasReopened = !(isRecord(stored) && stored.reopening === true)
  const storedRecent = await stores.loadJson('recent.json').catch(() => null)
  let recent = pushRecent(Array.isArray(storedRecent) ? storedRecent : [], [])
  const startMode = await mode()
  let offer =
    startMode === 'new' || !saved.files.length
      ? null
      : { auto: startMode === 'restore' && wasReopened && !hasLaunchFiles() }

  let current = NO_SESSION
  /** What of the last session is not open yet. */
  let opening: string[] = []
  /** Written while no drawing is open, so that an unanswered offer and a slow reopening outlast a crash. */
  let kept = offer ? saved : NO_SESSION
  let delay: NodeJS.Timeout | undefined

  function write(): void {
    clearTimeout(delay)
    delay = undefined
    const session = current.files.length ? current : kept
    void save('session.json', {
      version: 1,
      files: [...new Set([...session.files, ...opening])],
      active: saved.active && opening.includes(saved.active) ? saved.active : session.active,
      ...(opening.length && { reopening: true }),
    })
  }

  async function save(name: string, value: unknown): Promise<void> {
    await stores.saveJson(name, value).catch((error) => {
      console.error(`could not save ${name}: ${error.message}`)
    })
  }

  return {
    /** The open drawings, as the window reports them. */
    update(report: unknown): boolean {
      const next = cleanSession(report, grants.isGranted)
      if (!next) throw new TypeError('sessionUpdate: { files: [path], active } expected')
      const open = new Set(current.files.map(pathKey))
      const added = next.files.filter((path) => !open.has(pathKey(path)))
      current = next
      const { opening: waiting } = report as Record<string, unknown>
      const wasOpening = opening.length > 0
      opening = cleanSession({ files: waiting }, grants.isGranted)?.files ?? []
      // What of the last session can be opened is open; from here on the window's own tabs count.
      const isReopened = next.files.length > 0 || (wasOpening && !opening.length)
      if (!offer && isReopened) kept = NO_SESSION
      if (added.length) {
        recent = pushRecent(recent, added)
        void save('recent.json', recent)
      }
      clearTimeout(delay)
      delay = setTimeout(write, WRITE_DELAY_MS)
      return true
    },

    async info(): Promise<SessionInfo> {
      return {
        mode: await mode(),
        offer: offer && { count: saved.files.length, auto: offer.auto },
      }
    },

    async restore(): Promise<RestoredSession | null> {
      if (!offer) return null
      offer = null
      const files: OpenedFile[] = []
      const missing: string[] = []
      const areThere = await Promise.all(saved.files.map(mayBeFile))
      for (const [i, path] of saved.files.entries()) {
        if (areThere[i]) files.push(opened(grants, path))
        else missing.push(path)
      }
      if (!files.length) kept = NO_SESSION
      const { active } = saved
      const isBack = files.some(({ path }) => path && active && pathKey(path) === pathKey(active))
      return { files, active: isBack ? active : null, missing }
    },

    dismiss(): boolean {
      offer = null
      kept = NO_SESSION
      return true
    },

    recentFiles: (): Promise<RecentFile[]> =>
      Promise.all(
        recent.map(async (path) => ({
          path,
          name: basename(path),
          folder: dirname(path),
          exists: await mayBeFile(path),
        })),
      ),

    async openRecent(path: unknown): Promise<OpenedFile | null> {
      if (!isPathString(path) || !recent.some((known) => pathKey(known) === pathKey(path)))
        throw new Error('recentOpen: not in the recent files list')
      return (await mayBeFile(path)) ? opened(grants, path) : null
    },

    async clearRecent(): Promise<boolean> {
      recent = []
      await save('recent.json', recent)
      return true
    },

    /** At the end of the program: what the next start will offer. */
    finish: write,
  }
}

function opened(grants: Grants, path: string): OpenedFile {
  const granted = grants.grant(path)
  return { path: granted, name: basename(granted) }
}

/** The session in `value`, each file once and only those accepted; null when it holds none at all. */
export function cleanSession(
  value: unknown,
  accept: (path: string) => boolean = () => true,
): Session | null {
  if (!isRecord(value) || !Array.isArray(value.files)) return null
  const files = new Map<string, string>()
  for (const path of value.files.slice(0, SESSION_MAX_FILES))
    if (isPathString(path) && !files.has(pathKey(path)) && accept(path))
      files.set(pathKey(path), path)
  const { active } = value
  return {
    files: [...files.values()],
    active: isPathString(active) ? (files.get(pathKey(active)) ?? null) : null,
  }
}

/** The recent files after opening `paths`: the last one opened comes first. */
export function pushRecent(list: readonly unknown[], paths: readonly string[]): string[] {
  let recent = list.filter(isPathString)
  for (const path of paths.filter(isPathString))
    recent = [path, ...recent.filter((known) => pathKey(known) !== pathKey(path))]
  return recent.slice(0, RECENT_MAX)
}

function isPathString(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length > 0 &&
    value.length < 4096 &&
    !value.includes('\0') &&
    isAbsolute(value)
  )
}
