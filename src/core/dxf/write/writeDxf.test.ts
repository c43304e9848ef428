import DxfParser from 'dxf-parser'
import { expect, test } from 'vitest'
import { createDimension } from '../../dimension/dimension.ts'
import { tessellate } from '../../geometry/tessellate.ts'
import { makeViewport } from '../../layouts/viewports.ts'
import { resolveColor } from '../../model/colors.ts'
import { currentDimStyle, ensureDimStyle, resolveDimStyle } from '../../model/dimensionStyles.ts'
import { addBlock, addEntity, addLayer, addTextStyle, newDocument } from '../../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeDimension,
  makeEllipse,
  makeHatch,
  makeInsert,
  makeLeader,
  makeLine,
  makeMText,
  makePoint,
  makePolyline,
  makeRect,
  makeSolid,
  makeSpline,
  makeText,
  makeXline,
} from '../../model/entities.ts'
import { newLayout, paperRects } from '../../model/layouts.ts'
import type {
  Document,
  Entity,
  EntityHead,
  HatchLoop,
  InsertEntity,
  Point,
} from '../../model/types.ts'
import { imageFromTags } from '../../objects/image.ts'
import { makeMLeader } from '../../objects/mleader.ts'
import { mlineFromTags, mlineStyleFromTags } from '../../objects/mline.ts'
import { parseDxf } from '../read/readDxf.ts'
import { TABLE_NOTE } from './changes.ts'
import { KEEPS_XDATA } from './entityRecords.ts'
import { writeDxf, writeDxfAsync, writeDxfPieces, writeDxfSteps } from './writeDxf.ts'

const at = (x: number, y: number): Point => ({ x, y })

const head = <T extends Entity['type']>(type: T): EntityHead & { type: T } => ({
  ...makePoint(at(0, 0)),
  type,
})

const currentStyle = (doc: Document) => resolveDimStyle(doc, currentDimStyle(doc))

function withoutPoint<T extends object>(entity: T): T {
  const { p: _p, ...rest } = entity as T & { p?: unknown }
  return rest as T
}

