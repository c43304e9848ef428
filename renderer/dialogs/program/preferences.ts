/** Edit > Preferences. Without the host there is no autosave and no converter, so only the rest can be changed. */
import { AUTOSAVE_CHOICES } from '../../../src/core/autosave/interval.ts'
import {
  parseZoomFactor,
  ZOOMFACTOR_MAX,
  ZOOMFACTOR_MIN,
} from '../../../src/core/view/zoomFactor.ts'
import type { App } from '../../app/app.ts'
import {
  DWG_SAVE_PREF_KEY,
  DWG_SAVE_PREF_LABEL,
  DXF2DWG_NEEDED_TEXT,
} from '../../app/saving/dwgSave.ts'
import { storeSetting } from '../../app/settings.ts'
import { api } from '../../bridge.ts'
import {
  type Child,
  el,
  message,
  modal,
  num,
  numberField,
  orCancel,
  select,
  toast,
} from '../kit.ts'
import { cacheRow } from './cacheRow.ts'
import { converterRows } from './converterRows.ts'

/**
 * Written without a subject because it ends two different sentences: "ZOOMFACTOR must be…" in the
 * message and "ZOOMFACTOR not changed: it must be…" in the toast.
 */
const ZOOM_RULE = `must be a whole number from ${ZOOMFACTOR_MIN} to ${ZOOMFACTOR_MAX}.`
const NOT_SAVED = 'Preferences not saved'

export async function preferences(app: App): Promise<void> {
  // The list shows the stored interval, never the default in its place.
  await app.autosave.ready
  // Must come before generalRows, which reads allowDwgSave, odaWrite and libreWrite once while it
  // builds its rows and doesn't follow later changes.
  await app.refreshDwgWrite()
  const general = generalRows(app)
  const converter = await converterRows()
  if (!converter) {
    const note = 'The DWG converter settings and autosave need the desktop app.'
    // Cancelling returns before any apply, so the edits in the rows are simply dropped.
    if (!(await ask([general.rows, el('p', { class: 'note', text: note })]))) return
    general.apply()
    if (general.applyZoom()) saved()
    else await message(NOT_SAVED, `ZOOMFACTOR ${ZOOM_RULE}`)
    return
  }

  // Null when the host tells nothing about a cache; its row and its apply are then both skipped.
  const cache = await cacheRow()
  if (!(await ask([general.rows, converter.rows, cache?.row]))) return
  general.apply()
  cache?.apply()
  // A refused zoom factor doesn't hold up the rest: the old one stays and the converter settings
  // are still sent.
  const isZoomSet = general.applyZoom()
  if (!isZoomSet) toast(`ZOOMFACTOR not changed: it ${ZOOM_RULE}`, 4000)
  // The converter comes last because the host can refuse it. What was applied above stays applied,
  // and neither the refresh nor the closing toast follows.
  try {
    await converter.apply()
  } catch (error) {
    await message(NOT_SAVED, (error as Error).message)
    return
  }
  // The converter just chosen can change which ways of saving DWG there are. Nothing below depends
  // on the answer, so it isn't awaited.
  void app.refreshDwgWrite()
  // The refusal stays to be read; that the rest was saved goes without saying.
  if (isZoomSet) saved()
}

const saved = () => toast('Preferences saved', 2000)

async function ask(rows: Child): Promise<boolean> {
  const choice = await modal(
    'Preferences',
    el('div', { class: 'preferences' }, rows),
    orCancel('Save'),
  )
  // Whatever else the dialog answers counts as cancelled.
  return choice === true
}

/**
 * The zoom factor has an apply of its own because it alone can be refused, and the caller words
 * that refusal differently with and without a host.
 */
function generalRows(app: App) {
  const { autosave } = app
  const zoom = numberField(
    { value: app.vp.settings.zoomFactor },
    { min: ZOOMFACTOR_MIN, max: ZOOMFACTOR_MAX },
  )
  const { isDesktop } = api
  const allowDwg = el('input', {
    type: 'checkbox',
    checked: app.allowDwgSave,
    disabled: !isDesktop,
  })
  const needsConverter = isDesktop && !app.odaWrite && !app.libreWrite
  let { minutes } = autosave
  // The choice 0 reads "Off", and 10 would read "Every 10 minutes".
  const interval = select(
    AUTOSAVE_CHOICES.map((choice) => [choice, choice ? `Every ${choice} minutes` : 'Off']),
    minutes,
    (value) => {
      minutes = Number(value)
    },
  )
  interval.disabled = !autosave.enabled
  const zoomLabel = `Mouse wheel zoom speed (ZOOMFACTOR, ${ZOOMFACTOR_MIN} to ${ZOOMFACTOR_MAX}): `
  return {
    rows: [
      el('label', null, zoomLabel, zoom),
      el('label', null, allowDwg, ` ${DWG_SAVE_PREF_LABEL}`),
      needsConverter && el('p', { class: 'note', text: DXF2DWG_NEEDED_TEXT }),
      el('label', null, 'Autosave unsaved drawings (recovered after a crash): ', interval),
    ],
    // Set on the app for the running session and stored for the next.
    apply() {
      app.allowDwgSave = allowDwg.checked
      storeSetting(DWG_SAVE_PREF_KEY, allowDwg.checked)
      if (autosave.enabled) autosave.setMinutes(minutes)
    },
    /** False when the number typed is refused. */
    applyZoom(): boolean {
      // Compared with null, so acceptance rests on parseZoomFactor alone and not on whether the
      // number is truthy.
      const factor = parseZoomFactor(num(zoom.value))
      if (factor !== null) app.setZoomFactor(factor)
      return factor !== null
    },
  }
}
