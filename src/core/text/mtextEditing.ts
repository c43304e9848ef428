/**
 * What the text editor does to a model. A model is seen as a row of cells: one for each character,
 * stack and kept code, and one for each break between paragraphs; a position is the gap before a cell.
 */
import {
  DEFAULT_PROPS,
  isTextRun,
  type MTextModel,
  type Paragraph,
  type RawRun,
  type RunProps,
  type Stack,
  type StackRun,
  sameProps,
} from './mtextModel.ts'
import { hasSymbols } from './strokeFont.ts'

export interface CharacterCell {
  character: string
  props: RunProps
}

/** Starts a paragraph, aligned as it says. */
export interface BreakCell {
  align: number | null
}

export type Cell = CharacterCell | BreakCell | StackRun | RawRun

/** A changed model and what to select in it. */
export interface EditedText {
  model: MTextModel
  a: number
  b: number
}

const isCharacter = (cell: Cell): cell is CharacterCell => 'character' in cell
const isBreak = (cell: Cell): cell is BreakCell => 'align' in cell
const propsOf = (cell: Cell | undefined): RunProps | null =>
  cell && 'props' in cell ? cell.props : null

export function cellsOf(model: MTextModel): Cell[] {
  const cells: Cell[] = []
  model.paras.forEach((paragraph, i) => {
    if (i > 0) cells.push({ align: paragraph.align })
    for (const run of paragraph.runs) {
      if (isTextRun(run)) pushText(cells, run.text, run.props)
      else cells.push(run)
    }
  })
  return cells
}

function pushText(cells: Cell[], text: string, props: RunProps): void {
  for (let i = 0; i < text.length; i++) cells.push({ character: text[i], props })
}

function cellsOfText(text: string, props: RunProps): Cell[] {
  const cells: Cell[] = []
  pushText(cells, text, props)
  return cells
}

/** The model that these cells make; `align` is the first paragraph's. */
export function modelOf(cells: readonly Cell[], align: number | null): MTextModel {
  let paragraph: Paragraph = { align, runs: [] }
  const paras = [paragraph]
  for (const cell of cells) {
    if (isBreak(cell)) {
      paragraph = { align: cell.align, runs: [] }
      paras.push(paragraph)
    } else if (isCharacter(cell)) {
      const last = paragraph.runs.at(-1)
      if (last && isTextRun(last) && sameProps(last.props, cell.props)) last.text += cell.character
      else paragraph.runs.push({ text: cell.character, props: { ...cell.props } })
    } else paragraph.runs.push(cell)
  }
  return { paras }
}

function rebuilt(cells: readonly Cell[], from: MTextModel): MTextModel {
  return { ...modelOf(cells, from.paras[0]?.align ?? null), base: from.base }
}

/** The range in order, an empty one standing for all cells. */
function rangeOrAll(a: number, b: number, cells: readonly Cell[]): [number, number] {
  return a === b ? [0, cells.length] : [Math.min(a, b), Math.max(a, b)]
}

/**
 * Sets properties of everything in the range; a fraction stays as much smaller as it is than the text chosen with it.
 * What all of the text gets, it has from then on: the first letter of an empty one, too.
 */
export function formatMText(
  model: MTextModel,
  a: number,
  b: number,
  patch: Partial<RunProps>,
): EditedText {
  const cells = cellsOf(model)
  const [from, to] = rangeOrAll(a, b, cells)
  const [before, chosen, after] = [cells.slice(0, from), cells.slice(from, to), cells.slice(to)]
  const isAll = !before.some(propsOf) && !after.some(propsOf)
  const base = baseOf(model)
  const changed = chosen.map((cell, i) => {
    if (!('props' in cell)) return cell
    const props = { ...cell.props, ...patch }
    if (patch.h && 'stack' in cell) {
      props.h *= cell.props.h / (propsBeside(chosen, i) ?? (isAll ? base : cell.props)).h
    }
    return { ...cell, props }
  })
  const looks = { ...model, base: isAll ? { ...base, ...patch } : base }
  return { model: rebuilt([...before, ...changed, ...after], looks), a: from, b: to }
}

/** Turns a property of the whole range on or off: the opposite of what its first character has. */
export function toggleMText(
  model: MTextModel,
  a: number,
  b: number,
  key: 'bold' | 'italic' | 'u' | 'o' | 'k',
): EditedText {
  const cells = cellsOf(model)
  const [from, to] = rangeOrAll(a, b, cells)
  const first = cells.slice(from, to).find((cell) => propsOf(cell))
  return formatMText(model, a, b, { [key]: !(propsOf(first) ?? baseOf(model))[key] })
}