/** A drawing with an entity of every type that can be written. */
function everything(): Document {
  const doc = newDocument()
  doc.units = 4
  addLayer(doc, { name: 'Wände', color: { r: 1, g: 2, b: 3 }, lineweight: 0.3, alpha: 127 })
  doc.linetypes.set('DASHED', { name: 'DASHED', description: '- -', pattern: [2, -1, 0, -1] })
  const square = makeRect(at(0, 0), at(2, 2))
  addEntity(doc, square, addBlock(doc, 'Door', at(1, 1)).entities)
  addEntity(doc, makeLine(at(0, 0), at(5, 0)), addBlock(doc, '*D1').entities)
  doc.mlineStyles = new Map([
    [
      '1FF',
      mlineStyleFromTags([
        [100, 'AcDbMlineStyle'],
        [2, 'Wall'],
        [71, '1'],
        [49, '0.5'],
      ]),
    ],
  ])

  const look = { layer: 'Wände', color: 3, linetype: 'DASHED', lineweight: 0.25, alpha: -2 }
  const marked = makeCircle(at(1, 2), 3, { color: { r: 255, g: 128, b: 0 } })
  marked.xdata = {
    KELVANE_MARKUP: [
      [1000, 'Nöte'],
      [1070, '5'],
    ],
  }
  const tapered = makePolyline([at(0, 0), { ...at(4, 0), bulge: 0.5 }, at(4, 4)], true)
  Object.assign(tapered.vertices[1], { sw: 0.5, ew: 1.25 })
  const insert = makeInsert('Door', at(7, 8), { sx: 2, sy: -2, rot: 30, cols: 2, colSp: 5 })
  const lines = makeMText(at(3, 3), 2.5, 'Grüße\\P{\\H2x;Ende}', { width: 50, rot: 90, attach: 5 })
  insert.attribs = [
    { ...makeText(at(1, 1), 2.5, 'A1'), attrib: { tag: 'NO', flags: 0 } },
    { ...lines, attrib: { tag: 'NOTE', flags: 1 } },
  ]
  const clipped = makeInsert('Door', at(0, 0))
  clipped.clip = { pts: [at(0, 0), at(1, 1)], enabled: true, inverted: false, showFrame: true }
  const notched = makeInsert('Door', at(0, 0))
  notched.clip = { ...clipped.clip, pts: [at(0, 0), at(1, 1), at(0, 2)], inverted: true }
  const dimension = makeDimension('*D1', { p: at(2, 3) })
  dimension.style = 'Standard'
  dimension.def = { kind: 'aligned', p1: at(0, 0), p2: at(5, 0), at: at(5, 3), text: '' }
  dimension.defPoint = at(5, 3)
  dimension.dimOverrides = { DIMSCALE: 50, DIMTXSTY: 'Standard' }
  const mline = mlineFromTags([
    [340, '1FF'],
    [2, 'Wall'],
    [11, '1'],
    [21, '2'],
    [74, '1'],
    [41, '0.5'],
    [75, '0'],
    [11, '9'],
  ])
  const { def, path, ...raster } = imageFromTags([
    [13, '10'],
    [23, '20'],
  ])
  const picture = { path: 'C:\\plän.png', size: at(10, 20), pixel: at(1, 1), units: 0, loaded: 1 }

  const entities: (Entity | null)[] = [
    makeLine(at(0.1, -2.5), at(500000.123456, 5400000.1), look),
    makeXline('XLINE', at(1, 1), at(0, 2)),
    makeXline('RAY', at(1, 1), at(1, 0)),
    marked,
    makeArc(at(1, 2), 3, 10, 350),
    makeEllipse(at(1, 2), at(3, 1), 0.5, 0.25, 3),
    tapered,
    makePolyline([at(0, 0), at(1, 0)]),
    makeSpline({
      ctrl: [at(0, 0), at(1, 2), at(3, 2), at(4, 0)],
      knots: [0, 0, 0, 0, 1, 1, 1, 1],
      weights: [1, 0.5, 0.5, 1],
    }),
    makeText(at(3, 3), 2.5, '@STANDARD', { hAlign: 1, vAlign: 2, rot: 45, oblique: 10 }),
    {
      ...makeText(at(3, 3), 2.5, 'NO'),
      attdef: { tag: 'NO', prompt: 'Number?', default: '1', flags: 0 },
    },
    makeMText(at(3, 3), 2.5, `Grüße ${'lang '.repeat(100)}\\PEnde`, {
      width: 50,
      rot: 90,
      attach: 5,
      lineSpacing: 1.5,
    }),
    {
      ...{ ...lines, text: 'NOTE' },
      attdef: { tag: 'NOTE', prompt: 'Note?', default: lines.text, flags: 8 },
    },
    makePoint(at(9, 9)),
    makeSolid([at(0, 0), at(1, 0), at(0, 1), at(1, 1)]),
    { ...withoutPoint(head('3DFACE')), pts: [at(0, 0), at(1, 0), at(1, 1), at(0, 1)], inv: 5 },
    insert,
    clipped,
    notched,
    makeHatch([
      {
        pts: [
          { ...at(0, 0), bulge: 0 },
          { ...at(4, 0), bulge: 1 },
          { ...at(0, 4), bulge: 0 },
        ],
        closed: true,
      },
      {
        closed: true,
        segs: [
          { type: 'line', p1: at(0, 0), p2: at(1, 0) },
          { type: 'arc', c: at(0, 0), r: 1, a0: 0, a1: 90, ccw: false },
          {
            type: 'ellipse',
            c: at(0, 1),
            major: at(0, -2),
            ratio: 0.5,
            a0: 0,
            a1: Math.PI,
            ccw: true,
          },
          {
            type: 'spline',
            degree: 2,
            ctrl: [at(0, 3), at(0, 1), at(0, 0)],
            fit: [],
            knots: [0, 0, 0, 1, 1, 1],
            weights: [1, 0.7, 1],
          },
        ],
      },
    ]),
    {
      ...makeHatch(
        [
          { pts: square.vertices, closed: true, level: 0 },
          { pts: square.vertices, closed: true, level: 1 },
        ],
        {
          solid: false,
          pattern: 'MINE',
          angle: 45,
          scale: 2,
        },
      ),
      patLines: [{ angle: 45, base: at(0, 0), offset: at(1, 1), dashes: [1, -1] }],
      islands: 1,
    },
    makeHatch([
      { pts: square.vertices, closed: true },
      { pts: square.vertices, closed: true, textBox: true },
    ]),
    dimension,
    makeLeader([at(0, 0), at(5, 5)], { arrow: false }),
    makeMLeader(at(0, 0), at(5, 5), 'Änderung'),
    mline && { ...withoutPoint(head('MLINE')), ...mline },
    { ...head('IMAGE'), ...raster, def: picture, path: picture.path },
    {
      ...head('WIPEOUT'),
      ...raster,
      clip: { on: true, type: 2, pts: [at(0, 0), at(5, 0), at(5, 5)] },
    },
    {
      ...withoutPoint(head('OLE2FRAME')),
      ...{
        p1: at(0, 5),
        p2: at(5, 0),
        version: 2,
        desc: 'OLE',
        kind: 2,
        tile: 0,
        data: ['0102', 'FF'],
      },
    },
    {
      ...withoutPoint(head('PROXY')),
      ...{
        name: 'ACAD_PROXY_ENTITY',
        parts: [],
        raw: [
          [92, '8'],
          [310, '0800000000000000'],
          [100, 'AcDbProxyEntity'],
          [90, '498'],
          [340, '0'],
        ],
      },
    },
  ]
  for (const entity of entities) if (entity) addEntity(doc, entity)

  const sheet = newLayout('Blatt 1', 1)
  const paper = makeViewport(at(0, 0), at(10, 10), { minx: 0, miny: 0, maxx: 10, maxy: 10 }, 1)
  Object.assign(paper, { paper: true, viewHeight: 10 })
  const boundary = addEntity(doc, makeCircle(at(5, 5), 4), sheet.entities)
  const view = makeViewport(at(1, 1), at(9, 9), { minx: 0, miny: 0, maxx: 100, maxy: 100 })
  Object.assign(view, {
    paper: false,
    twist: 0.5,
    clipId: boundary.id,
    frozen: ['Wände', 'SITE|TREES'],
  })
  for (const viewport of [view, paper]) addEntity(doc, viewport, sheet.entities)
  doc.layouts = [sheet, newLayout('Blatt 2', 2)]
  return doc
}

