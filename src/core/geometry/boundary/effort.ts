import { CodedError } from '../../model/errors.ts'

/** A few seconds of work. */
const MOST = 1_000_000_000
/** What comparing two shapes costs, where comparing their boxes costs 1. */
export const SHAPES = 500

/** Collected within a second. */
const MOST_OUTLINES = 250_000

/** What a search for a region may still spend: a small file can stack outlines without end. */
export class Effort {
  private left: number
  private outlinesLeft: number

  constructor(most = MOST, mostOutlines = MOST_OUTLINES) {
    this.left = most
    this.outlinesLeft = mostOutlines
  }

  spend(effort: number): void {
    this.left -= effort
    if (this.left < 0) throw tooMany()
  }

  /** Told of each outline as it is found, so that too many are refused before anything is done with them. */
  countOutline(): void {
    if (--this.outlinesLeft < 0) throw tooMany()
  }
}

function tooMany(): CodedError {
  return new CodedError(
    'Too many objects in view to find a boundary there. Zoom in and try again.',
    'TOO_MANY',
  )
}
