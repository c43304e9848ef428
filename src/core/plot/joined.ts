/** The pieces of a large file as one. */
import { nextTask } from '../model/steps.ts'

/** Bytes copied before the window gets its turn. */
const STRETCH = 4 << 20

export async function joined(pieces: readonly Uint8Array[]): Promise<Uint8Array<ArrayBuffer>> {
  const whole = new Uint8Array(pieces.reduce((sum, { length }) => sum + length, 0))
  let at = 0
  let copied = 0
  for (const piece of pieces) {
    whole.set(piece, at)
    at += piece.length
    copied += piece.length
    if (copied < STRETCH) continue
    copied = 0
    await nextTask()
  }
  return whole
}
