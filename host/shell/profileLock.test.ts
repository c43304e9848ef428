import { mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { noteComputer, unlockAfterRenaming } from './profileLock.ts'

test.skipIf(process.platform === 'win32').each([
  { lock: 'of this computer under an earlier name', holder: 'earlier-42', stays: false },
  { lock: 'that the browser sees through', holder: `${hostname()}-42`, stays: true },
  { lock: 'of another computer', holder: 'another-42', note: 'another', stays: true },
])('a browser profile with a lock $lock', async ({ holder, note, stays }) => {
  const profile = await mkdtemp(join(tmpdir(), 'profile-'))
  onTestFinished(() => rm(profile, { recursive: true }))
  await noteComputer(profile)
  if (note) await writeFile(join(profile, 'computer'), note)
  await symlink(holder, join(profile, 'SingletonLock'))
  await unlockAfterRenaming(profile)
  expect((await readdir(profile)).includes('SingletonLock')).toBe(stays)
})
