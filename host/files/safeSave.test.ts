import { execFileSync } from 'node:child_process'
import { promises as files } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { findOnPath } from '../shell/findBrowser.js'
import { type Disk, realDisk } from './disk.ts'
import { saveDrawingFile } from './safeSave.ts'
import { createSeenVersions } from './seenVersions.ts'
import { isSameVersion } from './versions.ts'

const text = (content: string) => new TextEncoder().encode(content)
const read = (path: string) => files.readFile(path, 'utf8')
const fail = (code: string) => Object.assign(new Error(code), { code })

let folder: string
const at = (name: string) => join(folder, name)

beforeEach(async () => {
  folder = await files.mkdtemp(join(tmpdir(), 'save-'))
})
afterEach(() => files.rm(folder, { recursive: true, force: true }))

/** The real disk, with some of its operations going wrong; the waits are noted, not waited. */
function troubled(operations: Partial<Disk['files']>): Disk & { waited: number[] } {
  const waited: number[] = []
  return {
    ...realDisk,
    files: { ...files, ...operations },
    waits: [100, 200, 300, 500, 900],
    sleep: async (milliseconds) => void waited.push(milliseconds),
    waited,
  }
}

/** Links, owners and modes are for others. */
const unix = test.skipIf(process.platform === 'win32')

test.each([
  ['Plan A.DWG', 'Plan A.bak'],
  ['Plan A.dxf', 'Plan A.dxf.bak'],
  ['Layers.csv', null],
])('saving over %s keeps its previous content as %s', async (name, backup) => {
  const first = await saveDrawingFile(at(name), text('one'))
  expect(first).toEqual({ path: at(name), backup: null })

  const second = await saveDrawingFile(at(name), text('two'))
  expect(second).toEqual({ path: at(name), backup: backup && at(backup) })
  expect(await read(at(name))).toBe('two')
  if (backup) expect(await read(at(backup))).toBe('one')
  expect((await files.readdir(folder)).length).toBe(backup ? 2 : 1)
})

unix('a link stays a link: the drawing behind it is saved, with its mode', async () => {
  await files.mkdir(at('real'))
  await files.writeFile(at('real/plan.dxf'), 'one')
  await files.chmod(at('real/plan.dxf'), 0o640)
  await files.symlink(at('real/plan.dxf'), at('plan.dxf'))

  await saveDrawingFile(at('plan.dxf'), text('two'))

  expect((await files.lstat(at('plan.dxf'))).isSymbolicLink()).toBe(true)
  expect(await read(at('real/plan.dxf'))).toBe('two')
  expect((await files.stat(at('real/plan.dxf'))).mode & 0o777).toBe(0o640)
})

test('a share that keeps no modes takes drawings all the same', async () => {
  const disk = troubled({
    open: async (...where) =>
      Object.assign(await files.open(...where), {
        chmod: () => Promise.reject(fail('EPERM')),
      }),
  })
  await files.writeFile(at('plan.dxf'), 'one')
  const { backup } = await saveDrawingFile(at('plan.dxf'), text('two'), disk)
  expect([await read(at('plan.dxf')), await read(backup!)]).toEqual(['two', 'one'])
})

unix('a link whose file is away stays, and nothing is saved in its place', async () => {
  await files.symlink(at('unplugged/plan.dxf'), at('plan.dxf'))
  await expect(saveDrawingFile(at('plan.dxf'), text('two'))).rejects.toThrow(
    `${at('plan.dxf')} is a link to a file that can't be found now`,
  )
  expect((await files.lstat(at('plan.dxf'))).isSymbolicLink()).toBe(true)
  expect(await files.readdir(folder)).toEqual(['plan.dxf'])
})

unix("a drawing that can't keep its owner keeps its group, and so does its backup", async () => {
  await files.writeFile(at('plan.dxf'), 'one')
  const groups: number[] = []
  const disk = troubled({
    open: async (path, flags, mode) => {
      const handle = await files.open(path, flags, mode)
      return Object.assign(handle, {
        chown: async (uid: number, gid: number) => {
          if (uid !== -1) throw fail('EPERM')
          groups.push(gid)
        },
      })
    },
    stat: (async (path: string) =>
      Object.assign(await files.stat(path), { gid: 4711 })) as unknown as Disk['files']['stat'],
  })
  await saveDrawingFile(at('plan.dxf'), text('two'), disk)
  expect(groups).toEqual([4711, 4711])
})

