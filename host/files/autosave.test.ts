/*
 * Checks the autosave store on a disk in memory, with a clock that the test sets. Files placed
 * there beforehand stand for incomplete or odd copies, two more copies are written through the
 * store, and one is then discarded.
 */
import { normalize } from 'node:path'
import { expect, test } from 'vitest'
import { createAutosaveStore } from './autosave.ts'
import { MemoryDisk } from './memoryDisk.ts'

const bytes = new TextEncoder().encode('copy')

test('complete copies are listed, the latest first, with what is known of them', async () => {
  // Only `strange` is listed: the others lack one of the two files, hold broken JSON or, like
  // Notes, have a capital in the id.
  const disk = new MemoryDisk({
    '/autosave/no-drawing.json': '{}',
    '/autosave/no-description.dxf': '',
    '/autosave/broken.json': '{',
    '/autosave/broken.dxf': '',
    '/autosave/Notes.json': '{}',
    '/autosave/Notes.dxf': '',
    '/autosave/strange.json': '{"name":5,"savedAt":7,"format":"DWG"}',
    '/autosave/strange.dxf': '',
  })
  let now = 0
  const store = createAutosaveStore({
    dir: () => normalize('/autosave'),
    appVersion: '1.2',
    now: () => now,
    disk,
  })
  // One character over the limit of 260, so the name is replaced by Drawing.dxf.
  await store.write('tab-1', bytes, { name: 'n'.repeat(261), format: 'dwg' })
  now = 1000
  const read = { realPath: '/a.dxf', version: '5 7' }
  await store.write('tab-2', bytes, { name: 'a.dxf', originalPath: '/a.dxf', read })

  const unknown = { originalPath: null, savedAt: null, appVersion: '', format: 'dxf' }
  expect(await store.list()).toMatchObject([
    {
      id: 'tab-2',
      name: 'a.dxf',
      originalPath: '/a.dxf',
      savedAt: '1970-01-01T00:00:01.000Z',
      read,
    },
    { id: 'tab-1', name: 'Drawing.dxf', format: 'dwg', appVersion: '1.2' },
    { id: 'strange', name: 'strange.dxf', ...unknown },
  ])
  expect(await store.discard('tab-2')).toBe(true)
  // Discarding a copy that is already gone succeeds too.
  expect(await store.discard('tab-2')).toBe(true)
  expect((await store.list()).map(({ id }) => id)).toEqual(['tab-1', 'strange'])
})
