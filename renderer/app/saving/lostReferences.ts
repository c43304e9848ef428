/** A drawing saved into another folder looks for its references from there. */
import type { Api } from '../../../src/api/contract.ts'
import type { Document, ExternalReference } from '../../../src/core/model/types.ts'
import { folderOf, lastName, samePath } from '../../../src/core/xref/paths.ts'
import { ownXrefs } from '../../../src/core/xref/records.ts'
import { imagePaths } from '../opening/images.ts'
import { firstOf } from '../opening/references.ts'

type ReferenceApi = Pick<Api, 'refFile' | 'xrefVersion'>

/** What a drawing finds where another folder's has a file: the same, a file of other content, or nothing. */
type Found = 'same' | 'other' | 'nothing'

/** Many pictures are quicker found together, but a copy may be read for that. */
const AT_ONCE = 20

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
    names[await fileFrom(api, to, xref)].add(lastName(xref.path))
  }
  const pictures = [...imagePaths(doc).keys()]
  const find = async (path: string) => {
    const { status, file, version } = doc.images?.get(path) ?? {}
    if (status !== 'loaded' && !(await isWaiting(api, from, path))) return
    names[await fileFrom(api, to, { path, resolved: file, version })].add(lastName(path))
  }
  while (pictures.length) await Promise.all(pictures.splice(0, AT_ONCE).map(find))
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

/** Whether a picture shows once the user allows it, which is asked when the drawing is opened again. */
async function isWaiting({ refFile }: ReferenceApi, from: string | null, path: string) {
  return !!from && !!(await refFile?.(from, path).catch(() => null))
}

/** What a drawing at `to` finds for a drawing or a picture that is loaded, or waits to be. */
export async function fileFrom(
  { refFile, xrefVersion }: ReferenceApi,
  to: string,
  { path, resolved, version }: Pick<ExternalReference, 'path' | 'resolved' | 'version'>,
): Promise<Found> {
  try {
    const file = refFile ? await refFile(to, path) : resolved
    if (!file) return 'nothing'
    if (!resolved || samePath(file, resolved)) return 'same'
    // What was copied along is nothing new.
    return version && (await xrefVersion?.(to, path, version)) === version ? 'same' : 'other'
  } catch {
    // Nobody knows: its drive doesn't answer.
    return 'same'
  }
}