function whereNothingIsGivenAway(): Disk {
  const chown = async () => {
    throw fail('EPERM')
  }
  return troubled({ open: async (...of) => Object.assign(await files.open(...of), { chown }) })
}

unix.each([
  { mode: 0o664, saved: 0o644 },
  { mode: 0o604, saved: 0o600 },
])('nobody gains by a group that is not kept: $mode', async ({ mode, saved }) => {
  await files.writeFile(at('plan.dxf'), 'one')
  await files.chmod(at('plan.dxf'), mode)
  await saveDrawingFile(at('plan.dxf'), text('two'), whereNothingIsGivenAway())
  const modes = ['plan.dxf', 'plan.dxf.bak'].map(async (name) => (await files.stat(at(name))).mode)
  expect((await Promise.all(modes)).map((mode) => mode & 0o777)).toEqual([saved, saved])
})

const listOf = (name: string) => `${execFileSync('getfacl', ['-cn', name], { cwd: folder })}`

test.skipIf(!findOnPath('setfacl')).each([
  { list: 'of its own', of: ['-m', 'u:4711:rw,g::---,g:4712:r', 'plan.dxf'] },
  { list: 'of its folder, which it lacks itself', of: ['-d', '-m', 'u:4711:rw', '.'] },
])('an access list $list lets in the same people after a save', async ({ of }) => {
  await files.writeFile(at('plan.dxf'), 'one')
  // Without a change to it, a file isn't asked about again.
  const asked = vi.spyOn(realDisk.rights, 'haveLists')
  onTestFinished(() => asked.mockRestore())
  for (let save = 0; save < 3; save++) await saveDrawingFile(at('plan.dxf'), text('one'))
  expect(asked).toHaveBeenCalledOnce()
  execFileSync('setfacl', of, { cwd: folder })
  const before = listOf('plan.dxf')
  await saveDrawingFile(at('plan.dxf'), text('two'))
  expect([await read(at('plan.dxf')), listOf('plan.dxf'), listOf('plan.dxf.bak')]).toEqual([
    'two',
    before,
    before,
  ])
})

test.skipIf(!findOnPath('setfacl'))(
  'who may only write into a file with an access list leaves its owner a backup to read, and lets in no other group',
  async () => {
    await files.writeFile(at('plan.dxf'), 'one')
    execFileSync('setfacl', ['-m', 'u:4711:rw,g::r,o::-', 'plan.dxf'], { cwd: folder })
    const before = listOf('plan.dxf')
    const { uid, ino } = await files.stat(at('plan.dxf'))
    await saveDrawingFile(at('plan.dxf'), text('two'), whereNothingIsGivenAway())
    expect([(await files.stat(at('plan.dxf'))).ino, listOf('plan.dxf')]).toEqual([ino, before])
    expect(listOf('plan.dxf.bak').trim().split('\n')).toEqual([
      'user::rw-',
      `user:${uid}:rw-`,
      'user:4711:rw-',
      'group::---',
      'mask::rw-',
      'other::---',
    ])
  },
)

test('a read-only file is refused and not replaced', async () => {
  await files.writeFile(at('plan.dxf'), 'one')
  await files.chmod(at('plan.dxf'), 0o444)
  await expect(saveDrawingFile(at('plan.dxf'), text('two'))).rejects.toThrow(
    `You don't have permission to write to ${at('plan.dxf')} (the file may be read-only).`,
  )
  expect(await read(at('plan.dxf'))).toBe('one')
  expect(await files.readdir(folder)).toEqual(['plan.dxf'])
})

