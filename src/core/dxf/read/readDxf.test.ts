import { expect, test } from 'vitest'
import { paperRects } from '../../model/layouts.ts'
import type { Box, Document, Entity } from '../../model/types.ts'
import { dxfOf } from '../shorthand.ts'
import { unkeptObjects } from '../write/unwritable.ts'
import { writeDxf } from '../write/writeDxf.ts'
import { parseDxf, readDxf } from './readDxf.ts'

const read = (text: string): Document => parseDxf(dxfOf(text))
const section = (name: string, content: string) => `SECTION 2=${name} ${content} ENDSEC`

test('header variables, with nonsense left out', () => {
  const doc = read(
    `${section(
      'HEADER',
      `9=$ACADVER 1=AC1015 9=$INSUNITS 70=4 9=$LTSCALE 40=0 9=$LUPREC 70=9 9=$ANGBASE 50=90
       9=$ANGDIR 70=0 9=$INSBASE 10=0 20=0 9=$EXTMIN 10=1 20=2 9=$TILEMODE 70=1 9=$TILEMODE 70=0`,
    )} EOF`,
  )
  expect(doc.units).toBe(4)
  expect(doc.header).toEqual({
    version: 'AC1015',
    ltscale: 1,
    angbase: Math.PI / 2,
    extmin: { x: 1, y: 2 },
    tilemode: 0,
  })
})

test('snap and grid of an old drawing are in its header, unless the record of its view has them', () => {
  const header = section(
    'HEADER',
    `9=$SNAPMODE 70=1 9=$SNAPUNIT 10=2.5 20=5 9=$SNAPBASE 10=1 20=2 9=$SNAPANG 50=30 9=$SNAPSTYLE 70=1
     9=$SNAPISOPAIR 70=2 9=$GRIDMODE 70=1 9=$GRIDUNIT 10=0 20=x`,
  )
  const view = section('TABLES', 'TABLE 2=VPORT VPORT 2=*ACTIVE 40=9 14=7 24=7 ENDTAB')
  const spacing = (doc: Document) => [14, 24, 15, 25].map((group) => doc.snapAndGrid?.get(group))
  const old = read(`${header} EOF`)
  expect(spacing(old)).toEqual([2.5, 5, 0, 10])
  const others = [13, 23, 50, 75, 76, 77, 78].map((group) => old.snapAndGrid?.get(group))
  expect(others).toEqual([1, 2, 30, 1, 1, 1, 2])
  expect(spacing(read(`${header} ${view} EOF`))).toEqual([7, 7, 10, 10])
})

test('layers, styles and linetypes', () => {
  const doc = read(
    `${section(
      'TABLES',
      `TABLE 2=LAYER LAYER 5=A 2=WALLS 62=-3 70=5 6=Dashed 370=50 290=0
       1001=AcCmTransparency 1071=33554559 LAYER 2=XREF|TREES 70=16 ENDTAB
       LTYPE 2=Dashed 3=__ 49=1 49=-0.5 LTYPE 2=ByLayer
       STYLE 5=11 2=Notes 3=swissb.ttf 41=0
       STYLE 5=12 2=Titles 3=x.shx 1001=ACAD 1000=Swis721~LtCn~BT 1071=50331648
       BLOCK_RECORD 5=0F 2=_Dot DIMSTYLE 2=Site 342=F 340=11`,
    )} EOF`,
  )
  expect([...doc.layers.keys()]).toEqual(['0', 'WALLS'])
  expect(doc.layers.get('WALLS')).toEqual({
    name: 'WALLS',
    color: 3,
    visible: false,
    linetype: 'Dashed',
    lineweight: 0.5,
    frozen: true,
    locked: true,
    plot: false,
    alpha: 127,
  })
  expect(doc.linetypes.get('DASHED')?.pattern).toEqual([1, -0.5])
  expect(doc.linetypes.has('BYLAYER')).toBe(false)
  expect(doc.textStyles.get('NOTES')).toMatchObject({ family: 'Arial', bold: true, widthFactor: 1 })
  expect(doc.textStyles.get('TITLES')).toMatchObject({
    font: 'x',
    family: 'Arial Narrow',
    bold: true,
    italic: true,
    acadFace: { family: 'Swis721 LtCn BT', flags: 50331648 },
  })
  expect(doc.dimStyles?.get('Site')).toMatchObject({ DIMBLK: '_Dot', DIMTXSTY: 'Notes' })
})

test.each([
  [
    'R14, by what its dimensions say',
    '9=$ACADVER 1=AC1014',
    'DIMSTYLE 100=A 2=ISO 270=7 271=3 DIMSTYLE 100=A 2=Site 270=2 271=2',
    '3=Site',
    '12,35',
    { Site: { DIMDSEP: 44, DIMDEC: 2, DIMLUNIT: 2 }, ISO: { DIMLUNIT: 5, DIMDEC: 3 } },
  ],
  [
    'R12, by the settings of the drawing',
    '9=$ACADVER 1=AC1009 9=$LUNITS 70=4 9=$LUPREC 70=2 9=$DIMTXT 40=7 9=$DIMTIH 70=0',
    '',
    '',
    `1'-0~1/4"`,
    { Standard: { DIMLUNIT: 4, DIMDEC: 2, DIMTXT: 7, DIMTIH: 0 } },
  ],
  [
    'R12, by texts that hold the measurement, on a sheet with a factor of its own',
    '9=$ACADVER 1=AC1009 9=$DIMLFAC 40=-2',
    '',
    '67=1 1=<>',
    '24,69',
    { Standard: { DIMDSEP: 44, DIMDEC: 2, DIMLFAC: -2 } },
  ],
  [
    'R11, whose current one has no name',
    '9=$ACADVER 1=AC1009 9=$DIMSTYLE 2=*UNNAMED 9=$DIMTXT 40=7',
    'DIMSTYLE 2=Standard 140=3',
    '',
    '12',
    { Standard: { DIMTXT: 3 }, UNNAMED: { DIMTXT: 7 } },
  ],
])('dimension styles of %s', (_release, header, styles, named, said, expected) => {
  const doc = read(
    `${section('HEADER', header)} ${section('TABLES', styles)}
     ${section('BLOCKS', `BLOCK 2=*D1 70=1 10=0 20=0 TEXT 1=${said} 40=1 10=0 20=0 ENDBLK`)}
     ${section('ENTITIES', `DIMENSION 2=*D1 ${named} 70=0 10=0 20=5 13=0 23=0 14=12.345 24=0`)} EOF`,
  )
  expect(Object.fromEntries(doc.dimStyles ?? [])).toMatchObject(expected)
})

