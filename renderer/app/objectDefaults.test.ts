import { expect, test } from 'vitest'
import { newDocument } from '../../src/core/model/document.ts'
import { newLayout } from '../../src/core/model/layouts.ts'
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
