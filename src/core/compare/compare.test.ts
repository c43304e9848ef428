import { expect, test } from 'vitest'
import { parseDxf } from '../dxf/read/readDxf.ts'
import { writeDxf } from '../dxf/write/writeDxf.ts'
import { eraseEntities, explodeEntities, setEntityProps } from '../edit/editCommands.ts'
import { moveEntities, rotateEntities } from '../edit/transformCommands.ts'
import { splineFromFit } from '../geometry/curves/splineFromFit.ts'
import { compose, rotation, translation } from '../geometry/matrix.ts'
import { addBlock, addEntity, addLayer, addTextStyle, newDocument } from '../model/document.ts'
import {
  makeCircle,
  makeDimension,
  makeHatch,
  makeInsert,
  makeLine,
  makeMText,
  makePoint,
  makePolyline,
  makeRect,
  makeSolid,
  makeText,
} from '../model/entities.ts'
import { Session } from '../model/session.ts'
import type { Document, Entity, Matrix, Point, SplineEntity } from '../model/types.ts'
import { placed } from './alignment/moving.ts'
import { compareChangeRows } from './changeList.ts'
import { type CompareOptions, compareDocs } from './compare.ts'
import { buildCompareDoc } from './drawing/compareDrawing.ts'
import { usualTolerance } from './features.ts'
import type { CompareResult } from './result.ts'

const at = (x: number, y: number): Point => ({ x, y })

function drawing(...entities: Entity[]): Document {
  const doc = newDocument()
  doc.units = 4
  for (const entity of entities) addEntity(doc, entity)
  return doc
}

/** A plan in millimetres without two equal walls, far from the origin as surveyed ones are. */
function plan(): Document {
  const doc = drawing()
  addLayer(doc, { name: 'DOORS', color: 3 })
  addBlock(doc, 'DOOR', at(0, 0), [
    makeLine(at(0, 0), at(900, 0), { color: 0 }),
    makeLine(at(0, 0), at(0, 900)),
  ])
  const corner = at(4_500_000, 5_400_000)
  const place = (i: number, dx = 0, dy = 0) =>
    at(corner.x + (i % 8) * 5000 + dx, corner.y + Math.floor(i / 8) * 7000 + dy)
  for (let i = 0; i < 64; i++) {
    addEntity(doc, makeLine(place(i), place(i, 1000 + 37 * i, 11 * i)))
    addEntity(doc, makeText(place(i, 300, 3000), 200, `Room ${i}`))
    if (i % 8 === 0) addEntity(doc, makeInsert('DOOR', place(i, 200, 4500), { layer: 'DOORS' }))
  }
  addEntity(doc, makeRect(place(3, 0, 5000), place(3, 800, 5900)))
  const arc = { type: 'arc', c: place(5, 0, 5500), r: 400, a0: 0, a1: 360, ccw: true } as const
  const look = { solid: false, pattern: 'ANSI31', scale: 20, angle: 0 }
  addEntity(doc, makeHatch([{ segs: [arc], closed: true }], look))
  const unpictured = makeDimension('*D1', { p: place(6, 500, 5000) })
  unpictured.def = { kind: 'aligned', p1: place(6), p2: place(6, 900), at: place(6, 0, 5000) }
  addEntity(doc, unpictured)
  return doc
}

const summary = ({ added, removed, changedGeometry, changedProps, same }: CompareResult) => [
  `+${added.length}`,
  `-${removed.length}`,
  `~${changedGeometry.length}`,
  `p${changedProps.length}`,
  `=${same.length}`,
]