test('names written as escapes are the same names wherever they stand', () => {
  const name = 'Ma\\U+00DF'
  const doc = read(
    `${section('HEADER', `9=$DIMSTYLE 2=${name}`)}
     ${section(
       'TABLES',
       `LTYPE 2=${name} DIMSTYLE 2=${name} STYLE 2=A 1001=ACAD 1000=${name} 1071=0`,
     )}
     ${section(
       'ENTITIES',
       `HATCH 2=${name} 70=0 91=0 MLINE 2=${name} 340=1 11=0
        DIMENSION 1001=ACAD 1000=DSTYLE 1002={ 1070=3 1000=${name} 1002=}`,
     )}
     ${section('OBJECTS', `MLINESTYLE 5=1 2=${name} 71=1 49=0 62=1 6=${name}`)} EOF`,
  )
  expect(doc.dimStyles?.has(doc.header.currentDimStyle ?? '')).toBe(true)
  expect(doc.textStyles.get('A')?.family).toBe('Maß')
  expect(doc.mlineStyles?.get('1')).toMatchObject({ name: 'Maß', elements: [{ linetype: 'Maß' }] })
  expect(doc.entities).toMatchObject([
    { pattern: 'Maß' },
    { styleName: 'Maß' },
    { dimOverrides: { DIMPOST: 'Maß' } },
  ])
})

test('layers and blocks are found in any letter case', () => {
  const doc = read(
    `${section('TABLES', 'LAYER 2=Walls LAYER 2=walls')} ${section('BLOCKS', 'BLOCK 2=Door ENDBLK BLOCK 2=door ENDBLK')}
     ${section('ENTITIES', 'INSERT 2=DOOR 8=WALLS INSERT 2=door 8=New POINT 8=NEW')} EOF`,
  )
  expect([...doc.layers.keys()]).toEqual(['0', 'Walls', 'New'])
  expect(doc.entities).toMatchObject([
    { layer: 'Walls', block: 'Door' },
    { layer: 'New', block: 'door' },
    { layer: 'New' },
  ])
})

test('names that differ only in letter case stand for what they stood for, or it is told', () => {
  const drawing = (current: string) =>
    read(
      `${section('HEADER', `9=$CLAYER 8=${current}`)}
       ${section(
         'TABLES',
         `TABLE 2=LAYER 360=D LAYER 5=1 2=Roads 62=1 LAYER 5=2 2=ROADS 62=3 LAYER 2=Roads2 LAYER 2=Water LAYER 2=WATER
          LTYPE 2=Fence 49=1 49=-1 LTYPE 2=FENCE 49=2 49=-2 STYLE 2=Notes 3=txt.shx STYLE 2=NOTES 3=TXT.SHX 42=5 STYLE 2=Signs 3=a.ttf STYLE 2=SIGNS 3=b.ttf LTYPE 5=3 2=Dots LTYPE 5=4 2=DOTS`,
       )}
       ${section(
         'ENTITIES',
         `POINT 8=Roads POINT 8=ROADS POINT 8=roads POINT 8=WATER
          VIEWPORT 67=1 1001=ACAD 1000=MVIEW 1003=Roads VIEWPORT 67=1 1001=ACAD 1000=MVIEW 1003=ROADS`,
       )}
       ${section(
         'OBJECTS',
         `DICTIONARY 5=D 3=ACAD_LAYERSTATES 360=E DICTIONARY 5=E 3=Dry 360=F
          XRECORD 5=F 100=AcDbXrecord 302=ROADS 8=Roads 90=0 8=ROADS 90=1`,
       )} EOF`,
    )
  const doc = drawing('WATER')
  const colors = doc.entities.map(({ layer }) => [layer, doc.layers.get(layer)?.color])
  expect(colors).toEqual([
    ['Roads', 1],
    ['ROADS3', 3],
    ['Roads', 1],
    ['Water', 7],
  ])
  expect([doc, drawing('ROADS')].map(({ header }) => header.currentLayer)).toEqual([
    'Water',
    'ROADS3',
  ])
  expect(doc.layouts?.[0].entities).toMatchObject([{ frozen: ['Roads'] }, { frozen: ['ROADS3'] }])
  const state = doc.layerStates?.get('DRY')
  expect([state?.currentLayer, ...(state?.layers.keys() ?? [])]).toEqual([
    'ROADS3',
    'Roads',
    'ROADS3',
  ])
  expect(doc.losses).toEqual(new Map(Object.entries({ styleName: 2, layerName: 1 })))
})

