/**
 * The keys of the window: shortcuts run commands, Escape, Enter and Space go to the tool, and whatever
 * else is typed over the drawing starts a line on the command line.
 */
import { shortcutKey } from '../../../src/core/commandLine/shortcutKey.ts'
import { followTyping } from '../../dialogs/typing.ts'
import { LEFT, RIGHT } from '../../viewport/mouseButtons.ts'
import type { AppHost } from '../host.ts'
import { isIdle, takeLine } from './commandLine.ts'
import { bringKeyboardHome, takesText } from './keyboardHome.ts'

/** These run even while a field is being typed in; its own editing keys stay its own. */
const WHILE_TYPING = /^(Ctrl\+[SONWFP]|Ctrl\+(Shift\+)?Tab|Ctrl\+F4|F\d+)$/

/** The commands that a key held down goes on with; the others it runs once. */
const REPEATED = /^(undo|redo|nexttab|previoustab)$/

/** The key saves, opens, leaves or switches something: it means the same whatever else goes on. */
export function worksAnywhere(event: KeyboardEvent): boolean {
  return WHILE_TYPING.test(shortcutOf(event))
}

/** How a command writes its key, such as "Ctrl+Shift+C". */
function shortcutOf(event: KeyboardEvent): string {
  const { ctrlKey, metaKey, shiftKey } = event
  const name = shortcutKey(event)
  // A function key is the same with and without Shift.
  if (!ctrlKey && !metaKey) return /^F\d+$/.test(name) ? name : ''
  return `Ctrl+${shiftKey ? 'Shift+' : ''}${name}`
}

const isMac = () => navigator.userAgent.includes('Mac OS')

