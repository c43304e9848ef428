import { expect, test } from 'vitest'
import { addBlock, addEntity, newDocument } from '../model/document.ts'
import { makeLine } from '../model/entities.ts'
import type { Document } from '../model/types.ts'
import { loadXrefs, xrefReads } from './loading.ts'
import { joinRel, relativePath, samePath } from './paths.ts'

function referringTo(...paths: string[]): Document {
  const doc = newDocument()
  addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 1, y: 1 }))
  for (const path of paths) addBlock(doc, path).xref = { path, status: 'pending' }
  return doc
}

test('references are followed three files deep, each from its own folder and never in a circle', async () => {
  const files = new Map(
    Object.entries({
      'b/b.dxf': ['../c.dxf', '../a.dxf'],
      'c.dxf': ['d.dxf'],
      'd.dxf': ['e.dxf'],
      'e.dxf': [],
    }),
  )
  const doc = referringTo('b/b.dxf', 'gone.dxf', 'a.dxf')
  const log = xrefReads()
  const asked: string[] = []
  const read = log.wrap(async (path) => {
    asked.push(path)
    const file = path.replace(/^\.\//, '').replace(/^b\/\.\.\//, '')
    const references = file === 'a.dxf' ? [] : files.get(file)
    return references ? { path: `/p/${file}`, bytes: new Uint8Array(), references } : null
  })
  const parse = async (_: Uint8Array, file: { references: string[] }) =>
    referringTo(...file.references)
  const host = '/p/a.dxf'
  const statuses = await loadXrefs(doc, read, parse, { chain: [host], depth: 3, host })

  expect([...statuses.values()]).toEqual(['loaded', 'notfound', 'circular'])
  expect(asked).toEqual(['b/b.dxf', 'c.dxf', 'd.dxf', 'a.dxf', 'gone.dxf', 'a.dxf'])
  const held = (name: string) => doc.blocks.get(name)?.entities.length
  expect(held('b/b.dxf|../c.dxf|d.dxf')).toBe(1)
  expect(held('b/b.dxf|../a.dxf')).toBe(0)
  expect(log.unloaded(() => false).missing).toEqual(['gone.dxf'])
})

test('a picture is looked for beside the drawing that holds it, however deep', async () => {
  const files: Record<string, Document> = {
    './sub/b.dxf': referringTo('in/c.dxf'),
    'sub/in/c.dxf': referringTo(),
  }
  for (const file of Object.values(files)) {
    addEntity(file, {
      ...makeLine({ x: 0, y: 0 }, { x: 1, y: 1 }),
      type: 'IMAGE',
      path: 'a.png',
    } as never)
  }
  const doc = referringTo('./sub/b.dxf')
  const read = async (path: string) => ({
    path: `/p/${path.replace('./', '')}`,
    bytes: new Uint8Array(),
    doc: files[path],
  })
  const parse = async (_: Uint8Array, file: { doc: Document }) => file.doc
  await loadXrefs(doc, read, parse, { depth: 3, host: '/p/a.dxf' })
  const pictures = [...doc.blocks.values()].flatMap(({ entities }) =>
    entities.flatMap((entity) => (entity.type === 'IMAGE' ? [entity.path] : [])),
  )
  expect(pictures).toEqual(['sub/a.png', 'sub/in/a.png'])
})

test.each([
  ['C:\\proj\\a.dxf', 'C:\\Proj\\sub\\r.dxf', '.\\sub\\r.dxf'],
  ['C:\\proj\\a.dxf', 'C:\\other\\x.dxf', '..\\other\\x.dxf'],
  ['C:\\proj\\a.dxf', 'D:\\x.dxf', 'D:\\x.dxf'],
  ['/p/q/a.dxf', '/p/x.dxf', '../x.dxf'],
  ['\\\\one\\share\\p\\a.dxf', '\\\\one\\share\\x.dxf', '..\\x.dxf'],
  ['\\\\one\\share\\p\\a.dxf', '\\\\two\\share\\x.dxf', '\\\\two\\share\\x.dxf'],
])('%s refers to %s as %s', (host, target, written) => {
  expect(relativePath(host, target)).toBe(written)
})

test.each([
  ['..\\x', '..\\y\\r.dxf', '..\\y\\r.dxf'],
  ['./sub', '../../r.dxf', '../r.dxf'],
  ['/p', '../../r.dxf', '/../r.dxf'],
  ['\\\\one\\share', 'r.dxf', '\\\\one\\share\\r.dxf'],
  ['sub', 'C:/r.dxf', 'C:/r.dxf'],
  ['D:', '..\\r.dxf', 'D:\\..\\r.dxf'],
])('in %s, %s is %s', (folder, reference, path) => {
  expect(joinRel(folder, reference)).toBe(path)
})

test('only Windows paths are compared without letter case', () => {
  expect([samePath('C:/A.dxf', 'c:\\a.DXF'), samePath('/A', '/a'), samePath('', '')]).toEqual([
    true,
    false,
    false,
  ])
})
