/**
 * Decides how much of the last picture can be shown again for a new view: all of it, all but the strips
 * that a pan uncovers, a scaled copy while the wheel turns, or nothing. Knows views and keys, no canvas.
 */
import type { Box, DisplayView } from '../model/types.ts'
import { screenToWorld, worldToScreen } from '../scene/displayView.ts'

/** All that a picture depends on besides its view. Scenes and selections are compared as objects. */
export interface FrameKey {
  scene: object
  version: number
  dark: boolean
  lineweights: boolean
  transparency: boolean
  selection: ReadonlySet<number>
  /** A selection can be pruned in place. */
  selSize: number
  dpr: number
  pxWidth: number
  pxHeight: number
  /** What only some pictures depend on. */
  [more: string]: unknown
}

export interface FrameSources {
  scene: { readonly version: number }
  settings: { dark: boolean; lineweights: boolean; transparency?: boolean }
  selection: ReadonlySet<number>
  dpr: number
  pxWidth: number
  pxHeight: number
}

/** What the frame bitmap holds. */
export interface CachedFrame {
  key: FrameKey
  view: DisplayView
  /** False when it was put together during a gesture. */
  exact: boolean
  /** The view of the model inside a layout's viewport when its sheet was drawn. */
  modelView?: DisplayView | null
}

export type Gesture = 'pan' | 'zoom' | null

/** Scale and top left corner, in screen pixels. */
export interface Placement {
  s: number
  ox: number
  oy: number
}

export type FramePlan =
  | { mode: 'full'; under?: Placement }
  | { mode: 'blit' }
  | { mode: 'shift'; dx: number; dy: number; view: DisplayView }
  | ({ mode: 'scale' } & Placement)

/** x, y, width and height in device pixels. */
export type PixelRect = [x: number, y: number, width: number, height: number]

export function frameKey(sources: FrameSources): FrameKey {
  const { scene, settings, selection, dpr, pxWidth, pxHeight } = sources
  return {
    scene,
    version: scene.version,
    dark: !!settings.dark,
    lineweights: !!settings.lineweights,
    transparency: settings.transparency !== false,
    selection,
    selSize: selection.size,
    dpr,
    pxWidth,
    pxHeight,
  }
}

export function sameKey(
  a: FrameKey | null | undefined,
  b: FrameKey | null | undefined,
  ...skip: string[]
): boolean {
  if (!a || !b) return false
  for (const field of Object.keys(a)) {
    if (!skip.includes(field) && !(Object.hasOwn(b, field) && a[field] === b[field])) return false
  }
  return Object.keys(b).every((field) => Object.hasOwn(a, field) || skip.includes(field))
}

/** The same part of the world on a canvas of the same size. */
export function sameView(a: DisplayView, b: DisplayView): boolean {
  return isSamePlace(a, b) && isSameFrame(a, b)
}

function isSamePlace(a: DisplayView, b: DisplayView): boolean {
  return a.zoom === b.zoom && a.cx === b.cx && a.cy === b.cy
}

function isSameFrame(a: DisplayView, b: DisplayView): boolean {
  return a.width === b.width && a.height === b.height && (a.rot || 0) === (b.rot || 0)
}

export function framePlan(
  frame: CachedFrame | null,
  key: FrameKey,
  view: DisplayView,
  gesture: Gesture,
): FramePlan {
  if (!frame || !sameKey(frame.key, key)) return { mode: 'full' }
  const from = frame.view
  if (!isSameFrame(from, view)) return { mode: 'full' }
  if (isSamePlace(from, view) && (frame.exact || gesture)) return { mode: 'blit' }
  if (!gesture) return { mode: 'full', under: placeFrame(from, view) }
  if (view.zoom !== from.zoom) return { mode: 'scale', ...placeFrame(from, view) }
  const { dx, dy } = pixelShift(from, view, key.dpr || 1)
  if (Math.abs(dx) >= key.pxWidth || Math.abs(dy) >= key.pxHeight) return { mode: 'full' }
  if (!dx && !dy) return { mode: 'blit' }
  return { mode: 'shift', dx, dy, view: shiftedView(from, dx, dy, key.dpr || 1) }
}

