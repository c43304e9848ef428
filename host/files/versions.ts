/**
 * Tells whether a file is still the one that was read or written: by its size and time, and, where only the time is
 * another, by its content. Drives in the cloud give a file a new time when it arrives there.
 */
import { createHash } from 'node:crypto'
import type { FileVersion } from '../../src/api/contract.ts'
import { files as realFiles } from './drives.ts'

type Files = Pick<typeof realFiles, 'realpath' | 'stat'>

/** A file by its real path, and what changes whenever somebody writes it; null when there is none. */
export async function versionOf(
  path: string,
  files: Files = realFiles,
): Promise<FileVersion | null> {
  try {
    const realPath = await files.realpath(path)
    const { size, mtimeMs } = await files.stat(realPath)
    return { realPath, version: `${size} ${mtimeMs}` }
  } catch {
    return null
  }
}

/** To so many milliseconds some disks and shares round a time stamp down, some while after a file was written. */
const ROUND_STAMPS = [10, 1000, 2000]

/** Whether `found` is the version `known`, maybe with its time rounded since. What is written later has a later one. */
export function isSameVersion(found: string, known: string): boolean {
  const [size, time] = known.split(' ').map(Number)
  if (found === `${size} ${time}`) return true
  return ROUND_STAMPS.some((unit) => found === `${size} ${time - (time % unit)}`)
}

const markOf = (content: Uint8Array): string => createHash('sha1').update(content).digest('base64')

/** The version of a file with this content, which `isSameFile` then knows by that, too. */
export const withMark = (version: string, content: Uint8Array): string =>
  `${version} ${markOf(content)}`

const DAY_MS = 86_400_000

/**
 * The same for a file that was written just now. Some drives give all that hasn't arrived yet one time of long ago,
 * whoever wrote it: then only the content tells.
 */
export function withMarkOfNow(version: string, content: Uint8Array): string {
  const [size, time] = version.split(' ')
  const isOfNow = Math.abs(Date.now() - Number(time)) < DAY_MS
  return withMark(isOfNow ? version : `${size} unknown`, content)
}

export async function isSameFile(
  { realPath, version }: FileVersion,
  known: string,
): Promise<boolean> {
  if (isSameVersion(version, known)) return true
  const [size, , mark] = known.split(' ')
  if (!mark || size !== version.split(' ')[0]) return false
  return realFiles.readFile(realPath).then(
    (content) => markOf(content) === mark,
    () => false,
  )
}
