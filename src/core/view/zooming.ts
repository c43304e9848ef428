/** What ZOOM accepts as typed, and how far one turn of the wheel goes. */
import { isSomewhere } from '../geometry/boxes.ts'
import { unionBox } from '../geometry/matrix.ts'
import type { Box, Entity } from '../model/types.ts'
import type { SpatialIndex } from '../pick/spatialIndex.ts'
import { parseZoomFactor, ZOOMFACTOR_DEFAULT } from './zoomFactor.ts'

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

/** The box around what has one; endless lines and what is damaged have none. The index knows the boxes of a million entities. */
export function entitiesBox(entities: Iterable<Entity>, index: SpatialIndex): Box | null {
  let box: Box | null = null
  for (const entity of entities) {
    const own = index.bboxOf(entity)
    if (own && isSomewhere(own)) box = unionBox(box, own)
  }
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