test.each([
  ['where it was', translation(0, 0)],
  ['moved', translation(1234.56, -98_765.4)],
  ['turned by a quarter and moved', compose(translation(77.7, 0.1), rotation(Math.PI / 2))],
])('exactly what was done to a drawing is found, the revision being %s', (_, shift: Matrix) => {
  const [a, b] = [plan(), plan()]
  const session = new Session(b)
  const [lines, texts, doors] = (['LINE', 'TEXT', 'INSERT'] as const).map((type) =>
    b.entities.filter((e) => e.type === type),
  )
  const rectangle = b.entities.find(({ type }) => type === 'LWPOLYLINE') as Entity
  moveEntities(session, [lines[3].id], 250, 0)
  setEntityProps(session, [lines[9].id], { color: 1 })
  setEntityProps(session, [lines[14].id], { layer: 'NEW' })
  rotateEntities(session, [lines[20].id], (lines[20] as ReturnType<typeof makeLine>).p1, 0.5)
  eraseEntities(session, [lines[26].id, texts[30].id])
  session.transact('Text', (tx) => tx.replace({ ...texts[5], text: 'Kitchen' } as Entity))
  session.transact('Add', (tx) => tx.add(makeCircle((lines[40] as { p2: Point }).p2, 77)))
  explodeEntities(session, [doors[1].id])
  explodeEntities(session, [rectangle.id])
  moveEntities(session, [doors[3].id], 0, 100)
  b.entities = b.entities.map((e) => placed(e, shift) as Entity)

  const result = compareDocs(a, b, { tol: 1, align: 'auto' })
  // The rectangle is four lines now, a door has two parts, and a door taken apart looks the same.
  expect(summary(result)).toEqual(['+5', '-3', '~5', 'p2', '=137'])
  expect(result.changedProps.map(({ props }) => props)).toEqual([['color'], ['layer']])
  const rows = compareChangeRows(a, b, result)
  expect(rows).toHaveLength(13)
  expect(rows.map(([, , , , , , details]) => details)).toContainEqual(
    expect.stringContaining('text "Room 5" → "Kitchen"'),
  )
  expect(result.offset.m[4]).toBeCloseTo(shift[4], 3)
})

test('objects that can not be moved are left out on both sides, and counted', () => {
  const proxy = (): Entity => ({
    ...makeCircle(at(0, 0), 1),
    type: 'PROXY',
    name: 'WALL',
    parts: [makeCircle(at(0, 0), 1)],
  })
  const a = drawing(makeCircle(at(0, 0), 5), proxy())
  const b = drawing(makeCircle(at(10, 0), 5), proxy())
  const moved = compareDocs(a, b, { dx: 10 })
  expect([summary(moved), moved.leftOut]).toEqual([['+0', '-0', '~0', 'p0', '=1'], 2])
  expect(compareDocs(a, a).same).toHaveLength(2)
})

test('a drawing saved by a release without transparency is the same', () => {
  const saved = (line: Entity) => {
    const doc = drawing(makeInsert('B', at(5, 5)))
    addBlock(doc, 'B', at(0, 0), [line])
    return doc
  }
  const line = makeLine(at(0, 0), at(9, 0))
  const result = compareDocs(saved(line), saved({ ...line, alpha: -2 }))
  expect(summary(result)).toEqual(['+0', '-0', '~0', 'p0', '=1'])
})

test('a hatch is the same before and after its drawing is saved', () => {
  const ring = { pts: makeRect(at(0, 0), at(90, 70)).vertices, closed: true }
  const look = { solid: false, pattern: 'ANSI31', scale: 2.5, angle: 30 }
  const drawn = drawing(makeHatch([ring], look))
  const saved = parseDxf(writeDxf(drawn))
  expect(summary(compareDocs(drawn, saved))).toEqual(['+0', '-0', '~0', 'p0', '=1'])
  const denser = drawing(makeHatch([ring], { ...look, scale: 1 }))
  expect(summary(compareDocs(denser, saved))).toEqual(['+0', '-0', '~1', 'p0', '=0'])
})

test('a text is the same when only the name of its style is another', () => {
  const [a, b, other] = ['STYLE30', 'STYLE31', 'STYLE31'].map((style) =>
    drawing(makeText(at(0, 0), 5, 'Room', { style })),
  )
  addTextStyle(a, { name: 'STYLE30', font: 'Courier' })
  // Its height and width are for new texts.
  addTextStyle(b, { name: 'STYLE31', font: 'Courier', height: 3, widthFactor: 2 })
  const standard = drawing(makeText(at(0, 0), 5, 'Room'))
  for (const doc of [b, standard]) addTextStyle(doc, { name: 'STANDARD', font: 'Courier' })
  addTextStyle(other, { name: 'STYLE31', font: 'Times' })
  for (const [earlier, later] of [
    [a, b],
    [a, standard],
    [standard, b],
    [drawing(makeText(at(0, 0), 5, 'Room')), standard],
  ]) {
    expect(summary(compareDocs(earlier, later))).toEqual(['+0', '-0', '~0', 'p0', '=1'])
  }
  expect(summary(compareDocs(a, other))).toEqual(['+0', '-0', '~1', 'p0', '=0'])
})

