/** The lines of a single-line text, in its own frame: x along the baseline, y down, before the width factor. */
import { alignedShare, baselineOf } from '../scene/drawn/texts.ts'
import type { TextItem } from '../scene/sceneItems.ts'

export interface TextLines {
  anchor: 'start' | 'middle' | 'end'
  lines: { text: string; x: number; y: number; width: number }[]
}

const ANCHORS = ['start', 'middle', 'end'] as const

/** `measure` tells the width of a text at the item's height. */
export function layoutText(item: TextItem, measure: (text: string) => number): TextLines {
  const share = alignedShare(item)
  const lines = item.lines.map((line, i) => {
    const text = line.replaceAll('\t', ' ')
    const width = measure(text)
    return { text, x: -width * share || 0, y: baselineOf(item, i), width }
  })
  return { anchor: ANCHORS[share * 2], lines }
}
