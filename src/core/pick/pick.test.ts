import { describe, expect, test } from 'vitest'
import { createDimension } from '../dimension/dimension.ts'
import { INF_BOX } from '../geometry/boxes.ts'
import { polar } from '../geometry/vectors.ts'
import { addBlock, addEntity, addLayer, newDocument } from '../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeHatch,
  makeInsert,
  makeLine,
  makeMText,
  makePoint,
  makePolyline,
  makeRect,
  makeText,
  makeXline,
} from '../model/entities.ts'
import type { Entity, Point } from '../model/types.ts'
import { buildScene, updateScene, visibleItems } from '../scene/scene.ts'
import { pickEntity, selectInBox, selectInTurnedBox, showsAnythingIn } from './pick.ts'
import { findSnap } from './snaps.ts'
import { SpatialIndex } from './spatialIndex.ts'

const at = (x: number, y: number): Point => ({ x, y })
const box = (minx: number, miny: number, maxx: number, maxy: number) => ({ minx, miny, maxx, maxy })

function indexOf(...entities: Entity[]): SpatialIndex {
  const doc = newDocument()
  addLayer(doc, { name: 'LOCKED', locked: true })
  for (const entity of entities) addEntity(doc, entity)
  return new SpatialIndex(doc)
}

describe('a pick', () => {
  test('takes the topmost of equally near entities, by where they stand now', () => {
    const lines = Array.from({ length: 4 }, () => makeLine(at(0, 0), at(10, 0)))
    const index = indexOf(...lines)
    expect(pickEntity(index, at(5, 0), 1)).toBe(lines[3])
    const { doc } = index
    index.update(doc.entities.splice(0, 3).map(({ id }) => id))
    const above = addEntity(doc, makeLine(at(0, 0), at(10, 0)))
    index.update([above.id])
    expect(pickEntity(index, at(5, 0), 1)).toBe(above)
  })

  test('takes the curve drawn over the hatch that it bounds, far from 0 too', () => {
    const c = at(2_683_110, 1_247_820)
    const pts = Array.from({ length: 64 }, (_, i) => ({
      ...polar(c, 4, (i * Math.PI) / 32),
      bulge: 0,
    }))
    const index = indexOf(makeHatch([{ pts, closed: true }], { solid: false }), makeCircle(c, 4))
    const found = [3.9, 3.995, 4, 4.1].flatMap((r) =>
      [0, 0.02, 0.05, 1].map((angle) => pickEntity(index, polar(c, r, angle), 0.5)?.type),
    )
    expect(new Set(found)).toEqual(new Set(['CIRCLE']))
  })

  test('meets a solid hatch of very many corners within its arcs, too, and nowhere else', () => {
    const corners = Array.from({ length: 800 }, (_, i) => ({
      ...at(i < 400 ? i : 800 - i, i < 400 ? 0 : 50),
      bulge: i === 399 ? 1 : 0,
    }))
    const index = indexOf(makeHatch([{ pts: corners, closed: true }], { solid: true }))
    const hits = [at(200, 25), at(420, 25), at(426, 25), at(200, 52), at(-2, 25)]
    expect(hits.map((p) => pickEntity(index, p, 1) !== null)).toEqual([
      true,
      true,
      false,
      false,
      false,
    ])
  })

  test.each<[string, islands: 1 | 2 | undefined, found: (string | undefined)[]]>([
    [
      'what stands in a hole of a fill, and the fill inside it',
      undefined,
      [undefined, 'LINE', 'HATCH'],
    ],
    ['nothing inside islands that end the fill', 1, [undefined, 'LINE', undefined]],
    ['the fill alone where it ignores islands', 2, ['HATCH', 'HATCH', 'HATCH']],
  ])('finds %s', (_what, islands, expected) => {
    for (const corners of [4, 800]) {
      const ringOf = (r: number, level?: 0 | 1) => ({
        pts: Array.from({ length: corners }, (_, i) => ({
          ...polar(at(0, 0), r, (i * 2 * Math.PI) / corners),
          bulge: 0,
        })),
        closed: true,
        level,
      })
      const loops = [ringOf(20), ringOf(100, 0), ringOf(50, 1)]
      const fill = { ...makeHatch(loops, { solid: true }), islands }
      const index = indexOf(makeLine(at(30, -5), at(30, 5)), fill)
      const found = [at(40, 0), at(30.5, 0), at(0, 0), at(70, 0)].map(
        (p) => pickEntity(index, p, 1)?.type,
      )
      expect(found).toEqual([...expected, 'HATCH'])
    }
  })

  test('reaches exactly as far as its tolerance', () => {
    const index = indexOf(makeLine(at(0, 0), at(10, 0)))
    expect(pickEntity(index, at(5, 2), 2)).not.toBeNull()
    expect(pickEntity(index, at(5, 2.001), 2)).toBeNull()
  })

  test('passes over locked layers and excluded ids when asked to', () => {
    const index = indexOf(makeLine(at(0, 0), at(10, 0), { layer: 'LOCKED' }))
    const { id } = index.doc.entities[0]
    expect(pickEntity(index, at(5, 0), 1)).not.toBeNull()
    expect(pickEntity(index, at(5, 0), 1, { skipLocked: true })).toBeNull()
    expect(pickEntity(index, at(5, 0), 1, { exclude: new Set([id]) })).toBeNull()
  })

  test('finds a wide polyline and a donut where they are seen', () => {
    const corner = [at(0, 0), at(20, 0), at(20, 20)].map((p) => ({ ...p, bulge: 0 }))
    const donut = [at(38, 0), at(42, 0)].map((p) => ({ ...p, bulge: 1 }))
    const index = indexOf(
      { ...makePolyline(corner), width: 4 },
      { ...makePolyline(donut, true), width: 2 },
    )
    const found = ([x, y]: number[]) => pickEntity(index, at(x, y), 0.1)?.id ?? null
    expect(
      [
        [10, 1.9],
        [21.9, -1.9],
        [-1, 0],
        [10, 2.2],
      ].map(found),
    ).toEqual([1, 1, null, null])
    expect(
      [
        [40, 2.9],
        [40, 0.8],
        [43.2, 0],
      ].map(found),
    ).toEqual([2, null, null])
  })

  test('finds the line on an area, not one under it', () => {
    const thin = (y: number) => makeLine(at(0, y), at(20, y))
    const band = (width: number) => ({ ...makePolyline([at(0, 0), at(20, 0)]), width })
    const fill = makeHatch([{ pts: makeRect(at(0, 20), at(20, 30)).vertices, closed: true }])
    const index = indexOf(thin(-3), thin(23), band(10), fill, thin(3), thin(27))
    const found = (y: number) => pickEntity(index, at(10, y), 1)?.id
    expect([3.5, 1.5, -3.5].map(found)).toEqual([5, 3, 3])
    expect([26.5, 25, 23.5].map(found)).toEqual([6, 4, 4])
    // Beside a narrow band, which is nearer.
    const narrow = indexOf(band(0.4), thin(0.5))
    expect(pickEntity(narrow, at(10, 0.15), 1)?.id).toBe(1)
  })

  test('takes a hatch by the lines of its pattern, where nothing else is', () => {
    const room = makeRect(at(0, 0), at(100, 60))
    const dashes = { pattern: 'DASH', solid: false }
    const fill = makeHatch([{ pts: room.vertices, closed: true }], dashes)
    const index = indexOf(fill, room, makeLine(at(0, 32), at(100, 32)))
    const found = (x: number, y: number) =>
      pickEntity(index, at(x, y), 0.4, { byPattern: true })?.id
    // A dash is 3.175 long, a gap half of it, and the lines lie 3.175 apart.
    expect([found(1, 3.2), found(4, 3.175), found(1, 4.7), found(1, -3.175)]).toEqual([
      1,
      undefined,
      undefined,
      undefined,
    ])
    expect([found(1, 31.75), found(50, 0)]).toEqual([3, 2])
    // An area is measured by the lines around the point.
    expect(pickEntity(index, at(1, 3.2), 0.4)).toBeNull()
    addBlock(index.doc, 'ROOM', at(0, 0), [fill])
    const placed = addEntity(index.doc, makeInsert('ROOM', at(0, 100), { sx: 2, sy: 2 }))
    index.update([placed.id])
    expect([found(2, 106.4), found(2, 104)]).toEqual([placed.id, undefined])
  })

  test('finds a text where its attachment puts it', () => {
    const index = indexOf(makeMText(at(0, 0), 1, 'Hall', { attach: 9 }))
    expect(pickEntity(index, at(-1, 0.5), 0.1)).toBe(index.doc.entities[0])
    expect(pickEntity(index, at(1, -0.5), 0.1)).toBeNull()
    expect(selectInBox(index, box(-4, -1, 0, 2), false)).toHaveLength(1)
  })

  test('finds a paragraph by each of its lines, not by the room that its codes take', () => {
    const codes = '{\\fArial|b0|i0|c0|p34;'
    const text = makeMText(at(0, 0), 1, `${codes}one two three four}`, { width: 6 })
    const index = indexOf(text, makeMText(at(0, 20), 1, `${codes}Hall}`))
    expect(pickEntity(index, at(1, -2), 0.1)).toBe(text)
    expect(pickEntity(index, at(1, -5), 0.1)).toBeNull()
    expect(pickEntity(index, at(5, 19.5), 0.1)).toBeNull()
  })

  test('finds an INSERT by its outline, and one of text alone by the text', () => {
    const index = indexOf(makeInsert('TAG', at(0, 0)), makeInsert('BOX', at(50, 0)))
    addBlock(index.doc, 'TAG', at(0, 0), [makeText(at(0, 0), 1, 'Hall')])
    addBlock(index.doc, 'BOX', at(0, 0), [makeCircle(at(0, 0), 10)])
    index.rebuild()
    const fresh = new SpatialIndex(index.doc)
    expect(pickEntity(fresh, at(1, 0.3), 0.1)).toBe(index.doc.entities[0])
    expect(pickEntity(fresh, at(60, 0), 0.1)).toBe(index.doc.entities[1])
    expect(pickEntity(fresh, at(50, 0), 0.1)).toBeNull()
  })

  test('finds an INSERT by the colours that it shows, where no line is meant', () => {
    const ring = (from: number, to: number) => {
      return { pts: makeRect(at(from, from), at(to, to)).vertices, closed: true }
    }
    const dot = {
      ...makePolyline(
        [
          { ...at(7, 5), bulge: 1 },
          { ...at(5, 5), bulge: 1 },
        ],
        true,
      ),
      width: 2,
    }
    const clip = { pts: [at(0, 0), at(3, 10)], inverted: false, showFrame: false }
    const { doc } = indexOf(makeHatch([ring(0, 40)]))
    addBlock(doc, 'FRAME', at(0, 0), [makeHatch([ring(0, 10), ring(3, 8)]), dot])
    addBlock(doc, 'ROOM', at(0, 0), [makeInsert('FRAME', at(0, 0), { rot: 90 })])
    const [floor] = doc.entities
    const frame = addEntity(doc, makeInsert('FRAME', at(0, 0)))
    const room = addEntity(doc, makeInsert('ROOM', at(30, 10), { sx: 2, sy: 2 }))
    const cut = addEntity(doc, { ...makeInsert('FRAME', at(50, 0), { cols: 2, colSp: 10 }), clip })
    // It holds itself.
    addEntity(doc, { ...makeInsert('ROOM', at(0, 0)), clip }, doc.blocks.get('ROOM')?.entities)
    const [hidden, seen] = [at(71, 2), at(71, 9)].map((p) => makeLine(p, at(79, p.y)))
    addEntity(doc, hidden)
    const covering = addEntity(doc, makeInsert('FRAME', at(70, 0)))
    addEntity(doc, seen)
    const index = new SpatialIndex(doc)
    const cases: [p: Point, Entity | null][] = [
      [at(75, 2), covering],
      [at(75, 9.05), seen],
      [at(1, 5), frame],
      [at(6, 5), frame],
      [at(3.5, 7.5), floor],
      [at(12, 12), room],
      [at(51, 5), cut],
      [at(61, 5), cut],
      [at(59, 5), null],
    ]
    for (const [p, entity] of cases) expect(pickEntity(index, p, 0.1)).toBe(entity)
  })

  test('finds lines under what lies over them, and no colours, for work that needs lines', () => {
    const { vertices } = makeRect(at(0, 0), at(40, 40))
    const { doc } = indexOf(makePolyline(vertices, true), makeLine(at(0, 5), at(40, 5)))
    const [wall, pipe] = doc.entities
    const fill = makeHatch([{ pts: vertices, closed: true }])
    addBlock(doc, 'ROOM', at(0, 0), [fill])
    addEntity(doc, fill)
    addEntity(doc, { ...fill, type: 'SOLID', pts: [0, 1, 3, 2].map((i) => vertices[i]) } as Entity)
    addEntity(doc, makeInsert('ROOM', at(0.5, 0.5)))
    const [over, alone] = [at(4, 4), at(4, 20)].map((p) => addEntity(doc, makeText(p, 2, 'DN 50')))
    addBlock(doc, 'TAG', at(0, 0), [makeText(at(0, 0), 2, 'DN 50')])
    addEntity(doc, makeInsert('TAG', at(20, 4)))
    addEntity(doc, makePoint(at(30, 5)))
    const index = new SpatialIndex(doc)
    const found = (x: number, y: number) => pickEntity(index, at(x, y), 0.3, { onlyByLines: true })
    expect(pickEntity(index, at(5, 5.2), 0.3)).toBe(over)
    for (const x of [5, 22, 30]) expect(found(x, 5.2)).toBe(pipe)
    expect(found(0, 30)).toBe(wall)
    expect(found(5, 21)).toBe(alone)
    expect(found(30, 20)).toBeNull()
  })

  test('finds a reference that is missing by the path that it shows', () => {
    const { doc } = indexOf()
    addBlock(doc, 'PLAN').xref = { path: 'plans/ground.dwg', status: 'notfound' }
    const plan = addEntity(doc, makeInsert('PLAN', at(100, 0), { sx: 9, sy: 9, rot: 90 }))
    const index = new SpatialIndex(doc)
    expect(pickEntity(index, at(110, 1), 0.1)).toBe(plan)
    expect(pickEntity(index, at(99, 20), 0.1)).toBeNull()
    expect(selectInBox(index, box(99, -2, 200, 9), false)).toEqual([plan.id])
  })

  test('finds what is made of others by the text that it shows', () => {
    const { doc } = indexOf()
    const number = createDimension(doc, {
      kind: 'aligned',
      p1: at(0, 0),
      p2: at(40, 0),
      at: at(20, 8),
    })
    const tag = makeText(at(0, 20), 2, 'T30')
    addBlock(doc, 'DOOR', at(0, 0), [makeLine(at(0, 0), at(9, 0)), tag])
    const door = addEntity(doc, makeInsert('DOOR', at(80, 0), { rot: 90 }))
    const index = new SpatialIndex(doc)
    for (const [x, y, found] of [
      [20, 10, number],
      [30, 10, null],
      [59, 2, door],
    ] as const) {
      expect(pickEntity(index, at(x, y), 0.1)).toBe(found)
      const dragged = box(x - 0.1, y - 0.1, x + 0.1, y + 0.1)
      expect(selectInBox(index, dragged, true)).toEqual(found ? [found.id] : [])
      expect(selectInTurnedBox(index, dragged, 1e-9, true)).toEqual(found ? [found.id] : [])
      expect(selectInBox(index, dragged, false)).toEqual([])
      // Begun beside the text and ended in it.
      expect(selectInBox(index, { ...dragged, minx: x - 3 }, true)).toEqual(found ? [found.id] : [])
    }
  })

  test('finds each of very many lines and texts in nested blocks', () => {
    const doc = newDocument()
    addBlock(doc, 'B0', at(0, 0), [makeLine(at(0, 0), at(0.5, 0)), makeText(at(0, 0.2), 0.1, 'A')])
    for (let level = 1; level <= 5; level++) {
      const row = Array.from({ length: 10 }, (_, i) => {
        const far = i * 10 ** Math.floor((level - 1) / 2)
        return makeInsert(`B${level - 1}`, level % 2 ? at(far, 0) : at(0, far))
      })
      addBlock(doc, `B${level}`, at(0, 0), row)
    }
    const nest = addEntity(doc, makeInsert('B5', at(100, 0), { rot: 90 }))
    const index = new SpatialIndex(doc)
    const found = (x: number, y: number) => {
      const p = at(100 - y, x)
      const dragged = box(p.x - 0.01, p.y - 0.01, p.x + 0.01, p.y + 0.01)
      return [pickEntity(index, p, 0.01) === nest, selectInBox(index, dragged, true).length === 1]
    }
    expect(found(987.25, 56)).toEqual([true, true])
    expect(found(987.05, 56.25)).toEqual([true, true])
    expect(found(987.75, 56)).toEqual([false, false])
    expect(pickEntity(index, at(50, 500), 40)).toBe(nest)
  })

  test('finds the last block of an array of a million', () => {
    const doc = newDocument()
    addBlock(doc, 'B', at(0, 0), [makeLine(at(0, 0), at(0.5, 0))])
    const size = { cols: 1000, rows: 1000, colSp: -1, rowSp: 2 }
    const array = addEntity(doc, makeInsert('B', at(0, 0), { ...size, rot: 90 }))
    const index = new SpatialIndex(doc)
    expect(pickEntity(index, at(-1998, -998.75), 0.01)).toBe(array)
    expect(pickEntity(index, at(-1998, -998.25), 0.01)).toBeNull()
    const onTurnedView = (x: number, y: number) =>
      selectInTurnedBox(index, box(y - 0.01, -x - 0.01, y + 0.01, -x + 0.01), -Math.PI / 2, true)
    expect(onTurnedView(-1998, -998.75)).toEqual([array.id])
    expect(onTurnedView(-1998, -998.25)).toEqual([])
  })

  test('passes over what a block hides, until it shows', () => {
    const { doc } = indexOf()
    const layer = addLayer(doc, { name: 'OFF', visible: false })
    addBlock(doc, 'DOOR', at(0, 0), [
      makeLine(at(0, 0), at(9, 0)),
      makeLine(at(0, 5), at(9, 5), { layer: 'OFF' }),
      { ...makeLine(at(0, 50), at(9, 50)), invisible: true },
    ])
    const attribs = [makeText(at(0, 90), 2, 'Door T30', { layer: 'OFF' })]
    const door = addEntity(doc, { ...makeInsert('DOOR', at(0, 0)), attribs })
    const index = new SpatialIndex(doc)
    const found = () => [0, 5, 50, 91].map((y) => pickEntity(index, at(5, y), 0.1) === door)
    expect(found()).toEqual([true, false, false, false])
    expect(findSnap(index, at(9, 5), 0.1)).toBeNull()
    expect(selectInBox(index, box(-1, -1, 10, 1), false)).toEqual([door.id])
    expect(selectInBox(index, box(-1, 4, 10, 51), true)).toEqual([])
    layer.visible = true
    index.rebuild()
    expect(found()).toEqual([true, true, false, true])
    expect(selectInBox(index, box(-1, -1, 10, 1), false)).toEqual([])
  })

  test('follows the arcs of a polyline of many vertices', () => {
    const vertices = Array.from({ length: 101 }, (_, i) => ({ x: i * 10, y: 0, bulge: -1 }))
    const index = indexOf(makePolyline(vertices))
    expect(pickEntity(index, at(505, 5), 1e-6)).not.toBeNull()
    expect(pickEntity(index, at(505, 0), 1)).toBeNull()
  })
})

