// SPDX-License-Identifier: GPL-3.0-or-later
//
// Drawings from before R13. LibreDWG reads their objects well, but writes them to a DXF without the points
// of polylines, with every colour by block, with one name for the blocks of all dimensions, and leaves out
// whatever is in paper space. So blocks and objects are written here, from what it has read, and linetypes get
// their dashes.
import { readFileSync, writeFileSync } from 'node:fs'
import { extendedDataOf } from './extendedData.js'
import { DRAWING } from './module.js'
import { OldObject, rawText } from './oldObject.js'

/** @typedef {import('./oldObject.js').Group} Group */
/** @typedef {import('./oldObject.js').TableNames} TableNames */

const ENTITY = 0
/** Types from here on are objects that were erased and still lie in the file. */
const ERASED = 128
/** Of the flags of a block: anonymous, with attributes, and the two of a reference to another drawing. */
const BLOCK_FLAGS = 1 | 2 | 4 | 8
const MOST_DASHES = 12

/** What belongs to the object before it, or is nothing to see. */
const PARTS = /^(VERTEX|ATTRIB|SEQEND|VIEWPORT)/

/** @type {Record<string, keyof TableNames>} */
const TABLES = {
  LAYER: 'layer',
  LTYPE: 'linetype',
  STYLE: 'style',
  APPID: 'application',
  DIMSTYLE: 'dimstyle',
  BLOCK_HEADER: 'block',
}

/** @param {Uint8Array} dwg */
export function isBeforeR13(dwg) {
  return /^(MC0|AC[12]\.|AC100)/.test(Buffer.from(dwg.subarray(0, 6)).toString('latin1'))
}

/**
 * Puts the blocks and objects of a drawing into the DXF that LibreDWG wrote of it.
 *
 * @param {string} path
 * @param {any} module
 * @returns {number} how many objects the drawing has, without those in blocks
 */
export function rewriteObjects(path, module) {
  const { blocks, entities, dashes, count } = objectsOf(module, module.dwg_read_file(DRAWING).data)
  const dxf = readFileSync(path, 'latin1')
  const start = dxf.indexOf('  0\r\nSECTION\r\n  2\r\nBLOCKS\r\n')
  if (start < 0) throw new Error('the DXF has no blocks')
  const section = (/** @type {string} */ name, /** @type {string[]} */ records) =>
    `  0\r\nSECTION\r\n  2\r\n${name}\r\n${records.join('')}  0\r\nENDSEC\r\n`
  const rewritten = `${section('BLOCKS', blocks)}${section('ENTITIES', entities)}  0\r\nEOF\r\n`
  writeFileSync(path, withDashes(dxf.slice(0, start), dashes) + rewritten, 'latin1')
  return count
}

/**
 * @param {string} tables
 * @param {Map<string, number[]>} dashes by the name of the linetype
 */
function withDashes(tables, dashes) {
  const linetype = /(?<=\r\nLTYPE\r\n {2}2\r\n)(.*)\r\n[\s\S]*?(?=\r\n {2}0\r\n)/g
  return tables.replace(linetype, (record, name) =>
    [record, ...(dashes.get(name) ?? []).map((length) => ` 49\r\n${length}`)].join('\r\n'),
  )
}

/**
 * The lengths of a linetype, of which LibreDWG itself gives only the first.
 *
 * @param {any} module
 * @param {number} at
 */
function dashesOf(module, at) {
  const count = module.dwg_dynapi_entity_value(at, 'numdashes').data
  const offset = module.dwg_dynapi_entity_field_offset(at, 'dashes_r11')
  if (offset < 0 || !(count <= MOST_DASHES)) return []
  const memory = new DataView(module.HEAPU8.buffer, at + offset)
  const lengths = Array.from({ length: count }, (_, i) => memory.getFloat64(8 * i, true))
  return lengths.every((length) => Number.isFinite(length)) ? lengths : []
}

/**
 * @param {any} module
 * @param {number} data
 */
function objectsOf(module, data) {
  /** @type {number[]} */
  const objects = []
  for (let index = 0; index < module.dwg_get_num_objects(data); index++)
    objects.push(module.dwg_get_object(data, index))
  const { names, headers, dashes } = tablesOf(module, objects)
  const extended = extendedDataOf(Buffer.from(module.FS.readFile(DRAWING)), names)

  /** @type {string[]} */
  const blocks = []
  /** @type {string[]} */
  const entities = []
  let target = entities
  let count = 0
  let place = 0
  for (const object of objects) {
    const type = module.dwg_object_get_type(object)
    // LibreDWG adds a block of type 0 for the model.
    if (module.dwg_object_get_supertype(object) !== ENTITY || !type) continue
    const data = extended[place++]
    if (type >= ERASED) continue
    const entity = new OldObject(module, object, names)
    if (entity.kind === 'JUMP') continue
    if (entity.kind === 'BLOCK') target = blocks
    const groups = entity.kind === 'BLOCK' ? blockGroups(entity, headers) : entity.groups()
    // In a damaged file, LibreDWG may have gone on elsewhere.
    if (data?.type === type) groups.push(...data.groups)
    target.push(recordText(groups))
    if (entity.kind === 'ENDBLK') target = entities
    else if (target === entities && !PARTS.test(entity.kind)) count++
  }
  return { blocks, entities, dashes, count }
}

/**
 * The names in the tables, in the order by which objects refer to them.
 *
 * @param {any} module
 * @param {number[]} objects
 */
function tablesOf(module, objects) {
  /** @type {TableNames} */
  const names = { layer: [], linetype: [], style: [], dimstyle: [], application: [], block: [] }
  /** @type {Map<number, { name: string, flags: number }>} */
  const headers = new Map()
  /** @type {Map<string, number[]>} */
  const dashes = new Map()
  for (const object of objects) {
    const kind = module.dwg_object_get_dxfname(object)
    const table = TABLES[kind]
    if (!table) continue
    const at = module.dwg_object_to_object_tio(object)
    const value = (/** @type {string} */ field) => module.dwg_dynapi_entity_value(at, field).data
    // So LibreDWG marks the records that it adds itself.
    if (value('is_xref_ref')) continue
    let name = rawText(module, at, 'name')
    // All blocks of dimensions have one name in the file, and are told apart by their place.
    if (/^\*[A-Z]$/i.test(name)) name += names.block.length
    names[table].push(name)
    if (table === 'linetype') dashes.set(name, dashesOf(module, at))
    if (table === 'block') headers.set(object, { name, flags: value('flag') & BLOCK_FLAGS })
  }
  return { names, headers, dashes }
}

/**
 * @param {OldObject} block
 * @param {Map<number, { name: string, flags: number }>} headers
 * @returns {Group[]}
 */
function blockGroups(block, headers) {
  const { module, at } = block
  const owner = module.dwg_obj_generic_to_object(module.dwg_entity_owner(at))
  const { name, flags } = headers.get(owner) ?? { name: block.text('name'), flags: 0 }
  const source = block.text('xref_pname')
  return [
    [0, 'BLOCK'],
    ...block.commonGroups(),
    [2, name],
    [70, flags],
    ...block.point(10, 'base_pt'),
    [3, name],
    ...(source ? [/** @type {Group} */ ([1, source])] : []),
  ]
}

/** @param {Group[]} groups */
function recordText(groups) {
  return groups.map(([code, value]) => `${String(code).padStart(3)}\r\n${value}\r\n`).join('')
}
