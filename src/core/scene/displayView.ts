/**
 * The display view and every way between world points (drawing units, Y up) and screen points
 * (pixels from the top left, Y down). A view is a value: nothing here changes one.
 */
import { givesScale, hasFiniteSize, longerSide } from '../geometry/boxes.ts'
import type { Box, DisplayView, Point } from '../model/types.ts'
import type { DrawingContext } from './draw/drawingContext.ts'

export interface ZoomLimits {
  min: number
  max: number
}

const ANY_ZOOM: ZoomLimits = { min: 1e-9, max: 1e9 }

/** The view that shows the box, with a share of the canvas left free on every side. */
export function fitView(
  box: Box | null,
  width: number,
  height: number,
  margin = 0.05,
  rot = 0,
): DisplayView {
  const view: DisplayView = { cx: 0, cy: 0, zoom: 1, width, height }
  if (rot) view.rot = rot
  if (!hasFiniteSize(box)) return view
  let w = Math.max(box.maxx - box.minx, 1e-9)
  let h = Math.max(box.maxy - box.miny, 1e-9)
  if (rot) {
    const c = Math.abs(Math.cos(rot))
    const s = Math.abs(Math.sin(rot))
    ;[w, h] = [c * w + s * h, s * w + c * h]
  }
  view.zoom = Math.min(width / w, height / h) * (1 - 2 * margin)
  view.cx = box.minx + (box.maxx - box.minx) / 2
  view.cy = box.miny + (box.maxy - box.miny) / 2
  return view
}

export function screenToWorld(view: DisplayView, sx: number, sy: number): Point {
  const u = (sx - view.width / 2) / view.zoom
  const w = (view.height / 2 - sy) / view.zoom
  if (!view.rot) return { x: view.cx + u, y: view.cy + w }
  const c = Math.cos(view.rot)
  const s = Math.sin(view.rot)
  return { x: view.cx + c * u + s * w, y: view.cy - s * u + c * w }
}

export function worldToScreen(view: DisplayView, p: Point): Point {
  const dx = p.x - view.cx
  const dy = p.y - view.cy
  if (!view.rot) {
    return { x: dx * view.zoom + view.width / 2, y: view.height / 2 - dy * view.zoom }
  }
  const c = Math.cos(view.rot)
  const s = Math.sin(view.rot)
  return {
    x: (c * dx - s * dy) * view.zoom + view.width / 2,
    y: view.height / 2 - (s * dx + c * dy) * view.zoom,
  }
}

/** A world angle as the canvas counts it. What runs counter-clockwise in the world stays anticlockwise there. */
export function screenAngle(view: DisplayView, a: number): number {
  return 0 - (a + (view.rot ?? 0))
}

/** The upright view that covers a twisted one: what a twisted picture is drawn through. */
export function turnedView(view: DisplayView): DisplayView {
  if (!view.rot) return view
  const c = Math.abs(Math.cos(view.rot))
  const s = Math.abs(Math.sin(view.rot))
  return {
    cx: view.cx,
    cy: view.cy,
    zoom: view.zoom,
    width: Math.ceil(view.width * c + view.height * s) + 2,
    height: Math.ceil(view.width * s + view.height * c) + 2,
  }
}

/** Turns the canvas, so that what is then drawn for the returned upright view lands where the twisted one has it. */
export function turnedFrame(canvas: DrawingContext, view: DisplayView): DisplayView {
  const upright = turnedView(view)
  if (view.rot) {
    canvas.translate(view.width / 2, view.height / 2)
    canvas.rotate(-view.rot)
    canvas.translate(-upright.width / 2, -upright.height / 2)
  }
  return upright
}

export function visibleWorldBox(view: DisplayView): Box {
  const corners = [
    screenToWorld(view, 0, 0),
    screenToWorld(view, view.width, 0),
    screenToWorld(view, 0, view.height),
    screenToWorld(view, view.width, view.height),
  ]
  const xs = corners.map((p) => p.x)
  const ys = corners.map((p) => p.y)
  return {
    minx: Math.min(...xs),
    miny: Math.min(...ys),
    maxx: Math.max(...xs),
    maxy: Math.max(...ys),
  }
}

/**
 * How far out and in a drawing can be zoomed: from a thousandth of the fitted zoom to where double
 * precision still places points within a small part of a pixel.
 */
export function zoomLimits(box: Box | null, width: number, height: number): ZoomLimits {
  if (!hasFiniteSize(box) || !givesScale(box)) return { ...ANY_ZOOM }
  const size = longerSide(box)
  const magnitude = Math.max(
    Math.abs(box.minx),
    Math.abs(box.maxx),
    Math.abs(box.miny),
    Math.abs(box.maxy),
    size,
  )
  const fit = fitView(box, width, height, 0.04).zoom
  return { min: fit / 1000, max: Math.max(fit, Math.min(1e9 / size, 2 ** 36 / magnitude)) }
}

/**
 * Zooms about a screen point, which keeps showing the same world point. Gives the same view back when
 * the zoom can't change; a view outside the limits is left there, not pulled in.
 */
export function zoomAt(
  view: DisplayView,
  sx: number,
  sy: number,
  factor: number,
  limits: ZoomLimits = ANY_ZOOM,
): DisplayView {
  const upper = Math.max(limits.max, Math.min(view.zoom, 1e9))
  const lower = Math.min(limits.min, view.zoom)
  const zoom = Math.min(upper, Math.max(lower, view.zoom * factor))
  if (zoom === view.zoom) return view
  const before = screenToWorld(view, sx, sy)
  const zoomed = { ...view, zoom }
  const after = screenToWorld(zoomed, sx, sy)
  zoomed.cx += before.x - after.x
  zoomed.cy += before.y - after.y
  return zoomed
}
