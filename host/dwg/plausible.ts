/**
 * Tells whether a converted drawing can be the whole one. LibreDWG sometimes ends without an error and
 * has still lost most of a drawing, or the definitions of blocks that the drawing inserts.
 */
import { nameKey } from '../../src/core/model/names.ts'

/** Smaller drawings may be mostly header, so nothing can be told from their size. */
const IMPLAUSIBLE_MIN_DWG = 2_097_152
const IMPLAUSIBLE_MAX_ERRORS = 100_000

export const ODA_INSTALL =
  'Install the free ODA File Converter and Quillmere will use it automatically.'

const SHOWN_NAMES = 5
const LONGEST_NAME = 40

export interface MissingBlocks {
  count: number
  /** The first of them, as the drawing writes them. */
  names: string[]
}

interface ConversionSizes {
  dwgBytes: number
  /** Those of the DWG that never become drawing data. */
  solidBytes?: number
  dxfBytes: number
  errorCount: number
}

/** Why the output can't be the whole drawing; null when it may be. A DXF is normally several times as large. */
export function implausibleConversion(sizes: ConversionSizes): string | null {
  const { dwgBytes, solidBytes = 0, dxfBytes, errorCount } = sizes
  const drawnBytes = dwgBytes - solidBytes
  const errors = `reported ${grouped(errorCount)} errors`
  if (drawnBytes > IMPLAUSIBLE_MIN_DWG && dxfBytes < drawnBytes / 2) {
    const gave = `a ${sizeText(dwgBytes)} DWG file gave only ${sizeText(dxfBytes)} of drawing data`
    return errorCount > 0 ? `${gave} and ${errors}` : gave
  }
  return errorCount > IMPLAUSIBLE_MAX_ERRORS
    ? `the converter ${errors} while reading the ${sizeText(dwgBytes)} DWG file`
    : null
}

function sizeText(bytes: number): string {
  const megabytes = bytes / 1_048_576
  return megabytes < 0.05 ? 'less than 0.1 MB' : `${megabytes.toFixed(1)} MB`
}

const grouped = (count: number) => count.toLocaleString('en-US')

/** As much of a drawing is scanned at once; then the host answers its other requests. */
const SCAN_AT_ONCE = 8 * 2 ** 20
const [TAB, LINE_FEED, RETURN, BLANK, ZERO, TWO] = [9, 10, 13, 32, 48, 50]

/** Blocks that are inserted and not defined anywhere. Empty definitions are normal and no loss. */
export async function emptyReferencedBlocks(
  dxfBytes: Uint8Array,
  limit = 20,
): Promise<MissingBlocks> {
  const dxf = Buffer.from(dxfBytes.buffer, dxfBytes.byteOffset, dxfBytes.length)
  const defined = new Set(['*MODEL_SPACE', '*PAPER_SPACE'])
  const inserted = new Map<string, string>()

  let section = ''
  let block: string | null = null
  /** What the next group 2 names. */
  let expected: 'section' | 'block' | 'insert' | null = null

  function beginRecord(type: string): void {
    expected = null
    if (type === 'SECTION') expected = 'section'
    else if (type === 'ENDSEC') section = ''
    else if (section === 'BLOCKS' && type === 'BLOCK') {
      block = null
      expected = 'block'
    } else if (section === 'BLOCKS' && type === 'ENDBLK') {
      if (block !== null) defined.add(nameKey(block))
      block = null
    } else if (type === 'INSERT' && (section === 'BLOCKS' || section === 'ENTITIES'))
      expected = 'insert'
  }

  function takeName(start: number, end: number): void {
    const name = dxf.toString(expected === 'section' ? 'latin1' : 'utf8', start, end)
    if (expected === 'section') section = name
    else if (expected === 'block') block = name
    else if (!inserted.has(nameKey(name))) inserted.set(nameKey(name), name)
    expected = null
  }

  let pause = SCAN_AT_ONCE
  for (let at = 0; at < dxf.length; ) {
    // The group code: only 0 and 2 matter, whatever blanks and zeros stand before them.
    let code = -1
    let byte = dxf[at]
    while (byte === BLANK || byte === TAB) byte = dxf[++at]
    while (byte === ZERO) {
      code = ZERO
      byte = dxf[++at]
    }
    if (byte === TWO) {
      code = TWO
      byte = dxf[++at]
    }
    while (byte === BLANK || byte === TAB || byte === RETURN) byte = dxf[++at]
    if (byte !== LINE_FEED) {
      code = -1
      at = lineEnd(dxf, at)
    }

    let start = ++at
    const next = lineEnd(dxf, at)
    if (code === ZERO || (code === TWO && expected)) {
      let end = next
      while (start < end && isBlank(dxf[start])) start++
      while (end > start && isTrailing(dxf[end - 1])) end--
      if (code === TWO) takeName(start, end)
      else beginRecord(end - start <= 32 ? dxf.toString('latin1', start, end) : '')
    }
    at = next + 1

    if (at > pause) {
      pause = at + SCAN_AT_ONCE
      await new Promise(setImmediate)
    }
  }

  const missing = [...inserted].filter(([key]) => !defined.has(key)).map(([, name]) => name)
  return { count: missing.length, names: missing.slice(0, limit) }
}

