/**
 * A made-up drawing of any size for measurements: a site plan with the mix of entities that large
 * drawings have. The same count and seed always give the same bytes.
 */
import { Chance } from '../test/shake/random.ts'

type Random = () => number

const LAYERS = Array.from({ length: 40 }, (_, i) => `SITE-${(i + 1) * 10}`)
const WORDS = ['Pump', 'Valve', 'Door', 'DN', 'Level', 'Section', 'Room', 'Axis', 'See detail']
const SYMBOLS = 30

/** Collects groups as text and turns them into bytes in large pieces. */
class Writer {
  private text = ''
  private readonly pieces: Uint8Array[] = []
  /**
   * The number that the next entity gets. Two writers whose entities end up in one file need
   * ranges that do not meet.
   */
  handle: number

  constructor(firstHandle: number) {
    this.handle = firstHandle
  }

  /**
   * A group is two lines, the code and then its value. Text is turned into bytes whenever it
   * passes about a million characters, so that no single string grows to the size of the file.
   */
  group(code: number, value: string | number): void {
    this.text += `${code}\n${value}\n`
    if (this.text.length > 2 ** 20) this.flush()
  }

  /**
   * Writes x, y and z under codes ten apart, so code 11 gives 11, 21 and 31. The height is zero
   * throughout.
   */
  point(code: number, x: number, y: number): void {
    this.text += `${code}\n${rounded(x)}\n${code + 10}\n${rounded(y)}\n${code + 20}\n0.0\n`
  }

  begin(type: string, layer: string, subclass: string): void {
    this.group(0, type)
    // Handles are written in hexadecimal and counted up by one: the first of a writer that starts
    // at 0x100 is 100, the next 101.
    this.group(5, (this.handle++).toString(16).toUpperCase())
    this.group(100, 'AcDbEntity')
    this.group(8, layer)
    if (subclass) this.group(100, subclass)
  }

  flush(): void {
    this.pieces.push(new TextEncoder().encode(this.text))
    this.text = ''
  }

  /**
   * Flushing this writer first keeps its own text ahead of what is added. The pieces themselves
   * are shared and not copied.
   */
  append(other: Writer): void {
    this.flush()
    other.flush()
    this.pieces.push(...other.pieces)
  }

  /**
   * Adds up the sizes first, so that the result is allocated once and each piece is copied into it
   * once.
   */
  bytes(): Uint8Array {
    this.flush()
    const whole = new Uint8Array(this.pieces.reduce((size, piece) => size + piece.length, 0))
    let at = 0
    for (const piece of this.pieces) {
      whole.set(piece, at)
      at += piece.length
    }
    return whole
  }
}

/**
 * Six decimals: 12.3456789 becomes 12.345679.
 */
function rounded(value: number): number {
  return Math.round(value * 1e6) / 1e6
}

/**
 * Everything random comes from one stream, so adding, dropping or reordering a single call of
 * random changes all that follows it in the file.
 */
export function generateDrawing(count: number, seed = 1): Uint8Array {
  const chance = new Chance(seed)
  const random = () => chance.next()
  const out = new Writer(0x100)
  // The side grows with the root of the count, so the density stays the same: 10,000 entities get
  // a side of 2000 and 1,000,000 one of 20,000, both 400 square units each. Up to 25 entities the
  // side is 100.
  const extent = Math.max(100, Math.sqrt(count) * 20)
  writeHeader(out, extent)
  writeTables(out)
  out.group(0, 'SECTION')
  out.group(2, 'BLOCKS')
  writeSymbols(out, random)
  // Each dimension has a block of its own, which stands before all entities.
  const entities = new Writer(0x10000000)
  // Fills two writers in one pass: entities go to the first, the blocks of dimensions to out,
  // whose BLOCKS section is still open. The start of 0x10000000 keeps their handles apart.
  for (let i = 0; i < count; i++) writeEntity(entities, out, random, extent)
  out.group(0, 'ENDSEC')
  out.group(0, 'SECTION')
  out.group(2, 'ENTITIES')
  out.append(entities)
  out.group(0, 'ENDSEC')
  out.group(0, 'EOF')
  return out.bytes()
}

function writeHeader(out: Writer, extent: number): void {
  out.group(0, 'SECTION')
  out.group(2, 'HEADER')
  out.group(9, '$ACADVER')
  out.group(1, 'AC1015')
  out.group(9, '$INSUNITS')
  out.group(70, 4)
  out.group(9, '$EXTMIN')
  out.point(10, 0, 0)
  out.group(9, '$EXTMAX')
  out.point(10, extent, extent)
  out.group(0, 'ENDSEC')
}

