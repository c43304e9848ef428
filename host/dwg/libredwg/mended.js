// SPDX-License-Identifier: GPL-3.0-or-later
//
// Mends faults of LibreDWG in the compiled module, as it is loaded: what it never reads, no correction of the DXF
// brings back. Each place is one wrong line of its C code.

/**
 * Which bytes lie where in libredwg-web.wasm of @mlightcad/libredwg-web 0.7.14, and what they become.
 *
 * @type {[at: number, was: string, becomes: string][]}
 */
const MENDS = [
  // Two numbers of each class can be longer than 16 bits (R2004 and R2010 on, then R2007).
  [0x6e406, '10da02 2105', '10db02 2105'],
  [0x6e41f, '10da02 2105', '10db02 2105'],
  [0x549451, '10da02 41ffff03 71', '10db02 41ffff7f 71'],
  [0x549479, '10da02 41ffff03 71', '10db02 41ffff7f 71'],
  // Attributes in a block moved on the number of the block to be written next.
  [0x48519, '41a005 6a 108d0a', '41a405 6a 108d0a'],
  // The name of a colour-book colour was freed, but lies on the stack.
  [0x59eba5, '2001 109d0b', '4100 109d0b'],
  // After an attribute came what is stored next, not the next attribute (INSERT and MINSERT up to R2000).
  [0x5ac80d, '10e806 2201', '10f506 2201'],
  [0x5adbf2, '10e806 2201', '10f506 2201'],
  // Widths of a polyline were written only where it has as many arcs as points.
  [0x7c4f1f, '280240 2203 2005 280238 47 0d01', '280250 2203 2005 280238 47 0d00'],
  // The flags of a colour, as the part after it has them, which changes places with this one (below).
  [0x101af8, '2005 4120 71', '2006 4120 71'],
]

/**
 * Neighbouring parts that change places.
 *
 * @type {[first: number, second: number, end: number][]}
 */
const SWAPS = [
  // The transparency of an object was read before its true colour, but follows it.
  [0x101af8, 0x101caa, 0x102009],
]

const bytes = (/** @type {string} */ hex) => Buffer.from(hex.replaceAll(' ', ''), 'hex')

/** @param {Buffer} program stays as it is if any of the bytes are others: it is another version */
export function mended(program) {
  const isKnown = MENDS.every(([at, was]) => {
    const expected = bytes(was)
    return expected.equals(program.subarray(at, at + expected.length))
  })
  if (!isKnown) return program
  for (const [at, , becomes] of MENDS) program.set(bytes(becomes), at)
  for (const [first, second, end] of SWAPS) {
    const parts = [program.subarray(second, end), program.subarray(first, second)]
    program.set(Buffer.concat(parts), first)
  }
  return program
}
