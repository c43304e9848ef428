/** A drawing saved into another folder looks for its references from there. */
import type { Api } from '../../../src/api/contract.ts'
import type { Document, ExternalReference } from '../../../src/core/model/types.ts'
import { folderOf, lastName, samePath } from '../../../src/core/xref/paths.ts'
import { ownXrefs } from '../../../src/core/xref/records.ts'
import { imagePaths } from '../opening/images.ts'
import { firstOf } from '../opening/references.ts'

type ReferenceApi = Pick<Api, 'refFile' | 'xrefVersion' | 'imageRead'>

/** What a drawing finds where another folder's has a file: the same, a file of other content, or nothing. */
type Found = 'same' | 'other' | 'nothing'

/** Says which of its files the drawing at `to` won't find, or finds others for; else empty. */
export async function lostReferences(
  api: ReferenceApi,
  doc: Document,
  from: string | null,
  to: string | null,
): Promise<string> {
  if (!to || (from && folderOf(from) === folderOf(to))) return ''
  const names: Record<Found, Set<string>> = {
    same: new Set(),
    other: new Set(),
    nothing: new Set(),
  }
  for (const { xref } of ownXrefs(doc)) {
    if (xref.status !== 'loaded') continue
    names[await drawingFrom(api, to, xref)].add(lastName(xref.path))
  }
  const pictures = [...imagePaths(doc).keys()]
  // All at once: a drawing may lack hundreds.
  const isThere = await Promise.all(
    pictures.map(
      (path) => doc.images?.get(path)?.status === 'loaded' || isWaiting(api, from, path),
    ),
  )
  for (const path of pictures.filter((_, i) => isThere[i])) {
    const shown = doc.images?.get(path)?.file
    names[await pictureFrom(api, to, path, shown, from)].add(lastName(path))
  }
  const lost = firstOf([...names.nothing])
  const others = firstOf([...names.other])
  return [
    lost && `Not found from the new folder: ${lost}. Copy them there too.`,
    others &&
      `From its new place, the drawing refers to other files of the same name, which show when it is opened again: ${others}.`,
  ]
    .filter(Boolean)
    .join(' ')
}

/** What a drawing at `to` finds for a reference that is loaded. */
export function drawingFrom(
  api: ReferenceApi,
  to: string,
  { path, resolved, version }: ExternalReference,
): Promise<Found> {
  const isCopy = async () => !!version && (await api.xrefVersion?.(to, path, version)) === version
  return foundFrom(api, to, path, resolved, isCopy)
}

/** Whether a picture shows once the user allows it, which is asked when the drawing is opened again. */
async function isWaiting({ refFile }: ReferenceApi, from: string | null, path: string) {
  return !!from && !!(await refFile?.(from, path).catch(() => null))
}

function pictureFrom(
  api: ReferenceApi,
  to: string,
  path: string,
  shown: string | undefined,
  from: string | null,
): Promise<Found> {
  const bytesFor = async (drawing: string) => {
    const found = await api.imageRead(drawing, path)
    return found && 'bytes' in found ? found.bytes : null
  }
  const isCopy = async () => {
    const [before, now] = [from && (await bytesFor(from)), await bytesFor(to)]
    return !!before && before.length === now?.length && before.every((byte, i) => byte === now[i])
  }
  return foundFrom(api, to, path, shown, isCopy)
}

async function foundFrom(
  { refFile }: ReferenceApi,
  to: string,
  path: string,
  shown: string | undefined,
  isCopy: () => Promise<boolean>,
): Promise<Found> {
  try {
    const file = refFile ? await refFile(to, path) : shown
    if (!file) return 'nothing'
    // What was copied along is nothing new.
    return !shown || samePath(file, shown) || (await isCopy()) ? 'same' : 'other'
  } catch {
    // Nobody knows: its drive doesn't answer.
    return 'same'
  }
}
