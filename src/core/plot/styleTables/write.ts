/** Writes plot style tables as their files hold them. */
import {
  OBJECT_PEN,
  type PlotPen,
  type PlotStyleTable,
  STANDARD_LINEWEIGHTS,
} from '../plotStyleTable.ts'
import {
  adler32,
  DITHER,
  encodeText,
  GRAYSCALE,
  HEADER,
  HEADER_LEN,
  OBJECT_COLOR2,
  OBJECT_LINETYPE,
} from './format.ts'

const PENS = 255
const SAME_MM = 1e-6
/** The most bytes in one piece that is stored uncompressed. */
const MAX_STORED = 65535

/** What a table doesn't say is written as its default. */
export type WrittenTable = Pick<PlotStyleTable, 'kind'> &
  Partial<Omit<PlotStyleTable, 'styles'>> & { styles: readonly Partial<PlotPen>[] }

/**
 * The zero byte after the last line is where the reader stops. It counts as part of the text, so
 * it is included in the stream and in the length written below.
 */
export function writePlotStyleTable(table: WrittenTable): Uint8Array {
  const text = encodeText(`${linesOf(table).join('\n')}\n\0`)
  const stream = stored(text)
  const file = new Uint8Array(HEADER_LEN + 12 + stream.length)
  file.set(encodeText(HEADER))
  const view = new DataView(file.buffer)
  // This checksum is taken over the finished stream; the one over the text stands at the end of
  // the stream itself. All three numbers are little-endian.
  view.setUint32(48, adler32(stream), true)
  view.setUint32(52, text.length, true)
  view.setUint32(56, stream.length, true)
  file.set(stream, HEADER_LEN + 12)
  return file
}

function linesOf(table: WrittenTable): string[] {
  const isByColour = table.kind !== 'stb'
  const { styles, description = '', scaleFactor = 1, applyGlobalScale = false } = table
  // A copy, because the pens below may append lineweights and the caller's table must not change.
  // An empty list gives way to the standard one.
  const lineweights = [...(table.lineweights?.length ? table.lineweights : STANDARD_LINEWEIGHTS)]
  const pens = isByColour ? Array.from({ length: PENS }, (_, i) => styles[i] ?? {}) : styles
  const colours = pens.map((_, i) => ` ${i}="Color_${i + 1}`)
  // Has to run before the lineweight lines are made, or the weights that pens add would be missing
  // from the file.
  const penLines = pens.flatMap((pen, i) => {
    const name = pen.name || (isByColour ? `Color_${i + 1}` : `Style_${i}`)
    return [` ${i}{`, ...penEntries(pen, name, lineweights).map((line) => `  ${line}`), ' }']
  })
  return [
    `description="${description}`,
    `aci_table_available=${flag(isByColour)}`,
    `scale_factor=${(scaleFactor || 1).toFixed(1)}`,
    `apply_factor=${flag(applyGlobalScale)}`,
    'custom_lineweight_display_units=0',
    ...(isByColour ? ['aci_table{', ...colours, '}'] : []),
    'plot_style{',
    ...penLines,
    '}',
    'custom_lineweight_table{',
    ...lineweights.map((mm, i) => ` ${i}=${mm.toFixed(2)}`),
    '}',
  ]
}

const flag = (isSet: boolean) => (isSet ? 'TRUE' : 'FALSE')

/** A lineweight that the table lacks is added to it. */
function penEntries(given: Partial<PlotPen>, name: string, lineweights: number[]): string[] {
  const pen = { ...OBJECT_PEN, ...given }
  const [r, g, b] = pen.color ?? []
  // The shift makes the number negative, as the files have it: red gives 0xC2FF0000, written as
  // -1023475712.
  const colour = pen.color ? (0xc2 << 24) | (r! << 16) | (g! << 8) | b! : OBJECT_COLOR2
  return [
    `name="${name}`,
    `localized_name="${pen.localizedName || name}`,
    `description="${pen.description}`,
    `color=${colour}`,
    `mode_color=${colour}`,
    `color_policy=${(pen.dither ? DITHER : 0) + (pen.grayscale ? GRAYSCALE : 0)}`,
    `physical_pen_number=${pen.penNumber}`,
    `virtual_pen_number=${pen.virtualPen}`,
    `screen=${pen.screening}`,
    `linepattern_size=${pen.linetypeScale}`,
    `linetype=${pen.linetype ?? OBJECT_LINETYPE}`,
    `adaptive_linetype=${flag(pen.adaptive)}`,
    `lineweight=${lineweightIndex(pen.lineweight, lineweights)}`,
    `fill_style=${pen.fill}`,
    `end_style=${pen.lineEnd}`,
    `join_style=${pen.lineJoin}`,
  ]
}

function lineweightIndex(mm: number | null, lineweights: number[]): number {
  if (!mm || mm < 0) return 0
  // Index 0 stands for the object's own.
  const known = lineweights.findIndex((each) => Math.abs(each - mm) <= SAME_MM)
  // A match at index 0 doesn't count, since a pen pointing there would lose its width. The new
  // length less one is the index of the added weight: 27 in a list that had 27 entries.
  return known > 0 ? known : lineweights.push(mm) - 1
}

/** A zlib stream of pieces that aren't compressed. */
function stored(text: Uint8Array): Uint8Array {
  // Each piece costs five bytes besides its data: 70,000 bytes of text make pieces of 65,535 and
  // 4,465, and a stream of 2 + 10 + 70,000 + 4 bytes. Even an empty text needs one piece, to carry
  // the end mark.
  const pieces = Math.max(1, Math.ceil(text.length / MAX_STORED))
  const stream = new Uint8Array(2 + pieces * 5 + text.length + 4)
  const view = new DataView(stream.buffer)
  view.setUint16(0, 0x7801)
  let at = 2
  for (let i = 0; i < pieces; i++) {
    const piece = text.subarray(i * MAX_STORED, (i + 1) * MAX_STORED)
    view.setUint8(at, i === pieces - 1 ? 1 : 0)
    view.setUint16(at + 1, piece.length, true)
    // The length is repeated with its bits inverted, as deflate demands of stored blocks;
    // setUint16 keeps the lower 16 bits.
    view.setUint16(at + 3, ~piece.length, true)
    stream.set(piece, at + 5)
    at += 5 + piece.length
  }
  // Big-endian, unlike the lengths of the pieces, and over the plain text: the reader compares it
  // after inflating.
  view.setUint32(at, adler32(text))
  return stream
}
