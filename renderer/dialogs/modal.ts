/**
 * The window's one dialog. A dialog asked for while another shows comes on top of it, because it may
 * be a question of that other dialog's own work; the one beneath comes back afterwards as it was.
 */
import { asking } from './asking.ts'
import { type Child, el } from './element.ts'
import { ABOVE_0, numberField, numberIn } from './numberField.ts'
import { lowerToast, raiseToast, toast } from './toast.ts'

/** A button ends the dialog with its value; null stands for cancelling. */
export interface DialogButton<Value> {
  label: string
  value: Value
  /** The one that Enter presses when no field has the focus. */
  primary?: boolean
}

export interface DecoratedDialog {
  dialog: HTMLDialogElement
  titleEl: HTMLElement
  title: string
}

interface Shown {
  content: Node[]
  answer(value: unknown): void
  help: string | null
  focus: HTMLElement | null
}

let decorate: ((shown: DecoratedDialog) => void) | null = null
const shown: Shown[] = []

const dialogElement = () => document.getElementById('dlg') as HTMLDialogElement

/** Installs what adds something to every dialog before it shows, such as its help button. */
export function setDialogDecorator(decorator: (shown: DecoratedDialog) => void): void {
  decorate = decorator
}

/** Shows a dialog and answers the value of the button pressed, or null for Escape. */
export function modal<Value = true>(
  title: string,
  body: Child,
  buttons: readonly DialogButton<Value>[] = [{ label: 'OK', value: true as Value, primary: true }],
): Promise<Value | null> {
  const dialog = dialogElement()
  // The browser can close the element, and reports it later.
  if (!dialog.open && shown.length) settle(null)
  setAside(dialog)

  const question = new Promise<Value | null>((resolve) => {
    const titleEl = el('h2', { text: title })
    const row = buttons.map(({ label, value, primary }) =>
      el('button', {
        type: 'button',
        class: primary ? 'primary' : null,
        text: label,
        onclick: () => {
          dialog.close()
          settle(value)
        },
      }),
    )
    const content = [
      titleEl,
      el('div', { class: 'body', onkeydown: answerOnEnter }, body),
      el('div', { class: 'buttons' }, row),
    ]
    dialog.removeAttribute('data-help')
    dialog.replaceChildren(...content)
    try {
      decorate?.({ dialog, titleEl, title: title || '' })
    } catch {
      // The dialog matters more than its decoration.
    }
    const answer = (value: unknown) => resolve(value as Value | null)
    shown.push({ content, answer, help: null, focus: null })
    // Left to the browser, the answer would come later than the dialog goes, and what is asked for between
    // them, such as closing the window, would be taken for part of the old question.
    dialog.onkeydown = (event) => {
      // A click on a text or beside the dialog gives it the focus.
      if (event.target === dialog) answerOnEnter(event)
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return
      event.preventDefault()
      event.stopPropagation()
      dialog.close()
      settle(null)
    }
    // A click beside the fields gives them back the keyboard, unless it has selected text.
    let left: EventTarget | null = null
    dialog.onfocus = ({ relatedTarget }) => {
      left = relatedTarget
    }
    let pressed: EventTarget | null = null
    dialog.onclick = ({ target }) => {
      // A label gives the keyboard to its own field.
      if ((target as Element).closest('label')?.control?.matches(':enabled')) return
      const hasSelected = pressed !== dialog && !getSelection()?.isCollapsed
      if (document.activeElement !== dialog || hasSelected) return
      if (left instanceof HTMLElement) left.focus()
    }
    dialog.onmousedown = (event) => {
      pressed = event.target
      // Its scrollbar reports no click.
      if (pressed === dialog) event.preventDefault()
    }
    dialog.onclose = () => {
      // A button's own close is reported late, perhaps with the next dialog already open.
      if (!dialog.open && shown.length) settle(null)
    }
    if (!dialog.open) {
      dialog.showModal()
      raiseToast()
    }
    ignoreSecondClick(dialog)
    const first = dialog.querySelector<HTMLElement>(':is(input, textarea, select):enabled')
    // Left to the browser, the focus would go to the help button.
    const button = row.find(({ className }) => className === 'primary') ?? row[0]
    ;(first ?? button)?.focus()
    // What it holds can be typed over.
    if (first instanceof HTMLInputElement) first.select()
  })
  return asking(question)
}

