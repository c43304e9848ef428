import { spawnSync } from 'node:child_process'
import { mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type InstanceLock, requestInstanceLock, type SecondCopy } from './singleInstance.ts'

async function temporaryFolder() {
  const folder = await mkdtemp(join(tmpdir(), 'instance-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  return folder
}

const copy = (name: string): SecondCopy => ({ argv: [name], cwd: '/', additionalData: null })

test('of copies started together one runs, and gets what the others were started with', async () => {
  const folder = await temporaryFolder()
  const received: string[] = []
  const names = ['a', 'b', 'c', 'd', 'e']
  const locks = await Promise.all(
    names.map((name) =>
      requestInstanceLock(folder, copy(name), ({ argv }) => received.push(argv[0])),
    ),
  )
  const winner = names[locks.findIndex(Boolean)]
  const held = locks.filter((lock): lock is InstanceLock => lock !== null)
  expect(held).toHaveLength(1)
  expect(received.sort()).toEqual(names.filter((name) => name !== winner))

  await held[0].release()
  expect(await readdir(folder)).toEqual([])
})

test('a copy started while the running one ends waits and then runs', async () => {
  const folder = await temporaryFolder()
  const received: SecondCopy[] = []
  const first = await requestInstanceLock(folder, copy('a'), (other) => received.push(other))
  first?.letWait()
  let isRunning = false
  const next = requestInstanceLock(folder, copy('b'), () => {}).then((lock) => {
    isRunning = true
    return lock
  })
  await new Promise((resolve) => setTimeout(resolve, 200))
  expect(isRunning).toBe(false)
  await first?.release()
  const second = await next
  expect(second).not.toBeNull()
  expect(received).toEqual([])
  await second?.release()
})

test.skipIf(process.platform === 'win32')('a copy that died leaves the way free', async () => {
  const folder = await temporaryFolder()
  const socket = join(folder, 'instance.sock')
  const dying = `require('net').createServer().listen(${JSON.stringify(socket)}, () => process.kill(process.pid, 'SIGKILL'))`
  spawnSync(process.execPath, ['-e', dying])
  expect(await readdir(folder)).toEqual(['instance.sock'])
  // It was starting itself, while the clock was wrong.
  await writeFile(join(folder, 'instance.starting'), '')
  await utimes(join(folder, 'instance.starting'), 4e9, 4e9)

  const lock = await requestInstanceLock(folder, copy('next'), () => {})
  expect(lock).not.toBeNull()
  await lock?.release()
})

test.skipIf(process.platform === 'win32')(
  'where the user-data folder holds no socket, the copies meet in the folder of the session',
  async () => {
    const folder = await temporaryFolder()
    vi.stubEnv('XDG_RUNTIME_DIR', await temporaryFolder())
    onTestFinished(() => void vi.unstubAllEnvs())
    // Stands in the place of the socket, and can't be removed as a file.
    await mkdir(join(folder, 'instance.sock'))
    const received: string[] = []
    const lock = await requestInstanceLock(folder, copy('a'), ({ argv }) => received.push(...argv))
    expect(await requestInstanceLock(folder, copy('b'), () => {})).toBeNull()
    expect(received).toEqual(['b'])
    await lock?.release()
  },
)
