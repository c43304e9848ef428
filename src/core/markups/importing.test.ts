import { expect, test } from 'vitest'
import { spaceDoc } from '../layouts/spaces.ts'
import { newDocument } from '../model/document.ts'
import { makeCircle, makeLine, makePolyline } from '../model/entities.ts'
import { Session } from '../model/session.ts'
import type { Document, Layout, Point } from '../model/types.ts'
import { addMarkup, setMarkupStatus } from './edits.ts'
import { alignForImport, importMarkups } from './importing.ts'
import { listMarkups, MARKUP_LAYER, MARKUP_LINETYPE } from './markups.ts'

/** A plan, each point of it where `place` puts it. */
function plan(place = (p: Point) => p, layouts: string[] = []): Session {
  const doc = newDocument()
  const at = (x: number, y: number) => place({ x, y })
  const s = new Session(doc)
  doc.layouts = layouts.map((name) => ({ name, entities: [] }) as unknown as Layout)
  s.transact('Draw', (tx) => {
    for (let i = 1; i < 12; i++) {
      tx.add(makeLine(at(i * i, 0), at(i * i, 10 * i)))
      tx.add(makeCircle(at(7 * i, i * i), i))
    }
    tx.add(makePolyline([at(0, 0), at(150, 0), at(150, 120)]))
  })
  return s
}

const numbers = (doc: Document) => listMarkups(doc).map(({ no, comment }) => `${no} ${comment}`)
const note = (s: Session, comment: string, no?: number) =>
  addMarkup(s, 'text', { p: { x: 1, y: 2 } }, { comment, no })

test('markups follow the content that was turned and moved, and one undo takes them back', () => {
  const earlier = plan()
  addMarkup(earlier, 'circle', { c: { x: 49, y: 30 }, r: 4 }, { comment: 'Check' })
  const turned = plan(({ x, y }) => ({ x: 100 - y, y: 50 + x }))
  const { transform, quality, method } = alignForImport(earlier.doc, turned.doc)
  expect([method, quality]).toEqual(['auto', 100])
  const before = [...turned.doc.entities]
  importMarkups(turned, earlier.doc, { transform })
  const [shape] = turned.doc.entities.slice(before.length)
  expect(shape).toMatchObject({ type: 'CIRCLE', r: 4, ltscale: 1 })
  expect(shape.type === 'CIRCLE' && shape.c.x).toBeCloseTo(70)
  expect(shape.type === 'CIRCLE' && shape.c.y).toBeCloseTo(99)
  turned.undo()
  expect(turned.doc.entities).toEqual(before)
  expect([turned.doc.layers.has(MARKUP_LAYER), turned.doc.linetypes.has(MARKUP_LINETYPE)]).toEqual([
    false,
    false,
  ])
  expect(alignForImport(new Session(newDocument()).doc, turned.doc).method).toBe('none')
})

test('two reviewers are merged without losing or doubling a markup, wherever it is', () => {
  const [ours, theirs] = [plan(undefined, ['Sheet 1']), plan(undefined, ['SHEET 1', 'Details'])]
  note(ours, 'ours', 3)
  note(theirs, 'theirs', 3)
  note(theirs, 'done')
  setMarkupStatus(theirs, listMarkups(theirs.doc)[1].uid, 'Closed')
  const [sheet, details] = theirs.doc.layouts!.map((layout) => spaceDoc(theirs.doc, layout))
  for (const [doc, comment] of [
    [sheet, 'on the sheet'],
    [details, 'lost'],
  ] as const) {
    theirs.doc = doc
    note(theirs, comment, 8)
  }
  const source = sheet.modelDoc
  const { entities } = ours.doc.layouts![0]
  // A layout is shown: the markups of the model still go into the model.
  const shown = spaceDoc(ours.doc, ours.doc.layouts![0])
  const model = ours.doc
  ours.doc = shown
  expect(importMarkups(ours, source, { only: 'open' })).toEqual({
    imported: 2,
    skippedClosed: 1,
    skippedDuplicate: 0,
    answeredOtherwise: [],
    skippedNoLayout: 1,
    numberCollisions: [3],
  })
  expect(numbers(model)).toEqual(['3 ours', '3 theirs'])
  expect(numbers(shown)).toEqual(['8 on the sheet'])
  expect(ours.doc.layouts![0].entities).toBe(entities)

  setMarkupStatus(ours, listMarkups(shown)[0].uid, 'In progress')
  const again = importMarkups(ours, source)
  expect(again).toMatchObject({ imported: 1, skippedDuplicate: 2, answeredOtherwise: [8] })
  const ids = [model, shown].flatMap((doc) => doc.entities.map(({ id }) => id))
  expect(new Set(ids).size).toBe(ids.length)
  while (ours.undo());
  expect(listMarkups(shown)).toEqual([])
})