const isBlank = (byte: number) => byte === BLANK || byte === TAB
const isTrailing = (byte: number) => isBlank(byte) || byte === RETURN

/** Most lines are short: calling `indexOf` for each would take longer than looking. */
function lineEnd(bytes: Buffer, from: number): number {
  const near = Math.min(from + 64, bytes.length)
  for (let at = from; at < near; at++) if (bytes[at] === LINE_FEED) return at
  const found = near < bytes.length ? bytes.indexOf(LINE_FEED, near) : -1
  return found < 0 ? bytes.length : found
}

/** `odaError`: why the other converter, which was tried as well, failed. */
export function emptyBlocksWarning(
  { count, names }: MissingBlocks,
  odaError: string | null,
  preferencesHint: string,
): string {
  const isAnonymous = (name: string) => name.startsWith('*')
  const shown = [...names.filter((name) => !isAnonymous(name)), ...names.filter(isAnonymous)]
    .slice(0, SHOWN_NAMES)
    .map((name) => (name.length > LONGEST_NAME ? `${name.slice(0, LONGEST_NAME - 1)}…` : name))
  const more = count > shown.length ? ', …' : ''
  const example = shown.length ? ` (e.g. ${shown.join(', ')}${more})` : ''
  const blocks = count === 1 ? '1 block is missing' : `${grouped(count)} blocks are missing`
  const sentence = `${blocks} from the built-in converter's output${example} — walls, tags or symbols may be missing.`
  return odaError
    ? `${sentence} The ODA File Converter was tried as well but could not convert this DWG (${odaError}).`
    : `${sentence} ${ODA_INSTALL}${preferencesHint}`
}

/** Smaller than any drawing's header. */
const SMALLEST_DWG = 128
const SECTIONS_AT = 0x15
const SECTION_LENGTH = 9

/** What is wrong with a DWG that no converter could mend; null when nothing can be told. */
export function damageOf(bytes: Uint8Array): string | null {
  const dwg = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  const release = dwg.toString('latin1', 0, 6)
  if (!dwg.length) return 'is empty'
  if (dwg.length < SMALLEST_DWG) return 'was cut off'
  if (!/^(AC|MC0)/.test(release)) return 'holds no DWG drawing; it may be damaged'
  if (/^AC10(18|24|27|32)$/.test(release))
    return pageMapAt(dwg) >= dwg.length ? 'was cut off' : null
  // R13 to 2000 list where their sections lie.
  if (!/^AC101[2-5]$/.test(release)) return null
  const count = dwg.readUInt32LE(SECTIONS_AT)
  for (let i = 0; i < Math.min(count, 6); i++) {
    const at = SECTIONS_AT + 4 + i * SECTION_LENGTH
    if (dwg.readUInt32LE(at + 1) + dwg.readUInt32LE(at + 5) > dwg.length) return 'was cut off'
  }
  return null
}

const MASKED_HEADER_AT = 0x80
const MASKED_HEADER_LENGTH = 0x6c
const PAGE_MAP_AT = 0x54
const PAGES_AT = 0x100

/** Release 2004 and those from 2010 on say in a masked header where their list of pages lies: near the end. */
function pageMapAt(dwg: Buffer): number {
  const header = Buffer.alloc(MASKED_HEADER_LENGTH)
  dwg.copy(header, 0, MASKED_HEADER_AT)
  let mask = 1
  for (let i = 0; i < header.length; i++) {
    mask = (Math.imul(mask, 0x343fd) + 0x269ec3) | 0
    header[i] ^= (mask >> 16) & 0xff
  }
  if (!header.toString('latin1').startsWith('AcFssFcAJMB')) return 0
  return Number(header.readBigUInt64LE(PAGE_MAP_AT)) + PAGES_AT
}

/** Each page begins with a head, which is veiled by its place. */
const [PAGE_MARK, VEIL, HEAD] = [0x4163043b, 0x4164536b, 32]
/** The section of what solids are made of, which lies apart from all that is drawn. */
const SOLIDS = 13

/** How much of a DWG its solids take: a DXF has none of it. Releases before 2013 have them among the objects. */
export function solidBytesOf(bytes: Uint8Array): number {
  const dwg = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  if (!/^AC10(27|32)$/.test(dwg.toString('latin1', 0, 6))) return 0
  let solids = 0
  for (let at = PAGES_AT; at + HEAD <= dwg.length; ) {
    const word = (index: number) => (dwg.readUInt32LE(at + 4 * index) ^ VEIL ^ at) >>> 0
    const size = word(0) === PAGE_MARK ? word(3) : 0
    if (size && word(1) === SOLIDS) solids += size
    at += Math.max(size, HEAD)
  }
  return solids
}