const baseOf = ({ base }: MTextModel): RunProps => base ?? DEFAULT_PROPS

/** The look of the text beside a fraction, if there is any. */
function propsBeside(cells: readonly Cell[], i: number): RunProps | null {
  return propsOf([cells[i - 1], cells[i + 1]].find((other) => other && isCharacter(other)))
}

/**
 * Puts text in the place of the range, in the properties of what stands before it. The font of a bullet ends with
 * the tab behind it: from there on, text is like the words that follow.
 */
export function insertMText(model: MTextModel, a: number, b: number, text: string): EditedText {
  const cells = cellsOf(model)
  const from = Math.min(a, b)
  const to = Math.max(a, b)
  let before = from - 1
  while (before >= 0 && !isBreak(cells[before]) && !propsOf(cells[before])) before--
  const neighbour = before >= 0 ? cells[before] : cells[from]
  const isTab = neighbour && isCharacter(neighbour) && neighbour.character === '\t'
  let look = propsOf(neighbour) ?? baseOf(model)
  if (isTab && hasSymbols(look.font)) {
    const { font, bold, italic } = baseOf(model)
    look = propsOf(cells[to]) ?? { ...look, font, bold, italic }
  }
  const typed = cellsOfText(text, look)
  const changed = [...cells.slice(0, from), ...typed, ...cells.slice(to)]
  const end = from + text.length
  return { model: rebuilt(changed, model), a: end, b: end }
}

/**
 * Like `insertMText`, but in the properties of what the text replaces, if anything (bullets only when there is
 * nothing else), and each line break in it starting a paragraph.
 */
export function insertLines(model: MTextModel, a: number, b: number, text: string): EditedText {
  const inserted = insertMText(model, a, b, text)
  const start = Math.min(a, b)
  const replaced = cellsOf(model)
    .slice(start, Math.max(a, b))
    .flatMap((cell) => propsOf(cell) ?? [])
  const props = replaced.find(({ font }) => !hasSymbols(font)) ?? replaced[0]
  let { align } = inserted.model.paras[0]
  const cells = cellsOf(inserted.model).map((cell, i) => {
    if (isBreak(cell)) align = cell.align
    if (!isCharacter(cell) || i < start || i >= inserted.b) return cell
    return cell.character === '\n' ? { align } : { ...cell, props: props ?? cell.props }
  })
  return { ...inserted, model: rebuilt(cells, inserted.model) }
}

/** The height of a new fraction's two texts, as a share of the text it stands in. */
const STACK_HEIGHT = 0.7