/** By how many whole device pixels a picture moves to come nearest to its place in the new view. */
function pixelShift(from: DisplayView, to: DisplayView, dpr: number): { dx: number; dy: number } {
  if (!to.rot) {
    return {
      dx: Math.round((from.cx - to.cx) * to.zoom * dpr) + 0,
      dy: Math.round((to.cy - from.cy) * to.zoom * dpr) + 0,
    }
  }
  const centre = worldToScreen(to, { x: from.cx, y: from.cy })
  return {
    dx: Math.round((centre.x - to.width / 2) * dpr) + 0,
    dy: Math.round((centre.y - to.height / 2) * dpr) + 0,
  }
}

function shiftedView(from: DisplayView, dx: number, dy: number, dpr: number): DisplayView {
  if (!from.rot) {
    return { ...from, cx: from.cx - dx / dpr / from.zoom, cy: from.cy + dy / dpr / from.zoom }
  }
  const centre = screenToWorld(from, from.width / 2 - dx / dpr, from.height / 2 - dy / dpr)
  return { ...from, cx: centre.x, cy: centre.y }
}

/** Where a picture drawn for one view lies in another of the same twist. */
export function placeFrame(from: DisplayView, view: DisplayView): Placement {
  const s = view.zoom / from.zoom
  const centre = worldToScreen(view, { x: from.cx, y: from.cy })
  return { s, ox: centre.x - (from.width / 2) * s, oy: centre.y - (from.height / 2) * s }
}

/** What a picture leaves uncovered when it moves; the rectangles don't overlap. */
export function exposedStrips(
  dx: number,
  dy: number,
  pxWidth: number,
  pxHeight: number,
): PixelRect[] {
  const strips: PixelRect[] = []
  if (dx) strips.push([dx > 0 ? 0 : pxWidth + dx, 0, Math.abs(dx), pxHeight])
  const width = pxWidth - Math.abs(dx)
  if (dy && width > 0) {
    strips.push([Math.max(dx, 0), dy > 0 ? 0 : pxHeight + dy, width, Math.abs(dy)])
  }
  return strips
}

/** The view that shows just a rectangle of a picture. */
export function viewOfRect(
  view: DisplayView,
  [x, y, width, height]: PixelRect,
  dpr: number,
): DisplayView {
  const centre = screenToWorld(view, (x + width / 2) / dpr, (y + height / 2) / dpr)
  return { ...view, cx: centre.x, cy: centre.y, width: width / dpr, height: height / dpr }
}

/** The pixels on which a world box lies, grown by `pad` screen pixels; null when it is off the canvas. */
export function pixelsOf(
  box: Box,
  view: DisplayView,
  pad: number,
  { dpr, pxWidth, pxHeight }: Pick<FrameKey, 'dpr' | 'pxWidth' | 'pxHeight'>,
): PixelRect | null {
  const corners = [
    worldToScreen(view, { x: box.minx, y: box.miny }),
    worldToScreen(view, { x: box.maxx, y: box.miny }),
    worldToScreen(view, { x: box.minx, y: box.maxy }),
    worldToScreen(view, { x: box.maxx, y: box.maxy }),
  ]
  const xs = corners.map((corner) => corner.x)
  const ys = corners.map((corner) => corner.y)
  const left = Math.max(0, Math.floor((Math.min(...xs) - pad) * dpr))
  const top = Math.max(0, Math.floor((Math.min(...ys) - pad) * dpr))
  const right = Math.min(pxWidth, Math.ceil((Math.max(...xs) + pad) * dpr))
  const bottom = Math.min(pxHeight, Math.ceil((Math.max(...ys) + pad) * dpr))
  return left < right && top < bottom ? [left, top, right - left, bottom - top] : null
}
