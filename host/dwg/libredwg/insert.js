// SPDX-License-Identifier: GPL-3.0-or-later
//
// Finds out which kinds of objects a DXF lacks, and puts records of them where they belong.
import { closeSync, openSync, writeSync } from 'node:fs'

const TABLE = 'ACAD_TABLE'
const NEXT_RECORD = '  0\r\n'
/** What LibreDWG leaves of a table that it can't read. */
const EMPTY_TABLE = `  0\r\n${TABLE}\r\n${NEXT_RECORD}`
const HANDLE = '\r\n  5\r\n'
const ENTITIES = '  2\r\nENTITIES\r\n'
const END_OF_SECTION = '  0\r\nENDSEC\r\n'

/** @typedef {import('./leftOut.js').Insertion} Insertion */

/**
 * Those of the kinds of which there is no record, or an empty one.
 *
 * @param {Buffer} dxf
 * @param {readonly string[]} kinds
 */
export function lackingKinds(dxf, kinds) {
  return kinds.filter(
    (kind) =>
      !dxf.includes(`${NEXT_RECORD}${kind}\r\n`) || (kind === TABLE && dxf.includes(EMPTY_TABLE)),
  )
}

/**
 * Writes the DXF with the records in it.
 *
 * @param {string} path
 * @param {Buffer} dxf
 * @param {readonly Insertion[]} insertions
 */
export function writeWith(path, dxf, insertions) {
  const target = openSync(path, 'w')
  try {
    let from = 0
    for (const { at, skipped, record } of changes(dxf, insertions)) {
      writeAll(target, dxf.subarray(from, at))
      writeAll(target, Buffer.from(record, 'latin1'))
      from = at + skipped
    }
    writeAll(target, dxf.subarray(from))
  } finally {
    closeSync(target)
  }
}

/** @param {number} target @param {Uint8Array} bytes */
function writeAll(target, bytes) {
  for (let at = 0; at < bytes.length; ) at += writeSync(target, bytes, at)
}

/**
 * @param {Buffer} dxf
 * @param {readonly Insertion[]} insertions
 */
function changes(dxf, insertions) {
  const end = dxf.indexOf(END_OF_SECTION, dxf.indexOf(ENTITIES))
  const places = placesOf(dxf, end, new Set(insertions.flatMap(({ before }) => before)))
  const found = insertions.map(({ before, record }) => {
    const handle = before.find((wanted) => places.has(wanted))
    return { at: places.get(handle ?? '') ?? end, skipped: 0, record }
  })
  for (let at = dxf.indexOf(EMPTY_TABLE); at >= 0; at = dxf.indexOf(EMPTY_TABLE, at + 1))
    found.push({ at, skipped: EMPTY_TABLE.length - NEXT_RECORD.length, record: '' })
  return found.sort((a, b) => a.at - b.at)
}

/**
 * Where the records with these handles begin.
 *
 * @param {Buffer} dxf
 * @param {number} end
 * @param {ReadonlySet<string>} handles
 */
function placesOf(dxf, end, handles) {
  /** @type {Map<string, number>} */
  const places = new Map()
  for (let at = dxf.indexOf(HANDLE); at >= 0 && at < end; at = dxf.indexOf(HANDLE, at + 1)) {
    const start = at + HANDLE.length
    const handle = dxf.toString('latin1', start, dxf.indexOf('\r', start))
    // The type of the record stands in the line before, and the code of the type before that.
    if (handles.has(handle)) places.set(handle, dxf.lastIndexOf('\n', at) + 1 - NEXT_RECORD.length)
  }
  return places
}
