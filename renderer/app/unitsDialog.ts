/** The drawing's units: the dialog that sets them, and the hint for a drawing whose units look wrong. */
import { setDrawingUnits } from '../../src/core/edit/editCommands.ts'
import { isSomewhere } from '../../src/core/geometry/boxes.ts'
import { INSUNITS, lengthPrecision, looksLikeMapMetres } from '../../src/core/geometry/measure.ts'
import type { Box, Document } from '../../src/core/model/types.ts'
import { ASSUMED_UNITS } from '../../src/core/settings/unitAnswers.ts'
import { el, labelled, modal, orCancel, select } from '../dialogs/kit.ts'
import type { App } from './app.ts'
import type { DocState } from './docState.ts'

const METRES = 6
const PRECISIONS = Array.from({ length: 9 }, (_, digits) => [digits, (0).toFixed(digits)] as const)

/** Sets units and precision of the drawing shown; false when nothing changed. */
export async function unitsDialog(app: App, preset?: number): Promise<boolean> {
  const tab = app.active
  if (!tab) return false
  const { doc } = tab
  let units = preset ?? doc.units
  let luprec = lengthPrecision(doc.header.luprec)
  let assumed = tab.assumedUnits
  const unitChoices = INSUNITS.map(
    ([code, name, label]) => [code, label ? `${name} (${label})` : name] as const,
  )
  const rows = [
    labelled(
      'Drawing units',
      select(unitChoices, units, (value) => {
        units = Number(value)
      }),
    ),
    labelled(
      'Precision',
      select(PRECISIONS, luprec, (value) => {
        luprec = Number(value)
      }),
    ),
    !doc.units &&
      assumed !== undefined &&
      labelled(
        'Unitless: 1 unit is (this session)',
        select(ASSUMED_UNITS, assumed, (value) => {
          assumed = Number(value)
        }),
      ),
  ]
  const note = 'Changes how lengths are labelled; it does not scale the drawing.'
  const accepted = await modal(
    'Drawing units',
    [el('div', { class: 'form' }, rows), el('p', { class: 'note', text: note })],
    orCancel('OK'),
  )
  if (!accepted) return false
  tab.assumedUnits = assumed
  removeHint()
  const changed = setDrawingUnits(tab.session, { units, luprec }, doc)
  app.refreshStatus()
  return changed
}

const HINT_ID = 'units-hint'

function removeHint(): void {
  document.getElementById(HINT_ID)?.remove()
}

/** Tells when a drawing in millimetres lies where map coordinates in metres would. */
export function unitsHint(app: App, { id, doc }: DocState): boolean {
  removeHint()
  if (!looksLikeMapMetres(doc.units, extentsOf(app, doc))) return false
  // By its id: the hint may outlast the drawing.
  const isInFront = () => app.active.id === id
  const open = () => {
    removeHint()
    if (isInFront()) void app.unitsDialog(METRES)
  }
  const text =
    'This drawing says millimetres, but its coordinates look like metres (map/survey grid).'
  const hint = el(
    'div',
    { id: HINT_ID, class: 'notice', role: 'status' },
    el('span', { text }),
    el('button', { id: 'units-hint-open', type: 'button', text: 'Units…', onclick: open }),
    el('button', {
      type: 'button',
      class: 'quiet',
      text: '×',
      title: 'Dismiss',
      'aria-label': 'Dismiss',
      onclick: removeHint,
    }),
  )
  document.getElementById('stage')?.append(hint)
  const stop = app.vp.on('doc', () => {
    if (!hint.isConnected) stop()
    hint.hidden = !isInFront()
  })
  return true
}

function extentsOf({ vp }: App, { header }: Document): Box | null {
  const { extmin, extmax } = header
  if (extmin && extmax && extmax.x >= extmin.x) {
    const stored = { minx: extmin.x, miny: extmin.y, maxx: extmax.x, maxy: extmax.y }
    if (isSomewhere(stored)) return stored
  }
  return vp.layout ? null : (vp.scene?.bbox ?? null)
}
