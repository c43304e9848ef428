// SPDX-License-Identifier: GPL-3.0-or-later
//
// What LibreDWG has read of a drawing, but writes wrongly to the DXF or not at all: groups for its records, by
// their handles.
import { viewOnSheet } from './sheetViews.js'

/** @typedef {import('./oldObject.js').Group} Group */
/** @typedef {ReadonlyMap<number, readonly Group[]>} Amendments */

const R2000 = 'AC1015'
const R2004 = 'AC1018'

const ENTITY = 0
const [ATTRIB, ATTDEF, BLOCK, INSERT, ORDINATE] = [2, 3, 4, 7, 20]
const [LAYER, DIMSTYLE, MLINESTYLE] = [51, 69, 73]

const ALONG_X = 64
const TEXT_WAS_MOVED = 128

/** How a colour word begins that stands for a name, and for an index. */
const [BY_LAYER, BY_BLOCK, INDEX] = [0xc0, 0xc1, 0xc3]
/** Where an object in memory refers to its colour in a colour book. */
const BOOK_COLOR = 72

/**
 * @param {any} module
 * @param {number} data
 * @param {string} version the code that the DWG begins with
 * @returns {Amendments}
 */
export function amendments(module, data, version) {
  /** @type {Map<number, readonly Group[]>} */
  const found = new Map()
  /** @type {ReturnType<typeof viewOnSheet>} */
  const views = []
  const count = module.dwg_get_num_objects(data)
  for (let index = 0; index < count; index++) {
    const object = module.dwg_get_object(data, index)
    const isEntity = module.dwg_object_get_supertype(object) === ENTITY
    const at = isEntity
      ? module.dwg_object_to_entity_tio(object)
      : module.dwg_object_to_object_tio(object)
    if (!at) continue
    const type = module.dwg_object_get_type(object)
    if (type === INSERT) views.push(...viewOnSheet(module, object, version))
    const own = ownGroups(module, type, at, version)
    const color = isEntity && version >= R2004 ? bookColor(module, object) : NONE
    if (own.length || color.length)
      found.set(Number(module.dwg_object_get_handle_object(object).value), [...own, ...color])
  }
  return new Map([...found, ...views])
}

/** @type {readonly Group[]} */
const NONE = []

/**
 * @param {any} module
 * @param {number} type
 * @param {number} at
 * @param {string} version
 * @returns {readonly Group[]}
 */
function ownGroups(module, type, at, version) {
  /** @param {string} field */
  const value = (field) => module.dwg_dynapi_entity_value(at, field).data
  switch (type) {
    case LAYER:
      return layerGroups(value, version)
    case DIMSTYLE:
      return version >= R2000 && value('DIMATFIT') === 0 ? [[289, 0]] : NONE
    case MLINESTYLE:
      return version >= R2004 ? elementColors(module, value) : NONE
    case ATTRIB:
    case ATTDEF:
      return value('mtext_type') > 1 ? linesGroups(module, at, value) : NONE
    case BLOCK:
      return isUnloaded(module, at) ? [[71, 1]] : NONE
    case ORDINATE:
      return ordinateType(value)
  }
  return NONE
}

/** @typedef {(field: string) => any} Value */

/**
 * An index is written as the first one that looks the same, and a true colour beside one that has nothing to do
 * with it: 256, which is none for a layer, takes its place.
 *
 * @param {Value} value
 * @param {string} version
 * @returns {Group[]}
 */
function layerGroups(value, version) {
  const { index, rgb } = value('color')
  const color = Math.abs(indexOf(index, rgb))
  /** @type {Group} */
  const signed = [62, value('off') ? -color : color]
  return version >= R2000 && value('linewt') === 0 ? [signed, [370, 0]] : [signed]
}

/**
 * The colours of the fill and of every line, which all are written as by block.
 *
 * @param {any} module
 * @param {Value} value
 */
function elementColors(module, value) {
  const colors = [value('fill_color')]
  const size = module.dwg_dynapi_subclass_size('MLINESTYLE_line')
  for (let line = 0; line < value('num_lines'); line++) {
    const at = value('lines') + line * size
    colors.push(module.dwg_dynapi_subclass_value(at, 'MLINESTYLE_line', 'color').data)
  }
  return colors.map(({ index, rgb }) => /** @type {Group} */ ([62, indexOf(index, rgb)]))
}

/** @param {number} index @param {number} rgb */
function indexOf(index, rgb) {
  const kind = rgb >>> 24
  return kind === BY_LAYER ? 256 : kind === BY_BLOCK ? 0 : kind === INDEX ? rgb & 255 : index
}

/**
 * Of an attribute in several lines, the flags are misread together with the length of its field, which is 0; and its
 * text style is taken for the layer of these lines.
 *
 * @param {any} module
 * @param {number} at
 * @param {Value} value
 */
function linesGroups(module, at, value) {
  /** @type {Group[]} */
  const groups = value('field_length') ? [[70, 0]] : []
  const lines = at + module.dwg_dynapi_entity_field_offset(at, 'mtext')
  const { data } = module.dwg_dynapi_subclass_value(lines, 'AcDbMTextObjectEmbedded', 'layer')
  const style = data && module.dwg_ref_get_object(data)
  if (!style || module.dwg_object_get_dxfname(style) !== 'STYLE') return groups
  const { data: name } = module.dwg_dynapi_entity_value(
    module.dwg_object_to_object_tio(style),
    'name',
  )
  return [...groups, /** @type {Group} */ ([7, Buffer.from(name ?? '').toString('latin1')])]
}

/** Whether a block stands for a drawing that is not to be shown. @param {any} module @param {number} at */
function isUnloaded(module, at) {
  const header = module.dwg_entity_owner(at)
  if (!header) return false
  /** @param {string} field */
  const value = (field) => module.dwg_dynapi_entity_value(header, field).data
  // It says the opposite of its name.
  return value('blkisxref') && value('xref_loaded')
}

/** The type of a dimension that measures X. @param {Value} value @returns {readonly Group[]} */
function ordinateType(value) {
  if (!(value('flag2') & 1)) return NONE
  const textWasMoved = value('flag1') & 1 ? 0 : TEXT_WAS_MOVED
  return [[70, (value('flag') & ~TEXT_WAS_MOVED) | ALONG_X | textWasMoved]]
}

/**
 * The true colour of an object that has it from a colour book: LibreDWG writes only where that one lies.
 *
 * @param {any} module
 * @param {number} object
 * @returns {readonly Group[]}
 */
function bookColor(module, object) {
  const reference = module.HEAPU32[(module.dwg_object_to_entity(object) + BOOK_COLOR) / 4]
  const book = reference && module.dwg_ref_get_object(reference)
  if (!book || module.dwg_object_get_dxfname(book) !== 'DBCOLOR') return NONE
  const { rgb } = module.dwg_dynapi_entity_value(
    module.dwg_object_to_object_tio(book),
    'color',
  ).data
  return [[420, rgb & 0xffffff]]
}
