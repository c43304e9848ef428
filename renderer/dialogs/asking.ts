/**
 * Whether the user is being asked something. What is asked is about the drawing in front: whatever would take its
 * place by itself, such as a drawing that was being read, waits for the answer, which would mean nothing otherwise.
 */
let questions = 0
let isUnderway = false
const waiting: (() => void)[] = []

/** Counts as a question until it settles: a dialog, or what an answer needs before the next question. */
export async function asking<Answer>(question: Promise<Answer>): Promise<Answer> {
  questions += 1
  try {
    return await question
  } finally {
    questions -= 1
    // Once what follows directly from the answer is done.
    setTimeout(callNext)
  }
}

export const isAsking = (): boolean => questions > 0

/** Settles when nothing is asked; for one after another, as each may ask something itself. */
export async function answered(): Promise<void> {
  if (questions || waiting.length) await new Promise<void>((resolve) => waiting.push(resolve))
}

/** Tells whether a command goes on from what a dialog was told. What waited for the dialog waits for its end, too. */
export function goingOn(isOn: boolean): void {
  isUnderway = isOn
  setTimeout(callNext)
}

function callNext(): void {
  if (questions || isUnderway) return
  waiting.shift()?.()
  if (waiting.length) setTimeout(callNext)
}
