/** Offers the first tour, once for each installation. */
import { el } from '../dialogs/element.ts'
import { container, engine, findTour, OWN } from './engine.ts'
import { startTour } from './tours.ts'

let card: HTMLElement | null = null
let wasOffered = false

/** True when the card is shown. */
export async function maybeWelcome(tourId = 'first-steps'): Promise<boolean> {
  const { adapter } = engine
  if (!adapter || wasOffered || !findTour(tourId)) return false
  wasOffered = true
  if (await wasShown()) return false
  const answered = (takesTour: boolean) => {
    card?.remove()
    card = null
    void remember()
    if (takesTour) startTour(tourId)
  }
  const button = (text: string, takesTour: boolean) =>
    el('button', {
      type: 'button',
      class: takesTour && 'primary',
      text,
      onclick: () => answered(takesTour),
    })
  card = el(
    'section',
    { class: 'help-welcome', role: 'dialog', 'aria-label': 'Welcome', [OWN]: '1' },
    el('strong', { text: `New to ${adapter.appName || 'the app'}?` }),
    el('p', {
      text: 'Take a 1-minute tour of the basics. Help is always one key away: F1.',
    }),
    el('div', { class: 'help-steps' }, button('Not now', false), button('Take the tour', true)),
  )
  container().append(card)
  return true
}

async function wasShown(): Promise<boolean> {
  try {
    return Boolean(await engine.adapter?.getPref?.('help.welcomeShown'))
  } catch {
    return false
  }
}

async function remember(): Promise<void> {
  try {
    await engine.adapter?.setPref?.('help.welcomeShown', true)
  } catch {
    // It is offered again at the next start.
  }
}

/** "Not now", when the card has the focus. */
export function declineWelcome(): boolean {
  if (!card?.contains(document.activeElement)) return false
  card.querySelector('button')?.click()
  return true
}

/** Out of a dialog that has closed. */
export function moveWelcome(): void {
  if (card && !card.checkVisibility()) container().append(card)
}
