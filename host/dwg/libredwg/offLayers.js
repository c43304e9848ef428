// SPDX-License-Identifier: GPL-3.0-or-later
//
// A thread that reads a DWG and answers the handles of the layers that are switched off. LibreDWG knows
// them, but writes every layer to the DXF as off.
import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { DRAWING, load } from './module.js'

const module = await load(readFileSync(workerData))
const { data } = module.dwg_read_file(DRAWING)
const handles = []
for (let index = 0; index < module.dwg_get_layer_count(data); index++) {
  const layer = module.dwg_get_layer_index(data, index)
  if (!layer || !module.dwg_dynapi_entity_value(layer, 'off').data) continue
  const { value } = module.dwg_object_get_handle_object(module.dwg_obj_generic_to_object(layer))
  handles.push(value.toString(16).toUpperCase())
}
parentPort?.postMessage(handles)
