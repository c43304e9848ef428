/**
 * Fields for numbers, and how they are read. They are text fields: the browser's own kind drops the decimal
 * comma of most of the world, and makes 2005 of "200,5".
 */
import { el } from './element.ts'
import { toast } from './toast.ts'

/** The number that a text spells, with a point or a comma; null for anything else. */
export function num(typed: string): number | null {
  const text = typed.trim().replace(',', '.')
  const value = Number(text)
  return text && Number.isFinite(value) ? value : null
}

/** Up and down go on by one while that stays within these; what is typed beyond them is told. */
export interface Steps {
  min?: number
  max?: number
}

/** For sizes, which can't be 0. */
export const ABOVE_0: Steps = { min: Number.MIN_VALUE }

/** Without `steps` the arrow keys leave the number alone. */
export function numberField(
  attributes: Record<string, unknown>,
  steps?: Steps | null,
): HTMLInputElement {
  const field = el('input', { type: 'text', inputmode: 'decimal', ...attributes })
  if (steps) field.addEventListener('keydown', (event) => step(field, event, steps))
  let isGivenUp = false
  field.addEventListener('keydown', ({ key }) => {
    isGivenUp = key === 'Escape'
  })
  // Before any other: whoever knows more of the field says it better, or puts the old number back.
  const tell = () => isGivenUp || tellUnusable(field, steps ?? {})
  field.addEventListener('change', tell, { capture: true })
  return field
}

/** What a field holds; NaN, which no condition accepts, when that is no number. */
export function numberIn({ value }: HTMLInputElement): number {
  return num(value) ?? Number.NaN
}

function tellUnusable({ value }: HTMLInputElement, { min = -Infinity, max = Infinity }: Steps) {
  const typed = value.trim()
  const number = num(typed)
  if (!typed) return
  if (number === null) toast(`"${typed}" is not a number.`)
  else if (number < min) toast(`${typed} is too small.`)
  else if (number > max) toast(`${typed} is too large.`)
}

function step(field: HTMLInputElement, event: KeyboardEvent, steps: Steps): void {
  const { min = -Infinity, max = Infinity } = steps
  const by = { ArrowUp: 1, ArrowDown: -1 }[event.key]
  if (!by || event.ctrlKey || event.altKey || event.metaKey) return
  event.preventDefault()
  // 2.3 - 1 is 1.2999999999999998.
  const next = Number(((num(field.value) ?? 0) + by).toPrecision(12))
  if (next < min || next > max) return
  field.value = String(next).replace('.', field.value.includes(',') ? ',' : '.')
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
}
