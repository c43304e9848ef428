/**
 * Whether the user is typing in the window. What comes up by itself, such as a drawing that has been read or a message
 * about it, waits for a pause: it would get the rest of what is typed, and an Enter that answers what nobody has read.
 */

/** Whoever has touched no key for so long looks at the window. */
const PAUSE_MS = 1500
/** Enter repeats a command that has just ended, by a hand that doesn't look up. */
const REPEAT_MS = 400
const LOOK_AGAIN_MS = 50

/** What is begun in the window. */
interface Begun {
  /** It asks for more, which may be typed at any moment. */
  goesOn(): boolean
  /** The rest would mean something else in another drawing. */
  belongsHere(): boolean
}

let begun: Begun = { goesOn: () => false, belongsHere: () => false }
let typedAt = Number.NEGATIVE_INFINITY

const isWithin = (time: number) => performance.now() - typedAt < time
const isTyping = () => isWithin(PAUSE_MS) && begun.goesOn()

/** Whether another drawing must not take the front now. */
export const isWriting = (): boolean => isTyping() || begun.belongsHere()

/** Settles once what is begun is finished, or the hand has left the keys. */
export const doneTyping = (): Promise<void> => endOf(() => isTyping() || isWithin(REPEAT_MS))

/** Settles once another drawing may take the front. */
export const doneWriting = (): Promise<void> => endOf(isWriting)

async function endOf(isGoingOn: () => boolean): Promise<void> {
  while (isGoingOn()) await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS))
}

export function followTyping(inWindow: Begun): void {
  begun = inWindow
  const options = { capture: true }
  const left = () => {
    typedAt = Number.NEGATIVE_INFINITY
  }
  const typed = ({ target, ctrlKey, altKey, metaKey }: KeyboardEvent) => {
    // A shortcut begins something else; with Alt it is how some keyboards type a character.
    if ((ctrlKey && !altKey) || metaKey) left()
    else if (!(target as Element).closest('dialog')) typedAt = performance.now()
  }
  addEventListener('keydown', typed, options)
  addEventListener('pointerdown', left, options)
  addEventListener('blur', left)
}
