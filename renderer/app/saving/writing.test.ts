import { expect, test } from 'vitest'
import { readDxf } from '../../../src/core/dxf/read/readDxf.ts'
import { eraseEntities } from '../../../src/core/edit/editCommands.ts'
import { moveEntities } from '../../../src/core/edit/transformCommands.ts'
import { renameLayer } from '../../../src/core/layers/editing.ts'
import { addEntity, addLayer, newDocument } from '../../../src/core/model/document.ts'
import { makeInsert, makeLine } from '../../../src/core/model/entities.ts'
import { Session } from '../../../src/core/model/session.ts'
import type { WriteReport } from '../../../src/core/model/types.ts'
import { savedToast } from './savedTexts.ts'
import { saveDwg, saveDxf } from './writing.ts'

/** A host that hands back as DWG what it was given as DXF, and remembers what was written. */
function host(change: () => void = () => {}) {
  const written: string[] = []
  // Holds just the calls that a save to a given path makes, hence the cast. There is no
  // fileVersion, which the save tolerates by reporting null for it.
  const api = {
    isDesktop: true,
    dwgAvailable: async () => ({ available: true, version: null }),
    dxfToDwg: async (dxf: Uint8Array) => {
      // Runs after the DXF has been written and before the DWG is read back, which is where a
      // user's edit during the conversion would fall.
      change()
      return { dwgBytes: dxf, engine: 'oda' }
    },
    // The bytes come back unchanged, so the comparison works on the very DXF that was written.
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

test('drawing on while a DWG is converted is no difference of the DWG, nor is what it can not hold', async () => {
  const doc = drawing()
  // No block named GONE exists, so this insert can't be written. The check leaves such entities
  // out before it compares; otherwise the read-back would be one entity short.
  addEntity(doc, makeInsert('GONE', { x: 0, y: 0 }))
  // The extra line goes into the live drawing, while the comparison uses the snapshot taken at the
  // start.
  const { api, written } = host(() => addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 0, y: 9 })))
  const saved = await saveDwg(api, doc, { path: '/a.dwg', name: 'a.dwg', version: 'acad2018' })
  expect(saved?.verification).toMatchObject({ ok: true, converter: 'ODA' })
  expect(written).toEqual(['/a.dwg'])
})

test('a DWG that differs or cannot be read back replaces nothing unless the user agrees', async () => {
  const { api, written } = host()
  // The save turns this error into a failed verification instead of rejecting, so the question is
  // still asked.
  api.dwgToDxf = async () => {
    throw new Error('unreadable')
  }
  const save = (answer: boolean) =>
    saveDwg(api, drawing(), {
      path: '/a.dwg',
      name: 'a.dwg',
      confirmDifferences: async () => answer,
    })
  // Refusing gives null, the same result as a cancelled save.
  expect(await save(false)).toBeNull()
  expect(written).toEqual([])
  // Agreeing writes the file although the verification failed, and the result still carries the
  // error.
  expect((await save(true))?.verification).toMatchObject({ ok: false, error: 'unreadable' })
  expect(written).toEqual(['/a.dwg'])
})

test('a DXF holds the drawing as it was when the save began, whatever is drawn meanwhile', async () => {
  const doc = drawing()
  addLayer(doc, { name: 'WALLS', color: 1 })
  // Layer and lines are added to the document directly, not through the session, so its top step
  // is still 0 when the first save begins.
  const session = new Session(doc)
  // Enough for several slices.
  for (let i = 0; i < 100_000; i++) {
    addEntity(doc, makeLine({ x: i, y: 0 }, { x: i / 7, y: 1 / 3 }, { layer: 'WALLS' }))
  }
  const files: Blob[] = []
  const api = {
    writeFile: async (path: string, content: Blob) => {
      files.push(content)
      return { path }
    },
  } as unknown as Parameters<typeof saveDxf>[0]
  // Starts below any real step, so that a callback that never ran can't pass for step 0.
  let savedStep = -1
  const onTaken = () => {
    savedStep = session.topStep
  }
  // The save takes its snapshot before its first wait, so the edit that follows the call falls
  // between the snapshot and the writing. The expected count is the line from drawing() plus the
  // 100,000 of the loop.
  const saveWhile = async (edit: () => void) => {
    const saving = saveDxf(api, doc, { path: '/a.dxf', name: 'a.dxf', onTaken })
    edit()
    expect((await saving)?.report?.entities).toBe(100_001)
    return readDxf(new Uint8Array(await files.pop()!.arrayBuffer()))
  }
  // A copy of the list, since the edits below change the drawing's own.
  const before = [...doc.entities]
  const read = await saveWhile(() => {
    const ids = doc.entities.map(({ id }) => id)
    eraseEntities(session, ids.slice(0, 50_000))
    moveEntities(session, ids, 5, 5)
    session.transact('Layer', (tx) => tx.layer('WALLS', { color: 3 }))
  })
  expect(read.entities).toHaveLength(before.length)
  // The last line was drawn with i = 99,999; with the move by 5 in the file, x would be 100,004
  // and y 5.
  expect(read.entities.at(-1)).toMatchObject({ p1: { x: 99_999, y: 0 } })
  expect(read.layers.get('WALLS')?.color).toBe(1)
  // Taking the drawing a second time would have called onTaken again after the edits, so 0 also
  // shows that the first snapshot held.
  expect(savedStep).toBe(0)

  // One undo for each of the three edits, which brings back the full drawing and colour 1.
  session.undo()
  session.undo()
  session.undo()
  // Unlike the edits before, a rename reaches the file: the snapshot does not survive it, so the
  // drawing is taken and written again. Layer 0 comes from the single line of drawing().
  const renamed = await saveWhile(() => renameLayer(session, 'WALLS', 'OUTER WALLS'))
  expect(new Set(renamed.entities.map(({ layer }) => layer))).toEqual(new Set(['0', 'OUTER WALLS']))
  expect(renamed.layers.get('OUTER WALLS')?.color).toBe(1)
  // Undone, this is no longer what the file holds.
  expect(savedStep).toBe(session.topStep)
})

const report = (skipped: [string, number][], notes: string[]) =>
  ({ skipped: new Map(skipped), notes }) as WriteReport

// Counts of one kind are added up, 25 and 33 giving 58. Of the five notes one is a repeat, so
// three are shown and one is counted as more. The message stays longer the more there is to read,
// from 1.5 seconds up to 10 with a warning.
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
          ['LEADER (unusable) (not read)', 2],
        ],
        [],
      ),
    },
    'Saved. Not written: 58 3DSOLID, 1 BODY (not read), 2 LEADER (unusable)',
    6000,
  ],
  [{ report: report([], ['A.', 'B.', 'A.', 'C.', 'D.']) }, 'Saved. A. B. C (and 1 more)', 8000],
  [{ warning: 'No backup.', report: report([], ['A.']) }, 'Saved. A. No backup.', 10000],
  [{ backup: 'C:\\d\\a.bak' }, 'Saved (previous file kept as a.bak)', 3000],
])('after a save with %j the user reads "%s"', (result, text, milliseconds) => {
  // The backup note is switched on for every row, but shows only where the result names a backup,
  // and then without its folder.
  expect(savedToast('Saved', result, { backupNote: true })).toEqual([text, milliseconds])
})
