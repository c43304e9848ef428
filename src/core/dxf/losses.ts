/**
 * What a file holds beyond what the drawing keeps. It is counted while reading. What the screen lacks is told
 * when the drawing opens; all of it is told before a save leaves it out of the file.
 */
import type { Document } from '../model/types.ts'

/**
 * One of them, and several. Each names what is lost, not the object that stays without it. A % stands for
 * "shown" or "saved": only what has one can be missed on the screen.
 */
const TEXTS = {
  height: ["object's height (saved flat)", "objects' heights (saved flat)"],
  gradient: ['gradient fill (% in one colour)', 'gradient fills (% in one colour)'],
  hatchBackground: [
    'background colour of a hatch (not %)',
    'background colours of hatches (not %)',
  ],
  textFrame: ['text frame (not %)', 'text frames (not %)'],
  textMask: ['text background (not %)', 'text backgrounds (not %)'],
  textColumns: ['text in columns (% in a single one)', 'texts in columns (% in a single one)'],
  leaderBlock: [
    'block at the end of a multileader (not %)',
    'blocks at the ends of multileaders (not %)',
  ],
  leaderCurve: ['curved multileader (% straight)', 'curved multileaders (% straight)'],
  leaderArrow: [
    'arrowhead of a multileader (% as a filled arrow)',
    'arrowheads of multileaders (% as filled arrows)',
  ],
  leaderLinetype: [
    "multileader's own linetype (% in that of the object)",
    "multileaders' own linetypes (% in those of the objects)",
  ],
  leaderLine: [
    'leader line with a look of its own (% like the other lines)',
    'leader lines with looks of their own (% like the other lines)',
  ],
  linetype: [
    'linetype with shapes of an unknown file (only its dashes are kept)',
    'linetypes with shapes of unknown files (only their dashes are kept)',
  ],
  group: ['group', 'groups'],
  tie: [
    'link of a dimension, hatch or leader to what it follows',
    'links of dimensions, hatches or leaders to what they follow',
  ],
  constraints: [
    'set of constraints between objects (they stay as they are)',
    'sets of constraints between objects (they stay as they are)',
  ],
  array: [
    'array that can be changed as one (its objects stay)',
    'arrays that can be changed as one (their objects stay)',
  ],
  geodata: ['geographic location (map coordinates)', 'geographic locations (map coordinates)'],
  dynamicBlock: [
    'dynamic block (keeps its present shape)',
    'dynamic blocks (keep their present shape)',
  ],
  annotative: [
    'annotative object (keeps its present size)',
    'annotative objects (keep their present size)',
  ],
  field: ['field (its text stays)', 'fields (their text stays)'],
  pageSetup: ['named page setup', 'named page setups'],
  mleaderStyle: [
    'multileader style (what it draws stays)',
    'multileader styles (what they draw stays)',
  ],
  styleLines: [
    "dimension style's own linetypes (its dimensions stay as drawn until they change)",
    "dimension styles' own linetypes (their dimensions stay as drawn until they change)",
  ],
  windowLook: [
    "layer's own look in views of layouts (% as in the model)",
    "layers' own looks in views of layouts (% as in the model)",
  ],
  sideView: [
    'view of a layout from the side (% from above)',
    'views of layouts from the side (% from above)',
  ],
  layerFilter: ['layer filter', 'layer filters'],
  layerName: [
    'layer name that differs from another only in capital letters (a number is added)',
    'layer names that differ from others only in capital letters (numbers are added)',
  ],
  styleName: [
    'linetype or style whose name differs from another only in capital letters',
    'linetypes or styles whose names differ from others only in capital letters',
  ],
  ucs: ['named coordinate system', 'named coordinate systems'],
  hyperlink: ['hyperlink', 'hyperlinks'],
  plotStyle: [
    'named plot style (what has it is plotted by its colour)',
    'named plot styles (what has them is plotted by its colour)',
  ],
  property: [
    'custom property of the drawing, beyond the first ten',
    'custom properties of the drawing, beyond the first ten',
  ],
  drawingData: [
    'set of data that another application keeps in the drawing',
    'sets of data that other applications keep in the drawing',
  ],
  data: ["object's data of other applications", "objects' data of other applications"],
} as const

export type Loss = keyof typeof TEXTS

/** The losses of a drawing in words, with how many there are of each. */
export function lossCounts({ losses }: Pick<Document, 'losses'>): Map<string, number> {
  return new Map(wordsOf(losses).map(([words, count]) => [words.replace('%', 'saved'), count]))
}

/** The same for those that the screen lacks, too. */
export function unshownCounts({ losses }: Document): Map<string, number> {
  const unshown = wordsOf(losses).filter(([words]) => words.includes('%'))
  return new Map(unshown.map(([words, count]) => [words.replace('%', 'shown'), count]))
}

const wordsOf = (losses: Document['losses']) =>
  Array.from(losses ?? [], ([loss, count]): [string, number] => [
    TEXTS[loss as Loss][count === 1 ? 0 : 1],
    count,
  ])