test('a text whose style is missing is the same after its drawing is saved', () => {
  const drawn = drawing(makeText(at(0, 0), 5, 'Room', { style: 'GONE' }))
  const saved = parseDxf(writeDxf(drawn))
  expect(summary(compareDocs(drawn, saved))).toEqual(['+0', '-0', '~0', 'p0', '=1'])
  addTextStyle(saved, { name: 'GONE', font: 'Courier' })
  expect(summary(compareDocs(drawn, saved))).toEqual(['+0', '-0', '~1', 'p0', '=0'])
})

test('a text is told as moved where another program gave the standard style another font', () => {
  const [a, b] = [0, 300].map((x) => drawing(makeText(at(x, 0), 5, 'Room')))
  addTextStyle(b, { name: 'STANDARD', font: 'Times' })
  const rows = compareChangeRows(a, b, compareDocs(a, b, { moveRadius: 500 }))
  expect(rows.map((row) => row[6])).toEqual(['moved 300, 0'])
})

test('an answer to a review markup does not change its shape', () => {
  const marked = (status: string): Entity => ({
    ...makeCircle(at(0, 0), 5),
    xdata: { KELVANE_MARKUP: [[1000, `status=${status}`]] },
  })
  const result = compareDocs(drawing(marked('Open')), drawing(marked('Closed')))
  expect(summary(result)).toEqual(['+0', '-0', '~0', 'p0', '=1'])
})

const passing = [at(0, 0), at(30, 40), at(80, 20), at(120, 90)]
const curve = splineFromFit(passing, false)
const spline = (fields: Partial<SplineEntity>): Entity => ({
  ...makeCircle(at(0, 0), 1),
  ...{ type: 'SPLINE', degree: 3, ctrl: [], knots: [], weights: null, fit: [], closed: false },
  ...(fields as object),
})
const controls = { ctrl: curve?.ctrl, knots: curve?.knots }
const multiline = (styleH: string): Entity => ({
  ...makeCircle(at(0, 0), 1),
  ...{ type: 'MLINE', styleH, styleName: 'WALL', scale: 1, just: 0, flags: 1 },
  ...{ start: at(0, 0), verts: [] },
})
const tag = (flags: number, prompt = 'Which?') =>
  Object.assign(makeText(at(0, 0), 5, 'NO'), { attdef: { tag: 'NO', prompt, default: '', flags } })
const cell = (text: string, x: number) => makeMText(at(x, 94), 6, text, { attach: 5, width: 90 })
const table = (text: string, x = 50) => {
  const made = drawing(makeInsert('*T1', at(0, 0)))
  addBlock(made, '*T1', at(0, 0), [makeLine(at(0, 80), at(100, 80)), cell(text, x)])
  return made
}
const dimension = (length: number, ...points: Entity[]) => {
  const made = drawing(makeDimension('*D1', { p: at(0, 0) }))
  addBlock(made, '*D1', at(0, 0), [makeLine(at(0, 0), at(length, 0)), ...points])
  return made
}
const dynamic = (width: number) => {
  const made = drawing(makeInsert('*U1', at(0, 0)))
  addBlock(made, '*U1', at(0, 0), [{ ...makePolyline([at(0, 0), at(100, 0)], false), width }])
  return made
}
const photo = (u: Point, v: Point) =>
  drawing({
    ...makePoint(at(0, 0)),
    ...{ type: 'IMAGE', u, v, size: at(200, 100), clip: { on: false, type: 1, pts: [] } },
    ...{ flags: 3, brightness: 50, contrast: 50, fade: 0, def: null, path: 'site.png' },
  })
const picture = drawing(makeInsert('*T01', at(0, 0)))
addBlock(picture, '*T01', at(0, 0), [
  makeLine(at(0, 80), at(100, 80)),
  makeText(at(41, 91), 6, 'Door'),
])

