/**
 * Text under a mirror. Its letters are never mirrored, so that it can be read; its alignment is, so that it
 * fills the place that the mirror gives it, beside the lines that it belongs to.
 */
import type { Entity, Matrix, MTextEntity, Point, TextEntity } from '../model/types.ts'
import { BACKWARD, baselineRise, MIDDLE, UPSIDE_DOWN } from '../text/metrics.ts'
import { applyVec, DEG, det } from './matrix.ts'
import { angleOf, direction, minus, plus } from './vectors.ts'

const OTHER_SIDE = [2, 1, 0, 3, 4, 5]
/** The letters hang below the point that they stood on, and the other way round. */
const OTHER_END = [3, 1, 2, 0]

/** Whether the entity is text that the matrix would mirror. */
export function isMirroredText(e: Entity, m: Matrix): e is TextEntity | MTextEntity {
  return (e.type === 'TEXT' || e.type === 'MTEXT') && det(m) < 0
}

/** Whether the letters now run the other way; if not, the mirror swaps above and below. */
function isReversed(from: Pick<TextEntity, 'rot'>, to: Pick<TextEntity, 'rot'>, m: Matrix) {
  const was = applyVec(m, direction(from.rot * DEG))
  const is = direction(to.rot * DEG)
  return was.x * is.x + was.y * is.y < 0
}

/** The attachment point that an MTEXT has once the mirror has moved and turned it. */
export function mirroredAttachment(
  e: MTextEntity,
  placed: Pick<MTextEntity, 'rot'>,
  m: Matrix,
): number {
  return otherAttachment(e.attach || 1, !isReversed(e, placed, m))
}

/** Columns change places, or the rows do. */
export function otherAttachment(attach: number, byRows: boolean): number {
  if (attach < 1 || attach > 9) return attach
  const column = (attach - 1) % 3
  const row = (attach - 1 - column) / 3
  return byRows ? attach + 6 - 6 * row : attach + 2 - 2 * column
}

/** `placed` is the text as moved and turned by the mirror. */
export function mirroredText(e: TextEntity, placed: TextEntity, m: Matrix): TextEntity {
  const aligned = { ...placed }
  const isCentred = e.hAlign === MIDDLE && !e.vAlign
  if (isReversed(e, placed, m)) aligned.hAlign = OTHER_SIDE[e.hAlign] ?? e.hAlign
  else if (!e.p2 && !isCentred) aligned.vAlign = OTHER_END[e.vAlign] ?? e.vAlign
  // Slanted letters and those above their descenders have no alignment that is the other one's mirror image.
  const aside = minus(applyVec(m, toMiddle(e)), toMiddle(aligned))
  aligned.p = plus(placed.p, aside)
  if (placed.p2) aligned.p2 = plus(placed.p2, aside)
  return aligned
}

/** From where a text is aligned to half way up its capitals. */
function toMiddle(e: TextEntity): Point {
  const { p, p2, height, oblique, genFlags = 0 } = e
  const rise = ((p2 ? 0 : baselineRise(e.hAlign, e.vAlign)) + 0.5) * height
  const lean = rise * Math.tan((oblique ?? 0) * DEG)
  const up = genFlags & UPSIDE_DOWN ? -rise : rise
  const along = genFlags & BACKWARD ? -lean : lean
  const { x, y } = direction(p2 ? angleOf(p, p2) : e.rot * DEG)
  return { x: along * x - up * y, y: along * y + up * x }
}
