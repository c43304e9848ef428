import { beforeEach, describe, expect, it } from 'vitest'
import { instantiate, makeAttdef } from '../blocks/attributes.ts'
import { makeBlock } from '../blocks/blocks.ts'
import { createDimension } from '../dimension/dimension.ts'
import { arrowLength } from '../dimension/drawnStyle.ts'
import {
  addCurrentLayer,
  deleteLayer,
  layerRenameError,
  renameLayer,
  setLayerProps,
} from '../layers/editing.ts'
import { spaceDoc } from '../layouts/spaces.ts'
import { makeViewport } from '../layouts/viewports.ts'
import { defaultDimStyle } from '../model/dimensionStyles.ts'
import { addBlock, addLayer, cloneEntity, deepCopy, newDocument } from '../model/document.ts'
import {
  entityHead,
  makeCircle,
  makeInsert,
  makeLeader,
  makeLine,
  makeMText,
  makePolyline,
  makeSolid,
  makeText,
} from '../model/entities.ts'
import { saveLayerState } from '../model/layerStates.ts'
import { newLayout } from '../model/layouts.ts'
import { Session } from '../model/session.ts'
import type {
  DimensionEntity,
  Document,
  Entity,
  EntityOf,
  InsertEntity,
  LeaderEntity,
  ProxyEntity,
  ViewportEntity,
} from '../model/types.ts'
import {
  addEntities,
  applyEditSet,
  eraseEntities,
  explodeEntities,
  extendCommand,
  offsetCommand,
  piecesAhead,
  recordViewportView,
  setDimStyle,
  setDrawingUnits,
  setEntityProps,
  setText,
  trimCommand,
  viewportView,
} from './editCommands.ts'
import { matchPropsEdit } from './matchProps.ts'
import { reasonInWords } from './refusals.ts'
import { mirrorEntities, moveEntities, rotateEntities, scaleEntities } from './transformCommands.ts'

const origin = { x: 0, y: 0 }
const at = (x: number, y = 0) => ({ x, y })
let doc: Document
let s: Session
const entity = (id: number) => doc.entities.find((e) => e.id === id)
const ids = () => doc.entities.map(({ id }) => id)

beforeEach(() => {
  doc = newDocument()
  s = new Session(doc)
})

it('edits a drawing through every command, back to the start and forth to the end', () => {
  addBlock(doc, 'B', origin, [makeLine(origin, at(1))])
  const definition = { kind: 'linear', p1: origin, p2: at(10), at: at(5, 5) } as const
  const dimension = createDimension(doc, definition, 'ISO-25').id
  const state = () => {
    const { entities, layers, dimStyles, units, header } = doc
    return deepCopy([entities, [...layers], [...dimStyles!], units, header.luprec ?? 4])
  }
  const states = [state()]
  const did = (label: string) => {
    expect(s.undoLabel).toBe(label)
    expect(s.undoStack.length).toBe(states.length)
    states.push(state())
  }
  const drawn = addEntities<Entity>(s, [
    makeLine(origin, at(10)),
    makeLine(at(5, -5), at(5, 5)),
    makeInsert('B', origin),
    makeText(origin, 1, 'a'),
    makeViewport(at(20), at(30, 10)),
  ])
  did('Draw')
  const [flat, upright, insert, text] = drawn.map(({ id }) => id)
  const window = drawn[4] as ViewportEntity
  const before = viewportView(window)
  window.viewHeight = 50
  recordViewportView(s, window, before)
  did('Viewport view')
  moveEntities(s, [flat, dimension], 1, 0)
  did('Move')
  const copy = moveEntities(s, [upright], 3, 0, { copy: true }).created[0].id
  did('Copy')
  rotateEntities(s, [insert], origin, 1)
  did('Rotate')
  scaleEntities(s, [text], origin, 2)
  did('Scale')
  mirrorEntities(s, [text], origin, at(0, 1), { deleteSource: true })
  did('Mirror')
  offsetCommand(s, flat, 1, at(5, 9))
  did('Offset')
  trimCommand(s, flat, [upright, copy], at(6))
  did('Trim')
  extendCommand(s, flat, [copy], at(4.5))
  did('Extend')
  explodeEntities(s, [insert])
  did('Explode')
  setEntityProps(s, [flat], { layer: 'New', alpha: 127 })
  did('Properties')
  setText(s, text, { text: 'b', height: 3 })
  did('Edit text')
  setLayerProps(s, 'New', { color: 1 })
  did('Layer')
  renameLayer(s, 'New', 'Newer')
  did('Rename layer')
  setDimStyle(s, 'ISO-25', { ...defaultDimStyle(), DIMTXT: 9 })
  did('Dimension Style')
  setDrawingUnits(s, { units: 6, luprec: 2 })
  did('Units')
  applyEditSet(s, 'Join', { change: [], remove: [flat], add: [makeCircle(at(1), 1)] })
  did('Join')
  eraseEntities(s, [text])
  did('Erase')
  deleteLayer(s, 'Newer')
  did('Delete layer')
  for (let i = states.length - 2; s.undo(); i--) expect(state()).toEqual(states[i])
  expect(s.dirty).toBe(false)
  for (let i = 1; s.redo(); i++) expect(state()).toEqual(states[i])
})

