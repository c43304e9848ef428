/** Where a hatch shows its colour or pattern: by the even-odd rule, but islands may end it and texts are kept free. */
import type { HatchEntity, HatchLoop } from '../../model/types.ts'

/** Tells which loops of a hatch have a part in what is filled. */
export function fillingLoops({ loops, islands }: HatchEntity): (loop: HatchLoop) => boolean {
  if (!islands || !loops.some(({ level }) => level === 0)) return () => true
  return ({ level, textBox }) => level === 0 || textBox === true || (level === 1 && islands === 1)
}

/** Whether a hatch fills a place, by the loops that are around it; each is given by its position. */
export function fillsWithin(e: HatchEntity, isAround: (loop: number) => boolean): boolean {
  const isFilling = fillingLoops(e)
  const around = e.loops.filter((loop, i) => isFilling(loop) && isAround(i))
  return around.length % 2 === 1 && !around.some(({ textBox }) => textBox)
}
