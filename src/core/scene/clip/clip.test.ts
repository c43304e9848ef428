/*
 * Checks clipping to an INSERT's boundary, from bare path operations up to edits of a document.
 * Flat op arrays go through the path and fill clippers first, then scene items through clipItem,
 * and at the end come the cells of an array and the undo of a clip change. Expected values are
 * worked out by hand for small shapes. Filled results are measured by sampling, so the order and
 * starting corner of the resulting rings don't matter.
 */
import { describe, expect, test } from 'vitest'
import { TAU } from '../../geometry/matrix.ts'
import { addEntity, newDocument } from '../../model/document.ts'
import { makeInsert, makeLine } from '../../model/entities.ts'
import { Session } from '../../model/session.ts'
import type { InsertClip, Point } from '../../model/types.ts'
import type { ImageItem, PathItem, PathOps, ResolvedStyle } from '../sceneItems.ts'
import {
  clipFillOps,
  clipItem,
  clipPathOps,
  insertCellClips,
  insidePoly,
  type WorldClip,
  worldClip,
  xclipInserts,
} from './clip.ts'

/**
 * Takes x and y in turn, so the count must be even: each even index makes a point with the number
 * after it, and odd indexes add nothing.
 */
const points = (...flat: number[]): Point[] =>
  flat.flatMap((x, i) => (i % 2 ? [] : [{ x, y: flat[i + 1] }]))
/**
 * The shift is applied by the mapping handed to worldClip, so the same local corners can be tried
 * far from the origin.
 */
const boundary = (pts: Point[], inverted = false, shift = 0): WorldClip =>
  worldClip({ pts, inverted, showFrame: true }, ({ x, y }) => ({ x: x + shift, y: y + shift }))

/**
 * Two points are opposite corners of a rectangle, here x from 0 to 2 and y from -1 to 1.
 */
const square = points(0, -1, 2, 1)
const lShape = points(0, 0, 4, 0, 4, 2, 2, 2, 2, 4, 0, 4)
const style: ResolvedStyle = {
  color: { rgb: [0, 0, 0], auto: true },
  lw: 0,
  lt: 'CONTINUOUS',
  lts: 1,
  layerName: '0',
}
const head = { style, id: 0, pos: 0 }

/** The filled area of rings under the even-odd rule, counted on a grid of cells. */
function filledArea(ops: PathOps, step = 0.1): number {
  const rings: Point[][] = []
  // A close (4) takes one slot and a move or line three. Arcs are longer and would put the loop
  // out of step, so only straight outlines can be measured.
  for (let i = 0; i < ops.length; i += ops[i] === 4 ? 1 : 3) {
    if (ops[i] === 0) rings.push([])
    if (ops[i] !== 4) rings.at(-1)!.push({ x: ops[i + 1], y: ops[i + 2] })
  }
  let cells = 0
  // The odd starting values keep the samples off whole-number edges, where inside and outside
  // would hang on rounding. Shapes must fit between about -5 and 10 to be counted in full.
  for (let x = -4.963; x < 10; x += step) {
    for (let y = -4.981; y < 10; y += step) {
      if (rings.filter((ring) => insidePoly(x, y, ring)).length % 2) cells++
    }
  }
  return cells * step * step
}

test('a line is cut where it crosses, here as in survey coordinates', () => {
  for (const shift of [0, 5_400_000]) {
    // Runs from one unit left of the rectangle to its middle, so it crosses the left side at x =
    // shift. The comparison is exact even at 5,400,000.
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
    // toBe asks for the same array, not an equal one: an edge on the boundary counts as uncut both
    // ways.
    expect(clipPathOps(edge, boundary(square, inverted)).ops).toBe(edge)
  }
})

test('a circle about a corner keeps its quarter as an arc', () => {
  // After the arc code 2 come centre, radius, start angle and sweep. The centre (0, -1) is the
  // rectangle's lower left corner, so a quarter of the circle lies inside.
  const circle = [0, 1, -1, 2, 0, -1, 1, 0, TAU]
  const { ops } = clipPathOps(circle, boundary(square))
  expect(ops.filter((_, i) => i === 0 || i === 3)).toEqual([0, 2])
  expect(ops.slice(7)).toEqual([expect.closeTo(0), expect.closeTo(TAU / 4)])
  const inverted = clipPathOps(circle, boundary(square, true)).ops
  // The last number is a sweep, not an end angle: starting at a quarter turn, three quarters
  // remain.
  expect(inverted.slice(7)).toEqual([expect.closeTo(TAU / 4), expect.closeTo((3 * TAU) / 4)])
})

test('a closed outline inside the boundary stays as it is', () => {
  const ring = [0, 0.5, 0, 1, 1, 0, 1, 1, 0.5, 4]
  expect(clipPathOps(ring, boundary(square))).toEqual({ ops: ring, cut: false })
})

