// SPDX-License-Identifier: GPL-3.0-or-later
//
// The extended data of R11 and R12 objects, which LibreDWG can't tell: among it are a dimension's own sizes
// and what a view on a layout shows. It is read from the file itself.

/** @typedef {import('./oldObject.js').Group} Group */
/** @typedef {import('./oldObject.js').TableNames} TableNames */

const VERSION = 'AC1009'
/** Where the file tells begin and end of its objects, then begin and size of its blocks. */
const [OBJECTS, OBJECTS_END, BLOCKS, BLOCKS_SIZE] = [0x14, 0x18, 0x1c, 0x20]
const SIZE_BITS = 0x3fff_ffff

const HEAD = 8
/** A flag of the object says that another flag follows, which says that there is extended data. */
const [HAS_MORE, HAS_EXTENDED_DATA] = [0x40, 2]

/**
 * The type of each object and its extended data, in the order of the file.
 *
 * @param {Buffer} dwg
 * @param {TableNames} names
 */
export function extendedDataOf(dwg, names) {
  /** @type {{ type: number, groups: Group[] }[]} */
  const found = []
  if (dwg.toString('latin1', 0, 6) !== VERSION) return found
  const blocks = dwg.readUInt32LE(BLOCKS)
  for (const [start, end] of [
    [dwg.readUInt32LE(OBJECTS), dwg.readUInt32LE(OBJECTS_END)],
    [blocks, blocks + (dwg.readUInt32LE(BLOCKS_SIZE) & SIZE_BITS)],
  ]) {
    for (let at = start; at + HEAD < Math.min(end, dwg.length); ) {
      const size = dwg.readUInt16LE(at + 2)
      if (size < HEAD) break
      found.push({ type: dwg[at], groups: groupsOf(dwg.subarray(at, at + size), names) })
      at += size
    }
  }
  return found
}

/**
 * @param {Buffer} object
 * @param {TableNames} names
 */
function groupsOf(object, names) {
  /** @type {Group[]} */
  const groups = []
  if (!(object[1] & HAS_MORE) || !(object[HEAD] & HAS_EXTENDED_DATA)) return groups
  try {
    const start = HEAD + 3
    const end = start + object.readUInt16LE(HEAD + 1)
    for (let at = start; at < end; ) {
      const value = valueAt(object, at + 1, object[at], names)
      if (!value) break
      groups.push(...value.groups)
      at += 1 + value.size
    }
  } catch {
    // The object is damaged, and ends before its data does.
  }
  return groups
}

/**
 * @param {Buffer} object
 * @param {number} at
 * @param {number} kind the last two digits of the group
 * @param {TableNames} names
 * @returns {{ size: number, groups: Group[] } | null}
 */
function valueAt(object, at, kind, names) {
  const code = 1000 + kind
  /** @type {(size: number, value: string | number) => { size: number, groups: Group[] }} */
  const one = (size, value) => ({ size, groups: [[code, value]] })
  switch (kind) {
    case 0: {
      const text = object.toString('latin1', at + 1, at + 1 + object[at])
      return one(1 + object[at], text.replace(/[\r\n]/g, ' '))
    }
    case 1:
      return one(2, names.application[object.readInt16LE(at)] ?? 'ACAD')
    case 2:
      return one(1, object[at] ? '}' : '{')
    case 3:
      return one(2, names.layer[object.readInt16LE(at)] ?? '0')
    case 4:
      return one(1 + object[at], object.toString('hex', at + 1, at + 1 + object[at]).toUpperCase())
    case 5:
      return one(8, object.readBigUInt64BE(at).toString(16).toUpperCase())
    case 70:
      return one(2, object.readInt16LE(at))
    case 71:
      return one(4, object.readInt32LE(at))
  }
  if (kind >= 40 && kind <= 42) return one(8, object.readDoubleLE(at))
  if (kind < 10 || kind > 13) return null
  const groups = [0, 1, 2].map(
    (axis) => /** @type {Group} */ ([code + 10 * axis, object.readDoubleLE(at + 8 * axis)]),
  )
  return { size: 24, groups }
}
