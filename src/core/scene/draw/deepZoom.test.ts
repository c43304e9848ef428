import { expect, test } from 'vitest'
import { TAU } from '../../geometry/matrix.ts'
import { OP_A, OP_L, OP_M, OP_Z, type PathOps } from '../../geometry/outlines/pathOps.ts'
import type { DisplayView } from '../../model/types.ts'
import { arcWindow, clipRing, clipSegment, GUARD_PX, PathTracer } from './deepZoom.ts'
import type { DrawingContext } from './drawingContext.ts'

const view: DisplayView = { cx: 0, cy: 0, zoom: 1, width: 1000, height: 1000 }

/** Traces on a canvas that only writes down what it is told. */
function traced(at: DisplayView, trace: (tracer: PathTracer) => void): [string, ...number[]][] {
  const calls: [string, ...number[]][] = []
  const canvas = new Proxy({} as DrawingContext, {
    get:
      (_target, name) =>
      (...values: number[]) =>
        calls.push([String(name), ...values]),
  })
  trace(new PathTracer(canvas, at))
  return calls
}

test('a segment on the edge of the box is kept, one beside it is lost', () => {
  expect(clipSegment(-10, 5, 20, 0, 0, 0, 5, 5)).toEqual([0.5, 0.75])
  expect(clipSegment(-10, 5.01, 20, 0, 0, 0, 5, 5)).toBeNull()
})

test('a ring around the whole box becomes the box', () => {
  let kept: readonly number[] = []
  clipRing([-9, -9, 9, -9, 9, 9, -9, 9], 0, 0, 1, 1, (ring) => {
    kept = ring
  })
  expect(new Set(kept)).toEqual(new Set([0, 1]))
  expect(kept).toHaveLength(8)
})

test('a long dashed line is cut to the screen with its dashes where they would have been', () => {
  const calls = traced(view, (tracer) => {
    tracer.strokePath([OP_M, -1e7, 0, OP_L, 1e7, 0], 7)
  })
  expect(calls.map(([name]) => name)).toEqual(['moveTo', 'lineTo'])
  const start = calls[0][1]
  expect(start).toBeLessThanOrEqual(-GUARD_PX)
  expect(start).toBeGreaterThan(-GUARD_PX - 7)
  const periods = (start - (500 - 1e7)) / 7
  expect(periods).toBeCloseTo(Math.round(periods), 6)
})

test('dashes longer than the screen stay where they are while the view moves', () => {
  const starts = [0, 3000, 6000].map((cx) => {
    const [[, x]] = traced({ ...view, cx }, (tracer) => {
      tracer.strokePath([OP_M, -1e7, 0, OP_L, 1e7, 0], 5000)
    })
    return Math.round(x - 500 + cx) / 5000
  })
  expect(starts.map(Number.isInteger)).toEqual([true, true, true])
})

test('an arc that comes into view has its long dashes where the outline has them', () => {
  const r = 4500
  const calls = traced({ ...view, cx: r, cy: r }, (tracer) => {
    tracer.strokePath([OP_M, -6000, 0, OP_L, 0, 0, OP_A, 0, r, r, -TAU / 4, TAU / 2], 20_000)
  })
  const entry = calls.findLastIndex(([name]) => name === 'moveTo')
  const [[, x, y], [, x1, y1]] = calls.slice(entry)
  const angle = Math.atan2(500 - y1, x1 - 500 + r)
  expect(Math.hypot(x1 - x, y1 - y)).toBeCloseTo(6000 + r * (angle + TAU / 4), 0)
})

test('a dashed stroke runs through a huge arc without leaving its way', () => {
  const r = 1e6
  const calls = traced(view, (tracer) => {
    const arc = [OP_A, 0, r, r, -TAU / 4, 1e-4]
    tracer.strokePath([OP_M, -1e5, 0, OP_L, 0, 0, ...arc, OP_L, 1e5, 0], 700)
  })
  expect(calls.filter(([name]) => name === 'moveTo')).toHaveLength(1)
})

test('of a huge circle only the part in view is drawn, within a tenth of a pixel', () => {
  const r = 1e8
  const calls = traced(view, (tracer) => {
    tracer.strokePath([OP_M, 0, 0, OP_A, -r, 0, r, 0, TAU])
  })
  expect(calls.length).toBeGreaterThan(2)
  expect(calls.length).toBeLessThan(50)
  for (const [, x, y] of calls) {
    expect(Math.abs(Math.hypot(x - 500 + r, y - 500) - r)).toBeLessThan(0.1)
  }
  expect(arcWindow(0, 0, view, 10)).toBeNull()
})

test('of a line of very many points only those are stroked that can be told apart', () => {
  const ops = [OP_M, -400, 0]
  for (let i = 1; i <= 100_000; i++) ops.push(OP_L, -400 + i / 125, i === 50_000 ? 300 : 0)
  const calls = traced(view, (tracer) => tracer.strokePath([...ops, OP_M, 0, 9, OP_L, 0.1, 9]))
  expect(calls.length).toBeLessThan(4000)
  expect(calls).toContainEqual(['lineTo', 500, 200])
  expect(calls.slice(-3)).toEqual([
    ['lineTo', 900, 500],
    ['moveTo', 500, 491],
    ['lineTo', 500.1, 491],
  ])
})

