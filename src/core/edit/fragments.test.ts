import { describe, expect, test } from 'vitest'
import { openBlockEdit } from '../blocks/blockEditor.ts'
import { isDimensionBlock } from '../dimension/blockNames.ts'
import { createDimension, rebuildDimension, regenerateDimension } from '../dimension/dimension.ts'
import { arrowLength } from '../dimension/drawnStyle.ts'
import { defaultDimStyle } from '../model/dimensionStyles.ts'
import {
  addBlock,
  addEntity,
  addLayer,
  addLinetype,
  addTextStyle,
  newDocument,
} from '../model/document.ts'
import { documentView } from '../model/documentView.ts'
import { entityHead, makeInsert, makeLeader, makeLine, makePolyline } from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import { Session } from '../model/session.ts'
import { drain } from '../model/steps.ts'
import type {
  DimensionEntity,
  DimensionStyle,
  Document,
  Entity,
  InsertEntity,
  LeaderEntity,
  Point,
} from '../model/types.ts'
import { imageFromTags } from '../objects/image.ts'
import { makeMLeader } from '../objects/mleader.ts'
import {
  buildFragment,
  fragmentDxf,
  fragmentDxfSteps,
  pasteFragment,
  readFragment,
  unitScale,
} from './fragments.ts'

const at = (x: number, y = 0): Point => ({ x, y })

/** Copies everything in the drawing and reads it as another window would. */
function copied(doc: Document, base?: Point): Document {
  const fragment = readFragment(
    fragmentDxf(
      doc,
      doc.entities.map(({ id }) => id),
      base,
    ),
  )
  if (!fragment) throw new Error('no fragment')
  return fragment
}

/** A drawing with a door that holds a knob on a layer of its own. */
function house(): Document {
  const doc = newDocument()
  doc.units = 4
  addLayer(doc, { name: 'KNOBS', color: 3 })
  addEntity(doc, makeLine(at(0), at(1), { layer: 'KNOBS' }), addBlock(doc, 'KNOB').entities)
  addEntity(doc, makeInsert('KNOB', at(1)), addBlock(doc, 'DOOR').entities)
  addEntity(doc, makeInsert('DOOR', at(10, 20)))
  return doc
}

test('a fragment brings what it needs, and one undo takes it all away', () => {
  const session = new Session(newDocument())
  const { doc } = session
  const { entities } = pasteFragment(session, copied(house(), at(10, 20)), { at: at(100, 100) })
  expect(entities).toMatchObject([{ block: 'DOOR', p: at(100, 100), sx: 1 }])
  expect([...doc.blocks.keys()].sort()).toEqual(['DOOR', 'KNOB'])
  expect(doc.layers.get('KNOBS')?.color).toBe(3)
  session.undo()
  expect([doc.entities.length, doc.blocks.size, [...doc.layers.keys()]]).toEqual([0, 0, ['0']])
})

test('copies cover each other as their sources do, in whatever order these were chosen', () => {
  const source = newDocument()
  const ids = [1, 2].map((x) => addEntity(source, makeLine(at(x), at(x, 1))).id)
  const fragment = readFragment(fragmentDxf(source, ids.reverse()))
  expect(fragment?.entities).toMatchObject([{ p1: at(1) }, { p1: at(2) }])
})

test('very many objects are one undo step, too', () => {
  const source = newDocument()
  for (let x = 0; x < 2500; x++) addEntity(source, makeLine(at(x), at(x, 1)))
  const session = new Session(house())
  pasteFragment(session, copied(source))
  expect([session.undoStack.length, session.doc.entities.length]).toEqual([1, 2501])
  session.undo()
  expect(session.doc.entities).toHaveLength(1)
  session.redo()
  expect(session.doc.entities.at(-1)).toMatchObject({ p1: at(2499) })
})

test('a block that the drawing has stays that block', () => {
  const session = new Session(house())
  const fragment = copied(session.doc)
  expect([1, 2].map(() => pasteFragment(session, fragment).renamed)).toEqual([[], []])
  expect([...session.doc.blocks.keys()]).toEqual(['KNOB', 'DOOR'])
})

