/** The fields of a dimension style. What has no field here stays as it is in the style. */
import { arrowKey } from '../../../src/core/dimension/arrows.ts'
import { numberOf, textOf } from '../../../src/core/dimension/variables.ts'
import type { DimensionStyle } from '../../../src/core/model/types.ts'
import {
  el,
  labelled,
  modal,
  num,
  numberField,
  orCancel,
  select,
  toast,
} from '../../dialogs/kit.ts'

/** The numbers, in the order in which they are checked. */
const NUMS: readonly (readonly [
  variable: string,
  label: string,
  isValid: (value: number) => boolean,
])[] = [
  ['DIMTXT', 'Text height', (value) => value > 0],
  ['DIMASZ', 'Arrow size', (value) => value >= 0],
  ['DIMEXO', 'Extension line offset', (value) => value >= 0],
  ['DIMEXE', 'Extend beyond dimension line', (value) => value >= 0],
  ['DIMGAP', 'Text gap', (value) => value >= 0],
  ['DIMDEC', 'Decimal places', (value) => Number.isInteger(value) && value >= 0 && value <= 8],
  ['DIMSCALE', 'Overall scale', (value) => value > 0],
  ['DIMLFAC', 'Linear scale factor', (value) => value !== 0],
]

const PLACEMENTS = [
  [1, 'Above the line'],
  [0, 'Centred'],
] as const
const ARROWS = [
  ['', 'Closed filled'],
  ['_ARCHTICK', 'Architectural tick'],
  ['_DOT', 'Dot'],
  ['_OPEN', 'Open'],
] as const
const LUNITS = [
  [2, 'Decimal'],
  [3, 'Engineering'],
  [4, 'Architectural'],
] as const
const SEPARATORS = [
  [46, '. (period)'],
  [44, ', (comma)'],
] as const

const NO_TRAILING_ZEROS = 8

/** Answers the edited copy of `st`; null when cancelled, or when a value is refused, which the user is told. */
export async function editStyleDialog(
  title: string,
  st: DimensionStyle,
  noteOnHeight: string | null = null,
): Promise<DimensionStyle | null> {
  const [before, after] = affixes(textOf(st, 'DIMPOST') ?? '')
  const zeros = numberOf(st, 'DIMZIN', 0)

  const numbers = new Map(
    NUMS.map(([variable]) => [variable, numberField({ size: 8, value: st[variable] ?? '' })]),
  )
  const numberRow = (variable: string) =>
    labelled(NUMS.find(([name]) => name === variable)![1], numbers.get(variable))
  const choice = (options: readonly (readonly [unknown, string])[], variable: string) =>
    select(options, st[variable] ?? '', () => {})
  const placement = choice(PLACEMENTS, 'DIMTAD')
  // A drawing may spell an arrowhead's name its own way, and keeps that.
  const block = textOf(st, 'DIMBLK') ?? ''
  const arrows = ARROWS.map(
    ([name, label]) => [arrowKey(name) === arrowKey(block) ? block : name, label] as const,
  )
  const arrow = choice(arrows, 'DIMBLK')
  const units = choice(LUNITS, 'DIMLUNIT')
  const separator = choice(SEPARATORS, 'DIMDSEP')
  const suppress = el('input', { type: 'checkbox', checked: (zeros & NO_TRAILING_ZEROS) !== 0 })
  const prefix = el('input', { type: 'text', value: before })
  const suffix = el('input', { type: 'text', value: after })

  const form = el(
    'div',
    { class: 'form' },
    numberRow('DIMTXT'),
    noteOnHeight && el('p', { class: 'note', text: noteOnHeight }),
    numberRow('DIMGAP'),
    labelled('Text placement', placement),
    labelled('Arrowhead', arrow),
    numberRow('DIMASZ'),
    numberRow('DIMEXO'),
    numberRow('DIMEXE'),
    labelled('Units', units),
    numberRow('DIMDEC'),
    labelled('Decimal separator', separator),
    labelled('Suppress trailing zeros', suppress),
    labelled('Prefix', prefix),
    labelled('Suffix', suffix),
    numberRow('DIMSCALE'),
    numberRow('DIMLFAC'),
  )
  const isAccepted = await modal(title, form, orCancel('OK'))
  if (!isAccepted) return null

  const style: DimensionStyle = { ...st }
  for (const [variable, label, isValid] of NUMS) {
    const typed = numbers.get(variable)!.value
    // What a file says may be no value to choose here, and still means something.
    if (typed === String(st[variable] ?? '')) continue
    const value = num(typed)
    if (value === null || !isValid(value)) {
      toast(`${label}: "${typed}" is not a valid value; the style was not changed.`)
      return null
    }
    style[variable] = value
  }
  style.DIMBLK = arrow.value
  style.DIMTAD = Number(placement.value)
  style.DIMDSEP = Number(separator.value)
  style.DIMLUNIT = Number(units.value)
  style.DIMZIN = suppress.checked ? zeros | NO_TRAILING_ZEROS : zeros & ~NO_TRAILING_ZEROS
  style.DIMPOST = prefix.value ? `${prefix.value}<>${suffix.value}` : suffix.value
  return style
}

/** What stands before and after the measurement. */
function affixes(template: string): [before: string, after: string] {
  const [before, after] = template.split('<>')
  return after === undefined ? ['', before] : [before, after]
}
