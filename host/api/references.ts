/** External references and raster images of the open drawings. */
import nodePath, { basename, extname, isAbsolute } from 'node:path'
import { PICTURE_TYPES } from '../../src/core/xref/pictureFormats.ts'
import { files, isSilence } from '../files/drives.ts'
import { isSameFile, versionOf, withMark } from '../files/versions.ts'
import type { Services } from '../services.ts'
import { readGranted } from './checks.ts'
import type { Handlers } from './handlers.ts'
import { createRefAccess } from './refAccess.ts'

const MAX_IMAGE_BYTES = 64 * 1024 * 1024
const MAX_DECIDED_PATHS = 1000

const isDrawing = (extension: string) => extension === '.dxf' || extension === '.dwg'
const isReference = (extension: string) => isDrawing(extension) || PICTURE_TYPES.has(extension)

type ReferenceHandlers = Pick<
  Handlers,
  'xrefRead' | 'xrefVersion' | 'imageRead' | 'refFile' | 'refsDecide'
>

export function referenceHandlers({ grants, dwg }: Services): ReferenceHandlers {
  const access = createRefAccess({
    pathLib: nodePath,
    isFile: isThere,
    realPath: files.realpath,
    isGranted: grants.isGranted,
  })

  return {
    async xrefRead(drawing, reference) {
      const host = grants.homePath(drawing)
      const found = await access.find(host, asReference(reference, 'xref'), isDrawing)
      if (!found || 'refused' in found) return found
      const { path } = found
      const format = extname(path).toLowerCase() === '.dwg' ? 'dwg' : 'dxf'
      const { content, version } = await readVersion(path)
      const bytes = format === 'dwg' ? (await dwg.toDxf(content)).dxfBytes : content
      return { path, name: basename(path), format, bytes, version }
    },

    async xrefVersion(drawing, reference, known) {
      const host = grants.homePath(drawing)
      const found = await access.find(host, asReference(reference, 'xref'), isReference)
      if (!found || 'refused' in found) return null
      const file = await versionOf(found.path)
      if (file && typeof known === 'string' && (await isSameFile(file, known))) return known
      return file?.version ?? null
    },

    async imageRead(drawing, reference) {
      const host = grants.homePath(drawing)
      const found = await access.find(host, asReference(reference, 'image'), (extension) =>
        PICTURE_TYPES.has(extension),
      )
      if (!found || 'refused' in found) return found
      const { path } = found
      if ((await files.stat(path)).size > MAX_IMAGE_BYTES)
        throw new RangeError('image file too large')
      const mime = PICTURE_TYPES.get(extname(path).toLowerCase()) ?? ''
      const { content: bytes, version } = await readVersion(path)
      return { path, name: basename(path), mime, bytes, version }
    },

    async refFile(drawing, reference) {
      const host = grants.homePath(drawing)
      const found = await access.find(host, asReference(reference, 'xref'), isReference)
      return found && ('refused' in found ? found.refused[0] : found.path)
    },

    refsDecide(drawing, load, paths) {
      const host = grants.homePath(drawing)
      if (typeof load !== 'boolean') throw new TypeError('load must be a boolean')
      if (!Array.isArray(paths) || paths.length > MAX_DECIDED_PATHS)
        throw new TypeError('paths must be an array')
      const shown = paths.filter((path) => typeof path === 'string' && isAbsolute(path))
      return access.decide(host, load, shown)
    },
  }
}

async function readVersion(path: string) {
  // Taken first: what is written while the file is read then counts as newer.
  const known = await versionOf(path)
  const content = await readGranted(path)
  return { content, version: known ? withMark(known.version, content) : undefined }
}

/** Fails when the drive doesn't answer: the file may be there as ever. */
function isThere(path: string): Promise<boolean> {
  return files.stat(path).then(
    (found) => found.isFile(),
    (error) => {
      if (isSilence(error)) throw error
      return false
    },
  )
}

function asReference(reference: unknown, kind: 'xref' | 'image'): string {
  if (
    typeof reference !== 'string' ||
    !reference ||
    reference.length > 1024 ||
    reference.includes('\0')
  )
    throw new TypeError(`invalid ${kind} path`)
  return reference
}