test('a name as long as the disk allows can be saved again and again', async () => {
  const name = `${'図'.repeat(83)}.dxf`
  for (const content of ['one', 'two', 'three']) await saveDrawingFile(at(name), text(content))
  expect(await read(at(name))).toBe('three')
  const backup = (await files.readdir(folder)).find((found) => found.endsWith('.bak'))
  expect(await read(at(backup!))).toBe('two')
})

test('something else in the place of the backup refuses the save before anything is written', async () => {
  await files.writeFile(at('Plan A.dwg'), 'one')
  await files.mkdir(at('Plan A.bak'))
  await expect(saveDrawingFile(at('Plan A.dwg'), text('two'))).rejects.toThrow(
    'Could not make the backup copy Plan A.bak (EISDIR); the file was not saved.',
  )
  expect(await read(at('Plan A.dwg'))).toBe('one')
})

test('a drawing whose folder is gone, or has taken its place, is refused and leaves nothing behind', async () => {
  const save = () => saveDrawingFile(at('plan.dxf/plan.dxf'), text('one'))
  await expect(save()).rejects.toThrow(`The folder ${at('plan.dxf')} can't be found.`)
  await files.mkdir(at('plan.dxf'))
  await expect(saveDrawingFile(at('plan.dxf'), text('one'))).rejects.toThrow('could not be saved')
  expect(await files.readdir(folder)).toEqual(['plan.dxf'])
})

test.each(['plan.dxf', 'plan.dxf.bak'])(
  'a drive that loses what is written to %s keeps the old drawing',
  async (lost) => {
    await files.writeFile(at('plan.dxf'), 'one')
    const disk = troubled({
      open: async (path, flags, mode) => {
        const handle = await files.open(path, flags, mode)
        const isLost = basename(String(path)).startsWith(`.${lost}.${process.pid}`)
        const sync = () => handle.truncate(0)
        return isLost ? Object.assign(handle, { sync }) : handle
      },
    })
    await expect(saveDrawingFile(at('plan.dxf'), text('two'), disk)).rejects.toThrow(
      /did not keep|backup copy/,
    )
    expect(await contents()).toEqual(new Map([['plan.dxf', 'one']]))
  },
)

test.each(['replaced', 'written in place'])(
  'a drive that tells the new length only once a file is closed has it %s',
  async (way) => {
    await files.writeFile(at('plan.dxf'), 'one')
    let looks = 0
    let openings = 0
    const disk = troubled({
      open: async (path, flags, mode) => {
        // Somebody may hold the new file at once.
        if (path === at('plan.dxf') && flags === 'r+' && openings++) throw fail('EBUSY')
        const handle = await files.open(path, flags, mode)
        return flags === 'r' ? handle : Object.assign(handle, { stat: async () => ({ size: 0 }) })
      },
      rename: async (from, to) => {
        if (way !== 'replaced' && to === at('plan.dxf')) throw fail('EPERM')
        await files.rename(from, to)
      },
      stat: (async (path: string) => {
        const isLate = path.endsWith('.tmp') && ++looks % 3 === 1
        return isLate ? { size: 0 } : files.stat(path)
      }) as typeof files.stat,
    })
    await saveDrawingFile(at('plan.dxf'), text('two'), disk)
    expect(await contents()).toEqual(
      new Map([
        ['plan.dxf', 'two'],
        ['plan.dxf.bak', 'one'],
      ]),
    )
  },
)

test.each([
  ['its fractions forgotten', '3 1700000001234.5', '3 1700000001000', true],
  ['its odd second forgotten', '3 1700000001000', '3 1700000000000', true],
  ['written a second later', '3 1700000000000', '3 1700000001000', false],
  ['written within the second', '3 1700000000000', '3 1700000000400.5', false],
  ['another size', '3 1700000001234.5', '4 1700000001000', false],
])('a version with %s', (_, known, found, isSame) => {
  expect(isSameVersion(found, known)).toBe(isSame)
})

test('a file held for a moment is waited for', async () => {
  let tries = 0
  const disk = troubled({
    rename: async (from, to) => {
      if (++tries <= 4) throw fail('EPERM')
      await files.rename(from, to)
    },
  })
  await saveDrawingFile(at('plan.dxf'), text('one'), disk)
  expect(disk.waited).toEqual([100, 200, 300, 500])
  expect(await read(at('plan.dxf'))).toBe('one')
})

