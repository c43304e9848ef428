/** F1 opens the page on what the user is at, and Escape leaves the help, wherever the focus is. */
import { splitReference } from '../../src/core/help/helpData.ts'
import { engine, isOwn } from './engine.ts'
import { frame, hasFocus, isHelpOpen } from './frame.ts'
import { closeHelp, openHelp, render } from './pages.ts'
import { endSpot, endTour } from './spotlight.ts'
import { visible } from './targets.ts'
import { declineWelcome } from './welcome.ts'

/** The page that an element, or what lies around it, names itself. */
export function contextTopicAt(element: Element | null): string | null {
  const named = element?.closest('[data-help]')
  return named && !isOwn(named) ? named.getAttribute('data-help') || null : null
}

function contextRef(): string | null {
  const { pointer, adapter } = engine
  const pointed = pointer.x < 0 ? null : document.elementFromPoint(pointer.x, pointer.y)
  const atPointer =
    pointed && !isOwn(pointed) && (contextTopicAt(pointed) ?? adapter?.contextOf?.(pointed))
  if (atPointer) return atPointer
  const dialog = [
    ...document.querySelectorAll('[role="dialog"][data-help], dialog[open][data-help]'),
  ]
    .filter((open) => !isOwn(open) && visible(open))
    .at(-1)
  return dialog?.getAttribute('data-help') || contextTopicAt(document.activeElement)
}

export function onKey(event: KeyboardEvent): void {
  const { key, ctrlKey, altKey, metaKey } = event
  const isTaken =
    (key === 'F1' && !ctrlKey && !altKey && !metaKey && openContext()) ||
    (key === 'Escape' && !event.isComposing && leave())
  if (!isTaken) return
  event.preventDefault()
  event.stopPropagation()
}

function openContext(): true {
  const home = engine.adapter?.home ?? 'welcome'
  const [wanted, anchor] = splitReference(contextRef() ?? home)
  openHelp(
    [wanted, home].find((id) => engine.topics.has(id)),
    anchor,
  )
  return true
}

/** Leaves the innermost part of the help; false when there is none, and Escape is the program's. */
function leave(): boolean {
  if (engine.tour) endTour()
  else if (engine.spotlight) endSpot()
  else if (declineWelcome()) return true
  else if (!frame || !isHelpOpen() || !hasFocus()) return false
  else if (frame.search.value) {
    frame.search.value = ''
    render()
    frame.search.focus()
  } else closeHelp()
  return true
}
