// SPDX-License-Identifier: GPL-3.0-or-later
//
// What LibreDWG has read of a drawing, but writes wrongly to the DXF or not at all: groups for its records, by
// their handles.
/** @typedef {import('./oldObject.js').Group} Group */
/** @typedef {ReadonlyMap<number, readonly Group[]>} Amendments */

const R2000 = 'AC1015'
const R2004 = 'AC1018'
const R2010 = 'AC1024'
const R2018 = 'AC1032'

const ENTITY = 0
const [ATTRIB, ATTDEF, VERTEX, POLYLINE, ORDINATE, LEADER] = [2, 3, 10, 15, 20, 45]
const [LAYER, DIMSTYLE, MLINESTYLE] = [51, 69, 73]

const ALONG_X = 64
const TEXT_WAS_MOVED = 128

/** How a colour word begins that stands for a name, and for an index. */
const [BY_LAYER, BY_BLOCK, INDEX] = [0xc0, 0xc1, 0xc3]
const TRANSPARENCY_BY_BLOCK = 1
/** Of a transparency word: by block, and a value of its own. */
const [BY_BLOCK_WORD, OWN_WORD] = [0x01000000, 0x02000000]

/**
 * @param {any} module
 * @param {number} data
 * @param {string} version the code that the DWG begins with
 * @returns {Amendments}
 */
export function amendments(module, data, version) {
  /** @type {Map<number, readonly Group[]>} */
  const found = new Map()
  const transparencies = transparencyGroups(module)
  const drawing = {
    version,
    styleOf: attributeStyles(module, data),
    hasWidePolylines: hasWidePolylines(module, data),
  }
  const count = module.dwg_get_num_objects(data)
  for (let index = 0; index < count; index++) {
    const object = module.dwg_get_object(data, index)
    const isEntity = module.dwg_object_get_supertype(object) === ENTITY
    const at = isEntity
      ? module.dwg_object_to_entity_tio(object)
      : module.dwg_object_to_object_tio(object)
    if (!at) continue
    const own = ownGroups(module, module.dwg_object_get_type(object), at, drawing)
    const common = isEntity && version >= R2004 ? transparencies(at) : NONE
    if (own.length || common.length)
      found.set(
        Number(module.dwg_object_get_handle_object(object).value),
        own.length ? [...own, ...common] : common,
      )
  }
  return found
}

/** @type {readonly Group[]} */
const NONE = []

/**
 * @param {any} module
 * @param {number} type
 * @param {number} at
 * @param {{ version: string, styleOf: (attribute: number) => readonly Group[], hasWidePolylines: boolean }} drawing
 * @returns {readonly Group[]}
 */
function ownGroups(module, type, at, { version, styleOf, hasWidePolylines }) {
  /** @param {string} field */
  const value = (field) => module.dwg_dynapi_entity_value(at, field).data
  switch (type) {
    case LAYER:
      return layerGroups(value, version)
    case DIMSTYLE:
      return version >= R2000 && value('DIMATFIT') === 0 ? [[289, 0]] : NONE
    case MLINESTYLE:
      return version >= R2004 ? elementColors(module, value) : NONE
    case ORDINATE:
      return ordinateType(value)
    case LEADER:
      return version >= R2010 ? [[71, hasArrowhead(value) ? 1 : 0]] : NONE
    case VERTEX:
      return value('flag') === 0 ? vertexGroups(value, hasWidePolylines) : NONE
    case ATTDEF:
      return version >= R2018 ? [[70, value('flags')]] : NONE
    case ATTRIB: {
      const style = version >= R2010 && !value('style') ? styleOf(at) : NONE
      return version >= R2018 ? [[70, value('flags')], ...style] : style
    }
  }
  return NONE
}

/** @typedef {(field: string) => any} Value */

