/** The Layers panel's button that freezes a layer in the window being worked with. */
import { setVpFreeze, vpFrozen } from '../../src/core/layouts/frozenLayers.ts'
import type { Layer, ViewportEntity } from '../../src/core/model/types.ts'
import type { AppHost } from '../app/host.ts'
import { iconSvg } from '../chrome/icons.ts'
import { el } from '../dialogs/kit.ts'
import { currentWindow } from './mspace.ts'

/** Freezes the layers in these windows of the layout shown, or thaws them; answers how many changed. */
export function freezeInWindows(
  { active, session, vp }: AppHost,
  windows: readonly ViewportEntity[],
  names: readonly string[],
  freeze: boolean,
): number {
  if (!active || !vp.layout) return 0
  const changed = setVpFreeze(session, windows, names, freeze, active.places.of(vp.layout).doc)
  const { mspace } = vp
  if (mspace) {
    // What can't be seen any more isn't edited with the rest.
    const seen = vp.selectedEntities().filter((entity) => !mspace.hides(entity))
    if (seen.length < vp.selection.size) vp.setSelection(seen.map(({ id }) => id))
  }
  vp.requestRender()
  return changed
}

/** Whether the layer is frozen in the current window; null without one, where there is no button. */
export function frozenInWindow(app: AppHost, { name }: Layer): boolean | null {
  const window = currentWindow(app)
  return window && vpFrozen(window, name)
}

export function layerVpButton(app: AppHost, layer: Layer): HTMLElement | null {
  const isFrozen = frozenInWindow(app, layer)
  if (isFrozen === null) return null
  const title = isFrozen ? 'Thaw in this viewport' : 'Freeze in this viewport'
  const icon = iconSvg(isFrozen ? 'layer-freeze' : 'layer-thaw', 14)
  if (isFrozen) icon.classList.add('notable')
  const onclick = () => {
    const window = currentWindow(app)
    if (window) freezeInWindows(app, [window], [layer.name], !vpFrozen(window, layer.name))
  }
  return el(
    'button',
    {
      type: 'button',
      class: 'flag in-viewport',
      tabindex: -1,
      title,
      'aria-label': title,
      onclick,
    },
    icon,
  )
}