test('blocks without a name of their own are there once, too', () => {
  const source = house()
  const shape = Object.assign(addBlock(source, '*U1'), { effectiveName: 'GATE' })
  addEntity(source, makeLine(at(0), at(3)), shape.entities)
  addEntity(source, makeInsert('*U1', at(0)))
  createDimension(source, { kind: 'aligned', p1: at(0), p2: at(5), at: at(0, 3) })
  source.blocks.get('DOOR')?.entities.push(source.entities.pop()!)
  const fragment = copied(source)
  const other = newDocument()
  addEntity(other, makeLine(at(0), at(7)), addBlock(other, '*U1').entities)
  for (const [doc, added] of [
    [source, 0],
    [other, 4],
  ] as const) {
    const before = doc.blocks.size
    for (const _ of [1, 2]) pasteFragment(new Session(doc), fragment)
    expect(doc.blocks.size - before).toBe(added)
  }
})

test('a block comes as a copy where it would show itself', () => {
  const { doc } = new Session(house())
  const fragment = copied(doc)
  const knob = openBlockEdit(doc, 'KNOB')
  pasteFragment(knob.session, fragment)
  expect(knob.doc.entities.at(-1)).toMatchObject({ block: 'DOOR$0' })
  expect(doc.blocks.get('DOOR$0')?.entities).toMatchObject([{ block: 'KNOB$0' }])
})

test('clashing blocks take free names, also inside one another', () => {
  const session = new Session(house())
  // The doors are alike, but for their knobs.
  addEntity(session.doc, makeLine(at(1), at(2)), session.doc.blocks.get('KNOB')!.entities)
  const fragment = copied(house())
  const renamed = () =>
    pasteFragment(session, fragment)
      .renamed.map(([, to]) => to)
      .sort()
  // However often they are pasted, they are one door.
  expect([renamed(), renamed()]).toEqual([
    ['DOOR$0', 'KNOB$0'],
    ['DOOR$0', 'KNOB$0'],
  ])
  expect(session.doc.blocks.get('DOOR$0')?.entities).toMatchObject([{ block: 'KNOB$0' }])
})

test('an external reference is found from elsewhere, and stays the one it is in its own drawing', () => {
  const source = newDocument()
  const site = addBlock(source, 'SITE')
  site.xref = { path: 'site.dxf', status: 'loaded', resolved: '/a/site.dxf' }
  addLayer(source, { name: 'SITE|Walls', xrefDep: 'SITE' })
  addEntity(source, makeLine(at(0), at(1), { layer: 'SITE|Walls' }), site.entities)
  addEntity(source, makeInsert('SITE', at(0)))
  const fragment = copied(source)
  const session = new Session(source)
  expect(pasteFragment(session, fragment)).toMatchObject({ references: [], renamed: [] })
  expect(source.blocks.get('SITE')).toBe(site)
  const other = newDocument()
  expect(pasteFragment(new Session(other), fragment).references).toEqual(['SITE'])
  expect(other.blocks.get('SITE')?.xref?.path).toBe('/a/site.dxf')
  expect([...other.layers.keys()]).toEqual(['0'])

  // In a drawing of the same project it can move along, and a second copy is the same.
  const sheet = new Session(newDocument())
  const drawing = '/a/sheets/plan.dxf'
  expect(pasteFragment(sheet, fragment, { drawing }).references).toEqual(['SITE'])
  expect(sheet.doc.blocks.get('SITE')?.xref?.path).toBe('../site.dxf')
  expect(pasteFragment(sheet, fragment, { drawing })).toMatchObject({ references: [], renamed: [] })

  // Nobody has looked yet where one lies that was never loaded.
  site.xref = { path: 'site.dxf', status: 'unloaded' }
  const [{ id }] = source.entities
  const unloaded = readFragment(drain(fragmentDxfSteps(source, [id], null, 0, '/a/plan.dxf')))!
  const home = { drawing: '/a/plan.dxf' }
  expect(pasteFragment(session, unloaded, home)).toMatchObject({ references: [], renamed: [] })
  const third = new Session(newDocument())
  pasteFragment(third, unloaded, { drawing })
  expect(third.doc.blocks.get('SITE')?.xref).toMatchObject({
    path: '../site.dxf',
    status: 'unloaded',
  })
})

