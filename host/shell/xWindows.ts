/**
 * What the browser can't do with windows, on desktops that speak the X11 protocol. The program's window has its title
 * from the start. Dialogs of helper programs stay above it: they are told which window they belong to, which neither
 * these programs nor the usual tools can do.
 */
import { readFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/** Numbers that the protocol itself gives to these names. */
const CARDINAL = 6
const WINDOW = 33
const WM_TRANSIENT_FOR = 68

/** Desktops heed this at once; what a program wishes for itself may have to wait. */
const FOR_THE_USER = 2

const LOOK_AGAIN_MS = 100
/** Sooner than anybody can read. */
const NAME_AT_ONCE_MS = 20

/**
 * Puts the dialog of a program that this one has started above the window of the process `owner`, and gives it the
 * keys when they come to that window, until `signal` says that it is answered. Where that can't be done, the two
 * stay as they are.
 */
export async function keepDialogAbove(owner: number, signal: AbortSignal): Promise<void> {
  const display = await openDisplay().catch(() => null)
  if (!display) return
  try {
    const windowList = await display.atom('_NET_CLIENT_LIST')
    const processOf = await display.atom('_NET_WM_PID')
    const toFront = await display.atom('_NET_ACTIVE_WINDOW')
    let parent = 0
    for (; !signal.aborted; await sleep(LOOK_AGAIN_MS)) {
      // Desktops give the keys to the window when a question of the dialog itself closes.
      if (parent && (await display.focused()) !== parent) continue
      let below = 0
      let above = 0
      for (const window of await display.numbers(display.root, windowList, WINDOW)) {
        const [id] = await display.numbers(window, processOf, CARDINAL)
        if (id === owner) below ||= window
        else if (parentOf(id) === process.pid) above = window
      }
      if (!above || !below || signal.aborted) continue
      if (parent) await display.ask(above, toFront, FOR_THE_USER)
      else await display.setWindow(above, WM_TRANSIENT_FOR, below)
      parent = below
    }
  } catch {
    // The display has gone, and the dialog with it.
  } finally {
    display.close()
  }
}

/**
 * Gives the window that a program started by this one shows under the name `made` its `title` at once, until `signal`
 * says that it has one: the browser makes up a name of the address and keeps it until the page is there.
 */
export async function nameWindow(made: string, title: string, signal: AbortSignal): Promise<void> {
  const display = await openDisplay().catch(() => null)
  if (!display) return
  try {
    const windowList = await display.atom('_NET_CLIENT_LIST')
    const processOf = await display.atom('_NET_WM_PID')
    const name = await display.atom('_NET_WM_NAME')
    const text = await display.atom('UTF8_STRING')
    for (; !signal.aborted; await sleep(NAME_AT_ONCE_MS))
      for (const window of await display.numbers(display.root, windowList, WINDOW)) {
        if ((await display.text(window, name, text)) !== made) continue
        const [id] = await display.numbers(window, processOf, CARDINAL)
        if (parentOf(id) !== process.pid) continue
        return await display.setText(window, name, text, title)
      }
  } catch {
    // The display has gone, and the window with it.
  } finally {
    display.close()
  }
}

/** Whether the keys go to the window of the process `owner`, now or in a moment; false where that can't be told. */
export async function getsKeys(owner: number): Promise<boolean> {
  const display = await openDisplay().catch(() => null)
  if (!display) return false
  try {
    const processOf = await display.atom('_NET_WM_PID')
    for (let looks = 0; looks < 10; looks++) {
      const [id] = await display.numbers(await display.focused(), processOf, CARDINAL)
      if (id === owner) return true
      await sleep(LOOK_AGAIN_MS)
    }
  } catch {
    // The display has gone, and the window with it.
  } finally {
    display.close()
  }
  return false
}

/** Whether the display that DISPLAY names is there and lets this user in. */
export async function displayAnswers(): Promise<boolean> {
  const display = await openDisplay().catch(() => null)
  display?.close()
  return display !== null
}

function parentOf(id: number | undefined): number {
  try {
    // The name of the program, in brackets, may hold anything.
    const state = readFileSync(`/proc/${id}/stat`, 'utf8').replace(/^.*\)/s, '')
    return Number(state.split(' ')[2])
  } catch {
    return 0
  }
}

