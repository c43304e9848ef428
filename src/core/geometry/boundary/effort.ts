import { CodedError } from '../../model/errors.ts'

/** A few seconds of work. */
const MOST = 1_000_000_000
/** What comparing two shapes costs, where comparing their boxes costs 1. */
export const SHAPES = 500

/** What a search for a region may still spend: a small file can stack outlines without end. */
export class Effort {
  private left: number

  constructor(most = MOST) {
    this.left = most
  }

  spend(effort: number): void {
    this.left -= effort
    if (this.left < 0) {
      throw new CodedError(
        'Too many objects in view to find a boundary there. Zoom in and try again.',
        'TOO_MANY',
      )
    }
  }
}