describe('a box', () => {
  const entities = () => [
    makeLine(at(0, 0), at(10, 10)),
    makeCircle(at(50, 50), 30),
    makeText(at(20, 0), 2, 'Text'),
    makeXline('XLINE', at(0, 200), at(1, 0))!,
    makeXline('RAY', at(0, 100), at(1, 0))!,
  ]

  test.each<[string, Parameters<typeof box>, number[], number[]]>([
    ['on the edges of a line', [0, 0, 10, 10], [1], [1]],
    ['that only the line’s box touches', [8, 0, 10, 2], [], []],
    ['inside the circle', [45, 45, 55, 55], [], []],
    ['across the circle', [45, 45, 85, 55], [], [2]],
    ['on a part of the text', [21, 0, 21.5, 1], [], [3]],
    ['across both endless lines', [5, 90, 6, 210], [], [4, 5]],
    ['behind the ray', [-6, 90, -5, 110], [], []],
    ['without width', [5, -1, 5, 11], [], [1]],
  ])('%s', (_, corners, window, crossing) => {
    const index = indexOf(...entities())
    const taken = (isCrossing: boolean) =>
      selectInBox(index, box(...corners), isCrossing).sort((a, b) => a - b)
    expect(taken(false)).toEqual(window)
    expect(taken(true)).toEqual(crossing)
    expect(showsAnythingIn(index, box(...corners))).toBe(crossing.length > 0)
  })

  test('turned with the view holds a line that runs straight across the screen', () => {
    const index = indexOf(makeLine(at(0, 0), at(10, 10)), makeLine(at(0, 3), at(3, 0)))
    const length = Math.hypot(10, 10)
    const window = box(-0.1, -0.1, length + 0.1, 0.1)
    expect(selectInTurnedBox(index, window, -Math.PI / 4, false)).toEqual([1])
    expect(selectInTurnedBox(index, window, -Math.PI / 4, true).sort()).toEqual([1, 2])
  })
})

