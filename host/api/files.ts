/** Opening, reading and saving files the user chose. */
import { basename, extname, isAbsolute } from 'node:path'
import type { FileVersion, OpenedFile } from '../../src/api/contract.ts'
import { codeOf } from '../../src/core/model/errors.ts'
import { realDisk } from '../files/disk.ts'
import { files } from '../files/drives.ts'
import { saveDrawingFile } from '../files/safeSave.ts'
import { createSeenVersions } from '../files/seenVersions.ts'
import { versionOf } from '../files/versions.ts'
import type { Services } from '../services.ts'
import {
  asBytes,
  asFilters,
  isRegularFile,
  plainObject,
  readableSize,
  readGranted,
} from './checks.ts'
import { openDialogDir, saveDialogDefault } from './dialogFolders.ts'
import { LONGEST_PATH } from './grants.ts'
import type { Handlers } from './handlers.ts'
import { askSaveTarget, type SaveTarget } from './saveTarget.ts'

/** Bytes that take no noticeable time. */
const READ_AT_ONCE = 4 * 1024 * 1024

type FileHandlers = Pick<
  Handlers,
  'openFiles' | 'readFile' | 'fileVersion' | 'openDropped' | 'saveFile' | 'saveTarget' | 'writeFile'
>

export function fileHandlers({ shell, grants, documents, writes, dwg }: Services): FileHandlers {
  const seen = createSeenVersions()

  const save = (path: string, content: Uint8Array, read: unknown) =>
    writes.add(saveDrawingFile(path, content, realDisk, seen.since(asVersion(read))))

  /** Chosen for content that hasn't come yet: the window may write there once, and read it only after that. */
  const awaited = new Map<string, SaveTarget>()

  async function askTarget(question: Record<string, unknown>): Promise<SaveTarget | null> {
    const { defaultPath, filters, protect, loss } = question
    if (
      defaultPath !== undefined &&
      defaultPath !== null &&
      (typeof defaultPath !== 'string' || defaultPath.length > LONGEST_PATH)
    )
      throw new TypeError('invalid defaultPath')
    return askSaveTarget(shell.dialogs, {
      path: await saveDialogDefault(defaultPath ?? undefined, documents),
      filters: asFilters(filters),
      protect: protect == null ? null : grants.homePath(protect),
      loss: typeof loss === 'string' ? loss : null,
    })
  }

  /**
   * Grants the chosen files and reads them, all but DWGs, which the window converts from their path.
   * Larger ones are left out: the window reads those itself, and shows that it does.
   */
  async function openedFiles(paths: string[]): Promise<OpenedFile[]> {
    const files: OpenedFile[] = []
    let total = 0
    for (const chosen of paths) {
      const path = grants.grant(chosen)
      const file: OpenedFile = { path, name: basename(path) }
      files.push(file)
      if (extname(path).toLowerCase() === '.dwg') continue
      total += await readableSize(path)
      if (total > READ_AT_ONCE) continue
      await seen.reading(path)
      file.bytes = await seen.read(path, readGranted)
    }
    return files
  }

  return {
    async openFiles(options) {
      const { defaultPath, filters, multiple } = plainObject(options)
      const wanted = {
        filters: asFilters(filters),
        multiple: multiple === true,
        folder: await openDialogDir(defaultPath),
      }
      const choose = () => shell.dialogs.openFiles(wanted)
      const mayBeDwg = wanted.filters?.some(({ extensions }) => extensions.includes('dwg'))
      return openedFiles(await (mayBeDwg ? dwg.whileChoosing(choose) : choose()))
    },

    readFile: (path) => seen.read(grants.grantedPath(path), readGranted),

    async fileVersion(path, read) {
      const file = grants.grantedPath(path)
      const known = asVersion(read)
      if (!known) return seen.take(file)
      const found = await versionOf(file)
      return found && (await seen.since(known).knows(found)) ? known : found
    },

    /** The shell has put the real path in the place of the dropped file. */
    async openDropped(path) {
      if (typeof path !== 'string' || !isAbsolute(path) || !/\.(dwg|dxf)$/i.test(path)) return null
      if (!(await isRegularFile(path))) return null
      const granted = grants.grant(path)
      return { path: granted, name: basename(granted) }
    },

    async saveFile(options) {
      const { bytes, read, ...question } = plainObject(options)
      const content = asBytes(bytes)
      const chosen = await askTarget(question)
      if (!chosen) return null
      const saved = await save(chosen.path, content, read)
      const warning = [chosen.warning, saved.warning].filter(Boolean).join(' ')
      return { ...saved, path: grants.grant(chosen.path), ...(warning && { warning }) }
    },

    async saveTarget(question) {
      const chosen = await askTarget(plainObject(question))
      if (chosen) awaited.set(chosen.path, chosen)
      return chosen?.path ?? null
    },

    async writeFile(path, bytes, read) {
      const chosen = awaited.get(path as string)
      awaited.delete(path as string)
      const target = chosen?.path ?? grants.grantedPath(path)
      const content = asBytes(bytes)
      // Without its drive, a folder may still take files, which the drive then hides once it is back.
      // Not waited for: the save begins at once, so that the end of the program waits for it.
      const isGone = !chosen && asVersion(read) !== null && isMissing(target)
      const saved = await save(target, content, read)
      if (chosen) grants.grant(target)
      const gone =
        (await isGone) &&
        `${basename(target)} was no longer there, so it was saved as a new file. It may have been moved or deleted, or its drive may have been disconnected.`
      const warning = [chosen?.warning, gone, saved.warning].filter(Boolean).join(' ')
      return { ...saved, ...(warning && { warning }) }
    },
  }
}

const isMissing = (path: string) =>
  files.stat(path).then(
    () => false,
    (error) => codeOf(error) === 'ENOENT',
  )

function asVersion(value: unknown): FileVersion | null {
  if (value === undefined || value === null) return null
  const { realPath, version } = plainObject(value)
  if (typeof realPath !== 'string' || typeof version !== 'string')
    throw new TypeError('invalid file version')
  return { realPath, version }
}
