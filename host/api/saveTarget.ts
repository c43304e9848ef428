/** Asks the user where to save until the answer is a name that may be written. */
import { lstat, realpath } from 'node:fs/promises'
import { basename } from 'node:path'
import type { FileFilter } from '../../src/api/contract.ts'
import type { Dialogs } from '../shell/shell.ts'

interface Question {
  /** The suggested folder and name. */
  path: string
  filters: FileFilter[]
  /** A file that must stay as it is. */
  protect: string | null
}

/** Null when the user cancelled. */
export async function askSaveTarget(
  dialogs: Dialogs,
  { path, filters, protect }: Question,
): Promise<string | null> {
  for (let suggested = path; ; ) {
    const chosen = await dialogs.saveFile({ path: suggested, filters })
    if (!chosen) return null
    const target = withExtension(chosen, filters)
    if (protect && (await isSameFile(target, protect))) {
      await dialogs.inform({
        title: 'Choose another name',
        message: `${basename(target)} is the original file, which is kept as it is. Save the drawing under another name.`,
      })
      continue
    }
    // The dialog itself has only asked about the name that it saw.
    if (target === chosen || !(await exists(target))) return target
    const replaces = await dialogs.confirm({
      title: 'Replace the file?',
      message: `The drawing would be saved as ${basename(target)}, and a file of that name already exists. Replace it?`,
      stay: 'Choose another name',
      proceed: 'Replace',
    })
    if (replaces) return target
    suggested = target
  }
}

/** Content under a wrong extension can't be opened again: the name follows the kind of file. */
function withExtension(path: string, filters: readonly FileFilter[]): string {
  const extensions = filters.flatMap((filter) => filter.extensions)
  const isRight = (extension: string) =>
    extension === '*' || path.toLowerCase().endsWith(`.${extension.toLowerCase()}`)
  if (!extensions.length || extensions.some(isRight)) return path
  return `${path.replace(/\.(dwg|dxf)?$/i, '')}.${extensions[0]}`
}

const exists = (path: string) =>
  lstat(path).then(
    () => true,
    () => false,
  )

async function isSameFile(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all(
    [one, other].map((path) => realpath(path).catch(() => path)),
  )
  return first === second
}
