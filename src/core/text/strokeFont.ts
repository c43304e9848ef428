/**
 * The single-stroke font that stands in for the compiled shape fonts which drawings name but don't
 * carry, and the symbols that some fonts show for letters.
 */
import { TAU } from '../geometry/matrix.ts'
import { FUTURAL } from './hersheyFutural.ts'
import { isTextRun, type MTextModel } from './mtextModel.ts'
import { SOFT_HYPHEN } from './plainText.ts'

/** Height of capitals in font units. */
const CAP = 21

/** A polyline as x0, y0, x1, y1, ...; y runs up from the baseline. */
export type Stroke = readonly number[]

interface Glyph {
  /** Left and right bound. */
  l: number
  r: number
  strokes: readonly Stroke[]
}

/** A line of text as strokes, from the start of its baseline. */
export interface StrokeLayout {
  strokes: Stroke[]
  width: number
}

const TEXT_SHAPE_FONTS = new Set(
  (
    'romans romand romanc romant simplex complex italic italicc italict txt monotxt isocp isocp2 ' +
    'isocp3 isoct isoct2 isoct3 isocteur isocpeur scripts scriptc'
  ).split(' '),
)
const SYMBOL_FONTS = /^(?:(?:am|ai)?gdt|sy[a-z]*|greek[sc]|gothic[egi]|cyrillic|cyriltlc)$/

function fileName(font: string): string {
  return font
    .trim()
    .toLowerCase()
    .replace(/^.*[/\\]/, '')
}

/** "simplex" when text in this font is drawn with strokes, null when a canvas font shows it. */
export function shxSubstitute(font: string | null | undefined): 'simplex' | null {
  const file = fileName(font ?? '')
  const base = file.replace(/\.(?:shx|ttf|otf|ttc)$/, '')
  if (SYMBOL_FONTS.test(base)) return null
  return file.endsWith('.shx') || TEXT_SHAPE_FONTS.has(file) ? 'simplex' : null
}

let glyphs: Map<number, Glyph> | null = null

function simplex(): Map<number, Glyph> {
  if (glyphs) return glyphs
  glyphs = new Map(FUTURAL.map((record, i) => [32 + i, parseGlyph(record)]))
  const space = glyphs.get(32)!
  const letterO = glyphs.get(79)!
  const diameter = { ...letterO, strokes: [...letterO.strokes, [-9, -2, 9, 23]] }
  const circle = Array.from({ length: 17 }, (_, i) => (i * TAU) / 16)
  glyphs.set(0xb0, {
    l: -5,
    r: 5,
    strokes: [circle.flatMap((angle) => [3 * Math.cos(angle), 18 + 3 * Math.sin(angle)])],
  })
  glyphs.set(0xb1, {
    l: -13,
    r: 13,
    strokes: [
      [0, 18, 0, 6],
      [-8, 12, 8, 12],
      [-8, 0, 8, 0],
    ],
  })
  for (const code of [0xd8, 0xf8, 0x2205, 0x2300]) glyphs.set(code, diameter)
  for (const code of [0xa0, 0x09]) glyphs.set(code, space)
  glyphs.set(SOFT_HYPHEN.charCodeAt(0), { l: 0, r: 0, strokes: [] })
  return glyphs
}

const BASELINE = 9

function parseGlyph(record: string): Glyph {
  const value = (i: number): number => record.charCodeAt(i) - 82
  const strokes: number[][] = []
  let stroke: number[] = []
  for (let i = 10; i + 1 < record.length; i += 2) {
    if (record[i] === ' ' && record[i + 1] === 'R') {
      strokes.push(stroke)
      stroke = []
    } else stroke.push(value(i), BASELINE - value(i + 1))
  }
  strokes.push(stroke)
  return { l: value(8), r: value(9), strokes: strokes.filter((points) => points.length >= 4) }
}

