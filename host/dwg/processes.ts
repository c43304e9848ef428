/**
 * Runs converter programs: one process a call, with a time limit and a way to cancel. A program is
 * always ended together with those it started, because a converter may be a mere launcher. What runs
 * and the folders it works in are kept in a registry, so that nothing of them outlives the host.
 */
import { type ChildProcess, type SpawnOptions, spawn, spawnSync } from 'node:child_process'
import { rmSync } from 'node:fs'
import { lstat, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { DwgFailure } from '../../src/api/contract.ts'
import { diskCode, isFull } from '../files/diskErrors.ts'
import { windowsProgram } from '../shell/windowsProgram.ts'

/** From the polite request to stop until the program is killed. */
const KILL_GRACE_MS = 5_000
/** From the kill until the program is given up as stuck. */
const CLOSE_WAIT_MS = 5_000
/** No conversion takes this long, so a folder of this age belongs to none that still runs. */
const SWEEP_MIN_AGE_MS = 7_200_000

type TempPrefix = 'kelvane-dwg-' | 'kelvane-oda-'
const CONVERTER_TEMP = /^kelvane-(dwg|oda)-[A-Za-z0-9]{6}$/

/** How a run ended; being stopped or not even starting are answers, not failures. */
export interface ConverterRun {
  code: number | null
  signal: string | null
  timedOut: boolean
  cancelled: boolean
  /** The program did not end when it was killed; it stays in the registry. */
  stuck: boolean
  /** Why the program did not start. */
  error?: NodeJS.ErrnoException
}

export interface RunOptions {
  registry: ConverterRegistry
  timeout: number
  cwd?: string
  signal?: AbortSignal | null
  platform?: NodeJS.Platform
  graceMs?: number
  closeWaitMs?: number
  /** Standard output is read as well, not only the error output. */
  stdout?: boolean
  /** The same program, if it was started before. */
  waiting?: WaitingConverter | null
  onOutput?(chunk: Uint8Array): void
}

/** A program that runs already and waits for its arguments. */
export interface WaitingConverter {
  /** Gives it those that the program would be started with; null when it has ended. */
  take(args: readonly string[]): ChildProcess | null
  end(): void
}

export type ConverterRegistry = ReturnType<typeof createConverterRegistry>

export function createConverterRegistry(platform: NodeJS.Platform = process.platform) {
  const children = new Set<ChildProcess>()
  const folders = new Set<string>()
  return {
    children: children as ReadonlySet<ChildProcess>,
    folders: folders as ReadonlySet<string>,

    /** The function given back removes the child again. */
    addChild(child: ChildProcess): () => void {
      children.add(child)
      return () => children.delete(child)
    },
    addDir: (path: string): void => void folders.add(path),
    removeDir: (path: string): void => void folders.delete(path),

    /** Waits for nothing but the system, because the host is about to end. */
    killAll(): void {
      for (const child of children) killTree(child, platform)
      children.clear()
      for (const folder of folders) {
        try {
          rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
        } catch {
          // Still held; a later start sweeps it.
        }
      }
      folders.clear()
    },
  }
}

export function cancelledError(): Error {
  return Object.assign(new Error('The DWG conversion was cancelled.'), { code: 'CANCELLED' })
}

/**
 * Starts a program that gets its further arguments, as a list in JSON, by its standard input. It ends by itself
 * when that ends, and so with the host.
 */
export function startWaiting(
  file: string,
  args: readonly string[],
  { registry, cwd }: Pick<RunOptions, 'registry' | 'cwd'>,
): WaitingConverter {
  const child = start(file, [...args, '--ahead'], { cwd, stdio: ['pipe', 'ignore', 'pipe'] })
  child.on('close', registry.addChild(child))
  // Whoever has work for it sees that it has ended.
  for (const source of [child, child.stdin]) source?.on('error', () => {})
  return {
    take(all) {
      if (child.pid === undefined || hasEnded(child)) return null
      child.stdin?.end(JSON.stringify(all.slice(args.length)))
      return child
    },
    end() {
      if (!hasEnded(child)) killTreeSoon(child)
    },
  }
}

function start(
  file: string,
  args: readonly string[],
  options: SpawnOptions,
  platform = process.platform,
): ChildProcess {
  // A group of its own, so that the programs it starts can be ended with it.
  return spawn(file, args, { ...options, windowsHide: true, detached: platform !== 'win32' })
}

/** The arguments reach the program exactly as given; no shell ever sees them. */
export function runConverter(
  file: string,
  args: readonly string[],
  options: RunOptions,
): Promise<ConverterRun> {
  const { registry, timeout, cwd, signal, stdout = false, waiting, onOutput } = options
  const { platform = process.platform, graceMs = KILL_GRACE_MS } = options
  const { closeWaitMs = CLOSE_WAIT_MS } = options
  const run: ConverterRun = {
    code: null,
    signal: null,
    timedOut: false,
    cancelled: false,
    stuck: false,
  }
  if (signal?.aborted) return Promise.resolve({ ...run, cancelled: true })

  return new Promise((resolve) => {
    let child: ChildProcess
    try {
      const stdio: SpawnOptions['stdio'] = ['ignore', stdout ? 'pipe' : 'ignore', 'pipe']
      child = waiting?.take(args) ?? start(file, args, { cwd, stdio }, platform)
    } catch (error) {
      // Some reasons are thrown at once, such as a file that is no program of this system.
      resolve({ ...run, error: error as NodeJS.ErrnoException })
      return
    }
    const forget = registry.addChild(child)
    // Read even when nobody listens: a full pipe would stop the program.
    for (const output of [child.stdout, child.stderr])
      output?.on('data', (chunk: Uint8Array) => onOutput?.(chunk))

    let killTimer: NodeJS.Timeout | undefined
    let closeTimer: NodeJS.Timeout | undefined
    const kill = () => {
      if (closeTimer) return
      killTreeSoon(child, platform)
      closeTimer = setTimeout(() => finish({ stuck: true }), closeWaitMs)
    }
    const timeLimit = setTimeout(() => {
      if (run.cancelled) return
      run.timedOut = true
      // Windows knows no polite stop, and reaches the tree only while its top still runs.
      if (platform === 'win32') return kill()
      signalGroup(child, 'SIGTERM')
      killTimer = setTimeout(kill, graceMs)
    }, timeout)
    const cancel = () => {
      if (run.timedOut) return
      run.cancelled = true
      kill()
    }
    signal?.addEventListener('abort', cancel)

    let finished = false
    function finish(end: Partial<ConverterRun>): void {
      if (finished) return
      finished = true
      for (const timer of [timeLimit, killTimer, closeTimer]) clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
      if (end.stuck) {
        // Its pipes must not keep the host from ending.
        child.stdout?.destroy()
        child.stderr?.destroy()
        child.unref()
      } else forget()
      resolve({ ...run, ...end })
    }
    child.on('close', (code, ended) => finish({ code, signal: ended }))
    child.on('error', (error) => {
      if (child.pid === undefined) finish({ error })
    })
  })
}

/** Kills a converter and what it started, and waits until the system has done so. */
function killTree(child: ChildProcess, platform = process.platform): void {
  if (platform !== 'win32') signalGroup(child, 'SIGKILL')
  else if (!hasEnded(child)) {
    if (child.pid !== undefined)
      spawnSync(taskkillPath(), taskkillArgs(child.pid), {
        stdio: 'ignore',
        windowsHide: true,
        timeout: 5_000,
      })
    child.kill('SIGKILL')
  }
}

/** The same without waiting. */
function killTreeSoon(child: ChildProcess, platform = process.platform): void {
  if (platform !== 'win32') signalGroup(child, 'SIGKILL')
  else if (!hasEnded(child) && child.pid !== undefined) {
    const killItself = () => void child.kill('SIGKILL')
    const options = { stdio: 'ignore', windowsHide: true } as const
    const taskkill = spawn(taskkillPath(), taskkillArgs(child.pid), options)
    taskkill.on('error', killItself)
    taskkill.on('close', killItself)
  }
}

/**
 * Reaches what the program started even when itself has ended. A group without members is gone, and
 * its number isn't given out again while it has some.
 */
function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return
  try {
    process.kill(-child.pid, signal)
  } catch {
    child.kill(signal)
  }
}

