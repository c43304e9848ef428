import { bench, describe } from 'vitest'
import { addBlock, addEntity, newDocument } from '../model/document.ts'
import { makeArc, makeCircle, makeInsert, makeLine, makeText } from '../model/entities.ts'
import type { Entity, Point } from '../model/types.ts'
import { pickEntity, selectInBox } from './pick.ts'
import { findSnap } from './snaps.ts'
import { SpatialIndex } from './spatialIndex.ts'

const SIDE = 10000
let seed = 1

function random(size: number): number {
  seed = (seed * 16807) % 2147483647
  return (seed / 2147483647) * size
}

const somewhere = (): Point => ({ x: random(SIDE), y: random(SIDE) })

function entityAt(p: Point, i: number): Entity {
  if (i % 10 === 0) return makeCircle(p, random(3))
  if (i % 10 === 1) return makeArc(p, random(3), 0, 90)
  if (i % 10 === 2) return makeText(p, 1, `Room ${i}`)
  if (i % 10 === 3) return makeInsert('DOOR', p)
  return makeLine(p, { x: p.x + random(10), y: p.y + random(10) })
}

const doc = newDocument()
addBlock(doc, 'DOOR', { x: 0, y: 0 }, [makeArc({ x: 0, y: 0 }, 1, 0, 90)])
for (let i = 0; i < 1_000_000; i++) addEntity(doc, entityAt(somewhere(), i))
const index = new SpatialIndex(doc)

describe('in a drawing of 1000000 entities', () => {
  bench('pick', () => {
    pickEntity(index, somewhere(), 5)
  })
  bench('snap', () => {
    findSnap(index, somewhere(), 10)
  })
  bench('select a room', () => {
    const { x, y } = somewhere()
    selectInBox(index, { minx: x, miny: y, maxx: x + 100, maxy: y + 100 }, true)
  })
  bench('one entity changed', () => {
    const place = Math.floor(random(doc.entities.length))
    doc.entities[place] = { ...doc.entities[place] }
    index.update([doc.entities[place].id])
  })
})
