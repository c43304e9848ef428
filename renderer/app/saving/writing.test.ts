import { expect, test } from 'vitest'
import { addEntity, newDocument } from '../../../src/core/model/document.ts'
import { makeLine } from '../../../src/core/model/entities.ts'
import type { WriteReport } from '../../../src/core/model/types.ts'
import { saveDwg, savedToast } from './writing.ts'

/** A host that hands back as DWG what it was given as DXF, and remembers what was written. */
function host(change: () => void = () => {}) {
  const written: string[] = []
  const api = {
    isDesktop: true,
    dwgAvailable: async () => ({ available: true, version: null }),
    dxfToDwg: async (dxf: Uint8Array) => {
      change()
      return { dwgBytes: dxf, engine: 'oda' }
    },
    dwgToDxf: async (dwg: Uint8Array) => ({ dxfBytes: dwg, engine: 'oda' }),
    writeFile: async (path: string) => {
      written.push(path)
      return { path }
    },
  } as unknown as Parameters<typeof saveDwg>[0]
  return { api, written }
}

function drawing() {
  const doc = newDocument()
  addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 1, y: 0 }))
  return doc
}

test('drawing on while a DWG is converted is no difference of the DWG', async () => {
  const doc = drawing()
  const { api, written } = host(() => addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 0, y: 9 })))
  const saved = await saveDwg(api, doc, { path: '/a.dwg', name: 'a.dwg', version: 'acad2018' })
  expect(saved?.verification).toMatchObject({ ok: true, converter: 'ODA' })
  expect(written).toEqual(['/a.dwg'])
})

test('a DWG that differs or cannot be read back replaces nothing unless the user agrees', async () => {
  const { api, written } = host()
  api.dwgToDxf = async () => {
    throw new Error('unreadable')
  }
  const save = (answer: boolean) =>
    saveDwg(api, drawing(), {
      path: '/a.dwg',
      name: 'a.dwg',
      confirmDifferences: async () => answer,
    })
  expect(await save(false)).toBeNull()
  expect(written).toEqual([])
  expect((await save(true))?.verification).toMatchObject({ ok: false, error: 'unreadable' })
  expect(written).toEqual(['/a.dwg'])
})

const report = (skipped: [string, number][], notes: string[]) =>
  ({ skipped: new Map(skipped), notes }) as WriteReport

test.each([
  [{ report: report([], []) }, 'Saved', 1500],
  [
    { report: report([['INSERT (block missing)', 2]], []) },
    'Saved. Not written: 2 INSERT (block missing)',
    6000,
  ],
  [
    {
      report: report(
        [
          ['3DSOLID', 25],
          ['3DSOLID (not read)', 33],
          ['BODY (not read)', 1],
        ],
        [],
      ),
    },
    'Saved. Not written: 58 3DSOLID, 1 BODY (not read)',
    6000,
  ],
  [{ report: report([], ['A.', 'B.', 'A.', 'C.', 'D.']) }, 'Saved. A. B. C (and 1 more)', 8000],
  [{ warning: 'No backup.', report: report([], ['A.']) }, 'Saved. A. No backup.', 10000],
  [{ backup: 'C:\\d\\a.bak' }, 'Saved (previous file kept as a.bak)', 3000],
])('after a save with %j the user reads "%s"', (result, text, milliseconds) => {
  expect(savedToast('Saved', result, { backupNote: true })).toEqual([text, milliseconds])
})
