// Works with the files of one drive for the host, which ends this process when the drive no longer answers.
import { Dirent, promises as files, Stats, statfsSync, statSync } from 'node:fs'

/** @typedef {{ id: number, handle?: number, method: string, args: any[] }} Call */

/** @type {Map<number, import('node:fs/promises').FileHandle>} */
const handles = new Map()

/** @param {Call} call */
async function answer({ id, handle, method, args }) {
  if (handle === undefined) {
    const value = await /** @type {any} */ (files)[method](...args)
    if (method === 'open') {
      handles.set(id, value)
      return { handle: id }
    }
    if (value instanceof Stats) return { stats: value }
    if (Array.isArray(value) && value[0] instanceof Dirent)
      return {
        entries: value.map((entry) => [entry.name, entry.isFile(), entry.isDirectory()]),
      }
    return { value }
  }
  const file = /** @type {any} */ (handles.get(handle))
  if (method === 'close') handles.delete(handle)
  if (method === 'read') {
    const [length, position] = args
    const piece = Buffer.allocUnsafe(length)
    const { bytesRead } = await file.read(piece, 0, length, position)
    return { value: piece.subarray(0, bytesRead) }
  }
  const value = await file[method](...args)
  if (method === 'write') return { value: value.bytesWritten }
  return value instanceof Stats ? { stats: value } : { value }
}

/**
 * Looks at the drive on this thread, which hangs then as the drive does. The others may be busy for long
 * with a drive that is merely slow.
 * @param {string} folder
 */
function look(folder) {
  for (const ask of [statfsSync, statSync]) {
    try {
      ask(folder)
    } catch {
      // An answer, too.
    }
  }
}

process.on('message', async (/** @type {Call} */ call) => {
  const { id, method, args } = call
  if (method === 'look') {
    look(args[0])
    process.send?.({ id })
    return
  }
  try {
    process.send?.({ id, ...(await answer(call)) })
  } catch (error) {
    const { message, code, path } = /** @type {NodeJS.ErrnoException} */ (error)
    process.send?.({ id, error: { message, code, path } })
  }
})

// Only from now on can the drive be found silent.
process.send?.({ id: 0 })

// An ordinary end would wait for calls that may never return.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'))
