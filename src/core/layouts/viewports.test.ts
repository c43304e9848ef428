import { describe, expect, it } from 'vitest'
import { records } from '../dxf/records.ts'
import { tokenizeDxf } from '../dxf/tokens.ts'
import { makeCircle, makePolyline } from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import type { Entity, ViewportEntity } from '../model/types.ts'
import {
  fitViewportToBoundary,
  makePaperViewport,
  makeViewport,
  markPaperViewport,
  modelViewThrough,
  paperSizeScale,
  paperToModel,
  readViewport,
  relinkClipCopies,
  VP_CLIP,
  VP_OFF,
  viewHeightForScale,
  viewportAt,
  viewportFromModelView,
  viewportPrintScale,
  viewportScale,
  viewportTags,
  withClipPartners,
} from './viewports.ts'

const a = { x: 0, y: 0 }
const b = { x: 200, y: 100 }
const viewport = (props: Partial<ViewportEntity> = {}): ViewportEntity => ({
  ...makeViewport(a, b),
  ...props,
})
const tags = (sheetWindow: ViewportEntity, clip: string | null = null) =>
  new Map(viewportTags(sheetWindow, (name) => (name === 'A' ? '1A' : null), clip))

function read(...pairs: (readonly [number, string | number])[]): ViewportEntity {
  const text = [[0, 'VIEWPORT'], ...pairs].map((pair) => pair.join('\n')).join('\n')
  const tokens = tokenizeDxf(new TextEncoder().encode(`${text}\n`))
  return readViewport([...records(tokens, 0, tokens.count)][0], new Map([['1A', 'A']]))
}

describe('a record', () => {
  it('reads and writes its view relative to a turned target', () => {
    const pairs = [
      [68, 1],
      [12, 10],
      [22, 4],
      [17, 5],
      [27, 7],
      [51, 30],
      [331, '1A'],
      [331, '9'],
    ]
    const sheetWindow = read(...(pairs as [number, string | number][]))
    expect(sheetWindow.viewCenter.x).toBeCloseTo(15.660254, 6)
    expect(sheetWindow.viewCenter.y).toBeCloseTo(5.464101, 5)
    expect(sheetWindow).toMatchObject({ on: true, frozen: ['A'], clipHandle: null })
    const written = tags({ ...sheetWindow, frozen: ['B', 'A'] })
    expect(written.get(12)).toBeCloseTo(10, 12)
    expect(written.get(22)).toBeCloseTo(4, 12)
    expect(written.get(331)).toBe('1A')
    expect(read([341, '1A']).frozen).toEqual(['A'])
  })

  it('of an old drawing has its view in extended data', () => {
    const numbers = [3, 4, 0, 0, 0, 1, 0, 500, 7, 8, 50].map((value) => [1040, value] as const)
    const data = [[1001, 'ACAD'], [1000, 'MVIEW'], ...numbers, [1003, 'M^ 2 \\U+00DF']] as const
    expect(read([68, 1], ...data)).toMatchObject({
      viewCenter: { x: 10, y: 12 },
      viewHeight: 500,
      frozen: ['M^2 ß'],
    })
  })

  it('says in its status and flags whether it is on, locked and clipped', () => {
    expect(read([69, 2]).on).toBe(false)
    expect(read([68, 0], [69, 0], [90, 0xc8020]).on).toBe(true)
    expect(read([68, 2], [90, VP_OFF]).on).toBe(false)
    expect(read([68, 2], [90, VP_CLIP], [340, 'AB']).clipHandle).toBe('AB')
    const off = tags(viewport({ on: false, locked: true, flags: VP_CLIP | 1 }))
    expect([off.get(68), off.get(90), off.has(340)]).toEqual([0, 0x24001, false])
    const on = tags(viewport({ status: 0 }), 'AB')
    expect([on.get(68), on.get(90), on.get(340)]).toEqual([1, 0x18000, 'AB'])
  })
})

it('knows the view of the paper by what it shows, then by its ID', () => {
  const paper = viewport({ vpId: 2, viewCenter: { x: 100, y: 50 }, viewHeight: 100 })
  const model = viewport({ vpId: 1 })
  expect(markPaperViewport([model, paper])).toBe(paper)
  expect([tags(paper).get(69), tags(model).get(69)]).toEqual([1, 2])
  expect(markPaperViewport([viewport(), model])).toBe(model)
  const detail = viewport({ viewCenter: { x: 100, y: 50 }, viewHeight: 100 })
  const sheet = makePaperViewport(newLayout('Sheet', 1))
  expect(markPaperViewport([detail, sheet])).toBe(sheet)
  const others = [viewport(), viewport()]
  expect([markPaperViewport(others), others[0].paper]).toEqual([null, false])
  const unnumbered = others.map((window) => ({ ...window, vpId: 0 }))
  expect(markPaperViewport(unnumbered)).toBe(unnumbered[0])
})

