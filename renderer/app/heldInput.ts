/**
 * What is typed or done on the canvas while a large edit is worked out or its picture built, or before a command can
 * begin. It waits, and is then done in its order, as if the hand had: the events themselves are sent again. Looking
 * around doesn't wait as long as nothing else does. Input anywhere else in the window doesn't, either; whatever is
 * held then comes first.
 */
import { isForMac } from '../../src/core/commandLine/shortcutKey.ts'
import { MIDDLE } from '../viewport/mouseButtons.ts'
import { typesCharacter, worksAnywhere } from './commands/keys.ts'

/** What a press, a drag or a turn of the wheel on the canvas consists of. */
const ON_CANVAS = ['pointerdown', 'pointermove', 'pointerup', 'dblclick', 'wheel'] as const
/** Alone they do nothing, and the key that follows says that they are down. */
const MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta']

interface Wait {
  readonly canvas: HTMLElement
  /** The command line: what is typed over the drawing arrives there. */
  readonly box: HTMLInputElement
  isBusy(): boolean
  /** Ends what input waits for, now. */
  finish(): void
  /** For when something else in the window is used: what it goes by must be there, but not the picture. */
  catchUp(): void
  /** No change of the drawing is under way: saving or leaving it needn't wait. */
  isDrawingWhole(): boolean
  /** Has the pointer mean what now lies under it. */
  renewPointer(): void
}

export class HeldInput {
  private readonly held: Event[] = []
  private readonly wait: Wait
  private isSending = false

  constructor(wait: Wait) {
    this.wait = wait
    const options = { capture: true, passive: false }
    // As late as can be: what closes when something else is used, such as a menu, hears of that at once.
    for (const type of ON_CANVAS) {
      wait.canvas.addEventListener(type, (event) => this.onCanvas(event), options)
    }
    for (const type of ['keydown', 'keyup'] as const) {
      document.addEventListener(type, (event) => this.onKey(event), options)
    }
    addEventListener('pointerdown', (event) => this.onPress(event), options)
    // The canvas still shows the place that was clicked.
    addEventListener('resize', () => this.settle())
  }

  /** For when what was to come has come to an end. Who has asked to save meanwhile still wants that. */
  drop(): void {
    const kept = this.held.filter(
      (event) => event.type === 'keydown' && worksAnywhere(event as KeyboardEvent),
    )
    this.held.splice(0, Infinity, ...kept)
  }

  /** Has done now what is held: it was meant for what is about to be left, saved or asked about. */
  settle(): void {
    while (this.held.length && !this.isSending) {
      this.wait.finish()
      this.release()
    }
  }

  /** Sends what is held again, until something of it has to be waited for. */
  release(): void {
    if (!this.held.length || this.isSending || this.wait.isBusy()) return
    // Nothing typed before a question appeared is an answer to it.
    if (document.querySelector('dialog[open]')) this.drop()
    this.isSending = true
    try {
      this.wait.renewPointer()
      while (this.held.length && !this.wait.isBusy()) sendAgain(this.held.shift()!)
    } finally {
      this.isSending = false
    }
  }

  private get holds(): boolean {
    return this.held.length > 0 || this.wait.isBusy()
  }

  private passes(event: KeyboardEvent): boolean {
    return this.wait.isDrawingWhole() && worksAnywhere(event)
  }

  private onCanvas(event: Event): void {
    if (!event.isTrusted || !this.holds) return
    if (this.held.length || !looksAround(event as PointerEvent)) this.hold(event)
  }

  private onPress({ target }: PointerEvent): void {
    if (!this.holds || target === this.wait.canvas || (target as Element).closest('#toast')) return
    this.settle()
    this.wait.catchUp()
  }

  private onKey(event: KeyboardEvent): void {
    if (this.isSending || event.isComposing || !this.holds) return
    if (MODIFIERS.includes(event.key) || isForMac(event, navigator.userAgent)) return
    // The key was pressed before.
    if (!this.held.length && (event.type === 'keyup' || this.passes(event))) return
    const { canvas, box } = this.wait
    const isForDrawing = [canvas, box, document.body].includes(event.target as HTMLElement)
    if (!isForDrawing || document.querySelector('dialog[open]')) return
    event.preventDefault()
    this.hold(event)
  }

  private hold(event: Event): void {
    event.stopImmediatePropagation()
    if (event.type === 'wheel') event.preventDefault()
    this.held.push(event)
  }
}

/** Moves the pointer or the view, and changes nothing else. */
function looksAround({ type, button }: PointerEvent): boolean {
  return type === 'wheel' || type === 'pointermove' || button === MIDDLE
}

/** What the browser does with keys that nobody takes. */
const EDITING: Readonly<Record<string, string>> = {
  Backspace: 'delete',
  Delete: 'forwardDelete',
  Enter: 'insertParagraph',
}

function sendAgain(event: Event): void {
  if (!(event instanceof KeyboardEvent)) {
    const Same = event.constructor as typeof PointerEvent
    event.target?.dispatchEvent(new Same(event.type, event))
    return
  }
  const { type, key, ctrlKey, metaKey, altKey } = event
  const isTaken = !document.activeElement?.dispatchEvent(new KeyboardEvent(type, event))
  if (isTaken || type === 'keyup') return
  if (typesCharacter(event)) typeText(key)
  else if (ctrlKey || metaKey || altKey) return
  else if (Object.hasOwn(EDITING, key)) document.execCommand(EDITING[key])
}

/** The page changes text at a script's command without announcing it, which whoever undoes it goes by. */
function typeText(data: string): void {
  const announced = { inputType: 'insertText', data, bubbles: true, cancelable: true }
  const isTaken = !document.activeElement?.dispatchEvent(new InputEvent('beforeinput', announced))
  if (!isTaken) document.execCommand('insertText', false, data)
}
