/** The Helvetica fonts, which every program that reads PDF has: what they can write, and how wide it is. */

/** Thousandths of the size for the codes from 32 to 255. The oblique fonts share them; 0 where there is no character. */
const REGULAR = [
  278, 278, 355, 556, 556, 889, 667, 191, 333, 333, 389, 584, 278, 333, 278, 278, 556, 556, 556,
  556, 556, 556, 556, 556, 556, 556, 278, 278, 584, 584, 584, 556, 1015, 667, 667, 722, 722, 667,
  611, 778, 722, 278, 500, 667, 556, 833, 722, 778, 667, 778, 722, 667, 611, 722, 667, 944, 667,
  667, 611, 278, 278, 278, 469, 556, 333, 556, 556, 500, 556, 556, 278, 556, 556, 222, 222, 500,
  222, 833, 556, 556, 556, 556, 333, 500, 278, 556, 500, 722, 500, 500, 500, 334, 260, 334, 584, 0,
  556, 0, 222, 556, 333, 1000, 556, 556, 333, 1000, 667, 333, 1000, 0, 611, 0, 0, 222, 222, 333,
  333, 350, 556, 1000, 333, 1000, 500, 333, 944, 0, 500, 500, 278, 333, 556, 556, 556, 556, 260,
  556, 333, 737, 370, 556, 584, 333, 737, 333, 400, 584, 333, 333, 333, 556, 537, 278, 333, 333,
  365, 556, 834, 834, 834, 611, 667, 667, 667, 667, 667, 667, 1000, 722, 667, 667, 667, 667, 278,
  278, 278, 278, 722, 722, 778, 778, 778, 778, 778, 584, 778, 722, 722, 722, 722, 667, 667, 611,
  556, 556, 556, 556, 556, 556, 889, 500, 556, 556, 556, 556, 278, 278, 278, 278, 556, 556, 556,
  556, 556, 556, 556, 584, 611, 556, 556, 556, 556, 500, 556, 500,
]
const BOLD = [
  278, 333, 474, 556, 556, 889, 722, 238, 333, 333, 389, 584, 278, 333, 278, 278, 556, 556, 556,
  556, 556, 556, 556, 556, 556, 556, 333, 333, 584, 584, 584, 611, 975, 722, 722, 722, 722, 667,
  611, 778, 722, 278, 556, 722, 611, 833, 722, 778, 667, 778, 722, 667, 611, 722, 667, 944, 667,
  667, 611, 333, 278, 333, 584, 556, 333, 556, 611, 556, 611, 556, 333, 611, 611, 278, 278, 556,
  278, 889, 611, 611, 611, 611, 389, 556, 333, 611, 556, 778, 556, 556, 500, 389, 280, 389, 584, 0,
  556, 0, 278, 556, 500, 1000, 556, 556, 333, 1000, 667, 333, 1000, 0, 611, 0, 0, 278, 278, 500,
  500, 350, 556, 1000, 333, 1000, 556, 333, 944, 0, 500, 556, 278, 333, 556, 556, 556, 556, 280,
  556, 333, 737, 370, 556, 584, 333, 737, 333, 400, 584, 333, 333, 333, 611, 556, 278, 333, 333,
  365, 556, 834, 834, 834, 611, 722, 722, 722, 722, 722, 722, 1000, 722, 667, 667, 667, 667, 278,
  278, 278, 278, 722, 722, 778, 778, 778, 778, 778, 584, 778, 722, 722, 722, 722, 667, 667, 611,
  556, 556, 556, 556, 556, 556, 889, 556, 556, 556, 556, 556, 278, 278, 278, 278, 611, 611, 611,
  611, 611, 611, 611, 584, 611, 611, 611, 611, 611, 556, 611, 556,
]
/** The characters of the codes from 128 to 159. All others are those of Latin-1. */
const HIGH = [
  8364, 0, 8218, 402, 8222, 8230, 8224, 8225, 710, 8240, 352, 8249, 338, 0, 381, 0, 0, 8216, 8217,
  8220, 8221, 8226, 8211, 8212, 732, 8482, 353, 8250, 339, 0, 382, 376,
]

const FIRST = 32
/** By character; a tab is written as a space. */
const codes = new Map([[9, FIRST]])
REGULAR.forEach((width, i) => {
  const code = FIRST + i
  if (width) codes.set(HIGH[code - 128] || code, code)
})

/** The size with capitals 1 high; those of the included fonts are as high but for half a percent. */
export const HELVETICA_SIZE = 1 / 0.718

export function isInHelvetica(codePoint: number): boolean {
  return codes.has(codePoint)
}

export function needsUnicode(text: string): boolean {
  for (let i = 0; i < text.length; i++) if (!codes.has(text.charCodeAt(i))) return true
  return false
}

export interface HelveticaFont {
  readonly name: string
  /** Its name among the resources of a page. */
  readonly key: string
  /** The width of a text at size 1. */
  width(text: string): number
}

function font(name: string, key: string, widths: readonly number[]): HelveticaFont {
  return {
    name,
    key,
    width(text) {
      let sum = 0
      for (let i = 0; i < text.length; i++) {
        sum += widths[(codes.get(text.charCodeAt(i)) ?? FIRST) - FIRST]
      }
      return sum / 1000
    },
  }
}

export const HELVETICA = font('Helvetica', 'H', REGULAR)
const HELVETICA_BOLD = font('Helvetica-Bold', 'HB', BOLD)
const HELVETICA_OBLIQUE = font('Helvetica-Oblique', 'HI', REGULAR)
const HELVETICA_BOLD_OBLIQUE = font('Helvetica-BoldOblique', 'HBI', BOLD)

export function helvetica({ bold, italic }: { bold?: boolean; italic?: boolean }): HelveticaFont {
  if (bold) return italic ? HELVETICA_BOLD_OBLIQUE : HELVETICA_BOLD
  return italic ? HELVETICA_OBLIQUE : HELVETICA
}

/** The text as a string of a content stream. */
export function helveticaString(text: string): string {
  let written = '('
  for (let i = 0; i < text.length; i++) {
    const code = codes.get(text.charCodeAt(i)) ?? FIRST
    const character = String.fromCharCode(code)
    if (code > 126) written += `\\${code.toString(8)}`
    else written += '()\\'.includes(character) ? `\\${character}` : character
  }
  return `${written})`
}
