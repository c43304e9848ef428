/**
 * Whether the user is typing a line or a text in the window. What comes up by itself, such as a drawing that has been
 * read or a message about it, waits for the end of that: it would get the rest of the line, and its Enter, which would
 * answer what nobody has read.
 */
let field: Element | null = null
const waiting: (() => void)[] = []

export const isTyping = (): boolean => field !== null

/** Settles once the line begun is entered, cleared or left. */
export async function doneTyping(): Promise<void> {
  while (field) await new Promise<void>((resolve) => waiting.push(resolve))
}

function end(): void {
  field = null
  // Once the key or click has done its work, which may lead to a question of its own.
  setTimeout(() => {
    for (const resolve of waiting.splice(0)) resolve()
  })
}

/** A key that does something else than typing on in the field. */
function endsTyping({ key, ctrlKey, metaKey, target }: KeyboardEvent): boolean {
  if (key === 'Enter') return target instanceof HTMLInputElement
  return key === 'Escape' || ctrlKey || metaKey || /^F\d+$/.test(key)
}

export function followTyping(): void {
  document.addEventListener('input', ({ target }) => {
    const edited = target as HTMLElement
    if (edited.closest('dialog')) return
    const text = 'value' in edited ? String(edited.value) : edited.textContent
    if (text?.trim()) field = edited
    else end()
  })
  const options = { capture: true }
  addEventListener('keydown', (event) => endsTyping(event) && end(), options)
  addEventListener('pointerdown', ({ target }) => field?.contains(target as Node) || end(), options)
  addEventListener('blur', end)
}