/** Makes a fraction of "1/2", "1#2" or "1^2". Null when the range is no such text. */
export function stackMText(model: MTextModel, a: number, b: number): EditedText | null {
  const cells = cellsOf(model)
  const from = Math.min(a, b)
  const to = Math.max(a, b)
  const selected = cells.slice(from, to)
  if (!selected.length || !selected.every(isCharacter)) return null
  const text = selected.map((cell) => cell.character).join('')
  const separator = text.search(/[/#^]/)
  if (separator < 0) return null
  const stack: Stack = {
    a: text.slice(0, separator),
    b: text.slice(separator + 1),
    type: text[separator] as Stack['type'],
  }
  const [{ props }] = selected
  const small = { ...props, h: STACK_HEIGHT * props.h, valign: 1 }
  const changed = [...cells.slice(0, from), { stack, props: small }, ...cells.slice(to)]
  return { model: rebuilt(changed, model), a: from, b: from + 1 }
}

/** Turns the fractions in the range back into characters, as high as the text beside them. */
export function unstackMText(model: MTextModel, a: number, b: number): EditedText {
  const cells = cellsOf(model)
  const [from, to] = rangeOrAll(a, b, cells)
  const changed = cells.flatMap((cell, i) => {
    if (i < from || i >= to || !('stack' in cell)) return [cell]
    const { a: upper, b: lower, type } = cell.stack
    const { h, valign } = propsBeside(cells, i) ?? baseOf(model)
    return cellsOfText(upper + type + lower, { ...cell.props, h, valign })
  })
  return { model: rebuilt(changed, model), a: from, b: to + changed.length - cells.length }
}

export type ListKind = 'bullet' | 'number'

/** Hanging indents as wide as the marker, in heights of the text: wrapped lines start below its words. */
const LIST_CODES: Record<ListKind, string> = {
  bullet: '\\pxi-0.9,l0.9,t0.9;',
  number: '\\pxi-1.6,l1.6,t1.6;',
}
/** Ends the indents of a list, which hold until others are set. */
const AFTER_LIST = '\\pxi0,l0,t0;'
const ANY_LIST_CODE = /^\\pxi-?[\d.]+,l[\d.]+,t[\d.]+;$/
const MARKER = /^(?:\u2022 |\d+\. )/
const LONGEST_MARKER = 11

interface ListMarker {
  kind: ListKind
  /** Cells, the list code included. */
  length: number
}

/** The list marker that a paragraph's cells start with. */
function listOf(cells: readonly Cell[]): ListMarker | null {
  const code = cells[0]
  if (cells.length < 3 || !('raw' in code) || !ANY_LIST_CODE.test(code.raw)) return null
  const text = cells
    .slice(1, 1 + LONGEST_MARKER)
    .map((cell) => (isCharacter(cell) ? cell.character : '\0'))
    .join('')
  const marker = MARKER.exec(text)?.[0]
  if (!marker) return null
  return { kind: marker[0] === '\u2022' ? 'bullet' : 'number', length: 1 + marker.length }
}

interface ParagraphCells {
  /** The break before it, absent for the first. */
  opening: Cell[]
  /** Where its own cells start in the whole row. */
  start: number
  cells: Cell[]
}

function paragraphsOf(cells: readonly Cell[]): ParagraphCells[] {
  let paragraph: ParagraphCells = { opening: [], start: 0, cells: [] }
  const paragraphs = [paragraph]
  cells.forEach((cell, i) => {
    if (isBreak(cell)) {
      paragraph = { opening: [cell], start: i + 1, cells: [] }
      paragraphs.push(paragraph)
    } else paragraph.cells.push(cell)
  })
  return paragraphs
}

/** The paragraph properties that a cell sets. */
const indentsIn = (cell: Cell | undefined): string | null =>
  cell && 'raw' in cell && cell.raw.startsWith('\\p') ? cell.raw : null

/** Makes list items of the paragraphs in the range, or plain paragraphs when they all are such items. */
export function listMText(model: MTextModel, a: number, b: number, kind: ListKind): EditedText {
  const cells = cellsOf(model)
  const paragraphs = paragraphsOf(cells)
  const isAll = a === b
  const from = Math.min(a, b)
  const to = Math.max(a, b)
  const chosen = new Set(
    paragraphs.filter(
      ({ start, cells: own }) => isAll || (start < to && start + own.length >= from),
    ),
  )
  const removes = [...chosen].every((paragraph) => listOf(paragraph.cells)?.kind === kind)
  const changes: { start: number; removed: number; inserted: number }[] = []

  let isAfterList = false
  for (const paragraph of paragraphs) {
    const before = paragraph.cells
    const isChosen = chosen.has(paragraph)
    const list = listOf(before)
    const isItem = isChosen ? !removes : list !== null
    const endsList = isAfterList && !isItem
    isAfterList = isItem
    const removed = isChosen && list ? list.length : indentsIn(before[0]) === AFTER_LIST ? 1 : 0
    const rest = before.slice(removed)
    const marker: Cell[] = endsList && !indentsIn(rest[0]) ? [{ raw: AFTER_LIST }] : []
    if (isChosen && isItem) {
      const props = propsOf(rest.find(propsOf)) ?? propsOf(before.find(propsOf)) ?? baseOf(model)
      marker.push(
        { raw: LIST_CODES[kind] },
        ...cellsOfText(kind === 'bullet' ? '\u2022 ' : '1. ', props),
      )
    }
    paragraph.cells = [...marker, ...rest]
    changes.push({ start: paragraph.start, removed, inserted: marker.length })
  }
  renumber(paragraphs)

  const changed = paragraphs.flatMap(({ opening, cells: own }) => [...opening, ...own])
  const moved = (position: number): number => {
    let result = position
    for (const { start, removed, inserted } of changes) {
      if (start < position) result += inserted - Math.min(removed, position - start)
    }
    return Math.max(0, result)
  }
  return {
    model: rebuilt(changed, model),
    a: isAll ? 0 : moved(from),
    b: isAll ? changed.length : moved(to),
  }
}

/** Counts neighbouring numbered paragraphs from 1. */
function renumber(paragraphs: readonly ParagraphCells[]): void {
  let count = 0
  for (const paragraph of paragraphs) {
    const list = listOf(paragraph.cells)
    if (list?.kind !== 'number') {
      count = 0
      continue
    }
    count++
    const [code, first] = paragraph.cells
    const digits = cellsOfText(`${count}. `, propsOf(first) ?? DEFAULT_PROPS)
    paragraph.cells = [code, ...digits, ...paragraph.cells.slice(list.length)]
  }
}
