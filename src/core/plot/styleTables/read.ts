/** Reads plot style tables from the bytes of their files, which may come from anywhere. */
import { Inflate } from 'pako'
import type { Rgb } from '../../model/colors.ts'
import {
  OBJECT_PEN,
  type PlotPen,
  type PlotStyleTable,
  STANDARD_LINEWEIGHTS,
} from '../plotStyleTable.ts'
import {
  adler32,
  CODEC,
  DITHER,
  decodeText,
  GRAYSCALE,
  HEADER_LEN,
  MAGIC,
  MAX_PLOT_STYLE_BYTES,
  OBJECT_COLOR,
  OBJECT_COLOR2,
  OBJECT_LINETYPE,
} from './format.ts'

/** A small file can hold gigabytes: its text is looked at in pieces of this size. */
const INFLATE_CHUNK = 65536
const MAX_DEPTH = 16
const MAX_LINEWEIGHT_MM = 10
const MAX_LINEWEIGHTS = 4096
const PENS = 255

const refusal = (why: string) => new Error(`Plot style table: ${why}`)

/** Throws an error that says for the user what is wrong with the file. */
export function parsePlotStyleTable(file: Uint8Array): PlotStyleTable {
  if (!(file instanceof Uint8Array)) throw refusal('expected file bytes')
  if (file.length > MAX_PLOT_STYLE_BYTES) throw refusal('the file is too large (over 1 MB)')
  const bytes = inflated(streamOf(file))
  const end = bytes.indexOf(0)
  const top = parseText(decodeText(end < 0 ? bytes : bytes.subarray(0, end)))
  const pens = top.section('plot_style')
  if (!pens) throw refusal('no plot_style section')
  const lineweights = lineweightsOf(top.section('custom_lineweight_table'))
  const kind = top.flag('aci_table_available', false) ? 'ctb' : 'stb'
  const scaleFactor = top.real('scale_factor', 1)
  return {
    kind,
    description: top.text('description') ?? '',
    scaleFactor: scaleFactor || 1,
    applyGlobalScale: top.flag('apply_factor', false),
    lineweights,
    styles: kind === 'ctb' ? pensByColour(pens, lineweights) : pensInOrder(pens, lineweights),
  }
}

function streamOf(file: Uint8Array): Uint8Array {
  const header = decodeText(file.subarray(0, HEADER_LEN))
  if (!header.startsWith(MAGIC) || !header.includes(CODEC)) {
    throw refusal('not a CTB/STB file (bad header)')
  }
  const view = new DataView(file.buffer, file.byteOffset, file.length)
  // Some programs write the three sizes in eight bytes each.
  const hasLongSizes =
    file.length >= 72 &&
    view.getUint32(64, true) === file.length - 72 &&
    view.getUint32(68, true) === 0
  if (hasLongSizes) return file.subarray(72)
  const size = file.length < 66 ? Infinity : view.getUint32(56, true)
  if (size > file.length - 60) throw refusal('the file is truncated')
  return file.subarray(60, 60 + size)
}

function inflated(stream: Uint8Array): Uint8Array {
  const text = new Uint8Array(MAX_PLOT_STYLE_BYTES)
  let length = 0
  let isTooLarge = false
  const inflate = new Inflate({ chunkSize: INFLATE_CHUNK, windowBits: 15 })
  inflate.onData = (piece) => {
    isTooLarge = length + piece.length > MAX_PLOT_STYLE_BYTES
    // Nothing but an error ends the inflater before its input does.
    if (isTooLarge) throw refusal('the table is too large (over 1 MB decompressed)')
    text.set(piece as Uint8Array, length)
    length += piece.length
  }
  try {
    inflate.push(stream, true)
  } catch (error) {
    if (isTooLarge) throw error
    throw refusal(`the compressed data is damaged (${(error as Error).message})`)
  }
  if (inflate.err) {
    const reason = inflate.msg || `zlib error ${inflate.err}`
    throw refusal(`the compressed data is damaged (${reason})`)
  }
  const bytes = text.subarray(0, length)
  // The inflater may take a stream that was cut short for a whole one.
  const trailer = new DataView(stream.buffer, stream.byteOffset, stream.length)
  if (stream.length < 6 || trailer.getUint32(stream.length - 4) !== adler32(bytes)) {
    throw refusal('the compressed data is truncated or damaged (checksum mismatch)')
  }
  return bytes
}

/** A section of the text: values and further sections by name. */
class Section {
  private readonly entries = new Map<string, string | Section>()

  set(name: string, entry: string | Section): void {
    // A later one also takes the later place.
    this.entries.delete(name)
    this.entries.set(name, entry)
  }

  section(name: string): Section | null {
    const entry = this.entries.get(name)
    return entry instanceof Section ? entry : null
  }

  text(name: string): string | null {
    const entry = this.entries.get(name)
    return typeof entry === 'string' ? entry : null
  }

  whole(name: string, otherwise: number): number {
    return wholeOf(this.text(name) ?? '') ?? otherwise
  }

