// SPDX-License-Identifier: GPL-3.0-or-later
//
// The properties that people add to a drawing under names of their own. LibreDWG writes only the usual ones, such
// as the title, to the DXF.
/** @typedef {import('./oldObject.js').Group} Group */

const R2004 = 'AC1018'
const R2007 = 'AC1021'

/** Where the file says where its properties are. They begin with eight usual ones, and three times. */
const ADDRESS = 0x20
const USUAL = 8
const TIMES = 24

/** The head before them begins with a mark; their size follows. Both are veiled by its address. */
const HEAD = 32
const HEAD_MARK = 0x4163043b
const VEIL = 0x4164536b

/**
 * The groups of the DXF's header for them. In R2007, code words may interrupt the texts: such files are left alone.
 *
 * @param {Buffer} dwg
 * @param {string} version the code that the DWG begins with
 * @returns {Group[]}
 */
export function ownProperties(dwg, version) {
  if (version < R2004 || version === R2007) return []
  const unit = version > R2007 ? 2 : 1
  /** @type {Group[]} */
  const groups = []
  try {
    const page = pageAt(dwg, dwg.readUInt32LE(ADDRESS))
    let at = 0
    const text = () => {
      const start = at + 2
      at = start + page.readUInt16LE(at) * unit
      if (at > page.length) throw new RangeError('a text without its end')
      const content = page.subarray(start, at)
      // Records are put together from bytes; newer files are in UTF-8.
      const bytes = unit === 2 ? Buffer.from(content.toString('utf16le')) : content
      return bytes
        .toString('latin1')
        .replace(/\0+$/, '')
        .replace(/[\0\r\n]+/g, ' ')
    }
    for (let i = 0; i < USUAL; i++) text()
    at += TIMES
    const count = page.readUInt16LE(at)
    at += 2
    for (let i = 0; i < count; i++) {
      groups.push([9, '$CUSTOMPROPERTYTAG'], [1, text()], [9, '$CUSTOMPROPERTY'], [1, text()])
    }
  } catch (error) {
    // Some programs write no properties, and something else stands there.
    if (!(error instanceof RangeError)) throw error
  }
  return groups
}

/** What follows the head before an address. @param {Buffer} dwg @param {number} address */
function pageAt(dwg, address) {
  const head = address - HEAD
  const [mark, size] = [0, 8].map((at) => (dwg.readUInt32LE(head + at) ^ VEIL ^ head) >>> 0)
  if (mark !== HEAD_MARK) throw new RangeError('no head')
  return dwg.subarray(address, address + size)
}
