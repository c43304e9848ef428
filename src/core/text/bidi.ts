/**
 * Puts right-to-left text into the order in which it is read. Lines are laid out from the first
 * character to the last; here their pieces change places, while each keeps its characters in order.
 */
import createBidi from 'bidi-js'
import type { LaidOutGlyph, LaidOutRule } from './mtextLayout.ts'

type Resolver = ReturnType<typeof createBidi>
let resolver: Resolver | null = null

/** The shared resolver of the Unicode Bidirectional Algorithm. */
export function BIDI(): Resolver {
  resolver ??= createBidi()
  return resolver
}

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/

function hasRtl(text: string): boolean {
  return RIGHT_TO_LEFT.test(text)
}

/** The embedding level of each UTF-16 unit in text that runs left to right as a whole. */
export function bidiLevels(text: string): Uint8Array {
  // The resolver reads half a surrogate pair as a Latin letter; an emoji takes its side like a dash.
  const single = text.replace(/[\ud800-\udbff][\udc00-\udfff]/g, (pair) =>
    BIDI().getBidiCharTypeName(pair) === 'ON' ? '\u2603\u2603' : pair,
  )
  return BIDI().getEmbeddingLevels(single, 'ltr').levels
}

/** From the order of reading aloud to the order on the line: the highest levels turn around first. */
export function visualOrder<Item extends { level: number }>(items: readonly Item[]): Item[] {
  const ordered = [...items]
  const highest = items.reduce((level, item) => Math.max(level, item.level), 0)
  for (let level = highest; level > 0; level--) {
    let start = 0
    while (start < ordered.length) {
      let end = start
      while (end < ordered.length && ordered[end].level >= level) end++
      for (let i = start, j = end - 1; i < j; i++, j--) {
        ;[ordered[i], ordered[j]] = [ordered[j], ordered[i]]
      }
      start = end + 1
    }
  }
  return ordered
}

type Piece = LaidOutGlyph & { level: number; src: LaidOutGlyph; w: number }
export type PieceWidth = (text: string, level: number, glyph: LaidOutGlyph) => number

/**
 * Replaces every line with right-to-left text by its pieces where they belong. Lines with fractions or
 * stroke-font text stay as they are; when nothing moved, the list given comes back.
 */
export function reorderLines(glyphs: LaidOutGlyph[], width: PieceWidth): LaidOutGlyph[] {
  if (!glyphs.some((glyph) => hasRtl(glyph.text))) return glyphs
  const lines = new Map<number, LaidOutGlyph[]>()
  for (const glyph of glyphs) {
    if (glyph.li === undefined) continue
    const line = lines.get(glyph.li)
    if (line) line.push(glyph)
    else lines.set(glyph.li, [glyph])
  }
  const reordered = new Map<number, Piece[]>()
  for (const [li, line] of lines) {
    const isMovable = line.every((glyph) => glyph.w !== undefined && !glyph.stroke)
    if (isMovable && line.some((glyph) => hasRtl(glyph.text))) {
      reordered.set(li, placedPieces(line, width))
    }
  }
  if (!reordered.size) return glyphs
  return glyphs.flatMap((glyph) => {
    const pieces = glyph.li === undefined ? undefined : reordered.get(glyph.li)
    if (!pieces) return [glyph]
    return lines.get(glyph.li!)![0] === glyph ? pieces : []
  })
}

function placedPieces(line: readonly LaidOutGlyph[], width: PieceWidth): Piece[] {
  const levels = bidiLevels(line.map((glyph) => glyph.text).join(''))
  const pieces: Piece[] = []
  let before = 0
  for (const src of line) {
    const { length } = src.text
    for (let start = 0; start < length; ) {
      const level = levels[before + start]
      let end = start + 1
      while (end < length && levels[before + end] === level) end++
      const text = src.text.slice(start, end)
      // A tab is as wide as its way to the next stop.
      const w = text === '\t' ? src.w! : width(text, level, src)
      pieces.push({ ...src, text, level, src, w })
      start = end
    }
    before += length
  }
  let x = line.reduce((left, glyph) => Math.min(left, glyph.x), Infinity)
  for (const piece of visualOrder(pieces)) {
    piece.x = x
    x += piece.w
  }
  return pieces
}

/** Lets underlines and their like follow the pieces that `reorderLines` moved. */
export function reorderRules(rules: LaidOutRule[], out: readonly LaidOutGlyph[]): LaidOutRule[] {
  const lines = new Map<number | undefined, Piece[]>()
  for (const glyph of out) {
    if (!glyph.src) continue
    const line = lines.get(glyph.li)
    if (line) line.push(glyph as Piece)
    else lines.set(glyph.li, [glyph as Piece])
  }
  if (!lines.size) return rules
  for (const line of lines.values()) line.sort((a, b) => middleOf(a) - middleOf(b))
  return rules.flatMap((rule) => {
    const under = piecesWithin(lines.get(rule.li) ?? [], rule)
    if (!under.length) return [rule]
    return under.map(({ x, w }) => ({ ...rule, x1: x, x2: x + w }))
  })
}

/** Where the text of a piece was before it moved. */
function middleOf({ src }: Piece): number {
  return src.x + (src.w ?? 0) / 2
}

/** The pieces that a rule ran along, out of a line in the order of their former places. */
function piecesWithin(line: readonly Piece[], { x1, x2 }: LaidOutRule): Piece[] {
  let first = 0
  for (let end = line.length; first < end; ) {
    const at = (first + end) >> 1
    if (middleOf(line[at]) < x1) first = at + 1
    else end = at
  }
  let last = first
  while (last < line.length && middleOf(line[last]) <= x2) last++
  return line.slice(first, last)
}
