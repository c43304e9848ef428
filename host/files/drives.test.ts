import { type ChildProcess, execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { realDisk } from './disk.ts'
import { Drive, filesOn, placesAmong } from './drives.ts'
import { saveDrawingFile } from './safeSave.ts'

/** A drive that can stop answering. */
class NetworkDrive extends Drive {
  private held: (() => void)[] | null = null
  private last: string | null = null

  protected override start(): ChildProcess {
    const child = super.start()
    const send = child.send.bind(child) as (...given: unknown[]) => boolean
    child.send = (...given: unknown[]) => {
      if ((given[0] as { method: string }).method === this.last) this.stop()
      if (!this.held) return send(...given)
      this.held.push(() => send(...given))
      return true
    }
    return child
  }

  stop(): void {
    this.last = null
    this.held = []
  }

  stopAt(method: string): void {
    this.last = method
  }

  comeBack(): void {
    const held = this.held ?? []
    this.held = null
    for (const send of held) send()
  }
}

async function office() {
  const folder = await mkdtemp(join(tmpdir(), 'drives-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const [server, local] = [join(folder, 'server'), join(folder, 'local')]
  for (const path of [server, local]) {
    await mkdir(path)
    await writeFile(join(path, 'plan.dxf'), 'old')
  }
  const drive = new NetworkDrive(server, 300)
  const files = filesOn(async (path) => (path.startsWith(server) ? drive : null))
  const sleep = (milliseconds: number) => realDisk.sleep(milliseconds / 100)
  const disk = { ...realDisk, files, sleep }
  const save = (path: string, text: string) =>
    saveDrawingFile(join(path, 'plan.dxf'), new TextEncoder().encode(text), disk)
  return { folder, server, local, drive, files, save }
}

test('a drive that stops answering fails all that waits for it, and keeps nobody else waiting', async () => {
  const { server, local, drive, files, save } = await office()
  await save(server, 'new')
  expect(await readFile(join(server, 'plan.dxf'), 'utf8')).toBe('new')
  expect(await readFile(join(server, 'plan.dxf.bak'), 'utf8')).toBe('old')

  drive.stop()
  const looks = Array.from({ length: 9 }, (_, i) => files.stat(join(server, `${i}.dxf`)))
  const refused = Promise.allSettled([save(server, 'newer'), ...looks])
  await save(local, 'new')
  expect(await readFile(join(local, 'plan.dxf'), 'utf8')).toBe('new')
  for (const answer of await refused)
    expect(answer).toMatchObject({ status: 'rejected', reason: { code: 'ETIMEDOUT' } })
  await expect(save(server, 'newer')).rejects.toThrow(
    `The drive ${server} doesn't answer. Its connection may be lost, or its server be off. The file was not saved; use Save As to save it on another drive.`,
  )
  expect(await readFile(join(server, 'plan.dxf'), 'utf8')).toBe('new')

  drive.comeBack()
  await expect.poll(() => save(server, 'newest').catch(() => null)).not.toBeNull()
  expect(await readFile(join(server, 'plan.dxf'), 'utf8')).toBe('newest')
})

test('a save that a drive cut off leaves nothing behind once the drive is back', async () => {
  const { server, drive, save } = await office()
  drive.stopAt('rename')
  await expect(save(server, 'new')).rejects.toMatchObject({ code: 'ETIMEDOUT' })
  const left = await readdir(server)
  // Only on Windows does a drawing get no second name while it is replaced.
  const names = process.platform === 'win32' ? 2 : 3
  expect(left.filter((name) => /\.(tmp|prev)$/.test(name))).toHaveLength(names)

  drive.comeBack()
  await expect.poll(() => readdir(server)).toEqual(['.plan.dxf.lock', 'plan.dxf'])
  await save(server, 'newer')
  expect(await readdir(server)).toEqual(['plan.dxf', 'plan.dxf.bak'])
  expect(await readFile(join(server, 'plan.dxf.bak'), 'utf8')).toBe('old')
})

// Pipes that have a name, and links, are not what they are here on every system.
const testHere = test.skipIf(process.platform === 'win32')

testHere('a drive that is merely slow is waited for', async () => {
  const { files, server } = await office()
  const pipe = join(server, 'pipe')
  execFileSync('mkfifo', [pipe])
  const reading = files.readFile(pipe, 'utf8')
  await new Promise((resolve) => setTimeout(resolve, 5500))
  await writeFile(pipe, 'late')
  expect(await reading).toBe('late')
})

testHere('links are followed to the drive that they lead to', async () => {
  const { folder, local, server } = await office()
  await symlink('../server', join(local, 'projects'))
  await symlink(join(local, 'projects', 'old'), join(folder, 'old projects'))
  await symlink('round', join(local, 'round'))
  const placeOf = placesAmong(new Map([[server, 'nfs4']]))
  for (const [path, root] of [
    [join(local, 'plan.dxf'), null],
    [join(local, 'round', 'plan.dxf'), null],
    [join(local, 'projects', 'plan.dxf'), server],
    [join(folder, 'old projects', 'plan.dxf'), server],
  ] as const)
    expect((await placeOf(path)).drive).toBe(root)
})
