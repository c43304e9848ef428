/**
 * A compact form for many entities on their way to another thread. Each distinct object shape and each
 * distinct text is described once in a batch, and all numbers go into one array whose memory moves to
 * the receiver without a copy. What fits no rule travels beside it as an ordinary message value.
 *
 * Both sides walk the same way: depth first, keys in order, a nested object where its key stands.
 */

/** How a value is carried. */
const N = 0 // a number
const S = 1 // a text: its index in `strs`
const D = 2 // a common property with its usual value: nothing
const T = 3 // true
const F = 4 // false
const Z = 5 // null
const U = 6 // a key without a value
const V = 7 // anything else: the next element of `rest`
const O = 8 // a nested object of its own shape
const R = 9 // a list of objects of one shape, all numbers: its length, then row by row
const A = 10 // a list of numbers: its length, then the numbers

/** The common properties of an entity that was made without any. */
const DEFAULTS: ReadonlyMap<string, unknown> = new Map<string, unknown>([
  ['layer', '0'],
  ['color', 256],
  ['linetype', 'BYLAYER'],
  ['lineweight', -1],
  ['ltscale', 1],
])

/** An object's keys in order, how each value is carried, and the shapes of nested objects and rows. */
export interface Shape {
  keys: string[]
  codes: number[]
  subs: number[]
}

export interface Packet {
  count: number
  shapes: Shape[]
  strs: string[]
  /** Mostly longer than what is in it. */
  nums: Float64Array<ArrayBuffer>
  rest: unknown[]
}

type PlainObject = Record<string, unknown>

/** Memory of earlier batches that came back: writing to fresh memory takes far longer. */
const spare: ArrayBuffer[] = []

/** Takes the memory of a batch back from a receiver that is done with it. */
export function reuseMemory(memory: ArrayBuffer): void {
  spare.push(memory)
}