/** Plain data to compare: without ids, and without the last digits, which angles lose on their way. */
function comparable(value: unknown): unknown {
  if (typeof value === 'number') return Number(value.toPrecision(12)) + 0
  if (Array.isArray(value)) return value.map(comparable)
  if (typeof value !== 'object' || value === null) return value
  const kept = Object.entries(value).filter(
    ([key, item]) => item !== undefined && !['id', 'clipId', 'clipHandle'].includes(key),
  )
  return Object.fromEntries(kept.map(([key, item]) => [key, comparable(item)]))
}

test('every type of entity reads back as it was written', () => {
  const doc = everything()
  const read = parseDxf(writeDxf(doc))
  expect(doc.lastWriteReport).toMatchObject({ notes: [], skipped: new Map() })
  expect(read.entities.map(({ type }) => type)).toEqual(doc.entities.map(({ type }) => type))
  for (const [i, entity] of doc.entities.entries()) {
    const { type } = entity
    // A dimension that was read also has its groups as they stand in the file.
    if (type === 'DIMENSION')
      expect(comparable(read.entities[i])).toMatchObject({
        def: comparable(entity.def) as object,
        dimOverrides: entity.dimOverrides,
      })
    else expect(comparable(read.entities[i]), type).toEqual(comparable(entity))
  }
  // The first save puts the groups of a dimension in their order.
  const saved = parseDxf(writeDxf(read))
  const again = parseDxf(writeDxf(saved))
  for (const field of ['entities', 'layouts'] as const) {
    expect(comparable(again[field])).toEqual(comparable(saved[field]))
  }
  expect(comparable([...again.blocks.values()])).toEqual(comparable([...saved.blocks.values()]))
  expect([again.layers, again.linetypes, again.textStyles, again.dimStyles]).toEqual([
    saved.layers,
    saved.linetypes,
    saved.textStyles,
    saved.dimStyles,
  ])
  expect(again.mlineStyles?.get('1FF')).toEqual(doc.mlineStyles?.get('1FF'))
})

test('the layer Defpoints of an old file prints only once somebody says so', () => {
  const old = '0 SECTION 2 TABLES 0 LAYER 2 DefPoints 0 LAYER 2 WALLS 0 ENDSEC 0 EOF'
  const doc = parseDxf(old.replaceAll(' ', '\n'))
  expect(['DefPoints', 'WALLS'].map((name) => doc.layers.get(name)?.plot)).toEqual([false, true])
  doc.layers.get('DefPoints')!.plot = true
  expect(parseDxf(writeDxf(doc)).layers.get('DefPoints')?.plot).toBe(true)
})

/** Whatever all entities have in common, each with a value that isn't the usual one. */
const LOOK: Required<Omit<EntityHead, 'id' | 'parent' | 'xdata'>> = {
  layer: 'Wände',
  color: 3,
  linetype: 'DASHED',
  lineweight: 0.25,
  ltscale: 2,
  alpha: 127,
  invisible: true,
}

test('every type of entity keeps what all have in common', () => {
  const doc = everything()
  const { invisible: _, ...options } = LOOK
  expect(makePoint(at(0, 0), options)).toMatchObject(options)
  const written = [doc, ...(doc.layouts ?? [])].flatMap(({ entities }) => entities)
  expect(new Set(written.map(({ type }) => type))).toEqual(new Set(Object.keys(KEEPS_XDATA)))
  for (const entity of doc.entities) Object.assign(entity, LOOK)
  for (const entity of parseDxf(writeDxf(doc)).entities) {
    expect(entity, entity.type).toMatchObject(LOOK)
  }
})

test('a sheet keeps its views, their clips and their frozen layers', () => {
  const [sheet, second] = parseDxf(writeDxf(everything())).layouts ?? []
  const [paper, boundary, view] = sheet.entities
  expect([sheet.name, second.name]).toEqual(['Blatt 1', 'Blatt 2'])
  expect(paper).toMatchObject({ type: 'VIEWPORT', paper: true })
  expect(view).toMatchObject({ clipId: boundary.id, frozen: ['Wände', 'SITE|TREES'] })
})

test('what lies on a window of a sheet, or beneath, stays there', () => {
  const doc = newDocument()
  const sheet = newLayout('Sheet', 1)
  doc.layouts = [sheet]
  const draw = (entity: Entity) => addEntity(doc, entity, sheet.entities)
  const window = makeViewport(at(0, 0), at(9, 9))
  draw(makeText(at(0, 0), 1, 'beneath'))
  draw(window)
  draw(makeText(at(0, 0), 1, 'on it'))
  const clipped = draw(makeViewport(at(0, 0), at(9, 9)))
  const boundary = draw(makeRect(at(0, 0), at(9, 9)))
  Object.assign(clipped, { clipId: boundary.id })
  draw({ ...window, paper: true })
  const read = parseDxf(writeDxf(doc)).layouts?.[0].entities ?? []
  expect(read.map((e) => ('text' in e ? e.text : e.type))).toEqual([
    'VIEWPORT',
    'beneath',
    'VIEWPORT',
    'on it',
    'LWPOLYLINE',
    'VIEWPORT',
  ])
  expect(read[5]).toMatchObject({ clipId: read[4].id })
  // Other programs tell the windows of a sheet apart by their numbers.
  expect(read.flatMap((e) => (e.type === 'VIEWPORT' ? e.vpId : []))).toEqual([1, 2, 3])
})