test.each<[string, Document, Document, Document]>([
  [
    'the name of a style in other letters',
    drawing(makeText(at(0, 0), 5, 'Room', { style: 'Notes' })),
    drawing(makeText(at(0, 0), 5, 'Room', { style: 'NOTES' })),
    drawing(makeText(at(0, 0), 5, 'Rooms', { style: 'NOTES' })),
  ],
  [
    'a spline by the points that it passes through',
    drawing(spline({ fit: passing })),
    drawing(spline(controls)),
    drawing(spline({ ...controls, ctrl: curve?.ctrl.with(2, at(60, 60)) })),
  ],
  [
    'a spline without its directions at the ends',
    drawing(spline({ fit: passing })),
    drawing(spline({ ...controls, ctrl: curve?.ctrl.with(1, at(3, 30)), fit: passing })),
    drawing(spline({ ...controls, ctrl: curve?.ctrl.with(1, at(3, 30)), fit: passing.slice(1) })),
  ],
  [
    'what another program made of the same points of a spline',
    drawing(spline({ ...controls, fit: passing })),
    drawing(spline({ ...controls, ctrl: curve?.ctrl.with(2, at(60, 60)), fit: passing })),
    drawing(
      spline({
        ...controls,
        ctrl: curve?.ctrl.with(4, at(99, 90)),
        fit: passing,
        endTan: at(1, 0),
      }),
    ),
  ],
  [
    'the style of a multiline under another handle',
    drawing(multiline('1A')),
    drawing(multiline('2B')),
    drawing({ ...multiline('1A'), scale: 2 } as Entity),
  ],
  [
    'an attribute definition as invisible',
    drawing(tag(1)),
    drawing(tag(0)),
    drawing(tag(0, 'Where?')),
  ],
  [
    'a filled triangle by its corners in another order',
    drawing(makeSolid([at(0, 0), at(9, 2), at(9, -2), at(9, -2)])),
    drawing(makeSolid([at(9, -2), at(9, 2), at(0, 0), at(0, 0)])),
    drawing(makeSolid([at(9, -2), at(9, 2), at(2, 0), at(2, 0)])),
  ],
  [
    'a filled rectangle from another corner',
    drawing(makeSolid([at(0, 0), at(9, 0), at(0, 5), at(9, 5)])),
    drawing(makeSolid([at(9, 0), at(9, 5), at(0, 0), at(0, 5)])),
    drawing(makeSolid([at(0, 0), at(9, 0), at(9, 5), at(0, 5)])),
  ],
  [
    'a dimension without the points that it measures',
    dimension(50, makePoint(at(50, 30))),
    dimension(50),
    dimension(60),
  ],
  ['a wide line in a dynamic block', dynamic(2), dynamic(2), dynamic(9)],
  ['a table as a picture', picture, table('Door'), table('Gate')],
  [
    'rounding in the pixels of an image',
    photo(at(0.2, 0), at(0, 0.2)),
    photo(at(0.2, 1e-9), at(-1e-9, 0.2)),
    photo(at(0.2, 0.05), at(-0.05, 0.2)),
  ],
  [
    'transparency left by block after exploding one',
    drawing(makeCircle(at(0, 0), 5)),
    drawing({ ...makeCircle(at(0, 0), 5), alpha: -2 }),
    drawing({ ...makeCircle(at(0, 0), 5), alpha: 127 }),
  ],
  ['where a text starts in its cell', picture, table('Door'), table('Door', 150)],
])('%s is no change, another content is', (_, a, b, changed) => {
  const differs = (later: Document) => {
    const { added, removed, changed: pairs } = compareDocs(a, later, { tol: 1 })
    return added.length + removed.length + pairs.length > 0
  }
  expect([differs(b), differs(changed)]).toEqual([false, true])
})

test('an object of another program is compared by its picture, not by what a file calls it', () => {
  const wall = (name: string, length: number): Entity => {
    const { p1, p2, ...head } = makeLine(at(0, 0), at(0, 0))
    return { ...head, type: 'PROXY', name, parts: [makeLine(at(0, 0), at(length, 0))] }
  }
  const compared = (length: number) =>
    compareDocs(drawing(wall('WALL', 900)), drawing(wall('ACAD_PROXY_ENTITY', length)))
  expect([compared(900), compared(950)].map(({ same }) => same.length)).toEqual([1, 0])
})

