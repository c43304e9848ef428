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

/**
 * The groups of the DXF's header for them. In R2007, code words may interrupt the texts: such files are left alone.
 *
 * @param {Buffer} dwg
 * @param {string} version the code that the DWG begins with
 * @returns {Group[]}
 */
export function ownProperties(dwg, version) {
  if (version < R2004 || version === R2007) return []
  const isWide = version > R2007
  try {
    let at = dwg.readUInt32LE(ADDRESS)
    const text = () => {
      const size = dwg.readUInt16LE(at) * (isWide ? 2 : 1)
      const start = at + 2
      at = start + size
      if (at > dwg.length || (size && dwg[at - 1])) throw new RangeError('no text with its end')
      const content = dwg.subarray(start, at)
      // Records are put together from bytes; newer files are in UTF-8.
      const bytes = isWide ? Buffer.from(content.toString('utf16le')) : content
      return bytes
        .toString('latin1')
        .replace(/[\0\r\n]+/g, ' ')
        .trimEnd()
    }
    for (let i = 0; i < USUAL; i++) text()
    at += TIMES
    const count = dwg.readUInt16LE(at)
    at += 2
    /** @type {Group[]} */
    const groups = []
    for (let i = 0; i < count; i++) {
      groups.push([9, '$CUSTOMPROPERTYTAG'], [1, text()], [9, '$CUSTOMPROPERTY'], [1, text()])
    }
    return groups
  } catch (error) {
    // Some programs write no properties, and something else stands there.
    if (error instanceof RangeError) return []
    throw error
  }
}
