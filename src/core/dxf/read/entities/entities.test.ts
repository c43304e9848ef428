import { expect, test } from 'vitest'
import { keepsPoint, worldClip } from '../../../geometry/clip/clipPolygon.ts'
import { pointInPoly } from '../../../geometry/intersect.ts'
import { wipeoutRing } from '../../../geometry/parts/rasters.ts'
import type { Document, Entity } from '../../../model/types.ts'
import { dxfOf } from '../../shorthand.ts'
import { parseDxf } from '../readDxf.ts'

const entitiesOnly = (text: string) => dxfOf(`SECTION 2=ENTITIES ${text} ENDSEC EOF`)
const read = (text: string): Document => parseDxf(entitiesOnly(text))
const readOne = (text: string): Entity => {
  const doc = read(text)
  expect([...doc.skipped, ...(doc.header.readErrors ?? [])]).toEqual([])
  return doc.entities[0]
}

const MARKUP = '1001=OTHER 1000=x 1001=KELVANE_MARKUP 1000=note 1070=3 1001=OTHER 1000=y'
const BACK = '210=0 220=0 230=-1'
const HOOK =
  '73=0 74=0 75=1 211=0 221=1 1001=ACAD 1000=DSTYLE 1002={ 1070=40 1040=2 1070=41 1040=1.5 1002=}'
const HATCH = 'HATCH 10=0 20=0 2=ANSI31 70=0 91=1'

