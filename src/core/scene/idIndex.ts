/**
 * Entity id to a number. Ids are handed out in sequence, so a plain table holds them in a few bytes
 * each; ids far apart go to a map.
 */
export class IdIndex {
  /** The value plus one; 0 where there is none. */
  private table = new Int32Array(1024)
  private readonly scattered = new Map<number, number>()
  private entries = 0

  get(id: number): number | undefined {
    if (!this.isInTable(id)) return this.scattered.get(id)
    const value = this.table[id]
    return value ? value - 1 : this.scattered.get(id)
  }

  set(id: number, value: number): void {
    if (!this.isInTable(id) && !this.makeRoom(id)) {
      this.scattered.set(id, value)
      return
    }
    if (!this.table[id]) this.entries++
    this.table[id] = value + 1
  }

  delete(id: number): void {
    if (this.isInTable(id) && this.table[id]) {
      this.table[id] = 0
      this.entries--
    }
    this.scattered.delete(id)
  }

  clear(): void {
    this.table.fill(0)
    this.scattered.clear()
    this.entries = 0
  }

  private isInTable(id: number): boolean {
    return id >= 0 && id < this.table.length && Number.isInteger(id)
  }

  private makeRoom(id: number): boolean {
    // Those of the entities in blocks come first, so a drawing's own may begin far up.
    const known = this.entries + this.scattered.size
    if (!(id >= 0 && id < 8 * (known + 1024) && Number.isInteger(id))) return false
    const table = new Int32Array(2 * Math.max(id, this.table.length))
    table.set(this.table)
    this.table = table
    return true
  }
}