test('an embedded object is the same however its file cuts it into lines, and moved with its frame', () => {
  const frame = (x: number, content: string, lineLength: number): Document => {
    const [p1, p2] = [at(x, 20), at(x + 30, 0)]
    const header = new DataView(new ArrayBuffer(128))
    header.setUint16(0, 0x8055)
    for (const [i, value] of [p1.x, p1.y, 0, p2.x, p1.y, 0, p2.x, p2.y].entries()) {
      header.setFloat64(2 + 8 * i, value, true)
    }
    const digits = Buffer.from(header.buffer).toString('hex') + content
    const data = digits.match(new RegExp(`.{1,${lineLength}}`, 'g')) ?? []
    const { p1: _, p2: __, ...head } = makeLine(p1, p2)
    const own = { type: 'OLE2FRAME', version: 2, desc: 'OLE', kind: 2, tile: 0 } as const
    return drawing({ ...head, ...own, p1, p2, data })
  }
  const a = frame(0, 'D0CF11E0', 64)
  const changes = (b: Document) =>
    compareChangeRows(a, b, compareDocs(a, b, { moveRadius: 99 })).map((row) => row.at(-1))
  expect(changes(frame(0, 'D0CF11E0', 254))).toEqual([])
  expect(changes(frame(70, 'D0CF11E0', 254))).toEqual(['moved 70, 0'])
  expect(changes(frame(0, 'D0CF11E1', 64))).toEqual(['shape changed'])
})

test('objects shorter than the tolerance keep their own twins', () => {
  const coast = (dx: number) =>
    drawing(
      ...Array.from({ length: 60 }, (_, i) =>
        makeLine(at(dx + i / 3, Math.sin(i)), at(dx + (i + 1) / 3, Math.sin(i + 1))),
      ),
    )
  expect(summary(compareDocs(coast(0), coast(7.1), { tol: 1, dx: 7.1 }))[4]).toBe('=60')
})

test('another clip of a block is a change, and the block is still drawn as one', () => {
  const doc = (right: number, inverted = false) => {
    const pts = [at(0, 0), at(right, 5)]
    const insert = { ...makeInsert('B', at(50, 50)), clip: { pts, inverted, showFrame: false } }
    const made = drawing(insert)
    addBlock(made, 'B', at(0, 0), [makeLine(at(0, 0), at(9, 9))])
    return made
  }
  expect(summary(compareDocs(doc(4), doc(4)))).toEqual(['+0', '-0', '~0', 'p0', '=2'])
  expect(summary(compareDocs(doc(4), doc(4, true)))).toEqual(['+0', '-0', '~1', 'p0', '=1'])
  const [a, b] = [doc(4), doc(6)]
  const result = compareDocs(a, b)
  expect(compareChangeRows(a, b, result)).toMatchObject([
    [1, 'changed', '0', 'LWPOLYLINE', 53, 52.5, 'block clip'],
  ])
  const shown = buildCompareDoc(a, b, result).entities.slice(0, 3)
  expect(shown.map(({ type }) => type)).toEqual(['INSERT', 'LWPOLYLINE', 'LWPOLYLINE'])
})

test('a large block that moved by itself is one change, and what stayed is unchanged', () => {
  const doc = (x: number) => {
    const made = plan()
    const lines = Array.from({ length: 250 }, (_, i) =>
      makeLine(at(i, 0), at(i * 1.3, 900 + 7 * i)),
    )
    addBlock(made, 'STAIRS', at(0, 0), lines)
    addEntity(made, makeInsert('STAIRS', at(4_520_000 + x, 5_410_000)))
    return made
  }
  const [a, b] = [doc(0), doc(3000)]
  const { realigned, changed, added, removed, clusters } = compareDocs(a, b, {
    tol: 1,
    align: 'auto',
  })
  const groups = realigned.map(({ name, rel, pieces }) => [name, Math.round(rel.dx), pieces])
  // Either may count as the one that stayed; most objects decide.
  expect(groups).toEqual([['*Model_Space', -3000, 147]])
  expect([added, removed]).toEqual([[], []])
  expect(changed.every(({ why }) => why === 'moved with group')).toBe(true)
  expect(clusters).toMatchObject([{ moved: '*Model_Space', changed: 147 }])
})

