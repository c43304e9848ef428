/** QSELECT and SELECTSIMILAR: selecting entities by what they are like. */
import { entityMeasure, loopMeasure } from '../geometry/measure.ts'
import { shownColor } from '../model/colors.ts'
import { transparencyText } from '../model/document.ts'
import { type Blocks, isSameName, nameKey, spelledName, symbolName } from '../model/names.ts'
import type {
  Color,
  Document,
  Entity,
  Linetype,
  PolylineEntity,
  TextStyle,
} from '../model/types.ts'
import { seenHeight } from '../text/lettersHeight.ts'

const COMMON_PROPS = ['Color', 'Layer', 'Linetype', 'Lineweight', 'Transparency'] as const

export type Property =
  | (typeof COMMON_PROPS)[number]
  | 'Contents'
  | 'Height'
  | 'Style'
  | 'Name'
  | 'Radius'
  | 'Area'
  | 'Length'
  | 'Closed'

/** "*" compares with wildcards. */
export type Operator = '=' | '<>' | '>' | '<' | '*'

export interface QuickSelectQuery {
  applyTo: 'all' | 'selection'
  /** "*" or nothing for any type. */
  type?: string
  /** Without a property every entity matches. */
  prop?: Property | ''
  op?: Operator
  value?: string
  /** Selects what doesn't match. */
  exclude?: boolean
  /** Adds to the current selection. */
  append?: boolean
}

const OWN_PROPS: ReadonlyMap<string, readonly Property[]> = new Map<string, readonly Property[]>([
  ['TEXT', ['Contents', 'Height', 'Style']],
  ['MTEXT', ['Contents', 'Height', 'Style']],
  ['INSERT', ['Name']],
  ['CIRCLE', ['Radius', 'Area']],
  ['ARC', ['Radius']],
  ['LINE', ['Length']],
  ['LWPOLYLINE', ['Closed', 'Area', 'Length']],
])

const COLOR_NAMES = ['Red', 'Yellow', 'Green', 'Cyan', 'Blue', 'Magenta', 'White']

const LINEWEIGHT_NAMES: ReadonlyMap<string, number> = new Map([
  ['bylayer', -1],
  ['byblock', -2],
  ['default', -3],
])

export function propsFor(type?: string): Property[] {
  return [...COMMON_PROPS, ...(OWN_PROPS.get(type ?? '') ?? [])]
}

export function operatorsFor(prop: Property): Operator[] {
  switch (prop) {
    case 'Layer':
    case 'Linetype':
    case 'Contents':
    case 'Name':
    case 'Style':
      return ['=', '<>', '*']
    case 'Closed':
      return ['=', '<>']
    default:
      return ['=', '<>', '>', '<']
  }
}

export function typesPresent(entities: readonly Entity[]): string[] {
  return [...new Set(entities.map(({ type }) => type))].sort()
}

/** The values offered for a property, or null when one is typed. */
export function valueChoices(
  doc: Document,
  entities: readonly Entity[],
  prop: Property,
): string[] | null {
  switch (prop) {
    case 'Layer':
      return [...doc.layers.keys()]
    case 'Linetype':
      return ['ByLayer', 'ByBlock', ...ownNames(doc.linetypes)]
    case 'Name': {
      const names = new Set<string>()
      for (const e of entities) if (e.type === 'INSERT') names.add(symbolName(e.block, doc.blocks))
      return [...names].sort()
    }
    case 'Color':
      return ['ByLayer', 'ByBlock', ...COLOR_NAMES]
    case 'Closed':
      return ['Yes', 'No']
    case 'Style':
      return ownNames(doc.textStyles)
    default:
      return null
  }
}

/** Nothing of the drawing's own is drawn with what came with an external reference. */
const ownNames = (table: ReadonlyMap<string, Linetype | TextStyle>): string[] =>
  [...table.values()].flatMap((each) => (each.xrefDep === undefined ? [spelledName(each)] : []))

