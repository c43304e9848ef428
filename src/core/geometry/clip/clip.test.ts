/*
 * Cuts lines, arcs and fills at small boundaries whose results can be worked out by hand, by the
 * clip and by its inverse. Outlines are flat arrays of an operation code and its numbers: 0 moves,
 * 1 draws a line, 2 an arc, 4 closes. Cut lines and arcs are compared number by number, but fills
 * by area, since their rings may overlap and only the even-odd rule gives them meaning.
 */
import { expect, test } from 'vitest'
import { makeInsert } from '../../model/entities.ts'
import type { InsertClip, Point } from '../../model/types.ts'
import { TAU } from '../matrix.ts'
import type { PathOps } from '../outlines/pathOps.ts'
import { clipFillOps, clipPathOps } from './clipOutlines.ts'
import { insidePoly, type WorldClip, worldClip } from './clipPolygon.ts'
import { insertCellClips } from './insertClips.ts'

const points = (...flat: number[]): Point[] =>
  flat.flatMap((x, i) => (i % 2 ? [] : [{ x, y: flat[i + 1] }]))
const boundary = (pts: Point[], inverted = false, shift = 0): WorldClip =>
  worldClip({ pts, inverted, showFrame: true }, ({ x, y }) => ({ x: x + shift, y: y + shift }))

/**
 * Two opposite corners stand for the whole rectangle, x from 0 to 2 and y from -1 to 1.
 */
const square = points(0, -1, 2, 1)
const lShape = points(0, 0, 4, 0, 4, 2, 2, 2, 2, 4, 0, 4)
/** The filled area of rings under the even-odd rule, counted on a grid of cells. */
function filledArea(ops: PathOps, step = 0.1): number {
  const rings: Point[][] = []
  for (let i = 0; i < ops.length; i += ops[i] === 4 ? 1 : 3) {
    if (ops[i] === 0) rings.push([])
    if (ops[i] !== 4) rings.at(-1)!.push({ x: ops[i + 1], y: ops[i + 2] })
  }
  let cells = 0
  // The odd starts keep the samples off the whole-numbered edges used here, where inside and
  // outside would be a matter of rounding. Ten samples a unit then give exact areas.
  for (let x = -4.963; x < 10; x += step) {
    for (let y = -4.981; y < 10; y += step) {
      if (rings.filter((ring) => insidePoly(x, y, ring)).length % 2) cells++
    }
  }
  return cells * step * step
}

test('a line is cut where it crosses, here as in survey coordinates', () => {
  for (const shift of [0, 5_400_000]) {
    const line = [0, shift - 1, shift, 1, shift + 1, shift]
    const inside = clipPathOps(line, boundary(square, false, shift))
    expect(inside).toEqual({ ops: [0, shift, shift, 1, shift + 1, shift], cut: true })
    const outside = clipPathOps(line, boundary(square, true, shift))
    expect(outside.ops).toEqual([0, shift - 1, shift, 1, shift, shift])
  }
})

test('what lies along the boundary is kept by either clip', () => {
  const edge = [0, 0, -1, 1, 0, 1]
  for (const inverted of [false, true]) {
    // The same array must come back, not an equal copy: nothing was cut.
    expect(clipPathOps(edge, boundary(square, inverted)).ops).toBe(edge)
  }
})

test('a boundary with many corners is followed everywhere, whichever way its edges run', () => {
  // With 101 edges the boundary is sorted into strips. Swapping x and y makes these stand along
  // the other axis.
  const comb = Array.from({ length: 100 }, (_, i) => [i, i % 2 ? 10 : 0]).concat([[99, 0]])
  const line = [0, -5, 5, 1, 105, 5]
  for (const isTurned of [false, true]) {
    const turned = (flat: number[]) => (isTurned ? flat.toReversed() : flat)
    const clip = boundary(points(...comb.flatMap(turned)))
    const path = isTurned ? [0, 5, -5, 1, 5, 105] : line
    const { ops } = clipPathOps(path, clip)
    // The line at height 5 meets 99 slanting edges and the upright one at x = 99. These 100
    // crossings leave 50 pieces, each a move and a line of three numbers.
    expect(ops).toHaveLength(50 * 6)
    expect(turned(ops.slice(1, 3))).toEqual([expect.closeTo(0.5), expect.closeTo(5)])
    expect(turned(ops.slice(-2))).toEqual([expect.closeTo(99), expect.closeTo(5)])
  }
})

