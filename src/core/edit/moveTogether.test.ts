import { expect, test } from 'vitest'
import { createDimension } from '../dimension/dimension.ts'
import { makeViewport } from '../layouts/viewports.ts'
import { addBlock, addEntity, newDocument } from '../model/document.ts'
import {
  makeCircle,
  makeInsert,
  makeLine,
  makeMText,
  makePolyline,
  makeXline,
} from '../model/entities.ts'
import { type ChangeInfo, Session } from '../model/session.ts'
import type { Document, Entity, PolylineEntity, ProxyEntity } from '../model/types.ts'
import { SpatialIndex } from '../pick/spatialIndex.ts'
import { buildScene, updateScene, visibleItems } from '../scene/scene.ts'
import { setEntityProps } from './editCommands.ts'
import { moveEntities } from './transformCommands.ts'

const at = (x: number, y = 0) => ({ x, y })

/** One of each kind that is moved in a way of its own, among many lines. */
function largeDrawing(): Document {
  const doc = newDocument()
  addBlock(doc, 'PAIR', at(0), [makeLine(at(0), at(1)), makeCircle(at(3), 1)])
  addBlock(doc, 'SITE').xref = { path: 'site.dxf', flags: 0, overlay: false, status: 'notfound' }
  createDimension(doc, { kind: 'linear', p1: at(0), p2: at(10), at: at(5, 5) })
  const wide = makePolyline([at(0), at(1e-9), at(9), at(9, 9)]) as PolylineEntity
  wide.width = 1
  const proxy = { ...makeLine(at(0), at(1)), type: 'PROXY', parts: [makeLine(at(0), at(1))] }
  const odd = [
    makeInsert('PAIR', at(40, 40)),
    makeInsert('SITE', at(50, 50)),
    wide,
    makeXline('XLINE', at(0), at(1, 1))!,
    makeMText(at(60, 60), 2, 'Room\\P12'),
    proxy as unknown as ProxyEntity,
    makeViewport(at(70, 0), at(80, 10)),
  ]
  for (let i = 0; i < 1500; i++) addEntity<Entity>(doc, makeLine(at(i, i % 40), at(i + 1, i % 37)))
  for (const entity of odd) addEntity<Entity>(doc, entity)
  for (let i = 0; i < 100; i++) addEntity<Entity>(doc, makeCircle(at(i, -9), 1))
  return doc
}

test.each([
  ['a little', 10, 5],
  ['to where it stands on the earth', 500_000, 5_400_000],
  ['too far for boxes to come back', 1e17, 0],
])('much of a drawing is moved %s, taken back and moved again as one', (_, dx, dy) => {
  const doc = largeDrawing()
  const session = new Session(doc)
  const scene = buildScene(doc)
  const index = new SpatialIndex(doc)
  const changes: ChangeInfo[] = []
  session.onChange = (change) => {
    changes.push(change)
    updateScene(scene, change.ids, change.moved)
    index.update(change.ids, change.moved)
  }
  const check = () => {
    const fresh = buildScene(doc)
    const { minx, miny, maxx, maxy } = fresh.bbox!
    expect(scene.items.map(({ pos, ...item }) => item)).toEqual(
      fresh.items.map(({ pos, ...item }) => item),
    )
    const freshIndex = new SpatialIndex(doc)
    for (const share of [0.1, 0.5, 0.9]) {
      const x = minx + share * (maxx - minx)
      const box = { minx: x, miny, maxx: x + 20.3, maxy: miny + 0.7 * (maxy - miny) }
      const seen = (shown: typeof scene) =>
        visibleItems(shown, box.minx, box.miny, box.maxx, box.maxy).map(({ id }) => id)
      expect(seen(scene)).toEqual(seen(fresh))
      const near = (known: SpatialIndex) => known.query(box).sort((a, b) => a.id - b.id)
      expect(near(index)).toEqual(near(freshIndex))
    }
  }

  const before = [...doc.entities]
  const ids = before.filter((_, i) => i % 50 !== 20).map(({ id }) => id)
  const outcome = moveEntities(session, ids, dx, dy)
  expect(outcome.done).toBe(ids.length - 1)
  expect(outcome.failed).toHaveLength(1)
  expect(changes[0].moved?.entities.length).toBe(dx < 1e17 ? ids.length - 2 : undefined)
  const after = [...doc.entities]
  check()
  session.undo()
  expect(doc.entities.every((entity, i) => entity === before[i])).toBe(true)
  check()
  session.redo()
  expect(doc.entities.every((entity, i) => entity === after[i])).toBe(true)
  setEntityProps(session, [ids[30]], { color: 3 })
  check()
})

test('a step with two such moves has everything built again', () => {
  const doc = largeDrawing()
  const session = new Session(doc)
  const ids = doc.entities.map(({ id }) => id)
  moveEntities(session, ids, 1, 0)
  moveEntities(session, ids, 1, 0)
  session.merge(2, 'Move')
  session.onChange = (change) => expect(change.structure).toBe(true)
  session.undo()
  expect(doc.entities[1]).toMatchObject({ p1: at(0), p2: at(1) })
})