function isPlain(value: unknown): value is PlainObject {
  if (typeof value !== 'object' || value === null) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** One key of a shape, reached from the key before it: shapes with the same beginning share it. */
class ShapeStep {
  readonly before: ShapeStep | null
  readonly key: string
  readonly code: number
  readonly sub: number
  readonly next: ShapeStep[] = []
  /** The shape that ends here, once an object did. */
  shape = -1

  constructor(before: ShapeStep | null, key: string, code: number, sub: number) {
    this.before = before
    this.key = key
    this.code = code
    this.sub = sub
  }
}

class Encoder {
  readonly shapes: Shape[] = []
  readonly strs: string[] = []
  readonly rest: unknown[] = []
  private readonly strIndexes = new Map<string, number>()
  private readonly root = new ShapeStep(null, '', -1, -1)
  nums: Float64Array<ArrayBuffer>
  private length = 0

  constructor(capacity: number) {
    this.nums = new Float64Array(spare.pop() ?? new ArrayBuffer(8 * capacity))
  }

  entity(value: unknown): void {
    const place = this.length
    this.number(-1)
    if (!isPlain(value)) this.rest.push(value)
    else {
      const shape = this.object(value, true)
      this.nums[place] = shape
    }
  }

  private number(value: number): void {
    if (this.length === this.nums.length) {
      const larger = new Float64Array(2 * this.length)
      larger.set(this.nums)
      this.nums = larger
    }
    this.nums[this.length++] = value
  }

  private text(value: string): void {
    let index = this.strIndexes.get(value)
    if (index === undefined) {
      index = this.strs.push(value) - 1
      this.strIndexes.set(value, index)
    }
    this.number(index)
  }

  private object(value: PlainObject, isEntity: boolean): number {
    let step = this.root
    for (const key in value) {
      const item = value[key]
      let sub = -1
      let code = V
      if (isEntity && item === DEFAULTS.get(key) && DEFAULTS.has(key)) code = D
      else if (typeof item === 'number') {
        code = N
        this.number(item)
      } else if (typeof item === 'string') {
        code = S
        this.text(item)
      } else if (item === true) code = T
      else if (item === false) code = F
      else if (item === null) code = Z
      else if (item === undefined) code = U
      else if (Array.isArray(item)) {
        const start = this.length
        sub = this.list(item)
        if (sub === NO_RULE) {
          this.length = start
          this.rest.push(item)
          sub = -1
        } else code = sub < 0 ? A : R
      } else if (isPlain(item)) {
        code = O
        sub = this.object(item, false)
      } else this.rest.push(item)
      step = this.step(step, key, code, sub)
    }
    return this.finish(step)
  }

  /** The shape of its rows, -1 for plain numbers, or `NO_RULE`. */
  private list(list: unknown[]): number {
    // Holes and named properties would be lost.
    if (Object.keys(list).length !== list.length) return NO_RULE
    this.number(list.length)
    if (list.length === 0) return -1
    if (typeof list[0] === 'number') {
      for (const item of list) {
        if (typeof item !== 'number') return NO_RULE
        this.number(item)
      }
      return -1
    }
    if (!isPlain(list[0])) return NO_RULE
    const keys = Object.keys(list[0])
    for (const row of list) if (!isPlain(row) || !this.row(row, keys)) return NO_RULE
    return this.finish(keys.reduce((step, key) => this.step(step, key, N, -1), this.root))
  }

  private row(row: PlainObject, keys: readonly string[]): boolean {
    let at = 0
    for (const key in row) {
      const item = row[key]
      if (key !== keys[at++] || typeof item !== 'number') return false
      this.number(item)
    }
    return at === keys.length
  }

  private step(from: ShapeStep, key: string, code: number, sub: number): ShapeStep {
    for (const step of from.next) {
      if (step.code === code && step.sub === sub && step.key === key) return step
    }
    const step = new ShapeStep(from, key, code, sub)
    from.next.push(step)
    return step
  }

  private finish(last: ShapeStep): number {
    if (last.shape >= 0) return last.shape
    const shape: Shape = { keys: [], codes: [], subs: [] }
    for (let step = last; step.before; step = step.before) {
      shape.keys.push(step.key)
      shape.codes.push(step.code)
      shape.subs.push(step.sub)
    }
    shape.keys.reverse()
    shape.codes.reverse()
    shape.subs.reverse()
    last.shape = this.shapes.push(shape) - 1
    return last.shape
  }
}

const NO_RULE = -2

/** A batch, and the memory to move with its message. */
export function encodeEnts(ents: readonly unknown[]): { packet: Packet; transfer: ArrayBuffer[] } {
  const encoder = new Encoder(Math.max(64, 12 * ents.length))
  for (const entity of ents) encoder.entity(entity)
  const { shapes, strs, rest, nums } = encoder
  return { packet: { count: ents.length, shapes, strs, nums, rest }, transfer: [nums.buffer] }
}

/** Entities equal to those encoded: the same keys in the same order, the same values. */
export function decodeEnts<Item = unknown>(packet: Packet): Item[] {
  const decoder = new Decoder(packet)
  const ents: Item[] = []
  for (let i = 0; i < packet.count; i++) ents.push(decoder.entity() as Item)
  return ents
}

class Decoder {
  private readonly packet: Packet
  /**
   * An object of each shape with all its keys; null for points and polyline vertices. A copy has room
   * for every value from the start, where an object that grows key by key would move several times.
   */
  private readonly templates: (PlainObject | null)[]
  private at = 0
  private restAt = 0

  constructor(packet: Packet) {
    this.packet = packet
    this.templates = packet.shapes.map(({ keys, codes }) => {
      const names = codes.every((code) => code === N) ? keys.join() : ''
      if (names === 'x,y' || names === 'x,y,bulge') return null
      return JSON.parse(`{${keys.map((key) => `${JSON.stringify(key)}:null`).join()}}`)
    })
  }

  entity(): unknown {
    const shape = this.number()
    return shape < 0 ? this.packet.rest[this.restAt++] : this.object(shape)
  }

  private number(): number {
    return this.packet.nums[this.at++]
  }

  private object(id: number): PlainObject {
    const { keys, codes, subs } = this.packet.shapes[id]
    const template = this.templates[id]
    if (!template) {
      const x = this.number()
      const y = this.number()
      return keys.length === 2 ? { x, y } : { x, y, bulge: this.number() }
    }
    const object = { ...template }
    for (let i = 0; i < keys.length; i++) object[keys[i]] = this.value(codes[i], keys[i], subs[i])
    return object
  }

  private value(code: number, key: string, sub: number): unknown {
    switch (code) {
      case N:
        return this.number()
      case S:
        return this.packet.strs[this.number()]
      case D:
        return DEFAULTS.get(key)
      case T:
        return true
      case F:
        return false
      case Z:
        return null
      case U:
        return undefined
      case V:
        return this.packet.rest[this.restAt++]
      case O:
        return this.object(sub)
      case R: {
        const rows: PlainObject[] = []
        for (let left = this.number(); left > 0; left--) rows.push(this.object(sub))
        return rows.slice()
      }
      case A: {
        const length = this.number()
        const numbers = Array.from(this.packet.nums.subarray(this.at, this.at + length))
        this.at += length
        return numbers
      }
      default:
        throw new Error(`entity transfer: unknown code ${code}`)
    }
  }
}
