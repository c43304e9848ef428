/** The command history over the drawing: a strip of its last lines, or a panel to read and copy from. */
import type { CommandHistory } from '../../../src/core/commandLine/history.ts'
import { el, toast } from '../../dialogs/kit.ts'

export class HistoryView {
  readonly root: HTMLElement
  private readonly history: CommandHistory
  private readonly head: HTMLElement
  private readonly list: HTMLElement
  private readonly copyButton: HTMLElement
  /** The history's `total` at the last update. */
  private shown = 0

  /** Places the view over `canvas`. */
  constructor(history: CommandHistory, canvas: HTMLElement) {
    this.history = history
    this.list = el('div', {
      class: 'lines',
      role: 'log',
      'aria-label': 'Command history',
      'aria-live': 'off',
    })
    this.copyButton = el('button', {
      type: 'button',
      text: 'Copy',
      title: 'Copy the whole command history',
      onclick: () => this.copy(),
    })
    const close = el('button', {
      type: 'button',
      class: 'quiet',
      text: '×',
      title: 'Close (F2, Esc)',
      'aria-label': 'Close the command history',
      onclick: () => {
        this.toggle(false)
        canvas.focus()
      },
    })
    this.head = el(
      'div',
      { class: 'head', hidden: true },
      el('span', { text: 'Command history' }),
      this.copyButton,
      close,
    )
    this.root = el('div', { id: 'cmdhist' }, this.head, this.list)
    canvas.after(this.root)
  }

  get open(): boolean {
    return this.root.classList.contains('open')
  }

  toggle(on = !this.open): void {
    this.root.classList.toggle('open', on)
    this.head.hidden = !on
    this.scrollToEnd()
    if (on) this.copyButton.focus({ preventScroll: true })
  }

  /** Shows the lines that came since the last update. */
  update(): void {
    const { history, list } = this
    const added = Math.min(history.total - this.shown, history.lines.length)
    this.shown = history.total
    // An empty line keeps its height.
    list.append(...history.last(added).map((line) => el('div', { text: line || '\u00a0' })))
    while (list.childElementCount > history.lines.length) list.firstElementChild?.remove()
    this.scrollToEnd()
  }

  async copy(): Promise<void> {
    try {
      await navigator.clipboard.writeText(this.history.toText())
      toast('Copied to the clipboard.', 1500)
    } catch {
      toast('Copy failed.')
    }
  }

  private scrollToEnd(): void {
    this.list.scrollTop = this.list.scrollHeight
  }
}
