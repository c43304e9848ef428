import { expect, test } from 'vitest'
import { addEntity, newDocument } from '../model/document.ts'
import { makeCircle } from '../model/entities.ts'
import { newLayout, paperRects } from '../model/layouts.ts'
import { Session } from '../model/session.ts'
import { saveView } from '../model/views.ts'
import {
  addLayout,
  copyLayout,
  deleteLayout,
  layoutNameError,
  layoutsOf,
  moveLayout,
  nextLayoutName,
  renameLayout,
  setPageSetup,
} from './commands.ts'
import { spaceDoc } from './spaces.ts'
import { makeViewport } from './viewports.ts'

function drawing(...names: string[]) {
  const doc = newDocument()
  doc.layouts = names.map((name, i) => newLayout(name, i + 1))
  return { doc, session: new Session(doc), sheets: doc.layouts }
}

const tabs = (session: Session) => layoutsOf(session.doc).map(({ name, tab }) => `${tab} ${name}`)

test.each([
  ['empty', ' '],
  ['255', 'x'.repeat(256)],
  ['cannot contain', 'a|b'],
  ['model space', ' model '],
  ['"Plan" already exists', 'PLAN'],
])('a layout name is refused: %s', (reason, name) => {
  expect(layoutNameError(drawing('Plan').doc, name)).toContain(reason)
})

test('a new name counts on from the number of layouts', () => {
  expect(nextLayoutName(drawing('Layout1', 'Layout3').doc)).toBe('Layout4')
})

test('each change of the list is one step, from any space, and undo brings back the numbers', () => {
  const { doc, session, sheets } = drawing('Plan', 'Plan (2)', 'Roof')
  session.doc = spaceDoc(doc, sheets[0])
  copyLayout(session, 'plan')
  expect(tabs(session)).toEqual(['1 Plan', '2 Plan (3)', '3 Plan (2)', '4 Roof'])
  deleteLayout(session, 'Plan (2)')
  expect(moveLayout(session, 'Plan', -1)).toBe(false)
  moveLayout(session, 'Roof', -1)
  addLayout(session)
  expect(tabs(session)).toEqual(['1 Plan', '2 Roof', '3 Plan (3)', '4 Layout4'])
  while (session.undo());
  expect(tabs(session)).toEqual(['1 Plan', '2 Plan (2)', '3 Roof'])
  expect(doc.layouts).toEqual(sheets)
})

test('a copy has entities of its own, its windows clipped by its own boundaries', () => {
  const { doc, session, sheets } = drawing('Plan')
  const [{ entities }] = sheets
  addEntity(doc, makeCircle({ x: 50, y: 50 }, 50), entities)
  const clipped = { ...makeViewport({ x: 0, y: 0 }, { x: 100, y: 100 }), clipId: entities[0].id }
  addEntity(doc, clipped, entities)
  const [boundary, window] = copyLayout(session, 'Plan').entities
  expect(window).toMatchObject({ clipId: boundary.id })
  expect(new Set([...entities, boundary, window].map(({ id }) => id)).size).toBe(4)
})

test('named views and the layout the file opens on follow a layout', () => {
  const { doc, session } = drawing('Plan', 'Roof')
  doc.header.activeLayout = 'plan'
  const view = { name: 'Door', center: { x: 0, y: 0 }, width: 1, height: 1, space: 'Plan' }
  saveView(session, view)
  expect(renameLayout(session, 'Plan', ' Plan ')).toBe(doc.layouts?.[0])
  expect(session.undoLabel).toBe('Save view Door')
  renameLayout(session, 'Plan', 'PLAN')
  const noted = () => [doc.header.activeLayout, doc.views?.get('DOOR')?.space]
  expect(noted()).toEqual(['PLAN', 'PLAN'])
  deleteLayout(session, 'PLAN')
  expect(doc.views?.size).toBe(0)
  expect(() => deleteLayout(session, 'Roof')).toThrow('at least one')
  session.undo()
  session.undo()
  expect(noted()).toEqual(['plan', 'Plan'])
})

test('a page setup keeps the fields that are not given', () => {
  const { session, sheets } = drawing('Plan')
  setPageSetup(session, 'Plan', { rotation: 1 })
  expect(sheets[0].plot).toMatchObject({ rotation: 1, paperW: 420 })
})

test('the sheet stays where it is when another area is plotted', () => {
  const { session, sheets } = drawing('Plan')
  sheets[0].plot.imageOrigin = { x: 300, y: -150 }
  const before = paperRects(sheets[0])
  setPageSetup(session, 'Plan', { plotType: 1 })
  expect(paperRects(sheets[0])).toEqual(before)
  setPageSetup(session, 'Plan', { scaleDen: 2 })
  expect(paperRects(sheets[0]).printable).toMatchObject({ minx: -300, miny: 150 })
})