it('changes the dimensions of a style in the model while a sheet is in front', () => {
  const definition = { kind: 'linear', p1: origin, p2: at(10), at: at(5, 5) } as const
  createDimension(doc, definition, 'ISO-25')
  doc.layouts = [newLayout('Sheet', 1)]
  s.doc = spaceDoc(doc, doc.layouts[0])
  const heights = () => {
    const { block } = doc.entities[0] as DimensionEntity
    return doc.blocks.get(block)!.entities.flatMap((e) => (e.type === 'MTEXT' ? e.height : []))
  }
  setDimStyle(s, 'ISO-25', { ...defaultDimStyle(), DIMTXT: 9 })
  expect(heights()).toEqual([9])
  s.undo()
  expect(heights()).toEqual([2.5])
})

describe('transforming', () => {
  it('reports what cannot move and moves the rest', () => {
    const proxy = { ...entityHead('PROXY'), name: 'X', parts: [] } as ProxyEntity
    addEntities<Entity>(s, [proxy, makeLine(origin, at(1))])
    const outcome = moveEntities(s, [1, 2, 2, 99], 5, 0)
    expect(outcome).toEqual({ done: 1, failed: [{ id: 1, reason: 'SHEAR' }], created: [] })
    expect(entity(2)).toMatchObject({ p1: at(5) })
    moveEntities(s, [1], 5, 0)
    expect(s.undoStack.length).toBe(2)
  })

  it('keeps a dimension a dimension', () => {
    const { id } = createDimension(doc, { kind: 'aligned', p1: origin, p2: at(10), at: at(5, 5) })
    moveEntities(s, [id], 5, 0)
    expect(entity(id)).toMatchObject({ type: 'DIMENSION', def: { p1: at(5) } })
  })

  it('tells when a dimension of another program is drawn anew', () => {
    const placed = { kind: 'aligned', p1: origin, p2: at(10), at: at(5, 5) } as const
    const read = Object.assign(createDimension(doc, placed), { raw: [], dimType: 160 })
    expect(moveEntities(s, [read.id], 5, 0).notes).toBeUndefined()
    s.undo()
    const { notes } = rotateEntities(s, [read.id], origin, 1)
    expect(notes).toEqual(["Dimension regenerated with Kelvane's text placement."])
  })

  it('tells that a locked VIEWPORT prints in another scale', () => {
    addEntities(s, [makeViewport(origin, at(20, 10))])
    expect(scaleEntities(s, [1], origin, 2).notes).toEqual([])
    s.transact('Lock', (tx) => tx.replace({ ...(entity(1) as ViewportEntity), locked: true }))
    expect(rotateEntities(s, [1], origin, 1).notes).toEqual([])
    expect(scaleEntities(s, [1], origin, 0.5).notes?.join()).toContain('0.5 times as large')
  })

  it('moves a clipped VIEWPORT and its boundary together, whichever was chosen', () => {
    const clip = makePolyline([at(6, 1), at(14, 1), at(14, 9), at(6, 9)], true)
    addEntities<Entity>(s, [{ ...makeViewport(origin, at(20, 10)), clipId: 2 }, clip])
    for (const id of [1, 2]) expect(moveEntities(s, [id], 1, 0).done).toBe(2)
    expect(entity(1)).toMatchObject({ c: at(12, 5), width: 8, height: 8 })
    const { created } = moveEntities(s, [1], 0, 50, { copy: true })
    expect(created).toHaveLength(1)
    expect(created[0]).not.toHaveProperty('clipId')
  })

  it('gives a VIEWPORT turned off the axes a boundary', () => {
    addEntities(s, [makeViewport(origin, at(20, 10))])
    expect(rotateEntities(s, [1], origin, Math.PI / 2).created).toEqual([])
    const { created } = rotateEntities(s, [1], origin, Math.PI / 6)
    expect(created).toMatchObject([{ type: 'LWPOLYLINE', closed: true, id: 2 }])
    expect(entity(1)).toMatchObject({ clipId: 2 })
    s.undo()
    expect([ids(), entity(1)]).toEqual([[1], expect.not.objectContaining({ clipId: 2 })])
  })
})

