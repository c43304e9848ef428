/** A length that users choose once and need again and again, such as the height of letters. */
import { rootOf } from '../../src/core/model/document.ts'
import type { DisplayView, Document } from '../../src/core/model/types.ts'

/** In pixels: below this, nothing can be read. */
const READABLE = 4
/** Of the view's height: above this share, little else fits in. */
const TOO_LARGE = 0.2

interface Shown {
  doc: Document
  view: DisplayView
}

/**
 * Each drawing keeps its own while it is open, since the next one may have other units and another scale. There, the
 * length chosen last is only offered where it would be of use.
 */
export class DrawingLength {
  private readonly chosen = new WeakMap<Document, number>()
  private last = 0

  of({ doc, view }: Shown): number | null {
    const own = this.chosen.get(rootOf(doc))
    if (own !== undefined) return own
    const pixels = this.last * view.zoom
    return pixels >= READABLE && pixels <= TOO_LARGE * view.height ? this.last : null
  }

  choose({ doc }: Pick<Shown, 'doc'>, length: number): void {
    this.chosen.set(rootOf(doc), length)
    this.last = length
  }
}
