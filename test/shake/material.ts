/** The files that a walk finds in its folder: a drawing with something of everything, and what dialogs ask for. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { generateDrawing } from '../../bench/generateDrawing.ts'
import { instantiate, makeAttdef } from '../../src/core/blocks/attributes.ts'
import { writeDxf } from '../../src/core/dxf/write/writeDxf.ts'
import { makePaperViewport, makeViewport } from '../../src/core/layouts/viewports.ts'
import { addMarkup } from '../../src/core/markups/edits.ts'
import { addBlock, addEntity, addLayer, newDocument } from '../../src/core/model/document.ts'
import {
  makeCircle,
  makeHatch,
  makeInsert,
  makeLeader,
  makeLine,
  makeMText,
  makeRect,
  makeText,
} from '../../src/core/model/entities.ts'
import { exportLas, saveLayerState } from '../../src/core/model/layerStates.ts'
import { newLayout } from '../../src/core/model/layouts.ts'
import { Session } from '../../src/core/model/session.ts'
import type { Document } from '../../src/core/model/types.ts'
import { makeMLeader } from '../../src/core/objects/mleader.ts'
import { writePlotStyleTable } from '../../src/core/plot/styleTables/write.ts'

export const PATTERNS = `*WAVES, waves of the walk
45, 0,0, 0,3
135, 0,0, 0,3, 2,-1
*DOTS, dots of the walk
0, 0,0, 1,2, 0,-2
`

const p = (x: number, y: number) => ({ x, y })

/** A house with doors that carry a number, a reference, remarks of a reviewer, and two sheets of windows. */
export function house(shift = 0): Document {
  const doc = newDocument()
  doc.units = 4
  const { entities: outline } = addBlock(doc, 'LEAF')
  outline.push(makeLine(p(0, 0), p(0, 8)), makeCircle(p(0, 0), 1))
  const door = addBlock(doc, 'DOOR')
  door.entities.push(makeInsert('LEAF', p(0, 0)), makeAttdef(p(2, 1), 2, 'NO', { default: 'D1' }))
  for (const [name, color] of Object.entries({ Walls: 3, Doors: 5, Notes: 2 })) {
    addLayer(doc, { name, color })
  }
  for (let i = 0; i < 6; i++) {
    const x = 30 * i
    addEntity(doc, makeRect(p(x, 0), p(x + 28, 40 + shift), { layer: 'Walls' }))
    addEntity(doc, instantiate(door, p(x + 5, 0), { layer: 'Doors' }))
    addEntity(doc, makeText(p(x + 4, 30), 2.5, `Room ${i}`, { layer: 'Notes' }))
  }
  const { vertices: pts } = makeRect(p(0, 50), p(40, 60))
  addEntity(doc, makeHatch([{ pts, closed: true }], { solid: false, pattern: 'ANSI31' }))
  addEntity(doc, makeMText(p(60, 70), 3, '{\\C1;Ground} floor\\Pof the \\Lhouse\\l', { width: 50 }))
  addEntity(doc, makeLeader([p(20, 20), p(40, 70), p(50, 70)]))
  addEntity(doc, makeMLeader(p(100, 20), p(120, 65), 'See the schedule'))
  addBlock(doc, 'SITE').xref = { path: './made.dxf', status: 'pending' }
  addEntity(doc, makeInsert('SITE', p(0, -300)))

  const session = new Session(doc)
  addMarkup(session, 'circle', { c: p(70, 20), r: 8 }, { author: 'AB', comment: 'Too narrow' })
  saveLayerState(session, 'All on')

  doc.layouts = [newLayout('Plan', 1), newLayout('Details', 2)]
  const all = { minx: -10, miny: -10, maxx: 190, maxy: 90 }
  for (const layout of doc.layouts) {
    addEntity(doc, makePaperViewport(layout), layout.entities)
    addEntity(doc, makeViewport(p(20, 20), p(200, 120), all), layout.entities)
    addEntity(doc, makeText(p(20, 130), 5, layout.name), layout.entities)
  }
  const [, { entities: details }] = doc.layouts
  addEntity(doc, { ...makeViewport(p(210, 20), p(280, 120), all, 3), frozen: ['Doors'] }, details)
  return doc
}

export const lasFile = () => exportLas([...(house().layerStates?.values() ?? [])])
export const penTable = () => writePlotStyleTable({ kind: 'ctb', styles: [{ color: [9, 9, 9] }] })

/** Answers the drawings to begin with. */
export function writeMaterial(folder: string, size: number): string[] {
  const files = {
    'made.dxf': generateDrawing(size),
    'house.dxf': writeDxf(house()),
    'revised.dxf': writeDxf(house(5)),
    'walk.pat': PATTERNS,
    'walk.las': lasFile(),
    'walk.ctb': penTable(),
  }
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content)
  return ['made.dxf', 'house.dxf'].map((name) => join(folder, name))
}