test('a picture is found from another folder, and stays the one it is in its own drawing', () => {
  const source = newDocument()
  const path = '.\\photo.png'
  const picture = { ...imageFromTags([]), path }
  addEntity(source, { ...entityHead('IMAGE'), ...picture, def: null })
  source.images = new Map([[path, { status: 'loaded', file: '/a/photo.png' }]])
  const pastedInto = (doc: Document, drawing: string) =>
    pasteFragment(new Session(doc), copied(source), { drawing }).entities
  const elsewhere = pastedInto(newDocument(), '/a/sheets/plan.dxf')
  expect(elsewhere).toMatchObject([{ path: '../photo.png', def: { path: '../photo.png' } }])
  expect(pastedInto(source, '/a/site.dxf')).toMatchObject([{ path }])
})

test('what lies on a layer of an external reference keeps its dashes elsewhere', () => {
  const doc = newDocument()
  doc.linetypes.set('R|HIDDEN', {
    ...addLinetype(newDocument(), { name: 'R|HIDDEN', pattern: [3, -1] }),
    xrefDep: 'R',
  })
  addLayer(doc, { name: 'R|Edges', linetype: 'R|HIDDEN', xrefDep: 'R' })
  addEntity(doc, makeLine(at(0), at(9), { layer: 'R|Edges' }))
  const target = newDocument()
  pasteFragment(new Session(target), copied(doc))
  expect(target.layers.get('R|Edges')?.linetype).toBe('R|HIDDEN')
  expect(target.linetypes.get('R|HIDDEN')).toMatchObject({ pattern: [3, -1] })
})

test('letters along a linetype take their text style with them', () => {
  const doc = newDocument()
  const letters = { element: 0, isShape: false, isUpright: false, shape: 0, scale: 1, rotation: 0 }
  const marks = [{ ...letters, style: 'PIPES', offset: at(0), text: 'GAS' }]
  addLinetype(doc, { name: 'GAS', pattern: [1, -1] }).marks = marks
  addTextStyle(doc, { name: 'PIPES', font: 'romans' })
  addEntity(doc, makeLine(at(0), at(9), { linetype: 'GAS' }))
  const target = newDocument()
  pasteFragment(new Session(target), copied(doc))
  expect(target.linetypes.get('GAS')?.marks).toEqual(marks)
  expect(target.textStyles.get('PIPES')?.font).toBe('romans')
})

test('the layers of the drawing stay as they are, in any letter case', () => {
  const doc = newDocument()
  addLayer(doc, { name: 'Knobs', color: 5 })
  const source = newDocument()
  addEntity(source, makeLine(at(0), at(1), { layer: 'KNOBS' }))
  const { entities } = pasteFragment(new Session(doc), copied(source))
  expect(entities[0].layer).toBe('Knobs')
  expect([...doc.layers.keys()]).toEqual(['0', 'Knobs'])
})

test.each([
  [4, 1, 1 / 25.4],
  [4, 6, 0.001],
  [0, 1, 1],
  [4, 99, 1],
])('from unit %d to %d lengths are multiplied by %d', (from, to, scale) => {
  expect(unitScale(from, to)).toBeCloseTo(scale, 12)
})

test('coordinates are kept up to the unit, and everything can become one block', () => {
  const doc = newDocument()
  doc.units = 6
  const session = new Session(doc)
  const fragment = copied(house(), at(10, 20))
  const original = pasteFragment(session, fragment, { at: at(5, 5), orig: true })
  expect(original.entities).toMatchObject([{ p: at(0.01, 0.02), sx: 0.001 }])
  const blocks = [1, 2].map((x) => pasteFragment(session, fragment, { at: at(x), asBlock: true }))
  expect(blocks.map(({ block }) => block)).toEqual(['A$C$0', 'A$C$1'])
  expect(doc.blocks.get('A$C$1')).toMatchObject({ base: at(2), entities: [{ p: at(2) }] })
  expect(blocks[1].entities).toMatchObject([{ type: 'INSERT', p: at(2), block: 'A$C$1' }])
})

test('a dimension is built anew, and its old block is copied only for others that show it', () => {
  const source = newDocument()
  const dimension = createDimension(source, { kind: 'aligned', p1: at(0), p2: at(5), at: at(0, 3) })
  const session = new Session(newDocument())
  const { entities } = pasteFragment(session, copied(source), { at: at(10) })
  expect(entities).toMatchObject([{ type: 'DIMENSION', def: { p1: at(10), p2: at(15) } }])
  expect(session.doc.blocks.size).toBe(1)
  session.undo()
  expect(session.doc.blocks.size).toBe(0)

  addEntity(source, makeInsert(dimension.block, at(0)), addBlock(source, 'KEPT').entities)
  addEntity(source, makeInsert('KEPT', at(0)))
  const pasted = pasteFragment(session, copied(source)).entities as (Entity & { block: string })[]
  const shown = session.doc.blocks.get('KEPT')?.entities[0] as { block: string } | undefined
  expect(session.doc.blocks.get(shown?.block ?? '')?.entities.length).toBeGreaterThan(0)
  expect(pasted[0].block).not.toBe(shown?.block)
})