test('another reader finds the same entities', () => {
  const doc = everything()
  const found = new DxfParser().parseSync(writeDxf(doc))
  const count = (types: readonly string[]) => {
    const counts: Record<string, number> = {}
    for (const type of types) counts[type] = (counts[type] ?? 0) + 1
    return counts
  }
  // It leaves out the types that it doesn't know.
  const known = new Set(found?.entities.map(({ type }) => type))
  expect(known.size).toBeGreaterThan(10)
  const inModel = doc.entities.map((e) => ('attdef' in e && e.attdef ? 'ATTDEF' : e.type))
  const onSheet = (doc.layouts?.[0].entities ?? []).map(({ type }) => type)
  const expected = [...inModel, ...onSheet].filter((type) => known.has(type))
  expect(count(found?.entities.map(({ type }) => type) ?? [])).toEqual(count(expected))
})

test('the file is plain ASCII, and its pieces are the same text', () => {
  const doc = everything()
  const text = writeDxf(doc)
  expect(text).toMatch(/^[\x20-\x7e\r\n]*$/)
  const pieces = writeDxfPieces(doc).map((piece) => new TextDecoder().decode(piece))
  expect(pieces.join('') === text).toBe(true)
  expect(text.endsWith('\r\n0\r\nEOF\r\n')).toBe(true)
})

test('all handles are different, and below the seed', () => {
  const lines = writeDxf(everything()).split('\r\n')
  const handles: number[] = []
  let seed = 0
  let type = ''
  for (let i = 0; i < lines.length - 1; i += 2) {
    if (lines[i] === '0') type = lines[i + 1]
    const isHandle = lines[i] === '5' || (lines[i] === '105' && type === 'DIMSTYLE')
    if (!isHandle) continue
    const handle = Number.parseInt(lines[i + 1], 16)
    if (lines[i - 1] === '$HANDSEED') seed = handle
    else handles.push(handle)
  }
  expect(new Set(handles).size).toBe(handles.length)
  expect(Math.max(...handles)).toBeLessThan(seed)
})

test('a save for a converter has plain geometry, and says so', () => {
  const doc = everything()
  const geometry = parseDxf(writeDxf(doc, { dimensionsAsGeometry: true }))
  const types = new Set(geometry.entities.map(({ type }) => type))
  expect([types.has('DIMENSION'), types.has('MLEADER'), types.has('PROXY')]).toEqual([
    false,
    false,
    false,
  ])
  expect(doc.lastWriteReport?.notes.map((note) => note.split(' ')[0])).toEqual([
    'Dimensions',
    'Multileaders',
    'Attributes',
  ])
  const lines = { type: 'TEXT', text: 'Grüße Ende', hAlign: 1, vAlign: 2, rot: 90 }
  expect(geometry.entities.find(({ type }) => type === 'INSERT')).toMatchObject({
    attribs: [{ text: 'A1' }, lines],
  })
  expect(writeDxf(doc, { mleadersAsGeometry: true })).not.toContain('MLEADERSTYLE')
})

test('programs that know no true colours find an index beside them, the one that was read or the nearest', () => {
  const colours = ['62\n3\n420\n16744448', '420\n16744448', '62\n18\n420\n0', '62\n-3\n420\n255']
  const objects = colours.map((colour) => `0\nLINE\n8\n0\n${colour}\n11\n1\n`).join('')
  const layers = colours.map((colour, i) => `0\nLAYER\n2\nL${i}\n70\n0\n${colour}\n`).join('')
  const read = parseDxf(
    `0\nSECTION\n2\nTABLES\n${layers}0\nENDSEC\n0\nSECTION\n2\nENTITIES\n${objects}0\nENDSEC\n0\nEOF\n`,
  )
  const written = writeDxf(read).matchAll(/\r\n62\r\n(-?\d+)\r\n420\r\n(\d+)/g)
  const onObjects = ['3 16744448', '30 16744448', '18 0']
  expect(Array.from(written, ([, index, word]) => `${index} ${word}`)).toEqual([
    ...onObjects,
    // Only a layer that is off has this; on an object it is a transparency in the wrong place.
    '-3 255',
    ...onObjects,
  ])
})

