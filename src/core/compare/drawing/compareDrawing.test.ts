import { expect, test } from 'vitest'
import { readDxf } from '../../dxf/read/readDxf.ts'
import { writeDxf } from '../../dxf/write/writeDxf.ts'
import { addBlock, addEntity, addLayer, addTextStyle, newDocument } from '../../model/document.ts'
import { makeCircle, makeInsert, makeLine, makeMText, makeText } from '../../model/entities.ts'
import type { Document, Entity, InsertEntity, MLeaderEntity } from '../../model/types.ts'
import { makeMLeader } from '../../objects/mleader.ts'
import { loadXref, matchContent } from '../../xref/records.ts'
import { compareDocs } from '../compare.ts'
import { buildCompareDoc } from './compareDrawing.ts'
import { setCompareView } from './statusLayers.ts'

const p = (x: number, y: number) => ({ x, y })

function withDoors(size: number, name: string, ...inserts: Entity[]): Document {
  const doc = newDocument()
  addBlock(doc, name, p(0, 0), [makeLine(p(0, 0), p(size, 0)), makeCircle(p(0, 0), size)])
  for (const insert of inserts) addEntity(doc, insert)
  return doc
}

function tagged(insert: InsertEntity): InsertEntity {
  insert.attribs = [makeText(insert.p, 1, 'D1', { color: 1, layer: 'TAGS' })]
  return insert
}

const shown = ({ entities }: Document) =>
  entities
    .filter(({ layer }) => !/MARKS|LEGEND/.test(layer))
    .map((e) => `${e.layer} ${e.type}${e.type === 'INSERT' ? ` ${e.block}` : ''}`)

const drawn = () => {
  const kept = makeInsert('Door', p(0, 0))
  const a = withDoors(9, 'Door', kept, makeInsert('Door', p(500, 0)))
  addBlock(a, 'DOOR|A', p(0, 0))
  const b = withDoors(9, 'DOOR', makeInsert('DOOR', p(0, 0)), tagged(makeInsert('DOOR', p(0, 900))))
  return buildCompareDoc(a, b, compareDocs(a, b, { moveRadius: 1 }), {
    nameA: 'rev1',
    nameB: 'rev2',
    date: '2026-01-05',
  })
}

test('whole blocks are drawn as blocks, each in the colour of its fate, clashing names apart', () => {
  const doc = drawn()
  expect(shown(doc)).toEqual([
    'COMPARE-SAME INSERT DOOR',
    'COMPARE-REMOVED INSERT Door|A2',
    'COMPARE-ADDED INSERT DOOR',
  ])
  const added = doc.entities[2] as InsertEntity
  expect(added.attribs?.[0]).toMatchObject({ layer: '0', color: 0, linetype: 'BYBLOCK' })
  expect(doc.blocks.get('Door|A2')?.entities).toMatchObject([{ color: 0 }, { color: 0 }])
  expect(doc.entities.at(-1)).toMatchObject({ text: 'A: rev1   B: rev2   2026-01-05' })
})

test('a text in colours of its own shows only what became of it', () => {
  const doc = newDocument()
  addEntity(doc, makeMText(p(0, 0), 1, String.raw`{\C1;red} \\C2 {\fArial|b1|c0;\c255;bold}`))
  const { entities } = buildCompareDoc(doc, doc, compareDocs(doc, doc))
  expect(entities[0]).toMatchObject({ text: String.raw`{red} \\C2 {\fArial|b1|c0;bold}` })
})

test('a multileader in colours of its own shows only what became of it', () => {
  const doc = newDocument()
  addEntity(doc, { ...makeMLeader(p(0, 0), p(5, 5), 'Kept'), lineColor: 1, textColor: 1 })
  const { entities } = buildCompareDoc(doc, doc, compareDocs(doc, doc))
  const [{ lineColor, textColor }] = entities as MLeaderEntity[]
  expect([lineColor, textColor]).toEqual([undefined, undefined])
})

test('saved, the blocks keep apart under names that a file may have', () => {
  const written = writeDxf(drawn())
  const again = readDxf(typeof written === 'string' ? new TextEncoder().encode(written) : written)
  expect(shown(again)[1]).toBe('COMPARE-REMOVED INSERT Door-A2')
  expect(again.blocks.get('Door-A2')?.entities).toHaveLength(2)
})

