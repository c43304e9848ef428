/** The switches of a layer, alike in the Layers panel and in the layer list of the Quick Access row. */
import { setLayerProps } from '../../src/core/layers/editing.ts'
import type { Layer } from '../../src/core/model/types.ts'
import type { AppHost } from '../app/host.ts'
import { iconSvg } from '../chrome/icons.ts'
import { el } from '../dialogs/kit.ts'
import { layerOps } from '../dialogs/properties.ts'

type State = readonly [icon: string, hint: string]

export interface LayerFlag {
  isSet(layer: Layer): boolean
  set: State
  unset: State
  /** What most layers are; the other state stands out. */
  usual: boolean
  toggle(app: AppHost, layer: Layer): void
}

export const FLAGS: readonly LayerFlag[] = [
  {
    isSet: (layer) => layer.visible !== false,
    set: ['layer-on', 'Turn layer off'],
    unset: ['layer-off', 'Turn layer on'],
    usual: true,
    toggle: layerOps.toggleOn,
  },
  {
    isSet: (layer) => layer.frozen,
    set: ['layer-freeze', 'Thaw layer'],
    unset: ['layer-thaw', 'Freeze layer'],
    usual: false,
    toggle: layerOps.toggleFreeze,
  },
  {
    isSet: (layer) => layer.locked,
    set: ['layer-lock', 'Unlock layer'],
    unset: ['layer-unlock', 'Lock layer'],
    usual: false,
    toggle: layerOps.toggleLock,
  },
]

export const PLOT_FLAG: LayerFlag = {
  isSet: (layer) => layer.plot !== false,
  set: ['layer-plot', 'Plotted (click to stop plotting this layer)'],
  unset: ['layer-noplot', 'Not plotted (click to plot this layer)'],
  usual: true,
  toggle: (app, layer) => setLayerProps(app.session, layer.name, { plot: layer.plot === false }),
}

export function flagIcon(flag: LayerFlag, layer: Layer): SVGSVGElement {
  const isSet = flag.isSet(layer)
  const icon = iconSvg((isSet ? flag.set : flag.unset)[0], 14)
  if (isSet !== flag.usual) icon.classList.add('notable')
  return icon
}

export function flagButton(app: AppHost, flag: LayerFlag, layer: Layer): HTMLButtonElement {
  const hint = (flag.isSet(layer) ? flag.set : flag.unset)[1]
  return el(
    'button',
    {
      type: 'button',
      class: 'flag',
      tabindex: -1,
      title: hint,
      'aria-label': hint,
      // The list may be older than the layer.
      onclick: () => flag.toggle(app, app.fileDoc.layers.get(layer.name) ?? layer),
    },
    flagIcon(flag, layer),
  )
}
