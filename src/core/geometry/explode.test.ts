import { describe, expect, test } from 'vitest'
import { addBlock, newDocument } from '../model/document.ts'
import { makeInsert, makePoint, makePolyline, makeText } from '../model/entities.ts'
import type { InsertEntity, TextEntity } from '../model/types.ts'
import { explode } from './explode.ts'

const point = (x: number, y: number) => ({ x, y })

test('a polyline becomes lines and arcs with its own properties', () => {
  const look = {
    layer: 'walls',
    color: 3,
    linetype: 'DASHED',
    lineweight: 0.5,
    ltscale: 2,
    alpha: 99,
  }
  const square = makePolyline([point(0, 0), point(1, 0), point(1, 1), point(0, 1)], true, look)
  const pieces = explode({ ...square, id: 9 }, null)
  expect(pieces).toHaveLength(4)
  for (const piece of pieces) expect(piece).toMatchObject({ type: 'LINE', id: 0, ...look })
  const arcOf = (bulge: number) =>
    explode(makePolyline([{ ...point(0, 0), bulge }, point(2, 0)]), null)
  const half = { type: 'ARC', c: { x: 1 }, r: 1 }
  expect(arcOf(1)).toMatchObject([{ ...half, a0: 180, a1: expect.closeTo(0) }])
  expect(arcOf(-1)).toMatchObject([{ ...half, a0: expect.closeTo(0), a1: 180 }])
})

describe('an INSERT', () => {
  const doc = newDocument()
  const definition = (flags: number): TextEntity => ({
    ...makeText(point(0, 0), 1, 'TAG'),
    attdef: { tag: 'TAG', prompt: '', default: `flags ${flags}`, flags },
  })
  const attribute = (flags: number): TextEntity => ({
    ...makeText(point(0, 0), 1, `value ${flags}`),
    attrib: { tag: 'TAG', flags },
  })

  test('gives its cells row by row, then its visible attributes once', () => {
    addBlock(doc, 'PAIR', point(0, 0), [
      { ...makePoint(point(0, 0)), id: 5 },
      makeInsert('OTHER', point(1, 0)),
    ])
    const insert: InsertEntity = {
      ...makeInsert('PAIR', point(0, 0), { cols: 3, rows: 2, colSp: 10, rowSp: 100 }),
      attribs: [attribute(0), attribute(1)],
    }
    const pieces = explode(insert, doc)
    expect(pieces).toHaveLength(13)
    expect(
      pieces.slice(0, 12).map((piece) => 'p' in piece && piece.p && piece.p.x + piece.p.y),
    ).toEqual([0, 1, 10, 11, 20, 21, 100, 101, 110, 111, 120, 121])
    expect([pieces[0].id, pieces[0].parent]).toEqual([5, insert])
    expect(pieces[12]).toMatchObject({ type: 'TEXT', text: 'value 0', id: 0 })
    expect(pieces[12]).not.toHaveProperty('attrib')
  })

  test('leaves text where a mirrored block shows it', () => {
    addBlock(doc, 'LABEL', point(0, 0), [makeText(point(1, 2), 1, 'Pump')])
    const [text] = explode(makeInsert('LABEL', point(0, 0), { sx: -1 }), doc)
    expect(text).toMatchObject({ p: point(-1, 2), rot: 0, hAlign: 2 })
  })

  test('shows attribute definitions that are constant and visible', () => {
    addBlock(doc, 'TAGS', point(0, 0), [0, 1, 2, 3].map(definition))
    const pieces = explode(makeInsert('TAGS', point(0, 0)), doc)
    expect(pieces).toMatchObject([{ text: 'flags 2' }])
    expect(pieces[0]).not.toHaveProperty('attdef')
  })

  test('without its block gives nothing, of an endless array refuses', () => {
    expect(explode({ ...makeInsert('NONE', point(0, 0)), attribs: [attribute(0)] }, doc)).toEqual(
      [],
    )
    const array = makeInsert('PAIR', point(0, 0), { cols: 32767, rows: 32767 })
    expect(() => explode(array, doc)).toThrow(expect.objectContaining({ code: 'TOO_LARGE' }))
  })
})
