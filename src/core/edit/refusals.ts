/** Why an edit was refused, in words that stand behind the name of the command. */
import { CodedError } from '../model/errors.ts'

/** What the edit commands answer by code alone. */
const CODES: ReadonlyMap<string, string> = new Map([
  ['NOT_FOUND', 'no longer in the drawing'],
  ['NO_INTERSECTION', 'no cutting edge crosses it'],
  ['NO_BOUNDARY', 'nothing to extend to'],
])

export function refusalInWords(error: unknown): string {
  if (error instanceof CodedError && error.words) return error.words
  const message = String((error as Error | null)?.message || error)
  return message.replace(/^Not supported yet: /, '').replace(/\.$/, '')
}

export function reasonInWords({ reason, why }: { reason: string; why?: string }): string {
  return why ?? CODES.get(reason) ?? reason
}
