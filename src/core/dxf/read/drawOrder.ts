/** How a drawing was looked at: the order its entities are drawn in, and the saved view of the model. */
import type { Document, Entity, RawPair, SavedModelView } from '../../model/types.ts'
import type { Rec } from '../records.ts'
import { normHandle, type ReadContext } from './readContext.ts'

export interface DrawOrderTable {
  /** The BLOCK_RECORD whose entities it orders. */
  owner: string
  /** Entity handle to sort handle, both normalised. */
  map: Map<string, string>
}

/** Reads a SORTENTSTABLE object. */
export function readSortents(pairs: readonly RawPair[]): DrawOrderTable {
  const table: DrawOrderTable = { owner: '', map: new Map() }
  const marker = pairs.findIndex(([code, value]) => code === 100 && value === 'AcDbSortentsTable')
  if (marker < 0) return table
  let hasOwner = false
  let pending: string | null = null
  for (let i = marker + 1; i < pairs.length; i++) {
    const [code, value] = pairs[i]
    if (code === 330 && !hasOwner) {
      table.owner = normHandle(value)
      hasOwner = true
    } else if (code === 331) pending = normHandle(value)
    else if (code === 5 && pending !== null) {
      table.map.set(pending, normHandle(value))
      pending = null
    }
  }
  return table
}

/** Puts every list that a table orders into its order; the lists stay the same lists. */
export function applyDrawOrder(tables: readonly DrawOrderTable[], context: ReadContext): void {
  const { doc, handles, blockRecords } = context
  if (!handles) return
  for (const { owner, map } of tables) {
    const name = blockRecords.get(owner)
    const list = name === undefined ? undefined : listOfBlock(doc, name)
    if (list) applySortents(list, map, handles)
  }
}

function listOfBlock(doc: Document, name: string): Entity[] | undefined {
  const upper = name.toUpperCase()
  if (upper === '*MODEL_SPACE') return doc.entities
  const layout = doc.layouts?.find(({ block }) => block?.toUpperCase() === upper)
  if (layout) return layout.entities
  const block = doc.blocks.get(name)
  if (block) return block.entities
  for (const [other, { entities }] of doc.blocks) {
    if (other.toUpperCase() === upper) return entities
  }
  return undefined
}

/**
 * Sorts by sort handle, or by an entity's own handle where the table is silent. An entity without a
 * usable handle stays right behind the one before it.
 */
export function applySortents(
  list: Entity[],
  map: ReadonlyMap<string, string>,
  handles: ReadonlyMap<Entity, string>,
): void {
  if (map.size === 0 || list.length < 2) return
  const keys: (number | bigint)[] = new Array(list.length)
  let last: number | bigint = -1
  let isSorted = true
  for (let i = 0; i < list.length; i++) {
    const handle = handles.get(list[i])
    const key = handle === undefined ? null : handleNumber(map.get(handle) ?? handle)
    if (key !== null) {
      if (key < last) isSorted = false
      last = key
    }
    keys[i] = last
  }
  if (isSorted) return
  const order = Uint32Array.from(keys, (_, i) => i)
  order.sort((a, b) => (keys[a] < keys[b] ? -1 : keys[a] > keys[b] ? 1 : a - b))
  const before = list.slice()
  for (let i = 0; i < order.length; i++) list[i] = before[order[i]]
}

/** A handle of up to 16 digits as a number; a double holds the first 13 digits exactly. */
function handleNumber(handle: string): number | bigint | null {
  if (!/^[0-9A-F]{1,16}$/.test(handle)) return null
  return handle.length <= 13 ? Number.parseInt(handle, 16) : BigInt(`0x${handle}`)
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
