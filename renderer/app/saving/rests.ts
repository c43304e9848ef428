/**
 * Does something whenever the hand rests. A program that is ended from outside while its window is in front, as at
 * a logout, gets no time to write anything: what matters must have been written before.
 */

/** The hand rests once it has done nothing for so long. */
const REST_MS = 1000
/** What took a second is not begun again for so many. */
const PAUSE = 50

const MOVES = ['pointerdown', 'pointermove', 'wheel', 'keydown'] as const

/** `act` is told when the hand goes on, so that nobody who draws waits for it. */
export function inRests(
  act: (goesOn: AbortSignal) => Promise<unknown>,
  isBusy: () => boolean,
): void {
  let movedAt = 0
  let pausedUntil = 0
  let willLook = false
  let acting: AbortController | null = null

  const lookIn = (time: number) => {
    willLook = true
    setTimeout(look, time)
  }
  async function look(): Promise<void> {
    const began = performance.now()
    const wait = Math.max(movedAt + REST_MS, pausedUntil) - began
    if (wait > 0) return lookIn(wait)
    if (acting || isBusy()) return lookIn(REST_MS)
    willLook = false
    acting = new AbortController()
    await act(acting.signal)
    acting = null
    const ended = performance.now()
    pausedUntil = ended + (ended - began) * PAUSE
  }

  const moved = () => {
    movedAt = performance.now()
    acting?.abort()
    if (!willLook) lookIn(REST_MS)
  }
  for (const move of MOVES) addEventListener(move, moved, { capture: true, passive: true })
}
