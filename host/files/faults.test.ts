import { normalize } from 'node:path'
import { expect, test } from 'vitest'
import { createAutosaveStore } from './autosave.ts'
import { MemoryDisk, type Trouble } from './memoryDisk.ts'
import { saveDrawingFile } from './safeSave.ts'
import { createSettings } from './settings.ts'
import { createJsonStores } from './stores.ts'

const bytes = (text: string) => new TextEncoder().encode(text)
const OLD = 'the old content'
const NEW = 'the new content, which is longer'

interface Write {
  disk: () => MemoryDisk
  write(disk: MemoryDisk): Promise<unknown>
  /** What the user finds afterwards, by whatever way the program shows it. */
  found(disk: MemoryDisk): Promise<unknown> | unknown
  old: unknown
  new: unknown
}

const drawing = normalize('/drawings/plan.dxf')
const userData = normalize('/data')

const autosave = (disk: MemoryDisk) =>
  createAutosaveStore({ dir: () => userData, now: () => 0, disk })
const settings = (disk: MemoryDisk) => createSettings(createJsonStores(userData, disk))

/** Half a drawing is bearable only while its previous content lies beside it. */
const inPlace = (copy: string, disk: () => MemoryDisk): Write => ({
  disk,
  write: (disk) => saveDrawingFile(drawing, bytes(NEW), disk),
  found: ({ contents }) => {
    const content = contents.get(drawing)
    const kept = [...contents].find(([path]) => path.endsWith(copy))
    return content === NEW ? NEW : content === OLD ? OLD : kept?.[1]
  },
  old: OLD,
  new: NEW,
})

const writes: Record<string, Write> = {
  'a new drawing': {
    disk: () => new MemoryDisk({}),
    write: (disk) => saveDrawingFile(drawing, bytes(NEW), disk),
    found: (disk) => disk.contents.get(drawing),
    old: undefined,
    new: NEW,
  },
  'a drawing saved again': {
    disk: () => new MemoryDisk({ [drawing]: OLD, [`${drawing}.bak`]: 'older' }),
    write: (disk) => saveDrawingFile(drawing, bytes(NEW), disk),
    found: (disk) => disk.contents.get(drawing),
    old: OLD,
    new: NEW,
  },
  'a drawing that can only be written in place': inPlace('.prev', () => {
    const disk = new MemoryDisk({ [drawing]: OLD })
    disk.held.add(drawing)
    return disk
  }),
  'a drawing whose access list no other file can have': inPlace(
    '.prev',
    () => new MemoryDisk({ [drawing]: OLD }, { lists: true }),
  ),
  'a drawing in a folder where names stay': inPlace(
    '.bak',
    () => new MemoryDisk({ [drawing]: OLD, [`${drawing}.bak`]: 'older' }, { removing: true }),
  ),
  'a drawing where nothing can be flushed': {
    disk: () => new MemoryDisk({ [drawing]: OLD }, { flushing: true }),
    write: (disk) => saveDrawingFile(drawing, bytes(NEW), disk),
    found: (disk) => disk.contents.get(drawing),
    old: OLD,
    new: NEW,
  },
  'what another program wrote meanwhile': {
    disk: () => new MemoryDisk({ [drawing]: OLD, [`${drawing}.bak`]: 'older' }),
    write: (disk) =>
      saveDrawingFile(drawing, bytes(NEW), disk, { knows: async () => false, wrote: () => {} }),
    found: ({ contents }) => [...contents.values()].includes(OLD) && contents.has(drawing),
    old: true,
    new: true,
  },
  'an autosave copy': {
    disk: () =>
      new MemoryDisk({
        [`${userData}/tab-1.dxf`]: OLD,
        [`${userData}/tab-1.json`]: '{"name":"a"}',
      }),
    write: (disk) => autosave(disk).write('tab-1', bytes(NEW), { name: 'a' }),
    async found(disk) {
      const [entry] = await autosave(disk).list()
      return entry && `${await autosave(disk).read(entry.id)}`
    },
    old: OLD,
    new: NEW,
  },
  'the removal of an autosave copy': {
    disk: () =>
      new MemoryDisk({ [`${userData}/tab-1.dxf`]: OLD, [`${userData}/tab-1.json`]: '{}' }),
    write: (disk) => autosave(disk).discard('tab-1'),
    found: async (disk) => (await autosave(disk).list()).length,
    old: 1,
    new: 0,
  },
  'the settings': {
    disk: () => new MemoryDisk({ [`${userData}/settings.json`]: '{"a":1,"b":1}' }),
    write: (disk) => settings(disk).set({ b: 2 }),
    found: async (disk) => [await settings(disk).get('a'), await settings(disk).get('b')],
    old: [1, 1],
    new: [1, 2],
  },
}

/** Windows can't be told to write names; its disks do that in their order. */
const namesAfterPowerCut =
  process.platform === 'win32' ? (['early'] as const) : (['early', 'late'] as const)

const table = Object.keys(writes).flatMap((what) =>
  (['once', 'broken', 'power'] satisfies Trouble[]).map((trouble) => ({ what, trouble })),
)

test.each(table)('$what survives trouble at every step ($trouble)', async ({ what, trouble }) => {
  const { disk: make, write, found, old, new: next } = writes[what]
  for (let step = 1; ; step++) {
    const disk = make()
    disk.plan(trouble, step)
    const failure = await write(disk).then(
      () => null,
      (error: Error) => error,
    )
    const isOver = disk.steps < step

    const worlds =
      trouble === 'power'
        ? namesAfterPowerCut.map((names) => disk.afterPowerCut(names))
        : [new MemoryDisk(Object.fromEntries(disk.contents))]
    for (const world of worlds) {
      const shown = await found(world)
      // What was reported as written is there, and what was not is at least whole.
      const allowed = failure || (trouble === 'power' && !isOver) ? [old, next] : [next]
      expect(allowed, `step ${step} of ${disk.steps}: ${failure?.message}`).toContainEqual(shown)
    }
    if (isOver) {
      expect(failure).toBeNull()
      return
    }
  }
})

test('where names stay, two drawings leave one hidden file, and later saves go as the first', async () => {
  const disk = new MemoryDisk({}, { removing: true })
  const other = drawing.replace('plan', 'site')
  for (const text of ['one', 'two', 'three'])
    for (const path of [drawing, other]) await saveDrawingFile(path, bytes(text), disk)
  expect([...disk.contents].sort()).toEqual([
    [expect.stringMatching(/^.drawings.\.quillmere-\d+\.tmp$/), ''],
    [drawing, 'three'],
    [`${drawing}.bak`, 'two'],
    [other, 'three'],
    [`${other}.bak`, 'two'],
  ])
})

test('a drawing that was replaced has its whole backup, or a warning', async () => {
  for (let step = 1; ; step++) {
    const failing = writes['a drawing saved again'].disk()
    failing.plan('once', step)
    const saved = await saveDrawingFile(drawing, bytes(NEW), failing).catch(() => null)
    if (saved && !saved.warning) expect(failing.contents.get(saved.backup ?? '')).toBe(OLD)

    const cutOff = writes['a drawing saved again'].disk()
    cutOff.plan('power', step)
    await saveDrawingFile(drawing, bytes(NEW), cutOff).catch(() => null)
    for (const names of ['early', 'late'] as const)
      expect([OLD, 'older']).toContain(cutOff.afterPowerCut(names).contents.get(`${drawing}.bak`))
    if (failing.steps < step && cutOff.steps < step) return
  }
})
