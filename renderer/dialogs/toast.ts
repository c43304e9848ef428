/** The one area for passing messages and progress. The newest message decides what shows and how long. */
import { el } from './element.ts'

let hiding: ReturnType<typeof setTimeout> | undefined
/** Brings back the progress of work that goes on beneath other messages. */
let comeBack: (() => void) | null = null

const area = () => document.getElementById('toast') as HTMLElement

/** A dialog lies over the whole page, but not over what was shown as a popover after it. */
function shownArea(): HTMLElement {
  const shown = area()
  shown.popover = null
  if (document.querySelector('dialog[open]')) {
    shown.popover = 'manual'
    shown.showPopover()
  }
  return shown
}

/** A message was given in this very turn. */
let isNew = false

/** For a dialog that opens: a message given just before says why it comes back. */
export function raiseToast(): void {
  if (isNew) shownArea()
}

/** For when the last dialog has gone: over the page, the area would cover what is typed. */
export function lowerToast(): void {
  area().popover = null
}

/** Answers what takes it away before its time, unless another message shows by then. */
export function toast(text: string, ms = 4500): () => void {
  const shown = shownArea()
  const label = document.createTextNode(text)
  shown.replaceChildren(label)
  shown.classList.add('shown')
  shown.classList.remove('busy')
  isNew = true
  setTimeout(() => {
    isNew = false
  })
  clearTimeout(hiding)
  // The text stays while the area fades out.
  hiding = setTimeout(() => {
    shown.classList.remove('shown')
    comeBack?.()
  }, ms)
  return () => {
    if (label.isConnected) toast('', 1)
  }
}

/** As `toast`, after a message that was given in this very turn and would never be read otherwise. */
export function toastAfter(text: string, ms?: number): void {
  const earlier = isNew && area().textContent
  if (earlier) toast(`${earlier} ${text}`)
  else toast(text, ms)
}

export const isToastShown = (): boolean => area().classList.contains('shown')

export interface ProgressToast {
  /** Shows how much is done, from 0 to 1. */
  set(fraction: number): void
  text(text: string): void
  /** Shows it again whenever another message has had its time, until the answer is called. */
  stay(): () => void
  /** Takes it away, unless another message shows by now. */
  close(): void
}

/** Shows work that goes on, with a button when it can be cancelled, until the next message takes its place. */
export function progressToast(text: string, onCancel?: () => void): ProgressToast {
  const label = el('span', { text })
  const cancel = onCancel && el('button', { type: 'button', text: 'Cancel', onclick: onCancel })
  const show = () => {
    const shown = shownArea()
    shown.replaceChildren(label, ...(cancel ? [cancel] : []))
    shown.classList.add('shown', 'busy')
    clearTimeout(hiding)
  }
  show()
  return {
    stay() {
      comeBack = show
      return () => {
        if (comeBack === show) comeBack = null
      }
    },
    set(fraction) {
      const next = `${text} ${Math.round(fraction * 100)}%`
      // Progress comes far more often than its text changes, and each new text is laid out.
      if (label.textContent !== next) label.textContent = next
    },
    text(next) {
      label.textContent = next
    },
    close() {
      if (label.isConnected) toast('', 1)
    },
  }
}
