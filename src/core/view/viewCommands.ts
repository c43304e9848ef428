/**
 * The thinking behind the view commands: the way back through earlier views, what ZOOM accepts as typed,
 * and how far one turn of the wheel goes.
 */
import { finiteOrNull } from '../geometry/boxes.ts'
import { unionBox } from '../geometry/matrix.ts'
import type { Box, DisplayView, Entity } from '../model/types.ts'
import type { SpatialIndex } from '../pick/spatialIndex.ts'
import { parseZoomFactor, ZOOMFACTOR_DEFAULT } from './zoomFactor.ts'

const VIEW_HISTORY_LIMIT = 10
/** View changes closer together than this, in milliseconds, are one gesture. */
const VIEW_GESTURE_MS = 400

export type PastView = Pick<DisplayView, 'cx' | 'cy' | 'zoom' | 'rot'>

interface Trail {
  /** Earlier views, oldest first. */
  stack: PastView[]
  current: PastView | null
  changedAt: number
}

const isSame = (a: PastView | null, b: PastView) =>
  a?.cx === b.cx && a.cy === b.cy && a.zoom === b.zoom && a.rot === b.rot

/** Earlier views of each space, a whole wheel roll or pan counting as one step. */
export class ViewHistory {
  private readonly limit: number
  private readonly gestureMs: number
  private readonly trails = new Map<string, Trail>()

  constructor({ limit = VIEW_HISTORY_LIMIT, gestureMs = VIEW_GESTURE_MS } = {}) {
    this.limit = limit
    this.gestureMs = gestureMs
  }

  private trail(key: string): Trail {
    let trail = this.trails.get(key)
    if (!trail) {
      trail = { stack: [], current: null, changedAt: Number.NEGATIVE_INFINITY }
      this.trails.set(key, trail)
    }
    return trail
  }

  /** The space `key` shows `view` at the time `now`. */
  observe(key: string, { cx, cy, zoom, rot = 0 }: PastView, now: number): void {
    const trail = this.trail(key)
    const { stack, current } = trail
    const view = { cx, cy, zoom, rot }
    if (isSame(current, view)) return
    if (current && now - trail.changedAt > this.gestureMs) {
      stack.push(current)
      if (stack.length > this.limit) stack.shift()
    }
    trail.changedAt = now
    trail.current = view
  }

  /** The next change is a step of its own, however soon it comes. */
  breakGesture(key: string): void {
    this.trail(key).changedAt = Number.NEGATIVE_INFINITY
  }

  /** Takes the view to go back to off the trail; null when there is none. */
  previous(key: string, now = 0): PastView | null {
    const trail = this.trail(key)
    let view = trail.stack.pop()
    while (view && isSame(trail.current, view)) view = trail.stack.pop()
    if (!view) return null
    trail.current = view
    trail.changedAt = now
    return { ...view }
  }
}

export type ZoomOption = 'all' | 'extents' | 'window' | 'previous' | 'object'
export type ZoomInput = { opt: ZoomOption } | { mode: 'xp'; k: number } | { scale: number }

const ZOOM_OPTIONS: readonly ZoomOption[] = ['all', 'extents', 'window', 'previous', 'object']
const NUMBER = String.raw`\+?((?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)`
const PAPER_SCALE = new RegExp(String.raw`^${NUMBER}(?:/${NUMBER})?\s*xp$`)
const SCALE = new RegExp(String.raw`^${NUMBER}\s*x$`)

/** What was typed at ZOOM: an option or its first letter, "2x", or "1/50xp" relative to paper. */
export function parseZoomInput(text: string): ZoomInput | null {
  const typed = text.trim().toLowerCase()
  const opt = ZOOM_OPTIONS.find((option) => typed === option || typed === option[0])
  if (opt) return { opt }
  const numbers = typed.replace(',', '.')
  const paper = PAPER_SCALE.exec(numbers)
  if (paper) {
    const k = Number(paper[1]) / Number(paper[2] ?? 1)
    return k > 0 && Number.isFinite(k) ? { mode: 'xp', k } : null
  }
  const scale = Number(SCALE.exec(numbers)?.[1])
  return scale > 0 && Number.isFinite(scale) ? { scale } : null
}

/** The box around what has one; endless lines have none. The index knows the boxes of a million entities. */
export function entitiesBox(entities: Iterable<Entity>, index: SpatialIndex): Box | null {
  let box: Box | null = null
  for (const entity of entities) box = unionBox(box, finiteOrNull(index.bboxOf(entity)))
  return box
}

/** Pixels that one line of a wheel event stands for. */
const LINE_DELTA = 33
/** Four notches. */
const MAX_DELTA = 400

/** By how much one wheel event scales the view: above 1 zooms in. */
export function wheelScale(zoomFactor: number, deltaY: number, deltaMode = 0): number {
  const factor = parseZoomFactor(zoomFactor) ?? ZOOMFACTOR_DEFAULT
  const pixels = deltaMode === 1 ? deltaY * LINE_DELTA : deltaY
  const delta = Math.max(-MAX_DELTA, Math.min(MAX_DELTA, pixels))
  return (1 + factor / 220) ** (-delta / 100)
}
