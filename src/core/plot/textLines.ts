/** The lines of a single-line text, in its own frame: x along the baseline, y down, before the width factor. */
import { alignedShare, baselineOf } from '../scene/drawn/texts.ts'
import type { TextItem } from '../scene/sceneItems.ts'
import { textAdvance } from '../text/metrics.ts'

export interface TextLines {
  anchor: 'start' | 'middle' | 'end'
  lines: { text: string; x: number; y: number }[]
}

const ANCHORS = ['start', 'middle', 'end'] as const

export function layoutText(item: TextItem): TextLines {
  const { h, font, bold, italic } = item
  const share = alignedShare(item)
  const lines = item.lines.map((line, i) => {
    const text = line.replaceAll('\t', ' ')
    const before = share && share * textAdvance(text, font, bold, italic) * h
    return { text, x: -before || 0, y: baselineOf(item, i) }
  })
  return { anchor: ANCHORS[share * 2], lines }
}