test('what can only stay where it is says that it is missing elsewhere, in a block too', () => {
  const fragment = newDocument()
  const parts = [makeLine(at(0), at(1))]
  addEntity(fragment, { ...entityHead('PROXY'), name: 'ACAD_PROXY_ENTITY', parts })
  addEntity(fragment, makeLine(at(0), at(1)))
  const missing = [{ orig: true }, { at: at(5) }, { at: at(5), asBlock: true }].map((options) => [
    ...pasteFragment(new Session(newDocument()), fragment, options).leftOut,
  ])
  expect(missing).toEqual([[], [['ACAD_PROXY_ENTITY', 1]], [['ACAD_PROXY_ENTITY', 1]]])
})

test('in other units a wide polyline is as wide as it was', () => {
  const source = newDocument()
  source.units = 5
  const wide = makePolyline([at(0), at(5)])
  addEntity(source, { ...wide, width: 1 })
  addEntity(source, {
    ...wide,
    vertices: [{ ...at(0), bulge: 0, sw: 0.5, ew: 2 }, ...wide.vertices],
  })
  const session = new Session(newDocument())
  session.doc.units = 4
  expect(pasteFragment(session, copied(source)).entities).toMatchObject([
    { width: 10 },
    { vertices: [{ sw: 5, ew: 20 }, {}, {}] },
  ])
})

describe('a dimension of 120 inches, pasted into millimetres', () => {
  const pasted = (variables: Partial<DimensionStyle>, text?: string) => {
    const source = newDocument()
    source.units = 1
    source.dimStyles = new Map([
      ['Plan', { ...defaultDimStyle('Plan'), ...variables, name: 'Plan' }],
    ])
    addTextStyle(source, { name: 'TALL', height: 6 })
    const ends = { p1: at(0), p2: at(120), at: at(0, 30) }
    createDimension(source, { kind: 'aligned', ...ends, text }, 'Plan')
    const { doc } = new Session(newDocument())
    doc.units = 4
    // The style of this name says something else here.
    doc.dimStyles = new Map([['Plan', { ...defaultDimStyle('Plan'), DIMTXT: 1, DIMLFAC: 7 }]])
    const { entities, notes } = pasteFragment(new Session(doc), copied(source))
    expect(notes).toEqual([])
    const [dimension] = entities as DimensionEntity[]
    const shown = (e: DimensionEntity) =>
      doc.blocks
        .get(e.block)
        ?.entities.flatMap((e) => (e.type === 'MTEXT' ? [e.text, e.height] : []))
    expect(shown(rebuildDimension(doc, dimension))).toEqual(shown(dimension))
    return shown(dimension)
  }

  test.each([
    ['a plain style measures anew', {}, undefined, '3048'],
    ['feet stay feet', { DIMLUNIT: 4 }, undefined, "10'"],
    ['its own factor keeps the number', { DIMLFAC: 2 }, undefined, '240'],
    ['a unit after the number stays true', { DIMPOST: '<> in' }, undefined, '120 in'],
    ['a fixed text stays', {}, 'as built', 'as built'],
    ['a text style has its own height', { DIMTXSTY: 'TALL', DIMTXT: 9 }, undefined, '3048'],
  ])('%s, at the same size', (_what, variables, text, expected) => {
    expect(pasted({ DIMTXT: 2, DIMSCALE: 3, ...variables }, text)).toEqual([expected, 2 * 3 * 25.4])
  })
})