test.each<[what: string, record: string, fields: object]>([
  [
    'defaults',
    'LINE 11=5',
    { layer: '0', color: 256, linetype: 'BYLAYER', lineweight: -1, ltscale: 1 },
  ],
  [
    'colour and weight',
    'LINE 62=-3 6=ByLayer 370=25',
    { color: 3, linetype: 'BYLAYER', lineweight: 0.25 },
  ],
  ['a blue that is a transparency', 'LINE 62=1 420=255', { color: 1 }],
  ['a true colour', 'LINE 62=5 420=255', { color: { r: 0, g: 0, b: 255 } }],
  ['transparency', 'LINE 440=33554559', { alpha: 127 }],
  ['transparency by block', 'LINE 440=16777216', { alpha: -2 }],
  ['invisible', 'LINE 60=1', { invisible: true }],
  [
    'kept extended data',
    `LINE ${MARKUP}`,
    {
      xdata: {
        KELVANE_MARKUP: [
          [1000, 'note'],
          [1070, '3'],
        ],
      },
    },
  ],
  [
    'a hook line without its first point',
    `LEADER 10=0 20=0 10=9 20=9 ${HOOK}`,
    {
      pts: [
        { x: 0, y: 0 },
        { x: 9, y: 6 },
        { x: 9, y: 9 },
      ],
    },
  ],
  [
    'a whole hook line',
    `LEADER 10=0 20=0 10=9 20=8 10=9 20=9 ${HOOK}`,
    {
      pts: [
        { x: 0, y: 0 },
        { x: 9, y: 8 },
        { x: 9, y: 9 },
      ],
    },
  ],
  [
    'a circle seen from behind',
    `CIRCLE 10=3 20=4 40=2 ${BACK}`,
    { type: 'CIRCLE', c: { x: -3, y: 4 }, r: 2 },
  ],
  ['a tilted circle', 'CIRCLE 40=2 210=1 220=0 230=1', { type: 'ELLIPSE' }],
  [
    'a circle that stands upright',
    'CIRCLE 10=4 20=0 40=2 62=3 210=1 220=0 230=0',
    { type: 'LINE', color: 3, p1: { x: 0, y: 2 }, p2: { x: 0, y: 6 } },
  ],
  [
    'an upright arc, only as far as it reaches',
    'ARC 10=4 20=0 40=2 50=60 51=200 210=1 220=0 230=0',
    { type: 'LINE', p1: { x: 0, y: 2 }, p2: { x: 0, y: 4 + 2 * Math.cos(Math.PI / 3) } },
  ],
  [
    'an ellipse without a second axis',
    'ELLIPSE 10=4 20=0 11=2 40=0 41=0.5 42=1.5',
    {
      type: 'LINE',
      p1: { x: 4 + 2 * Math.cos(1.5), y: 0 },
      p2: { x: 4 + 2 * Math.cos(0.5), y: 0 },
    },
  ],
  [
    'an upright block, whose scale is not 0, which others take for 1',
    'INSERT 2=B 210=1 220=0 230=0',
    { sx: 1, sy: 1e-6 },
  ],
  [
    'an upright block that lies on its side',
    'INSERT 2=B 42=3 50=90 210=1 220=0 230=0',
    { sx: 3e-6, sy: 3, rot: 180 },
  ],
  [
    'an upright text, whose height is not 0 either',
    'TEXT 1=a 40=1 210=1 220=0 230=0',
    { height: 1e-6 },
  ],
  [
    'a wide polyline seen from the side',
    'LWPOLYLINE 43=2 210=1 220=0 230=0 10=1 20=0 10=9 20=0',
    { width: 2 },
  ],
  ['a zero normal', 'CIRCLE 10=3 40=2 210=0 220=0 230=0', { type: 'CIRCLE', c: { x: 3, y: 0 } }],
  ['a ray', 'RAY 10=1 20=1 11=0 21=5', { type: 'RAY', dir: { x: 0, y: 1 } }],
  [
    'a triangle',
    'SOLID 10=0 11=4 12=4 22=4',
    {
      pts: [
        { x: 0, y: 0 },
        { x: 4, y: 0 },
        { x: 4, y: 4 },
        { x: 4, y: 4 },
      ],
    },
  ],
  [
    'bulges',
    'LWPOLYLINE 70=1 43=0 10=0 20=1 42=0.5 10=2 20=3',
    {
      closed: true,
      vertices: [
        { x: 0, y: 1, bulge: 0.5 },
        { x: 2, y: 3, bulge: 0 },
      ],
    },
  ],
  [
    'a tapered segment',
    'LWPOLYLINE 43=1 10=0 20=0 40=3 41=0 10=5 20=0 40=1 41=1',
    {
      vertices: [
        { x: 0, y: 0, bulge: 0, sw: 3, ew: 0 },
        { x: 5, y: 0, bulge: 0, sw: 1, ew: 1 },
      ],
    },
  ],
  [
    'a polyline of records without its frame',
    'POLYLINE 66=1 70=4 41=2 VERTEX 10=9 70=16 VERTEX 10=1 70=8 VERTEX 10=2 20=2 40=1 SEQEND',
    {
      type: 'LWPOLYLINE',
      vertices: [
        { x: 1, y: 0, bulge: 0, sw: 0, ew: 2 },
        { x: 2, y: 2, bulge: 0, sw: 1, ew: 2 },
      ],
    },
  ],
  [
    'a spline with too few weights',
    'SPLINE 71=2 40=0 40=0 40=1 40=1 41=1 10=0 20=0 10=1 20=1 12=1 22=0',
    { degree: 2, knots: [0, 0, 1, 1], weights: null, startTan: { x: 1, y: 0 } },
  ],
  ['a spline with a broken knot', 'SPLINE 40=0 40=x 40=1 10=0 10=1', { knots: [], weights: null }],
  ['text at its alignment point', 'TEXT 1=a 10=1 11=2 72=1', { p: { x: 2, y: 0 }, hAlign: 1 }],
  ['left text', 'TEXT 1=a 10=1 11=2', { p: { x: 1, y: 0 } }],
  [
    'fitted text',
    'TEXT 10=1 11=2 72=5 7=Notes 71=6',
    { p: { x: 1, y: 0 }, p2: { x: 2, y: 0 }, style: 'NOTES', genFlags: 6 },
  ],
  ['text seen from behind', `TEXT 1=a 10=5 ${BACK}`, { p: { x: -5, y: 0 }, rot: 0, hAlign: 2 }],
  ['a bare caret, as many programs write it', 'TEXT 1=m^2^I^', { text: 'm^2\t^' }],
  ['line feeds as paragraphs, but for the last', 'MTEXT 1=a^M^Jb^J', { text: 'a\\Pb' }],
  ['an escape across chunks', 'MTEXT 3=20\\U+0 3=0B0 1=C', { text: '20°C' }],
  [
    'multiline text with columns',
    'MTEXT 1=a 40=3 101=Embedded 40=9 1=b 71=5',
    { height: 3, text: 'a', attach: 1 },
  ],
  [
    'the width of a column',
    'MTEXT 1=a 41=64 101=Embedded 71=2 72=3 44=20',
    { type: 'MTEXT', width: 20 },
  ],
  ['multiline text seen from behind', `MTEXT 1=a 50=0 ${BACK}`, { rot: 0, attach: 3 }],
  ['the same without a direction', `MTEXT 1=a ${BACK}`, { rot: 0, attach: 7 }],
  ['an array of nothing', 'INSERT 2=B 70=0 71=0', { block: 'B', cols: 1, rows: 1 }],
  [
    'a table as its block',
    'ACAD_TABLE 100=AcDbBlockReference 2=*T1 10=1 100=AcDbTable 11=0 21=1 41=7 50=30',
    { type: 'INSERT', block: '*T1', sx: 1, rot: 90 },
  ],
  [
    'a table without one by its saved picture',
    'ACAD_TABLE 92=8 310=0800000000000000',
    { type: 'PROXY', name: 'ACAD_TABLE' },
  ],
  ['a hidden custom object', 'WALL 60=1 92=8 310=0800000000000000', { invisible: true }],
  [
    'a dimension of an old file',
    'DIMENSION 2=*D1 70=1 1=x',
    { raw: null, block: '*D1', style: 'Standard' },
  ],
  [
    'a dimension with its own groups',
    'DIMENSION 5=1F 102={ACAD_REACTORS 330=2 102=} 100=AcDbEntity 8=0 100=AcDbDimension 2=*D1 70=33 42=3 13=1 14=4 340=7',
    {
      raw: [
        [100, 'AcDbDimension'],
        [2, '*D1'],
        [70, '33'],
        [42, '3'],
        [13, '1'],
        [14, '4'],
      ],
      def: { kind: 'aligned' },
      measurement: 3,
    },
  ],
  [
    'a frame with made-up corners',
    'OLE2FRAME 10=30.136 20=-18.989 11=35.272 21=-22.393 310=00',
    { p1: { x: 30.136, y: -18.989 }, data: ['00'] },
  ],
  [
    'a hatch within polylines',
    `${HATCH} 92=3 72=1 73=0 93=3 10=0 20=0 42=1 10=1 20=0 42=0 10=1 20=1 42=0 97=1 330=5 52=45 41=0 78=1 53=45 43=1 45=2 46=3 79=2 49=1 49=-1`,
    {
      loops: [
        {
          closed: false,
          pts: [
            { x: 0, y: 0, bulge: 1 },
            { x: 1, y: 0 },
            { x: 1, y: 1 },
          ],
        },
      ],
      angle: 45,
      scale: 1,
      patLines: [{ angle: 45, base: { x: 1, y: 0 }, offset: { x: 2, y: 3 }, dashes: [1, -1] }],
    },
  ],
  [
    'a hatch within edges',
    `${HATCH.replace('91=1', '91=2')} 92=1 93=3 72=1 10=0 20=0 11=1 21=0 72=2 10=1 20=1 40=1 50=90 51=180 73=0 72=3 10=0 20=0 11=2 21=0 40=0.5 50=90 51=180 73=1 92=0 93=1 72=2 10=1 20=1 40=1 73=0`,
    {
      loops: [
        {
          segs: [
            { type: 'line' },
            { type: 'arc', r: 1, a0: 90, a1: 180, ccw: false },
            { type: 'ellipse', a0: Math.PI / 2, a1: Math.PI },
          ],
        },
        { segs: [{ type: 'arc', r: 1, a0: 0, a1: 360, ccw: false }] },
      ],
    },
  ],
  [
    'the directions in which part of an ellipse ends',
    `${HATCH} 92=1 93=1 72=3 10=0 20=0 11=2 21=0 40=0.5 50=45 51=405 73=1`,
    { loops: [{ segs: [{ a0: Math.atan2(2, 1), a1: Math.atan2(2, 1) + 2 * Math.PI }] }] },
  ],
  [
    'a rational hatch edge whose path counts its sources',
    `${HATCH} 92=1 93=1 72=4 94=2 73=1 74=0 95=2 96=2 40=0 40=1 10=0 20=0 40=0.5 10=1 20=1 42=2 97=2 330=1 330=2`,
    { loops: [{ segs: [{ type: 'spline', knots: [0, 1], weights: [0.5, 2], fit: [] }] }] },
  ],
  [
    'a hatch edge that goes on after a spline with directions, but no points to run through',
    `${HATCH} 92=1 93=2 72=4 94=1 73=0 74=0 95=1 96=2 40=0 10=0 20=0 10=1 20=0 97=0 12=0 22=0 13=0 23=0 72=1 10=1 20=0 11=2 21=0`,
    {
      loops: [
        {
          segs: [
            { type: 'spline', fit: [] },
            { type: 'line', p2: { x: 2 } },
          ],
        },
      ],
    },
  ],
  [
    'a hatch that announces two thousand million points',
    `${HATCH} 92=1 93=2000000000 72=4 95=2000000000 96=2000000000 40=0 10=0 20=0 97=2000000000 11=1 21=1 78=2000000000 53=1`,
    { loops: [{ segs: [{ knots: [0], ctrl: [{ x: 0, y: 0 }], fit: [{ x: 1, y: 1 }] }] }] },
  ],
])('reads %s', (_, record, fields) => {
  expect(readOne(record)).toMatchObject(fields)
})

