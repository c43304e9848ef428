// SPDX-License-Identifier: GPL-3.0-or-later
//
// Puts right what this LibreDWG writes wrongly: every layer is off, the two points that end an angular dimension
// stand in each other's place, some tables are turned, the sizes of a dimension style that are zero are missing,
// which stands for another size, and so are the control points of some splines; emoji come in halves. What the DXF
// alone doesn't tell comes as amendments.
import { closeSync, openSync, readSync, renameSync, writeSync } from 'node:fs'
import { controlGroups } from './splines.js'

/** @typedef {import('./amendments.js').Group} Group */
/** @typedef {import('./amendments.js').Amendments} Amendments */

const NEXT_RECORD = '\n  0\r\n'
const LINE_END = '\r\n'.length
const CODE = '  0\r\n'.length
const [RETURN, FIVE, NINE] = Buffer.from('\r59')

/** Stands for the handle of the header, which has none, among the amendments: it gets these groups at its end. */
export const HEADER = -1

/** The version of a DXF in UTF-8 stands near its beginning. */
const IS_UNICODE = /\$ACADVER\r\n {2}1\r\nAC10[23]/
const HEADER_PEEK = 200

/** @param {Group[]} groups */
const asItIs = (groups) => groups

/**
 * The records that are written anew; to others, groups are only added.
 *
 * @type {ReadonlyMap<string, (groups: Group[]) => Group[]>}
 */
const REPAIRS = new Map([
  ['SECTION', asItIs],
  ['LAYER', repairLayer],
  ['DIMSTYLE', repairDimensionStyle],
  ['DIMENSION', repairDimension],
  ['ACAD_TABLE', repairTable],
  ['SPLINE', repairSpline],
  ['MLINESTYLE', asItIs],
  ['ACAD_PROXY_ENTITY', repairProxy],
])

/**
 * An amendment that begins with a type takes the place of the record; an empty one takes the record out.
 *
 * @param {string} path
 * @param {Amendments} amendments
 */
export function repairFile(path, amendments, pieceSize = 2 ** 24) {
  const repaired = `${path}.repaired`
  const [source, target] = [openSync(path, 'r'), openSync(repaired, 'w')]
  try {
    let piece = Buffer.alloc(pieceSize)
    let isUnicode = false
    for (let from = 0; ; ) {
      const length = readSync(source, piece, 0, piece.length, from)
      const isLast = length < piece.length
      // The next piece begins with the record that doesn't end in this one.
      const text = piece.subarray(0, isLast ? length : lastRecord(piece))
      if (!text.length && !isLast) {
        piece = Buffer.alloc(2 * piece.length)
        continue
      }
      isUnicode ||= IS_UNICODE.test(text.toString('latin1', 0, HEADER_PEEK))
      const corrected = Buffer.concat(repair(text, amendments))
      const written = isUnicode ? withWholeCharacters(corrected) : corrected
      for (let at = 0; at < written.length; ) at += writeSync(target, written, at)
      if (isLast) break
      from += text.length
    }
  } finally {
    closeSync(source)
    closeSync(target)
  }
  renameSync(repaired, path)
}

/**
 * @param {Buffer} text whole records
 * @param {Amendments} amendments
 */
function repair(text, amendments) {
  /** @type {Buffer[]} */
  const parts = []
  let kept = 0
  for (let at = 0, end = 0; at < text.length; at = end) {
    end = nextRecord(text, at)
    const typeEnd = lineEnd(text, at + CODE)
    const type = text.toString('latin1', at + CODE, typeEnd)
    const repairType = REPAIRS.get(type)
    // The handle comes next, with the code 5 or 105.
    const handleAt = typeEnd + LINE_END + CODE
    const hasHandle = text[handleAt - LINE_END - 1] === FIVE && handleAt < end
    const handleEnd = hasHandle ? lineEnd(text, handleAt) : handleAt
    const amendment = hasHandle && amendments.get(numberAt(text, handleAt, handleEnd))
    if (amendment && (amendment.length === 0 || amendment[0]?.[0] === 0)) {
      parts.push(text.subarray(kept, at), recordOf(amendment))
      kept = end
    } else if (repairType) {
      try {
        let groups = repairType(groupsOf(text.toString('latin1', at, end)))
        if (amendment) amend(groups, amendment)
        if (groups[1]?.[1] === 'HEADER') groups = groups.concat(amendments.get(HEADER) ?? [])
        parts.push(text.subarray(kept, at), recordOf(groups))
        kept = end
      } catch (error) {
        console.error(`ERROR: not corrected: ${type} (${error})`)
      }
    } else if (amendment) {
      parts.push(text.subarray(kept, handleEnd + LINE_END), recordOf(amendment))
      kept = handleEnd + LINE_END
    }
  }
  parts.push(text.subarray(kept))
  return parts
}

/** Where the record after the one at `at` begins, or the text ends. @param {Buffer} text @param {number} at */
function nextRecord(text, at) {
  do at = text.indexOf(NEXT_RECORD, at) + 1
  while (at && !isRecord(text, at))
  return at || text.length
}