test.each<[string, Partial<DimensionStyle>, object, string, number]>([
  ['a length factor for sheets', { DIMTXT: 2 }, { DIMLFAC: -5 }, '130', 0.002],
  ['a height on paper', { DIMSCALE: 0, DIMTXSTY: 'PAPER' }, { DIMSCALE: 50 }, '0.026', 0.1],
])('a dimension with %s stays as it was on its sheet, and when it is built anew', (...row) => {
  const [, variables, dimOverrides, text, height] = row
  const source = newDocument()
  source.units = 4
  const style = { ...defaultDimStyle('Detail'), DIMDSEP: 46, ...variables }
  source.dimStyles = new Map([['Detail', style]])
  addTextStyle(source, { name: 'PAPER', height: 2 })
  const sheet = documentView(source, { entities: [], layout: newLayout('Sheet', 1) })
  const ends = { p1: at(0), p2: at(26), at: at(0, 9) }
  const drawn = createDimension(sheet, { kind: 'aligned', ...ends }, 'Detail')
  regenerateDimension(sheet, Object.assign(drawn, { dimOverrides }))
  const doc = newDocument()
  doc.units = 6
  const [pasted] = pasteFragment(new Session(doc), copied(sheet)).entities as DimensionEntity[]
  for (const { block } of [pasted, rebuildDimension(doc, pasted)]) {
    expect(doc.blocks.get(block)?.entities.at(-1)).toMatchObject({ type: 'MTEXT', text, height })
  }
})

test('between inches and millimetres dimensions get no more decimals with each way', () => {
  const [inches, metric] = [1, 4].map((units) => Object.assign(newDocument(), { units }))
  createDimension(inches, { kind: 'aligned', p1: at(0), p2: at(1504.6789), at: at(0, 9) })
  const said = [metric, inches, metric, inches].map((doc, way) => {
    const source = way % 2 ? metric : inches
    const fragment = buildFragment(source, [source.entities.at(-1)!.id])
    return (pasteFragment(new Session(doc), fragment).entities[0] as DimensionEntity).dimText
  })
  expect(said).toEqual(['38218,8', '1504,68', '38218,8', '1504,68'])
})

test.each([
  ['has a height there only', { there: 10, here: 0 }, 1, 10],
  ['has a height here only, and its own style no scale', { there: 0, here: 6 }, 0, 2.5],
])('a pasted dimension keeps its height where its text style %s', (_, fixed, scale, height) => {
  const drawing = (fixedHeight: number) => {
    const doc = newDocument()
    addTextStyle(doc, { name: 'STANDARD', height: fixedHeight })
    doc.dimStyles = new Map([['Plan', { ...defaultDimStyle('Plan'), DIMSCALE: scale }]])
    return doc
  }
  const [source, doc] = [drawing(fixed.there), drawing(fixed.here)]
  const ends = { p1: at(0), p2: at(500), at: at(0, 30) }
  createDimension(source, { kind: 'aligned', ...ends }, 'Plan').dimOverrides = { DIMSCALE: 1 }
  const [pasted] = pasteFragment(new Session(doc), copied(source)).entities
  const { block } = rebuildDimension(doc, pasted as DimensionEntity)
  expect(doc.blocks.get(block)?.entities).toContainEqual(
    expect.objectContaining({ type: 'MTEXT', height }),
  )
})

