/**
 * How high formatted text is. The height of the object is only that of letters which no code gives another; where the
 * codes give one to all of them, that is the height which people see and mean.
 */
import type { MTextEntity, TextEntity } from '../model/types.ts'
import { parseMText } from './mtext.ts'
import { isTextRun } from './mtextModel.ts'
import { scaledLengths } from './plainText.ts'

type Written = Pick<MTextEntity, 'text' | 'height'>

/** The height that all letters have, or else the object's own. */
export function lettersHeight({ text, height }: Written): number {
  const runs = parseMText(text, { height }).paras.flatMap((paragraph) => paragraph.runs)
  const letters = runs.filter(isTextRun).filter((run) => run.text.trim())
  const first = letters[0]?.props.h ?? height
  return letters.every(({ props }) => props.h === first) ? first : height
}

/** The height that people see of a text of either kind. */
export function seenHeight(e: TextEntity | MTextEntity): number {
  return e.type === 'MTEXT' ? lettersHeight(e) : e.height
}

/** The text in another height: what is smaller or larger in it, such as a fraction, stays so. */
export function inHeight(written: Written, wanted: number): Written {
  const scale = wanted / lettersHeight(written)
  if (!Number.isFinite(scale)) return { ...written, height: wanted }
  const { text, height } = written
  return { text: scaledLengths(text, scale), height: Number((height * scale).toPrecision(12)) }
}
