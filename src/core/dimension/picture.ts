/**
 * The saved picture of a dimension, which another program may have drawn in ways that are not known here:
 * whether it still tells the truth after an edit, and what is lost when the dimension is built anew instead.
 */
import { bboxOf } from '../geometry/bounds.ts'
import { boxInside, widened } from '../geometry/boxes.ts'
import { DEG, det, isSimilarity, linearAngle, matScale } from '../geometry/matrix.ts'
import type {
  Block,
  DimensionEntity,
  DimensionStyle,
  Document,
  Entity,
  Matrix,
} from '../model/types.ts'
import { mtextPlain } from '../text/mtext.ts'
import { arrowKey, DRAWN_ARROWS } from './arrows.ts'
import { blockNamed } from './blockNames.ts'
import { buildDimension, type DimensionBuild } from './build.ts'
import { drawnStyle } from './drawnStyle.ts'
import { type PictureText, saidBy, saySame, textsIn } from './pictureTexts.ts'
import { readable } from './sketch.ts'
import { numberOf, textOf } from './variables.ts'

/** Group 70: a person moved the text away from where the program would put it. */
const TEXT_MOVED = 128

/**
 * Whether the picture of a turned dimension only has to be turned, too. One that was drawn here is built
 * anew without loss, and so is one whose text would stand on its head.
 */
export function turnsWithPicture(doc: Document, e: DimensionEntity, m: Matrix): boolean {
  if (!isSimilarity(m) || det(m) < 0 || Math.abs(matScale(m) - 1) > 1e-9) return false
  const picture = blockNamed(doc, e.block)
  if (!picture?.entities.length) return false
  const turn = linearAngle(m)
  const isUpright = ({ rot }: PictureText) => {
    const angle = rot * DEG + turn
    const inTurn = Math.atan2(Math.sin(angle), Math.cos(angle))
    return readable(inTurn) === inTurn
  }
  return !isDrawnHere(doc, e, picture) && textsIn(doc, picture).every(isUpright)
}

/** The dimension as it would be drawn here; null when it can't be. */
export function builtHere(doc: Document, e: DimensionEntity): DimensionBuild | null {
  try {
    return e.def ? buildDimension(e.def, drawnStyle(doc, e), (name) => blockNamed(doc, name)) : null
  } catch {
    return null
  }
}

/** What pieces have beside their shape, which other names and defaults may stand for in a file. */
const NO_SHAPE: ReadonlySet<string> = new Set(
  'id layer color linetype lineweight ltscale style parent'.split(' '),
)

/** Pictures made in this run, by their first piece, as long as nobody changes them. */
const made = new WeakMap<Block, Entity>()

/** Called for each picture that was just drawn, which saves comparing it. */
export function notePicture(picture: Block): void {
  if (picture.entities.length) made.set(picture, picture.entities[0])
}

function isDrawnHere(doc: Document, e: DimensionEntity, picture: Block): boolean {
  if (made.has(picture) && made.get(picture) === picture.entities[0]) return true
  const build = builtHere(doc, e)
  return (
    build !== null &&
    build.entities.length === picture.entities.length &&
    build.entities.every((piece, i) => isSame(piece, picture.entities[i]))
  )
}

/** The same but for rounding. */
function isSame(a: unknown, b: unknown): boolean {
  if (typeof a === 'number') return typeof b === 'number' && Math.abs(a - b) < 1e-6
  if (typeof a !== 'object' || a === null) return a === b
  if (typeof b !== 'object' || b === null) return false
  const other = b as Record<string, unknown>
  return Object.entries(a).every(([key, value]) => NO_SHAPE.has(key) || isSame(value, other[key]))
}

type Asks = (style: DimensionStyle, e: DimensionEntity) => boolean