/** The text as strokes with capitals `h` high; null when the font lacks one of its characters. */
export function strokeLayout(text: string, h: number, track = 1): StrokeLayout | null {
  const font = simplex()
  const k = h / CAP
  const strokes: Stroke[] = []
  let pen = 0
  for (const character of text) {
    const glyph = font.get(character.codePointAt(0)!)
    if (!glyph) return null
    for (const stroke of glyph.strokes) {
      const placed = new Array<number>(stroke.length)
      for (let i = 0; i < stroke.length; i += 2) {
        placed[i] = (stroke[i] - glyph.l) * k + pen
        placed[i + 1] = stroke[i + 1] * k
      }
      strokes.push(placed)
    }
    pen += (glyph.r - glyph.l) * k * track
  }
  return { strokes, width: pen }
}

/** The width that `strokeLayout` gives at height 1, without the strokes. */
export function strokeAdvance(text: string): number | null {
  const font = simplex()
  let width = 0
  for (const character of text) {
    const glyph = font.get(character.codePointAt(0)!)
    if (!glyph) return null
    width += glyph.r - glyph.l
  }
  return width / CAP
}

/** How high the strokes of a text rise, for capitals 1 high: brackets and slashes stand above them. */
export function strokeTop(text: string): number {
  const font = simplex()
  let top = CAP
  for (const character of text) {
    for (const stroke of font.get(character.codePointAt(0)!)?.strokes ?? []) {
      for (let i = 1; i < stroke.length; i += 2) if (stroke[i] > top) top = stroke[i]
    }
  }
  return top / CAP
}

const GDT_MAP: Readonly<Record<string, string>> = {
  a: '\u2220', // angularity
  b: '\u27c2', // perpendicularity
  c: '\u25b1', // flatness
  d: '\u2313', // surface profile
  e: '\u25cb', // circularity
  f: '\u2225', // parallelism
  g: '\u232d', // cylindricity
  h: '\u2197', // circular runout
  i: '\u232f', // symmetry
  j: '\u2316', // position
  k: '\u2312', // line profile
  l: '\u24c1', // least material condition
  m: '\u24c2', // maximum material condition
  n: '\u2300', // diameter
  p: '\u24c5', // projected tolerance zone
  r: '\u25ce', // concentricity
  s: '\u24c8', // regardless of feature size
  t: '\u2330', // total runout
  u: '\u23e4', // straightness
}

/** Whether the letters of this font stand for tolerance symbols. */
export function isGdtFont(font: string | null | undefined): boolean {
  return /^(?:am|ai)?gdt(?:\.(?:shx|ttf|otf))?$/.test(fileName(font ?? ''))
}

/** What text in such a font shows. */
export function gdtText(text: string): string {
  return text.replace(/[a-z]/g, (letter) => GDT_MAP[letter] ?? letter)
}

const LATIN = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz·'
/** What the font Symbol shows in their places. */
const SYMBOLS = 'ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖαβχδεφγηιϕκλμνοπθρστυϖωξψζ•'

function isSymbolFont(font: string | null): boolean {
  return /^symbol(?:\.ttf)?$/.test(fileName(font ?? ''))
}

/** Whether letters in this font show as symbols. */
export function hasSymbols(font: string | null): boolean {
  return isGdtFont(font) || isSymbolFont(font)
}

function symbolText(text: string): string {
  return text.replace(/[a-z·]/gi, (letter) => SYMBOLS[LATIN.indexOf(letter)])
}

/** Shows the symbols of all runs in fonts of symbols; changes the model it is given. */
export function gdtModel(model: MTextModel, styleIsGdt: boolean): MTextModel {
  for (const paragraph of model.paras) {
    for (const run of paragraph.runs) {
      if (!isTextRun(run)) continue
      const { font } = run.props
      if (font ? isGdtFont(font) : styleIsGdt) run.text = gdtText(run.text)
      else if (isSymbolFont(font)) run.text = symbolText(run.text)
    }
  }
  return model
}
