import { expect, test } from 'vitest'
import { parseDxf } from '../dxf/read/readDxf.ts'
import { writeDxf } from '../dxf/write/writeDxf.ts'
import { deleteLayer, renameLayer } from '../layers/editing.ts'
import { Session } from '../model/session.ts'
import type { Document } from '../model/types.ts'
import { loadXref } from '../xref/records.ts'

/** Two records: the layer with the number 3, and a circle on it. */
const GRAPHICS = [
  '0000000000000000',
  '0C0000001000000003000000',
  `4000000002000000${'0'.repeat(48)}000000000000F03F${'0'.repeat(32)}000000000000F03F`,
]

/** The second of four layers comes from a reference. */
function drawing(): Document {
  const layers = ['0', 'SITE|TREES', 'EMPTY', 'WALL'].flatMap((name) => [
    ...[0, 'LAYER', 2, name],
    ...[70, name.includes('|') ? 16 : 0],
  ])
  const proxy = [0, 'ACAD_PROXY_ENTITY', 8, '0', 100, 'AcDbEntity', 92, 84]
  for (const line of GRAPHICS) proxy.push(310, line)
  const lines = [
    ...[0, 'SECTION', 2, 'TABLES', ...layers, 0, 'ENDSEC'],
    ...[0, 'SECTION', 2, 'ENTITIES', ...proxy, 100, 'AcDbProxyEntity', 0, 'ENDSEC', 0, 'EOF'],
  ]
  return parseDxf(lines.join('\n'))
}

const layersOf = (entities: Document['entities'] = []) =>
  entities.flatMap((entity) => (entity.type === 'PROXY' ? entity.parts : [])).map((p) => p.layer)

test('the parts of a proxy object stay on their layers when others go, through a save too', () => {
  const doc = drawing()
  const s = new Session(doc)
  expect(layersOf(doc.entities)).toEqual(['WALL'])
  expect([deleteLayer(s, 'WALL'), deleteLayer(s, 'EMPTY')]).toEqual([false, true])
  expect(layersOf(parseDxf(writeDxf(doc)).entities)).toEqual(['WALL'])
  renameLayer(s, 'WALL', 'BRICK')
  expect(layersOf(doc.entities)).toEqual(['BRICK'])
  expect(layersOf(parseDxf(writeDxf(doc)).entities)).toEqual(['BRICK'])
  s.undo()
  expect(layersOf(doc.entities)).toEqual(['WALL'])
})

test('in a reference they lie on the layers that came with it', () => {
  const doc = drawing()
  const xref = { path: 'a.dxf', status: 'pending' } as const
  doc.blocks.set('A', { name: 'A', base: { x: 0, y: 0 }, entities: [], xref })
  expect(layersOf(loadXref(doc, 'A', drawing()).entities)).toEqual(['A|WALL'])
})
