/*
 * Checks when a dimension shows its block's own entities and when it is rebuilt from its
 * definition. The cases share one document, so each block is named after its x position.
 */
import { describe, expect, test } from 'vitest'
import { addBlock, newDocument } from '../model/document.ts'
import { makeDimension, makeInsert, makeLine } from '../model/entities.ts'
import type { DimensionEntity } from '../model/types.ts'
import { dimensionContent } from './dimensionContent.ts'

const point = (x: number, y: number) => ({ x, y })

describe('a dimension', () => {
  const doc = newDocument()
  const dimensionWithBlockAt = (x: number): DimensionEntity => {
    addBlock(doc, `*D${x}`, point(0, 0), [makeLine(point(x, 0), point(x + 10, 0))])
    return {
      ...makeDimension(`*D${x}`),
      layer: 'dims',
      def: { kind: 'aligned', p1: point(0, 0), p2: point(10, 0), at: point(5, 3) },
      dimOverrides: { DIMLFAC: 0.5 },
    }
  }

  test('shows its block as it is, unless that lies far from what it measures', () => {
    expect(dimensionContent(dimensionWithBlockAt(100), doc)).toEqual({
      entities: doc.blocks.get('*D100')?.entities,
      regenerated: false,
    })
    // The block now starts 990 beyond p2, against 90 before; the limit is 50 times a size of about
    // 10.
    const { entities, regenerated } = dimensionContent(dimensionWithBlockAt(1000), doc)
    expect(regenerated).toBe(true)
    // The measured length of 10 times DIMLFAC 0.5 gives 5.
    expect(entities.find((entity) => entity.type === 'MTEXT')).toMatchObject({ text: /^5\b/ })
  })

  test('whose block comes back to it ends there', () => {
    const dimension = dimensionWithBlockAt(2000)
    addBlock(doc, 'LOOP', point(0, 0), [dimension])
    // Measuring the block now leads back to this dimension, which finds its provisional content
    // already stored.
    doc.blocks.get('*D2000')?.entities.push(makeInsert('LOOP', point(0, 0)))
    expect(dimensionContent(dimension, doc).regenerated).toBe(true)
  })
})