test('what shows nothing in any program is no loss', () => {
  const { skipped, entities } = read('XLINE RAY LWPOLYLINE 10=1 POLYLINE VERTEX 10=1 SEQEND LINE')
  expect([skipped.size, entities.length]).toEqual([0, 1])
})

test('what cannot be shown is counted by its name, and the rest is read', () => {
  const doc = read(
    'constructor WIDGET WIDGET VIEWPORT POLYLINE 70=64 VERTEX 10=1 SEQEND ATTRIB 1=x HATCH LEADER 10=1 CIRCLE 10=1e308 20=1e308 210=1 220=1 3DSOLID 1=acis LINE',
  )
  expect(doc.skipped).toEqual(
    new Map([
      ['constructor', 1],
      ['WIDGET', 2],
      ['VIEWPORT', 1],
      ['POLYLINE (unusable)', 1],
      ['HATCH (unusable)', 1],
      ['LEADER (unusable)', 1],
      ['CIRCLE (unusable)', 1],
    ]),
  )
  expect(doc.entities.map(({ type }) => type)).toEqual(['PROXY', 'LINE'])
})

test.each([
  ['within the picture', '14=20 24=10 14=40 24=30'],
  ['to its edge', '14=20 24=10 14=99.5 24=30'],
])('a picture that hides an area %s is clipped around it', (_, corners) => {
  const image = readOne(`IMAGE 13=100 23=50 280=1 71=1 ${corners} 290=1`)
  if (image.type !== 'IMAGE') throw new Error(image.type)
  const clip = worldClip(
    { ...image.clip, enabled: true, inverted: false, showFrame: true },
    (p) => p,
  )
  const kept = [
    [30, 20],
    [10, 20],
    [30, 5],
    [30, 40],
    [99, 49],
    [0, 0],
  ].map(([x, y]) => keepsPoint(clip, x, y))
  expect(kept).toEqual([false, true, true, true, true, true])
})