/** The colour that a text stands for, or null. */
export function parseColor(text: string): Color | null {
  const typed = text.trim().toLowerCase()
  if (typed === 'bylayer') return 256
  if (typed === 'byblock') return 0
  const named = COLOR_NAMES.findIndex((name) => name.toLowerCase() === typed)
  if (named >= 0) return named + 1
  const parts = /^(\d+)\s*,\s*(\d+)\s*,\s*(\d+)$/.exec(typed)
  if (parts) return { r: Number(parts[1]), g: Number(parts[2]), b: Number(parts[3]) }
  return /^\d+$/.test(typed) && Number(typed) <= 256 ? Number(typed) : null
}

/**
 * Whether all of `text` matches the pattern, ignoring case: "*" stands for anything, "?" for a character,
 * "#" for a digit, "@" for a letter; a leading "~" negates. Takes no more than pattern times text steps.
 */
export function wildcard(pattern: string, text: string): boolean {
  if (pattern.startsWith('~')) return !wildcardMatches(pattern.slice(1), text)
  return wildcardMatches(pattern, text)
}

function wildcardMatches(pattern: string, text: string): boolean {
  const wanted = Array.from(pattern)
  const given = Array.from(text)
  let at = 0
  // Only the last star needs another try: what the ones before it took can stay.
  let star = -1
  let taken = 0
  for (let i = 0; i < given.length; ) {
    if (wanted[at] === '*') {
      star = at++
      taken = i
    } else if (at < wanted.length && characterMatches(wanted[at], given[i])) {
      at++
      i++
    } else {
      if (star < 0 || isLineBreak(given[taken])) return false
      at = star + 1
      i = ++taken
    }
  }
  while (wanted[at] === '*') at++
  return at === wanted.length
}

function characterMatches(wanted: string, character: string): boolean {
  if (wanted === '?') return !isLineBreak(character)
  if (wanted === '#') return /[0-9]/.test(character)
  if (wanted === '@') return /[A-Za-z]/.test(character)
  return isSameName(wanted, character)
}

function isLineBreak(character: string): boolean {
  return /[\n\r\u2028\u2029]/.test(character)
}

type PropertyValue = Color | string | undefined

function propValue(e: Entity, prop: Property, blocks?: Blocks): PropertyValue {
  switch (prop) {
    case 'Color':
      return shownColor(e.color) ?? 256
    case 'Layer':
      return e.layer ?? '0'
    case 'Linetype':
      return e.linetype ?? 'BYLAYER'
    case 'Lineweight':
      return e.lineweight ?? -1
    case 'Transparency':
      return transparencyText(e.alpha)
    case 'Contents':
      return e.type === 'TEXT' || e.type === 'MTEXT' ? e.text : undefined
    case 'Height':
      return e.type === 'TEXT' || e.type === 'MTEXT' ? seenHeight(e) : undefined
    case 'Style':
      return 'style' in e ? e.style : undefined
    case 'Name':
      return e.type === 'INSERT' ? symbolName(e.block, blocks) : undefined
    case 'Radius':
      return e.type === 'CIRCLE' || e.type === 'ARC' ? e.r : undefined
    case 'Length':
      if (e.type === 'LINE') return Math.hypot(e.p2.x - e.p1.x, e.p2.y - e.p1.y)
      return e.type === 'LWPOLYLINE' ? polylineLength(e) : undefined
    case 'Area':
      return e.type === 'CIRCLE' || e.type === 'LWPOLYLINE' ? entityMeasure(e)?.area : undefined
    case 'Closed':
      if (e.type !== 'LWPOLYLINE') return undefined
      return e.closed ? 'Yes' : 'No'
  }
}

function polylineLength({ vertices, closed }: PolylineEntity): number {
  if (closed || vertices.length < 2) return loopMeasure(vertices).perimeter
  const last = { ...vertices.at(-1)!, bulge: 0 }
  const way = loopMeasure([...vertices.slice(0, -1), last]).perimeter
  return way - Math.hypot(last.x - vertices[0].x, last.y - vertices[0].y)
}

