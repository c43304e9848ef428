/**
 * Which text encoding the bytes of a DXF file are in. Newer versions are UTF-8 by definition; older
 * ones name a code page, which many writers ignore, so bytes that are valid UTF-8 are taken as that.
 */
import { CodedError } from '../model/errors.ts'

const BINARY_SENTINEL = 'AutoCAD Binary DXF'
/** The header variables that tell the encoding lie within the first bytes. */
const HEADER_PEEK = 8192

/** A text this long may go on in another line, and one of its letters, too: some writers cut by bytes. */
export const SHORTEST_PIECE = 244

/** $DWGCODEPAGE to the label of a text decoder. */
export const CODEPAGE_LABEL: ReadonlyMap<string, string> = new Map([
  ['ANSI_932', 'shift_jis'],
  ['ANSI_936', 'gbk'],
  ['ANSI_949', 'euc-kr'],
  ['ANSI_950', 'big5'],
  ['ANSI_874', 'windows-874'],
  ['ANSI_1250', 'windows-1250'],
  ['ANSI_1251', 'windows-1251'],
  ['ANSI_1252', 'windows-1252'],
  ['ANSI_1253', 'windows-1253'],
  ['ANSI_1254', 'windows-1254'],
  ['ANSI_1255', 'windows-1255'],
  ['ANSI_1256', 'windows-1256'],
  ['ANSI_1257', 'windows-1257'],
  ['ANSI_1258', 'windows-1258'],
  ['DOS866', 'ibm866'],
  ['UTF8', 'utf-8'],
  ['UTF-8', 'utf-8'],
])

/** UTF-8 that keeps a leading U+FEFF: values are decoded one by one, and none may lose a character. */
export const utf8Decoder = (): TextDecoder => new TextDecoder('utf-8', { ignoreBOM: true })

/** The bytes without a byte order mark, and the decoder for them; refuses binary DXF. */
export function dxfDecoder(bytes: Uint8Array): { body: Uint8Array; decoder: TextDecoder } {
  const singleByte = new TextDecoder('latin1')
  if (singleByte.decode(bytes.subarray(0, 32)).startsWith(BINARY_SENTINEL)) {
    throw new CodedError(
      'This is a binary DXF file. Save it as ASCII DXF (or as DWG) and open it again.',
      'BINARY_DXF',
    )
  }
  const marked = bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf
  const body = marked ? bytes.subarray(3) : bytes
  const header = singleByte.decode(body.subarray(0, HEADER_PEEK))
  const version = /\$ACADVER\s+1\s+(AC\d+)/.exec(header)?.[1] ?? ''
  if (marked || version >= 'AC1021' || isUtf8(body)) return { body, decoder: utf8Decoder() }
  const codepage = /\$DWGCODEPAGE\s+3\s+([^\r\n]*)/.exec(header)?.[1].trim().toUpperCase() ?? ''
  return { body, decoder: legacyDecoder(CODEPAGE_LABEL.get(codepage) ?? 'windows-1252') }
}

function legacyDecoder(label: string): TextDecoder {
  try {
    return new TextDecoder(label, { ignoreBOM: true })
  } catch {
    return new TextDecoder('windows-1252')
  }
}

/** The whole file as one text, for small inputs. */
export function decodeDxfBytes(bytes: Uint8Array): string {
  const { body, decoder } = dxfDecoder(bytes)
  return decoder.decode(body)
}

/** Whether every line with a byte above 127 is valid UTF-8; lines of pure ASCII are never decoded. */
export function isUtf8(body: Uint8Array): boolean {
  const strict = new TextDecoder('utf-8', { fatal: true })
  let at = nextHighByte(body, 0)
  while (at < body.length) {
    const start = body.lastIndexOf(10, at) + 1
    const found = body.indexOf(10, at)
    const end = found < 0 ? body.length : found
    const line = body.subarray(start, body[end - 1] === 13 ? end - 1 : end)
    try {
      strict.decode(line, { stream: line.length >= SHORTEST_PIECE })
    } catch {
      return false
    }
    at = nextHighByte(body, end)
  }
  return true
}

/** Where the next byte above 127 stands at or after `from`; looks at four bytes at a time. */
function nextHighByte(body: Uint8Array, from: number): number {
  const size = body.length
  let at = from
  while (at < size && (body.byteOffset + at) % 4 !== 0) {
    if (body[at] > 127) return at
    at++
  }
  const wordCount = Math.floor((size - at) / 4)
  if (wordCount > 0) {
    const words = new Int32Array(body.buffer, body.byteOffset + at, wordCount)
    let word = 0
    while (word < wordCount && (words[word] & 0x80808080) === 0) word++
    at += word * 4
  }
  while (at < size && body[at] <= 127) at++
  return at
}
