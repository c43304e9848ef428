import { expect, test } from 'vitest'
import { addBlock, addEntity, newDocument } from '../model/document.ts'
import { entityHead } from '../model/entities.ts'
import { imageFromTags } from '../objects/image.ts'
import { countFrom, hasFullPaths } from './fullPaths.ts'

test('a drawing names its pictures and references as seen from its first folder, unless that was not written', () => {
  const doc = newDocument()
  const def = { path: '/job/pix/logo.png', size: { x: 2, y: 2 }, pixel: { x: 1, y: 1 } }
  const shared = { ...def, units: 0, loaded: 1 }
  for (const holder of [doc, addBlock(doc, 'TITLE')]) {
    const picture = { ...entityHead('IMAGE'), ...imageFromTags([]), path: def.path, def: shared }
    if (holder === doc) addEntity(doc, picture)
    else holder.entities.push(picture)
  }
  addBlock(doc, 'PLAN').xref = { path: '/job/arch/plan.dwg', status: 'loaded' }
  doc.images = new Map([[def.path, { status: 'loaded', file: def.path }]])
  const named = () => {
    const pictures = [doc, doc.blocks.get('TITLE')!].flatMap(({ entities }) =>
      entities.flatMap((e) => (e.type === 'IMAGE' ? [e.path, e.def?.path] : [])),
    )
    return [...new Set(pictures), doc.blocks.get('PLAN')?.xref?.path]
  }

  expect(hasFullPaths(doc)).toBe(true)
  const undo = countFrom('/job/el/power.dxf', doc)
  expect(named()).toEqual(['../pix/logo.png', '../arch/plan.dwg'])
  expect(hasFullPaths(doc)).toBe(false)
  expect(doc.images.get('../pix/logo.png')?.status).toBe('loaded')
  undo()
  expect(named()).toEqual([def.path, '/job/arch/plan.dwg'])
})
