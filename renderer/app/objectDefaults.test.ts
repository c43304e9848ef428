import { expect, test } from 'vitest'
import { newDocument } from '../../src/core/model/document.ts'
import { newLayout } from '../../src/core/model/layouts.ts'
import type { Document, Layout } from '../../src/core/model/types.ts'
import type { Viewport } from '../viewport/viewport.ts'
import { ObjectDefaults } from './objectDefaults.ts'

test('a height of letters holds for its drawing, for others where it can be read, and for all sheets', () => {
  const view = { cx: 0, cy: 0, zoom: 0.05, width: 1000, height: 800 }
  const vp = { doc: newDocument(), view, layout: null, mspace: null } as unknown as Viewport
  const defaults = new ObjectDefaults(vp)
  expect(defaults.textHeight).toBeNull()
  const plan = vp.doc
  defaults.textHeight = 125

  vp.doc = newDocument()
  expect(defaults.textHeight).toBe(125)
  for (const zoom of [0.01, 5]) {
    vp.view = { ...view, zoom }
    expect(defaults.textHeight).toBeNull()
  }
  defaults.textHeight = 2

  vp.layout = newLayout('Sheet', 1)
  expect(defaults.textHeight).toBeNull()
  defaults.textHeight = 3.5
  vp.layout = newLayout('In inches', 2)
  vp.layout.plot.units = 0
  expect(defaults.textHeight).toBe(0.137795)

  Object.assign(vp, { doc: plan, layout: null })
  expect(defaults.textHeight).toBe(125)
})

test('a scale of patterns holds for its drawing, for others in the same unit, and for all sheets', () => {
  const inUnit = (units: number) => ({ ...newDocument(), units })
  const [plan, detail, site] = [inUnit(4), inUnit(4), inUnit(6)]
  const vp = { doc: plan, layout: null, mspace: null } as unknown as Viewport
  const defaults = new ObjectDefaults(vp)
  const scaleIn = (doc: Document, layout: Layout | null = null) => {
    Object.assign(vp, { doc, layout })
    return defaults.hatchScale
  }
  defaults.hatchScale = 50
  expect([scaleIn(detail), scaleIn(site), scaleIn(plan, newLayout('Sheet', 1))]).toEqual([50, 1, 1])
  defaults.hatchScale = 2
  expect(scaleIn(detail)).toBe(50)
  defaults.hatchScale = 5
  expect([scaleIn(plan), scaleIn(site, newLayout('Sheet', 1))]).toEqual([50, 2])
})
