import { expect, test } from 'vitest'
import { newDocument } from '../model/document.ts'
import { makeArc, makeLine, makeMText, makePolyline } from '../model/entities.ts'
import { listEntities, listEntity } from './listing.ts'

const doc = newDocument()
const at = (x: number, y: number) => ({ x, y })

test('a line is listed with its length in the units of the drawing', () => {
  const line = makeLine(at(0, 0), at(3, 4), { color: 3, layer: 'Walls' })
  line.id = 0x2f
  expect(listEntity(line, doc, { prec: 2, units: 4 })).toBe(`LINE   Layer: "Walls"
    Handle = 2F
    Color = 3 (green)   Linetype = BYLAYER
    from point, X = 0  Y = 0
    to point,   X = 3  Y = 4
    Length = 5 mm,  Angle in XY plane = 53.1301°
    Delta X = 3,  Delta Y = 4`)
})

test('arcs run past the zero angle, and bulged polylines along their arcs', () => {
  expect(listEntity(makeArc(at(0, 0), 180 / Math.PI, 350, 10), doc)).toContain('length 20')
  expect(listEntity(makeArc(at(0, 0), 180 / Math.PI, 30, 30), doc)).toContain('length 360')
  const half = makePolyline([
    { ...at(0, 0), bulge: 1 },
    { ...at(2, 0), bulge: 1 },
  ])
  expect(listEntity(half, doc)).toContain('length 3.1416')
  expect(listEntity({ ...half, closed: true }, doc)).toContain('length 6.2832')
})

test('a text is listed with the height that its letters have', () => {
  expect(listEntity(makeMText(at(0, 0), 5, '{\\H2.5;Room}'), doc)).toContain('height 2.5\n')
})

test('an outline has its area, whether it is flagged closed or ends on its first corner', () => {
  const corners = [at(0, 0), at(4, 0), at(4, 3)]
  const outlines = [makePolyline(corners, true), makePolyline([...corners, corners[0]])]
  for (const outline of outlines) expect(listEntity(outline, doc)).toContain('area 6\n')
  expect(listEntity(makePolyline(corners), doc)).not.toContain('area')
})

test('a long polyline is cut short, and so is the list of a whole drawing', () => {
  const long = makePolyline(Array.from({ length: 60 }, (_, x) => at(x, 0)))
  expect(listEntity(long, doc).split('\n').at(-1)).toBe('    … 10 more vertices')
  const lines = Array.from({ length: 2010 }, (_, x) => makeLine(at(x, 0), at(x, 1)))
  expect(listEntities(lines, doc).split('\n\n').slice(1999)).toEqual([
    listEntity(lines[1999], doc),
    '… 10 more objects',
  ])
})