describe('exploding', () => {
  it('gives the pieces the properties of their source, and no link to it', () => {
    const byBlock = { color: 0, linetype: 'BYBLOCK', lineweight: -2, alpha: -2 }
    const parts = [makeLine(origin, at(1), byBlock), makeLine(origin, at(1), { layer: 'B' })]
    const otherVariant = { ...makeCircle(origin, 1), invisible: true }
    addBlock(doc, 'B', origin, [...parts, otherVariant])
    const look = { layer: 'A', color: 3, linetype: 'DASHED', lineweight: 0.13, alpha: 99 }
    addEntities(s, [makeInsert('B', at(5), look)])
    const { done, created } = explodeEntities(s, [1, 1])
    expect([done, ids()]).toEqual([2, [2, 3]])
    expect(created).toMatchObject([
      { ...look, p1: at(5) },
      { layer: 'B', color: 256, linetype: 'BYLAYER', lineweight: -1 },
    ])
    expect(created[0]).not.toHaveProperty('parent')
  })

  it('hides nothing that lay over the block', () => {
    const room = [at(0), at(9), at(0, 9), at(9, 9)]
    addBlock(doc, 'Room', origin, [makeSolid(room), makeLine(origin, at(9))])
    addEntities<Entity>(s, [makeInsert('Room', origin), makeText(origin, 1, 'KITCHEN')])
    explodeEntities(s, [1])
    expect(doc.entities.map(({ type }) => type)).toEqual(['SOLID', 'LINE', 'TEXT'])
    s.undo()
    expect(ids()).toEqual([1, 2])
  })

  it('leaves alone what has no pieces to leave behind', () => {
    const xref = { path: 'a.dwg', flags: 4, overlay: false, status: 'notfound' } as const
    addBlock(doc, 'X').xref = xref
    addBlock(doc, 'Line', origin, [makeLine(origin, at(1))])
    const inserts = [
      makeInsert('X', origin),
      makeInsert('Missing', origin),
      makeInsert('Line', origin, { cols: 32767, rows: 32767 }),
    ]
    addEntities<Entity>(s, [makeCircle(origin, 1), ...inserts])
    const { failed } = explodeEntities(s, [1, 2, 3, 4])
    const reasons = ['NOT_EXPLODABLE', 'XREF', 'NOT_EXPLODABLE', 'TOO_LARGE']
    expect(failed.map(({ reason }) => reason)).toEqual(reasons)
    expect([ids(), s.undoStack.length]).toEqual([[1, 2, 3, 4], 1])
  })

  it('leaves what clips a window of a sheet', () => {
    addEntities(s, [makeViewport(origin, at(10, 5))])
    rotateEntities(s, [1], origin, 0.5)
    expect(explodeEntities(s, [2]).failed).toEqual([{ id: 2, reason: 'CLIPS' }])
    expect(ids()).toEqual([1, 2])
  })

  it('leaves a round boundary whole, which would no longer clip its window as an arc', () => {
    const sheet = newLayout('Sheet', 1)
    const session = new Session(spaceDoc(doc, sheet))
    addEntities(session, [makeCircle(at(5, 5), 5), makeLine(at(5, -5), at(5, 15))])
    addEntities(session, [{ ...makeViewport(origin, at(10, 10)), clipId: 1 }])
    const before = [...sheet.entities]
    const refused = trimCommand(session, 1, [2], at(10, 5)).failed.map(reasonInWords)
    expect(refused).toEqual(['it clips a viewport'])
    expect(() => applyEditSet(session, 'Join', { change: [], remove: [1], add: [] })).toThrow()
    expect(sheet.entities).toEqual(before)
  })

  it('takes dimensions out of a block as what they are', () => {
    const measured = { kind: 'aligned', p1: origin, p2: at(10), at: at(5, 5) } as const
    const { block } = makeBlock(doc, 'B', [createDimension(doc, measured)], origin)
    doc.blocks.set('B', block)
    const place = (o: object) => addEntities(s, [makeInsert('B', at(5), o)])[0].id
    const ids = [place({}), place({ rot: 90 }), place({ sx: 2, sy: 2 })]
    const { created, notes } = explodeEntities(s, ids)
    expect(notes).toEqual([expect.stringMatching(/^1 dimension\(s\) became blocks/)])
    expect(created).toMatchObject([
      { type: 'DIMENSION', dimText: '10', def: { p1: at(5), p2: at(15) } },
      { type: 'DIMENSION', dimText: '10', def: { p1: at(5) } },
      // In twice the size it would say 20.
      { type: 'INSERT', sx: 2 },
    ])
  })

  it('leaves the arrowhead of a leader as large as it was shown', () => {
    const leader = makeLeader([origin, at(9)])
    addBlock(doc, 'Note', origin, [leader])
    const insert = makeInsert('Note', origin, { sx: 0.01, sy: 0.01, rot: 30 })
    addEntities(s, [insert])
    const [piece] = explodeEntities(s, [1]).created as LeaderEntity[]
    expect(arrowLength(doc, piece)).toBeCloseTo(arrowLength(doc, leader) / 100, 9)
  })

  it('leaves nothing of dimensions in the drawing when it is given up on the way', () => {
    const measured = { kind: 'aligned', p1: origin, p2: at(10), at: at(5, 5) } as const
    const dimension = createDimension(doc, measured)
    const { block } = makeBlock(doc, 'B', [dimension, makeLine(origin, at(1))], origin)
    doc.blocks.set('B', block)
    const inserts = Array.from({ length: 20 }, () => makeInsert('B', at(5)))
    const ids = addEntities(s, inserts).map(({ id }) => id)
    const before = [...doc.blocks.keys()]
    const steps = piecesAhead(doc, ids)
    steps.next()
    steps.next()
    expect(doc.blocks.size).toBeGreaterThan(before.length)
    steps.return(undefined as never)
    expect([...doc.blocks.keys()]).toEqual(before)
  })

  it('turns polyline segments into lines and arcs', () => {
    addEntities(s, [makePolyline([{ x: 0, y: 0, bulge: 1 }, at(2), at(1, 5)], true)])
    expect(explodeEntities(s, [1]).created.map(({ type }) => type)).toEqual(['ARC', 'LINE', 'LINE'])
  })

  it('tells that polylines lost their width', () => {
    const thin = makePolyline([at(0), at(2)])
    const tapered = thin.vertices.map((vertex) => ({ ...vertex, sw: 2, ew: 0 }))
    addEntities(s, [{ ...thin, width: 3 }, { ...thin, vertices: tapered }, thin])
    const { notes } = explodeEntities(s, [1, 2, 3])
    expect(notes).toEqual([expect.stringMatching(/^2 polyline\(s\) lost their width/)])
  })
})

