import { describe, expect, test } from 'vitest'
import { addBlock, addEntity, addLayer, newDocument } from '../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeEllipse,
  makeInsert,
  makeLine,
  makeMText,
  makePolyline,
  makeText,
  makeXline,
} from '../model/entities.ts'
import type { Entity, Point, XlineEntity } from '../model/types.ts'
import { bboxOf } from './bounds.ts'
import { docExtents } from './extents.ts'
import { TAU } from './matrix.ts'

const point = (x: number, y: number) => ({ x, y })

describe.each([point(0, 0), point(500000, 5400000)])('boxes at ($x, $y)', (origin) => {
  const at = (x: number, y: number): Point => point(origin.x + x, origin.y + y)
  const doc = newDocument()
  addBlock(doc, 'RING', point(0, 0), [makeCircle(point(0, 0), 1), makeText(point(9, 9), 1, 'far')])
  addBlock(doc, 'TURNED', point(0, 0), [makeInsert('RING', point(0, 0), { rot: 45 })])

  test.each<[string, Entity, number[]]>([
    [
      'an arc over the right-hand quadrant',
      makeArc(at(0, 0), 2, 350, 10),
      [1.96962, -0.3473, 2, 0.3473],
    ],
    ['a circle', makeCircle(at(1, 1), 2), [-1, -1, 3, 3]],
    [
      'a half circle of a polyline',
      makePolyline([{ ...at(0, 0), bulge: 1 }, at(2, 0)]),
      [0, -1, 2, 0],
    ],
    ['a clockwise one', makePolyline([{ ...at(0, 0), bulge: -1 }, at(2, 0)]), [0, 0, 2, 1]],
    ['an ellipse', makeEllipse(at(0, 0), point(2, 0), 0.5), [-2, -1, 2, 1]],
    [
      'a turned circle-like ellipse',
      makeEllipse(at(0, 0), point(1, 1), 1),
      [-Math.SQRT2, -Math.SQRT2, Math.SQRT2, Math.SQRT2],
    ],
    ['part of an ellipse', makeEllipse(at(0, 0), point(2, 0), 0.5, 0, TAU / 4), [0, 0, 2, 1]],
    ['MTEXT hanging from its point', makeMText(at(0, 0), 2, 'AB\\PCDE'), [0, -20 / 3, 4.8, 0]],
    [
      'an array of blocks, texts left out',
      makeInsert('RING', at(0, 0), { cols: 32767, rows: 32767, colSp: 2, rowSp: -1 }),
      [-1, -32767, 65533, 1],
    ],
    ['a leaning block', makeInsert('TURNED', at(0, 0), { sx: 3 }), [-3, -1, 3, 1]],
  ])('%s', (_, entity, expected) => {
    const box = bboxOf(entity, doc)
    const { minx, miny, maxx, maxy } = box ?? { minx: 0, miny: 0, maxx: 0, maxy: 0 }
    const sides = [minx - origin.x, miny - origin.y, maxx - origin.x, maxy - origin.y]
    sides.forEach((side, i) => {
      expect(side).toBeCloseTo(expected[i], 4)
    })
  })
})

test('what has no end, no outline or no finite size has no box', () => {
  const doc = newDocument()
  addBlock(doc, 'LABEL', point(0, 0), [makeText(point(0, 0), 1, 'text')])
  const far = 1e308
  for (const entity of [
    makeXline('XLINE', point(0, 0), point(1, 0)) as XlineEntity,
    makeInsert('LABEL', point(0, 0)),
    makePolyline([point(1, 1)]),
    makeLine(point(-far, 0), point(far, 0)),
  ]) {
    expect(bboxOf(entity, doc)).toBeNull()
  }
})

test('the extents of a drawing leave out layers that do not show', () => {
  const doc = newDocument()
  addLayer(doc, { name: 'off', visible: false })
  addLayer(doc, { name: 'frozen', frozen: true })
  addEntity(doc, makeCircle(point(0, 0), 50, { layer: 'off' }))
  addEntity(doc, makeCircle(point(0, 0), 40, { layer: 'frozen' }))
  expect(docExtents(doc)).toBeNull()
  addEntity(doc, makeLine(point(1, 2), point(3, 4)))
  expect(docExtents(doc)).toEqual({ minx: 1, miny: 2, maxx: 3, maxy: 4 })
})

test('damaged objects count neither in the extents nor in the box of their block', () => {
  const doc = newDocument()
  const damaged = makeArc(point(-1e100, 0), 3, 0, 90)
  addBlock(doc, 'B', point(0, 0), [makeLine(point(0, 0), point(1, 2)), damaged])
  addEntity(doc, damaged)
  expect(docExtents(doc)).toBeNull()
  addEntity(doc, makeInsert('B', point(5, 5)))
  expect(docExtents(doc)).toEqual({ minx: 5, miny: 5, maxx: 6, maxy: 7 })
})

test('what never shows of a dynamic block takes no part in its box', () => {
  const doc = newDocument()
  const other = { ...makeLine(point(0, 900), point(500, 900)), invisible: true }
  addBlock(doc, 'DOOR', point(0, 0), [makeLine(point(0, 0), point(1, 2)), other])
  expect(bboxOf(makeInsert('DOOR', point(5, 5)), doc)).toEqual({
    minx: 5,
    miny: 5,
    maxx: 6,
    maxy: 7,
  })
})

test('the extents hold all of a block that is nested very many times, however it is turned', () => {
  const doc = newDocument()
  addBlock(doc, 'L0', point(0, 0), [makeLine(point(0, 0), point(1, 0))])
  for (let level = 1; level <= 12; level++) {
    const row = Array.from({ length: 10 }, (_, i) =>
      makeInsert(`L${level - 1}`, point(i * 10 ** (level - 1), 0)),
    )
    addBlock(doc, `L${level}`, point(0, 0), row)
  }
  addEntity(doc, makeInsert('L12', point(0, 0), { rot: 30 }))
  const { minx, miny, maxx, maxy } = docExtents(doc)!
  expect([minx, miny]).toEqual([0, 0])
  expect(maxx / 1e12).toBeCloseTo(Math.sqrt(3) / 2, 9)
  expect(maxy / 1e12).toBeCloseTo(0.5, 9)
})
