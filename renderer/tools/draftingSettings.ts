/** The drafting switches: kept from one run to the next, and set in the Drafting Settings dialog. */
import {
  OSNAP_MODES,
  POLAR_STEPS,
  parseAngles,
  type SnapKind,
  snapGlyph,
} from '../../src/core/pick/snapModes.ts'
import type { GridStyle } from '../../src/core/scene/draw/draftingGrid.ts'
import type { AppHost } from '../app/host.ts'
import { el, modal, orCancel, select } from '../dialogs/kit.ts'
import { glyphPath, overlayColours } from '../viewport/overlays.ts'
import { keepViewportSettings, loadViewportSettings } from '../viewport/storedSettings.ts'
import type { ViewportSettings } from '../viewport/types.ts'

/** Starts what keeps and edits the drafting settings. */
export function initDrafting(app: AppHost): void {
  app.commands.add({
    id: 'dsettings',
    label: 'Drafting settings…',
    names: ['osnap', 'os', 'dsettings', 'ds'],
    hint: 'DSETTINGS',
    run: () => draftingSettings(app),
  })
  loadViewportSettings(app.vp.settings, () => {
    app.refreshStatus()
    app.vp.requestRender()
  })
}

export interface GridPatch {
  on?: boolean
  spacing?: number
  major?: number
  style?: GridStyle
  snap?: boolean
  /** The spacing is in millimetres on the sheet; else in drawing units. */
  paper?: boolean
}

/** Applies and stores what the patch holds. */
export function setGrid(app: AppHost, patch: GridPatch): void {
  const { settings } = app.vp
  const { on, spacing, major, style, snap, paper } = patch
  const set = <Key extends keyof ViewportSettings>(
    setting: Key,
    value: ViewportSettings[Key] | undefined,
  ): void => {
    if (value === undefined) return
    settings[setting] = value
    keepViewportSettings(settings, setting)
  }
  set('grid', on)
  set(paper ? 'gridPaperSpacing' : 'gridSpacing', spacing)
  set('gridSnap', snap)
  set('gridMajor', major)
  set('gridStyle', style)
  app.refreshStatus()
  app.vp.requestRender()
}

/** Lets the user set running object snaps and polar tracking; false when cancelled. */
export async function draftingSettings(app: AppHost): Promise<boolean> {
  const { settings } = app.vp
  const snapOn = checkBox(settings.snap)
  const modes = OSNAP_MODES.map(({ kind, label, implemented }) => {
    const box = checkBox(implemented && settings.kinds.has(kind), !implemented)
    const name = implemented ? label : `${label} (not yet)`
    return { kind, box, row: labelled(box, glyphImage(kind, app.theme === 'dark'), name) }
  })
  const tickAll = (checked: boolean) => () => {
    for (const { box } of modes) box.checked = checked && !box.disabled
  }
  const polarOn = checkBox(settings.polar)
  let step = settings.polarStep
  const steps = POLAR_STEPS.map((angle) => [angle, `${angle}°`] as const)
  const stepList = select(steps, step, (value) => {
    step = Number(value)
  })
  const extra = el('input', {
    type: 'text',
    value: settings.polarExtra.join(', '),
    placeholder: 'e.g. 12.5, 80',
  })
  const isAccepted = await modal(
    'Drafting Settings',
    [
      el('h3', { text: 'Object Snap' }),
      labelled(snapOn, ' Object Snap On (F3)'),
      el(
        'div',
        { class: 'snap-modes' },
        modes.map(({ row }) => row),
      ),
      el('button', { type: 'button', text: 'Select All', onclick: tickAll(true) }),
      ' ',
      el('button', { type: 'button', text: 'Clear All', onclick: tickAll(false) }),
      el('h3', { text: 'Polar Tracking' }),
      labelled(polarOn, ' Polar Tracking On (F10)'),
      el(
        'div',
        { class: 'form' },
        el('label', null, 'Increment angle: ', stepList),
        el('label', null, 'Additional angles: ', extra),
      ),
    ],
    orCancel('OK'),
  )
  if (!isAccepted) return false
  settings.snap = snapOn.checked
  settings.kinds = new Set(modes.filter(({ box }) => box.checked).map(({ kind }) => kind))
  settings.polar = polarOn.checked
  if (settings.polar) settings.ortho = false
  settings.polarStep = step
  settings.polarExtra = parseAngles(extra.value)
  keepViewportSettings(settings, 'snap', 'kinds', 'polarStep', 'polarExtra')
  app.refreshStatus()
  app.vp.requestRender()
  return true
}

function checkBox(checked: boolean, disabled = false): HTMLInputElement {
  return el('input', { type: 'checkbox', checked, disabled })
}

const labelled = (...parts: (Node | string)[]): HTMLElement => el('label', null, parts)

const GLYPH_PX = 18

/** The mark that the snap shows at the cursor. */
function glyphImage(kind: SnapKind, isDark: boolean): HTMLCanvasElement {
  const image = el('canvas', { width: GLYPH_PX, height: GLYPH_PX })
  const ctx = image.getContext('2d')!
  ctx.strokeStyle = overlayColours(isDark).ink
  ctx.lineWidth = 1.5
  glyphPath(ctx, snapGlyph(kind), GLYPH_PX / 2, GLYPH_PX / 2, 6)
  ctx.stroke()
  return image
}
