/**
 * Holds a drawing that was saved through a converter against what reads back from the file: model space,
 * type by type, each entity by a rounded signature of what defines it. Order doesn't matter.
 */
import { inTurn } from '../geometry/matrix.ts'
import type { Document, Entity } from '../model/types.ts'
import { framedMLeaderParts } from '../scene/mleaderFrame.ts'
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
    const missing = countMissing(ours, theirs, digits)
    if (missing) result.mismatched.set(type, missing)
    result.total += missing
    if (missing || ours.length !== theirs.length) result.ok = false
  }
  return result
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
    if (entity.type === 'MLEADER') framedMLeaderParts(entity, doc).forEach(add)
    else if (name !== undefined) add({ ...entity, block: name } as Entity)
    else add(entity)
  }
  return types
}

function countMissing(ours: readonly Entity[], theirs: readonly Entity[], digits: number): number {
  const left = new Map<string, number>()
  for (const entity of theirs) {
    const key = signature(entity, digits)
    left.set(key, (left.get(key) ?? 0) + 1)
  }
  let missing = 0
  for (const entity of ours) {
    const key = signature(entity, digits)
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
