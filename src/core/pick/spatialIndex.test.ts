import { describe, expect, test } from 'vitest'
import { bboxOf } from '../geometry/bounds.ts'
import { INF_BOX } from '../geometry/boxes.ts'
import { addBlock, addEntity, addLayer, newDocument } from '../model/document.ts'
import {
  makeCircle,
  makeInsert,
  makeLine,
  makePoint,
  makeText,
  makeXline,
} from '../model/entities.ts'
import { drain } from '../model/steps.ts'
import type { Document, Entity, Point } from '../model/types.ts'
import { SpatialIndex } from './spatialIndex.ts'

const at = (x: number, y: number): Point => ({ x, y })
const box = (minx: number, miny: number, maxx: number, maxy: number) => ({ minx, miny, maxx, maxy })
const idsOf = (entities: readonly Entity[]) => entities.map(({ id }) => id).sort((a, b) => a - b)

/** Short lines scattered over 1000 by 1000 units, always the same ones. */
function scattered(count: number): Document {
  const doc = newDocument()
  let seed = 1
  const random = (): number => {
    seed = (seed * 16807) % 2147483647
    return seed / 2147483647
  }
  for (let i = 0; i < count; i++) {
    const p = at(random() * 1000, random() * 1000)
    const size = i % 50 ? 5 : 400
    addEntity(doc, makeLine(p, at(p.x + random() * size, p.y + random() * size)))
  }
  return doc
}

test('an index laid on another thread answers and follows edits like one laid here', () => {
  const doc = scattered(500)
  addLayer(doc, { name: 'HIDDEN', visible: false })
  doc.entities.splice(9, 0, {
    ...makeLine(at(0, 0), at(9, 9), { layer: 'HIDDEN' }),
    id: doc.nextId++,
  })
  addEntity(doc, makeXline('XLINE', at(0, 0), at(1, 1))!)
  const { index, transfer } = new SpatialIndex(doc).pack()
  const arrived = new SpatialIndex(doc, { deferred: true })
  drain(arrived.unpackSteps(structuredClone(index, { transfer })))
  const moved = doc.entities[3] as Extract<Entity, { type: 'LINE' }>
  const before = new SpatialIndex(doc)
  doc.entities[3] = { ...moved, p1: at(0, 0) }
  for (const laid of [arrived, before]) laid.update([moved.id])
  for (const wanted of [box(0, 0, 50, 50), box(300, 300, 400, 400), box(0, 0, 1000, 1000)]) {
    expect(arrived.query(wanted)).toEqual(before.query(wanted))
  }
})

test('it finds what a look at every box finds, also after many edits', () => {
  const doc = scattered(2000)
  const index = new SpatialIndex(doc)
  const check = (): void => {
    for (const wanted of [
      box(100, 100, 180, 130),
      box(900, 900, 2000, 2000),
      box(0, 0, 1000, 1000),
    ]) {
      const touching = doc.entities.filter((e) => {
        const own = bboxOf(e, doc)!
        return (
          own.minx <= wanted.maxx &&
          own.maxx >= wanted.minx &&
          own.miny <= wanted.maxy &&
          own.maxy >= wanted.miny
        )
      })
      expect(idsOf(index.query(wanted))).toEqual(idsOf(touching))
    }
  }
  check()
  const ids: number[] = []
  for (let i = 0; i < 500; i++) {
    const entity = doc.entities[i * 3] as Extract<Entity, { type: 'LINE' }>
    ids.push(entity.id)
    doc.entities[i * 3] = { ...entity, p1: at(i * 5, i * 5) }
  }
  for (const gone of doc.entities.splice(100, 300)) ids.push(gone.id)
  for (let i = 0; i < 9000; i++) ids.push(addEntity(doc, makePoint(at(i % 950, i / 10))).id)
  index.update(ids.slice(0, 20))
  index.update(ids)
  check()
})

test('corners may come in any order, and endless lines are always near', () => {
  const doc = newDocument()
  const line = addEntity(doc, makeXline('XLINE', at(0, 0), at(1, 0))!)
  const point = addEntity(doc, makePoint(at(5, 5)))
  const index = new SpatialIndex(doc)
  expect(idsOf(index.query(box(6, 6, 4, 4)))).toEqual([line.id, point.id])
  expect(index.bboxOf(line)).toBe(INF_BOX)
})

