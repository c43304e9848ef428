import { CodedError } from '../../model/errors.ts'

/** What OFFSET, TRIM and EXTEND refuse to do to an entity. */
export function unsupported(message: string, words: string | null = null): CodedError {
  return new CodedError(`Not supported yet: ${message}`, 'UNSUPPORTED', words)
}

export const tooLarge = () => unsupported('offset distance too large for this polyline')

export const tooManyVertices = () =>
  unsupported(
    'offset of a very long polyline that comes too near to itself',
    'it comes too near to itself at this distance, and has too many vertices to leave that out',
  )