test('white beside number 7 is 7 on lines and layers and white on fills, and each comes back as it was', () => {
  const whites: [record: string, index: number | null, isSeven: boolean, saved: string][] = [
    ['LINE', 7, true, '7'],
    ['LINE', 255, false, '255'],
    ['LINE', null, false, '255'],
    ['SOLID', 7, false, '7'],
    ['SOLID', 255, false, '255'],
    ['LAYER', 7, true, '7'],
    ['LAYER', 255, false, '255'],
  ]
  const records = (isLayer: boolean) =>
    whites
      .map(([type, index], i) => {
        if ((type === 'LAYER') !== isLayer) return ''
        const beside = index === null ? '' : `62\n${index}\n`
        return `0\n${type}\n2\nL${i}\n${beside}420\n16777215\n11\n1\n`
      })
      .join('')
  let doc = parseDxf(
    `0\nSECTION\n2\nTABLES\n${records(true)}0\nENDSEC\n0\nSECTION\n2\nENTITIES\n${records(false)}0\nENDSEC\n0\nEOF\n`,
  )
  for (let saves = 0; saves < 2; saves++) {
    const layers = [...doc.layers.values()].filter(({ name }) => /^L\d/.test(name))
    const seen = [...doc.entities, ...layers].map((each) => resolveColor(each).auto)
    expect(seen).toEqual(whites.map(([, , isSeven]) => isSeven))
    const text = writeDxf(doc)
    const written = Array.from(
      text.matchAll(/\r\n62\r\n(\d+)\r\n420\r\n16777215/g),
      ([, index]) => index,
    )
    const saved = (isLayer: boolean) =>
      whites.filter(([type]) => (type === 'LAYER') === isLayer).map((white) => white[3])
    expect(written).toEqual([...saved(true), ...saved(false)])
    doc = parseDxf(text)
  }
})

test('a fill that takes the 7 of such a line is saved as 7', () => {
  const doc = newDocument()
  const corners = [at(0, 0), at(1, 0), at(0, 1), at(1, 1)]
  addEntity(doc, makeSolid(corners, { color: { r: 255, g: 255, b: 255, index: 7 } }))
  expect(parseDxf(writeDxf(doc)).entities[0].color).toBe(7)
})

test('dxf2dwg finds the frozen layers of viewports, and external references', () => {
  const doc = newDocument()
  addBlock(doc, 'Site').xref = { path: 'site.dwg', overlay: true, status: 'pending' }
  addLayer(doc, { name: 'A' })
  const window = { ...makeViewport(at(0, 0), at(9, 9)), frozen: ['A'] }
  doc.layouts = [{ ...newLayout('Sheet', 1), entities: [window] }]
  const [plain, converted] = [{}, { forDxf2dwg: true }].map((options) => writeDxf(doc, options))
  expect(converted).toMatch(/\r\n341\r\n\w+\r\n90\r\n/)
  expect(plain).toMatch(/\r\n331\r\n\w+\r\n90\r\n/)
  const record = /AcDbBlockTableRecord\r\n *2\r\nSite\r\n *70\r\n12\r\n *1\r\nsite.dwg\r\n/
  expect([converted, plain].map((text) => record.test(text))).toEqual([true, false])
})

test('dxf2dwg is told where part of an ellipse ends as a DWG has it', () => {
  const doc = newDocument()
  const part = { a0: Math.PI / 4, a1: Math.PI, ccw: true }
  const edge = { type: 'ellipse', c: at(0, 0), major: at(2, 0), ratio: 0.5, ...part } as const
  addEntity(doc, makeHatch([{ closed: true, segs: [edge] }]))
  expect(writeDxf(doc, { forDxf2dwg: true })).toMatch(/\r\n50\r\n45\r\n51\r\n180\r\n/)
})

test('as plain geometry a multileader keeps its frame, and stays hidden', () => {
  const doc = newDocument()
  addEntity(doc, { ...makeMLeader(at(0, 0), at(10, 5), 'A'), textFrame: true, invisible: true })
  const { entities } = parseDxf(writeDxf(doc, { mleadersAsGeometry: true }))
  expect(entities.map(({ invisible }) => invisible)).toEqual([true, true, true, true])
})

test('groups kept from a damaged file leave the new one sound', () => {
  const doc = newDocument()
  doc.mlineStyles = new Map([
    [
      '1FF',
      mlineStyleFromTags([
        [2, 'Wall'],
        [360, 'ABC'],
        [-5, 'x'],
        [1001, 'OTHER'],
      ]),
    ],
  ])
  const text = writeDxf(doc)
  expect(parseDxf(text).mlineStyles?.get('1FF')?.tags).toEqual([
    [2, 'Wall'],
    [1001, 'OTHER'],
  ])
  expect(text).toContain('AcDbRegAppTableRecord\r\n2\r\nOTHER\r\n')
})

test('table blocks get ordinary names, and what is missing is told', () => {
  const doc = newDocument()
  for (const name of ['*U3', '*T1']) addBlock(doc, name)
  const table = makeInsert('*T1', at(0, 0))
  table.table = { raw: [] }
  addEntity(doc, table)
  for (let i = 0; i < 8; i++) {
    addEntity(doc, makeLine(at(0, 0), at(1, 1), { linetype: `LT${i}` }))
  }
  addEntity(doc, makeInsert('GONE', at(0, 0)))
  const read = parseDxf(writeDxf(doc))
  expect(read.entities[0]).toMatchObject({ block: '*U4' })
  expect(doc.lastWriteReport).toMatchObject({
    entities: 9,
    blocks: 2,
    renamedBlocks: new Map([['*T1', '*U4']]),
    skipped: new Map([['INSERT (block missing)', 1]]),
    notes: [
      TABLE_NOTE,
      'Linetypes not defined, written as BYLAYER: LT0, LT1, LT2, LT3, LT4 and 3 more',
    ],
  })
})