test('equal lines that moved together are not mixed up, in a block, by themselves or among hundreds', () => {
  const doc = (x: number) => {
    const made = plan()
    const blades = (corner: Point) =>
      [0, 300, 600].map((left) =>
        makeLine(at(corner.x + left, corner.y), at(corner.x + left, corner.y + 400)),
      )
    addBlock(made, 'GRILLE', at(0, 0), [makeCircle(at(300, 200), 500), ...blades(at(0, 0))])
    addEntity(made, makeInsert('GRILLE', at(4_505_000 + x, 5_390_000)))
    for (const line of blades(at(4_525_000 + x, 5_390_000))) addEntity(made, line)
    // As close as the tolerance.
    for (let i = 0; i < 20; i++) {
      const foot = at(4_530_000 + x + i, 5_390_000)
      addEntity(made, makeLine(foot, at(foot.x, foot.y + 100)))
    }
    for (let i = 0; i < 400; i++) {
      const seat = at(4_500_000 + x + 600 * (i % 20), 5_370_000 + 600 * Math.floor(i / 20))
      addEntity(made, makeCircle(seat, 200))
    }
    // Far off, so that an object may have moved past all the others.
    addEntity(made, makePoint(at(-1e9, 0)))
    return made
  }
  const [a, b] = [doc(0), doc(250)]
  const rows = compareChangeRows(a, b, compareDocs(a, b, { tol: 1 }))
  expect(rows.map((row) => row[6])).toEqual(Array(427).fill('moved 250, 0'))
})

test('a line that is gone does not turn into the outline that it lay on', () => {
  const room = (right: number) =>
    makePolyline([at(0, 0), at(right, 0), at(right, 50), at(40, 50), at(40, 60), at(0, 60)], true)
  const a = drawing(room(100), makePolyline([at(40, 50), at(40, 60)]))
  const { removed } = compareDocs(a, drawing(room(105)), { tol: 1 })
  expect(removed).toEqual([a.entities[1]])
})

test('blocks that got another layer or number where they are have not moved', () => {
  const doc = (layer: string, ...numbers: string[]) => {
    const made = drawing(makeLine(at(5e6, 5e6), at(5e6, 5e6 + 1)))
    for (const [i, number] of numbers.entries()) {
      const seat = [makeCircle(at(0, 0), 200), makeLine(at(-200, 0), at(200, 0))]
      addBlock(made, number, at(0, 0), [...seat, makeText(at(0, 300), 100, number)])
      const place = at(600 * (i % 20), 600 * Math.floor(i / 20))
      addEntity(made, makeInsert(number, place, { layer }))
    }
    return made
  }
  const seats = Array(400).fill('A')
  const result = compareDocs(doc('0', ...seats), doc('NEW', ...seats), { tol: 1 })
  expect(summary(result)).toEqual(['+0', '-0', '~0', 'p1200', '=1'])
  const [a, b] = [doc('0', '1', '2'), doc('0', '2', '1')]
  const rows = compareChangeRows(a, b, compareDocs(a, b, { tol: 1 }))
  expect(rows.map((row) => row[6])).toEqual(['text "1" → "2"', 'text "2" → "1"'])
})

test('of a thousand equal objects in one place, each is found again in another colour', () => {
  const stack = (color: number) =>
    drawing(...Array.from({ length: 1000 }, () => makeCircle(at(0, 0), 5, { color })))
  expect(summary(compareDocs(stack(1), stack(3)))).toEqual(['+0', '-0', '~0', 'p1000', '=0'])
})

/** Twenty a row; `change` tells the number that each bears and how far it moved, or null for one that is gone. */
function seats(change: (i: number) => [number: number, dx: number, dy: number] | null): Document {
  const made = drawing(makePoint(at(0, 0)), makePoint(at(100_000, 100_000)))
  for (let i = 0; i < 400; i++) {
    const changed = change(i)
    if (!changed) continue
    const [number, dx, dy] = changed
    const seat = at(700 * (i % 20) + dx, 700 * Math.floor(i / 20) + dy)
    addEntity(made, makeCircle(seat, 200))
    addEntity(made, makeLine(seat, at(seat.x + 200, seat.y)))
    addEntity(made, makeText(at(seat.x, seat.y + 300), 100, `${1000 + number}`))
  }
  return made
}

