// SPDX-License-Identifier: GPL-3.0-or-later
//
// LibreDWG can't read the tables of newer drawings and leaves an empty record for each. This puts the
// picture that the drawing saved of the table there.
import { closeSync, openSync, readSync, renameSync, writeSync } from 'node:fs'

const EMPTY_TABLE = '  0\r\nACAD_TABLE\r\n  0\r\n'
const BLOCK = '  0\r\nBLOCK\r\n'
const OWNER = '\r\n330\r\n'
const ENTITIES = '  2\r\nENTITIES\r\n'
/** What is looked for is never longer, from the begin of a block to the handle of its owner. */
const LONGEST = 4096

/**
 * @param {string} path
 * @param {import('./facts.js').Facts['tables']} tables
 */
export function fillTables(path, tables, pieceSize = 2 ** 24) {
  const waiting = [...tables]
  /** The block that the text is in; null among the drawing's own objects. @type {string | null} */
  let owner = ''

  /** A table of the block, or of no block that was passed before. */
  const next = () => {
    const place = owner === null ? 0 : waiting.findIndex(([of]) => of === owner)
    return waiting.splice(place, place < 0 ? 0 : 1)[0]?.[1] ?? ''
  }

  const filled = `${path}.filled`
  const [source, target] = [openSync(path, 'r'), openSync(filled, 'w')]
  try {
    const piece = Buffer.alloc(pieceSize + LONGEST)
    /** What stands before this is written. */
    let done = 0
    for (;;) {
      const length = readSync(source, piece, 0, piece.length, done)
      const isLast = length < piece.length
      const text = piece.subarray(0, length)
      const limit = isLast ? length : pieceSize
      let from = 0
      for (const { at, kind } of places(text, limit)) {
        if (kind === ENTITIES) owner = null
        else if (kind === BLOCK) {
          const handle = text.indexOf(OWNER, at) + OWNER.length
          owner = text.toString('latin1', handle, text.indexOf('\r', handle))
        } else {
          writeSync(target, text, from, at - from)
          writeSync(target, next())
          from = at + EMPTY_TABLE.length - '  0\r\n'.length
        }
      }
      const to = Math.max(from, limit)
      writeSync(target, text, from, to - from)
      if (isLast) break
      done += to
    }
  } finally {
    closeSync(source)
    closeSync(target)
  }
  renameSync(filled, path)
}

/**
 * @param {Buffer} text
 * @param {number} limit
 */
function places(text, limit) {
  const found = []
  for (const kind of [EMPTY_TABLE, BLOCK, ENTITIES])
    for (let at = text.indexOf(kind); at >= 0 && at < limit; at = text.indexOf(kind, at + 1))
      found.push({ at, kind })
  return found.sort((a, b) => a.at - b.at)
}
