import { expect, test } from 'vitest'
import { createDimension } from '../dimension/dimension.ts'
import { newDocument } from '../model/document.ts'
import { makeHatch, makeLine, makePolyline, makeText } from '../model/entities.ts'
import { Session } from '../model/session.ts'
import type { DimensionEntity } from '../model/types.ts'
import { defaultMatchSettings, matchProps, matchPropsEdit } from './matchProps.ts'

const at = (x: number, y: number) => ({ x, y })

test('upright text, plain hatches and thin polylines make others so', () => {
  const slanted = makeText(at(0, 0), 5, 'A', { oblique: 15, widthFactor: 2 })
  const upright = matchProps(makeText(at(9, 9), 3, 'B', { layer: 'Notes' }), slanted)
  expect(upright).toMatchObject({ text: 'A', height: 3, widthFactor: 1, layer: 'Notes' })
  expect(upright).not.toHaveProperty('oblique')

  const custom = makeHatch([], { solid: false, pattern: 'OWN' })
  custom.patLines = [{ angle: 0, base: at(0, 0), offset: at(0, 1), dashes: [] }]
  expect(matchProps(makeHatch([]), custom)).not.toHaveProperty('patLines')

  const wide = makePolyline([at(0, 0), at(1, 0)])
  wide.width = 3
  expect(matchProps(makePolyline([at(0, 0)], true), wide)).toMatchObject({ closed: true })
  expect(matchProps(makePolyline([at(0, 0)], true), wide)).not.toHaveProperty('width')
})

test('a group that is off stays as it was, and kinds that share nothing keep their own', () => {
  const source = makeLine(at(0, 0), at(1, 1), { color: 3, ltscale: 2 })
  const text = makeText(at(0, 0), 5, 'A', { color: 1 })
  const settings = { ...defaultMatchSettings(), color: false }
  expect(matchProps(source, text, settings)).toEqual({ ...text, ltscale: 2 })
})

test('a dimension takes the look of its new style, and undo gives the old one back', () => {
  const doc = newDocument()
  const def = { kind: 'aligned', p1: at(0, 0), p2: at(10, 0), at: at(5, 3) } as const
  const target = createDimension(doc, def)
  const source = createDimension(doc, def, 'Other')
  const s = new Session(doc)
  matchPropsEdit(s, source, [target.id, 999])
  const changed = doc.entities[0] as DimensionEntity
  expect(changed.style).toBe('Other')
  expect(changed.block).not.toBe(target.block)
  s.undo()
  expect(doc.entities[0]).toBe(target)
})
