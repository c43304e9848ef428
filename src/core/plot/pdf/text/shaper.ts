/**
 * Text outside the characters of Helvetica: put in the order in which it is seen, each character given a font
 * that has it, and joined. All at size 1.
 */
import type { Glyph } from 'fontkit/core'
import { BIDI, bidiLevels, visualOrder } from '../../../text/bidi.ts'
import { type HelveticaFont, isInHelvetica } from './helvetica.ts'
import type { UnicodeFont } from './unicodeFont.ts'

/** In font units, from the start of its run. */
export interface PlacedGlyph {
  glyph: Glyph
  x: number
  /** How far a mark is moved from there. */
  dx: number
  dy: number
  advance: number
}

/** Glyphs that stand for characters together: a ligature, or a letter with its marks. */
export interface Cluster {
  glyphs: PlacedGlyph[]
  /** In the order in which the line is seen, which is how programs take text from a page. */
  text: string
}

export interface HelveticaRun {
  font: HelveticaFont
  text: string
  width: number
}

export interface GlyphRun {
  font: UnicodeFont
  clusters: Cluster[]
  width: number
}

export interface ShapedText {
  width: number
  /** From left to right. */
  runs: (HelveticaRun | GlyphRun)[]
  /** The characters that no font has, repeats included. Each is drawn as a question mark. */
  missed: string[]
}

interface Segment {
  font: HelveticaFont | UnicodeFont
  level: number
  text: string
}

/** These stay in the font of the letter before them: a mark is placed by it, and words are joined over a space. */
const STICKY = /^[\p{M}\p{Cf}\s]$/u
const MARK = /^\p{M}/u
/** A letter with the marks on it. */
const MARKED = /.\p{M}+/suy
/** No language puts more marks on a letter, and placing many takes time that grows with their square. */
const MOST_MARKS = 30

export const isHelvetica = (font: HelveticaFont | UnicodeFont): font is HelveticaFont =>
  'name' in font

export class Shaper {
  private readonly fonts: readonly UnicodeFont[]
  private readonly known = new Map<string, ShapedText>()

  constructor(fonts: readonly UnicodeFont[]) {
    this.fonts = fonts
  }

  /** `level` is that of a piece which is in its place already; without one the text is a line of its own. */
  shape(text: string, helvetica: HelveticaFont, level?: number): ShapedText {
    const key = `${level ?? ''}\0${helvetica.key}\0${text}`
    let shaped = this.known.get(key)
    if (!shaped) {
      shaped = this.shapeAnew(text, helvetica, level)
      this.known.set(key, shaped)
    }
    return shaped
  }

  private shapeAnew(text: string, helvetica: HelveticaFont, level?: number): ShapedText {
    const missed: string[] = []
    // A letter and its mark are one character where there is one for both.
    const composed = /\p{M}/u.test(text) ? text.normalize('NFC') : text
    const segments = this.segments(composed, helvetica, level, missed)
    const runs = visualOrder(segments).map(runOf)
    return { runs, width: runs.reduce((sum, { width }) => sum + width, 0), missed }
  }

  private segments(
    text: string,
    helvetica: HelveticaFont,
    given: number | undefined,
    missed: string[],
  ): Segment[] {
    const levels = given === undefined ? bidiLevels(text) : null
    const segments: Segment[] = []
    let at = 0
    let marks = 0
    /** The font of a letter with its marks, which no other font can place on it. */
    let letterFont: Segment['font'] | undefined
    const chain = [helvetica, ...this.fonts]
    for (const written of text) {
      const level = levels ? levels[at] : given!
      if (!MARK.test(written)) {
        MARKED.lastIndex = at
        const marked = MARKED.exec(text)
        const parts = marked && [...marked[0]]
        letterFont = parts
          ? chain.find((each) => parts.every((part) => hasCharacter(each, part)))
          : undefined
      }
      at += written.length
      const mirrored = level % 2 ? BIDI().getMirroredCharacter(written) : null
      let drawn = mirrored ?? written
      const last = segments.at(-1)
      let font = STICKY.test(drawn) && last && hasCharacter(last.font, drawn) ? last.font : null
      font ??= letterFont ?? chain.find((each) => hasCharacter(each, drawn)) ?? null
      if (!font) {
        missed.push(written)
        drawn = '?'
        font = helvetica
      }
      marks = MARK.test(drawn) ? marks + 1 : 0
      const isOverfull = marks > 0 && marks % MOST_MARKS === 0
      if (last && last.font === font && last.level === level && !isOverfull) last.text += drawn
      else segments.push({ font, level, text: drawn })
    }
    return segments
  }
}

function hasCharacter(font: HelveticaFont | UnicodeFont, character: string): boolean {
  const codePoint = character.codePointAt(0)!
  return isHelvetica(font) ? isInHelvetica(codePoint) : font.has(codePoint)
}

function runOf({ font, level, text }: Segment): HelveticaRun | GlyphRun {
  const isRightToLeft = level % 2 === 1
  if (isHelvetica(font)) {
    const seen = isRightToLeft ? [...text].reverse().join('') : text
    return { font, text: seen, width: font.width(seen) }
  }
  const { glyphs, positions } = font.layout(text, isRightToLeft)
  let x = 0
  const placed = glyphs.map((glyph, i): PlacedGlyph => {
    const { xAdvance, xOffset, yOffset } = positions[i]
    x += xAdvance
    return { glyph, x: x - xAdvance, dx: xOffset, dy: yOffset, advance: xAdvance }
  })
  return { font, clusters: clustersOf(placed, isRightToLeft), width: x / font.unitsPerEm }
}

function clustersOf(glyphs: PlacedGlyph[], isRightToLeft: boolean): Cluster[] {
  const groups: PlacedGlyph[][] = []
  for (const placed of isRightToLeft ? glyphs.toReversed() : glyphs) {
    const group = groups.at(-1)
    const { codePoints } = placed.glyph
    const isPart = !codePoints.length || MARK.test(String.fromCodePoint(codePoints[0]))
    if (group && isPart) group.push(placed)
    else groups.push([placed])
  }
  const clusters = groups.map((group): Cluster => {
    const characters = group.flatMap(({ glyph }) =>
      glyph.codePoints.map((c) => String.fromCodePoint(c)),
    )
    if (isRightToLeft) characters.reverse()
    return { glyphs: group, text: characters.join('') }
  })
  return isRightToLeft ? clusters.reverse() : clusters
}