/** Where the last record begins, or 0. @param {Buffer} text */
function lastRecord(text) {
  let at = text.length
  do at = at < 2 ? 0 : text.lastIndexOf(NEXT_RECORD, at - 2) + 1
  while (at && !isRecord(text, at))
  return at
}

/** A text can look like the code 0, but then a code follows, not a type. @param {Buffer} text @param {number} at */
function isRecord(text, at) {
  for (at += CODE; at < text.length && text[at] !== RETURN; at++) if (text[at] > NINE) return true
  return false
}

/** @param {Buffer} text @param {number} at */
function lineEnd(text, at) {
  while (at < text.length && text[at] !== RETURN) at++
  return at
}

/** Reads a handle, which is much faster than making a text of each. @param {Buffer} text @param {number} at @param {number} end */
function numberAt(text, at, end) {
  let number = 0
  // The letters A to F follow 0x40, the digits 0x30.
  for (; at < end; at++) number = 16 * number + (text[at] & 15) + (text[at] > 64 ? 9 : 0)
  return number
}

/** @param {string} record @returns {Group[]} */
function groupsOf(record) {
  const lines = record.split('\r\n')
  return Array.from({ length: lines.length >> 1 }, (_, i) => [
    Number(lines[2 * i]),
    lines[2 * i + 1],
  ])
}

/** @param {readonly Group[]} groups */
function recordOf(groups) {
  const lines = groups.map(([code, value]) => `${String(code).padStart(3)}\r\n${value}\r\n`)
  return Buffer.from(lines.join(''), 'latin1')
}

/**
 * The groups of the amendment take the places of those with their codes, one after the other. Any that are left
 * over follow the handle.
 *
 * @param {Group[]} groups
 * @param {readonly Group[]} amendment
 */
function amend(groups, amendment) {
  /** @type {Map<number, number>} */
  const next = new Map()
  for (const group of amendment) {
    const [code] = group
    const at = groups.findIndex(([other], i) => other === code && i >= (next.get(code) ?? 0))
    if (at < 0) groups.splice(2, 0, group)
    else groups[at] = group
    next.set(code, at < 0 ? groups.length : at + 1)
  }
}

/** @param {Group[]} groups */
function repairLayer(groups) {
  for (const group of groups) if (group[0] === 62) group[1] = Math.abs(Number(group[1]))
  return groups
}

/** @param {Group[]} groups */
function repairSpline(groups) {
  const controls = controlGroups(groups)
  return controls.length ? [...groups.slice(0, 2), ...controls, ...groups.slice(2)] : groups
}

/** Of the text, lines and arrowheads of a style, and the decimal places of its units and tolerances. */
const SIZES = [41, 42, 43, 44, 141, 147, 171, 271, 272, 274]

/** @param {Group[]} groups */
function repairDimensionStyle(groups) {
  for (const size of SIZES)
    if (!groups.some(([code]) => code === size)) groups.splice(2, 0, [size, 0])
  return groups
}

/** The two points of angular dimensions, 10 to 30 and 16 to 36, change places. @param {Group[]} groups */
function repairDimension(groups) {
  if (groups.some(([, value]) => value === 'AcDb2LineAngularDimension'))
    for (const group of groups)
      if (/^[123][06]$/.test(`${group[0]}`)) group[0] += group[0] % 10 ? -6 : 6
  return groups
}

/**
 * Tables of some versions are read wrongly after their place: their direction is no unit vector.
 *
 * @param {Group[]} groups
 */
function repairTable(groups) {
  const direction = groups.filter(([code]) => code === 11 || code === 21 || code === 31)
  const length = Math.hypot(...direction.map(([, value]) => Number(value)))
  if (direction.length === 3 && !(Math.abs(length - 1) < 1e-6))
    for (const group of direction) group[1] = group[0] === 11 ? 1 : 0
  return groups
}

/**
 * A proxy's own data come without what they refer to, and in bytes that make the whole file unreadable: only the
 * picture is kept.
 *
 * @param {Group[]} groups
 */
function repairProxy(groups) {
  const own = groups.findIndex(([, value]) => value === 'AcDbProxyEntity')
  return own < 0 ? groups : groups.slice(0, own)
}

/** How each half of a character begins that is written in two. */
const HALF = 0xed

/**
 * Characters beyond U+FFFF, such as emoji, come in two halves of three bytes, each as if it were one itself.
 *
 * @param {Buffer} text
 */
function withWholeCharacters(text) {
  const half = (/** @type {number} */ at) =>
    0xd000 | ((text[at + 1] & 63) << 6) | (text[at + 2] & 63)
  /** @type {Buffer[]} */
  const parts = []
  let kept = 0
  for (let at = text.indexOf(HALF); at >= 0; at = text.indexOf(HALF, at + 1)) {
    if (text[at + 1] >> 4 !== 0xa || text[at + 3] !== HALF || text[at + 4] >> 4 !== 0xb) continue
    parts.push(text.subarray(kept, at), Buffer.from(String.fromCharCode(half(at), half(at + 3))))
    kept = at + 6
  }
  return kept ? Buffer.concat([...parts, text.subarray(kept)]) : text
}