export function matches(
  e: Entity,
  prop: Property,
  op: Operator,
  value: string,
  blocks?: Blocks,
): boolean {
  const own = propValue(e, prop, blocks)
  if (own === undefined) return false
  switch (prop) {
    case 'Color':
      return colorMatches(own as Color, op, parseColor(value))
    case 'Lineweight':
    case 'Height':
    case 'Radius':
    case 'Length':
    case 'Area':
    case 'Transparency':
      return numberMatches(own as number | string, prop, op, value)
    default:
      return textMatches(String(own), op, value)
  }
}

function colorMatches(own: Color, op: Operator, wanted: Color | null): boolean {
  if (wanted === null) return false
  const indexes = typeof own === 'number' && typeof wanted === 'number'
  const same =
    typeof own === 'object' && typeof wanted === 'object'
      ? own.r === wanted.r && own.g === wanted.g && own.b === wanted.b
      : own === wanted
  if (op === '=') return same
  if (op === '<>') return !same
  if (op === '>') return indexes && own > wanted
  return op === '<' && indexes && own < wanted
}

function numberMatches(own: number | string, prop: Property, op: Operator, value: string): boolean {
  const typed = value.trim().toLowerCase()
  const isWord = (text: string) => prop === 'Transparency' && /^by/i.test(text)
  if (isWord(String(own)) || isWord(typed)) {
    const same = String(own).toLowerCase() === typed
    return op === '=' ? same : op === '<>' && !same
  }
  const named = prop === 'Lineweight' ? LINEWEIGHT_NAMES.get(typed) : undefined
  const b = named ?? decimal(typed)
  if (b === null) return false
  const a = Number(own)
  // Many files hold a radius of 2.5 as 2.499999957.
  const near = Math.abs(a - b) <= Math.max(1e-9, 1e-6 * Math.abs(b))
  if (op === '=') return near
  if (op === '<>') return !near
  if (op === '>') return a > b && !near
  return op === '<' && a < b && !near
}

/** With a point or a comma. A blank text is no number: an empty box selects nothing. */
function decimal(text: string): number | null {
  const typed = text.replace(',', '.')
  const number = /^[\d.e+-]+$/.test(typed) ? Number(typed) : Number.NaN
  return Number.isFinite(number) ? number : null
}

function textMatches(own: string, op: Operator, value: string): boolean {
  if (op === '*') return wildcard(value, own)
  const same = isSameName(own, value)
  return op === '=' ? same : op === '<>' && !same
}

/** The ids of the new selection; `selection` holds those selected now. */
export function quickSelect(
  entities: readonly Entity[],
  selection: Iterable<number>,
  query: QuickSelectQuery,
  blocks?: Blocks,
): number[] {
  const { type = '*', prop, op = '=', value = '', exclude = false } = query
  const selected = new Set(selection)
  const hits: number[] = []
  for (const entity of entities) {
    if (query.applyTo === 'selection' && !selected.has(entity.id)) continue
    if (type !== '*' && entity.type !== type) continue
    if ((!prop || matches(entity, prop, op, value, blocks)) !== exclude) hits.push(entity.id)
  }
  return query.append ? [...new Set([...selected, ...hits])] : hits
}

/** The ids of everything of the same type, layer and block or text style as one of the seeds. */
export function selectSimilar(
  entities: readonly Entity[],
  seedIds: Iterable<number>,
  blocks?: Blocks,
): number[] {
  const seeds = new Set(seedIds)
  const likeness = (e: Entity): string => {
    const own =
      e.type === 'INSERT'
        ? symbolName(e.block, blocks)
        : e.type === 'TEXT' || e.type === 'MTEXT'
          ? nameKey(e.style ?? '')
          : ''
    return JSON.stringify([e.type, e.layer, own])
  }
  const wanted = new Set<string>()
  for (const entity of entities) if (seeds.has(entity.id)) wanted.add(likeness(entity))
  if (!wanted.size) return []
  return entities.filter((entity) => wanted.has(likeness(entity))).map(({ id }) => id)
}