it('tells in words why a text or something closed is neither cut nor lengthened', () => {
  const line = makeLine(at(3, -9), at(3, 9))
  addEntities(s, [makeText(at(3), 1, 'M'), makePolyline([at(2), at(4), at(4, 2)], true), line])
  const told = [trimCommand(s, 1, [3], at(3)), extendCommand(s, 2, [3], at(2))]
  expect(told.map(({ failed }) => reasonInWords(failed[0]))).toEqual([
    'not possible with texts',
    'it is closed',
  ])
})

it('cuts and lengthens lines, and says why not', () => {
  const upright = (x: number) => makeLine(at(x, -1), at(x, 1))
  addEntities(s, [makeLine(origin, at(10)), upright(3), upright(6), upright(20)])
  const steps = s.undoStack.length
  expect(trimCommand(s, 1, [1, 4], at(5)).failed).toEqual([{ id: 1, reason: 'NO_INTERSECTION' }])
  expect(extendCommand(s, 1, [2], at(9)).failed).toEqual([{ id: 1, reason: 'NO_BOUNDARY' }])
  expect(offsetCommand(s, 99, 1, origin).failed).toEqual([{ id: 99, reason: 'NOT_FOUND' }])
  expect(s.undoStack.length).toBe(steps)
  expect(trimCommand(s, 1, [2, 3], at(5))).toEqual({ done: 1, failed: [] })
  expect([entity(1), entity(5)]).toMatchObject([{ p2: at(3) }, { p1: at(6), p2: at(10) }])
  expect(extendCommand(s, 5, [4], at(9)).done).toBe(1)
  expect(entity(5)).toMatchObject({ p2: at(20) })
})

