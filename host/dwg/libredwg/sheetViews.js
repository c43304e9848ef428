// SPDX-License-Identifier: GPL-3.0-or-later
//
// The views on the sheets of Inventor. All of them lie in the model, on top of each other, and each is shown by one
// window only, which a DXF can't say. So the view itself stands on the sheet, where and as large as its window
// shows it.
import { headGroups } from './leftOut.js'

/** @typedef {import('./oldObject.js').Group} Group */

const VIEWPORT = 34
/** Where a reference to a block in memory tells what it ends with: mostly its attributes, but a view its window. */
const END = 120
const IS_OFF = 0x20000

/**
 * What becomes of the records of the view and of its window, by their handles.
 *
 * @param {any} module
 * @param {number} reference to a block
 * @param {string} version the code that the DWG begins with
 * @returns {[number, readonly Group[]][]}
 */
export function viewOnSheet(module, reference, version) {
  const view = module.dwg_object_to_entity_tio(reference)
  const end = module.HEAPU32[(view + END) / 4]
  const shownBy = end && module.dwg_ref_get_object(end)
  if (!shownBy || module.dwg_object_get_type(shownBy) !== VIEWPORT) return []

  const sheetWindow = module.dwg_object_to_entity_tio(shownBy)
  /** @param {number} at @param {string} field */
  const value = (at, field) => module.dwg_dynapi_entity_value(at, field).data
  /** @param {number} at */
  const record = (at) => module.dwg_object_to_object_tio(module.dwg_ref_get_object(at))
  const layer = record(module.dwg_dynapi_common_value(sheetWindow, 'layer').data)
  const isHidden = value(sheetWindow, 'status_flag') & IS_OFF || value(layer, 'frozen')
  // Blocks without a name of their own have a number only at their beginning.
  const begin = module.dwg_ref_get_object(
    value(record(value(view, 'block_header')), 'block_entity'),
  )
  const name = value(module.dwg_object_to_entity_tio(begin), 'name')

  const zoom = value(sheetWindow, 'height') / value(sheetWindow, 'VIEWSIZE')
  const twist = value(sheetWindow, 'twist_angle')
  const [middle, seen] = [value(sheetWindow, 'center'), value(sheetWindow, 'VIEWCTR')]
  const [target, place] = [value(sheetWindow, 'view_target'), value(view, 'ins_pt')]
  const [x, y] = [place.x - target.x, place.y - target.y]
  const [cos, sin] = [Math.cos(twist), Math.sin(twist)]
  const scale = value(view, 'scale')
  /** @type {Group[]} */
  const groups = [
    ...headGroups(module, reference, 'INSERT', sheetWindow, version),
    ...(isHidden ? [/** @type {Group} */ ([60, 1])] : []),
    [100, 'AcDbBlockReference'],
    [2, Buffer.from(name).toString('latin1')],
    [10, middle.x + (x * cos - y * sin - seen.x) * zoom],
    [20, middle.y + (x * sin + y * cos - seen.y) * zoom],
    [30, 0],
    [41, scale.x * zoom],
    [42, scale.y * zoom],
    [43, scale.z * zoom],
    [50, ((value(view, 'rotation') + twist) * 180) / Math.PI],
  ]
  const handle = (/** @type {number} */ object) =>
    Number(module.dwg_object_get_handle_object(object).value)
  return [
    [handle(shownBy), groups],
    [handle(reference), []],
  ]
}
