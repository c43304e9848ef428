/**
 * Text in a mirrored block. Its letters are never mirrored, so that it can be read; its alignment is, so
 * that it stays where the mirror puts it.
 */
import type { Entity, Matrix, MTextEntity, TextEntity } from '../model/types.ts'
import { applyVec, DEG, det } from './matrix.ts'

/** Its letters lie around the point, the same on both sides. */
const MIDDLE = 4
const OTHER_SIDE = [2, 1, 0, 3, 4, 5]
/** A baseline turns into a top: the letters then hang below the point that they stood on. */
const OTHER_END = [3, 3, 2, 1]

/** Whether the entity is text that the matrix would mirror. */
export function isMirroredText(e: Entity, m: Matrix): e is TextEntity | MTextEntity {
  return (e.type === 'TEXT' || e.type === 'MTEXT') && det(m) < 0
}

/** `placed` is the text as transformed like any other. */
export function mirroredText<Text extends TextEntity | MTextEntity>(
  e: Text,
  placed: Text,
  m: Matrix,
): Text {
  const was = applyVec(m, { x: Math.cos(e.rot * DEG), y: Math.sin(e.rot * DEG) })
  const isReversed = was.x * Math.cos(placed.rot * DEG) + was.y * Math.sin(placed.rot * DEG) < 0
  if (placed.type === 'MTEXT') {
    const place = (placed.attach || 1) - 1
    const column = place % 3
    const row = (place - column) / 3
    return { ...placed, attach: 1 + (isReversed ? row * 3 + 2 - column : (2 - row) * 3 + column) }
  }
  const isCentred = placed.hAlign === MIDDLE && !placed.vAlign
  if (placed.p2 || isCentred) return placed
  return isReversed
    ? { ...placed, hAlign: OTHER_SIDE[placed.hAlign] ?? placed.hAlign }
    : { ...placed, vAlign: OTHER_END[placed.vAlign] ?? placed.vAlign }
}
