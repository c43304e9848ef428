/**
 * A crash leaves the browser's lock on its profile. The browser sees through it, unless the computer has got
 * another name since: then it takes the lock for that of another computer, which shares the folder. So the
 * profile notes on which computer it was last used, whatever name that had.
 */
import { createHash } from 'node:crypto'
import { readFile, readlink, rm, writeFile } from 'node:fs/promises'
import { hostname } from 'node:os'
import { join } from 'node:path'

const noteIn = (profile: string) => join(profile, 'computer')

/** The same for all computers of a system that doesn't number them. */
async function thisComputer(): Promise<string> {
  const id = await readFile('/etc/machine-id', 'utf8').catch(() => '')
  return createHash('sha256').update(id).digest('hex')
}

/** Call this before the browser starts, while no other copy of the program runs on this computer. */
export async function unlockAfterRenaming(profile: string): Promise<void> {
  const lock = join(profile, 'SingletonLock')
  const holder = await readlink(lock).catch(() => null)
  if (holder === null || holder.replace(/-\d+$/, '') === hostname()) return
  const lastUsedOn = await readFile(noteIn(profile), 'utf8').catch(() => null)
  if (lastUsedOn === null || lastUsedOn === (await thisComputer())) await rm(lock, { force: true })
}

/** Call this once the browser runs. */
export async function noteComputer(profile: string): Promise<void> {
  await writeFile(noteIn(profile), await thisComputer()).catch(() => {})
}
