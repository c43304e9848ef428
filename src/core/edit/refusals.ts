/** Why an edit was refused, in words that stand behind the name of the command. */
import { CodedError } from '../model/errors.ts'

export interface EditFailure {
  id: number
  /** The code of what went wrong, else its message. */
  reason: string
}

/** What the edit commands answer by code alone. */
const CODES: ReadonlyMap<string, string> = new Map([
  ['NOT_FOUND', 'no longer in the drawing'],
  ['NO_INTERSECTION', 'no cutting edge crosses it'],
  ['NO_BOUNDARY', 'nothing to extend to'],
])

/** Beside the failures, which stay what callers know: an id and a reason. */
const told = new WeakMap<EditFailure, string>()

export function failure(id: number, error: unknown): EditFailure {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown }
  return withWords({ id, reason: String(code || message || 'failed') }, refusalInWords(error))
}

export function withWords(failure: EditFailure, words: string): EditFailure {
  told.set(failure, words)
  return failure
}

/** Null when nothing but the reason is known. */
export function wordsOf(failure: EditFailure): string | null {
  return told.get(failure) ?? null
}

export function refusalInWords(error: unknown): string {
  if (error instanceof CodedError && error.words) return error.words
  const message = String((error as Error | null)?.message || error)
  return message.replace(/^Not supported yet: /, '').replace(/\.$/, '')
}

export function reasonInWords(failure: EditFailure): string {
  return wordsOf(failure) ?? CODES.get(failure.reason) ?? failure.reason
}
