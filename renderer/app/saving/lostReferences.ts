/** A drawing saved into another folder looks for its references from there. */
import type { Api } from '../../../src/api/contract.ts'
import type { Document } from '../../../src/core/model/types.ts'
import { folderOf, lastName, leadsElsewhere } from '../../../src/core/xref/paths.ts'
import { ownXrefs } from '../../../src/core/xref/records.ts'
import { firstOf } from '../opening/references.ts'

/** Says which of the references shown now the file at `to` won't find, or will find others for; else empty. */
export async function lostReferences(
  { refExists, xrefVersion }: Pick<Api, 'refExists' | 'xrefVersion'>,
  doc: Document,
  from: string | null,
  to: string | null,
): Promise<string> {
  if (!refExists || !to || (from && folderOf(from) === folderOf(to))) return ''
  const xrefs = ownXrefs(doc).filter(({ xref }) => xref.status === 'loaded')
  const images = [...(doc.images ?? [])].filter(([, { status }]) => status === 'loaded')
  const paths = [...xrefs.map(({ xref }) => xref.path), ...images.map(([path]) => path)]
  const lost: string[] = []
  for (const path of paths) {
    if (!(await refExists(to, path).catch(() => true))) lost.push(path)
  }
  const others: string[] = []
  for (const { path, resolved, version } of xrefs.map(({ xref }) => xref)) {
    if (lost.includes(path) || !resolved || !leadsElsewhere(to, path, resolved)) continue
    // A copy that was taken along is no other drawing.
    const found = await xrefVersion?.(to, path, version).catch(() => null)
    if (!found || found !== version) others.push(path)
  }
  const named = (all: readonly string[]) => firstOf(all.map(lastName))
  return [
    lost.length && `Not found from the new folder: ${named(lost)}. Copy them there too.`,
    others.length &&
      `From the new folder, the drawing refers to another file, which shows when it is opened again: ${named(others)}.`,
  ]
    .filter(Boolean)
    .join(' ')
}
