/** Zip archives whose entries are stored as they are. The same entries always give the same bytes. */

export type ZipEntry = readonly [path: string, content: string | Uint8Array]

const LOCAL_HEADER = 30
const CENTRAL_HEADER = 46
const END_RECORD = 22
const VERSION = 20
const UTF8_NAMES = 0x0800
/** 1 January 1980, the first day that the format knows. */
const DATE = 0x0021

/**
 * Filled by the first checksum and kept, since the table doesn't depend on the data.
 */
let crcTable: Uint32Array | null = null

function makeCrcTable(): Uint32Array {
  return Uint32Array.from({ length: 256 }, (_, byte) => {
    let crc = byte
    // One step for each bit, lowest first, with the bit-reversed polynomial of CRC-32.
    for (let bit = 0; bit < 8; bit++) crc = crc & 1 ? (crc >>> 1) ^ 0xedb88320 : crc >>> 1
    return crc
  })
}

export function crc32(bytes: Uint8Array): number {
  crcTable ??= makeCrcTable()
  let crc = 0xffffffff
  for (let i = 0; i < bytes.length; i++) crc = (crc >>> 8) ^ crcTable[(crc ^ bytes[i]) & 0xff]
  // The xor gives a signed number, which the shift turns into an unsigned one. Empty data gives 0.
  return (crc ^ 0xffffffff) >>> 0
}

export function zipStored(files: readonly ZipEntry[]): Uint8Array<ArrayBuffer> {
  const encoder = new TextEncoder()
  const entries = files.map(([path, content]) => {
    const data = typeof content === 'string' ? encoder.encode(content) : content
    return { name: encoder.encode(path), data, crc: crc32(data), offset: 0 }
  })
  // Has to match what is written below to the byte, as the array can't grow. A name counts twice,
  // in UTF-8 bytes, because both headers of its entry carry it: "a" with 2 bytes of data takes 30
  // + 46 + 2 + 2, so 102 with the end record.
  const size = entries.reduce(
    (sum, { name, data }) => sum + LOCAL_HEADER + CENTRAL_HEADER + 2 * name.length + data.length,
    END_RECORD,
  )
  const archive = new Uint8Array(size)
  const view = new DataView(archive.buffer)
  let at = 0
  // The writers share `at`, so the order of calls is the order of the fields. Numbers are
  // little-endian, as the format wants.
  const put16 = (...values: number[]) => {
    for (const value of values) {
      view.setUint16(at, value, true)
      at += 2
    }
  }
  const put32 = (...values: number[]) => {
    for (const value of values) {
      view.setUint32(at, value, true)
      at += 4
    }
  }
  const putBytes = (bytes: Uint8Array) => {
    archive.set(bytes, at)
    at += bytes.length
  }
  /** What both headers of an entry say alike, up to the length of its extra field. */
  const putFacts = ({ name, data, crc }: (typeof entries)[number]) => {
    put16(VERSION, UTF8_NAMES, 0, 0, DATE)
    // Stored data has the same size packed and unpacked, hence the length twice.
    put32(crc, data.length, data.length)
    put16(name.length, 0)
  }

  for (const entry of entries) {
    // Noted before the header moves `at` on; the directory points back to this place.
    entry.offset = at
    put32(0x04034b50)
    putFacts(entry)
    putBytes(entry.name)
    putBytes(entry.data)
  }
  const directory = at
  for (const entry of entries) {
    put32(0x02014b50)
    put16(VERSION)
    putFacts(entry)
    // Comment, disk and attributes.
    put16(0, 0, 0)
    put32(0, entry.offset)
    putBytes(entry.name)
  }
  // Taken before the end record is begun, which would otherwise count as part of the directory.
  const directorySize = at - directory
  put32(0x06054b50)
  put16(0, 0, entries.length, entries.length)
  put32(directorySize, directory)
  put16(0)
  return archive
}
