/** How the host writes files of its own. */
import { type Disk, realDisk, retried, syncFolder } from './disk.ts'
import { files as realFiles } from './drives.ts'
import { removeTemp, sweepStaleTemps, tempPathOf } from './temporaryFiles.ts'
import { writeNewFile } from './wholeFiles.ts'

/**
 * Writes one of the host's own files that must outlast a power cut, in a single step. The errors are
 * those of the file system.
 */
export async function durableWrite(
  target: string,
  bytes: Uint8Array | string,
  disk: Disk = realDisk,
): Promise<void> {
  const { files } = disk
  const content = typeof bytes === 'string' ? new TextEncoder().encode(bytes) : bytes
  await sweepStaleTemps(target, files)
  const temp = tempPathOf(target, 'tmp')
  try {
    const stats = await files.stat(target).catch(() => null)
    await writeNewFile(disk, temp, content, stats && { path: target, stats, hasList: false })
    await retried(() => files.rename(temp, target), disk)
  } catch (error) {
    await removeTemp(temp, disk)
    throw error
  }
  await syncFolder(files, target)
}

/**
 * Writes one file of a cache: a crash of the host never leaves half of it. Only a power cut may,
 * which is the price for not waiting until the disk has it.
 */
export async function atomicWrite(target: string, bytes: Uint8Array | string): Promise<void> {
  const temp = tempPathOf(target, 'tmp')
  try {
    await realFiles.writeFile(temp, bytes, { flag: 'wx' })
    await realFiles.rename(temp, target)
  } catch (error) {
    await realFiles.unlink(temp).catch(() => {})
    throw error
  }
}