test('a style that the drawing lacks is written with the look that it has here', () => {
  const doc = newDocument()
  addTextStyle(doc, { name: 'STANDARD', font: 'Courier' })
  addEntity(doc, makeText(at(0, 0), 1, 'A', { style: 'GONE' }))
  addEntity(doc, { ...makeMLeader(at(0, 0), at(5, 0), 'A'), textStyle: 'LOST' })
  const offsets = [2, 0, -2].map((offset) => `74\n1\n41\n${offset}\n75\n0`).join('\n')
  const vertices = ['11\n0', '11\n9'].map((vertex) => `${vertex}\n${offsets}`).join('\n')
  const section = `0\nSECTION\n2\nENTITIES\n0\nMLINE\n2\nWall\n340\nDEAD\n40\n2\n70\n1\n${vertices}`
  const [wall] = parseDxf(`${section}\n0\nENDSEC\n0\nEOF`).entities
  if (wall.type !== 'MLINE') throw new Error(wall.type)
  // Its lines are counted from the topmost, those of the other from where the style does.
  const below = wall.verts.map((vertex) => ({ ...vertex, params: [[0], [-2], [-4]] }))
  addEntity(doc, { ...wall, just: 0, verts: below })
  addEntity(doc, wall)
  const read = parseDxf(writeDxf(doc))
  expect(read.entities).toMatchObject([
    { style: 'GONE' },
    { textStyle: 'LOST' },
    { styleName: 'Wall' },
    { styleName: 'Wall' },
  ])
  for (const name of ['GONE', 'LOST']) {
    expect(read.textStyles.get(name)).toMatchObject({ name, font: 'Courier' })
  }
  const styles = [...(read.mlineStyles?.values() ?? [])].filter(({ name }) => name === 'Wall')
  expect(styles.map(({ elements }) => elements.map(({ offset }) => offset))).toEqual([[1, 0, -1]])
  expect(doc.lastWriteReport?.notes).toEqual([])
})

test.each([
  ['ArchTick', 'ArchTick'],
  ['', '_ClosedFilled'],
])('an arrowhead "%s" that only a dimension on a sheet names gets its block', (DIMBLK, name) => {
  const doc = newDocument()
  addBlock(doc, '*D1')
  const dimension = makeDimension('*D1')
  dimension.def = { kind: 'radius', center: at(0, 0), p: at(1, 0) }
  dimension.dimOverrides = { DIMBLK }
  doc.layouts = [newLayout('A', 1)]
  addEntity(doc, dimension, doc.layouts[0].entities)
  const read = parseDxf(writeDxf(doc))
  expect(read.blocks.get(name)?.entities).toHaveLength(1)
  expect(read.layouts?.[0].entities[0]).toMatchObject({ dimOverrides: { DIMBLK } })
})

test('what a dimension looked like before a change stays out of the file', () => {
  const doc = newDocument()
  addBlock(doc, '*D1')
  addBlock(doc, '*d2')
  addBlock(doc, '*U1')
  addEntity(doc, makeDimension('*D2'), addBlock(doc, 'Part').entities)
  expect([...parseDxf(writeDxf(doc)).blocks.keys()]).toEqual(['*d2', '*U1', 'Part'])
})

test('a spline has no more degree than its points carry', () => {
  const doc = newDocument()
  addEntity(doc, makeSpline({ ctrl: [at(0, 0), at(1, 2), at(2, 0)] }))
  expect(parseDxf(writeDxf(doc)).entities[0]).toMatchObject({
    degree: 2,
    knots: [0, 0, 0, 1, 1, 1],
  })
})

test('an ellipse whose first axis is the shorter one is written with the longer one first', () => {
  const doc = newDocument()
  const ellipse = makeEllipse(at(5, 5), at(3, 1), 2, 0.25, 2)
  const edge = { type: 'ellipse', c: at(5, 5), major: at(3, 1), ratio: 2, a0: 1, a1: 3 } as const
  const loops: HatchLoop[] = [true, false].map((ccw) => ({
    closed: true,
    segs: [{ ...edge, ccw }],
  }))
  for (const entity of [ellipse, makeHatch(loops)]) addEntity(doc, entity)
  const read = parseDxf(writeDxf(doc))
  expect(read.entities[0]).toMatchObject({ ratio: 0.5 })
  for (const [i, entity] of doc.entities.entries()) {
    const ends = (e: Entity) => tessellate(e).map((line) => [line[0], line.at(-1)])
    expect(JSON.stringify(comparable(ends(read.entities[i])))).toBe(
      JSON.stringify(comparable(ends(entity))),
    )
  }
})

test('the sheet shown is the one the file opens on', () => {
  const doc = newDocument()
  doc.layouts = ['A', 'B', 'C'].map((name, i) => newLayout(name, i + 1))
  for (const { entities, name } of doc.layouts)
    addEntity(doc, makeText(at(0, 0), 1, name), entities)
  const read = parseDxf(writeDxf(doc, { space: { tilemode: 0, activeLayout: 'b' } }))
  expect(read.header).toMatchObject({ tilemode: 0, activeLayout: 'B' })
  expect(read.layouts?.map(({ name, entities: [text] }) => [name, text])).toMatchObject([
    ['A', { text: 'A' }],
    ['B', { text: 'B' }],
    ['C', { text: 'C' }],
  ])
})