/** What becomes of looks that a dimension asks for and that are not drawn here. */
const UNDRAWN: readonly (readonly [change: string, isAsked: Asks])[] = [
  [
    'show lines that were hidden',
    (style) => HIDDEN_LINES.some((variable) => numberOf(style, variable, 0) !== 0),
  ],
  ['have longer extension lines', hasShortLines],
  [
    'lose the slant of their extension lines',
    (_style, { raw }) => !!raw?.some(([code, value]) => code === SLANT && Number(value)),
  ],
  [
    'lose their line weights',
    (style) => LINE_WEIGHTS.some((variable) => numberOf(style, variable, -1) > 0),
  ],
  ['lose the frame around their text', (style) => numberOf(style, 'DIMGAP', 0) < 0],
]
/** The group with the direction of extension lines that aren't square to the dimension line. */
const SLANT = 52
const HIDDEN_LINES = ['DIMSE1', 'DIMSE2', 'DIMSD1', 'DIMSD2']
const LINE_WEIGHTS = ['DIMLWD', 'DIMLWE']

/** Extension lines of a fixed length stop short of what is measured; the variable has no name here. */
function hasShortLines(style: DimensionStyle, { dimOverrides }: DimensionEntity): boolean {
  const own = dimOverrides?.G290
  return typeof own === 'object' ? Number(own.v) !== 0 : numberOf(style, 'G290', 0) !== 0
}

interface Losses {
  arrows: boolean
  text: boolean
  looks: Set<string>
  /** What a dimension said of the same points, and what it says when built here. */
  said: [before: string, after: string] | null
}

/** What to tell when a dimension that another program drew is built here, or null; `e` is as it was before. */
export function dimRegenNote(doc: Document, e: DimensionEntity): string | null {
  return dimRegenNotes(doc, [e]).join(' ') || null
}

/** The notes on those of the entities that are dimensions, each kind of loss once. */
export function dimRegenNotes(doc: Document, entities: Iterable<Entity>): string[] {
  const losses: Losses = { arrows: false, text: false, looks: new Set(), said: null }
  for (const e of entities) if (e.type === 'DIMENSION' && e.def) addLosses(doc, e, losses)
  const notes: string[] = []
  const moved = [losses.arrows && 'arrow', losses.text && 'text'].filter(Boolean).join('/')
  if (moved) notes.push(`Dimension regenerated with Kelvane's ${moved} placement.`)
  if (losses.looks.size) {
    notes.push(`Regenerated dimensions ${[...losses.looks].join(' and ')}.`)
  }
  if (losses.said) {
    const [before, after] = losses.said.map((text) => (text ? `"${text}"` : 'nothing'))
    notes.push(`Check the text: regenerated, a dimension that said ${before} says ${after}.`)
  }
  return notes
}

function addLosses(doc: Document, e: DimensionEntity, losses: Losses): void {
  const picture = blockNamed(doc, e.block)
  if (!e.raw && (!picture || isDrawnHere(doc, e, picture))) return
  const style = drawnStyle(doc, e)
  if (losesArrows(doc, style)) losses.arrows = true
  if (e.dimType & TEXT_MOVED) losses.text = true
  for (const [change, isAsked] of UNDRAWN) if (isAsked(style, e)) losses.looks.add(change)
  const build = builtHere(doc, e)
  if (!picture || !build) return
  const texts = textsIn(doc, picture)
  if (!saySame(texts, build.text)) {
    losses.said ??= [saidBy(texts), mtextPlain(build.text)]
  } else if (texts.length === 1 && isElsewhere(doc, texts[0], build)) losses.text = true
}

function losesArrows(doc: Document, style: DimensionStyle): boolean {
  if (numberOf(style, 'DIMTSZ', 0) > 0) return true
  const common = textOf(style, 'DIMBLK') ?? ''
  const arrows = numberOf(style, 'DIMSAH', 0)
    ? [textOf(style, 'DIMBLK1') ?? common, textOf(style, 'DIMBLK2') ?? common]
    : [common]
  return arrows.some((name) => !DRAWN_ARROWS.has(arrowKey(name)) && !blockNamed(doc, name))
}

/** Whether the middle of the text comes to lie beside where it was, or in another direction. */
function isElsewhere(doc: Document, text: PictureText, build: DimensionBuild): boolean {
  if (Math.abs(Math.sin((text.rot - build.textRot) * DEG)) > 0.01) return true
  const box = bboxOf(text, doc)
  const { x, y } = build.textMid
  const middle = { minx: x, miny: y, maxx: x, maxy: y }
  return box !== null && !boxInside(middle, widened(box, text.height / 2))
}
