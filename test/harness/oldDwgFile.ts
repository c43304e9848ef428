/**
 * Writes a small DWG of the 1980s for tests. Its objects are plain records of bytes; every setting of the
 * drawing is zero.
 */

/** The version, and where the objects begin. */
const [VERSION, HEADER_SIZE] = ['AC1003', 0x3d5]
const [BLOCKS_FOLLOW, OTHERS_FOLLOW] = [0x4000_0000, 0x8000_0000]
/** Where the header tells of the sections, and then of the tables. */
const [SECTIONS, TABLES] = [0x14, 0x2c]
/** The length of a record in the tables of blocks, layers, text styles, linetypes and views. */
const RECORD_SIZES = [38, 38, 194, 188, 92]

const short = (value: number) => Buffer.from(Int16Array.of(value).buffer)
const long = (value: number) => Buffer.from(Uint32Array.of(value).buffer)

export const doubles = (...values: number[]) => Buffer.from(Float64Array.from(values).buffer)

/** `flags` tell what follows the head: 1 a colour. `own` tell which parts that may be absent are there. */
export function oldObject(type: number, data: Buffer, { flags = 0, own = 0 } = {}): Buffer {
  return Buffer.concat([Buffer.of(type, flags), short(8 + data.length), short(0), short(own), data])
}

/**
 * `blocks` are lists of objects, each with the name that the file has for it; `linetypes` have two lengths
 * each.
 */
export function oldDwgFile(
  objects: Buffer[],
  blocks: [name: string, objects: Buffer[]][],
  linetypes: [name: string, dash: number, gap: number][] = [],
): Buffer {
  const [BLOCK, BLOCK_END] = [12, 13]
  const contents = blocks.map(([, inside]) =>
    Buffer.concat([oldObject(BLOCK, doubles(0, 0)), ...inside, oldObject(BLOCK_END, Buffer.of())]),
  )
  const named = (name: string, size: number, ...rest: Buffer[]) => {
    const record = Buffer.alloc(size)
    record.write(name, 1, 'latin1')
    Buffer.concat(rest).copy(record, size - Buffer.concat(rest).length)
    return record
  }
  let offset = 0
  const headers = blocks.map(([name], index) => {
    const record = named(name, RECORD_SIZES[0], long(BLOCKS_FOLLOW + offset), Buffer.of(0))
    record[0] = 1
    offset += contents[index].length
    return record
  })
  const tables = [
    headers,
    [named('0', RECORD_SIZES[1], short(7), short(0), Buffer.of(0))],
    [],
    linetypes.map(([name, dash, gap]) => {
      const lengths = doubles(dash - gap, dash, gap, ...new Array(10).fill(0))
      return named(name, RECORD_SIZES[3], Buffer.of(65, 2), lengths, Buffer.of(0))
    }),
    [],
  ]

  const parts = [Buffer.concat(objects), ...tables.map((records) => Buffer.concat(records))]
  const header = Buffer.alloc(HEADER_SIZE)
  header.write(VERSION)
  let at = HEADER_SIZE + parts[0].length
  const sections = [HEADER_SIZE, at]
  for (const [index, records] of tables.entries()) {
    const place = TABLES + 10 * index
    Buffer.concat([short(RECORD_SIZES[index]), short(records.length), short(0), long(at)]).copy(
      header,
      place,
    )
    at += parts[index + 1].length
  }
  const size = Buffer.concat(contents).length
  sections.push(at, BLOCKS_FOLLOW + size, at + size, OTHERS_FOLLOW)
  Buffer.concat(sections.map(long)).copy(header, SECTIONS)
  return Buffer.concat([header, ...parts, ...contents])
}
