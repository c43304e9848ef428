/** Choosing a drawing file to refer to, and reading it. */
import type { OpenedFile } from '../../src/api/contract.ts'
import type { Document } from '../../src/core/model/types.ts'
import { relativePath } from '../../src/core/xref/paths.ts'
import { OPEN_FILTERS, savePathIn } from '../app/fileNames.ts'
import { loadChosen } from '../app/opening/chosen.ts'
import { api } from '../bridge.ts'
import { progressToast, toast } from '../dialogs/kit.ts'

/** Null when the user cancels, or after the reason was told. */
export async function chooseDrawing(drawing: string | null): Promise<OpenedFile | null> {
  try {
    const defaultPath = savePathIn(drawing, '') || null
    const [file] = await api.openFiles({ filters: OPEN_FILTERS, defaultPath })
    return file ?? null
  } catch (error) {
    toast(`Could not open: ${(error as Error).message}`)
    return null
  }
}

/** How a drawing writes the path of a file it refers to. */
export function writtenPath(drawing: string | null, { path, name }: OpenedFile): string {
  return path ? relativePath(drawing, path) : name
}

/** Reads a chosen file with progress and a way to cancel; asks about one that is incomplete. */
export async function readChosen(file: OpenedFile, cancel: AbortController): Promise<Document> {
  const progress = progressToast(`Reading ${file.name}…`, () => cancel.abort())
  try {
    const { doc } = await loadChosen(api, file, {
      signal: cancel.signal,
      onProgress: (fraction) => progress.set(fraction),
    })
    return doc
  } finally {
    progress.close()
  }
}