test('a held backup leaves the previous content under a dated name, and says so', async () => {
  await files.writeFile(at('Plan A.dwg'), 'two')
  await files.writeFile(at('Plan A.bak'), 'one')
  const disk = troubled({
    rename: async (from, to) => {
      if (to === at('Plan A.bak')) throw fail('EBUSY')
      await files.rename(from, to)
    },
  })
  const { backup, warning } = await saveDrawingFile(at('Plan A.dwg'), text('three'), disk)
  expect(basename(backup!)).toMatch(/^Plan A \(previous \d{4}-\d\d-\d\d \d\d-\d\d-\d\d\)\.bak$/)
  expect(warning).toContain(`it is kept as ${basename(backup!)}.`)
  expect(await read(backup!)).toBe('two')
  expect(await read(at('Plan A.bak'))).toBe('one')
})

/** Every replacement refused, and the given writes to the drawing itself failing. */
function writesInPlace(failing: number[]): Disk {
  let writes = 0
  return troubled({
    rename: async (from, to) => {
      if (String(to).endsWith('.dxf')) throw fail('EPERM')
      await files.rename(from, to)
    },
    open: async (path, flags, mode) => {
      const handle = await files.open(path, flags, mode)
      if (basename(String(path)) !== 'plan.dxf') return handle
      const write = handle.write.bind(handle) as (...args: unknown[]) => Promise<unknown>
      const troubledWrite = async (...args: unknown[]) => {
        if (!failing.includes(++writes)) return write(...args)
        // The disk fills in the middle of the content.
        await handle.truncate(1)
        throw fail('ENOSPC')
      }
      return Object.assign(handle, { write: troubledWrite })
    },
  })
}

test.each([
  { failing: [], holds: 'new content', left: null },
  { failing: [1], holds: 'old content', left: null },
  { failing: [1, 2], holds: 'o', left: 'old content' },
])('a file that cannot be replaced is written in place, writes $failing failing', async (row) => {
  const { failing, holds, left } = row
  await files.writeFile(at('plan.dxf'), 'old content')
  const save = saveDrawingFile(at('plan.dxf'), text('new content'), writesInPlace(failing))
  if (failing.length) await expect(save).rejects.toThrow(/The disk is full/)
  else await save
  expect(await read(at('plan.dxf'))).toBe(holds)

  // The content to recover from stays exactly when it could not be put back.
  const kept = (await files.readdir(folder)).filter((name) => name.endsWith('.prev'))
  expect(kept.length).toBe(left ? 1 : 0)
  if (!left) return
  expect(await read(at(kept[0]))).toBe(left)
  await expect(save).rejects.toThrow(` Its previous content is kept in ${at(kept[0])}.`)
})

// Node.js has no name for the first two on Linux.
test.runIf(process.platform === 'linux').each([
  ['Unknown system error -122', 'The disk is full'],
  ['Unknown system error -116', 'The drive failed or lost its connection'],
  ['EIO', 'The drive failed or lost its connection'],
])('"%s" comes with advice', async (code, advice) => {
  const disk = troubled({
    open: async () => {
      throw fail(code)
    },
  })
  const save = () => saveDrawingFile(at('plan.dxf'), text('new'), disk)
  await expect(save()).rejects.toThrow(advice)
  await files.writeFile(at('plan.dxf'), 'old')
  await expect(save()).rejects.toThrow(advice)
})

test.each([
  ['a saved', { isRead: false }],
  ['a newly read', { isRead: true }],
])('a drive that gives %s file another time is no other program', async (_, { isRead }) => {
  const seen = createSeenVersions()
  await saveDrawingFile(
    at('plan.dxf'),
    text('one'),
    realDisk,
    isRead ? undefined : seen.since(null),
  )
  const known = await seen.take(at('plan.dxf'))
  if (isRead) await seen.read(at('plan.dxf'), files.readFile)
  await files.utimes(at('plan.dxf'), new Date(), new Date(Date.now() + 5000))
  const saved = await saveDrawingFile(at('plan.dxf'), text('two'), realDisk, seen.since(known))
  expect(saved).toEqual({ path: at('plan.dxf'), backup: at('plan.dxf.bak') })

  const own = await seen.take(at('plan.dxf'))
  await files.writeFile(at('plan.dxf'), 'TWO')
  const { warning } = await saveDrawingFile(at('plan.dxf'), text('3'), realDisk, seen.since(own))
  expect(warning).toContain('Another program changed')
})

