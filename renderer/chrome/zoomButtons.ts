/** The buttons over the drawing that zoom it. */
import { el } from '../dialogs/kit.ts'
import type { Viewport } from '../viewport/viewport.ts'
import { iconSvg } from './icons.ts'

export const ZOOM_STEP = 1.4

export function initZoomButtons(vp: Viewport, place: HTMLElement): void {
  const zoomButton = (id: string, icon: string, title: string, zoom: () => void) => {
    return el(
      'button',
      { id, type: 'button', title, 'aria-label': title, onclick: zoom },
      iconSvg(icon, 18),
    )
  }
  place.append(
    zoomButton('z-in', 'zoomin', 'Zoom in', () => vp.zoomBy(ZOOM_STEP)),
    zoomButton('z-out', 'zoomout', 'Zoom out', () => vp.zoomBy(1 / ZOOM_STEP)),
    zoomButton('z-fit', 'zoomfit', 'Zoom to fit (Z, E)', () => vp.zoomExtents()),
  )
}