it('fits a box, and prints at the scale of its units', () => {
  const sheetWindow = makeViewport(b, a, { minx: 0, miny: 0, maxx: 1000, maxy: 300 })
  expect([sheetWindow.viewHeight, viewportScale(sheetWindow), sheetWindow.viewCenter]).toEqual([
    525,
    5.25,
    { x: 500, y: 150 },
  ])
  const ofPoint = makeViewport(b, a, { minx: 7, miny: 7, maxx: 7, maxy: 7 })
  expect([viewportScale(ofPoint), ofPoint.viewCenter]).toEqual([1.05, { x: 7, y: 7 }])
  const view = { height: 100, viewHeight: 500 }
  expect(viewportPrintScale(view, { units: 1 }, 4)).toBe(5)
  expect(viewportPrintScale(view, { units: 1 }, 6)).toBe(5000)
  expect(viewHeightForScale(view, 5000, { units: 1 }, 6)).toBe(500)
  // Texts at 1:48, in inches on a sheet in inches or millimetres, and in feet; others in millimetres.
  expect(paperSizeScale({ height: 10, viewHeight: 480 }, { units: 0 }, 0.18)).toBeCloseTo(48)
  expect(paperSizeScale({ height: 254, viewHeight: 480 }, { units: 1 }, 0.18)).toBeCloseTo(48)
  expect(paperSizeScale({ height: 254, viewHeight: 40 }, { units: 1 }, 0.18)).toBeCloseTo(4)
  expect(paperSizeScale({ height: 10, viewHeight: 12700 }, { units: 0 }, 2.5)).toBeCloseTo(50)
  expect(paperSizeScale(view, { units: 1 }, 2.5)).toBe(5)
  expect(viewportScale({ height: 0, viewHeight: 5 })).toBe(1)
  for (const viewHeight of [0, -5, Number.NaN, Infinity]) {
    expect(viewportScale({ height: 4, viewHeight })).toBe(0.25)
  }
})

it('takes on the view of the model seen through it', () => {
  const sheetWindow = viewport({ viewCenter: { x: 7, y: 8 }, viewHeight: 300 })
  const paper = { cx: 90, cy: 40, zoom: 2, width: 800, height: 600 }
  const model = modelViewThrough(paper, sheetWindow)
  const { viewHeight, viewCenter } = viewportFromModelView(paper, sheetWindow, model)
  expect(viewHeight).toBeCloseTo(300, 9)
  expect(viewCenter.x).toBeCloseTo(7, 9)
  expect(viewCenter.y).toBeCloseTo(8, 9)
})

describe('a clipped one', () => {
  const clipped = (): [ViewportEntity, Entity] => [
    { ...viewport({ clipId: 2 }), id: 1 },
    { ...makeCircle({ x: 100, y: 50 }, 50), id: 2 },
  ]

  it('is edited together with its boundary', () => {
    const list = clipped()
    expect([...withClipPartners(list, [1])]).toEqual([1, 2])
    expect([...withClipPartners(list, [2])]).toEqual([2, 1])
    const copies = clipped().map((e, i) => ({ ...e, id: i + 5 }))
    relinkClipCopies([
      [list[0], copies[0]],
      [list[1], copies[1]],
    ])
    expect(copies[0]).toMatchObject({ clipId: 6 })
    relinkClipCopies([[list[0], copies[0]]])
    expect(copies[0]).not.toHaveProperty('clipId')
  })

  it('is hit inside its boundary only', () => {
    const list = clipped()
    const below = { ...viewport(), id: 3 }
    const all = [below, ...list]
    expect(viewportAt(all, { x: 100, y: 50 })).toBe(list[0])
    expect(viewportAt(all, { x: 5, y: 5 })).toBe(below)
    below.on = false
    expect(viewportAt(all, { x: 5, y: 5 })).toBeNull()
  })

  it('shows each model point where it was after taking on a new boundary', () => {
    const sheetWindow = viewport({ twist: 0.5, viewCenter: { x: 7, y: 8 }, viewHeight: 300 })
    const before = paperToModel(sheetWindow, { x: 20, y: 30 })
    fitViewportToBoundary(sheetWindow, makePolyline([a, { x: 60, y: 0 }, { x: 10, y: 80 }], true))
    expect([sheetWindow.c, sheetWindow.width, sheetWindow.height]).toEqual([
      { x: 30, y: 40 },
      60,
      80,
    ])
    const after = paperToModel(sheetWindow, { x: 20, y: 30 })
    expect(after.x).toBeCloseTo(before.x, 9)
    expect(after.y).toBeCloseTo(before.y, 9)
  })

  it('reaches as far as a round boundary does', () => {
    const round = makeCircle({ x: 30, y: 40 }, 30)
    expect(fitViewportToBoundary(viewport(), round)).toMatchObject({ width: 60, height: 60 })
  })
})
