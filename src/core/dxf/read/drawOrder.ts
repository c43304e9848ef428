/** How a drawing was looked at: the order its entities are drawn in, and the saved view of the model. */
import { nameKey } from '../../model/names.ts'
import type { Document, Entity, SavedModelView } from '../../model/types.ts'
import type { Rec } from '../records.ts'
import { normHandle, type ReadContext } from './readContext.ts'

export interface DrawOrderTable {
  /** The BLOCK_RECORD whose entities it orders, by normalised handle; some converters leave it out. */
  owner: string
  /** Entity handle to sort handle. */
  map: Map<number, number>
}

/** Reads a SORTENTSTABLE object. */
export function readSortents({ tk, a, b }: Rec): DrawOrderTable {
  const table: DrawOrderTable = { owner: '', map: new Map() }
  let i = a + 1
  while (i < b && !(tk.codes[i] === 100 && tk.is(i, 'AcDbSortentsTable'))) i++
  let hasOwner = false
  let pending = Number.NaN
  for (i++; i < b; i++) {
    const code = tk.codes[i]
    if (code === 330 && !hasOwner) {
      table.owner = normHandle(tk.val(i))
      hasOwner = true
    } else if (code === 331) pending = tk.handle(i)
    else if (code === 5 && !Number.isNaN(pending)) {
      table.map.set(pending, tk.handle(i))
      pending = Number.NaN
    }
  }
  return table
}

/** Puts every list that a table orders into its order; the lists stay the same lists. */
export function applyDrawOrder(tables: readonly DrawOrderTable[], context: ReadContext): void {
  const { doc, handles, blockRecords } = context
  if (!handles) return
  // A list has one table; were there several, the last one would win.
  const tableOf = new Map<Entity[], DrawOrderTable>()
  const lists = listsByUpperName(doc)
  for (const table of tables) {
    const name = blockRecords.get(table.owner)
    if (name === undefined) continue
    const list = doc.blocks.get(name)?.entities ?? lists.get(nameKey(name))
    if (list) tableOf.set(list, table)
  }
  const ownerless = tables.filter(({ owner, map }) => !owner && map.size)
  if (ownerless.length) findLists(ownerless, handles, tableOf)
  for (const [list, { map }] of tableOf) applySortents(list, map, handles.get(list) ?? [])
}

/** A table without an owner orders the list that has its entities. */
function findLists(
  tables: readonly DrawOrderTable[],
  handles: ReadonlyMap<Entity[], readonly number[]>,
  tableOf: Map<Entity[], DrawOrderTable>,
): void {
  const ordering = new Map<number, DrawOrderTable>()
  for (const table of tables) for (const handle of table.map.keys()) ordering.set(handle, table)
  for (const [list, noted] of handles) {
    const known = noted.find((handle) => ordering.has(handle))
    const table = known === undefined ? undefined : ordering.get(known)
    if (table && !tableOf.has(list)) tableOf.set(list, table)
  }
}

function listsByUpperName(doc: Document): Map<string, Entity[]> {
  const lists = new Map([['*MODEL_SPACE', doc.entities]])
  const add = (name: string, list: Entity[]) => {
    const upper = nameKey(name)
    if (!lists.has(upper)) lists.set(upper, list)
  }
  for (const { block, entities } of doc.layouts ?? []) if (block) add(block, entities)
  for (const [name, { entities }] of doc.blocks) add(name, entities)
  return lists
}

/**
 * Sorts by sort handle, or by an entity's own handle where the table is silent. An entity without a
 * usable handle stays right behind the one before it. `handles` stand in the order of the list.
 */
function applySortents(
  list: Entity[],
  map: ReadonlyMap<number, number>,
  handles: readonly number[],
): void {
  if (map.size === 0 || list.length < 2) return
  const keys = new Float64Array(list.length)
  let last = -1
  let isSorted = true
  for (let i = 0; i < list.length; i++) {
    const handle = handles[i]
    const key = map.get(handle) ?? handle
    if (key < last) isSorted = false
    if (key >= 0) last = key
    keys[i] = last
  }
  if (isSorted) return
  const order = Uint32Array.from(keys, (_, i) => i)
  order.sort((a, b) => keys[a] - keys[b] || a - b)
  const before = list.slice()
  for (let i = 0; i < order.length; i++) list[i] = before[order[i]]
}

/** The model view of a VPORT record; null when it isn't a plan view. */
export function readActiveView(rec: Rec): SavedModelView | null {
  const height = rec.num(40)
  const aspect = rec.num(41, 1)
  if (!(height > 0) || !(aspect > 0)) return null
  if (rec.num(16) !== 0 || rec.num(26) !== 0 || !(rec.num(36, 1) > 0)) return null
  const twist = (rec.num(51) * Math.PI) / 180
  const [dx, dy] = [rec.num(12), rec.num(22)]
  const cx = rec.num(17) + Math.cos(twist) * dx + Math.sin(twist) * dy
  const cy = rec.num(27) - Math.sin(twist) * dx + Math.cos(twist) * dy
  if (!Number.isFinite(cx) || !Number.isFinite(cy)) return null
  return { cx, cy, height, aspect, twist }
}