/** @param {Value} value @param {string} version @returns {Group[]} */
function layerGroups(value, version) {
  /** @type {Group[]} */
  const groups = []
  const { index, rgb } = value('color')
  const isIndex = rgb >>> 24 === INDEX
  const color = isIndex ? rgb & 255 : Math.abs(index)
  // An index is written as the first one that looks the same.
  if (value('off')) groups.push([62, -color])
  else if (isIndex) groups.push([62, color])
  if (version >= R2000 && value('linewt') === 0) groups.push([370, 0])
  return groups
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

/** The type of a dimension that measures X. @param {Value} value @returns {readonly Group[]} */
function ordinateType(value) {
  if (!(value('flag2') & 1)) return NONE
  const textWasMoved = value('flag1') & 1 ? 0 : TEXT_WAS_MOVED
  return [[70, (value('flag') & ~TEXT_WAS_MOVED) | ALONG_X | textWasMoved]]
}

/**
 * A vertex without widths has those of its polyline.
 *
 * @param {Value} value
 * @param {boolean} mayInherit
 */
function vertexGroups(value, mayInherit) {
  const [start, end, bulge] = ['start_width', 'end_width', 'bulge'].map(value)
  /** @type {Group[]} */
  const groups =
    start || end || mayInherit
      ? [
          [40, start],
          [41, end],
        ]
      : []
  if (bulge) groups.push([42, bulge])
  return groups
}

/** @param {any} module @param {number} data */
function hasWidePolylines(module, data) {
  const count = module.dwg_get_num_objects(data)
  for (let index = 0; index < count; index++) {
    const object = module.dwg_get_object(data, index)
    if (module.dwg_object_get_type(object) !== POLYLINE) continue
    const at = module.dwg_object_to_entity_tio(object)
    const isWide = (/** @type {string} */ field) =>
      module.dwg_dynapi_entity_value(at, field).data > 0
    if (isWide('start_width') || isWide('end_width')) return true
  }
  return false
}

/**
 * LibreDWG misses one point in front of the flag, so that what it takes for the type of the arrowhead begins
 * with the two bits that it should have read: the direction of the hook line, and the arrowhead. As a number
 * begins, they say how long it is: 00 two bytes, 01 one byte, 10 nothing for 0, 11 nothing for 256.
 *
 * @param {Value} value
 */
function hasArrowhead(value) {
  const misread = value('arrowhead_type')
  return misread > 0 && misread <= 256
}

/**
 * The text styles of attributes, which LibreDWG doesn't find: those of their definitions.
 *
 * @param {any} module
 * @param {number} data
 */
function attributeStyles(module, data) {
  /** @type {Map<string, string> | null} */
  let styles = null
  /** @param {number} at @param {string} field */
  const value = (at, field) => module.dwg_dynapi_entity_value(at, field).data
  /** @param {number} block @param {number} at */
  const keyOf = (block, at) => `${block} ${value(at, 'tag')}`
  /** The object that an entity belongs to. @param {number} at */
  const ownerOf = (at) =>
    module.dwg_ref_get_object(module.dwg_dynapi_common_value(at, 'ownerhandle').data)

  function readDefinitions() {
    /** @type {Map<string, string>} */
    const found = new Map()
    const count = module.dwg_get_num_objects(data)
    for (let index = 0; index < count; index++) {
      const object = module.dwg_get_object(data, index)
      if (module.dwg_object_get_type(object) !== ATTDEF) continue
      const at = module.dwg_object_to_entity_tio(object)
      const reference = value(at, 'style')
      if (!reference) continue
      const style = module.dwg_object_to_object_tio(module.dwg_ref_get_object(reference))
      found.set(keyOf(ownerOf(at), at), Buffer.from(value(style, 'name') ?? '').toString('latin1'))
    }
    return found
  }

  /** @param {number} at @returns {readonly Group[]} */
  return (at) => {
    styles ??= readDefinitions()
    const insert = module.dwg_object_to_entity_tio(ownerOf(at))
    const block = module.dwg_ref_get_object(value(insert, 'block_header'))
    const style = styles.get(keyOf(block, at))
    return style ? [[7, style]] : NONE
  }
}

/** @param {any} module */
function transparencyGroups(module) {
  // Most objects that are transparent share their transparency with others.
  /** @type {Map<number, readonly Group[]>} */
  const known = new Map()
  /** @param {number} at @returns {readonly Group[]} */
  return (at) => {
    const { alpha_type: type, alpha } = module.dwg_dynapi_common_value(at, 'color').data
    if (!type) return NONE
    const word = type === TRANSPARENCY_BY_BLOCK ? BY_BLOCK_WORD : OWN_WORD + alpha
    const groups = known.get(word) ?? [[440, word]]
    known.set(word, groups)
    return groups
  }
}