/** A double click where the first one opened the dialog: the second isn't meant for what came under the pointer. */
function ignoreSecondClick(dialog: HTMLDialogElement): void {
  const begun = new AbortController()
  const ignore = (event: MouseEvent) => {
    // Whatever begins in the dialog is meant for it, and so is a third click.
    if (event.detail !== 2) return begun.abort()
    event.preventDefault()
    event.stopPropagation()
  }
  const options = { capture: true, signal: begun.signal }
  dialog.addEventListener('mousedown', ignore, options)
  dialog.addEventListener('click', ignore, options)
  // Lists take it for their chosen row.
  dialog.addEventListener('dblclick', ignore, options)
}

/** Remembers the dialog that shows, so that it can come back. */
function setAside(dialog: HTMLDialogElement): void {
  const covered = shown.at(-1)
  if (!covered) return
  // The help keeps itself beside whatever shows.
  covered.content = [...dialog.childNodes].filter(
    (node) => !(node instanceof Element && node.hasAttribute('data-kelvane-help')),
  )
  covered.help = dialog.getAttribute('data-help')
  covered.focus = dialog.contains(document.activeElement)
    ? (document.activeElement as HTMLElement)
    : null
}

function settle(value: unknown): void {
  const answered = shown.pop()
  const covered = shown.at(-1)
  if (covered) {
    const dialog = dialogElement()
    dialog.replaceChildren(...covered.content)
    if (covered.help === null) dialog.removeAttribute('data-help')
    else dialog.setAttribute('data-help', covered.help)
    if (!dialog.open) dialog.showModal()
    covered.focus?.focus()
  } else lowerToast()
  answered?.answer(value)
}

/** Tells the user something. */
export function message(title: string, text: string, extra?: Child): Promise<true | null> {
  return modal(title, [el('p', { text }), extra])
}

/** Asks a question with up to three answers; pass null as `cancel` for two. */
export function confirmDialog(
  title: string,
  text: string,
  yes = 'Yes',
  no = 'No',
  cancel: string | null = 'Cancel',
): Promise<'yes' | 'no' | null> {
  const buttons: DialogButton<'yes' | 'no' | null>[] = [
    { label: yes, value: 'yes', primary: true },
    { label: no, value: 'no' },
  ]
  if (cancel) buttons.push({ label: cancel, value: null })
  return modal(title, el('p', { text }), buttons)
}

/** The buttons of a dialog that is accepted or not: null, as for Escape. */
export function orCancel(accept: string): DialogButton<true | null>[] {
  return [
    { label: accept, value: true, primary: true },
    { label: 'Cancel', value: null },
  ]
}

/** In a field, a list or a text, Enter presses the main button. */
function answerOnEnter(event: KeyboardEvent): void {
  // Enter also ends the composing of a character; that one is not an answer.
  if (event.key !== 'Enter' || event.isComposing || event.defaultPrevented) return
  if (!(event.target as Element).matches('input, select, [role=listbox], pre, ul, dialog')) return
  event.preventDefault()
  // With the dialog gone, Enter would repeat the last command.
  event.stopPropagation()
  pressMainButton()
}

/** For what counts as an answer by itself, such as a double click in a list. */
export function pressMainButton(): void {
  dialogElement().querySelector<HTMLElement>('.buttons .primary')?.click()
}

/** Asks for one line; null when cancelled. */
export async function promptDialog(title: string, value = ''): Promise<string | null> {
  const field = el('input', { type: 'text', class: 'wide', value })
  return (await modal(title, field, orCancel('OK'))) ? field.value : null
}

export interface TextRequest {
  title: string
  value?: string
  height?: number
}

/** Asks for a text and its height; null when cancelled. */
export async function textDialog({
  title,
  value = '',
  height = 1,
}: TextRequest): Promise<{ text: string; height: number } | null> {
  const text = el('textarea', { rows: 4, class: 'wide', value })
  const size = numberField({ value: height }, ABOVE_0)
  const body = [
    el('label', null, 'Text (Enter = new line)', text),
    el('label', null, 'Text height (drawing units) ', size),
  ]
  if (!(await modal(title, body, orCancel('OK')))) return null
  const typed = numberIn(size)
  if (typed > 0) return { text: text.value, height: typed }
  if (size.value.trim()) toast(`"${size.value}" is no text height; it stays ${height}.`)
  return { text: text.value, height }
}

/** Shows a report whose spaces and line breaks matter, ready to be copied. */
export function listDialog(text: string): Promise<true | null> {
  const copy = async () => {
    try {
      await navigator.clipboard.writeText(text)
      toast('Copied to the clipboard.', 1500)
    } catch {
      toast('Copy failed.')
    }
  }
  const body = [
    el('pre', { class: 'report', text }),
    el('button', { type: 'button', text: 'Copy', onclick: copy }),
  ]
  return modal('LIST', body, [{ label: 'Close', value: true, primary: true }])
}