test('layer states know their layers and linetypes also by handles, and leave out layers that are gone', () => {
  const doc = read(
    `${section(
      'TABLES',
      `TABLE 2=LAYER 360=D LTYPE 5=1 2=Dash 49=1 49=-1 LTYPE 5=2 2=Continuous
       LAYER 5=3 2=Walls LAYER 5=4 2=Doors`,
    )}
     ${section(
       'OBJECTS',
       `DICTIONARY 5=D 330=3 3=ACAD_LAYERSTATES 360=E DICTIONARY 5=E 330=D 3=Dry 360=F
        XRECORD 5=F 330=E 100=AcDbXrecord 280=1 91=2047 302=Doors
          330=3 90=1 62=5 331=1 330=99 90=3 62=6 331=1 330=4 90=2 62=7 331=2`,
     )} EOF`,
  )
  const state = doc.layerStates?.get('DRY')
  expect(state).toMatchObject({ currentLayer: 'Doors' })
  expect(state?.extra).toBeUndefined()
  expect([...(state?.layers ?? [])]).toMatchObject([
    ['Walls', { on: false, frozen: false, color: 5, linetype: 'Dash' }],
    ['Doors', { on: true, frozen: true, color: 7, linetype: 'Continuous' }],
  ])
})

test('linetypes and text styles go back to the file as it spells them', () => {
  const source = `${section('TABLES', 'LTYPE 2=kapı 49=1 49=-1 STYLE 2=Notes LAYER 2=A 6=KAPı')}
    ${section('ENTITIES', 'TEXT 1=A 7=NOTES 6=kapı')} EOF`
  const names = writeDxf(read(source)).match(/^(notes|kap.*)\r$/gim)
  expect(new Set(names)).toEqual(new Set(['kap\\U+0131\r', 'Notes\r']))
})

test('blocks, external references and the blocks of layouts', () => {
  const doc = read(
    `${section(
      'TABLES',
      `BLOCK_RECORD 5=1 2=Door BLOCK_RECORD 5=2 2=*U1 1001=AcDbBlockRepBTag 1005=01`,
    )}
     ${section(
       'BLOCKS',
       `BLOCK 2=Door 10=1 20=2 LINE ENDBLK
        BLOCK 2=*U1 LINE CIRCLE ENDBLK
        BLOCK 2=Site 1=site.DWG~ 70=0 ENDBLK
        BLOCK 2=Away 71=1 1=away.dwg 70=4 ENDBLK
        BLOCK 2=Bound 1=site.dwg 70=0 LINE ENDBLK
        BLOCK 2=Site|Tree 70=16 LINE ENDBLK
        BLOCK 2=*Model_Space LINE ENDBLK
        BLOCK 2=*Paper_Space LINE ENDBLK
        BLOCK 2=*Paper_Space0 LINE LINE`,
     )} EOF`,
  )
  expect([...doc.blocks].map(([name, { entities }]) => [name, entities.length])).toEqual([
    ['Door', 1],
    ['*U1', 2],
    ['Site', 0],
    ['Away', 0],
    ['Bound', 1],
  ])
  expect(doc.blocks.get('Door')?.base).toEqual({ x: 1, y: 2 })
  expect(doc.blocks.get('*U1')?.effectiveName).toBe('Door')
  expect(doc.blocks.get('Site')?.xref).toEqual({
    path: 'site.DWG',
    flags: 4,
    overlay: false,
    status: 'pending',
  })
  expect(doc.blocks.get('Away')?.xref?.status).toBe('unloaded')
  expect(doc.layouts).toMatchObject([{ name: 'Layout1', tab: 1, entities: [{}, {}] }])
})

test.each([
  ['in inches', '0 0 44 34', '10 1 43 33', { minx: 0, miny: 0, maxx: 44, maxy: 34 }],
  [
    'in millimetres, from its corner',
    '-6 -6 274 210',
    '0 0 9 9',
    { minx: -6, maxx: 274, maxy: 210 },
  ],
  [
    'whose limits nobody set',
    '0 0 12 9',
    '0 0 400 280',
    { minx: 0, miny: 0, maxx: 420, maxy: 297 },
  ],
])('a sheet from before layouts, %s', (_, limits, drawn, expected) => {
  const box = (name: string, text: string) => {
    const [minx, miny, maxx, maxy] = text.split(' ')
    return `9=$P${name}MIN 10=${minx} 20=${miny} 9=$P${name}MAX 10=${maxx} 20=${maxy}`
  }
  const { layouts } = read(
    `${section('HEADER', `${box('LIM', limits)} ${box('EXT', drawn)}`)}
     ${section('ENTITIES', 'LINE 67=1 11=5')} EOF`,
  )
  const { sheet } = paperRects(layouts![0])
  for (const [side, at] of Object.entries(expected)) {
    expect(sheet[side as keyof Box]).toBeCloseTo(at, 9)
  }
})

const layout = (name: string, tab: number, block: string) =>
  `LAYOUT 100=AcDbLayout 1=${name} 71=${tab} 330=${block}`

test('layouts take the entities of their blocks, known blocks first, under names of their own', () => {
  const doc = read(
    `${section('TABLES', 'BLOCK_RECORD 5=1A 2=*Paper_Space BLOCK_RECORD 5=1B 2=*Model_Space')}
     ${section('BLOCKS', 'BLOCK 2=*Paper_Space7 LINE ENDBLK')}
     ${section(
       'ENTITIES',
       `LINE CIRCLE 5=0C1 67=1 VIEWPORT 67=1 69=1 40=9 41=9 45=9 VIEWPORT 67=1 69=2 340=C1 40=1 41=1 90=65536 12=50 45=99`,
     )}
     ${section(
       'OBJECTS',
       `${layout('Lost', 3, 'FF')} ${layout('Layout3', 2, '01a')} ${layout('MODEL', 0, '1B')}`,
     )} EOF`,
  )
  expect(doc.layouts?.map(({ name, block, entities }) => [name, block, entities.length])).toEqual([
    ['Layout3', '*Paper_Space', 3],
    ['Lost', '*Paper_Space0', 0],
    ['Layout4', '*PAPER_SPACE7', 1],
  ])
  expect(doc.header.activeLayout).toBe('Layout3')
  const [boundary, paper, window] = doc.layouts![0].entities
  expect(paper).toMatchObject({ type: 'VIEWPORT', paper: true })
  expect(window).toMatchObject({ type: 'VIEWPORT', paper: false, clipId: boundary.id })
})