test('a line of very many points is passed over where it is off the screen, with its dashes in phase', () => {
  const points: number[] = [OP_M, -1e5, 0]
  for (let i = 1; i <= 100_000; i++) points.push(OP_L, -1e5 + 2 * i, 0)
  let reads = 0
  const ops = new Proxy(points, {
    get(numbers, key) {
      reads++
      return Reflect.get(numbers, key)
    },
  })
  const stroke = () => traced(view, (tracer) => tracer.strokePath(ops, 7))
  const [[, start], ...lines] = stroke()
  expect((start - (500 - 1e5)) / 7).toBeCloseTo(Math.round((start - (500 - 1e5)) / 7), 6)
  expect(lines.at(-1)?.[1]).toBe(1000 + GUARD_PX)
  reads = 0
  stroke()
  expect(reads).toBeLessThan(30_000)
})

test('of an area with very many corners those are filled that can be told apart, on the screen', () => {
  const ring = Array.from({ length: 100_000 }, (_, i) => {
    const angle = (TAU * i) / 100_000
    return [i ? OP_L : OP_M, 300 * Math.cos(angle), 300 * Math.sin(angle)]
  })
  const fill = (at: DisplayView) =>
    traced(at, (tracer) => tracer.fillPath([...ring.flat(), OP_Z])).map(([, x, y]) => ({
      x: (x - 500) / at.zoom + at.cx,
      y: (500 - y) / at.zoom + at.cy,
    }))
  const whole = fill(view)
  expect(whole.length).toBeLessThan(10_000)
  for (const { x, y } of whole) expect(Math.hypot(x, y)).toBeCloseTo(300, 6)
  // At the right end of the circle.
  const near = fill({ ...view, cx: 300, zoom: 100 })
  expect(near.length).toBeLessThan(5000)
  const onScreen = near.filter(({ x, y }) => Math.abs(x - 300) < 5 && Math.abs(y) < 5)
  expect(onScreen.length).toBeGreaterThan(100)
  for (const { x, y } of onScreen) expect(Math.hypot(x, y)).toBeCloseTo(300, 6)
})

test('an area with very many corners keeps both ends of its long edges, which may lie on one another', () => {
  const ring: PathOps = [OP_M, -100, 0]
  for (let i = 1; i < 20_000; i++) ring.push(OP_L, i / 100 - 100, 0)
  // To a place inside and back, from a corner that can't be told from its neighbours.
  const after = 3 * 10_010
  ring.splice(after, 0, OP_L, 7, 90, ...ring.slice(after - 3, after))
  const filled = traced(view, (tracer) => tracer.fillPath([...ring, OP_L, 0, 200, OP_Z]))
  const tip = filled.findIndex(([, x]) => x === 507)
  expect(filled[tip - 1]).toEqual(filled[tip + 1])
})

test('a filled polygon far larger than the screen is cut to the band around it', () => {
  const far = 1e9
  const square = [OP_M, -far, -far, OP_L, far, -far, OP_L, far, far, OP_L, -far, far, OP_Z]
  const calls = traced(view, (tracer) => tracer.fillPath(square))
  expect(calls.map(([name]) => name)).toEqual(['moveTo', 'lineTo', 'lineTo', 'lineTo'])
  for (const value of calls.flatMap(([, ...values]) => values)) {
    expect([-GUARD_PX, 1000 + GUARD_PX]).toContain(value)
  }
})

test('overlapping tints run the same way round, whichever way they were drawn', () => {
  const areas = [
    [OP_M, 0, 0, OP_L, 9, 0, OP_L, 9, 9, OP_Z],
    [OP_M, 0, 0, OP_L, 9, 9, OP_L, 9, 0, OP_Z],
  ].map((ops) => {
    const [a, b, c] = traced(view, (tracer) => tracer.traceLoopCcw(ops))
    return Math.sign((b[1] - a[1]) * (c[2] - a[2]) - (c[1] - a[1]) * (b[2] - a[2]))
  })
  expect(areas).toEqual([-1, -1])
})

test('of a boundary that runs through the picture thousands of times only the silhouette is filled', () => {
  const ring = (count: number, turns: number) =>
    Array.from({ length: count }, (_, i) => {
      const angle = (TAU * turns * i) / count
      return [i ? OP_L : OP_M, 300 * Math.cos(angle), 300 * Math.sin(angle)]
    })
      .flat()
      .concat(OP_Z)
  const pointsOf = (ops: number[]) => traced(view, (tracer) => tracer.fillPath(ops))
  expect(pointsOf(ring(5000, 1))).toHaveLength(5001)
  const silhouette = pointsOf(ring(5000, 2401))
  expect(silhouette.length).toBeLessThan(400)
  for (const [, x, y] of silhouette) expect(Math.hypot(x - 500, y - 500)).toBeCloseTo(300, -1)
})

test('a grille of hundreds of bars is filled bar by bar', () => {
  const bars = Array.from({ length: 250 }, (_, i) => {
    const [left, right] = [4 * i - 500, 4 * i - 498]
    return [OP_M, left, -300, OP_L, right, -300, OP_L, right, 300, OP_L, left, 300, OP_Z]
  }).flat()
  expect(traced(view, (tracer) => tracer.fillPath(bars))).toHaveLength(250 * 5)
})
