/** The texts in the picture of a dimension, and what they say. */
import { insertMatrix } from '../geometry/insertMatrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import type { Block, Document, MTextEntity, TextEntity } from '../model/types.ts'
import { mtextPlain } from '../text/mtext.ts'
import { textPlain } from '../text/plainText.ts'
import { blockNamed } from './blockNames.ts'

export type PictureText = TextEntity | MTextEntity

/** Old releases keep longer text in a block of its own, which the picture refers to. */
const DEEPEST = 2
/** More references than arrows and such a text no picture has. */
const MOST_REFERENCES = 20

export function textsIn(doc: Document, { entities }: Block, depth = 0): PictureText[] {
  const texts: PictureText[] = []
  let references = 0
  for (const piece of entities) {
    if (piece.type === 'TEXT' || piece.type === 'MTEXT') texts.push(piece)
    if (piece.type !== 'INSERT' || depth === DEEPEST || ++references > MOST_REFERENCES) continue
    const block = blockNamed(doc, piece.block)
    if (!block) continue
    const matrix = insertMatrix(piece, block)
    for (const text of textsIn(doc, block, depth + 1)) {
      texts.push(transformEntity(text, matrix) as PictureText)
    }
  }
  return texts
}

export function saidBy(texts: readonly PictureText[]): string {
  return texts
    .map(({ type, text }) => (type === 'MTEXT' ? mtextPlain(text) : textPlain(text)))
    .join(' ')
}

/** Whether texts show what this MTEXT content shows. */
export function saySame(texts: readonly PictureText[], content: string): boolean {
  return bare(saidBy(texts)) === bare(mtextPlain(content))
}

/** Without what may be written in several ways: blanks, and the signs for diameters and arcs. */
const bare = (text: string): string => text.replace(/[\s⌒]/g, '').replace(/[∅⌀]/g, 'Ø')
