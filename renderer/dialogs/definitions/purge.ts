/** PURGE: what nothing in the drawing uses, to be picked from and removed in one step. */
import {
  applyPurge,
  KINDS,
  type Kind,
  planPurge,
  purgeable,
  zeroLengthCleanup,
} from '../../../src/core/edit/purge.ts'
import { spelledName } from '../../../src/core/model/names.ts'
import type { Document } from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { RowWindow } from '../../panels/rowWindow.ts'
import { el, modal } from '../kit.ts'

/** A name to be ticked, the heading of the names of its kind, or what stands there when it has none. */
interface PurgeRow {
  /**
   * Set on all rows; the other fields tell what the row is. With `heading` it is a heading, with
   * `name` a tick, with neither the line that says nothing is unused.
   */
  kind: Kind
  name?: string
  /** The name as people know it. */
  label?: string
  heading?: string
}

function rowElement(row: PurgeRow, kept: Set<PurgeRow>): HTMLElement {
  const { name, label = name, heading } = row
  // Tested before the name, because a heading has no name either.
  if (heading) return el('h3', { class: 'row', text: heading })
  if (name === undefined) return el('span', { class: 'row none', text: 'none unused' })
  // The tick is kept in the set rather than in the box, so a row that is built again shows what
  // the user chose.
  const box = el('input', {
    type: 'checkbox',
    checked: !kept.has(row),
    onchange: () => (box.checked ? kept.delete(row) : kept.add(row)),
  })
  return el(
    'label',
    { class: 'row', title: label },
    box,
    el('span', { class: 'name', text: label }),
  )
}

/**
 * Linetypes and text styles are looked up for their spelling; other kinds, and names without a
 * record, are shown as they are.
 */
function labelOf({ linetypes, textStyles }: Document, kind: Kind, name: string): string {
  const table = kind === 'Linetypes' ? linetypes : kind === 'Text styles' ? textStyles : null
  const record = table?.get(name)
  return record ? spelledName(record) : name
}

/** Answers how much was removed; null when the user closed the dialog or there was nothing to remove. */
export async function purgeDialog(
  app: AppHost,
): Promise<{ items: number; geometry: number } | null> {
  const { fileDoc, session } = app
  // Given to both `purgeable` and `planPurge`, so the list and the removal go by the same current
  // layer and linetype.
  const current = { currentLayer: app.state.layer, currentLinetype: app.state.linetype }
  const unused = purgeable(fileDoc, current)
  // Adds up the parts of the cleanup: entries that remove 2 and 3 give 5.
  const empty = zeroLengthCleanup(fileDoc).reduce((sum, { removed }) => sum + removed, 0)

  // A kind with two unused names gives three rows, its heading and the two; a kind with none gives
  // its heading and one bare row.
  const rows: PurgeRow[] = KINDS.flatMap((kind) => [
    { kind, heading: `${kind} (${unused[kind].length})` },
    ...(unused[kind].length
      ? unused[kind].map((name) => ({ kind, name, label: labelOf(fileDoc, kind, name) }))
      : [{ kind }]),
  ])
  // Holds the unticked rows, so an empty set means that all names start ticked. It compares row
  // objects, so `rows` must not be built anew while the dialog is open.
  const kept = new Set<PurgeRow>()
  const list = new RowWindow<PurgeRow>(el('div', { class: 'names' }), {
    height: 24,
    build: (row) => rowElement(row, kept),
    // The kind is part of the key, as a linetype and a text style may share a name.
    stateOf: ({ kind, name }) => `${kind} ${name}`,
  })
  list.show(rows, '')
  const ticked = () => el('input', { type: 'checkbox', checked: true })
  const nested = ticked()
  const zeroLength = el('input', { type: 'checkbox' })
  const zeroLabel = `Purge zero-length geometry and empty text objects (${empty})`
  const choice = await app.answerHere(
    modal<'checked' | 'all' | null>(
      'Purge',
      el(
        'div',
        { class: 'purge', onkeydown: keepTicks },
        list.box,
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
  // Close answers null, and nothing has been changed up to here.
  if (!choice) return null

  // Reads the rows and the set, not the boxes on the page; headings and bare rows have no name and
  // drop out.
  const picked = (wanted: Kind) =>
    rows.flatMap((row) => {
      const { kind, name } = row
      return kind === wanted && name !== undefined && !kept.has(row) ? [name] : []
    })
  // "Purge all" passes the word itself and so disregards the ticks; otherwise the plan gets the
  // ticked names listed by kind.
  const pick =
    choice === 'all' ? choice : Object.fromEntries(KINDS.map((kind) => [kind, picked(kind)]))
  const plan = planPurge(fileDoc, { ...current, pick, nested: nested.checked })
  // Needs the tick and something to clean, so a ticked box with a count of 0 doesn't pass for work
  // to do.
  const cleans = zeroLength.checked && empty > 0
  if (!plan.length && !cleans) {
    app.toast('Nothing to purge.')
    return null
  }
  const purged = applyPurge(session, fileDoc, plan, { zeroLength: cleans })
  // Mentioned only when there was some, as in "Purged 3 item(s), 2 zero-length/empty object(s)."
  const more = purged.geometry ? `, ${purged.geometry} zero-length/empty object(s)` : ''
  app.toast(`Purged ${purged.items} item(s)${more}.`, 3000)
  return purged
}

/** Enter on a tick would purge all, also what isn't ticked. */
function keepTicks(event: KeyboardEvent): void {
  // Listens on the body of the dialog, so Enter in any of its boxes is caught; the space bar still
  // changes a tick.
  if (event.key === 'Enter') event.preventDefault()
}
