/**
 * Where the pieces of a text stand, in its own frame: x along the text, y down, from its insertion point; the same
 * on the screen and in all that is plotted.
 */
import { reorderLines, reorderRules } from '../../text/bidi.ts'
import { baselineRise, LETTER_WIDTH, LINE_PITCH, shareBefore } from '../../text/metrics.ts'
import {
  type LaidOutGlyph,
  type LaidOutRule,
  layoutMText,
  type MTextLayout,
  measureIn,
} from '../../text/mtextLayout.ts'
import type { TextItem } from '../sceneItems.ts'

/** The baseline of a line of a single-line text, which may hold line breaks. */
export function baselineOf({ h, hAlign, vAlign }: TextItem, line: number): number {
  return (line * LINE_PITCH - baselineRise(hAlign, vAlign)) * h
}

/** What of each line's width lies before the insertion point: nothing, half or all. */
export function alignedShare({ hAlign }: TextItem): 0 | 0.5 | 1 {
  return shareBefore(hAlign)
}

/** The layout of an MTEXT in the fonts of the window, right-to-left text in place; made once. */
export function shownLayout(item: TextItem): MTextLayout {
  if (item.lay) return item.lay
  item._lay ??= laidOutInWindow(item)
  return item._lay
}

function laidOutInWindow({ mt, font, boxW, attach, lineSpacing }: TextItem): MTextLayout {
  if (!mt) throw new Error('The item is no MTEXT.')
  const measure = measureIn(font)
  const layout = layoutMText(mt, { width: boxW, attach, lineSpacing, measure })
  const glyphs = reorderLines(
    layout.glyphs,
    (text, _level, glyph) => measure(text, glyph) * glyph.wf * glyph.track,
  )
  if (glyphs === layout.glyphs) return layout
  return { ...layout, glyphs, rules: reorderRules(layout.rules, glyphs) }
}

/** What tracking adds between two characters. */
export function letterSpacing({ track, h }: Pick<LaidOutGlyph, 'track' | 'h'>): number {
  return track ? (track - 1) * h * LETTER_WIDTH : 0
}

export function ruleWidth({ h }: Pick<LaidOutRule, 'h'>): number {
  return 0.06 * h
}
