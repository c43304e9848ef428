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

function addressFor(folder: string): string {
  const name = `quillmere-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const inside = join(folder, 'instance.sock')
  return Buffer.byteLength(inside) <= LONGEST_ADDRESS ? inside : join(homedir(), `.${name}.sock`)
}

/** The lock, or null when another copy holds it: that one has taken over `mine` then. */
export async function requestInstanceLock(
  folder: string,
  mine: SecondCopy,
  onSecondCopy: (other: SecondCopy) => void,
): Promise<InstanceLock | null> {
  // What a user works on is nobody else's to read.
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const address = addressFor(folder)
  const guard = join(folder, 'instance.starting')

  for (; ; await sleep(PAUSE_MS)) {
    const answer = await handOver(address, mine)
    if (answer === 'taken') return null
    if (answer === 'ending') continue
    // Nobody answers: a dead copy may have left its socket. Only one of several starting copies
    // may clear it away, or the second would clear the first one's new socket.
    if (!(await claim(guard))) continue
    try {
      const late = await handOver(address, mine)
      if (late === 'taken') return null
      if (late) continue
      if (process.platform !== 'win32') await rm(address, { force: true })
      let isEnding = false
      const server = await listen(address, (text) => {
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
    if (found && Date.now() - found.mtimeMs > TAKEOVER_MS) await rm(guard, { force: true })
    return false
  }
}

type Answer = 'taken' | 'ending'

function listen(address: string, answer: (text: string) => Answer): Promise<Server> {
  return new Promise((resolve, reject) => {
    const server = createServer({ allowHalfOpen: true }, (socket) => {
      let text = ''
      socket.setEncoding('utf8')
      socket.on('error', () => {})
      socket.on('data', (part) => {
        text += part
      })
      socket.on('end', () => socket.end(answer(text)))
    })
    server.once('error', reject)
    server.listen(address, () => resolve(server))
  })
}

/** What the running copy says to `mine`; '' when there is none. */
function handOver(address: string, mine: SecondCopy): Promise<string> {
  return new Promise((resolve, reject) => {
    const socket = connect(address)
    let answer = ''
    socket.setTimeout(ANSWER_MS, () => {
      socket.destroy()
      reject(new Error('Quillmere is already running but does not answer. End it and start again.'))
    })
    socket.on('connect', () => socket.end(JSON.stringify(mine)))
    socket.on('data', (part) => {
      answer += part
    })
    socket.on('error', () => resolve(''))
    socket.on('close', () => resolve(answer))
  })
}