test('hidden entities are left out until the next rebuild after they are shown', () => {
  const doc = newDocument()
  const layer = addLayer(doc, { name: 'A', frozen: true })
  addEntity(doc, makePoint(at(0, 0), { layer: 'A' }))
  const index = new SpatialIndex(doc)
  layer.frozen = false
  expect(index.query(box(0, 0, 0, 0))).toHaveLength(0)
  index.rebuild()
  expect(index.query(box(0, 0, 0, 0))).toHaveLength(1)
})

describe('INSERTs', () => {
  test('are near their insertion point, but only touch where they show something', () => {
    const doc = newDocument()
    addBlock(doc, 'FAR', at(0, 0), [makeLine(at(50, 50), at(60, 60))])
    addEntity(doc, makeInsert('FAR', at(0, 0)))
    addEntity(doc, makeInsert('MISSING', at(0, 0)))
    const index = new SpatialIndex(doc)
    expect(index._query(box(-1, -1, 1, 1))).toHaveLength(1)
    expect(index.query(box(-1, -1, 1, 1))).toHaveLength(0)
  })

  test('a room tag of text alone has the box of its text', () => {
    const doc = newDocument()
    addBlock(doc, 'TAG', at(0, 0), [makeText(at(0, 0), 1, 'Hall')])
    const tag = addEntity(doc, makeInsert('TAG', at(10, 0), { sx: 2, sy: 2 }))
    expect(new SpatialIndex(doc).bboxOf(tag)).toMatchObject({
      minx: 10,
      maxx: expect.closeTo(16.4),
    })
  })

  test('a large block is boxed with pauses, and to the same box', () => {
    const doc = newDocument()
    const dots = Array.from({ length: 9000 }, (_, i) => makeCircle(at(i, (i * 7) % 100), 1))
    addBlock(doc, 'DOTS', at(0, 0), dots)
    const outer = [
      makeInsert('DOTS', at(5, 5), { rot: 30, cols: 3, colSp: 20 }),
      makePoint(at(-99, 0)),
    ]
    addBlock(doc, 'OUTER', at(0, 0), outer)
    const insert = addEntity(doc, makeInsert('OUTER', at(0, 0), { rot: 10, sx: 2 }))
    const index = new SpatialIndex(doc, { deferred: true })
    const steps = [...index.rebuildSteps()]
    expect(steps.length).toBeGreaterThan(4)
    expect(steps.at(-1)).toBe(1)
    expect(index.bboxOf(insert)).toEqual(bboxOf(insert, doc))
  })

  test('hostile blocks end soon', () => {
    const doc = newDocument()
    for (let i = 0; i < 20000; i++) {
      addBlock(doc, `N${i}`, at(0, 0), [makeInsert(`N${i + 1}`, at(0, 0))])
    }
    for (let i = 0; i < 15; i++) {
      const ten = Array.from({ length: 10 }, () => makeInsert(`T${i + 1}`, at(i, 0)))
      addBlock(doc, `T${i}`, at(0, 0), ten)
    }
    addBlock(doc, 'T15', at(0, 0), [makePoint(at(0, 0))])
    addBlock(doc, 'SELF', at(0, 0), [makePoint(at(0, 0)), makeInsert('SELF', at(1, 0))])
    addEntity(doc, makeInsert('N0', at(0, 0)))
    for (let i = 0; i < 500; i++) addEntity(doc, makeInsert('T0', at(i, 0)))
    addEntity(doc, makeInsert('SELF', at(0, 0), { cols: 32767, rows: 32767, colSp: 1, rowSp: 1 }))
    const started = process.cpuUsage()
    expect(new SpatialIndex(doc).query(box(-1e9, -1e9, 1e9, 1e9)).length).toBeGreaterThan(0)
    expect(process.cpuUsage(started).user).toBeLessThan(20_000_000)
  }, 60_000)
})

test('a line too long to have a size does not spoil the grid', () => {
  const doc = newDocument()
  addEntity(doc, makeLine(at(-1.7e308, 0), at(1.7e308, 0)))
  const point = addEntity(doc, makePoint(at(1, 1)))
  expect(idsOf(new SpatialIndex(doc).query(box(0, 0, 2, 2)))).toEqual([point.id])
})