test('a layout held twice is one, and two of one name get names of their own', () => {
  const doc = read(
    `${section('TABLES', 'BLOCK_RECORD 5=1A 2=*Paper_Space BLOCK_RECORD 5=1B 2=*Paper_Space0')}
     ${section('OBJECTS', ['1A', '1A', '1B', 'FF'].map((block) => layout('A', 1, block)).join(' '))} EOF`,
  )
  expect(doc.layouts?.map(({ name, block }) => [name, block])).toEqual([
    ['A', '*Paper_Space'],
    ['A (2)', '*Paper_Space0'],
  ])
})

test('a clipped INSERT finds its boundary through two dictionaries', () => {
  const doc = read(
    `${section('ENTITIES', 'INSERT 2=B 102={ACAD_XDICTIONARY 360=A 102=} INSERT 2=B 360=B')}
     ${section(
       'OBJECTS',
       `DICTIONARY 5=0a 3=ACAD_FILTER 360=B DICTIONARY 5=B 3=OTHER 350=1 3=SPATIAL 360=C
        SPATIAL_FILTER 5=C 100=AcDbSpatialFilter 70=2 10=0 20=0 10=5 20=5 71=1`,
     )} EOF`,
  )
  expect(doc.entities).toMatchObject([{ clip: { pts: [{ x: 0 }, { x: 5 }] } }, { type: 'INSERT' }])
  expect(doc.entities[1]).not.toHaveProperty('clip')
})

const around = `10=4 20=4 10=0 20=4 10=0 20=9 10=9 20=9 10=9 20=0 10=0 20=0 10=0 20=3.9 10=4 20=3.9`
test.each([
  ['leads around a hidden area', `${around} 10=6 20=4 10=4 20=6`, true],
  // Some programs store no more round some outlines.
  ['only leads there', around, true],
  ['another program has changed', around.replaceAll('=9', '=8'), false],
])('a clip whose boundary %s', (_, boundary, inverted) => {
  const compared = inverted ? boundary : around
  const doc = read(
    `${section('ENTITIES', 'INSERT 2=B 102={ACAD_XDICTIONARY 360=A 102=}')}
     ${section(
       'OBJECTS',
       `DICTIONARY 5=A 3=ACAD_FILTER 360=B DICTIONARY 5=B 3=SPATIAL 360=C
        SPATIAL_FILTER 5=C 102={ACAD_XDICTIONARY 360=D 102=} 100=AcDbSpatialFilter ${boundary}
        DICTIONARY 5=D 3=ACAD_XREC_ROUNDTRIP 360=E
        XRECORD 5=E 102={ACAD_REACTORS 330=D 102=} 102=ACAD_INVERTEDCLIP_ROUNDTRIP
        10=4 20=4 10=6 20=4 10=4 20=6 102=ACAD_INVERTEDCLIP_ROUNDTRIP_COMPARE ${compared}`,
     )} EOF`,
  )
  const [insert] = doc.entities
  const corners = (inverted ? '10=4 20=4 10=6 20=4 10=4 20=6' : boundary).match(/10=\S+ 20=\S+/g)
  const clip = insert.type === 'INSERT' ? insert.clip : undefined
  expect(clip?.inverted).toBe(inverted)
  expect(clip?.pts.map(({ x, y }) => `10=${x} 20=${y}`)).toEqual(corners)
})

test.each([
  ['by sort handle', 'LINE 5=A1 CIRCLE 5=B1', '331=A1 5=2F 331=B1 5=10', 'CIRCLE LINE'],
  ['by an own handle', 'LINE 5=20 CIRCLE 5=10', '331=20 5=30', 'CIRCLE LINE'],
  ['as numbers', 'LINE 5=1 CIRCLE 5=2', '331=1 5=100 331=2 5=0FF', 'CIRCLE LINE'],
  [
    'without a handle, behind the one before',
    'LINE 5=3 ARC CIRCLE 5=2',
    '331=2 5=2',
    'CIRCLE LINE ARC',
  ],
  [
    'of many digits',
    'LINE 5=1 CIRCLE 5=2',
    '331=1 5=1FFFFFFFFFFFFF 331=2 5=1FFFFFFFFFFFFE',
    'CIRCLE LINE',
  ],
])('draw order %s', (_, entities, table, order) => {
  // Some converters leave out whose entities the table orders.
  for (const owner of ['330=1f', '']) {
    const doc = read(
      `${section('TABLES', 'BLOCK_RECORD 5=1F 2=*Model_Space')} ${section('ENTITIES', entities)}
       ${section('OBJECTS', `SORTENTSTABLE 5=9 330=0 100=AcDbSortentsTable ${owner} ${table}`)} EOF`,
    )
    expect(doc.entities.map(({ type }) => type).join(' ')).toBe(order)
  }
})

