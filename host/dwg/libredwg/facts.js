// SPDX-License-Identifier: GPL-3.0-or-later
//
// A thread that reads a DWG and answers what LibreDWG knows of it but does not write to the DXF: which
// layers are off, the saved picture of each table that it can't read, and for old drawings how many objects
// there are of kinds that the drawing itself defines.
import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { DRAWING, load } from './module.js'

/**
 * @typedef {object} Facts
 * @property {string[]} offLayers their handles
 * @property {[owner: string, record: string][]} tables a DXF record for each, in the order of the drawing
 * @property {[type: string, count: number][]} classObjects of an old drawing
 */

/** Types from here on are defined by the drawing itself. */
const FIRST_CLASS = 500
const ENTITY = 0
const IN_PAPER_SPACE = 1
const BYLAYER = 256
const HEX_IN_LINE = 254

/** Some kinds of objects are left out without a word from a DXF as old as these drawings. */
const BEFORE_2000 = /^AC101[0-4]$/

const dwg = readFileSync(workerData)
const module = await load(dwg)
const { data } = module.dwg_read_file(DRAWING)

/** @param {number} object */
const handleOf = (object) =>
  module.dwg_object_get_handle_object(object).value.toString(16).toUpperCase()

function offLayers() {
  const handles = []
  for (let index = 0; index < module.dwg_get_layer_count(data); index++) {
    const layer = module.dwg_get_layer_index(data, index)
    if (layer && module.dwg_dynapi_entity_value(layer, 'off').data)
      handles.push(handleOf(module.dwg_obj_generic_to_object(layer)))
  }
  return handles
}

/** The objects of kinds that the drawing itself defines. */
function* ownKinds() {
  const count = module.dwg_get_num_objects(data)
  for (let index = 0; index < count; index++) {
    const object = module.dwg_get_object(data, index)
    if (module.dwg_object_get_type(object) >= FIRST_CLASS) yield object
  }
}

function tables() {
  /** @type {Facts['tables']} */
  const found = []
  for (const object of ownKinds()) {
    if (module.dwg_object_get_dxfname(object) !== 'ACAD_TABLE') continue
    const table = module.dwg_object_to_entity_tio(object)
    const picture = module.dwg_entity_get_preview(object).data
    const isRead = module.dwg_dynapi_entity_value(table, 'block_header').data
    if (!picture || isRead) continue
    found.push(tableRecord(object, table, picture))
  }
  return found
}

function classObjects() {
  /** @type {Map<string, number>} */
  const counts = new Map()
  for (const object of ownKinds()) {
    if (module.dwg_object_get_supertype(object) !== ENTITY) continue
    const type = module.dwg_object_get_dxfname(object)
    counts.set(type, (counts.get(type) ?? 0) + 1)
  }
  return [...counts]
}

/**
 * @param {number} object
 * @param {number} table
 * @param {Uint8Array} picture
 * @returns {[string, string]}
 */
function tableRecord(object, table, picture) {
  /** @param {string} field */
  const common = (field) => module.dwg_dynapi_common_value(table, field).data
  const layer = module.dwg_object_to_object_tio(module.dwg_ref_get_object(common('layer')))
  const owner = handleOf(module.dwg_obj_generic_to_object(module.dwg_entity_owner(table)))
  const { index: color } = common('color')
  const hex = Buffer.from(picture).toString('hex').toUpperCase()
  /** @type {[number, string | number][]} */
  const groups = [
    [0, 'ACAD_TABLE'],
    [5, handleOf(object)],
    [330, owner],
    [100, 'AcDbEntity'],
    [8, module.dwg_dynapi_entity_value(layer, 'name').data],
  ]
  if (common('entmode') === IN_PAPER_SPACE) groups.push([67, 1])
  if (color !== BYLAYER) groups.push([62, color])
  groups.push([92, picture.length])
  for (let at = 0; at < hex.length; at += HEX_IN_LINE)
    groups.push([310, hex.slice(at, at + HEX_IN_LINE)])
  return [
    owner,
    groups.map(([code, value]) => `${String(code).padStart(3)}\r\n${value}\r\n`).join(''),
  ]
}

parentPort?.postMessage({
  offLayers: offLayers(),
  tables: tables(),
  classObjects: BEFORE_2000.test(dwg.toString('latin1', 0, 6)) ? classObjects() : [],
})