function writeTables(out: Writer): void {
  out.group(0, 'SECTION')
  out.group(2, 'TABLES')
  out.group(0, 'TABLE')
  out.group(2, 'LAYER')
  LAYERS.forEach((name, i) => {
    out.group(0, 'LAYER')
    out.group(2, name)
    out.group(70, 0)
    out.group(62, (i % 9) + 1)
    out.group(6, 'CONTINUOUS')
  })
  out.group(0, 'ENDTAB')
  out.group(0, 'ENDSEC')
}

/**
 * The base point is the origin, so the content is placed by its own coordinates.
 */
function writeBlock(out: Writer, name: string, writeContent: () => void): void {
  out.group(0, 'BLOCK')
  out.group(2, name)
  out.group(70, 0)
  out.point(10, 0, 0)
  writeContent()
  out.group(0, 'ENDBLK')
}

/** Plain symbols, then ones that hold two of those before them. */
function writeSymbols(out: Writer, random: Random): void {
  for (let i = 0; i < SYMBOLS; i++) {
    writeBlock(out, `SYMBOL-${i}`, () => {
      for (let k = 0; k < 4; k++) writeLine(out, '0', random() * 10, random() * 10, 5, random)
      if (i < SYMBOLS / 2) return
      // Inner symbols have lower numbers than the one that holds them, so no symbol can contain
      // itself. SYMBOL-15 holds 0 and 1; SYMBOL-29 holds 14 and 15, and is thus nested two deep.
      for (const inner of [i - SYMBOLS / 2, i - SYMBOLS / 2 + 1]) {
        writeInsert(out, '0', `SYMBOL-${inner}`, random() * 10, random() * 10, 0)
      }
    })
  }
}

function writeEntity(out: Writer, blocks: Writer, random: Random, extent: number): void {
  const layer = LAYERS[Math.floor(random() * LAYERS.length)]
  const x = random() * extent
  const y = random() * extent
  // One draw picks the kind against rising limits, so each share is the distance to the limit
  // before: half are lines, 17 in 100 polylines, and 1.5 in 100 each hatches and dimensions. A
  // draw of 0.8 gives an arc.
  const kind = random()
  if (kind < 0.5) writeLine(out, layer, x, y, 20, random)
  else if (kind < 0.67) writePolyline(out, layer, x, y, random)
  else if (kind < 0.75) {
    out.begin('CIRCLE', layer, 'AcDbCircle')
    out.point(10, x, y)
    out.group(40, rounded(random() * 5))
  } else if (kind < 0.83) {
    out.begin('ARC', layer, 'AcDbCircle')
    out.point(10, x, y)
    out.group(40, rounded(random() * 5))
    // An arc is written as a circle first; its angles belong to this second part and have to
    // follow it.
    out.group(100, 'AcDbArc')
    out.group(50, rounded(random() * 360))
    out.group(51, rounded(random() * 360))
  } else if (kind < 0.92) {
    out.begin('TEXT', layer, 'AcDbText')
    out.point(10, x, y)
    out.group(40, 2.5)
    out.group(1, `${WORDS[Math.floor(random() * WORDS.length)]} ${Math.floor(random() * 10000)}`)
    if (random() < 0.3) out.group(50, 90)
  } else if (kind < 0.97) {
    const name = `SYMBOL-${Math.floor(random() * SYMBOLS)}`
    writeInsert(out, layer, name, x, y, Math.floor(random() * 4) * 90)
  } else if (kind < 0.985) writeHatch(out, layer, x, y, random)
  else writeDimension(out, blocks, layer, x, y, random)
}

function writeLine(
  out: Writer,
  layer: string,
  x: number,
  y: number,
  reach: number,
  random: Random,
): void {
  out.begin('LINE', layer, 'AcDbLine')
  out.point(10, x, y)
  // The end lies at most half the reach away in each direction, so within 10 units for a reach of
  // 20.
  out.point(11, x + (random() - 0.5) * reach, y + (random() - 0.5) * reach)
}

