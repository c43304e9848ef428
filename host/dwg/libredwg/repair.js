// SPDX-License-Identifier: GPL-3.0-or-later
//
// Puts right what this LibreDWG writes wrongly, in place, as no correction is longer than what it
// replaces: every layer is off, the two points that end an angular dimension stand in each other's
// place, an ordinate dimension along X has the flag of another thing, some tables are turned, and the
// sizes of a dimension style that are zero are missing, which stands for another size.
import { closeSync, openSync, readSync, writeSync } from 'node:fs'

const REPAIRED = /** @type {const} */ (['LAYER', 'DIMSTYLE', 'DIMENSION', 'ACAD_TABLE'])
const NEXT_RECORD = '\r\n  0\r\n'
/** No record of these kinds is longer. */
const LONGEST_RECORD = 2 ** 18

/** @typedef {{ code: number, codeAt: number, at: number, value: string }} Group */

/**
 * What the DXF doesn't tell, by handles.
 *
 * @typedef {object} Known
 * @property {ReadonlySet<string>} offLayers
 * @property {ReadonlyMap<string, number>} alongX the types of ordinate dimensions along X
 */

/**
 * @param {string} path
 * @param {Known} known
 */
export function repairFile(path, known, pieceSize = 2 ** 24) {
  const file = openSync(path, 'r+')
  try {
    const piece = Buffer.alloc(pieceSize + LONGEST_RECORD)
    for (let from = 0; ; from += pieceSize) {
      const length = readSync(file, piece, 0, piece.length, from)
      const text = piece.subarray(0, length)
      const isLast = length < piece.length
      repair(text, isLast ? length : pieceSize, known, (start, end) =>
        writeSync(file, text, start, end - start, from + start),
      )
      if (isLast) return
    }
  } finally {
    closeSync(file)
  }
}

/**
 * Repairs the records that begin before `limit`.
 *
 * @param {Buffer} text
 * @param {number} limit
 * @param {Known} known
 * @param {(start: number, end: number) => void} changed
 */
function repair(text, limit, known, changed) {
  for (const type of REPAIRED) {
    const start = `  0\r\n${type}\r\n`
    for (let at = text.indexOf(start); at >= 0 && at < limit; at = text.indexOf(start, at + 1)) {
      const next = text.indexOf(NEXT_RECORD, at + start.length - 2)
      const end = next < 0 ? text.length : next
      const groups = groupsOf(text, at + start.length, end)
      if (type === 'LAYER') repairLayer(text, groups, known.offLayers)
      else if (type === 'DIMSTYLE') repairDimensionStyle(text, groups)
      else if (type === 'DIMENSION') repairDimension(text, groups, known.alongX)
      else repairTable(text, groups)
      changed(at, end)
    }
  }
}

/**
 * @param {Buffer} text
 * @param {number} at
 * @param {number} end
 */
function groupsOf(text, at, end) {
  /** @type {Group[]} */
  const groups = []
  while (at < end) {
    const value = text.indexOf('\n', at) + 1
    if (!value || value > end) break
    const next = text.indexOf('\n', value) + 1 || end
    const code = Number.parseInt(text.toString('latin1', at, value), 10)
    const shown = text.toString('latin1', value, Math.min(next, end)).replace(/\r?\n$/, '')
    groups.push({ code, codeAt: at, at: value, value: shown })
    at = next
  }
  return groups
}

/**
 * @param {Buffer} text
 * @param {Group} group
 * @param {number} value
 */
function setNumber(text, { at, value: { length } }, value) {
  const shown = String(value).padStart(length)
  if (shown.length === length) text.write(shown, at, 'latin1')
}

/**
 * @param {Buffer} text
 * @param {Group[]} groups
 * @param {ReadonlySet<string>} offLayers
 */
function repairLayer(text, groups, offLayers) {
  const handle = groups.find(({ code }) => code === 5)
  const color = groups.find(({ code }) => code === 62)
  if (!handle || !color) return
  const index = Math.abs(Number(color.value))
  setNumber(text, color, offLayers.has(handle.value) ? -index : index)
}

/** Decimal places, the gap around the text and further sizes, the more telling first. */
const SIZES_BY_DEFAULT = [271, 147, 42, 44, 141, 43, 41]

/**
 * The missing zeros take the place of handles that name nothing.
 *
 * @param {Buffer} text
 * @param {Group[]} groups
 */
function repairDimensionStyle(text, groups) {
  const has = (/** @type {number} */ wanted) => groups.some(({ code }) => code === wanted)
  // Those of a second unit and of tolerances count where the style shows them.
  const decimals = [...(has(170) ? [171, 274] : []), ...(has(71) || has(72) ? [272] : [])]
  const missing = [...decimals, ...SIZES_BY_DEFAULT].filter((size) => !has(size))
  const unused = groups.filter(({ code, value }) => code >= 341 && code <= 347 && value === '0')
  for (const { codeAt } of unused.slice(0, missing.length)) {
    text.write(String(missing.shift()).padStart(3), codeAt, 'latin1')
  }
}

/**
 * @param {Buffer} text
 * @param {Group[]} groups
 * @param {ReadonlyMap<string, number>} alongX
 */
function repairDimension(text, groups, alongX) {
  if (groups.some(({ value }) => value === 'AcDb2LineAngularDimension')) {
    for (const { code, codeAt } of groups) {
      if (code === 10 || code === 20 || code === 30) text.write(String(code + 6), codeAt + 1)
      if (code === 16 || code === 26 || code === 36) text.write(String(code - 6), codeAt + 1)
    }
    return
  }
  const type = groups.find(({ code }) => code === 70)
  const righted = alongX.get(groups.find(({ code }) => code === 5)?.value ?? '')
  if (type && righted !== undefined) setNumber(text, type, righted)
}

/**
 * Tables of some versions are read wrongly after their place: their direction is no unit vector.
 *
 * @param {Buffer} text
 * @param {Group[]} groups
 */
function repairTable(text, groups) {
  const direction = [11, 21, 31].flatMap(
    (wanted) => groups.find(({ code }) => code === wanted) ?? [],
  )
  const length = Math.hypot(...direction.map(({ value }) => Number(value)))
  if (direction.length !== 3 || Math.abs(length - 1) < 1e-6) return
  for (const group of direction) setNumber(text, group, group === direction[0] ? 1 : 0)
}