test('another program is told also by a drive that gives all new files the same time', async () => {
  const stat = async (path: string) => Object.assign(await files.stat(path), { mtimeMs: 1000 })
  const disk = troubled({ stat: stat as typeof files.stat })
  const seen = createSeenVersions()
  await saveDrawingFile(at('plan.dxf'), text('one'), disk, seen.since(null))
  const known = await seen.take(at('plan.dxf'))
  await files.writeFile(at('plan.dxf'), 'ONE')
  const { warning } = await saveDrawingFile(at('plan.dxf'), text('2'), disk, seen.since(known))
  expect(warning).toContain('Another program changed')
})

test('a save clears away what a crash left of this drawing long ago, and nothing else', async () => {
  const old = new Date(Date.now() - 11 * 60_000)
  const leave = async (name: string, date: Date) => {
    await files.writeFile(at(name), '')
    await files.utimes(at(name), date, date)
  }
  await files.writeFile(at('plan.dxf'), '')
  await leave('.plan.dxf.123-0a1b2c3d.tmp', old)
  await leave('.plan.dxf.bak.123-0a1b2c3d.tmp', old)
  const staying = [
    '.plan.dxf.124-0a1b2c3d.prev',
    '.plan.dxf.125-0a1b2c3d.tmp',
    '.site.dxf.123-0a1b2c3d.tmp',
  ]
  await leave(staying[0], old)
  await leave(staying[1], new Date(Date.now() - 9 * 60_000))
  await leave(staying[2], old)

  await saveDrawingFile(at('plan.dxf'), text('one'))
  expect((await files.readdir(folder)).sort()).toEqual([...staying, 'plan.dxf', 'plan.dxf.bak'])
})

const contents = async () =>
  new Map(
    await Promise.all(
      (await files.readdir(folder)).map(async (name) => [name, await read(at(name))] as const),
    ),
  )

test.each([
  { by: 'in place', before: 'one', hasLinks: true },
  { by: 'by a rename', before: 'one', hasLinks: true },
  { by: 'in place, on a disk without links', before: 'one', hasLinks: false },
  { by: 'as a new file', before: null, hasLinks: true },
])('what another program writes during a save, $by, is kept', async (row) => {
  if (row.before) await files.writeFile(at('plan.dxf'), row.before)
  let tries = 0
  const disk = troubled({
    link: async (from, to) => {
      if (!row.hasLinks) throw fail('EPERM')
      await files.link(from, to)
    },
    // The last moment that another program has: the file was held before.
    rename: async (from, to) => {
      if (to !== at('plan.dxf') || ++tries > 1) return files.rename(from, to)
      await files.writeFile(at('theirs'), 'theirs')
      if (row.by === 'by a rename') await files.rename(at('theirs'), to)
      else await files.writeFile(to, 'theirs')
      await files.rm(at('theirs'), { force: true })
      throw fail('EBUSY')
    },
  })
  const { warning } = await saveDrawingFile(at('plan.dxf'), text('mine'), disk)

  const found = await contents()
  const [kept] = [...found].find(([, content]) => content === 'theirs')!
  expect(kept).toMatch(/^plan\.dxf \(previous .*\)\.bak$/)
  expect(warning).toContain(`that version is kept as ${kept}.`)
  expect(found.get('plan.dxf')).toBe('mine')
  expect(found.get('plan.dxf.bak')).toBe(row.before ?? undefined)
  expect(found.size).toBe(row.before ? 3 : 2)
})

