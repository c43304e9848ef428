/**
 * Finds what lies near a place among what shares a key. All cells live in a few flat lists, because a compare
 * fills grids with millions of entries.
 */
const FEWEST_BUCKETS = 1024

/** What a visitor answers: "stop" ends the search, "take" as well and removes what was found. */
export type Visit = 'stop' | 'take' | undefined

export class CompareGrid<Value> {
  private readonly cell: number
  private readonly keys = new Map<string, number>()
  private readonly keyOf: number[] = []
  private readonly columns: number[] = []
  private readonly rows: number[] = []
  private readonly values: Value[] = []
  /** The entry that follows in the same bucket, -1 at its end. */
  private readonly next: number[] = []
  private first: Int32Array
  private last: Int32Array

  /** Growing holds the thread for long: better say how many values to expect. */
  constructor(cell: number, expected: number) {
    this.cell = cell
    const buckets = Math.max(FEWEST_BUCKETS, expected)
    this.first = new Int32Array(buckets).fill(-1)
    this.last = new Int32Array(buckets).fill(-1)
  }

  add(key: string, x: number, y: number, value: Value): void {
    let keyId = this.keys.get(key)
    if (keyId === undefined) {
      keyId = this.keys.size
      this.keys.set(key, keyId)
    }
    const entry = this.values.length
    this.keyOf.push(keyId)
    this.columns.push(Math.floor(x / this.cell))
    this.rows.push(Math.floor(y / this.cell))
    this.values.push(value)
    this.next.push(-1)
    if (entry >= 2 * this.first.length) this.grow()
    else this.link(entry)
  }

  /** Visits the 3 by 3 cells around a point, each in the order in which it was filled. */
  near(key: string, x: number, y: number, visit: (value: Value) => Visit): void {
    const keyId = this.keys.get(key)
    if (keyId === undefined) return
    const column = Math.floor(x / this.cell)
    const row = Math.floor(y / this.cell)
    for (let i = -1; i <= 1; i++) {
      for (let j = -1; j <= 1; j++) {
        if (this.visitCell(keyId, column + i, row + j, visit)) return
      }
    }
  }

  private visitCell(
    keyId: number,
    column: number,
    row: number,
    visit: (value: Value) => Visit,
  ): boolean {
    const { keyOf, columns, rows, next, values } = this
    const bucket = this.bucketOf(keyId, column, row)
    let before = -1
    for (let entry = this.first[bucket]; entry >= 0; entry = next[entry]) {
      if (keyOf[entry] === keyId && columns[entry] === column && rows[entry] === row) {
        const answer = visit(values[entry])
        if (answer === 'take') this.unlink(bucket, before, entry)
        if (answer) return true
      }
      before = entry
    }
    return false
  }

  private bucketOf(keyId: number, column: number, row: number): number {
    let hash = Math.imul(column | 0, 0x9e3779b1) ^ Math.imul(row | 0, 0x85ebca6b)
    hash ^= Math.imul(keyId + 1, 0xc2b2ae35)
    hash ^= hash >>> 15
    return (Math.imul(hash, 0x27d4eb2f) >>> 8) % this.first.length
  }

  private link(entry: number): void {
    const bucket = this.bucketOf(this.keyOf[entry], this.columns[entry], this.rows[entry])
    if (this.last[bucket] < 0) this.first[bucket] = entry
    else this.next[this.last[bucket]] = entry
    this.last[bucket] = entry
  }

  private unlink(bucket: number, before: number, entry: number): void {
    const after = this.next[entry]
    if (before < 0) this.first[bucket] = after
    else this.next[before] = after
    if (after < 0) this.last[bucket] = before
  }

  /** Grids are filled before anything is taken from them. */
  private grow(): void {
    const buckets = 4 * this.first.length
    this.first = new Int32Array(buckets).fill(-1)
    this.last = new Int32Array(buckets).fill(-1)
    this.next.fill(-1)
    for (let entry = 0; entry < this.values.length; entry++) this.link(entry)
  }
}