test('the saved model view, twisted', () => {
  const vport = (direction: string) =>
    section(
      'TABLES',
      `VPORT 2=*Active 12=10 22=5 40=100 41=1.5 51=90 ${direction} VPORT 2=*ACTIVE 40=1`,
    )
  const view = read(`${vport('36=1')} EOF`).activeView
  expect(view).toMatchObject({ height: 100, aspect: 1.5, twist: Math.PI / 2 })
  expect([view?.cx, view?.cy]).toEqual([expect.closeTo(5), expect.closeTo(-10)])
  expect(read(`${vport('16=0.1 36=1')} EOF`)).not.toHaveProperty('activeView')
})

test.each([
  ['complete', `${section('ENTITIES', 'LINE')} EOF`, undefined],
  ['without its end', section('ENTITIES', 'LINE'), { section: null, objects: 1 }],
  [
    'cut in a section',
    'SECTION 2=ENTITIES LINE CIRCLE 67=1 VIEWPORT 67=1 EOF',
    { section: 'ENTITIES', objects: 2 },
  ],
])('a file %s', (_, text, incomplete) => {
  expect(read(text).header.incomplete).toEqual(incomplete)
})

test.each<[what: string, file: () => string, shown: number]>([
  [
    'curves that would become millions of chords',
    () =>
      section(
        'ENTITIES',
        `LINE LWPOLYLINE 210=1 ${'10=1 20=2 42=9 10=5 20=1 42=9 '.repeat(50_000)}`,
      ),
    1,
  ],
  [
    'layer states that all name one long object',
    () =>
      `${section('TABLES', 'TABLE 2=LAYER 360=A')} ${section('ENTITIES', 'LINE')}
       ${section('OBJECTS', `DICTIONARY 5=A 3=ACAD_LAYERSTATES 360=A ${'3=x 350=A '.repeat(30_000)}`)}`,
    1,
  ],
  [
    'draw orders in plenty for one long list',
    () =>
      `${section('TABLES', 'BLOCK_RECORD 5=1 2=*Model_Space')} ${section('ENTITIES', 'LINE 5=2 '.repeat(30_000))}
       ${section('OBJECTS', 'SORTENTSTABLE 100=AcDbSortentsTable 330=1 331=2 5=3 '.repeat(30_000))}`,
    30_000,
  ],
  [
    'layers that are all named alike but for capital letters',
    () => {
      const name = (i: number) =>
        i.toString(2).padStart(15, '0').replaceAll('0', 'a').replaceAll('1', 'A')
      const layers = Array.from(
        { length: 20_000 },
        (_, i) => `LAYER 2=${name(i)} 62=${1 + (i % 9)}`,
      )
      return `${section('TABLES', layers.join(' '))} ${section('ENTITIES', 'LINE')}`
    },
    1,
  ],
])('a small file soon ends with %s', (_, file, shown) => {
  expect(read(`${file()} EOF`).entities).toHaveLength(shown)
})

test('entities of all parts of a repeated section are read', () => {
  const doc = read(`${section('ENTITIES', 'LINE')} ${section('ENTITIES', 'CIRCLE')} EOF`)
  expect(doc.entities.map(({ type }) => type)).toEqual(['LINE', 'CIRCLE'])
})

test('a letter that some writers leave in two pieces of a text is one', () => {
  const header = section('HEADER', '9=$ACADVER 1=AC1024')
  const file = Buffer.from(dxfOf(`${header} ${section('ENTITIES', 'MTEXT 3=aШ 1=b')} EOF`))
  const end = file.indexOf('\n1\nb')
  // The second byte of the letter goes to the next piece.
  file.copyWithin(end + 2, end - 1, end)
  file.write('\n1\n', end - 1)
  expect(readDxf(file).entities).toMatchObject([{ text: 'aШb' }])
})

test('a file without drawing sections is refused', () => {
  expect(() => read(`${section('BLOCKS', '')} EOF`)).toThrow(/does not look like a DXF drawing/)
})

test('progress rises to 1', () => {
  const fractions: number[] = []
  const text = `${section('ENTITIES', 'LINE')} ${section('BLOCKS', 'BLOCK 2=A LINE ENDBLK')} EOF`
  readDxf(new TextEncoder().encode(dxfOf(text)), { onProgress: (share) => fractions.push(share) })
  expect(fractions).toEqual([...fractions].sort((a, b) => a - b))
  expect(fractions.at(-1)).toBe(1)
})

