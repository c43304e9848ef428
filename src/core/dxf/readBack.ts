/**
 * Holds a drawing that was saved through a converter against what reads back from the file: model space,
 * type by type, each entity by a rounded signature of what defines it. Order doesn't matter. Of how it looks,
 * what converters are known to lose is compared in the whole drawing.
 */
import { inTurn } from '../geometry/matrix.ts'
import { modelViewports } from '../layouts/viewports.ts'
import { shownColor } from '../model/colors.ts'
import { nameElsewhere, nameKey } from '../model/names.ts'
import type { Color, Document, Entity, Layer } from '../model/types.ts'
import { mleaderAsGeometry } from '../scene/mleaderFrame.ts'
import { longerAxisFirst } from './write/curveRecords.ts'

export interface Comparison {
  /** As many entities of every type, and none without its equal. */
  ok: boolean
  /** For each type its number in the saved drawing and in the file. */
  counts: Map<string, [saved: number, read: number]>
  /** How many saved entities of a type have no equal in the file; types without such are absent. */
  mismatched: Map<string, number>
  total: number
}

/** Types that aren't here are compared by their number alone. */
const SIGNATURE_FIELDS: Partial<Record<Entity['type'], readonly string[]>> = {
  LINE: ['p1', 'p2'],
  CIRCLE: ['c', 'r'],
  ARC: ['c', 'r', 'a0', 'a1'],
  ELLIPSE: ['c', 'major', 'ratio'],
  LWPOLYLINE: ['vertices', 'closed'],
  POINT: ['p'],
  SOLID: ['pts'],
  SPLINE: ['ctrl', 'degree'],
  TEXT: ['p', 'p2', 'height', 'text', 'rot', 'widthFactor', 'hAlign', 'vAlign'],
  MTEXT: ['p', 'height', 'text', 'rot', 'width'],
  INSERT: ['block', 'p', 'sx', 'sy', 'rot'],
  HATCH: ['loops', 'pattern'],
  LEADER: ['pts'],
}

export function compareDocuments(
  saved: Document,
  read: Document,
  digits = 5,
  renamed: ReadonlyMap<string, string> = new Map(),
): Comparison {
  const savedTypes = byType(saved, renamed)
  const readTypes = byType(read, new Map())
  const result: Comparison = { ok: true, counts: new Map(), mismatched: new Map(), total: 0 }
  for (const type of new Set([...savedTypes.keys(), ...readTypes.keys()])) {
    const ours = savedTypes.get(type) ?? []
    const theirs = readTypes.get(type) ?? []
    result.counts.set(type, [ours.length, theirs.length])
    const missing = countUnmatched(ours, theirs, (entity) => signature(entity, digits))
    if (missing) result.mismatched.set(type, missing)
    result.total += missing
    if (missing || ours.length !== theirs.length) result.ok = false
  }
  return result
}

const SHOWN_NAMES = 5

/**
 * What looks otherwise in the file although the objects are all there, each in words for the user: colours,
 * layers that don't plot, layers frozen in a window of a layout, and external references.
 */
export function changedLooks(
  saved: Document,
  read: Document,
  renamed: ReadonlyMap<string, string> = new Map(),
): string[] {
  const layers = layerPairs(saved, read)
  const recoloured = layers.filter(([ours, theirs]) => !isSameColor(ours.color, theirs.color))
  const plotted = layers.filter(([ours, theirs]) => ours.plot !== theirs.plot)
  const objects = countRecoloured(saved, read, renamed)
  const thawed = thawedLayers(saved, read)
  const changes: [what: string, names: string[]][] = [
    ['colours of layers', recoloured.map(([{ name }]) => name)],
    ['layers that don’t plot', plotted.map(([{ name }]) => name)],
    ['layers frozen in viewports', thawed],
    ['external references', changedReferences(saved, read)],
  ]
  return [
    ...(objects ? [`colours of objects (${objects.toLocaleString('en-US')})`] : []),
    ...changes.flatMap(([what, names]) => (names.length ? [`${what} (${listed(names)})`] : [])),
  ]
}

function listed(names: readonly string[]): string {
  const rest = names.length - SHOWN_NAMES
  return names.slice(0, SHOWN_NAMES).join(', ') + (rest > 0 ? ` and ${rest} more` : '')
}

function layerPairs(saved: Document, read: Document): [ours: Layer, theirs: Layer][] {
  const found = new Map([...read.layers.values()].map((layer) => [nameKey(layer.name), layer]))
  return [...saved.layers.values()].flatMap((layer): [Layer, Layer][] => {
    const theirs = found.get(nameKey(layer.name))
    return theirs && layer.xrefDep === undefined ? [[layer, theirs]] : []
  })
}

function colorKey(color: Color): string {
  const known = shownColor(color) ?? 256
  return typeof known === 'number' ? `${Math.abs(known)}` : `${known.r},${known.g},${known.b}`
}

const isSameColor = (a: Color, b: Color) => colorKey(a) === colorKey(b)

/** Only where all objects of a type are there: which colours are missing can't be told otherwise. */
function countRecoloured(
  saved: Document,
  read: Document,
  renamed: ReadonlyMap<string, string>,
): number {
  const theirs = spacesOf(read, new Map())
  let count = 0
  for (const [name, entities] of spacesOf(saved, renamed)) {
    const readTypes = withPlainDimensions({ ...read, entities: theirs.get(name) ?? [] })
    for (const [type, ours] of withPlainDimensions({ ...saved, entities })) {
      const others = readTypes.get(type)
      if (others?.length !== ours.length) continue
      count += countUnmatched(ours, others, ({ color }) => colorKey(color))
    }
  }
  return count
}