test.each([
  { paperW: 0, paperH: 0, rotation: 1 },
  { paperW: 210, paperH: 0, rotation: 3 },
  { scaleNum: 0, scaleDen: 50 },
  { paperW: 279.4, paperH: 215.9, paperName: '' },
])('a sheet comes back as it was, whatever its page setup lacks: %o', (setup) => {
  const doc = newDocument()
  const sheet = newLayout('Sheet', 1)
  Object.assign(sheet.plot, setup)
  doc.layouts = [sheet]
  const [read] = parseDxf(writeDxf(doc)).layouts ?? []
  expect(paperRects(read)).toEqual(paperRects(sheet))
  expect(read.plot.paperName).toBe(sheet.plot.paperName)
})

test('a cancelled write leaves the last report', async () => {
  const doc = newDocument()
  writeDxf(doc)
  const report = doc.lastWriteReport
  for (let i = 0; i < 5000; i++) addEntity(doc, makePoint(at(i, 0)))
  const signal = { aborted: false }
  const writing = writeDxfAsync(doc, {}, { signal, sliceMs: 0 })
  signal.aborted = true
  await expect(writing).rejects.toMatchObject({
    code: 'CANCELLED',
    message: 'Writing the DXF was cancelled.',
  })
  expect(doc.lastWriteReport).toBe(report)
})

test('the dimension style that a drawing was made with is the current one again', () => {
  const doc = newDocument()
  const implied = currentStyle(doc)
  const read = parseDxf(writeDxf(doc))
  expect(currentStyle(read)).toEqual(implied)
  expect(resolveDimStyle(read, 'Standard')).toEqual(resolveDimStyle(doc, 'Standard'))
  ensureDimStyle(doc).DIMSCALE = 50
  expect(currentStyle(parseDxf(writeDxf(doc)))).toEqual({ ...implied, DIMSCALE: 50 })
})

test('the header goes back as it was read, until the current style changes', () => {
  const source = newDocument()
  source.dimStyles = new Map([['ISO-25', { ...resolveDimStyle(source, 'ISO-25'), DIMAZIN: 3 }]])
  source.textStyles.set('NOTES', { ...source.textStyles.get('STANDARD')!, name: 'NOTES' })
  const header = (text: string, name: string) => text.split(`${name}\r\n`)[1].split('\r\n')[1]
  const read = parseDxf(
    writeDxf(source)
      .replace('$DIMAZIN\r\n70\r\n3', '$DIMAZIN\r\n70\r\n0')
      .replace(/(\$TEXTSTYLE\r\n7\r\n).*/, '$1NOTES'),
  )
  expect([header(writeDxf(read), '$TEXTSTYLE'), header(writeDxf(read), '$DIMAZIN')]).toEqual([
    'NOTES',
    '0',
  ])
  ensureDimStyle(read).DIMAZIN = 2
  expect(header(writeDxf(read), '$DIMAZIN')).toBe('2')
})

test('snap and grid stay as they were read', () => {
  const doc = newDocument()
  const asRead = [
    [13, 1],
    [23, 2],
    [14, 0.5],
    [24, 0.25],
    [15, 0],
    [25, 0],
    [50, 45],
    [75, 1],
    [76, 1],
    [77, 1],
    [78, 2],
  ] as const
  doc.snapAndGrid = new Map(asRead)
  // A window of a sheet has the rest among its flags.
  const off = asRead.slice(7).map(([group]) => [group, 0] as const)
  const sheet = newLayout('Sheet', 1)
  const window = { ...makeViewport(at(0, 0), at(9, 9)), snapAndGrid: doc.snapAndGrid }
  addEntity(doc, window, sheet.entities)
  doc.layouts = [sheet]
  const saved = parseDxf(writeDxf(doc))
  expect(saved.snapAndGrid).toEqual(doc.snapAndGrid)
  const [read] = saved.layouts?.[0].entities ?? []
  expect(read).toMatchObject({ snapAndGrid: new Map([...asRead.slice(0, 7), ...off]) })
})

test('a very long polyline is written with pauses, each vertex in its place', () => {
  const doc = newDocument()
  const vertices = Array.from({ length: 40_000 }, (_, i) => ({
    x: i,
    y: i % 7,
    bulge: i % 2,
    sw: i,
  }))
  const long = addEntity(doc, makePolyline(vertices))
  addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 1, y: 0 }))
  const steps = writeDxfSteps(doc)
  let pauses = 0
  let step = steps.next()
  for (; !step.done; step = steps.next()) pauses++
  expect(pauses).toBeGreaterThanOrEqual(3)
  const [read, line] = parseDxf(step.value).entities
  expect(read).toMatchObject({ type: 'LWPOLYLINE', vertices: long.vertices })
  expect(line.type).toBe('LINE')
})

