/** Asks the user where to save until the answer is a name that may be written. */
import { basename, extname } from 'node:path'
import type { FileFilter } from '../../src/api/contract.ts'
import { files } from '../files/drives.ts'
import type { Dialogs } from '../shell/shell.ts'

interface Question {
  /** The suggested folder and name. */
  path: string
  filters: FileFilter[]
  /** A file that must stay as it is, unless `loss` says what it would lose and the user agrees. */
  protect: string | null
  loss: string | null
}

export interface SaveTarget {
  path: string
  /** Said when the file has another name than the user gave it. */
  warning?: string
}

/** Null when the user cancelled. */
export async function askSaveTarget(
  dialogs: Dialogs,
  { path, filters, protect, loss }: Question,
): Promise<SaveTarget | null> {
  for (let suggested = path; ; ) {
    const chosen = await dialogs.saveFile({ path: suggested, filters })
    if (!chosen) return null
    const target = withExtension(chosen, filters)
    if (protect && (await isSameFile(target, protect))) {
      if (loss) {
        const replaces = await dialogs.confirm({
          title: 'Overwrite the original file?',
          message: loss,
          stay: 'Choose another name',
          proceed: 'Overwrite original',
        })
        if (replaces) return { path: target }
        continue
      }
      await dialogs.inform({
        title: 'Choose another name',
        message: `${basename(target)} is the original file, which is kept as it is. Save the drawing under another name.`,
        attached: true,
      })
      continue
    }
    const answer = { path: target, ...(isOtherKind(chosen, target) && { warning: named(target) }) }
    // The dialog itself has only asked about the name that it saw.
    if (target === chosen || !(await exists(target))) return answer
    const replaces = await dialogs.confirm({
      title: 'Replace the file?',
      message: `The drawing would be saved as ${basename(target)}, and a file of that name already exists. Replace it?`,
      stay: 'Choose another name',
      proceed: 'Replace',
    })
    if (replaces) return answer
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

/** Who leaves the extension out expects to get it. */
const isOtherKind = (chosen: string, target: string) =>
  target !== chosen && /\.(dwg|dxf)$/i.test(chosen)

const named = (target: string) =>
  `The file is named ${basename(target)}, because it is a ${extname(target).slice(1).toUpperCase()} file.`

const exists = (path: string) =>
  files.lstat(path).then(
    () => true,
    () => false,
  )

/**
 * Some disks don't tell upper from lower case, so one file answers to many names. Size and time speak where a
 * disk numbers no files.
 */
async function isSameFile(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all(
    [one, other].map(async (path) => {
      const found = await files.stat(path, { bigint: true }).catch(() => null)
      return found && [found.dev, found.ino, found.size, found.mtimeNs].join()
    }),
  )
  return first !== null && first === second
}
