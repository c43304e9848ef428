/** The papers that a drawing can be plotted on. */

export interface Paper {
  readonly name: string
  /** As the dialogs show it. */
  readonly label: string
  /** Millimetres, upright; a page turns it for landscape. */
  readonly width: number
  readonly height: number
}

const INCH = 25.4

const metric = (name: string, width: number, height: number): Paper => ({
  name,
  label: name,
  width,
  height,
})

const inches = (name: string, width: number, height: number, also = ''): Paper => ({
  name,
  label: `${name}${also} (${width}×${height} in)`,
  width: width * INCH,
  height: height * INCH,
})

export const PAPERS: readonly Paper[] = [
  metric('A4', 210, 297),
  metric('A3', 297, 420),
  metric('A2', 420, 594),
  metric('A1', 594, 841),
  metric('A0', 841, 1189),
  inches('Letter', 8.5, 11, ' / ANSI A'),
  inches('Tabloid', 11, 17, ' / ANSI B'),
  inches('ANSI C', 17, 22),
  inches('ANSI D', 22, 34),
  inches('ANSI E', 34, 44),
  inches('ARCH A', 9, 12),
  inches('ARCH B', 12, 18),
  inches('ARCH C', 18, 24),
  inches('ARCH D', 24, 36),
  inches('ARCH E', 36, 48),
  inches('ARCH E1', 30, 42),
]

/** The name of a paper whose sides the user typed. */
export const CUSTOM_PAPER = 'Custom'
export const CUSTOM_MIN_MM = 10
export const CUSTOM_MAX_MM = 5000

/** What the plot dialogs offer. */
export const PAGE_SIZES: readonly string[] = [...PAPERS.map(({ name }) => name), CUSTOM_PAPER]
/** Stands for the paper that a layout has itself. */
export const OWN_PAPER = 'layout'
export const LAYOUT_PAPERS: readonly string[] = [OWN_PAPER, ...PAGE_SIZES]

/** Millimetres. */
export interface CustomPaper {
  w: number
  h: number
}

export function validCustomMm(side: unknown): side is number {
  return typeof side === 'number' && side >= CUSTOM_MIN_MM && side <= CUSTOM_MAX_MM
}