test.each<[string, Parameters<typeof seats>[0], Record<string, number>]>([
  ['renumbered', (i) => [i + 1, 0, 0], { 'text "" → ""': 400 }],
  [
    'moved together but for some',
    (i) => (i % 80 === 3 ? null : i % 80 === 45 ? [i, 0, 350] : [i, 500, 0]),
    { '': 10, 'text ""': 5, 'moved 500, 0': 1170, 'moved 0, 350': 15 },
  ],
  [
    'moved row by row',
    (i) => [i, 400 + 10 * Math.floor(i / 20), 0],
    Object.fromEntries(Array.from({ length: 20 }, (_, row) => [`moved ${400 + 10 * row}, 0`, 60])),
  ],
  [
    'each moved a little by itself',
    (i) => [i, 2 + ((i * i) % 37), 2 + ((i * i * i) % 41)],
    { 'moved a little': 1200 },
  ],
])('equal seats that were %s are told so', (_, change, told) => {
  const [a, b] = [seats((i) => [i, 0, 0]), seats(change)]
  const counts: Record<string, number> = {}
  for (const row of compareChangeRows(a, b, compareDocs(a, b, { tol: 1 }))) {
    const words = String(row[6]).replace(/"\d+"/g, '""')
    const key = words.replace(/^moved \d\d?, \d\d?$/, 'moved a little')
    counts[key] = (counts[key] ?? 0) + 1
  }
  expect(counts).toEqual(told)
})

test('equal walls that each moved by little more than the tolerance did not change places', () => {
  const walls = (...moves: number[]) =>
    drawing(
      makePoint(at(80_000, 60_000)),
      ...moves.map((dy, i) => makeLine(at(0, 3400 * i + dy), at(5000, 3400 * i + dy))),
    )
  const [a, b] = [walls(0, 0, 0), walls(66, 64, 73)]
  const rows = compareChangeRows(a, b, compareDocs(a, b, { tol: 20 }))
  expect(rows.map((row) => row[6]).sort()).toEqual(['moved 0, 64', 'moved 0, 66', 'moved 0, 73'])
})

test.each([500, 510])(
  'a grille finer than the tolerance moved by %d as one, beside another thing',
  (dx) => {
    const doc = (moved: number, nearly: number) =>
      drawing(
        makePoint(at(80_000, 60_000)),
        makeCircle(at(nearly, 900), 40),
        ...[0, 8, 16, 24, 32, 40].map((x) => makeLine(at(x + moved, 0), at(x + moved, 500))),
      )
    const [a, b] = [doc(0, 0), doc(dx, dx - 3)]
    const rows = compareChangeRows(a, b, compareDocs(a, b, { tol: 20 }))
    expect(rows.map((row) => row[6])).toEqual([
      `moved ${dx - 3}, 0`,
      ...Array(6).fill(`moved ${dx}, 0`),
    ])
  },
)

test('texts closer than the tolerance that were reworded are not mixed up', () => {
  const legend = (...words: string[]) =>
    drawing(...words.map((word, i) => makeMText(at(0, -8 * i), 5, word, { width: 60 })))
  const a = legend('Door', 'Wall', 'Window')
  const b = legend('Door 900 wide', 'Wall of concrete', 'Window, see detail 4')
  const { changed } = compareDocs(a, b, { tol: 20 })
  const partners = a.entities.map((e) => changed.find((pair) => pair.a === e)?.b)
  expect(partners).toEqual(b.entities)
})

test('of several equal large blocks, the one that is gone takes none of the others along', () => {
  const doc = (...places: number[]) => {
    const made = plan()
    const lines = Array.from({ length: 250 }, (_, i) => makeLine(at(i, 0), at(i * 1.3, 9 * i)))
    addBlock(made, 'STAIRS', at(0, 0), lines)
    for (const x of places) addEntity(made, makeInsert('STAIRS', at(4_520_000 + x, 5_410_000)))
    return made
  }
  const result = compareDocs(doc(0, 5000, 9000), doc(5000, 9000), { tol: 1, align: 'auto' })
  expect(summary(result)).toEqual(['+0', '-250', '~0', 'p0', '=647'])
})

