/** Says in plain words what kept a file from being saved, and what to do. */
import { basename, dirname } from 'node:path'
import { codeOf } from '../../src/core/model/errors.ts'
import { isSilence } from './drives.ts'

/** Node.js knows only the number of these errors. */
const UNNAMED: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  // The quota is used up; the server knows the file no more.
  linux: { 122: 'EDQUOT', 116: 'ESTALE' },
  darwin: { 69: 'EDQUOT', 70: 'ESTALE' },
}

export function diskCode(error: unknown, platform: string = process.platform): string {
  const code = codeOf(error)
  const [, number] = /^Unknown system error -(\d+)$/.exec(code) ?? []
  return (number && UNNAMED[platform]?.[number]) || code
}

/** No room is left for the user. */
export const isFull = (code: string): boolean => code === 'ENOSPC' || code === 'EDQUOT'

const FULL =
  ' The disk is full: free some space on it and save again, or use Save As to save on another drive.'

const REFUSED =
  " You don't have permission to write to this folder: use Save As to save in another one."

const LOST = ' The drive failed or lost its connection: use Save As to save on another one.'

const ADVICE: Record<string, string> = {
  EIO: LOST,
  ESTALE: LOST,
  ENOTCONN: LOST,
  EHOSTDOWN: LOST,
  ENOSPC: FULL,
  EDQUOT: FULL,
  EACCES: REFUSED,
  EPERM: REFUSED,
  EROFS: REFUSED,
}

export function backupRefused(backup: string, error: unknown): Error {
  if (isSilence(error)) return saveError(error, backup)
  const code = diskCode(error)
  const text = `Could not make the backup copy ${basename(backup)} (${code || messageOf(error)}); the file was not saved.`
  return coded(`${text}${ADVICE[code] ?? ''}`, code, error)
}

/**
 * Says in plain words what kept a file from being saved and what to do. `inUse`: the file itself
 * could not be opened for writing, rather than its folder.
 */
export function saveError(
  error: unknown,
  target: string,
  { inUse = false }: { inUse?: boolean } = {},
): Error {
  const code = diskCode(error)
  if (inUse && ['EBUSY', 'ETXTBSY'].includes(code))
    return coded(
      `The file is in use by another program (for example AutoCAD or a sync client): ${target}. Close it there and save again, or use Save As.`,
      code,
      error,
    )
  if (isSilence(error))
    return coded(
      `${messageOf(error)} The file was not saved; use Save As to save it on another drive.`,
      code,
      error,
    )
  if (isFull(code))
    return coded(
      `The disk is full: ${target} could not be saved. Free some space on that drive and save again, or use Save As to save it on another drive.`,
      code,
      error,
    )
  if (inUse && ['EPERM', 'EACCES'].includes(code))
    return coded(
      `You don't have permission to write to ${target} (the file may be read-only). Use Save As to save it under another name or in another folder.`,
      code,
      error,
    )
  if (code === 'ENOENT')
    return coded(
      `The folder ${dirname(target)} can't be found. It may have been moved or renamed, or its drive may not be connected. ${basename(target)} was not saved; use Save As to save it in another folder.`,
      code,
      error,
    )
  if (['EPERM', 'EACCES', 'EROFS'].includes(code))
    return coded(
      `You don't have permission to write to this folder: ${dirname(target)}. ${basename(target)} was not saved; use Save As to save it in another folder.`,
      code,
      error,
    )
  return coded(
    `${target} could not be saved (${messageOf(error)}).${ADVICE[code] ?? ''}`,
    code || undefined,
    error,
  )
}

export function coded(message: string, code?: string, cause?: unknown): Error {
  const error = new Error(message, cause === undefined ? undefined : { cause })
  return code ? Object.assign(error, { code }) : error
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
