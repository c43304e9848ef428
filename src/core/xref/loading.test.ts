import { expect, test } from 'vitest'
import { addBlock, addEntity, newDocument } from '../model/document.ts'
import { makeInsert, makeLine } from '../model/entities.ts'
import type { Document } from '../model/types.ts'
import { loadOneXref, loadXrefs, wholeNow, xrefReads } from './loading.ts'
import { joinRel, lastName, relativePath, samePath } from './paths.ts'

function referringTo(...paths: string[]): Document {
  const doc = newDocument()
  addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 1, y: 1 }))
  for (const path of paths) {
    addBlock(doc, path).xref = { path, status: 'pending' }
    addEntity(doc, makeInsert(path, { x: 0, y: 0 }))
  }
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
  // Its last INSERT was erased.
  addBlock(doc, 'OLD').xref = { path: 'd.dxf', status: 'pending' }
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
  expect(held('b/b.dxf|../c.dxf|d.dxf')).toBe(2)
  expect(held('b/b.dxf|../a.dxf')).toBe(0)
  expect(log.unloaded(() => false).missing).toEqual(['gone.dxf'])
})

test.each(['found', 'missing'])('a file that is %s after an undo changes nothing', async (how) => {
  const doc = referringTo('b.dxf')
  const xref = { path: 'b.dxf', status: 'unloaded' as const }
  const undone = { ...doc.blocks.get('b.dxf')!, entities: [], xref }
  const read = async (path: string) => {
    doc.blocks.set(path, undone)
    return how === 'found' ? { path, bytes: new Uint8Array() } : null
  }
  await loadOneXref(doc, 'b.dxf', read, async () => referringTo())
  expect(undone).toMatchObject({ entities: [], xref: { status: 'unloaded' } })
})

test('what was shown whole outlasts files that are cut short or unreadable, at any depth', async () => {
  const files: Record<string, Document | null> = {}
  const read = async (path: string) => ({ path, bytes: new Uint8Array(), file: lastName(path) })
  const parse = async (_: Uint8Array, { file }: { file: string }) => {
    const found = files[file]
    if (!found) throw new Error('no drawing')
    return structuredClone(found)
  }
  const doc = referringTo('b.dxf')
  const reload = () =>
    loadOneXref(doc, 'b.dxf', read, parse, { depth: 3, showsWhole: wholeNow(doc, 'b.dxf') })
  const cut = referringTo()
  cut.header.incomplete = { section: null, objects: 1 }

  Object.assign(files, { 'b.dxf': referringTo('c.dxf'), 'c.dxf': cut })
  expect(await reload()).toBe('loaded')
  // What was there only in part may be exchanged for another part.
  expect(await reload()).toBe('loaded')
  files['c.dxf'] = referringTo()
  expect(await reload()).toBe('loaded')
  for (const [file, broken] of [
    ['c.dxf', cut],
    ['c.dxf', null],
    ['b.dxf', cut],
    ['b.dxf', null],
  ] as const) {
    const whole = files[file]
    files[file] = broken
    expect(await reload()).toBe('kept')
    files[file] = whole
  }
  expect(doc.blocks.get('b.dxf|c.dxf')?.entities).toHaveLength(1)
  // One that is new has shown nothing yet.
  files['b.dxf'] = referringTo('c.dxf', 'new.dxf')
  expect(await reload()).toBe('loaded')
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