test.each<[string, Document, Document, CompareOptions, string[]]>([
  [
    'hidden in one only',
    drawing(makeLine(at(0, 0), at(9, 0), { layer: 'OFF' })),
    drawing(makeLine(at(9, 0), at(0, 0), { layer: 'off' })),
    {},
    ['+0', '-0', '~1', 'p0', '=0'],
  ],
  [
    'hidden in one, missing in the other, where another object begins at its end',
    drawing(makeLine(at(0, 0), at(9, 0), { layer: 'OFF' }), makeLine(at(0, 0), at(9, 9))),
    drawing(makeLine(at(0, 0), at(9, 9)), makeLine(at(9, 0), at(9, 5))),
    {},
    ['+1', '-0', '~0', 'p0', '=1'],
  ],
  [
    'ignored by layer',
    drawing(makeLine(at(0, 0), at(9, 0), { layer: 'Notes' })),
    drawing(),
    { ignoreLayers: ['NOTES'] },
    ['+0', '-0', '~0', 'p0', '=0'],
  ],
  [
    'two equal lines and one',
    drawing(makeLine(at(0, 0), at(9, 0)), makeLine(at(9, 0), at(0, 0))),
    drawing(makeLine(at(0, 0), at(9, 0))),
    {},
    ['+0', '-1', '~0', 'p0', '=1'],
  ],
  [
    'moved further than a change may be',
    drawing(makeCircle(at(0, 0), 1)),
    drawing(makeCircle(at(3, 0), 1)),
    { moveRadius: 2 },
    ['+1', '-1', '~0', 'p0', '=0'],
  ],
])('%s', (name, a, b, options, expected) => {
  if (name.startsWith('hidden')) addLayer(a, { name: 'OFF', visible: false })
  expect(summary(compareDocs(a, b, options))).toEqual(expected)
})

test('hostile drawings end soon', () => {
  const far = drawing(makeCircle(at(-1.7e308, 0), 1), makeCircle(at(1.7e308, 0), 1))
  expect(compareDocs(far, far, { align: 'auto' }).same).toHaveLength(2)
  const outside = drawing(makeCircle(at(1e20, 0), 1), makeCircle(at(0, 1e7), 1))
  expect(compareDocs(drawing(), outside, { clusterGap: 1e-9 }).clusters).toHaveLength(2)

  const itself = drawing(makeInsert('A', at(0, 0)))
  const inserts = Array.from({ length: 10 }, () => makeInsert('A', at(1, 1)))
  addBlock(itself, 'A', at(0, 0), inserts)
  expect(compareDocs(itself, itself).same).toHaveLength(10)
  const array = drawing(makeInsert('B', at(0, 0), { cols: 32_767, rows: 32_767 }))
  addBlock(array, 'B', at(0, 0), [makeCircle(at(0, 0), 1)])
  expect(() => compareDocs(array, array)).toThrow(/too many objects/)
})

test('blocks of two blocks each, forty deep, with nothing inside, end soon', () => {
  const nest = drawing(makeInsert('B0', at(0, 0)))
  for (let i = 0; i < 40; i++) {
    const name = `B${i + 1}`
    addBlock(nest, `B${i}`, at(0, 0), [makeInsert(name, at(0, 0)), makeInsert(name, at(1, 0))])
  }
  addBlock(nest, 'B40')
  const other = drawing(makeCircle(at(0, 0), 1))
  expect(summary(compareDocs(nest, other))).toEqual(['+1', '-0', '~0', 'p0', '=0'])
})

test('a hole that is two millimetres wider has changed, also in a block', () => {
  const holes = (diameter: number) => {
    const doc = drawing(makeCircle(at(0, 0), diameter / 2), makeInsert('HOLE', at(500, 0)))
    addBlock(doc, 'HOLE', at(0, 0), [makeCircle(at(0, 0), diameter / 2)])
    return doc
  }
  expect(compareDocs(holes(18), holes(20), { tol: 1 }).changed).toHaveLength(2)
  expect(compareDocs(holes(18), holes(18.5), { tol: 1 }).changed).toHaveLength(0)
})

test('what a millimetre is in a building is much in a small part', () => {
  const plate = (radius: number) =>
    drawing(makePoint(at(1e99, 0)), makeRect(at(0, 0), at(60, 40)), makeCircle(at(20, 20), radius))
  expect(
    compareDocs(plate(1), plate(1.9), { tol: usualTolerance(plate(1.9), 4) }).changed,
  ).toHaveLength(1)
  const room = drawing(makeRect(at(0, 0), at(12_000, 4000)))
  expect([usualTolerance(room, 4), usualTolerance(plate(1), 6)]).toEqual([1, 0.001])
})
