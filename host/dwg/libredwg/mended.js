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
  // The colour of a colour book was read before what an object belongs to, and once more in place of its layer
  // (R2007 on). Now it is read once, where it stands (below).
  [0x101d52, '2001 10c702', '0c01 410001'],
  [0x103515, '2000 280214 4122 49 0d00', '0240 010101 0101 01 0101'],
  [0x103670, '41dcc0fa00 280200 10c30a', '0b01010101 010101 010101'],
  // A transparency was written without its kind, and none by block.
  [0x7da0f2, '2d0050 4103 47', '2d0050 4100 46'],
  [0x7da202, '2d0051 3602', '28024c 3602'],
  // Attributes from R2010 on lost their style to a byte that isn't there.
  [0x14f650, '2206 4123 49', '2206 413f 49'],
  // Definitions of attributes came with the kind of their text in place of their flags.
  [0x5a69a8, '2d008c01 2106', '2d008601 2106'],
  [0x5a6a9d, '2d008c01 3602', '2d008601 3602'],
  // Only curved vertices of old-style polylines had widths and a bulge, and none had a width of 0.
  [0x7bf502, '2d0004 450d00', '2d0004 1a0101'],
  [0x7bf518, '62 0440', '66 0440'],
  [0x7bf5f3, '62 0440', '66 0440'],
  [0x7bf6c0, '2d0004 450d00', '2d0004 1a0101'],
  // The milliseconds of a day are no decimals of it.
  [0x543d3, '44 3a8c30e28e79453e', '44 f74c7f1deada483e'],
  [0x8dae3, '44 3a8c30e28e79453e', '44 f74c7f1deada483e'],
  [0x8db74, '44 3a8c30e28e79453e', '44 f74c7f1deada483e'],
  // The number of the arm of a multileader is kept, now that each has brackets of its own (below).
  [0x5f0a45, '2104 2003', '2106 2003'],
  [0x5f0a50, '2004 41f6', '2006 41f6'],
  [0x5f0a64, '2104 2003', '2106 2003'],
  [0x5f0a77, '2004 419e', '2006 419e'],
  // Polylines of more than 20,000 points lost them all.
  [0x1dd2fb, '41a19c01 4f', '41ffff3f 4f'],
  [0x7c4ced, '41a19c01 49', '41ffff3f 49'],
  // A text with a line feed went on with what lay in memory behind it, and lost its accents on a way through UTF-16,
  // which it no longer takes.
  [0x59f0ac, '2009 4101 6b 4100', '2002 4100 6b 4100'],
  [0x59f0ea, '10f802 2101 41e48dfc00 280200 109d0b', '010101 2101 41e48dfc00 280200 1a0101'],
  [0x59f105, '2001', '4100'],
  [0x59f438, '2008 28020c', '2001 010101'],
  [0x59f45c, '2001 109d0b', '0101 010101'],
  // Inventor inserts the blocks of a sheet by a class of its own, which is laid out like INSERT: its objects get that
  // type. The class's name and the comparison take the places of two messages for developers.
  [0x86b581, '4465636f646520656e7469747920494e534552', '41434944424c4f434b5245464552454e434500'],
  [0xae2b6, '2001280214210c200f20033602800120', '2003 41f403 6b 220c 2000 2f0170 49 0440'],
  [0xae2c6, '0f41abda0d41defa0d200c41234b', '2000 280274 200c 412c 6c 6a 28020c'],
  [0xae2d4, '1b360284014102418fdf', '41b1ab15 10e70a 45 0440'],
  [0xae2de, '05200f4180016a10830a', '200d 4107 3b0108 0b 0b 01'],
  // Those in the model end with the one window that shows them, where others have the end of their attributes: that is
  // read wherever something is left.
  [
    0x15b21d,
    '2007 2d0060 45 0d00 2001 10c702 2105 2007 2001 2003 200a 10bc03 2206 360278',
    '2001 280208 4101 6a 2001 280204 4f 0d00 2007 2001 2003 200a 10bc03 360278 01',
  ],
  // The size of an index that can't be read stood for as many zeros: now it is zero.
  [0x23157d, '419cdc10 2004 10840a', '2006 4100 360250 0101'],
  // From R2010 on, the arrowhead of a leader follows a point, not two sizes. Leaders to tolerances have a hook line.
  [0x1c86f9, '4113 6b 4104 4b', '4118 6b 410b 49'],
  [0x1c964a, '4103 71', '4102 71'],
  // A hatch ended with the first spline along its edge that has no fit points (HATCH and MPOLYGON from R2010 on).
  [0x1e489e, '45 0d0b', '45 0d04'],
  [0x220a00, '45 0d0b', '45 0d04'],
  // Drawings from before R13 were refused without the marks around their tables, which empty ones may lack: these
  // lie where the header says. What is drawn still needs its marks, by their place among all of them.
  [0x1f248d, '41aedc00 2003 4110 6a 10840a 418002', '2006 41e0dde800 6b 41c002 4f 4108 74'],
  // The references of a proxy were counted, but not kept, and yet written.
  [0x5e6c8b, '280230 45 0d00', '280234 45 0d00'],
  // AutoCAD counts a character beyond U+FFFF, such as an emoji, as one in the length of a text, but stores two halves:
  // all texts after it were read from the wrong place (R2007 on). Where a program counts both halves, the size of the
  // text follows where the length says, and a bit that is set. That shows only in objects with a single text, as most
  // are that people write.
  [0x51638, '03', '06'],
  [
    0x517fe,
    '2001 2001 280240 4101 6a 4101 74 10990b 36023c 2001 28023c 45 0440',
    '2001 2001 280240 2206 4101 6a 4104 109a0b 2202 36024c 2002 45 0d00' +
      '2002 2006 4101 74 6a 2103 2000 10c702 2104' +
      '0340 2002 2003 49 0440 2002 2000 10d102 2205 3b0100 2002 4102 6a 2102 2005 410a 76 4136 46 0440' +
      '2000 10c702 2105 2000 2000 280208 2003 6a 2002 6b 360208' +
      '2003 2000 10c702 2004 6b 410a 6a 2006 41ff01 4b 4103 74 6a 2000 10d102 47' +
      '2000 10ca02 45 72 4101 74 6a 2103 2000 2005 10c802 0b 0c01 0b 0b 010101',
  ],
  // Texts of 250 bytes and more were cut into pieces, also within a letter, and the last one lacked the group of its
  // text where it was as long as the others.
  [0x59f47e, '41fa01 49', '4100 4f 01'],
  [0x59f4db, '41fa01 4b', '417f 4b 01'],
  [0x59f539, '41fa01 49', '4100 4f 01'],
  [0x59f584, '41fa01 4b', '417f 4b 01'],
  [0x35d60, '41fa01 49', '4100 4f 01'],
  [0x35db0, '41fa01 4b', '417f 4b 01'],
  // The flags of a colour, as the part after it has them, which changes places with this one (below).
  [0x101af8, '2005 4120 71', '2006 4120 71'],
]

/**
 * Neighbouring parts that change places.
 *
 * @type {[first: number, second: number, end: number][]}
 */
const SWAPS = [
  // The scale of an object's linetype was written only from R2000 on, with its line weight.
  [0x7d8cab, 0x7d8d86, 0x7d8deb],
  // The transparency of an object was read before its true colour, but follows it.
  [0x101af8, 0x101caa, 0x102009],
  // What an object belongs to comes before its colour in a colour book.
  [0x103515, 0x10367b, 0x103e71],
  // The brackets around the arms of a multileader and around their lines stood outside of the loops over them.
  [0x5f0a40, 0x5f0a86, 0x5f0af9],
  [0x5f1c45, 0x5f1c8b, 0x5f1d10],
  [0x5f2fe2, 0x5f31be, 0x5f3204],
  [0x5f3204, 0x5f3225, 0x5f326b],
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
