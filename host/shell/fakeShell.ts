/** A desktop without a desktop: tests play the user's part and see what the host asked for. */
import type { HostEvents } from '../../src/api/contract.ts'
import type { Dialogs, Shell, ShellWindow, WindowOptions } from './shell.ts'

/** Dialogs that a test answers. An answer given before its dialog waits for it. */
export class ScriptedDialogs implements Dialogs {
  /** Every dialog shown so far, with its options. */
  readonly shown: { kind: keyof Dialogs; options: unknown }[] = []
  private readonly answers: unknown[] = []

  /** Answers the next dialog: paths, a path, null for Cancel, or true for the second choice. */
  answerNext(answer: unknown): void {
    this.answers.push(answer)
  }

  private show(kind: keyof Dialogs, options: unknown): unknown {
    this.shown.push({ kind, options })
    if (!this.answers.length) throw new Error(`no answer for the dialog ${kind}`)
    return this.answers.shift()
  }

  openFiles: Dialogs['openFiles'] = async (options) => this.show('openFiles', options) as string[]
  saveFile: Dialogs['saveFile'] = async (options) => this.show('saveFile', options) as string
  openFolder: Dialogs['openFolder'] = async (options) => this.show('openFolder', options) as string
  confirm: Dialogs['confirm'] = async (options) => this.show('confirm', options) === true
  inform: Dialogs['inform'] = async (options) => {
    this.shown.push({ kind: 'inform', options })
  }
}

export class FakeShell implements Shell {
  readonly dialogs = new ScriptedDialogs()
  readonly sent: { event: keyof HostEvents; data: unknown }[] = []
  /** Items shown, addresses opened, titles set and so on, in order. */
  readonly done: string[] = []
  /** What the host gave the window: call it as the desktop would. */
  options: WindowOptions | null = null
  text = ''

  clipboard = {
    writeText: async (text: string) => {
      this.text = text
    },
    readText: async () => this.text,
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    this.options = options
    const origin = 'http://quillmere.localhost:1'
    return {
      origin,
      startUrl: origin + options.startPath,
      load: async () => {},
      send: (event, data) => this.sent.push({ event, data }),
      setTitle: async (title) => void this.done.push(`title ${title}`),
      bringToFront: async () => void this.done.push('front'),
      close: async () => options.closed(),
    }
  }

  /** Calls an operation as the window's own page does. */
  async request(operation: string, ...args: unknown[]): Promise<unknown> {
    const senderUrl = `http://quillmere.localhost:1${this.options?.startPath}`
    return this.options?.request({ senderUrl, fromWindow: true, operation, args })
  }

  print = async (pdf: Uint8Array) => void this.done.push(`print ${pdf.length} bytes`)
  showItem = async (path: string) => void this.done.push(`show ${path}`)
  openAddress = async (address: string) => void this.done.push(`open ${address}`)
  dispose = async () => void this.done.push('dispose')
}
