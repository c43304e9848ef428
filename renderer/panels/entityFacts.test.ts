import { expect, test } from 'vitest'
import { listEntity } from '../../src/core/geometry/listing.ts'
import { addBlock, newDocument } from '../../src/core/model/document.ts'
import {
  makeArc,
  makeEllipse,
  makeInsert,
  makeLine,
  makePolyline,
} from '../../src/core/model/entities.ts'
import { describe, measuresOf } from './entityFacts.ts'

test('the length of a polyline is that of its arcs, not of the chords that draw them', () => {
  const halfCircle = makePolyline(
    [
      { x: 0, y: 0, bulge: 1 },
      { x: 200, y: 0 },
    ],
    true,
  )
  expect(describe(halfCircle)).toContainEqual(['Length', '514.16'])
})

test('a dynamic block goes by its own name', () => {
  const doc = newDocument()
  addBlock(doc, '*U20').effectiveName = 'Door'
  const facts = (name: string) => describe(makeInsert(name, { x: 0, y: 0 }), doc)
  expect(facts('*U20')).toContainEqual(['Block', 'Door'])
  expect(facts('Chair')).toContainEqual(['Block', 'Chair'])
})

test('where angles count from north, a direction is the same one everywhere', () => {
  const doc = newDocument()
  doc.header = { ...doc.header, angbase: Math.PI / 2, angdir: 1 }
  const origin = { x: 0, y: 0 }
  const line = makeLine(origin, { x: 1, y: Math.sqrt(3) })
  expect(describe(line, doc)).toContainEqual(['Angle', '30°'])
  expect(listEntity(line, doc)).toContain('Angle in XY plane = 30°')
  const arc = makeArc(origin, 1, 60, 90)
  expect(listEntity(arc, doc)).toMatch(/start angle 30°\s+end angle 0°/)
  const start = measuresOf(arc, 0, doc.header).find(({ label }) => label === 'Start angle')
  expect(start?.value).toBeCloseTo(30)
  expect(start?.change(45)).toEqual({ a0: expect.closeTo(45) })
  expect(start?.change(100)).toEqual({ a0: expect.closeTo(-10) })
})

test('an ellipse takes no ratio that files refuse', () => {
  const ellipse = makeEllipse({ x: 0, y: 0 }, { x: 2, y: 0 }, 0.5)
  const ratio = measuresOf(ellipse, 0).find(({ label }) => label === 'Ratio')
  expect([0, 1e-9, 0.001, 1, 2].filter((typed) => ratio?.change(typed))).toEqual([0.001, 1])
})
