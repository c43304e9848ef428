/** The scales at which a layout's windows show the model: in the status bar, in Properties, by ZOOM nXP. */
import {
  STANDARD_SCALES,
  viewHeightForScale,
  viewportPrintScale,
} from '../../src/core/layouts/viewports.ts'
import { copyEntity } from '../../src/core/model/document.ts'
import type { ViewportEntity } from '../../src/core/model/types.ts'
import type { App } from '../app/app.ts'
import type { AppHost } from '../app/host.ts'
import { unitsOf } from '../app/units.ts'
import { el, modal, num, numberField, numberIn, orCancel } from '../dialogs/kit.ts'
import type { FieldLine } from '../panels/propertyLines.ts'
import { currentWindow } from './mspace.ts'

/** Paper units in millimetres, for a window seen without its layout. */
const MILLIMETRES = { units: 1 }
const CUSTOM = 'custom'

/** Sets how much of the model the window shows from top to bottom; false when nothing changed. */
function setViewportHeight(app: AppHost, window: ViewportEntity, viewHeight: number) {
  if (!(viewHeight > 0 && viewHeight < Infinity)) return false
  if (window.locked) {
    app.toast('Viewport is locked.')
    return false
  }
  const mspace = app.active?.places.shown.mspace
  if (mspace?.sheetWindow === window) return mspace.setHeight(viewHeight)
  if (window.viewHeight === viewHeight) return false
  return app.session.transact('Viewport scale', (tx) =>
    tx.replace({ ...copyEntity(window), viewHeight }),
  )
}

/** Has the window print at 1:n. */
function setViewportScale(
  app: AppHost,
  n: number,
  window: ViewportEntity | null = currentWindow(app),
): boolean {
  if (!window || !(n > 0)) return false
  const plot = app.vp.layout?.plot ?? MILLIMETRES
  return setViewportHeight(app, window, viewHeightForScale(window, n, plot, unitsOf(app.active)))
}

/** ZOOM nXP. */
export function zoomPaperScale(app: AppHost, k: number): void {
  const { mspace } = app.vp
  if (mspace) setViewportHeight(app, mspace.sheetWindow, mspace.sheetWindow.height / k)
  else app.toast('nXP works inside a layout viewport (MS).')
}

/** The N of "1:N" as it is shown. */
function shownScale({ vp, active }: AppHost, window: ViewportEntity): number {
  const n = viewportPrintScale(window, vp.layout?.plot ?? MILLIMETRES, unitsOf(active))
  return Number(n.toPrecision(6))
}

/** Adds the list of scales to the status bar, before `next`. */
export function initVpScale(app: App, next: HTMLElement): void {
  const list = el('select', {
    id: 'vpscale',
    title: 'Viewport scale',
    'aria-label': 'Viewport scale',
    onchange: async () => {
      const n = list.value === CUSTOM ? await askScale(app) : Number(list.value)
      if (n !== null) setViewportScale(app, n)
      showScale()
    },
  })
  let shown: string | null = null
  const showScale = () => {
    const window = currentWindow(app)
    list.hidden = !(window && window.height > 0)
    if (!window || list.hidden) return
    const n = shownScale(app, window)
    const own = STANDARD_SCALES.includes(n) ? [] : [[n, `Custom 1:${n}`]]
    const options = [
      ...STANDARD_SCALES.map((scale) => [scale, `1:${scale}`]),
      ...own,
      [CUSTOM, 'Custom…'],
    ]
    // A list that is open stays so while nothing in it changes.
    if (shown !== String(own)) {
      list.replaceChildren(...options.map(([value, text]) => el('option', { value, text })))
      shown = String(own)
    }
    list.value = String(n)
  }
  next.before(list)
  app.statusItems.add(showScale)
  app.vp.on('view', () => {
    if (app.vp.mspace) showScale()
  })
}

async function askScale(app: App): Promise<number | null> {
  const window = currentWindow(app)
  if (!window) return null
  const field = numberField({ value: shownScale(app, window) }, { min: 0.000001 })
  const form = el('div', { class: 'form' }, el('label', null, 'Scale 1 : ', field))
  const isAccepted = await app.answerHere(modal('Viewport scale', form, orCancel('OK')))
  return isAccepted ? numberIn(field) : null
}

/** The line of a window in the Properties panel. */
export function viewportFields(app: AppHost, window: ViewportEntity): FieldLine[] {
  return [
    {
      kind: 'field',
      label: 'Scale',
      text: `1:${shownScale(app, window)}`,
      set(text) {
        const [, a, b] = /^(?:([\d.,\s]+):)?([\d.,\s]+)$/.exec(text) ?? []
        const n = (num(b ?? '') ?? 0) / (num(a ?? '1') ?? 0)
        const isScale = n > 0 && n < Infinity
        if (isScale) setViewportScale(app, n, window)
        return isScale
      },
    },
  ]
}