/** By type; a dimension may have been written as a reference to its block. */
function withPlainDimensions(doc: Document): Map<Entity['type'], Entity[]> {
  const types = byType(doc, new Map())
  const dimensions = types.get('DIMENSION') ?? []
  types.delete('DIMENSION')
  return types.set('INSERT', [...(types.get('INSERT') ?? []), ...dimensions])
}

/** The model, layouts and blocks by names that the file has, too. Converters number anonymous blocks anew. */
function spacesOf(doc: Document, renamed: ReadonlyMap<string, string>): Map<string, Entity[]> {
  const anonymous: Entity[][] = []
  const spaces = new Map([['', doc.entities]])
  for (const { name, entities } of doc.layouts ?? []) {
    spaces.set(`layout ${nameKey(name)}`, entities)
  }
  for (const { name, entities, xref, xrefDep } of doc.blocks.values()) {
    if (xref || xrefDep) continue
    const written = renamed.get(name) ?? name
    if (written.startsWith('*')) anonymous.push(entities)
    else spaces.set(`block ${nameKey(written)}`, entities)
  }
  return spaces.set('blocks', anonymous.flat())
}

/** Those that are ordinary blocks in the file, or would be shown again although they were unloaded. */
function changedReferences(saved: Document, read: Document): string[] {
  const found = new Map([...read.blocks.values()].map(({ name, xref }) => [nameKey(name), xref]))
  return [...saved.blocks.values()].flatMap(({ name, xref, xrefDep }) => {
    if (!xref || xrefDep) return []
    const theirs = found.get(nameKey(name))
    const isSame = theirs && (theirs.status === 'unloaded') === (xref.status === 'unloaded')
    return isSame ? [] : name
  })
}

/** The layers that fewer windows of layouts freeze than before. */
function thawedLayers(saved: Document, read: Document): string[] {
  const left = freezes(read)
  const { layers, referenceLayers } = saved
  return [...freezes(saved)].flatMap(([key, { name, count }]) => {
    const isWritten = layers.has(name) || referenceLayers?.has(nameKey(name))
    return isWritten && count > (left.get(key)?.count ?? 0) ? [name] : []
  })
}

/** How many windows freeze each layer. */
function freezes({ layouts = [] }: Document): Map<string, { name: string; count: number }> {
  const found = new Map<string, { name: string; count: number }>()
  for (const { entities } of layouts) {
    for (const name of modelViewports(entities).flatMap(({ frozen }) => frozen)) {
      const key = nameKey(nameElsewhere(name))
      found.set(key, { name, count: (found.get(key)?.count ?? 0) + 1 })
    }
  }
  return found
}

/** A multileader stands in the file as its parts, and a renamed block under its new name. */
function byType(
  doc: Document,
  renamed: ReadonlyMap<string, string>,
): Map<Entity['type'], Entity[]> {
  const types = new Map<Entity['type'], Entity[]>()
  const add = (entity: Entity) => {
    const list = types.get(entity.type)
    if (list) list.push(entity)
    else types.set(entity.type, [entity])
  }
  for (const entity of doc.entities) {
    const name = entity.type === 'INSERT' ? renamed.get(entity.block) : undefined
    if (entity.type === 'MLEADER') mleaderAsGeometry(entity, doc).forEach(add)
    else if (name !== undefined) add({ ...entity, block: name } as Entity)
    else add(entity)
  }
  return types
}

/** How many of ours have no equal of their own among the others. */
function countUnmatched(
  ours: readonly Entity[],
  theirs: readonly Entity[],
  keyOf: (entity: Entity) => string,
): number {
  const left = new Map<string, number>()
  for (const entity of theirs) {
    const key = keyOf(entity)
    left.set(key, (left.get(key) ?? 0) + 1)
  }
  let missing = 0
  for (const entity of ours) {
    const key = keyOf(entity)
    const count = left.get(key) ?? 0
    if (count) left.set(key, count - 1)
    else missing++
  }
  return missing
}

function signature(entity: Entity, digits: number): string {
  const scale = 10 ** digits
  const written = entity.type === 'ELLIPSE' ? longerAxisFirst(entity) : entity
  const fields = written as unknown as Record<string, unknown>
  const names = SIGNATURE_FIELDS[entity.type] ?? []
  return names.map((name) => canonical(fields[name], name, scale)).join(';')
}

/** Equal texts for equal values; the order of a record's fields doesn't count. */
function canonical(value: unknown, name: string, scale: number): string {
  if (typeof value === 'number') return String(rounded(value, name === 'rot', scale))
  if (Array.isArray(value)) return `[${value.map((item) => canonical(item, '', scale)).join()}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  const record = value as Record<string, unknown>
  const names = Object.keys(record).filter((key) => record[key] !== undefined)
  const fields = names.sort().map((key) => `${key}:${canonical(record[key], key, scale)}`)
  return `{${fields.join()}}`
}

function rounded(value: number, isAngle: boolean, scale: number): number | null {
  if (!Number.isFinite(value)) return null
  const turned = isAngle ? inTurn(value) : value
  const result = Math.round(turned * scale) / scale
  return (isAngle ? inTurn(result) : result) + 0
}
