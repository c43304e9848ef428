// SPDX-License-Identifier: GPL-3.0-or-later
//
// Objects of kinds that a drawing defines itself, such as the walls of an add-on. LibreDWG writes only those
// that it can read. Most of the others have a saved picture, by which they can still be shown; a record
// without one tells at least that there is something.
import { rawText } from './oldObject.js'

/** @typedef {import('./oldObject.js').Group} Group */

/**
 * @typedef {object} Insertion
 * @property {string[]} before handles of records that it may stand before, the best first; else it is the
 *   last of the drawing's own objects
 * @property {string} record in the bytes of the DXF, one character for each
 */

/** Types from here on are defined by the drawing itself. */
const FIRST_CLASS = 500
/** The type of an object that LibreDWG can't read. */
const UNKNOWN = 65534
const ENTITY = 0
const [IN_PAPER_SPACE, IN_MODEL_SPACE] = [1, 2]
const BYLAYER = 256
const HEX_IN_LINE = 254
/** A picture that holds nothing but its own size. */
const EMPTY_PICTURE = 8
/** Objects that lie together mostly follow each other; further on only the end of their block is looked for. */
const LOOK_AHEAD = 1000

const TABLE = 'ACAD_TABLE'
/** These belong to the object before them, or don't stand among the others. */
const NO_PLACE = /^(VERTEX|ATTRIB|SEQEND|BLOCK|ENDBLK)/

const TABLES_ARE_WRITTEN = 'AC1015'
const TEXTS_ARE_UNICODE = 'AC1021'

/**
 * @param {any} module
 * @param {number} data
 */
function* ownObjects(module, data) {
  const count = module.dwg_get_num_objects(data)
  for (let index = 0; index < count; index++) {
    const object = module.dwg_get_object(data, index)
    if (module.dwg_object_get_type(object) < FIRST_CLASS) continue
    if (module.dwg_object_get_supertype(object) !== ENTITY) continue
    /** @type {string} */
    const kind = module.dwg_object_get_dxfname(object)
    yield { object, index, kind }
  }
}

/**
 * @param {any} module
 * @param {number} data
 */
export function ownKinds(module, data) {
  /** @type {Set<string>} */
  const kinds = new Set()
  for (const { kind } of ownObjects(module, data)) kinds.add(kind)
  return [...kinds]
}

/**
 * @param {any} module
 * @param {number} data
 * @param {ReadonlySet<string>} kinds those that the DXF lacks, or has without content
 * @param {string} version the code that the DWG begins with
 * @returns {Insertion[]}
 */
export function leftOutRecords(module, data, kinds, version) {
  /** @type {Insertion[]} */
  const insertions = []
  for (const { object, index, kind } of ownObjects(module, data)) {
    if (!kinds.has(kind)) continue
    const entity = module.dwg_object_to_entity_tio(object)
    const owner = module.dwg_entity_owner(entity)
    if (!owner || kindOf(module, module.dwg_obj_generic_to_object(owner)) !== 'BLOCK_HEADER')
      continue
    // Beside a table that can't be read may stand others that were.
    const isRead = kind === TABLE && module.dwg_dynapi_entity_value(entity, 'block_header').data
    if (isRead && version >= TABLES_ARE_WRITTEN) continue
    insertions.push({
      before: [...next(module, data, index, owner), ...endOf(module, entity, owner)],
      record: recordOf(module, object, version),
    })
  }
  return insertions
}

/** @param {any} module @param {number} object @returns {string} */
const kindOf = (module, object) => module.dwg_object_get_dxfname(object)

/** @param {any} module @param {number} object @returns {string} */
export const handleOf = (module, object) =>
  module.dwg_object_get_handle_object(object).value.toString(16).toUpperCase()

/**
 * The next object beside this one that LibreDWG writes itself.
 *
 * @param {any} module
 * @param {number} data
 * @param {number} index
 * @param {number} owner
 */
function next(module, data, index, owner) {
  const end = Math.min(index + LOOK_AHEAD, module.dwg_get_num_objects(data))
  for (let after = index + 1; after < end; after++) {
    const object = module.dwg_get_object(data, after)
    if (module.dwg_object_get_supertype(object) !== ENTITY) continue
    if (module.dwg_object_get_type(object) >= FIRST_CLASS) continue
    if (NO_PLACE.test(kindOf(module, object))) continue
    const entity = module.dwg_object_to_entity_tio(object)
    if (module.dwg_entity_owner(entity) === owner) return [handleOf(module, object)]
  }
  return []
}

/** The end of the block. @param {any} module @param {number} entity @param {number} owner */
function endOf(module, entity, owner) {
  const place = module.dwg_dynapi_common_value(entity, 'entmode').data
  if (place === IN_PAPER_SPACE || place === IN_MODEL_SPACE) return []
  const end = module.dwg_dynapi_entity_value(owner, 'endblk_entity').data
  return end ? [module.dwg_object_ref(end).absolute_ref.toString(16).toUpperCase()] : []
}

/**
 * The groups that objects of every kind begin with.
 *
 * @param {any} module
 * @param {number} object
 * @param {string} kind
 * @param {number} entity the one in whose place it stands, mostly itself
 * @param {string} version
 * @returns {Group[]}
 */
export function headGroups(module, object, kind, entity, version) {
  const own = module.dwg_object_to_entity_tio(object)
  /** @param {string} field */
  const common = (field) => module.dwg_dynapi_common_value(own, field).data
  /** The name in a table that a field refers to. @param {string} field */
  const nameAt = (field) => {
    const at = module.dwg_object_to_object_tio(module.dwg_ref_get_object(common(field)))
    return version < TEXTS_ARE_UNICODE
      ? rawText(module, at, 'name')
      : Buffer.from(module.dwg_dynapi_entity_value(at, 'name').data ?? '').toString('latin1')
  }
  const owner = module.dwg_obj_generic_to_object(module.dwg_entity_owner(entity))
  const space = module.dwg_dynapi_common_value(entity, 'entmode').data
  const { index: color } = common('color')
  /** @type {Group[]} */
  const groups = [
    [0, kind],
    [5, handleOf(module, object)],
    [330, handleOf(module, owner)],
    [100, 'AcDbEntity'],
  ]
  if (space === IN_PAPER_SPACE) groups.push([67, 1])
  groups.push([8, nameAt('layer')])
  if (common('ltype')) groups.push([6, nameAt('ltype')])
  if (color !== BYLAYER) groups.push([62, color])
  if (common('invisible')) groups.push([60, 1])
  return groups
}

/**
 * @param {any} module
 * @param {number} object
 * @param {string} version
 */
function recordOf(module, object, version) {
  const entity = module.dwg_object_to_entity_tio(object)
  const picture = module.dwg_entity_get_preview(object).data
  const hasPicture = picture?.length > EMPTY_PICTURE
  const kind = kindOf(module, object)
  // By its own name, a kind that is known would be read by what its record lacks, not by its picture.
  const isKnown = module.dwg_object_get_fixedtype(object) !== UNKNOWN && kind !== TABLE
  const shown = hasPicture && isKnown ? 'ACAD_PROXY_ENTITY' : kind
  const groups = headGroups(module, object, shown, entity, version)
  if (hasPicture) {
    const hex = Buffer.from(picture).toString('hex').toUpperCase()
    groups.push([92, picture.length])
    for (let at = 0; at < hex.length; at += HEX_IN_LINE)
      groups.push([310, hex.slice(at, at + HEX_IN_LINE)])
  }
  return groups.map(([code, value]) => `${String(code).padStart(3)}\r\n${value}\r\n`).join('')
}
