/**
 * One copy of the program for one user-data folder. The first copy listens on a private socket; a
 * later one hands over what it was started with and ends.
 */
import { createHash } from 'node:crypto'
import { mkdir, open, rm, stat } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/** What a refused copy hands over. */
export interface SecondCopy {
  argv: string[]
  cwd: string
  additionalData: unknown
}

export interface InstanceLock {
  /** The end has begun: copies started from now on wait for it instead of handing over. */
  letWait(): void
  release(): Promise<void>
}

/** Between two looks whether the way is free. */
const PAUSE_MS = 50
/** A running copy answers at once; one that stays silent this long hangs. */
const ANSWER_MS = 5000
/** A copy that takes over a dead one's place needs far less than this. */
const TAKEOVER_MS = 5000
/** System calls refuse longer socket addresses. */
const LONGEST_ADDRESS = 100

/** Ends what a copy hands over. Closing its half of the line would close all of it on Windows. */
const END = '\n'

/** Where a copy may listen. It takes the first of these places that can hold a socket: not every home folder can. */
function addressesFor(folder: string): string[] {
  const name = `quillmere-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return [`\\\\.\\pipe\\${name}`]
  const runtime = process.env.XDG_RUNTIME_DIR || `/run/user/${process.getuid?.()}`
  return [
    join(folder, 'instance.sock'),
    join(runtime, `${name}.sock`),
    join(homedir(), `.${name}.sock`),
  ].filter((address) => Buffer.byteLength(address) <= LONGEST_ADDRESS)
}

/** The lock, or null when another copy holds it: that one has taken over `mine` then. */
export async function requestInstanceLock(
  folder: string,
  mine: SecondCopy,
  onSecondCopy: (other: SecondCopy) => void,
): Promise<InstanceLock | null> {
  // What a user works on is nobody else's to read.
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const addresses = addressesFor(folder)
  const guard = join(folder, 'instance.starting')

  for (; ; await sleep(PAUSE_MS)) {
    const answer = await handOver(addresses, mine)
    if (answer === 'taken') return null
    if (answer === 'ending') continue
    // Nobody answers: a dead copy may have left its socket. Only one of several starting copies
    // may clear it away, or the second would clear the first one's new socket.
    if (!(await claim(guard))) continue
    try {
      const late = await handOver(addresses, mine)
      if (late === 'taken') return null
      if (late) continue
      let isEnding = false
      const server = await listenAtFirst(addresses, (text) => {
        if (isEnding) return 'ending'
        try {
          onSecondCopy(JSON.parse(text))
        } catch {
          // Whoever sent this is no copy of the program.
        }
        return 'taken'
      })
      return {
        letWait() {
          isEnding = true
        },
        release: () => new Promise((resolve) => server.close(() => resolve())),
      }
    } finally {
      await rm(guard, { force: true })
    }
  }
}

async function claim(guard: string): Promise<boolean> {
  try {
    await (await open(guard, 'wx')).close()
    return true
  } catch (error) {
    if ((error as { code?: string }).code !== 'EEXIST') throw error
    const found = await stat(guard).catch(() => null)
    // A clock that was wrong may have dated it in the future.
    if (found && Math.abs(Date.now() - found.mtimeMs) > TAKEOVER_MS)
      await rm(guard, { force: true })
    return false
  }
}

type Answer = 'taken' | 'ending'

async function listenAtFirst(
  addresses: readonly string[],
  answer: (text: string) => Answer,
): Promise<Server> {
  let failure: unknown
  for (const address of addresses) {
    try {
      if (process.platform !== 'win32') await rm(address, { force: true })
      return await listen(address, answer)
    } catch (error) {
      failure ??= error
    }
  }
  throw failure
}

function listen(address: string, answer: (text: string) => Answer): Promise<Server> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      let text = ''
      socket.setEncoding('utf8')
      socket.on('error', () => {})
      socket.on('data', (part) => {
        text += part
        if (text.endsWith(END)) socket.end(answer(text))
      })
    })
    server.once('error', reject)
    server.listen(address, () => resolve(server))
  })
}

/** What the running copy says to `mine`; '' when there is none. */
async function handOver(addresses: readonly string[], mine: SecondCopy): Promise<string> {
  for (const address of addresses) {
    const answer = await handOverAt(address, mine)
    if (answer) return answer
  }
  return ''
}

function handOverAt(address: string, mine: SecondCopy): Promise<string> {
  return new Promise((resolve, reject) => {
    const socket = connect(address)
    let answer = ''
    socket.setTimeout(ANSWER_MS, () => {
      socket.destroy()
      reject(new Error('Quillmere is already running but does not answer. End it and start again.'))
    })
    socket.on('connect', () => socket.write(JSON.stringify(mine) + END))
    socket.on('data', (part) => {
      answer += part
    })
    socket.on('error', () => resolve(''))
    socket.on('close', () => resolve(answer))
  })
}