test('in other units, new dimensions look like those that came along, and all comes back as it was', () => {
  const plan = newDocument()
  plan.units = 4
  plan.dimStyles = new Map([['Plan', { ...defaultDimStyle('Plan'), DIMSCALE: 100, DIMADEC: -1 }]])
  const leader = { ...makeLeader([at(0), at(2000)]), style: 'Plan' }
  createDimension(plan, { kind: 'aligned', p1: at(0), p2: at(12500), at: at(0, 900) }, 'Plan')
  addEntity(plan, { ...leader })
  for (const name of ['NOTE', '*U1']) {
    addEntity(plan, { ...leader }, addBlock(plan, name).entities)
    addEntity(plan, makeInsert(name, at(0)))
  }
  /** The sizes of the text of the dimension and of all arrowheads, and what it says. */
  const look = (doc: Document, [dimension, beside, ...inserts]: Entity[]) => {
    const { block, dimText } = rebuildDimension(doc, dimension as DimensionEntity)
    const texts = doc.blocks.get(block)!.entities.filter((e) => e.type === 'MTEXT')
    const arrows = inserts.map((e) => {
      const { block, sx } = e as InsertEntity
      return arrowLength(doc, doc.blocks.get(block)!.entities[0] as LeaderEntity) * sx
    })
    const sizes = [texts[0].height, arrowLength(doc, beside as LeaderEntity), ...arrows]
    return [dimText, ...sizes.map((size) => Number(size.toFixed(9)))]
  }
  const site = new Session(newDocument())
  site.doc.units = 6
  const copies = [1, 2].map(() => pasteFragment(site, copied(plan)).entities)
  for (const copy of copies) expect(look(site.doc, copy)).toEqual(['12,5', 0.25, 0.25, 0.25, 0.25])
  const ends = { p1: at(0), p2: at(3), at: at(1) }
  const added = createDimension(site.doc, { kind: 'aligned', ...ends }, 'Plan')
  expect(look(site.doc, [added, copies[0][1]])).toEqual(['3', 0.25, 0.25])
  const corner = { vertex: at(0), p1: at(3), p2: at(0, 3), at: at(2, 2) }
  const angle = createDimension(site.doc, { kind: 'angular3', ...corner }, 'Plan')
  expect(angle.dimText).toBe('90,00°')
  const known = ({ blocks, dimStyles }: Document) =>
    structuredClone([[...blocks.keys()].filter((name) => !isDimensionBlock(name)), dimStyles])
  expect(known(site.doc)[0]).toEqual(['NOTE', '*U1'])

  const before = known(plan)
  const back = pasteFragment(new Session(plan), copied(site.doc)).entities
  expect(look(plan, back.slice(0, 4))).toEqual(['12500', 250, 250, 250, 250])
  expect(known(plan)).toEqual(before)
})

test.each(['NOTES', 'STANDARD'])('texts keep the look that they have by the style %s', (name) => {
  const source = newDocument()
  addTextStyle(source, { name, font: 'Courier' })
  // A missing style looks like the standard one.
  addEntity(source, { ...makeMLeader(at(0), at(5), 'A'), textStyle: 'NOTES' })
  const doc = newDocument()
  const { entities } = pasteFragment(new Session(doc), copied(source))
  expect(entities).toMatchObject([{ textStyle: 'NOTES' }])
  expect(doc.textStyles.get('NOTES')?.font).toBe('Courier')
})

test('a multiline keeps its style where another has the same handle', () => {
  const style = (name: string, color: number) => ({
    name,
    flags: 0,
    elements: [{ offset: 0, color, linetype: 'BYLAYER' }],
    tags: [
      [2, name],
      [71, '1'],
      [49, '0'],
      [62, `${color}`],
    ] as [number, string][],
  })
  const source = newDocument()
  source.mlineStyles = new Map([['4F', style('WALL', 1)]])
  const vertex = { dir: at(1), miter: at(0, 1), params: [[0]], fills: [] }
  const verts = [0, 5].map((x) => ({ ...vertex, p: at(x) }))
  const mline = {
    styleH: '4F',
    styleName: 'WALL',
    scale: 1,
    just: 0,
    flags: 1,
    start: at(0),
    verts,
  }
  addEntity(source, { ...makeLine(at(0), at(1)), ...mline, type: 'MLINE' } as Entity)
  const doc = newDocument()
  doc.mlineStyles = new Map([['4F', style('FENCE', 2)]])
  const session = new Session(doc)
  const pasted = [1, 2].flatMap(() => pasteFragment(session, copied(source)).entities)
  for (const entity of pasted) {
    const used = entity.type === 'MLINE' && doc.mlineStyles.get(entity.styleH)
    expect(used).toMatchObject({ name: 'WALL', elements: [{ color: 1 }] })
  }
  expect(doc.mlineStyles.size).toBe(2)
  session.undo()
  session.undo()
  expect([...doc.mlineStyles.keys()]).toEqual(['4F'])
  // A sheet of a drawing without any such style.
  const drawing = newDocument()
  const sheet = new Session(documentView(drawing, { entities: [] }))
  pasteFragment(sheet, copied(source))
  expect(drawing.mlineStyles?.size).toBe(1)
  sheet.undo()
  expect(drawing.mlineStyles).toBeUndefined()
})

test('only a text with drawing objects is a fragment', () => {
  const text = fragmentDxf(house(), [...house().entities.map(({ id }) => id)])
  expect(readFragment(`\uFEFF\n \n${text}`)?.entities).toHaveLength(1)
  for (const other of [null, 'SECTION', 'hello', '0\nSECTION\nx', fragmentDxf(house(), [])]) {
    expect(readFragment(other)).toBeNull()
  }
})