/** The display of the environment: ":0" of this machine, or "host:10.0" over the network. */
async function openDisplay(environment = process.env) {
  const [, host, number] = /^(.*):(\d+)(?:\.\d+)?$/.exec(environment.DISPLAY ?? '') ?? []
  if (!number) throw new Error('no display')
  const isLocal = !host || host === 'unix'
  const socket = isLocal
    ? connect(`/tmp/.X11-unix/X${number}`)
    : connect(6000 + Number(number), host)
  const input = reader(socket)

  const name = 'MIT-MAGIC-COOKIE-1'
  const cookie = cookieFor(number, name, environment)
  const greeting = Buffer.alloc(12)
  greeting.write('l')
  greeting.writeUInt16LE(11, 2)
  greeting.writeUInt16LE(cookie.length && name.length, 6)
  greeting.writeUInt16LE(cookie.length, 8)
  socket.write(Buffer.concat([greeting, padded(cookie.length ? name : ''), padded(cookie)]))
  const answer = await input.take(8)
  const screens = await input.take(answer.readUInt16LE(6) * 4)
  if (answer[0] !== 1) {
    socket.destroy()
    throw new Error('the display refuses')
  }
  // The first screen follows the vendor's name and the formats of pictures.
  const root = screens.readUInt32LE(32 + padding(screens.readUInt16LE(16)) + screens[21] * 8)

  let sent = 0
  const send = (operation: number, detail: number, body: Buffer) => {
    const head = Buffer.from([operation, detail, 0, 0])
    head.writeUInt16LE(1 + body.length / 4, 2)
    socket.write(Buffer.concat([head, body]))
    sent = (sent + 1) & 0xffff
  }
  /** The answer to what was sent last; null when it was an error, such as for a window that has closed. */
  const received = async (): Promise<Buffer | null> => {
    for (;;) {
      const packet = await input.take(32)
      const more = packet[0] === 1 ? await input.take(packet.readUInt32LE(4) * 4) : []
      if (packet[0] <= 1 && packet.readUInt16LE(2) === sent)
        return packet[0] === 1 ? Buffer.concat([packet, Buffer.from(more)]) : null
    }
  }

  return {
    root,
    async atom(name: string): Promise<number> {
      send(16, 0, Buffer.concat([words(name.length), padded(name)]))
      return (await received())?.readUInt32LE(8) ?? 0
    },
    /** A property that is a list of numbers; empty when the window has none. */
    async numbers(window: number, property: number, type: number): Promise<number[]> {
      send(20, 0, words(window, property, type, 0, 0xffff))
      const answer = await received()
      if (answer?.[1] !== 32) return []
      return Array.from({ length: answer.readUInt32LE(16) }, (_, i) =>
        answer.readUInt32LE(32 + 4 * i),
      )
    },
    async text(window: number, property: number, type: number): Promise<string> {
      send(20, 0, words(window, property, type, 0, 0xffff))
      const answer = await received()
      return answer?.[1] === 8 ? answer.toString('utf8', 32, 32 + answer.readUInt32LE(16)) : ''
    },
    async setText(window: number, property: number, type: number, text: string): Promise<void> {
      const value = Buffer.from(text)
      const head = words(window, property, type, 8, value.length)
      send(18, 0, Buffer.concat([head, padded(value)]))
      await this.focused()
    },
    async setWindow(window: number, property: number, value: number): Promise<void> {
      send(18, 0, words(window, property, WINDOW, 32, 1, value))
      // Any question: its answer says that the display has taken in what came before.
      await this.focused()
    },
    /** Asks the desktop to do something with a window. */
    async ask(window: number, message: number, value: number): Promise<void> {
      const [clientMessage, toWindowManager] = [33 | (32 << 8), 0x180000]
      const event = words(clientMessage, window, message, value, 0, 0, 0, 0)
      send(25, 0, Buffer.concat([words(this.root, toWindowManager), event]))
      await this.focused()
    },
    /** The window that gets the keys. */
    async focused(): Promise<number> {
      send(43, 0, words())
      return (await received())?.readUInt32LE(8) ?? 0
    },
    close: () => socket.destroy(),
  }
}

/** What lets this user's programs onto the display; empty when it asks for nothing. */
function cookieFor(display: string, kind: string, environment: NodeJS.ProcessEnv): Buffer {
  const none = Buffer.alloc(0)
  let file = none
  try {
    file = readFileSync(environment.XAUTHORITY || join(homedir(), '.Xauthority'))
  } catch {
    return none
  }
  let found = none
  for (let at = 0; at < file.length; ) {
    at += 2
    const [address, number, name, value] = [0, 1, 2, 3].map(() => {
      const from = at + 2
      at = from + file.readUInt16BE(at)
      return file.subarray(from, at)
    })
    if (String(name) !== kind || (number.length && String(number) !== display)) continue
    if (String(address) === hostname()) return value
    found = value
  }
  return found
}

const padding = (length: number) => Math.ceil(length / 4) * 4

function padded(content: string | Buffer): Buffer {
  const bytes = Buffer.from(content as string)
  return Buffer.concat([bytes], padding(bytes.length))
}

function words(...numbers: number[]): Buffer {
  return Buffer.from(Uint32Array.from(numbers).buffer)
}

/** Takes so many bytes off a connection at a time. */
function reader(socket: Socket) {
  let waiting = Buffer.alloc(0)
  let look = () => {}
  let failure: Error | null = null
  socket.on('data', (part) => {
    waiting = Buffer.concat([waiting, part])
    look()
  })
  const fail = (error?: Error | boolean) => {
    failure ??= error instanceof Error ? error : new Error('the display has gone')
    look()
  }
  socket.on('error', fail)
  socket.on('close', fail)
  return {
    take: (length: number) =>
      new Promise<Buffer>((resolve, reject) => {
        look = () => {
          if (waiting.length >= length) {
            resolve(waiting.subarray(0, length))
            waiting = waiting.subarray(length)
          } else if (failure) reject(failure)
          else return
          look = () => {}
        }
        look()
      }),
  }
}
