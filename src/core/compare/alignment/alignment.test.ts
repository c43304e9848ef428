import { expect, test } from 'vitest'
import { addBlock, newDocument } from '../../model/document.ts'
import { makeCircle, makeInsert, makeLine, makeText } from '../../model/entities.ts'
import type { Document, Entity, Matrix, Point } from '../../model/types.ts'
import { estimateOffset, estimateTransform, transformFromPoints } from './alignment.ts'
import { placed } from './moving.ts'

const at = (x: number, y: number): Point => ({ x, y })

function drawing(entities: Entity[]): Document {
  return { ...newDocument(), entities }
}

const mixed = Array.from({ length: 30 }, (_, i) => [
  makeLine(at(i * 17, i * i), at(i * 5, 900 - i)),
  makeText(at(i * 31, i * 7), 2, `T${i}`),
  makeCircle(at(i * i, i * 3), 4 + i),
]).flat()

const by = (m: Matrix) => drawing(mixed.map((e) => placed(e, m) as Entity))

test.each<[string, Matrix, number]>([
  ['moved', [1, 0, 0, 1, 1000, 500], 0],
  ['turned by a quarter about the origin', [0, 1, -1, 0, 250_000.5, -3], 90],
  ['turned upside down', [-1, 0, 0, -1, 0, 0], 180],
])('a drawing %s is laid on itself exactly', (_, m, rot) => {
  const found = estimateTransform(drawing(mixed), by(m))
  expect(found).toMatchObject({ rot, votes: 90, confidence: 1 })
  expect(found.m.slice(0, 4)).toEqual(m.slice(0, 4).map((value) => value + 0))
  expect(found.dx).toBeCloseTo(m[4], 9)
  expect(found.dy).toBeCloseTo(m[5], 9)
})

test('what many objects agree on is found between others that lie a little aside', () => {
  const moved = (d: number) => by([1, 0, 0, 1, d, d]).entities
  const later = drawing([...mixed, ...moved(2.7), ...moved(1.5).slice(0, 9)])
  expect(estimateTransform(drawing(mixed), later)).toMatchObject({ rot: 0, votes: 90 })
})

test('objects far off do not hide what all others agree on', () => {
  const stayed = makeText(at(4e7, -3e7), 2, 'Table')
  const table = Array.from({ length: 40 }, (_, i) => makeLine(at(4e7, i), at(4e7 + i * i, 3 * i)))
  const later = drawing([stayed, ...table, ...by([1, 0, 0, 1, 700, 90]).entities])
  const found = estimateTransform(drawing([stayed, ...table, ...mixed]), later)
  expect([found.dx, found.dy, found.votes]).toEqual([700, 90, 90])
})

test('a move that one object asks for is not believed when all others stay', () => {
  const outline = Array.from({ length: 300 }, (_, i) => {
    const point = (t: number) => at(13 * Math.cos(t / 48), 13 * Math.sin(t / 31))
    return makeLine(point(i), point(i + 1))
  })
  const named = (x: number) => drawing([...outline, makeText(at(x, 0), 0.1, 'Here')])
  expect(estimateTransform(named(0), named(5))).toMatchObject({ dx: 0, dy: 0, votes: 300 })
})

test('rows closer than the tolerance are laid on themselves, not on their neighbours', () => {
  const rows = Array.from({ length: 200 }, (_, i) => makeLine(at(0.8 * i, 0), at(0.8 * i, 500)))
  const walls = by([1, 0, 0, 1, 20_000, 0]).entities
  const later = [...walls, ...rows.toSpliced(50, 1)].map((e) => placed(e, [1, 0, 0, 1, -0.4, 0]))
  const found = estimateOffset(drawing([...walls, ...rows]), drawing(later as Entity[]))
  expect(found.dx).toBeCloseTo(-0.4, 9)
})

test('a turned array lies on itself, not one bay aside', () => {
  const doc = newDocument()
  addBlock(doc, 'B', at(0, 0), [makeLine(at(0, 0), at(700, 300))])
  const array = { cols: 8, rows: 5, colSp: 2500, rowSp: 4000, rot: 180 }
  doc.entities = [makeInsert('B', at(1000, 2000), array)]
  const m: Matrix = [0, 1, -1, 0, 5000, 700]
  const turned = { ...doc, entities: doc.entities.map((e) => placed(e, m) as Entity) }
  const found = estimateTransform(doc, turned)
  expect(found).toMatchObject({ rot: 90, votes: 40 })
  expect([found.dx, found.dy]).toEqual([expect.closeTo(5000, 6), expect.closeTo(700, 6)])
})

test('what two other drawings share by chance moves neither', () => {
  const scattered = (seed: number) =>
    drawing(
      Array.from({ length: 300 }, (_, i) => {
        const place = at((i * i * seed) % 997, (i * i * i + seed) % 991)
        return makeCircle(place, 1 + (i % 40))
      }),
    )
  expect(estimateTransform(scattered(7), scattered(13))).toMatchObject({ rot: 0, dx: 0, dy: 0 })
})

test('what is everywhere the same proposes no move, and stays where it is', () => {
  const hatching = drawing(Array.from({ length: 100 }, (_, i) => makeLine(at(i, 0), at(i, 50))))
  expect(estimateOffset(hatching, hatching)).toEqual({ dx: 0, dy: 0, votes: 100, confidence: 1 })
})

test('picked points turn and move, and never scale', () => {
  const m = transformFromPoints(at(0, 0), at(10, 0), at(5, 5), at(5, 25))
  const expected = [0, 1, -1, 0, 5, 5].map((value) => expect.closeTo(value, 12))
  expect(m).toEqual(expected)
  expect(transformFromPoints(at(1, 1), at(2, 2), at(4, 5), null)).toEqual([1, 0, 0, 1, 3, 4])
})
