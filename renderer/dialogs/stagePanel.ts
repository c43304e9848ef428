/**
 * Small panels that lie over the drawing while work goes on beneath them, such as results, differences or
 * what is searched for. Each has a title, a way to close it and whatever content its owner puts into it.
 */
import { type Child, el } from './element.ts'

export interface StagePanel {
  readonly element: HTMLElement
  /** What lies beneath the title. */
  readonly body: HTMLElement
  readonly isShown: boolean
  show(): void
  hide(): void
}

interface StagePanelOptions {
  id: string
  /** What it is for, for those who hear the page. */
  label: string
  /** Without one its owner makes the head, too. */
  title?: string
  closeTitle?: string
  /** Called once it is closed by its own button or by Escape in it. */
  closed?(): void
}

/** Panels shown together stand below each other, the newest on top. */
function column(): HTMLElement | null {
  const stage = document.getElementById('stage')
  const made = stage?.querySelector<HTMLElement>(':scope > .stage-panels')
  if (made || !stage) return made ?? null
  const panels = el('div', { class: 'stage-panels' })
  stage.append(panels)
  return panels
}

/** Makes a panel in the top right corner of the drawing area, hidden at first. */
export function stagePanel(options: StagePanelOptions, content?: Child): StagePanel {
  const { id, label, title, closeTitle = 'Close', closed } = options
  const body = el('div', { class: 'body' }, content)
  const close = () => {
    panel.hide()
    canvas()?.focus()
    closed?.()
  }
  const closeButton = el('button', {
    type: 'button',
    class: 'quiet close',
    text: '×',
    title: closeTitle,
    'aria-label': closeTitle,
    onclick: close,
  })
  const element = el(
    'section',
    {
      id,
      class: 'stage-panel',
      role: 'region',
      'aria-label': label,
      hidden: true,
      onkeydown: (event: KeyboardEvent) => {
        if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return
        event.preventDefault()
        event.stopPropagation()
        close()
      },
    },
    title !== undefined && el('header', null, el('h2', { text: title }), closeButton),
    body,
  )
  column()?.append(element)
  const panel: StagePanel = {
    element,
    body,
    get isShown() {
      return !element.hidden
    },
    show() {
      if (element.hidden) element.parentElement?.prepend(element)
      element.hidden = false
    },
    hide() {
      element.hidden = true
    },
  }
  return panel
}

const canvas = () => document.getElementById('cv')

/** A press that moves no further is a click. */
const DRAG_START = 3

interface Drag {
  /** `isDragged` stays false until the pointer has moved further than a click does. */
  moved(event: PointerEvent, isDragged: boolean): void
  ended(event: PointerEvent, isDragged: boolean): void
}

/** Follows a pointer pressed on `handle` until it is let go, wherever it goes meanwhile. */
export function followDrag(press: PointerEvent, handle: HTMLElement, { moved, ended }: Drag): void {
  let isDragged = false
  handle.setPointerCapture(press.pointerId)
  const listening = new AbortController()
  const { signal } = listening
  const move = (event: PointerEvent) => {
    const { clientX, clientY } = event
    isDragged ||= Math.abs(clientX - press.clientX) + Math.abs(clientY - press.clientY) > DRAG_START
    moved(event, isDragged)
  }
  const end = (event: PointerEvent) => {
    listening.abort()
    ended(event, isDragged)
  }
  handle.addEventListener('pointermove', move, { signal })
  handle.addEventListener('pointerup', end, { signal })
  handle.addEventListener('pointercancel', end, { signal })
}