function writePolyline(out: Writer, layer: string, x: number, y: number, random: Random): void {
  // From 3 to 8 vertices. The count is written ahead of them and has to match the loop below.
  const vertexCount = 3 + Math.floor(random() * 6)
  out.begin('LWPOLYLINE', layer, 'AcDbPolyline')
  out.group(90, vertexCount)
  out.group(70, random() < 0.5 ? 1 : 0)
  for (let k = 0; k < vertexCount; k++) {
    out.group(10, rounded(x + random() * 15))
    out.group(20, rounded(y + random() * 15))
    // About one vertex in ten gets a bulge between -0.5 and 0.5. It belongs to the vertex just
    // written, so it must come before the next one.
    if (random() < 0.1) out.group(42, rounded(random() - 0.5))
  }
}

function writeInsert(
  out: Writer,
  layer: string,
  name: string,
  x: number,
  y: number,
  turn: number,
): void {
  out.begin('INSERT', layer, 'AcDbBlockReference')
  out.group(2, name)
  out.point(10, x, y)
  // No turn is the default of the format, so an angle of zero is left out.
  if (turn) out.group(50, turn)
}

function writeHatch(out: Writer, layer: string, x: number, y: number, random: Random): void {
  const solid = random() < 0.5
  out.begin('HATCH', layer, 'AcDbHatch')
  out.point(10, 0, 0)
  out.group(2, solid ? 'SOLID' : 'ANSI31')
  out.group(70, solid ? 1 : 0)
  out.group(71, 0)
  out.group(91, 1)
  out.group(92, 3)
  out.group(72, 0)
  out.group(73, 1)
  out.group(93, 4)
  // A box of 2 to 12 units a side. Its four corners must agree with the count written just before.
  const width = 2 + random() * 10
  const height = 2 + random() * 10
  for (const [dx, dy] of [
    [0, 0],
    [width, 0],
    [width, height],
    [0, height],
  ]) {
    out.group(10, rounded(x + dx))
    out.group(20, rounded(y + dy))
  }
  out.group(97, 0)
  out.group(75, 0)
  out.group(76, 1)
  // A solid fill has no pattern lines; the other kind carries the definition of its single line
  // here.
  if (!solid) {
    out.group(52, 0)
    out.group(41, 1)
    out.group(77, 0)
    out.group(78, 1)
    out.group(53, 45)
    out.group(43, 0)
    out.group(44, 0)
    out.group(45, -2.245064)
    out.group(46, 2.245064)
    out.group(79, 0)
  }
  out.group(98, 0)
}

function writeDimension(
  out: Writer,
  blocks: Writer,
  layer: string,
  x: number,
  y: number,
  random: Random,
): void {
  const length = 5 + random() * 20
  // Read before begin counts the handle up, so each dimension gets a block name of its own. The
  // first is *D268435456, the decimal form of its handle 10000000.
  const name = `*D${out.handle}`
  writeBlock(blocks, name, () => writeDimensionGraphics(blocks, x, y, length))
  out.begin('DIMENSION', layer, 'AcDbDimension')
  out.group(2, name)
  out.point(10, x + length, y + 5)
  out.point(11, x + length / 2, y + 6)
  out.group(70, 32)
  out.group(1, '')
  out.group(3, 'Standard')
  out.group(100, 'AcDbAlignedDimension')
  out.point(13, x, y)
  out.point(14, x + length, y)
  out.group(100, 'AcDbRotatedDimension')
}

/** Extension lines, dimension line, arrowheads and text, where the dimension lies. */
function writeDimensionGraphics(out: Writer, x: number, y: number, length: number): void {
  const end = x + length
  const line = (x1: number, y1: number, x2: number, y2: number) => {
    out.begin('LINE', '0', 'AcDbLine')
    out.point(10, x1, y1)
    out.point(11, x2, y2)
  }
  line(x, y + 0.5, x, y + 5.5)
  line(end, y + 0.5, end, y + 5.5)
  line(x, y + 5, end, y + 5)
  // Each arrowhead is one unit long and points outwards: its back lies inside the dimension line,
  // and the third and fourth corners coincide at the tip, which makes a triangle.
  for (const [tip, back] of [
    [x, x + 1],
    [end, end - 1],
  ]) {
    out.begin('SOLID', '0', 'AcDbTrace')
    out.point(10, back, y + 5.2)
    out.point(11, back, y + 4.8)
    out.point(12, tip, y + 5)
    out.point(13, tip, y + 5)
  }
  out.begin('MTEXT', '0', 'AcDbMText')
  out.point(10, x + length / 2, y + 6)
  out.group(40, 1)
  out.group(71, 5)
  out.group(1, length.toFixed(2))
}