test('a wipeout that leaves an area open hides the rest of its frame, and nothing beyond', () => {
  const corners = '14=-0.2 24=-0.2 14=0.2 24=0.2'
  const wipeout = readOne(`WIPEOUT 11=10 22=10 13=1 23=1 280=1 71=1 ${corners} 290=1`)
  if (wipeout.type !== 'WIPEOUT') throw new Error(wipeout.type)
  const ring = wipeoutRing(wipeout)
  const hidden = [1, 5, 9, 11].map((x) => pointInPoly({ x, y: 5 }, ring))
  expect(hidden).toEqual([true, false, true, false])
})

test('the text of another column is as wide as the first', () => {
  const { entities } = read(
    'MTEXT 41=20 1001=ACAD 1000=ACAD_MTEXT_COLUMN_INFO_BEGIN 1070=48 1040=20 1000=ACAD_MTEXT_COLUMN_INFO_END 1000=ACAD_MTEXT_COLUMNS_BEGIN 1070=47 1070=2 1005=71 MTEXT 5=71 41=64 MTEXT 5=72 41=64',
  )
  expect(entities).toMatchObject([{ width: 20 }, { width: 20 }, { width: 64 }])
})

test('where a writer notes how wide texts are, they do not wrap', () => {
  const text = entitiesOnly('MTEXT 1=60 41=187.5')
  expect(parseDxf(text).entities).toMatchObject([{ width: 187.5 }])
  expect(parseDxf(`999\ndxfrw 0.6.3\n${text}`).entities).toMatchObject([{ width: 0 }])
})

