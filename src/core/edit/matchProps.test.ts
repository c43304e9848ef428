import { expect, test } from 'vitest'
import { createDimension } from '../dimension/dimension.ts'
import { resolveDimStyle } from '../model/dimensionStyles.ts'
import { newDocument } from '../model/document.ts'
import { makeHatch, makeLine, makeMText, makePolyline, makeText } from '../model/entities.ts'
import { Session } from '../model/session.ts'
import type { DimensionEntity } from '../model/types.ts'
import { setDimStyle } from './editCommands.ts'
import { defaultMatchSettings, matchProps, matchPropsEdit } from './matchProps.ts'

const at = (x: number, y: number) => ({ x, y })

test('upright text, plain hatches and thin polylines make others so, and leave them their shape', () => {
  const slanted = makeText(at(0, 0), 5, 'A', { oblique: 15, widthFactor: 2 })
  const upright = matchProps(makeText(at(9, 9), 3, 'B', { layer: 'Notes' }), slanted)
  expect(upright).toMatchObject({ text: 'A', height: 3, widthFactor: 1, layer: 'Notes' })
  expect(upright).not.toHaveProperty('oblique')
  const fraction = makeMText(at(0, 0), 2, '{\\H1.4;\\S1/2;}')
  expect(matchProps(slanted, fraction)).toMatchObject({ height: 5, text: '{\\H3.5;\\S1/2;}' })

  const custom = makeHatch([], { solid: false, pattern: 'OWN' })
  custom.patLines = [{ angle: 0, base: at(0, 0), offset: at(0, 1), dashes: [] }]
  expect(matchProps(makeHatch([]), custom)).not.toHaveProperty('patLines')

  const wide = makePolyline([at(0, 0), at(1, 0)])
  wide.width = 3
  expect(matchProps(makePolyline([at(0, 0)], true), wide)).toMatchObject({ closed: false })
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

test('dimensions of a style without a scale keep theirs under a new text height, and give it to others', () => {
  const doc = newDocument()
  const def = { kind: 'aligned', p1: at(0, 0), p2: at(9000, 0), at: at(50, 300) } as const
  createDimension(doc, def, 'Sheets').dimOverrides = { DIMSCALE: 65 }
  const plain = createDimension(doc, def)
  const style = { ...resolveDimStyle(doc, 'Sheets'), DIMTXT: 2, DIMSCALE: 0 }
  const s = new Session(doc)
  const heights = () =>
    doc.entities.map((e) =>
      doc.blocks.get((e as DimensionEntity).block)?.entities.flatMap((piece) => {
        return piece.type === 'MTEXT' ? [piece.height] : []
      }),
    )
  setDimStyle(s, 'Sheets', style)
  // From now on, only its picture tells the scale.
  delete (doc.entities[0] as DimensionEntity).dimOverrides
  setDimStyle(s, 'Sheets', { ...style, DIMTXT: 4 })
  matchPropsEdit(s, doc.entities[0], [plain.id])
  expect(heights()).toEqual([[260], [260]])
})
