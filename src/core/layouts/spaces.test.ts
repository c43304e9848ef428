import { expect, test } from 'vitest'
import { addLayer, newDocument } from '../model/document.ts'
import { makeCircle, makeLine } from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import { Session } from '../model/session.ts'
import { SpatialIndex } from '../pick/spatialIndex.ts'
import { buildScene } from '../scene/scene.ts'
import { Spaces } from './spaces.ts'

const line = (x: number, layer = '0') => makeLine({ x, y: 0 }, { x: x + 1, y: 0 }, { layer })

function drawing() {
  const doc = newDocument()
  const [sheet, other] = [newLayout('constructor', 1), newLayout('Sheet', 2)]
  doc.layouts = [sheet, other]
  return { doc, sheet, other, spaces: new Spaces(doc), session: new Session(doc) }
}

test('work on a layout changes its own entities, and everything else in the drawing', () => {
  const { doc, sheet, spaces, session } = drawing()
  session.transact('In the model', (tx) => tx.add(line(0)))
  const paper = spaces.docOf(sheet)
  session.doc = paper
  session.transact('On paper', (tx) => {
    tx.add(line(5, 'Frame'))
    tx.dimStyle('Small', { name: 'Small' })
  })
  expect([doc.entities.length, sheet.entities.length]).toEqual([1, 1])
  expect(sheet.entities[0].id).toBe(doc.entities[0].id + 1)
  expect([doc.layers.has('Frame'), doc.dimStyles?.has('Small')]).toEqual([true, true])
  doc.images = new Map()
  expect({ ...paper }).toMatchObject({ images: doc.images, entities: sheet.entities })

  // From another space, and whatever the layout is called by then.
  session.doc = doc
  sheet.name = 'Renamed'
  session.undo()
  expect([doc.entities.length, sheet.entities.length]).toEqual([1, 0])
  expect(spaces.docOf(sheet)).toBe(paper)
})

test('what is kept of the model follows edits of it, and goes when a layer changes', () => {
  const { doc, sheet, spaces, session } = drawing()
  addLayer(doc, { name: 'Hidden' })
  session.transact('Draw', (tx) => [line(0), line(1, 'Hidden')].map((entity) => tx.add(entity)))
  let shown = buildScene(doc)
  session.onChange = (change) => spaces.follow(change, shown)
  spaces.keepModel({ scene: shown, index: new SpatialIndex(doc) })
  expect(spaces.modelScene([])).toBe(shown)
  const withoutHidden = spaces.modelScene(['Hidden'])

  const model = shown
  shown = buildScene(spaces.docOf(sheet))
  session.transact('Draw', (tx) => tx.add(makeCircle({ x: 90, y: 0 }, 2)))
  expect([model.count, withoutHidden.count]).toEqual([3, 2])
  expect(withoutHidden.bbox?.maxx).toBe(92)
  const { scene, index } = spaces.takeModel()
  expect(scene).toBe(model)
  expect(index?.query({ minx: 80, miny: -5, maxx: 99, maxy: 5 })).toHaveLength(1)

  session.transact('Layer', (tx) => tx.layer('Hidden', { visible: false }))
  expect(spaces.modelScene([])).not.toBe(model)
})