test('the extents are those of what is written', () => {
  const doc = newDocument()
  addEntity(doc, makeLine(at(0, 0), at(4, 5)))
  const solid: Entity = {
    ...makeLine(at(0, 0), at(1, 1)),
    type: 'PROXY',
    name: '3DSOLID',
    parts: [makeLine(at(0, 0), at(90, 90))],
  }
  addEntity(doc, solid)
  expect(parseDxf(writeDxf(doc)).header.extmax).toMatchObject({ x: 4, y: 5 })
})

test('text that only looks like a character code reads back as typed', () => {
  const doc = newDocument()
  const typed = String.raw`${'x'.repeat(233)}\\U+0041 \\\U+0042 \\\\U+0043`
  const definition = { tag: 'A', prompt: '\\U+0044', default: '', flags: 0 }
  doc.entities.push(makeMText(at(0, 0), 1, typed), {
    ...makeText(at(0, 0), 1, 'A'),
    attdef: definition,
  })
  const [content, attribute] = parseDxf(writeDxf(doc)).entities
  expect(content).toMatchObject({ text: typed.replace('\\U+0042', 'B') })
  expect(attribute).toMatchObject({ attdef: definition })
})

test('carets, tabs and rare characters stay in every text and name, as other programs write them', () => {
  const doc = newDocument()
  const names = ['m^2 ^ I\t🔴', 'm^2 ^ I\t🔵']
  for (const name of names) {
    addLayer(doc, { name, description: name })
    doc.linetypes.set(name, { name, description: name, pattern: [1, -1] })
    addBlock(doc, name)
    const content = `${name}\\S1\\/2^ 2;`
    const [insert, text] = [makeInsert(name, at(0, 0)), makeText(at(0, 0), 1, name)]
    const attribute = { ...text, attrib: { tag: name, flags: 0 } }
    doc.entities.push(
      { ...text, layer: name, linetype: name },
      { ...insert, attribs: [attribute] },
      makeMText(at(0, 0), 1, content),
      makeMLeader(at(0, 0), at(9, 9), content),
      createDimension(doc, {
        kind: 'aligned',
        p1: at(0, 0),
        p2: at(9, 0),
        at: at(0, 3),
        text: name,
      }),
    )
  }
  const written = writeDxf(doc)
  expect(written.replace(/\^[ I]/g, '')).not.toMatch(/[\^\t]/)
  expect(written).toContain('\\S1\\/2^ 2;')
  const read = parseDxf(written)
  expect([...read.layers.keys()].slice(1)).toEqual(names)
  expect([...read.blocks.keys()].filter((name) => !name.startsWith('*D'))).toEqual(names)
  const said = ({ entities }: Document) =>
    entities.map((e) => ('text' in e ? e.text : (e as InsertEntity).attribs))
  expect(said(read)).toMatchObject(said(doc))
  // What is kept as it was read, such as dimensions, goes through a second save unchanged.
  expect(said(parseDxf(writeDxf(read)))).toEqual(said(read))
})

test('blocks that other programs would take for one get names of their own', () => {
  const doc = newDocument()
  addEntity(doc, makeLine(at(0, 0), at(5, 0)), addBlock(doc, 'Door').entities)
  addEntity(doc, makeCircle(at(0, 0), 1), addBlock(doc, 'DOOR').entities)
  addBlock(doc, 'door2')
  addBlock(doc, '*U1').effectiveName = 'DOOR'
  addBlock(doc, 'door').xref = { path: 'door.dxf', status: 'pending' }
  for (const name of ['Door', 'DOOR', 'door']) addEntity(doc, makeInsert(name, at(0, 0)))
  const read = parseDxf(writeDxf(doc))
  const shown = read.entities.map((e) => e.type === 'INSERT' && read.blocks.get(e.block))
  expect(shown).toMatchObject([
    { name: 'Door3', entities: [{ type: 'LINE' }] },
    { name: 'DOOR4', entities: [{ type: 'CIRCLE' }] },
    { name: 'door', xref: { path: 'door.dxf' } },
  ])
  expect(read.blocks.get('*U1')?.effectiveName).toBe('DOOR4')
  expect(doc.lastWriteReport?.notes).toEqual([
    'Block names that differ from others only in capital letters, written with a number added: Door, DOOR',
  ])
})

test('names that only a language takes for one stay apart', () => {
  const names = ['Maße', 'MASSE', 'kapı', 'KAPI']
  const doc = newDocument()
  for (const [i, name] of names.entries()) {
    addLayer(doc, { name, color: i + 1 })
    addTextStyle(doc, { name, height: i + 1 })
    addEntity(doc, makeCircle(at(0, 0), i + 1), addBlock(doc, name).entities)
    addEntity(doc, { ...makeInsert(name, at(i, 0)), layer: name })
    addEntity(doc, { ...makeText(at(i, 0), 1, name), style: name })
  }
  const read = parseDxf(writeDxf(doc))
  const shown = read.entities.map((e) => {
    if (e.type === 'TEXT') return read.textStyles.get(e.style)?.height
    const [circle] = e.type === 'INSERT' ? read.blocks.get(e.block)!.entities : []
    return [read.layers.get(e.layer)?.color, circle?.type === 'CIRCLE' && circle.r]
  })
  expect(shown).toEqual(names.flatMap((_, i) => [[i + 1, i + 1], i + 1]))
})