/** A Mac types many characters with its Alt key, such as the German @; elsewhere Alt makes none. */
export function typesCharacter({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return key.length === 1 && !ctrlKey && !metaKey && (!altKey || isMac())
}

/** Who clears a line with keys may press one too many. Pressed later than this, it is meant for the objects selected. */
const MENDING_MS = 1500

/** The large key that a Mac calls "delete" is Backspace, and its laptops have no other. */
const erases = (key: string) => key === 'Delete' || (key === 'Backspace' && isMac())

export function bindKeys(app: AppHost, box: HTMLInputElement): void {
  const { canvas } = app.vp
  bringKeyboardHome(canvas, box)
  // First of all, since panels keep keys to themselves.
  document.addEventListener('keydown', selectNoPage, true)
  document.addEventListener('keydown', (event) => enterOnce(event, canvas), true)
  document.addEventListener('keydown', answerSeen, true)
  followTyping({
    goesOn: () => !isIdle(app) || isTypedIn(document.activeElement ?? box, box),
    belongsHere: () => Boolean(app.session.draft || (!isIdle(app) && box.value.trim())),
  })
  let mendedAt = Number.NEGATIVE_INFINITY
  box.addEventListener('input', ({ timeStamp }) => {
    mendedAt = timeStamp
  })
  document.addEventListener('keydown', (event) => {
    if (document.querySelector('dialog[open]') || event.isComposing) return
    const focused = event.target as HTMLElement
    const isTyping = isTypedIn(focused, box)
    const shortcut = shortcutOf(event)
    const command = app.commands.withKey(shortcut)
    if (command && (!isTyping || WHILE_TYPING.test(shortcut)) && !isForPage(shortcut, focused)) {
      event.preventDefault()
      if (event.repeat && !REPEATED.test(command.id)) return
      if (isTyping && shortcut.startsWith('Ctrl+')) takeIn(focused)
      mendedAt = Number.NEGATIVE_INFINITY
      app.commands.run(command)
    } else if (
      event.key === 'Delete' &&
      focused === box &&
      event.timeStamp - mendedAt < MENDING_MS
    ) {
      // The line may be empty by now.
    } else if (typesCharacter(event) || (!event.ctrlKey && !event.metaKey && !event.altKey)) {
      typed(app, box, event, isTyping)
    }
  })
  canvas.addEventListener('pointerdown', (event) => answerWithButton(app, box, event), true)
  // After the tool has seen the click, so that its next question shows.
  canvas.addEventListener('pointerup', () => setTimeout(() => app.refreshPrompt()))
}

/** A list answers letters with another choice. An empty command line leaves its keys to the drawing. */
function isTypedIn(focused: Element, box: HTMLInputElement): boolean {
  return focused === box ? box.value.trim() !== '' : takesText(focused) || focused.matches('select')
}

/** A right click enters the line begun, as Enter does; a point clicked for a command takes the place of one typed. */
function answerWithButton(app: AppHost, box: HTMLInputElement, event: PointerEvent): void {
  if (!box.value.trim()) return
  const { canvas } = app.vp
  if (event.button === RIGHT) {
    event.stopImmediatePropagation()
    canvas.focus({ preventScroll: true })
    canvas.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
  } else if (event.button === LEFT && !isIdle(app) && !app.vp.panTool) box.value = ''
}

/**
 * Left to the browser, Ctrl+A in a dialog or panel would select the text of the whole window, which stays
 * selected and is then what Ctrl+C copies instead of objects. In a dialog it selects what that says.
 */
function selectNoPage(event: KeyboardEvent): void {
  const focused = event.target as HTMLElement
  if (shortcutOf(event) !== 'Ctrl+A' || takesText(focused)) return
  event.preventDefault()
  const dialog = focused.closest('dialog') ?? document.querySelector('dialog[open]')
  if (dialog) getSelection()?.selectAllChildren(dialog)
}

/** Where Enter went down: perhaps in a text that has gone since, with its drawing. */
let enteredAt: WeakRef<EventTarget> | null = null

/** Held down a little long, Enter would also answer what it has just brought up: a question, a dialog or a text. */
function enterOnce(event: KeyboardEvent, canvas: HTMLElement): void {
  const { key, repeat, target } = event
  if (key !== 'Enter') return
  if (!repeat) enteredAt = target && new WeakRef(target)
  else if (target !== enteredAt?.deref() || target === canvas) {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
}

/** A line is being typed at a dialog that has no field for it. */
let isBlind = false

/** Whoever types on while a dialog comes up hasn't read it yet: the Enter of that line is no answer. */
function answerSeen(event: KeyboardEvent): void {
  const { key, target } = event
  const focused = target as HTMLElement
  const isWaiting = isBlind && key === 'Enter'
  isBlind =
    typesCharacter(event) &&
    key !== ' ' &&
    focused.closest('dialog') !== null &&
    !takesText(focused) &&
    !focused.matches('select, [role=listbox]')
  if (!isWaiting || !focused.closest('dialog')) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** What was typed into a field belongs to the drawing that is about to be saved or left. */
function takeIn(field: HTMLElement): void {
  field.blur()
  field.focus()
}

/** Some keys keep a meaning of their own: copying text that is selected, pasting some, renaming a layer. */
function isForPage(shortcut: string, focused: HTMLElement): boolean {
  if (shortcut === 'Ctrl+C') return String(getSelection() ?? '') !== ''
  if (shortcut === 'Ctrl+V') return takesText(focused)
  return shortcut === 'F2' && focused.closest('#layers') !== null
}

function typed(app: AppHost, box: HTMLInputElement, event: KeyboardEvent, isTyping: boolean): void {
  const { key } = event
  const { tool } = app
  const { canvas } = app.vp
  const focused = event.target as HTMLElement
  if (key === 'Escape' && app.historyView.open) {
    app.toggleHistory(false)
    return
  }
  if (isTyping || (focused === box && key === 'Backspace')) return
  // Held down to clear the line, a key doesn't go on to erase objects.
  if (event.repeat && key !== 'Escape') return
  // A control reached with the keyboard is worked with these.
  const isControl =
    focused !== box && focused.closest('button, input, a, summary, [role], [tabindex="0"]')
  if (isControl && (key === 'Enter' || key === ' ')) return
  const isForLine = key === 'ArrowUp' || (key === 'Tab' && !event.shiftKey && box.value.trim())
  if (key === 'Escape') {
    box.value = ''
    if (!tool?.key?.({ key })) tool?.cancel?.()
  } else if (key === 'Enter') app.submit(takeLine(box))
  else if (isForLine && focused === canvas) {
    box.focus()
    box.dispatchEvent(new KeyboardEvent(event.type, event))
  } else if (key === 'Backspace' && box.value) {
    // The line begun is mended first.
    box.focus()
    return
  } else if (erases(key)) {
    if (app.toolId !== 'select') return
    app.deleteSelection()
  } else if (key === 'Tab' && !isIdle(app) && (focused === canvas || focused === box)) {
    // On a button, the Enter that is to end the command would press that.
  } else if (key.length > 1) return
  else if (key === ' ' && !box.value.trim()) {
    // No line begins with a blank: held down, Space lets the hand move the view.
    box.value = ''
    canvas.focus({ preventScroll: true })
    tool?.key?.({ key })
  } else {
    // The character itself arrives in the box, which now has the focus.
    box.focus()
    return
  }
  event.preventDefault()
  // What it snapped to may be gone.
  app.vp.renewPointer()
  app.refreshPrompt()
}
