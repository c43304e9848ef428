/**
 * Dimension styles: named sets of dimension variables, and the variables that a single dimension sets
 * for itself. A style always has the variables of `DIMVARS`; the others only when a file gave them.
 */
import { aciField } from './colors.ts'
import { nameKey } from './names.ts'
import { decimalOf, integerOf } from './pairValues.ts'
import type {
  DimensionEntity,
  DimensionOverrides,
  DimensionStyle,
  Document,
  Pair,
  RawPair,
} from './types.ts'

/** Number, integer, colour index, text, or a handle in the file that is a name in the model. */
export type VariableKind = 'n' | 'i' | 'c' | 's' | 'h'

export interface DimensionVariable {
  code: number
  kind: VariableKind
}

/** Gives the name behind a handle of the file; nothing when no such object was read. */
export type HandleNamer = (variable: string, handle: string) => string | null | undefined
/** Gives the handle of a text style or block in the file being written. */
export type HandleFinder = (variable: string, name: string) => string | null | undefined

type VariableRow = readonly [
  name: string,
  code: number,
  kind: VariableKind,
  imperial: number | string,
  metric: number | string,
]

const STYLE_ROWS: readonly VariableRow[] = [
  ['DIMPOST', 3, 's', '', ''],
  ['DIMSCALE', 40, 'n', 1, 1],
  ['DIMASZ', 41, 'n', 0.18, 2.5],
  ['DIMEXO', 42, 'n', 0.0625, 0.625],
  ['DIMDLI', 43, 'n', 0.38, 3.75],
  ['DIMEXE', 44, 'n', 0.18, 1.25],
  ['DIMRND', 45, 'n', 0, 0],
  ['DIMTXT', 140, 'n', 0.18, 2.5],
  ['DIMCEN', 141, 'n', 0.09, 2.5],
  ['DIMLFAC', 144, 'n', 1, 1],
  ['DIMGAP', 147, 'n', 0.09, 0.625],
  ['DIMTIH', 73, 'i', 1, 0],
  ['DIMTOH', 74, 'i', 1, 0],
  ['DIMTAD', 77, 'i', 0, 1],
  ['DIMZIN', 78, 'i', 0, 8],
  ['DIMAZIN', 79, 'i', 0, 0],
  ['DIMTOFL', 172, 'i', 0, 1],
  ['DIMCLRD', 176, 'c', 0, 0],
  ['DIMCLRE', 177, 'c', 0, 0],
  ['DIMCLRT', 178, 'c', 0, 0],
  ['DIMADEC', 179, 'i', 0, 0],
  ['DIMDEC', 271, 'i', 4, 2],
  ['DIMAUNIT', 275, 'i', 0, 0],
  ['DIMLUNIT', 277, 'i', 2, 2],
  ['DIMDSEP', 278, 'i', 46, 44],
  ['DIMJUST', 280, 'i', 0, 0],
  ['DIMTXSTY', 340, 'h', 'Standard', 'Standard'],
  ['DIMBLK', 342, 'h', '', ''],
]

const OVERRIDE_ONLY: readonly (readonly [name: string, code: number, kind: VariableKind])[] = [
  ['DIMTSZ', 142, 'n'],
  ['DIMTVP', 145, 'n'],
  ['DIMTFAC', 146, 'n'],
  ['DIMALTF', 143, 'n'],
  ['DIMTP', 47, 'n'],
  ['DIMTM', 48, 'n'],
  ['DIMTOL', 71, 'i'],
  ['DIMLIM', 72, 'i'],
  ['DIMSE1', 75, 'i'],
  ['DIMSE2', 76, 'i'],
  ['DIMSD1', 281, 'i'],
  ['DIMSD2', 282, 'i'],
  ['DIMALT', 170, 'i'],
  ['DIMALTD', 171, 'i'],
  ['DIMSAH', 173, 'i'],
  ['DIMTIX', 174, 'i'],
  ['DIMSOXD', 175, 'i'],
  ['DIMTDEC', 272, 'i'],
  ['DIMTZIN', 284, 'i'],
  ['DIMTOLJ', 283, 'i'],
  ['DIMALTU', 273, 'i'],
  ['DIMALTZ', 285, 'i'],
  ['DIMALTRND', 148, 'n'],
  ['DIMALTTD', 274, 'i'],
  ['DIMALTTZ', 286, 'i'],
  ['DIMFRAC', 276, 'i'],
  ['DIMTMOVE', 279, 'i'],
  ['DIMATFIT', 289, 'i'],
  ['DIMLDRBLK', 341, 'h'],
  ['DIMBLK1', 343, 'h'],
  ['DIMBLK2', 344, 'h'],
  ['DIMLWD', 371, 'i'],
  ['DIMLWE', 372, 'i'],
  ['DIMAPOST', 4, 's'],
]