it('creates the layer an entity is moved to, in the same step', () => {
  addEntities(s, [makeLine(origin, at(1), { alpha: 100 })])
  expect(setEntityProps(s, [1, 99], { layer: 'New', alpha: undefined })).toBe(1)
  expect(entity(1)).not.toHaveProperty('alpha')
  s.undo()
  expect([entity(1)?.alpha, doc.layers.has('New')]).toEqual([100, false])
})

it('takes the picture of a dimension or table along to another layer, where it was drawn on that of the object', () => {
  const layer = 'Old'
  const definition = { kind: 'aligned', p1: origin, p2: at(9), at: at(5, 3) } as const
  const dimension = createDimension(doc, definition, 'A', { layer })
  for (const piece of doc.blocks.get(dimension.block)!.entities) piece.layer = layer
  addBlock(doc, '*T1', origin, [makeLine(origin, at(9), { layer })])
  addEntities(s, [{ ...makeInsert('*T1', origin, { layer }), table: { raw: [] } }])
  const layers = () =>
    new Set(
      doc.entities.flatMap((e) => {
        const { block } = e as DimensionEntity | InsertEntity
        return doc.blocks.get(block)!.entities.map((piece) => piece.layer)
      }),
    )
  setEntityProps(s, ids(), { layer: 'New' })
  expect(layers()).toEqual(new Set(['New']))
  matchPropsEdit(s, makeLine(origin, at(1), { layer: 'Newer' }), ids())
  expect(layers()).toEqual(new Set(['Newer']))
  s.undo()
  s.undo()
  expect(layers()).toEqual(new Set(['Old']))
})

it('keeps a text as it was where a value makes no sense', () => {
  addEntities<Entity>(s, [
    makeMText(origin, 2, 'a'),
    makeAttdef(origin, 1, 'ROOM'),
    makeCircle(origin, 1),
  ])
  setText(s, 1, { height: -1, attach: 10 })
  expect(entity(1)).toMatchObject({ height: 2, attach: 1, text: 'a' })
  setText(s, 2, { text: 'WEST HALL ' })
  setText(s, 2, { text: ' ' })
  expect(entity(2)).toMatchObject({ text: 'WEST_HALL', attdef: { tag: 'WEST_HALL' } })
  expect(setText(s, 3, { text: 'x' })).toBe(false)
})

it('takes a text that is emptied out of the drawing', () => {
  const [text] = addEntities(s, [makeText(origin, 1, 'a'), makeMText(origin, 1, 'b')])
  setText(s, text.id, { text: ' ' })
  expect(s.doc.entities).toMatchObject([{ text: 'b' }])
  s.undo()
  expect(s.doc.entities).toMatchObject([{ text: 'a' }, { text: 'b' }])
})

