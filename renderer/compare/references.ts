/** The references of two compared drawings: each counts as one piece, but its file may be another one now. */
import type { Document } from '../../src/core/model/types.ts'
import { samePath } from '../../src/core/xref/paths.ts'
import { api } from '../bridge.ts'

export interface ReferringDrawing {
  doc: Document
  path: string | null
}

/** Those whose files are known to differ. */
export async function differingReferences(
  names: readonly string[],
  a: ReferringDrawing,
  b: ReferringDrawing,
): Promise<string[]> {
  const differ = await Promise.all(names.map((name) => isAnotherFile(name, a, b)))
  return names.filter((_, i) => differ[i])
}

async function isAnotherFile(
  name: string,
  a: ReferringDrawing,
  b: ReferringDrawing,
): Promise<boolean> {
  const [before, after] = [a, b].map(({ doc }) => doc.blocks.get(name)?.xref)
  if (!before || !after) return false
  const versions = await Promise.all([versionOf(name, a), versionOf(name, b)])
  if (!versions[0] || !versions[1] || versions[0] === versions[1]) return false
  // The drawings may have been opened before and after the one file was written.
  if (before.resolved && after.resolved && samePath(before.resolved, after.resolved)) return true
  // A copy has another date and the same content.
  const [contentA, contentB] = await Promise.all([contentOf(name, a), contentOf(name, b)])
  return !!contentA && !!contentB && !isSame(contentA, contentB)
}

/** What the drawing shows, or would show if it were loaded. */
async function versionOf(name: string, { doc, path }: ReferringDrawing): Promise<string | null> {
  const xref = doc.blocks.get(name)?.xref
  if (xref?.status === 'loaded' && xref.version) return xref.version
  if (!xref || !path || !api.xrefVersion) return null
  return api.xrefVersion(path, xref.path).catch(() => null)
}

async function contentOf(name: string, { doc, path }: ReferringDrawing) {
  const xref = doc.blocks.get(name)?.xref
  const drawing = xref?.drawing ?? path
  const file = xref && drawing ? await api.xrefRead(drawing, xref.path).catch(() => null) : null
  return file && 'bytes' in file ? file.bytes : null
}

const isSame = (a: Uint8Array, b: Uint8Array): boolean =>
  a.length === b.length && a.every((byte, i) => byte === b[i])