  real(name: string, otherwise: number): number {
    const text = this.text(name)
    const value = text === null ? otherwise : Number(text)
    return Number.isFinite(value) ? value : otherwise
  }

  flag(name: string, otherwise: boolean): boolean {
    const text = this.text(name)
    return text === null ? otherwise : text.toUpperCase() === 'TRUE'
  }

  /** The entries named by a number from 0 on, in the order of these. */
  numbered(): [number: number, entry: string | Section][] {
    return [...this.entries]
      .flatMap(([name, entry]): [number, string | Section][] => {
        const number = wholeOf(name)
        return number !== null && number >= 0 ? [[number, entry]] : []
      })
      .sort(([a], [b]) => a - b)
  }
}

function wholeOf(text: string): number | null {
  const digits = /^[+-]?\d+/.exec(text)
  return digits && Number(digits[0])
}

function parseText(text: string): Section {
  const open = [new Section()]
  text
    .replace(/\r$/, '')
    .split(/\r?\n/)
    .forEach((line, i) => {
      const section = open[open.length - 1]
      const trimmed = line.trim()
      if (!trimmed) return
      if (line.endsWith('{')) {
        if (open.length > MAX_DEPTH) {
          throw refusal(`not a plot style table (nested too deeply, line ${i + 1})`)
        }
        const inner = new Section()
        section.set(line.slice(0, -1).trim(), inner)
        open.push(inner)
        return
      }
      if (open.length > 1 && trimmed.endsWith('}')) {
        open.pop()
        return
      }
      const equals = line.indexOf('=')
      if (equals < 0) throw refusal(`unexpected line ${i + 1}: "${line.slice(0, 40)}"`)
      section.set(line.slice(0, equals).trim(), readValue(line.slice(equals + 1).trim()))
    })
  if (open.length > 1) throw refusal('the table text ends inside a { } section')
  return open[0]
}

function readValue(text: string): string {
  // The quote that opens a text is never closed.
  if (text.startsWith('"')) return text.slice(1)
  // A number may be followed by its exact digits in brackets.
  return text.endsWith(')') ? text.split(' ', 1)[0] : text
}

function lineweightsOf(section: Section | null): readonly number[] {
  if (!section) return STANDARD_LINEWEIGHTS
  const lineweights: number[] = []
  for (const [i, entry] of section.numbered()) {
    const mm = typeof entry === 'string' ? Number(entry) : Number.NaN
    if (i >= MAX_LINEWEIGHTS || !Number.isFinite(mm)) continue
    while (lineweights.length < i) lineweights.push(0)
    lineweights[i] = Math.min(Math.max(mm, 0), MAX_LINEWEIGHT_MM)
  }
  return lineweights
}

function pensByColour(section: Section, lineweights: readonly number[]): PlotPen[] {
  const sections = new Map(section.numbered())
  return Array.from({ length: PENS }, (_, i) => {
    const pen = sections.get(i)
    return penOf(pen instanceof Section ? pen : new Section(), lineweights, `Color_${i + 1}`)
  })
}

function pensInOrder(section: Section, lineweights: readonly number[]): PlotPen[] {
  return section
    .numbered()
    .flatMap(([, pen]) => (pen instanceof Section ? [penOf(pen, lineweights, '')] : []))
}

function penOf(pen: Section, lineweights: readonly number[], name: string): PlotPen {
  const policy = pen.whole('color_policy', DITHER)
  const linetype = pen.whole('linetype', OBJECT_LINETYPE)
  return {
    name: pen.text('name') ?? name,
    localizedName: pen.text('localized_name') ?? pen.text('name') ?? '',
    description: pen.text('description') ?? '',
    color: colourOf(pen),
    screening: Math.min(Math.max(pen.whole('screen', OBJECT_PEN.screening), 0), 100),
    lineweight: lineweights[pen.whole('lineweight', 0)] || null,
    linetype: linetype < 0 || linetype === OBJECT_LINETYPE ? null : linetype,
    linetypeScale: pen.real('linepattern_size', OBJECT_PEN.linetypeScale),
    adaptive: pen.flag('adaptive_linetype', OBJECT_PEN.adaptive),
    lineEnd: pen.whole('end_style', OBJECT_PEN.lineEnd),
    lineJoin: pen.whole('join_style', OBJECT_PEN.lineJoin),
    fill: pen.whole('fill_style', OBJECT_PEN.fill),
    grayscale: (policy & GRAYSCALE) !== 0,
    dither: (policy & DITHER) !== 0,
    penNumber: pen.whole('physical_pen_number', OBJECT_PEN.penNumber),
    virtualPen: pen.whole('virtual_pen_number', OBJECT_PEN.virtualPen),
  }
}

function colourOf(pen: Section): Rgb | null {
  const color = pen.whole('color', OBJECT_COLOR)
  if (color === OBJECT_COLOR || color === OBJECT_COLOR2) return null
  const rgb = pen.whole('mode_color', color)
  return [(rgb >>> 16) & 255, (rgb >>> 8) & 255, rgb & 255]
}
