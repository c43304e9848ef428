// SPDX-License-Identifier: GPL-3.0-or-later
//
// A thread that is told the path of a DWG, reads it, and answers what LibreDWG knows of it but does not write
// to the DXF: groups that its records lack, whether there is anything to see at all, and, once it is told which
// kinds of objects the DXF lacks, a record for each of them.
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { amendments } from './amendments.js'
import { leftOutRecords, ownKinds } from './leftOut.js'
import { DRAWING, load, putDrawing } from './module.js'
import { ownProperties } from './properties.js'
import { HEADER } from './repair.js'

/**
 * @typedef {object} Facts
 * @property {import('./amendments.js').Amendments} amendments
 * @property {boolean} isEmpty
 * @property {string[]} ownKinds the kinds of objects that the drawing itself defines
 */

const ENTITY = 0
const [IN_PAPER_SPACE, IN_MODEL_SPACE] = [1, 2]
/** What there is without anything being drawn. */
const NOTHING_TO_SEE = /^(BLOCK|ENDBLK|VIEWPORT)$/

const told = once(/** @type {import('node:worker_threads').MessagePort} */ (parentPort), 'message')
const module = await load(workerData)
const [path] = await told
const dwg = readFileSync(path)
putDrawing(module, dwg)
const { data } = module.dwg_read_file(DRAWING)
const version = dwg.toString('latin1', 0, 6)

function isEmpty() {
  const count = module.dwg_get_num_objects(data)
  for (let index = 0; index < count; index++) {
    const object = module.dwg_get_object(data, index)
    if (module.dwg_object_get_supertype(object) !== ENTITY) continue
    if (NOTHING_TO_SEE.test(module.dwg_object_get_dxfname(object))) continue
    const entity = module.dwg_object_to_entity_tio(object)
    const place = module.dwg_dynapi_common_value(entity, 'entmode').data
    if (place === IN_MODEL_SPACE || place === IN_PAPER_SPACE) return false
  }
  return true
}

parentPort?.on('message', (kinds) => {
  parentPort?.postMessage(leftOutRecords(module, data, new Set(kinds), version))
})
parentPort?.postMessage({
  amendments: new Map([
    ...amendments(module, data, version),
    [HEADER, ownProperties(dwg, version)],
  ]),
  isEmpty: isEmpty(),
  ownKinds: ownKinds(module, data),
})