/** The variables of every style, in the order in which a style is written. */
const DIMVARS: ReadonlyMap<string, DimensionVariable> = new Map(
  STYLE_ROWS.map(([name, code, kind]) => [name, { code, kind }]),
)

/** Those of a style, and those that a dimension or a file may set besides. */
export const DIMVARS_OVERRIDE: ReadonlyMap<string, DimensionVariable> = new Map([
  ...DIMVARS,
  ...OVERRIDE_ONLY.map(([name, code, kind]) => [name, { code, kind }] as const),
])

const NAME_OF_CODE = new Map([...DIMVARS_OVERRIDE].map(([name, { code }]) => [code, name]))

/** Numeric variables of a style record that have no name here are kept under "G" and their code. */
const isUnnamedStyleCode = (code: number): boolean =>
  !NAME_OF_CODE.has(code) &&
  ((code >= 46 && code <= 49) || (code >= 140 && code <= 149) || (code >= 270 && code <= 299))

const unnamedCode = (name: string): number | null =>
  /^G\d+$/.test(name) ? Number(name.slice(1)) : null

/** With the group codes of their handles, and of their names in old releases. */
const ARROW_BLOCKS: readonly (readonly [variable: string, code: number, oldCode: number])[] = [
  ['DIMBLK', 342, 5],
  ['DIMBLK1', 343, 6],
  ['DIMBLK2', 344, 7],
]

/** The variables that name a block to draw as an arrowhead. */
export const ARROW_VARIABLES = [...ARROW_BLOCKS.map(([variable]) => variable), 'DIMLDRBLK']

/** The block that stands for the arrowhead without a name, where one has to be given. */
export const CLOSED_FILLED = '_ClosedFilled'

const isClosedFilled = (block: string): boolean => /^_?closedfilled$/i.test(block)

export function defaultDimStyle(name = 'ISO-25'): DimensionStyle {
  const imperial = nameKey(name) === 'STANDARD'
  const style: DimensionStyle = { name }
  for (const [variable, , , inches, millimetres] of STYLE_ROWS) {
    style[variable] = imperial ? inches : millimetres
  }
  return style
}

/** The style of new dimensions: the metric one until the user or the file names another. */
export const currentDimStyle = ({ header }: Document): string => header.currentDimStyle || 'ISO-25'

function findDimStyle(doc: Document, name: string): DimensionStyle | null {
  const wanted = nameKey(name)
  for (const [key, style] of doc.dimStyles ?? []) {
    if (nameKey(key) === wanted) return style
  }
  return null
}

/** The document's style of this name in any letter case, else the defaults for it, not stored. */
export function resolveDimStyle(doc: Document, name = 'Standard'): DimensionStyle {
  return findDimStyle(doc, name) ?? defaultDimStyle(name)
}

/** As `resolveDimStyle`, but a missing style is added to the document, outside any undo step. */
export function ensureDimStyle(doc: Document, name = 'ISO-25'): DimensionStyle {
  const found = findDimStyle(doc, name)
  if (found) return found
  const style = defaultDimStyle(name)
  doc.dimStyles ??= new Map()
  doc.dimStyles.set(name, style)
  return style
}

/** The style as one dimension sees it: its own variables over those of the style. */
export function withDimOverrides(
  style: DimensionStyle,
  overrides: DimensionOverrides | null | undefined,
): DimensionStyle {
  if (!overrides) return style
  const merged = { ...style }
  for (const [variable, value] of Object.entries(overrides)) {
    if (DIMVARS_OVERRIDE.has(variable) && typeof value !== 'object') merged[variable] = value
  }
  return merged
}

/** The style that a dimension or leader of the document names, as it sees it. */
export function ownDimStyle(
  doc: Document,
  { style, dimOverrides }: Pick<DimensionEntity, 'style' | 'dimOverrides'>,
): DimensionStyle {
  return withDimOverrides(resolveDimStyle(doc, style), dimOverrides)
}

/** Null when the text isn't a value of this kind. */
function readVariable(kind: 'n' | 'i' | 'c' | 's', text: string): number | string | null {
  if (kind === 's') return text
  if (kind === 'n') return decimalOf(text, null)
  if (kind === 'i') return integerOf(text, null)
  const index = aciField(text, -1)
  return index < 0 ? null : index
}

/** Whether each dimension of a style has a scale of its own, whatever the record says of one. */
function isAnnotative(tags: readonly RawPair[]): boolean {
  const start = tags.findIndex(([code, value]) => code === 1001 && value === 'AcadAnnotative')
  const [, isOn] = start < 0 ? [] : tags.slice(start).filter(([code]) => code === 1070)
  return isOn !== undefined && Number(isOn[1]) !== 0
}

