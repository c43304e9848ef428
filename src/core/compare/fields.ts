/** What the fields of an entity mean to a compare, whatever its type: whoever adds one to a type need not come here. */
import { DEG, inTurn } from '../geometry/matrix.ts'
import { nameKey } from '../model/names.ts'
import type { Entity } from '../model/types.ts'

/** Compared as properties, or without a meaning beyond one file. */
const SKIP_KEYS = new Set([
  'id',
  'type',
  'handle',
  'parent',
  'layer',
  'color',
  'linetype',
  'lineweight',
  'ltscale',
  // What reviewers answered to a markup; its text says so.
  'xdata',
])
/** In records within an entity: what names them in their file, and their groups as they were read. */
const NESTED_SKIP_KEYS = new Set(['id', 'handle', 'parent', 'raw'])
const LEN_KEYS = new Set([
  'r',
  'height',
  'width',
  'colSp',
  'rowSp',
  'startWidth',
  'endWidth',
  'constWidth',
  'sw',
  'ew',
  'thickness',
  'elevation',
  'z',
])
/** Names of styles, which are the same in any letter case. */
const STYLE_KEYS = new Set(['style', 'styleName', 'textStyle'])
const ANG_KEYS = new Set(['rot', 'angle', 'oblique', 'a0', 'a1'])
/** Directions, spacings and sizes: they stay as they are when the object is moved. */
const VEC_KEYS = new Set([
  'major',
  'dir',
  'u',
  'v',
  'normal',
  'extrusion',
  'offset',
  'miter',
  'startTan',
  'endTan',
  'size',
  'pixel',
])
/** What the check points of a type say better, and what a dimension's picture is called in one file. */
const OWN_KEYS: Partial<Record<Entity['type'], ReadonlySet<string>>> = {
  ARC: new Set(['a0', 'a1']),
  ELLIPSE: new Set(['major', 'ratio', 'a0', 'a1']),
  XLINE: new Set(['dir']),
  RAY: new Set(['dir']),
  TEXT: new Set(['rot', 'widthFactor', 'oblique']),
  MTEXT: new Set(['rot', 'widthFactor', 'oblique']),
  HATCH: new Set(['patternType', 'crossed']),
  INSERT: new Set(['sx', 'sy', 'rot']),
  IMAGE: new Set(['u', 'v']),
  WIPEOUT: new Set(['u', 'v']),
  // The name of its style says the same in every file.
  MLINE: new Set(['styleH']),
  DIMENSION: new Set(['block', 'raw', 'textRot']),
  // One file knows its class, another only that it has one.
  PROXY: new Set(['name', 'raw', 'names']),
}

/** What makes an attribute invisible: one file says it of its definition, too, which shows all the same. */
const ATTRIBUTE_INVISIBLE = 1

/** Moving and turning leave so much rounding in numbers and angles that were whole. */
const ROUNDING = 1e-9

/** The names of the fields that are compared, in an order that doesn't depend on how the entity was made. */
export function comparedFields(type: Entity['type'], keys: readonly string[]): string[] {
  const otherwise = OWN_KEYS[type]
  return keys.filter((key) => !SKIP_KEYS.has(key) && !otherwise?.has(key)).sort()
}

/** What they say: texts that must be equal, and numbers that may differ a little. */
export class Reading {
  readonly identity: string[] = []
  readonly pts: number[] = []
  readonly sc: number[] = []
  /** Counts as much as the object is large. */
  readonly sized: number[] = []

  constructor(e: Entity, fields: readonly string[]) {
    // A clip is drawn in coordinates of its own.
    for (const key of fields) this.value(key, e[key as keyof Entity], key === 'clip')
  }

  /** `isLocal`: within a record whose points don't move with the object. */
  private value(key: string, value: unknown, isLocal: boolean): void {
    // One file leaves out what another says with a 0.
    if (!value && typeof value !== 'number') return
    if (typeof value === 'number') this.number(key, value)
    else if (typeof value !== 'object') {
      const text = STYLE_KEYS.has(key) ? nameKey(String(value)) : value
      this.identity.push(`${key}=${text}`)
    } else if (Array.isArray(value)) {
      this.identity.push(`${key}#${value.length}`)
      for (const item of value) this.value(key, item, isLocal)
    } else this.record(key, value as Record<string, unknown>, isLocal)
  }

  private number(key: string, value: number): void {
    if (LEN_KEYS.has(key)) {
      this.sc.push(value)
      return
    }
    if (ANG_KEYS.has(key)) {
      const angle = inTurn(value)
      this.sized.push(360 - angle < ROUNDING ? 0 : angle * DEG)
      return
    }
    const whole = Math.round(value)
    if (Math.abs(value - whole) > ROUNDING) this.sized.push(value)
    else if (whole) this.identity.push(`${key}=${whole}`)
  }

  private record(key: string, record: Record<string, unknown>, isLocal: boolean): void {
    const { x, y } = record
    const isPoint = typeof x === 'number' && typeof y === 'number'
    if (isPoint) {
      if (isLocal || VEC_KEYS.has(key)) this.sized.push(x, y)
      else this.pts.push(x, y)
    }
    const members = Object.keys(record).filter(
      (member) => !(isPoint && (member === 'x' || member === 'y')) && !NESTED_SKIP_KEYS.has(member),
    )
    if (members.length > 1) members.sort()
    for (const member of members) {
      const value = record[member]
      const isFlags = key === 'attdef' && member === 'flags' && typeof value === 'number'
      this.value(member, isFlags ? value & ~ATTRIBUTE_INVISIBLE : value, isLocal)
    }
  }
}