test('a save ends when another program makes the file shorter while its backup is copied', async () => {
  await files.writeFile(at('plan.dxf'), '')
  await files.truncate(at('plan.dxf'), 2 ** 27)
  const cut = async () => {
    // The copy has begun once its name is there.
    while ((await files.readdir(folder)).length < 2) await new Promise(setImmediate)
    await files.writeFile(at('plan.dxf'), 'theirs')
  }
  await Promise.all([saveDrawingFile(at('plan.dxf'), text('mine')), cut()])
  const kept = await Promise.all((await files.readdir(folder)).map((name) => read(at(name))))
  expect(kept.sort()).toEqual(['mine', 'theirs'])
})

test('windows that save one file at the same time lose none of their versions', async () => {
  await files.writeFile(at('plan.dxf'), 'first')
  // A crash left this long ago.
  await files.writeFile(at('.plan.dxf.lock'), '')
  await files.utimes(at('.plan.dxf.lock'), 0, 0)
  const versions = ['one', 'three', 'eleven', 'seventeen']
  await Promise.all(versions.map((version) => saveDrawingFile(at('plan.dxf'), text(version))))
  expect([...(await contents()).values()].sort()).toEqual([...versions, 'first'].sort())
})

test.each([
  { lock: 'of a process that ended here', content: `${2 ** 30} ${hostname()}`, stays: false },
  { lock: 'of somebody who alone may remove it', content: `${2 ** 30} ${hostname()}`, stays: true },
  { lock: 'of another computer that went away', content: '1 elsewhere', stays: false },
])('a lock $lock holds no save up for good', async ({ content, stays }) => {
  const lock = at('.plan.dxf.lock')
  await files.writeFile(lock, content)
  const disk = troubled({
    unlink: async (path) => {
      if (stays && path === lock) throw fail('EPERM')
      await files.unlink(path)
    },
  })
  await saveDrawingFile(at('plan.dxf'), text('one'), disk)
  expect(await files.readdir(folder)).toEqual([...(stays ? ['.plan.dxf.lock'] : []), 'plan.dxf'])
  if (!content.includes('elsewhere')) expect(disk.waited.length).toBeLessThan(2)
})

test('a lock that a crash left and another window took over is left to that window', async () => {
  const lock = at('.plan.dxf.lock')
  const holder = `${process.pid} ${hostname()}`
  const seen: string[] = []
  await files.writeFile(lock, '')
  await files.utimes(lock, 0, 0)
  const disk = troubled({
    lstat: (async (path: string) => {
      const found = await files.lstat(path)
      if (path === lock && !found.mtimeMs) await files.writeFile(lock, holder)
      return found
    }) as typeof files.lstat,
  })
  disk.sleep = async () => {
    seen.push(await read(lock))
    await files.unlink(lock)
  }
  await saveDrawingFile(at('plan.dxf'), text('one'), disk)
  expect(seen).toEqual([holder])
  expect(await files.readdir(folder)).toEqual(['plan.dxf'])
})

test("saving over somebody else's drawing, where only they may remove its names, leaves none behind", async () => {
  await files.writeFile(at('plan.dxf'), 'theirs')
  // Windows has no such folders, but all of it goes for a drawing that another program holds there.
  const user = process.getuid && vi.spyOn(process, 'getuid').mockReturnValue(1002)
  onTestFinished(() => user?.mockRestore())
  await files.chmod(folder, 0o1777)
  const theirs = new Set([at('plan.dxf')])
  const disk = troubled({
    link: async (from, to) => {
      if (theirs.has(String(from))) theirs.add(String(to))
      await files.link(from, to)
    },
    rename: async (from, to) => {
      if (theirs.has(String(to))) throw fail('EPERM')
      await files.rename(from, to)
    },
    unlink: async (path) => {
      if (theirs.has(String(path))) throw fail('EPERM')
      await files.unlink(path)
    },
  })
  await saveDrawingFile(at('plan.dxf'), text('mine'), disk)
  expect(await contents()).toEqual(
    new Map([
      ['plan.dxf', 'mine'],
      ['plan.dxf.bak', 'theirs'],
    ]),
  )
})