/** Reads a DIMSTYLE record. */
export function dimStyleFromTags(
  tags: readonly RawPair[],
  resolve: HandleNamer = () => '',
): DimensionStyle {
  const first = new Map<number, string>()
  for (const [code, value] of tags) if (!first.has(code)) first.set(code, value)
  if (isAnnotative(tags)) first.set(40, '0')
  const name = first.get(2) ?? 'Standard'
  // A record of this class leaves out what is as in the imperial style, whatever its own name.
  const style: DimensionStyle = { ...defaultDimStyle(first.get(100) ? 'Standard' : name), name }
  for (const [variable, { code, kind }] of DIMVARS_OVERRIDE) {
    const text = first.get(code)
    if (text === undefined) continue
    const value = kind === 'h' ? (resolve(variable, text) ?? '') : readVariable(kind, text)
    if (value !== null) style[variable] = value
  }
  for (const [code, text] of first) {
    const value = isUnnamedStyleCode(code) ? decimalOf(text, null) : null
    if (value !== null) style[`G${code}`] = value
  }
  // Old releases name the arrow blocks; later ones keep the record's own handle under the first code.
  for (const [variable, code, oldCode] of ARROW_BLOCKS) {
    const arrowName = first.get(oldCode)
    if (!first.has(code) && arrowName && !/^[0-9a-f]*$/i.test(arrowName)) {
      style[variable] = arrowName
    } else if (first.get(100) && style.DIMSAH) style[variable] ??= ''
    if (isClosedFilled(String(style[variable]))) style[variable] = ''
  }
  return style
}

/** The body of a DIMSTYLE record after its name. */
export function dimStyleTags(style: DimensionStyle, handles: HandleFinder): Pair[] {
  const pairs: Pair[] = [[70, 0]]
  for (const [variable, { code, kind }] of DIMVARS_OVERRIDE) {
    const value = style[variable]
    if (value === undefined) continue
    if (kind === 'h') {
      const handle = value === '' ? null : handles(variable, String(value))
      if (handle) pairs.push([code, handle])
    } else pairs.push([code, kind === 'c' ? aciField(value) : value])
  }
  for (const [name, value] of Object.entries(style)) {
    const code = unnamedCode(name)
    if (code !== null && isUnnamedStyleCode(code)) pairs.push([code, value])
  }
  return pairs
}

/** Reads the DSTYLE block in the "ACAD" extended data of a dimension. */
export function dimOverridesFromXData(
  tags: readonly RawPair[],
  resolve: HandleNamer = () => null,
): DimensionOverrides | undefined {
  const start = tags.findIndex(([code, value]) => code === 1000 && value.toUpperCase() === 'DSTYLE')
  if (start < 0 || tags[start + 1]?.[0] !== 1002) return undefined
  const overrides: DimensionOverrides = {}
  for (let i = start + 2; i + 1 < tags.length && tags[i][0] === 1070; i += 2) {
    const code = integerOf(tags[i][1], null)
    if (code === null) continue
    const [valueCode, text] = tags[i + 1]
    const variable = NAME_OF_CODE.get(code)
    if (variable === undefined) {
      if (valueCode !== 1005) overrides[`G${code}`] = { x: valueCode, v: text }
      continue
    }
    const value = readOverride(variable, text, resolve)
    if (value !== null) overrides[variable] = value
  }
  return Object.keys(overrides).length ? overrides : undefined
}

function readOverride(
  variable: string,
  text: string,
  resolve: HandleNamer,
): number | string | null {
  const kind = (DIMVARS_OVERRIDE.get(variable) as DimensionVariable).kind
  if (kind === 'c') return aciField(text)
  if (kind !== 'h') return readVariable(kind, text)
  const name = resolve(variable, text) ?? null
  return name !== null && isClosedFilled(name) ? '' : name
}

const XDATA_CODE: Record<'n' | 'i' | 'c' | 's', number> = { n: 1040, i: 1070, c: 1070, s: 1000 }

/** The extended data after 1001 "ACAD" that holds a dimension's own variables; empty when it has none. */
export function dimOverridesXData(
  overrides: DimensionOverrides | null | undefined,
  handles: HandleFinder,
): Pair[] {
  const pairs: Pair[] = []
  for (const [name, value] of Object.entries(overrides ?? {})) {
    const kept = unnamedCode(name)
    if (typeof value === 'object') {
      if (kept !== null) pairs.push([1070, kept], [value.x, value.v])
      continue
    }
    const variable = DIMVARS_OVERRIDE.get(name)
    if (!variable) continue
    const { code, kind } = variable
    if (kind === 'h') {
      const handle = handles(name, String(value) || CLOSED_FILLED)
      if (handle) pairs.push([1070, code], [1005, handle])
    } else pairs.push([1070, code], [XDATA_CODE[kind], kind === 'c' ? aciField(value) : value])
  }
  return pairs.length ? [[1000, 'DSTYLE'], [1002, '{'], ...pairs, [1002, '}']] : []
}
