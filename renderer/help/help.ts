/** Starts the help of a program and offers what the program may ask of it. */
import { el } from '../dialogs/element.ts'
import { contextTopicAt, onKey } from './contextHelp.ts'
import { adopt, engine, type HelpAdapter, OWN } from './engine.ts'
import { buildFrame, fold, frame, isHelpOpen, moveFrame, wouldCover } from './frame.ts'
import {
  closeHelp,
  go,
  navigate,
  openHelp,
  openReference,
  scrollToAnchor,
  searched,
  searchKey,
} from './pages.ts'
import { endSpot, endTour, moveSpot } from './spotlight.ts'
import { helpEvent, showMe, startTour, tourClick } from './tours.ts'
import { maybeWelcome, moveWelcome } from './welcome.ts'

/** Once for each page. */
export function initHelp(adapter: HelpAdapter) {
  adopt(adapter)
  addStyles()
  bindFrame()
  const capture = { capture: true }
  const moved = ({ clientX: x, clientY: y }: PointerEvent) => {
    engine.pointer = { x, y }
  }
  addEventListener('pointermove', moved, { capture: true, passive: true })
  addEventListener('keydown', onKey, capture)
  document.addEventListener('pointerdown', onPointerDown, capture)
  document.addEventListener('click', tourClick, capture)
  return {
    openHelp,
    closeHelp,
    showMe,
    startTour,
    endTour,
    helpEvent,
    helpButton,
    contextTopicAt,
    maybeWelcome,
    isHelpOpen,
  }
}

function addStyles(): void {
  if (document.head.querySelector(`link[${OWN}]`)) return
  const href = new URL('./help/help.css', import.meta.url).href
  document.head.append(el('link', { rel: 'stylesheet', href, [OWN]: true }))
}

function bindFrame(): void {
  const { back, forward, contents, search, close, body, tab } = buildFrame()
  back.onclick = () => go(-1)
  forward.onclick = () => go(1)
  contents.onclick = () => navigate()
  search.oninput = searched
  search.onkeydown = searchKey
  close.onclick = closeHelp
  body.onclick = onBodyClick
  tab.onclick = () => {
    endSpot()
    fold(false)
  }
}

/** Links and buttons in a page say in their data what they do. */
function onBodyClick(event: MouseEvent): void {
  const link = (event.target as Element).closest<HTMLElement>('a, button')
  if (!link || !frame?.body.contains(link)) return
  const { nav, tour, showme, topic, anchor, ext } = link.dataset
  const address = link.getAttribute('href') ?? ''
  if (nav === 'home') navigate()
  else if (tour !== undefined) startTour(tour)
  else if (showme !== undefined) void showMe(showme)
  else if (topic !== undefined) navigate(topic, anchor)
  else if (anchor !== undefined) scrollToAnchor(anchor)
  else if (ext !== undefined || /^(https?|mailto):/i.test(address)) {
    engine.adapter?.openUrl?.(address)
  } else return
  event.preventDefault()
}

/**
 * A press anywhere ends what a link has shown, and still does what it is meant for. So the help doesn't
 * unfold over what was pressed.
 */
function onPointerDown(event: PointerEvent): void {
  const { spotlight } = engine
  if (!spotlight || spotlight.step || frame?.root.contains(event.target as Node)) return
  endSpot({ staysFolded: wouldCover(event) })
}

/** A small "?" that opens a page. */
function helpButton(reference: unknown): HTMLButtonElement {
  return el('button', {
    type: 'button',
    class: 'help-button',
    text: '?',
    title: 'Help (F1)',
    'aria-label': 'Help for this',
    onclick: (event: MouseEvent) => {
      event.preventDefault()
      event.stopPropagation()
      openReference(String(reference))
    },
  })
}

/** Once a dialog has opened or closed: help stays beside what the user works on. */
export function followContainer(): void {
  if (isHelpShownSomewhere()) moveFrame()
  moveSpot()
  moveWelcome()
}

const isHelpShownSomewhere = () => frame !== null && !frame.root.hidden