test('what is drawn in the styles of a reference keeps them through an undo and in its file', () => {
  const site = newDocument()
  site.textStyles.set('NOTES', {
    name: 'NOTES',
    font: 'Times',
    height: 0,
    widthFactor: 1,
    oblique: 0,
  })
  addEntity(site, makeText(p(0, 0), 1, 'A', { style: 'NOTES' }))
  const doc = newDocument()
  addBlock(doc, 'SITE').xref = { path: 'site.dxf', status: 'pending' }
  loadXref(doc, 'SITE', site)
  addEntity(doc, makeInsert('SITE', p(0, 0)))
  const compared = buildCompareDoc(doc, doc, compareDocs(doc, doc))
  expect(matchContent(compared)).toBe(false)
  expect(writeDxf(compared)).toContain('SITE|NOTES')
})

test('what is hidden of a reference stays so', () => {
  const plan = newDocument()
  addLayer(plan, { name: 'UPPER' })
  addLayer(plan, { name: 'SIGNS', visible: false })
  addBlock(plan, 'DOOR', p(0, 0), [
    makeLine(p(0, 0), p(1, 0)),
    makeCircle(p(0, 0), 1, { layer: 'UPPER' }),
  ])
  addEntity(plan, makeCircle(p(0, 0), 5, { layer: 'UPPER' }))
  addEntity(plan, makeInsert('DOOR', p(0, 0)))
  addEntity(plan, makeInsert('DOOR', p(9, 0), { layer: 'SIGNS' }))
  const doc = newDocument()
  addBlock(doc, 'PLAN').xref = { path: 'plan.dxf', status: 'pending' }
  loadXref(doc, 'PLAN', plan)
  addEntity(doc, makeInsert('PLAN', p(0, 0)))
  const drawn = () => {
    const { blocks } = buildCompareDoc(doc, doc, compareDocs(doc, doc))
    return Array.from(blocks.values(), ({ entities }) => entities.map(({ type }) => type).join())
  }
  // Of the door on the layer that is off, the circle lies on another one.
  expect(drawn()).toEqual(['CIRCLE,INSERT,INSERT', 'CIRCLE', 'LINE,CIRCLE'])
  for (const layer of doc.layers.values()) if (/UPPER/.test(layer.name)) layer.frozen = true
  expect(drawn()).toEqual(['INSERT', 'LINE'])
})

test('a view hides and colours layers, and another one brings them back', () => {
  const doc = drawn()
  const layer = (name: string) => doc.layers.get(`COMPARE-${name}`)
  setCompareView(doc, 'a')
  expect([layer('ADDED')?.visible, layer('REMOVED')?.visible, layer('PROPS')?.color]).toEqual([
    false,
    true,
    1,
  ])
  setCompareView(doc, 'differences')
  expect([layer('ADDED')?.visible, layer('PROPS')?.color]).toEqual([true, 252])
  expect(() => setCompareView(doc, 'toString')).toThrow('unknown compare view toString')
})

test.each([
  ['a plan', 40, 60],
  ['a detail', 4, 82],
])(
  'a stray object far from %s makes no number as large as it, and takes no legend with it',
  (_, lines, extent) => {
    const plan = (...more: Entity[]) => {
      const doc = newDocument()
      for (let i = 0; i < lines; i++) addEntity(doc, makeLine(p(i, 0), p(i, 60)))
      for (const entity of more) addEntity(doc, entity)
      return doc
    }
    const stray = makeCircle(p(-1e7, -1e7), 1)
    const [a, b] = [plan(stray), plan(stray, makeCircle(p(20, 80), 2))]
    const doc = buildCompareDoc(a, b, compareDocs(a, b))
    expect(doc.entities.find((e) => e.type === 'TEXT')).toMatchObject({
      text: '1',
      height: extent / 120,
    })
    expect(doc.entities.at(-1)).toMatchObject({ layer: 'COMPARE-LEGEND', p: { x: 0 } })
  },
)

test('texts in the standard style keep the font that the drawings give it', () => {
  const doc = newDocument()
  addTextStyle(doc, { name: 'STANDARD', font: 'txt' })
  expect(buildCompareDoc(doc, doc, compareDocs(doc, doc)).textStyles).toEqual(doc.textStyles)
})
