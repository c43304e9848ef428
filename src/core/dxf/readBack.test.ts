/*
 * Tests how a saved drawing is held against the one read back. The first tests hand small entity
 * lists straight to compareDocuments, without writing a file. The last table sends a drawing
 * through writeDxf and parseDxf, changes the parsed copy, and expects changedLooks to name just
 * that change.
 */
import { expect, test } from 'vitest'
import { mleaderParts } from '../geometry/parts/mleaders.ts'
import { makeViewport } from '../layouts/viewports.ts'
import { addBlock, addLayer, newDocument } from '../model/document.ts'
import {
  makeArc,
  makeDimension,
  makeEllipse,
  makeInsert,
  makeLine,
  makeText,
} from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import type { Document, Entity, Point } from '../model/types.ts'
import { makeMLeader } from '../objects/mleader.ts'
import { parseDxf } from './read/readDxf.ts'
import { changedLooks, compareDocuments } from './readBack.ts'
import { writeDxf } from './write/writeDxf.ts'

const at = (x: number, y = 0): Point => ({ x, y })
const line = (x: number) => makeLine(at(x), at(9))
const turned = (rot: number) => makeText(at(0), 1, 'A', { rot })
const arc = (a0: number) => makeArc(at(0), 1, a0, 90)

/**
 * Only the saved side goes through the renaming; the five digits make the rounding step 0.00001.
 */
const compare = (saved: Entity[], read: Entity[], renamed?: Map<string, string>) =>
  compareDocuments(
    { ...newDocument(), entities: saved },
    { ...newDocument(), entities: read },
    5,
    renamed,
  )

const leader = makeMLeader(at(0), at(10, 5), 'A')

// The number is how many saved entities find no equal. With five digits 1.000004 rounds to 1,
// while 1.00002 stays apart. Only a field called rot is brought into one turn, so the arc's 370
// and 10 differ. Each equal is used up once: of two lines at 1, the second finds only the line at
// 2.
test.each<[string, Entity[], Entity[], number]>([
  ['the order', [line(1), line(2)], [line(2), line(1)], 0],
  ['full turns of a text', [turned(-90), turned(359.9999999)], [turned(270), turned(0)], 0],
  ['full turns of an arc', [arc(370)], [arc(10)], 1],
  ['small differences', [line(1.000004)], [line(1)], 0],
  ['larger differences', [line(1.00002)], [line(1)], 1],
  ['types without a signature', [makeDimension('A')], [makeDimension('B')], 0],
  ['a multileader and its parts', [leader], mleaderParts(leader), 0],
  [
    'which axis of an ellipse comes first',
    [makeEllipse(at(0), at(1), 2)],
    [makeEllipse(at(0), at(0, 2), 0.5)],
    0,
  ],
  ['a value given once but saved twice', [line(1), line(1)], [line(1), line(2)], 1],
])('%s', (_, saved, read, total) => {
  expect(compare(saved, read)).toMatchObject({ ok: total === 0, total })
})

test('one more entity in the file is no mismatch, but not equal', () => {
  const result = compare([line(1)], [line(1), line(2)])
  // Unmatched entities are counted from the saved side, so the extra line shows only in the
  // counts, and these alone make ok false.
  expect(result).toEqual({
    ok: false,
    counts: new Map([['LINE', [1, 2]]]),
    mismatched: new Map(),
    total: 0,
  })
})

test('blocks are compared by the names they were given', () => {
  const [table, ordinary] = [makeInsert('*T1', at(0)), makeInsert('*U4', at(0))]
  expect(compare([table], [ordinary], new Map([['*T1', '*U4']])).ok).toBe(true)
  expect(compare([table], [ordinary]).ok).toBe(false)
})

// The first row changes nothing, which shows that writing and parsing alone report no difference.
test.each<[string, (read: Document) => unknown, string[]]>([
  ['nothing', () => {}, []],
  [
    'a colour in a block',
    ({ blocks }) => Object.assign(blocks.get('A')!.entities[0], { color: 256 }),
    ['colours of objects (1)'],
  ],
  [
    'a layer',
    ({ layers }) => Object.assign(layers.get('B')!, { color: 1, plot: true }),
    ['colours of layers (B)', 'layers that don’t plot (B)'],
  ],
  [
    'a viewport',
    ({ layouts }) => layouts![0].entities.splice(0),
    ['layers frozen in viewports (B)'],
  ],
  [
    'a reference to a block',
    ({ blocks }) => delete blocks.get('Site')!.xref,
    ['external references (Site)'],
  ],
  [
    'whether a reference is shown',
    ({ blocks }) => Object.assign(blocks.get('Site')!.xref!, { status: 'pending' }),
    ['external references (Site)'],
  ],
])('a converter that changed %s is found out, whatever became geometry', (_, change, looks) => {
  const saved = newDocument()
  addLayer(saved, { name: 'B', color: { r: 1, g: 2, b: 3 }, plot: false })
  addBlock(saved, 'A').entities.push({ ...line(1), color: { r: 0, g: 0, b: 255 } })
  addBlock(saved, 'Site').xref = { path: 'site.dxf', status: 'unloaded' }
  // In the file these stand as parts and as a block reference, so their colours are matched by the
  // types they have there.
  saved.entities = [
    { ...leader, color: 3 },
    { ...makeDimension('A'), color: 4 },
  ]
  // The name must be a layer of the saved drawing, or its thawing isn't reported.
  const sheetWindow = { ...makeViewport(at(0), at(9, 9)), frozen: ['B'] }
  saved.layouts = [{ ...newLayout('Sheet', 1), entities: [sheetWindow] }]
  const read = parseDxf(writeDxf(saved, { dimensionsAsGeometry: true, forDxf2dwg: true }))
  change(read)
  expect(changedLooks(saved, read)).toEqual(looks)
})
