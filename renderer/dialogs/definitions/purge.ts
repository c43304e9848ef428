/** PURGE: what nothing in the drawing uses, to be picked from and removed in one step. */
import {
  applyPurge,
  KINDS,
  type Kind,
  planPurge,
  purgeable,
  zeroLengthCleanup,
} from '../../../src/core/edit/purge.ts'
import type { AppHost } from '../../app/host.ts'
import { el, modal } from '../kit.ts'

/** Answers how much was removed; null when the user closed the dialog or there was nothing to remove. */
export async function purgeDialog(
  app: AppHost,
): Promise<{ items: number; geometry: number } | null> {
  const { fileDoc, session } = app
  const current = { currentLayer: app.state.layer, currentLinetype: app.state.linetype }
  const unused = purgeable(fileDoc, current)
  const empty = zeroLengthCleanup(fileDoc).reduce((sum, { removed }) => sum + removed, 0)

  const boxes = new Map<Kind, Map<string, HTMLInputElement>>()
  const ticked = () => el('input', { type: 'checkbox', checked: true })
  const groups = KINDS.map((kind) => {
    const names = new Map(unused[kind].map((name) => [name, ticked()]))
    boxes.set(kind, names)
    return el(
      'fieldset',
      null,
      el('legend', { text: `${kind} (${names.size})` }),
      names.size
        ? [...names].map(([name, box]) => el('label', null, box, name))
        : el('span', { class: 'note', text: 'none unused' }),
    )
  })
  const nested = ticked()
  const zeroLength = el('input', { type: 'checkbox' })
  const zeroLabel = `Purge zero-length geometry and empty text objects (${empty})`
  const choice = await app.answerHere(
    modal<'checked' | 'all' | null>(
      'Purge',
      el(
        'div',
        { class: 'purge', onkeydown: keepTicks },
        el('div', { class: 'groups' }, groups),
        el('label', null, nested, 'Purge nested items'),
        el('label', null, zeroLength, zeroLabel),
      ),
      [
        { label: 'Purge checked', value: 'checked' },
        { label: 'Purge all', value: 'all', primary: true },
        { label: 'Close', value: null },
      ],
    ),
  )
  if (!choice) return null

  const picked = (kind: Kind) =>
    [...(boxes.get(kind) ?? [])].filter(([, box]) => box.checked).map(([name]) => name)
  const pick =
    choice === 'all' ? choice : Object.fromEntries(KINDS.map((kind) => [kind, picked(kind)]))
  const plan = planPurge(fileDoc, { ...current, pick, nested: nested.checked })
  const cleans = zeroLength.checked && empty > 0
  if (!plan.length && !cleans) {
    app.toast('Nothing to purge.')
    return null
  }
  const purged = applyPurge(session, fileDoc, plan, { zeroLength: cleans })
  const more = purged.geometry ? `, ${purged.geometry} zero-length/empty object(s)` : ''
  app.toast(`Purged ${purged.items} item(s)${more}.`, 3000)
  return purged
}

/** Enter on a tick would purge all, also what isn't ticked. */
function keepTicks(event: KeyboardEvent): void {
  if (event.key === 'Enter') event.preventDefault()
}