test('erasing much of a drawing is quick, also when a stray object far away has it lie in one cell', () => {
  const index = indexOf(
    makeLine(at(1e9, 1e9), at(1e9 + 1, 1e9)),
    ...Array.from({ length: 100_000 }, (_, i) => makeLine(at(i % 300, i / 300), at(i % 300, 0))),
  )
  const { doc } = index
  const scene = buildScene(doc)
  const erased = doc.entities.splice(50_000).map(({ id }) => id)
  const started = process.cpuUsage()
  index.update(erased)
  updateScene(scene, erased)
  // One by one it takes ten.
  expect(process.cpuUsage(started).user).toBeLessThan(3_000_000)

  expect(index.query(box(-1, -1, 301, 400))).toHaveLength(49_999)
  expect(visibleItems(scene, -1, -1, 301, 400)).toHaveLength(49_999)
})

test('a stray object far away is found, and leaves the cells as small as the others need them', () => {
  const tick = (x: number, y: number) => makeLine(at(x, y), at(x + 0.5, y))
  const ticks = Array.from({ length: 1000 }, (_, i) => tick(i % 32, Math.floor(i / 32)))
  const index = indexOf(tick(1e6, -1e6), ...ticks)
  expect(index.cellSize).toBeLessThan(5)
  expect(index.query(box(9e5, -2e6, 2e6, 0))).toEqual([index.doc.entities[0]])
  expect(index.query(box(4.1, 4.5, 5.4, 5.5))).toEqual([ticks[164], ticks[165]])
  expect(index.query(INF_BOX)).toHaveLength(1001)
})

test('the curve of a road is found where it is drawn, in a block too', () => {
  const road = makeArc(at(2000, 0), 2000, 178, 182)
  const { x, y } = at(2000 - 2000 * Math.cos(Math.PI / 180), 2000 * Math.sin(Math.PI / 180))
  const across = (dx: number) => box(x + dx - 0.1, y - 0.1, x + dx + 0.1, y + 0.1)
  const index = indexOf(road)
  expect(selectInBox(index, across(0), true)).toEqual([road.id])
  expect(selectInBox(index, across(0.3), true)).toEqual([])

  const doc = newDocument()
  addBlock(doc, 'ROAD', at(0, 0), [road])
  const insert = addEntity(doc, makeInsert('ROAD', at(0, 0), { sx: 1000, sy: 1000 }))
  const plan = new SpatialIndex(doc)
  expect(pickEntity(plan, at(1000 * x, 1000 * y), 100)).toBe(insert)
  expect(pickEntity(plan, at(1000 * x + 300, 1000 * y), 100)).toBeNull()
})