test('LibreDWG tells where part of an ellipse ends as a DWG does, by parameters', () => {
  const text = entitiesOnly(`${HATCH} 92=1 93=1 72=3 10=0 20=0 11=2 21=0 40=0.5 50=45 51=405 73=1`)
  const edge = { a0: Math.PI / 4, a1: (9 * Math.PI) / 4 }
  const read = parseDxf(`999\nLibreDWG 0.13\n${text}`)
  expect(read.entities).toMatchObject([{ loops: [{ segs: [edge] }] }])
})

test('attributes join the INSERT before them', () => {
  const insert = readOne(
    'INSERT 2=DOOR 66=1 ATTRIB 1=D1 2=NO 10=1 ATTRIB 1=D2 2=TYPE 10=1 SEQEND LINE',
  )
  expect(insert).toMatchObject({
    attribs: [
      { text: 'D1', attrib: { tag: 'NO' } },
      { text: 'D2', attrib: { tag: 'TYPE' } },
    ],
  })
})

test.each([
  ['its first line', '1=Hall', '7=ROMAN 40=2 41=50 71=5 1=Hall\\P3'],
  ['nothing', '1=', '40=2 40=50 41=0 71=5 1=Hall\\P3 71=0'],
  ['all its text', '1=Hall\\P3', '40=2 41=50 71=5'],
])('an attribute shows the lines embedded behind a record with %s', (_, single, lines) => {
  const { entities, losses } = read(
    `INSERT 2=DOOR 66=1 ATTRIB 8=A 100=AcDbText 10=1 40=9 ${single} 7=roman 100=AcDbAttribute 2=NO 70=8 74=3 71=2 11=9 100=AcDbXrecord 370=29 8=B 101=Embedded 10=7 20=8 ${lines} SEQEND`,
  )
  const look = { type: 'MTEXT', layer: 'A', lineweight: -1, style: 'ROMAN' }
  const place = { p: { x: 7, y: 8 }, height: 2, width: 50, attach: 5 }
  const attrib = { tag: 'NO', flags: 8 }
  expect(entities).toMatchObject([{ attribs: [{ ...look, ...place, text: 'Hall\\P3', attrib }] }])
  expect(losses).toBeUndefined()
})

test('entities of a type share one hidden layout, so their keys stand in one order', () => {
  const { entities } = read('LINE 62=1 LINE 8=A 11=3 LINE 370=5 6=DASHED')
  const layouts = new Set(entities.map((entity) => Object.keys(entity).join()))
  expect(layouts.size).toBe(1)
})