const hasEnded = ({ exitCode, signalCode }: ChildProcess) =>
  exitCode !== null || signalCode !== null

const taskkillPath = () => windowsProgram('System32', 'taskkill.exe')

const taskkillArgs = (pid: number) => ['/pid', String(pid), '/T', '/F']

/** No converter can work, because the temporary folder is full or gone. */
export class TempFolderError extends Error {
  readonly code: DwgFailure = 'HOPELESS'

  constructor(folder: string, code: string) {
    const why = isFull(code) ? 'is full' : `can't be used (${code})`
    const remedy = isFull(code) ? ' Free some space there and try again.' : ''
    super(`The temporary folder ${folder} ${why}, and DWG files are converted there.${remedy}`)
  }
}

/** Less than this is left where a program could not write any further. */
const ROOM_BYTES = 65_536

/** Programs seldom tell why they wrote nothing, or only a part. */
async function throwIfFull(folder: string, tmpRoot: string): Promise<void> {
  const room = writeFile(join(folder, 'room'), new Uint8Array(ROOM_BYTES))
  const code = await room.then(() => '', diskCode)
  if (isFull(code)) throw new TempFolderError(tmpRoot, code)
}

/** Gives `work` a new folder that only this user can read, and removes it whatever happens. */
export async function inTempFolder<Result>(
  {
    registry,
    tmpRoot,
    prefix,
  }: { registry: ConverterRegistry; tmpRoot: string; prefix: TempPrefix },
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = await mkdtemp(join(tmpRoot, prefix)).catch((error) => {
    throw new TempFolderError(tmpRoot, diskCode(error))
  })
  registry.addDir(folder)
  try {
    return await work(folder)
  } catch (error) {
    await throwIfFull(folder, tmpRoot)
    throw error
  } finally {
    // A converter on Windows may hold its files a moment longer. What can't be removed is swept later.
    const patience = { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }
    await rm(folder, patience).catch(() => {})
    registry.removeDir(folder)
  }
}

/** Removes the folders that a host left behind which was killed. Gives their names. */
export async function sweepConverterTemp(
  root: string,
  { minAgeMs = SWEEP_MIN_AGE_MS, now = Date.now() } = {},
): Promise<string[]> {
  const removed: string[] = []
  const entries = await readdir(root, { withFileTypes: true }).catch(() => [])
  for (const entry of entries) {
    if (!entry.isDirectory() || !CONVERTER_TEMP.test(entry.name)) continue
    const path = join(root, entry.name)
    try {
      const found = await lstat(path)
      if (!found.isDirectory() || now - found.mtimeMs < minAgeMs) continue
      await rm(path, { recursive: true, force: true })
      removed.push(entry.name)
    } catch {
      // In use or not ours.
    }
  }
  return removed
}
