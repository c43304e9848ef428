/** What kept a file from being written, where Node.js knows only the number that the system gives the error. */
import { codeOf } from '../../src/core/model/errors.ts'

const UNNAMED: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  // The quota is used up; the server knows the file no more.
  linux: { 122: 'EDQUOT', 116: 'ESTALE' },
  darwin: { 69: 'EDQUOT', 70: 'ESTALE' },
}

export function diskCode(error: unknown, platform: string = process.platform): string {
  const code = codeOf(error)
  const [, number] = /^Unknown system error -(\d+)$/.exec(code) ?? []
  return (number && UNNAMED[platform]?.[number]) || code
}

/** No room is left for the user. */
export const isFull = (code: string): boolean => code === 'ENOSPC' || code === 'EDQUOT'