describe('layers', () => {
  it.each([
    ['none', 'A', 'No such layer.'],
    ['0', '', 'Layer 0 cannot be renamed.'],
    ['X|A', 'B', 'Xref-dependent layers cannot be renamed.'],
    ['Walls', ' ', 'The layer name cannot be empty.'],
    ['Walls', 'a*', 'A layer name cannot contain < > / \\ " : ; ? * | , = `'],
    ['Walls', 'A ', 'A layer name cannot start or end with a space.'],
    ['Walls', 'DOORS', 'A layer named "Doors" already exists.'],
    ['Walls', 'WALLS', ''],
  ])('%j may be renamed to %j: %s', (from, to, message) => {
    for (const name of ['Walls', 'Doors', 'X|A']) addLayer(doc, { name })
    expect(layerRenameError(doc, from, to)).toBe(message)
  })

  it('take everything that names them along, and back', () => {
    for (const name of ['Walls', 'Doors', 'DOORS']) addLayer(doc, { name, color: 3 })
    const inBlock = makeLine(origin, at(1), { layer: 'WALLS' })
    const block = addBlock(doc, 'B', origin, [
      inBlock,
      makeAttdef(origin, 1, 'T', { layer: 'Walls' }),
    ])
    const insert = instantiate(block, origin)
    const viewport: ViewportEntity = { ...makeViewport(origin, at(1)), frozen: ['Doors', 'Walls'] }
    doc.layouts = [{ ...newLayout('L', 1), entities: [viewport] }]
    addEntities<Entity>(s, [insert, makeLine(origin, at(1), { layer: 'DOORS' })])
    const current = { layer: 'Walls' }
    doc.header.currentLayer = 'Walls'
    saveLayerState(s, 'Day')
    const named = () => [
      inBlock.layer,
      insert.attribs![0].layer,
      viewport.frozen[1],
      current.layer,
      doc.header.currentLayer,
      doc.layerStates!.get('DAY')!.currentLayer,
      [...doc.layerStates!.get('DAY')!.layers.keys()][1],
    ]
    renameLayer(s, 'Walls', 'Brick', { current })
    expect(named()).toEqual(Array(7).fill('Brick'))
    expect([[...doc.layers.keys()].at(-1), doc.layers.get('Brick')?.color]).toEqual(['Brick', 3])
    renameLayer(s, 'Doors', 'Gates')
    expect([viewport.frozen[0], entity(2)?.layer]).toEqual(['Gates', 'DOORS'])
    s.undo()
    s.undo()
    expect(named()).toEqual(['WALLS', ...Array(6).fill('Walls')])
    expect([...doc.layers.keys()]).toEqual(['0', 'Walls', 'Doors', 'DOORS'])
  })

  it('are renamed in the drawing and in the block being edited, each to be undone where it is', () => {
    addLayer(doc, { name: 'A' })
    const drawn = makeLine(origin, at(1), { layer: 'A' })
    addEntities(s, [drawn])
    const copy = { ...cloneEntity(drawn), id: 1 }
    const blockDoc: Document = Object.create(doc, {
      modelDoc: { value: doc },
      entities: { value: [copy] },
    })
    const editor = new Session(blockDoc, { tableSession: s })
    renameLayer(editor, 'A', 'B', { doc })
    expect([drawn.layer, copy.layer]).toEqual(['B', 'B'])
    s.undo()
    expect([drawn.layer, doc.layers.has('A')]).toEqual(['A', true])
  })

  it('stay current when an older layer is taken back or gets its name back', () => {
    const current = { layer: '0' }
    addCurrentLayer(s, 'New', current)
    s.undo()
    expect(current.layer).toBe('0')
    s.redo()
    expect(current.layer).toBe('New')
    renameLayer(s, 'New', 'Renamed', { current })
    addLayer(doc, { name: 'Walls' })
    current.layer = 'Walls'
    s.undo()
    s.undo()
    expect(current.layer).toBe('Walls')
  })

  it('stay while anything is on them, an attribute too', () => {
    addLayer(doc, { name: 'TXT' })
    const attribs = [makeText(origin, 1, 'a', { layer: 'TXT' })]
    addEntities(s, [{ ...makeInsert('B', origin), attribs }])
    expect([deleteLayer(s, 'TXT'), deleteLayer(s, '0'), deleteLayer(s, 'none')]).toEqual(
      Array(3).fill(false),
    )
    const e = createDimension(doc, { kind: 'aligned', p1: origin, p2: at(9), at: at(5, 3) })
    for (const piece of doc.blocks.get(e.block)!.entities) piece.layer = 'TXT'
    eraseEntities(s, [1])
    expect(deleteLayer(s, 'TXT')).toBe(false)
    eraseEntities(s, [e.id])
    expect(deleteLayer(s, 'TXT')).toBe(true)
  })
})

it('records a zoom through a VIEWPORT as one step of its layout', () => {
  const sheetWindow = { ...makeViewport(origin, at(20, 10)), id: 1 } as EntityOf<'VIEWPORT'>
  const layout = Object.create(doc, {
    modelDoc: { value: doc },
    entities: { value: [sheetWindow] },
  })
  const before = viewportView(sheetWindow)
  s.viewPending = true
  expect([recordViewportView(s, sheetWindow, before, layout), s.viewPending]).toEqual([
    false,
    false,
  ])
  sheetWindow.viewCenter = at(7)
  expect(recordViewportView(s, sheetWindow, before, layout)).toBe(true)
  expect([sheetWindow.viewCenter, s.doc, s.undoStack[0].doc]).toEqual([at(7), doc, layout])
  s.undo()
  expect(viewportView(sheetWindow)).toEqual(before)
})

it('changes the units only when they differ', () => {
  expect(setDrawingUnits(s, { units: 0, luprec: 4 })).toBe(false)
  expect(setDrawingUnits(s, { units: 4, luprec: 4 })).toBe(true)
})