test('fills follow a boundary with a corner inwards, and its inverse', () => {
  // A square of area 16 from (1, 1) to (5, 5). The L covers 3 × 1 of it below y = 2 and 1 × 2
  // above, which makes 5 and leaves 11 for the inverse.
  const fill = [0, 1, 1, 1, 5, 1, 1, 5, 5, 1, 1, 5, 4]
  expect(filledArea(clipFillOps(fill, boundary(lShape)))).toBeCloseTo(5)
  expect(filledArea(clipFillOps(fill, boundary(lShape, true)))).toBeCloseTo(11)
  const outline = [0, -1, -1, 1, 5, -1, 1, 5, 5, 1, -1, 5, 4]
  // The outline surrounds the whole L, so its full area of 8 + 4 remains. Reversing the corners
  // shows that their direction doesn't matter.
  expect(filledArea(clipFillOps(outline, boundary([...lShape].reverse())))).toBeCloseTo(12)
})

describe('items', () => {
  // Stands in for the clipper of endless lines and ignores its arguments, so the result is the
  // same segment wherever the line's own point lies.
  const endless = () => [points(0, 0)[0], points(2, 0)[0]] as [Point, Point]

  test('an endless line becomes a segment with a box, even when the boundary is a rectangle', () => {
    const line: PathItem = {
      ...head,
      kind: 'path',
      ops: [],
      bbox: null,
      inf: { p: { x: 9, y: 0 }, dir: { x: 1, y: 0 }, ray: false },
    }
    const cut = clipItem(line, boundary(square), endless) as PathItem
    expect(cut.inf).toBeUndefined()
    expect(cut).toMatchObject({ ops: [0, 0, 0, 1, 2, 0], bbox: { minx: 0, maxx: 2 } })
    expect(clipItem(line, boundary(square, true), endless)).toBe(line)
  })

  test('an image stays cropped under an L-shaped boundary', () => {
    const image: ImageItem = {
      ...head,
      kind: 'image',
      ops: [0, 0, 0, 1, 4, 0, 1, 4, 4, 1, 0, 4, 4],
      bbox: { minx: 0, miny: 0, maxx: 4, maxy: 4 },
      image: {
        p: { x: 0, y: 0 },
        u: { x: 1, y: 0 },
        v: { x: 0, y: 1 },
        size: { x: 4, y: 4 },
        clipPts: points(1, 1, 4, 1, 4, 4, 1, 4),
      },
    }
    const cut = clipItem(image, boundary(lShape), endless) as ImageItem
    // Written as one ring of a move and lines, the crop polygon can be measured by filledArea.
    const ring = cut.image.clipPts!.flatMap(({ x, y }, i) => [i ? 1 : 0, x, y])
    expect(filledArea(ring)).toBeCloseTo(5)
    expect(clipItem(image, boundary(points(-1, -1, 5, 5), true), endless)).toBeNull()
  })
})

test('a boundary of 20000 corners is prepared and applied within seconds', () => {
  const star = Array.from({ length: 20000 }, (_, i) => {
    const angle = (i * TAU) / 20000
    const r = i % 2 ? 3 : 2.9
    return { x: r * Math.cos(angle), y: r * Math.sin(angle) }
  })
  // Started before boundary(star) is evaluated, so preparing the clip is timed along with applying
  // it.
  const started = performance.now()
  clipFillOps([0, 1, 1, 1, 5, 1, 1, 5, 5, 4], boundary(star))
  expect(performance.now() - started).toBeLessThan(10_000)
})

test('each cell of an array has its boundary, made only when asked for', () => {
  const clip: InsertClip = { pts: points(0, 0, 1, 1), inverted: false, showFrame: true }
  // Ten thousand million cells: building them all up front would never finish, so they have to
  // come from a generator.
  const array = makeInsert('A', { x: 5, y: 0 }, { rot: 90, sx: 3, cols: 1e5, rows: 1e5, colSp: 10 })
  const cells = insertCellClips({ ...array, clip })
  cells.next()
  const second = cells.next().value!
  expect(second.view).toMatchObject({ cols: 1, rows: 1, p: { x: expect.closeTo(5), y: 10 } })
  // The corner (1, 0) is scaled to (3, 0), turned by 90 degrees to (0, 3) and moved to the cell's
  // point (5, 10).
  expect(second.clip.poly[1]).toEqual({ x: expect.closeTo(5), y: expect.closeTo(13) })
})

test('clips change in one undo step, and only on INSERTs', () => {
  const doc = newDocument()
  const line = addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 1, y: 0 }))
  const insert = addEntity(doc, makeInsert('A', { x: 0, y: 0 }))
  const session = new Session(doc)
  const clip: InsertClip = { pts: square, enabled: true, inverted: false, showFrame: true }
  expect(xclipInserts(session, [line.id], () => clip)).toBe(0)
  // Taking a clip from an INSERT that has none changes nothing, so it must not leave an undo step
  // either.
  expect(xclipInserts(session, [line.id, insert.id], () => null)).toBe(0)
  expect(session.canUndo).toBe(false)
  expect(xclipInserts(session, [line.id, insert.id], () => clip)).toBe(1)
  expect(doc.entities[1]).toMatchObject({ clip })
  session.undo()
  expect(doc.entities[1]).toBe(insert)
})
