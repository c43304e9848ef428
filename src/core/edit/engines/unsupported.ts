import { unsupportedError } from './editSets.ts'

/** What OFFSET, TRIM and EXTEND refuse to do to an entity. */
export const unsupported = (message: string, words: string | null = null) =>
  unsupportedError(`Not supported yet: ${message}`, words)

export const tooLarge = () => unsupported('offset distance too large for this polyline')

export const tooManyVertices = () =>
  unsupported(
    'offset of a very long polyline that comes too near to itself',
    'it comes too near to itself at this distance, and has too many vertices to leave that out',
  )
