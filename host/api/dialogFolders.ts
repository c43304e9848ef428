/** Where the file dialogs start: at the folder the window suggests, when this machine has it. */
import { statSync } from 'node:fs'
import { dirname, join, normalize, resolve, sep } from 'node:path'

const WINDOWS_PATH = /^([A-Za-z]:[\\/]|[\\/]{2}[^\\/])/

/** A full path of this kind of system; drawings carry paths of the machine they come from. */
function isUsablePath(path: unknown): path is string {
  if (typeof path !== 'string' || path.includes('\0')) return false
  const isWindowsPath = WINDOWS_PATH.test(path)
  return sep === '\\' ? isWindowsPath : path.startsWith('/') && !isWindowsPath
}

const isFolder = (path: string) => {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** The path a save dialog suggests: the folder when it exists, else the user's documents. */
export function saveDialogDefault(defaultPath: string | undefined, documents: string): string {
  const name = defaultPath?.split(/[\\/]/).at(-1) || 'drawing.dxf'
  const folder = isUsablePath(defaultPath) ? normalize(dirname(defaultPath)) : null
  return join(folder && isFolder(folder) ? folder : documents, name)
}

/** The folder an open dialog starts in; undefined leaves it where it was last used. */
export function openDialogDir(folder: unknown): string | undefined {
  if (!isUsablePath(folder)) return undefined
  const found = resolve(folder)
  return isFolder(found) ? found : undefined
}
