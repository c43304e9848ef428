/** A drawing saved into another folder looks for its references from there. */
import type { Api } from '../../../src/api/contract.ts'
import type { Document } from '../../../src/core/model/types.ts'
import { folderOf, lastName } from '../../../src/core/xref/paths.ts'
import { ownXrefs } from '../../../src/core/xref/records.ts'
import { firstOf } from '../opening/references.ts'

/** Says which of the references shown now the file at `to` won't find; empty when it finds them all. */
export async function lostReferences(
  { refExists }: Pick<Api, 'refExists'>,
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
    if (!(await refExists(to, path).catch(() => true))) lost.push(lastName(path))
  }
  return lost.length ? `Not found from the new folder: ${firstOf(lost)}. Copy them there too.` : ''
}