test('a circle about a corner keeps its quarter as an arc', () => {
  const circle = [0, 1, -1, 2, 0, -1, 1, 0, TAU]
  const { ops } = clipPathOps(circle, boundary(square))
  expect(ops.filter((_, i) => i === 0 || i === 3)).toEqual([0, 2])
  // The arc's start and sweep. The circle's centre is the corner (0, -1), so the first quarter
  // turn lies inside and the other three outside.
  expect(ops.slice(7)).toEqual([expect.closeTo(0), expect.closeTo(TAU / 4)])
  const inverted = clipPathOps(circle, boundary(square, true)).ops
  expect(inverted.slice(7)).toEqual([expect.closeTo(TAU / 4), expect.closeTo((3 * TAU) / 4)])
})

test('a closed outline inside the boundary stays as it is', () => {
  const ring = [0, 0.5, 0, 1, 1, 0, 1, 1, 0.5, 4]
  expect(clipPathOps(ring, boundary(square))).toEqual({ ops: ring, cut: false })
})

test('fills follow a boundary with a corner inwards, and its inverse', () => {
  const fill = [0, 1, 1, 1, 5, 1, 1, 5, 5, 1, 1, 5, 4]
  // The fill has an area of 16. It shares 3 * 3 - 2 * 2 = 5 with the L, which leaves 11 for the
  // inverse.
  expect(filledArea(clipFillOps(fill, boundary(lShape)))).toBeCloseTo(5)
  expect(filledArea(clipFillOps(fill, boundary(lShape, true)))).toBeCloseTo(11)
  const outline = [0, -1, -1, 1, 5, -1, 1, 5, 5, 1, -1, 5, 4]
  // This outline holds the whole L, so its full area of 12 remains, even with the corners in
  // reverse order.
  expect(filledArea(clipFillOps(outline, boundary([...lShape].reverse())))).toBeCloseTo(12)
})

test('a boundary of 20000 corners is prepared and applied within seconds', () => {
  const star = Array.from({ length: 20000 }, (_, i) => {
    const angle = (i * TAU) / 20000
    const r = i % 2 ? 3 : 2.9
    return { x: r * Math.cos(angle), y: r * Math.sin(angle) }
  })
  const started = process.cpuUsage()
  clipFillOps([0, 1, 1, 1, 5, 1, 1, 5, 5, 4], boundary(star))
  // In microseconds of processor time, so ten seconds; waiting for other processes doesn't count.
  expect(process.cpuUsage(started).user).toBeLessThan(10_000_000)
})

test('each cell of an array has its boundary, made only when asked for', () => {
  const clip: InsertClip = { pts: points(0, 0, 1, 1), inverted: false, showFrame: true }
  const array = makeInsert('A', { x: 5, y: 0 }, { rot: 90, sx: 3, cols: 1e5, rows: 1e5, colSp: 10 })
  const cells = insertCellClips({ ...array, clip })
  // The array has 1e10 cells, so the test takes just two from the generator.
  cells.next()
  const second = cells.next().value!
  // The column spacing of 10 is turned by 90 degrees to point up, but not stretched by `sx`. The
  // boundary is: its corner (1, 0) becomes (0, 3), then moves to (5, 13).
  expect(second.view).toMatchObject({ cols: 1, rows: 1, p: { x: expect.closeTo(5), y: 10 } })
  expect(second.clip.poly[1]).toEqual({ x: expect.closeTo(5), y: expect.closeTo(13) })
})