test('settings that the program has no use for come back from a save', () => {
  const doc = read(
    `${section(
      'HEADER',
      `9=$PDMODE 70=3 9=$PDSIZE 40=-5 9=$CLAYER 8=WALLS 9=$LUNITS 70=4 9=$LIMMAX 10=12 20=9
       9=$MEASUREMENT 70=zero`,
    )}
     ${section(
       'TABLES',
       `LAYER 2=WALLS 1001=AcAecLayerStandard 1000= 1000=Load~bearing STYLE 2=Notes 3=txt.shx 4=bigfont.shx 70=4 71=2 BLOCK_RECORD 5=A 2=NEW 70=6
        BLOCK_RECORD 5=C 2=*U1 1001=AcDbBlockRepBTag 1005=A
        BLOCK_RECORD 5=B 2=OLD 1001=ACAD 1000=DesignCenter~Data 1070=1 1070=4`,
     )}
     ${section('BLOCKS', 'BLOCK 2=NEW 4=A~door ENDBLK BLOCK 2=*U1 ENDBLK BLOCK 2=OLD ENDBLK')}
     ${section(
       'ENTITIES',
       `LEADER 72=1 10=0 20=0 10=2 20=3 10=5 20=3 LWPOLYLINE 70=129 10=0 20=0 10=1 20=1
        MTEXT 1=a 73=2 HATCH 2=_USER 70=0 91=1 92=2 93=1 10=0 20=0 75=0 76=0 52=45 41=3 77=1 78=0`,
     )}
     ${section(
       'OBJECTS',
       `DICTIONARY 5=1 3=XCLIPFRAME 350=2 DICTIONARYVAR 5=2 280=0 1=2
        XRECORD 5=3 100=AcDbXrecord 1=DWGPROPS~COOKIE 2=Town~hall RASTERVARIABLES 100=AcDbRasterVariables 70=0
        LAYOUT 100=AcDbPlotSettings 2=Plotter 6=Front 70=1712 74=3 100=AcDbLayout 1=Model`,
     )} EOF`,
  )
  for (const read of [doc, parseDxf(writeDxf(doc))]) {
    const { header, layers, textStyles, blocks, entities, modelPage } = read
    expect(header.settings?.get('$LUNITS')).toEqual([[70, '4']])
    expect(header.settings?.get('$LIMMAX')).toEqual([
      [10, '12'],
      [20, '9'],
    ])
    expect(header.settings?.has('$MEASUREMENT')).toBe(false)
    expect(header.properties).toContainEqual([2, 'Town hall'])
    expect(header.imageVariables).toEqual([[70, '0']])
    expect(layers.get('WALLS')?.description).toBe('Load bearing')
    expect(modelPage?.plot).toMatchObject({ printer: 'Plotter', plotType: 3, viewName: 'Front' })
    expect(header).toMatchObject({ pdmode: 3, pdsize: -5, currentLayer: 'WALLS', xclipframe: 2 })
    expect(textStyles.get('NOTES')).toMatchObject({
      bigFont: 'bigfont.shx',
      vertical: true,
      genFlags: 2,
    })
    expect(blocks.get('NEW')?.description).toBe('A door')
    expect(blocks.get('*U1')?.effectiveName).toBe('NEW')
    expect([blocks.get('NEW')?.units, blocks.get('OLD')?.units]).toEqual([6, 4])
    expect(entities).toMatchObject([
      { curved: true },
      { closed: true, runningPattern: true },
      { evenLines: true },
      { pattern: '_USER', scale: 3, patternType: 0, crossed: true },
    ])
  }
})

