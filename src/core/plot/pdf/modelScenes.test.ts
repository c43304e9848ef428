import { expect, test } from 'vitest'
import { addEntity, newDocument } from '../../model/document.ts'
import { makeCircle, makeInsert, makeLine } from '../../model/entities.ts'
import { drain } from '../../model/steps.ts'
import type { Entity } from '../../model/types.ts'
import { docWithFrozen } from '../../scene/draw/paperSheet.ts'
import { buildScene } from '../../scene/scene.ts'
import { memoModelScene } from './modelScenes.ts'
import type { PlotScene } from './options.ts'

const at = (x: number, y: number) => ({ x, y })
const on = <E extends Entity>(layer: string, entity: E): E => ({ ...entity, layer })

function shown(scene: PlotScene, box?: { minx: number; miny: number; maxx: number; maxy: number }) {
  const items = drain(scene.itemList(box))
  return Array.from({ length: items.length }, (_, i) => {
    const item = items.at(i)
    return item && 'ops' in item && [item.id, item.style.layerName, [...item.ops]]
  })
}

test('a scene derived from another shows what one of its own does, in the same order', async () => {
  const doc = newDocument()
  for (const name of ['A', 'B']) doc.layers.set(name, { ...doc.layers.get('0')!, name })
  const part = [on('A', makeLine(at(0, 0), at(1, 1))), on('B', makeCircle(at(0, 0), 2))]
  doc.blocks.set('PART', { name: 'PART', base: at(0, 0), entities: part } as never)
  for (let i = 0; i < 5; i++) {
    addEntity(doc, on('A', makeLine(at(i, 0), at(i, 9))))
    addEntity(doc, makeInsert('PART', at(i, 5)))
    addEntity(doc, on('B', makeLine(at(0, i), at(9, i))))
  }
  const source = memoModelScene(doc)
  await source.prepare?.([['A'], ['a', 'B']])
  const box = { minx: -3, miny: -3, maxx: 1.5, maxy: 20 }
  for (const frozen of [['A'], ['A', 'B'], [], ['B'], ['nowhere']]) {
    const derived = await source(frozen)
    const whole = buildScene(docWithFrozen(doc, frozen))
    expect(shown(derived)).toEqual(shown(whole))
    expect(shown(derived, box)).toEqual(shown(whole, box))
    expect(derived.bbox).toEqual(whole.bbox)
  }
})