test('what a save leaves out is counted, and only that', () => {
  const flat = 'LINE 6=GONE 10=1 20=2 30=0.0 11=3 21=4 31=-0.00001 210=0 220=0 230=1'
  const column = '1001=ACAD 1000=ACAD_MTEXT_COLUMN_INFO_BEGIN 1070=76 1070=1 1070=48 1040=20'
  const frame = `MTEXT 1=a 90=17 1001=AcadAnnotative 1070=1 1070=0 ${column}`
  const leader = (look: number) =>
    `302=LEADER{ 304=LEADER_LINE{ 10=1 93=${look} 305=} 303=} 301=} 170=2 93=-6`
  const doc = read(
    `${section('TABLES', 'TABLE 2=LAYER 360=E3 LTYPE 2=TRACKS 49=1 74=0 49=-1 74=4 LTYPE 5=A 2=DASHED 49=1 74=0 DIMSTYLE 2=PLAIN DIMSTYLE 2=AXES 345=A VIEW 2=Front 70=1 40=5 41=5 1001=QUILLMERE 1000=Layout1')}
     ${section(
       'ENTITIES',
       `${flat} LINE 31=5 POLYLINE 66=1 VERTEX 10=1 30=2 VERTEX 10=2 30=2 SEQEND ${frame}
        LINE 1001=OTHER 1000=x 1001=THIRD 1000=y 1001=KELVANE_MARKUP 1000=z
        LINE 1001=PE_URL 1000=a.dxf LINE 102={ACAD_XDICTIONARY 360=E1 102=} LINE 102={ACAD_XDICTIONARY 360=E2 102=}
        HATCH 2=SOLID 70=1 71=0 91=0 450=1 1001=HATCHBACKGROUNDCOLOR 1071=-1023410171 HATCH 2=GONE 70=0 91=1 92=2 93=1 10=0 20=0 75=0 78=0
        MULTILEADER 300=CONTEXT_DATA{ 170=1 296=1 93=-5 ${leader(0)} MULTILEADER 300=CONTEXT_DATA{ ${leader(4)}
        MULTILEADER 300=CONTEXT_DATA{ 290=1 304=Note 301=} 170=2
        VIEWPORT 67=1 69=2 16=1 36=1`,
     )}
     ${section(
       'OBJECTS',
       `GROUP 340=1 GROUP ACDBASSOC2DCONSTRAINTGROUP ACDBASSOCARRAYACTIONBODY GEODATA MLEADERSTYLE 3=Standard MLEADERSTYLE 3=Notes
        DICTIONARY 5=C 330=0 3=ACAD_GROUP 350=D 3=SURVEY 350=E 3=UNUSED 350=F 3=AEC_VARS 350=E 3=ASE_INDEX_DICTIONARY 350=E DICTIONARY 5=D 330=C
        DICTIONARY 5=E 330=C 3=A 350=1 DICTIONARY 5=F 330=C
        DICTIONARY 5=E1 3=COSTS 360=1 DICTIONARY 5=E2 3=ACAD_FIELD 360=1
        DICTIONARY 5=E3 3=ACAD_LAYERFILTERS 360=E4 3=ACLYDICTIONARY 360=E5
        DICTIONARY 5=E4 3=Walls 360=1 DICTIONARY 5=E5 3=*A1 360=1 3=*A2 360=1
        DICTIONARY 3=ACAD_ENHANCEDBLOCK 360=A1 ACAD_EVALUATION_GRAPH 5=A1 ACAD_EVALUATION_GRAPH 5=A2
        ACDBDICTIONARYWDFLT 3=Normal 350=1 3=Thick 350=2
        DICTIONARY 3=ADSK_XREC_LAYER_RECONCILED 350=1 3=ADSK_XREC_LAYER_COLOR_OVR 350=2`,
     )} EOF`,
  )
  const expected = new Map([
    ['linetype with shapes of an unknown file (only its dashes are kept)', 1],
    ['group', 1],
    ['set of constraints between objects (they stay as they are)', 1],
    ['array that can be changed as one (its objects stay)', 1],
    ['geographic location (map coordinates)', 1],
    ['view of a layout from the side (saved from above)', 1],
    ['multileader style (what it draws stays)', 1],
    ["dimension style's own linetypes (its dimensions stay as drawn until they change)", 1],
    ["layer's own look in views of layouts (saved as in the model)", 1],
    ["objects' heights (saved flat)", 2],
    ['text frame (not saved)', 1],
    ['text background (not saved)', 1],
    ["objects' data of other applications", 2],
    ['set of data that another application keeps in the drawing', 1],
    ['hyperlink', 1],
    ['named plot style (what has it is plotted by its colour)', 1],
    ['gradient fill (saved in one colour)', 1],
    ['background colour of a hatch (not saved)', 1],
    ['layer filters', 2],
    ['dynamic block (keeps its present shape)', 1],
    ['block at the end of a multileader (not saved)', 1],
    ['curved multileaders (saved straight)', 2],
    ['leader line with a look of its own (saved like the other lines)', 1],
    ['HATCH (unusable)', 1],
  ])
  expect(unkeptObjects(doc)).toEqual(expected)
  const again = parseDxf(writeDxf(doc))
  expect(doc.lastWriteReport?.skipped).toEqual(expected)
  expect(again.losses).toBeUndefined()
})

test('linetypes with letters or shapes are saved whole, with the styles that they name', () => {
  const doc = read(
    `${section(
      'TABLES',
      `LTYPE 2=Gas 3=Gas~line 49=0.5 74=0 49=-0.2 74=3 75=0 340=B 46=0.1 50=90 44=-0.1 45=-0.05 9=GÄS
       LTYPE 2=Tracks 49=0.15 74=4 75=130 340=0c 46=0.25 50=0 44=0 45=0 49=0.15 74=0
       STYLE 5=C 2= 70=1 3=ltypeshp.shx STYLE 5=B 2=Pipes 3=romans.shx`,
    )} EOF`,
  )
  expect(doc.losses).toBeUndefined()
  expect(doc.linetypes.get('GAS')?.pattern).toEqual([0.5, -0.2])
  const file = writeDxf(doc).replaceAll('\r', '')
  const handleOf = (font: string) =>
    new RegExp(`STYLE\\n5\\n(\\w+)\\n(?:(?!\\n0\\n[A-Z]).)*\\n3\\n${font}\\n`, 's').exec(file)?.[1]
  const groups = (text: string) => `\n${text.replaceAll(/[= ]/g, '\n')}\n`
  expect(file).toContain(
    groups(
      `49=0.5 74=0 49=-0.2 74=3 75=0 340=${handleOf('romans.shx')} 46=0.1 50=90 44=-0.1 45=-0.05`,
    ),
  )
  expect(file).toContain(
    groups(
      `49=0.15 74=4 75=130 340=${handleOf('ltypeshp.shx')} 46=0.25 50=0 44=0 45=0 49=0.15 74=0`,
    ),
  )
  expect(parseDxf(file).linetypes).toEqual(doc.linetypes)
})

test('the properties of a newer drawing are kept, ten of its own among them', () => {
  const own = Array.from(
    { length: 11 },
    (_, i) => `9=$CUSTOMPROPERTYTAG 1=Key${i} 9=$CUSTOMPROPERTY 1=Value~${i}`,
  )
  const doc = read(`${section('HEADER', `9=$TITLE 1=Town~hall ${own.join(' ')}`)} EOF`)
  expect([...unkeptObjects(doc)]).toEqual([
    ['custom property of the drawing, beyond the first ten', 1],
  ])
  const { properties } = parseDxf(writeDxf(doc)).header
  expect(properties).toEqual(doc.header.properties)
  expect(properties).toEqual(
    expect.arrayContaining([
      [2, 'Town hall'],
      [309, 'Key9=Value 9'],
    ]),
  )
})

test('a dimension of a release before R13 is saved as one', () => {
  const doc = read(
    `${section('BLOCKS', 'BLOCK 2=*D1 70=1 LINE 11=5 ENDBLK')}
     ${section(
       'ENTITIES',
       'DIMENSION 2=*D1 70=0 10=5 20=3 11=2 21=3 13=0 23=0 14=5 24=1 50=0 1=<>~mm',
     )} EOF`,
  )
  const [saved] = parseDxf(writeDxf(doc)).entities
  expect(saved).toMatchObject({
    type: 'DIMENSION',
    def: { kind: 'linear', p1: { x: 0, y: 0 }, p2: { x: 5, y: 1 }, at: { x: 5, y: 3 } },
    text: '<> mm',
  })
})

test('a dimension that an old program moved or copied is shown where it is, and saved there', () => {
  const points = '70=0 10=5 20=3 11=2 21=9 13=0 23=0 14=5 24=0'
  const doc = read(
    `${section(
      'BLOCKS',
      `BLOCK 2=PLAN DIMENSION 2=*D1 12=7 ${points} ENDBLK
       BLOCK 2=*D1 LINE 10=1 11=2 ENDBLK BLOCK 2=*D2 LINE 10=1 11=2 ENDBLK`,
    )} ${section('ENTITIES', `DIMENSION 2=*D1 ${points} DIMENSION 2=*D1 12=7 ${points} DIMENSION 2=*d2 22=-4 ${points}`)} EOF`,
  )
  const shownAt = ({ blocks }: Document, entity: Entity | undefined) =>
    entity?.type === 'DIMENSION' &&
    blocks.get(entity.block)?.entities.map((e) => e.type === 'LINE' && e.p1)
  for (const drawing of [doc, parseDxf(writeDxf(doc))]) {
    const all = [...drawing.entities, drawing.blocks.get('PLAN')?.entities[0]]
    expect(all.map((entity) => shownAt(drawing, entity))).toEqual([
      [{ x: 1, y: 0 }],
      [{ x: 8, y: 0 }],
      [{ x: 1, y: -4 }],
      [{ x: 8, y: 0 }],
    ])
  }
})

test('a dimension whose block is missing is drawn from its points before model space is read', () => {
  const points = '10=5 20=3 11=2 21=9 100=AcDbAlignedDimension 13=0 23=0 14=5 24=0'
  const file = `${section(
    'BLOCKS',
    `BLOCK 2=PLAN DIMENSION 2=*D1 ${points} ENDBLK BLOCK 2=*D5 LINE 11=1 ENDBLK`,
  )} ${section(
    'ENTITIES',
    `DIMENSION 100=AcDbDimension ${points} DIMENSION 100=AcDbDimension ${points} 210=0 220=0 230=-1
     DIMENSION 2=*d5 ${points}
     DIMENSION 2=*D2 70=2 10=1 13=0`,
  )} EOF`
  let early: string[] = []
  const doc = readDxf(new TextEncoder().encode(dxfOf(file)), {
    onModelSpace: ({ blocks }) => {
      early = [...blocks.keys()]
    },
  })
  expect(early).toEqual([...doc.blocks.keys()])
  const [drawn, behind, own, parallel] = doc.entities
  expect([own, parallel]).toMatchObject([{ block: '*D5' }, { block: '*D2' }])
  for (const dimension of [drawn, behind, doc.blocks.get('PLAN')?.entities[0]]) {
    const block = dimension?.type === 'DIMENSION' && doc.blocks.get(dimension.block)
    expect(block ? block.entities.length : 0).toBeGreaterThan(3)
  }
  // It is saved as it came, now with its picture.
  expect(drawn).toMatchObject({ p: { x: 2, y: 9 } })
  const saved = parseDxf(writeDxf(doc))
  expect(saved.entities).toMatchObject([
    { type: 'DIMENSION', p: { x: 2, y: 9 } },
    { type: 'DIMENSION' },
    {},
  ])
})

/** A record of a saved picture: its size, its kind, whole numbers, and others. */
const graphic = (kind: number, whole: readonly number[], numbers: readonly number[]) =>
  Buffer.from(
    Uint32Array.of(8 + 4 * whole.length + 8 * numbers.length, kind, ...whole).buffer,
  ).toString('hex') + Buffer.from(Float64Array.from(numbers).buffer).toString('hex')

test('a table that came as a mere picture shows its block as the picture places it, unless that is empty', () => {
  const quarterTurn = [0, -2, 0, 30, 2, 0, 0, 40, 0, 0, 2, 0, 0, 0, 0, 1]
  const graphics = `cc00000002000000${graphic(29, [], quarterTurn)}${graphic(6, [2], [0, 0, 0, 9, 5, 0])}`
  const table = (handle: string) => `ACAD_TABLE 5=${handle} 92=204 310=${graphics}`
  const doc = read(
    `${section('TABLES', 'BLOCK_RECORD 2=*T1 331=0A1 BLOCK_RECORD 2=*T2 331=A2')}
     ${section('BLOCKS', 'BLOCK 2=*T1 MTEXT 1=cell ENDBLK BLOCK 2=*T2 ENDBLK')}
     ${section('ENTITIES', `${table('A1')} ${table('A2')}`)} EOF`,
  )
  expect(doc.entities).toMatchObject([
    { type: 'INSERT', block: '*T1', p: { x: 30, y: 40 }, sx: 2, sy: 2, rot: 90, table: {} },
    { type: 'INSERT', block: '*T02', table: {} },
  ])
})

test('a table that came as a mere picture gets its block before model space is read, and is saved', () => {
  // Two lines as polylines, one without length.
  const polyline = (...ends: number[]) => graphic(6, [2], ends)
  const graphics = `8000000002000000${polyline(3, 7, 0, 9, 5, 0)}${polyline(3, 7, 0, 3, 7, 0)}`
  const table = `ACAD_TABLE 8=NOTES 92=128 310=${graphics}`
  const file = `${section('BLOCKS', `BLOCK 2=PLAN ${table} ENDBLK`)} ${section('ENTITIES', table)} EOF`
  let early: string[] = []
  const doc = readDxf(new TextEncoder().encode(dxfOf(file)), {
    onModelSpace: ({ blocks }) => {
      early = [...blocks.keys()]
    },
  })
  expect(early).toEqual([...doc.blocks.keys()])
  for (const { blocks, entities } of [doc, parseDxf(writeDxf(doc))]) {
    for (const shown of [entities[0], blocks.get('PLAN')?.entities[0]]) {
      const block = shown?.type === 'INSERT' ? blocks.get(shown.block) : undefined
      expect([shown, block]).toMatchObject([
        { layer: 'NOTES', p: { x: 3, y: 7 } },
        { base: { x: 3, y: 7 }, entities: [{ type: 'LINE', p2: { x: 9, y: 5 } }] },
      ])
    }
  }
})
