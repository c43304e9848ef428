/** Where the file dialogs start: at the folder the window suggests, when this machine has it. */
import { homedir } from 'node:os'
import { dirname, join, normalize, resolve, sep } from 'node:path'
import { isReadyFolder } from './checks.ts'

const WINDOWS_PATH = /^([A-Za-z]:[\\/]|[\\/]{2}[^\\/])/

/** A full path of this kind of system; drawings carry paths of the machine they come from. */
function isUsablePath(path: unknown): path is string {
  if (typeof path !== 'string' || path.includes('\0')) return false
  const isWindowsPath = WINDOWS_PATH.test(path)
  return sep === '\\' ? isWindowsPath : path.startsWith('/') && !isWindowsPath
}

/** The path a save dialog suggests: the folder when it exists, else the user's documents, else their home. */
export async function saveDialogDefault(
  defaultPath: string | undefined,
  documents: string,
): Promise<string> {
  const name = defaultPath?.split(/[\\/]/).at(-1) || 'drawing.dxf'
  const folder = isUsablePath(defaultPath) ? normalize(dirname(defaultPath)) : null
  for (const place of [folder, documents]) {
    if (place && (await isReadyFolder(place))) return join(place, name)
  }
  return join(homedir(), name)
}

/** The folder an open dialog starts in; undefined leaves it where it was last used. */
export async function openDialogDir(folder: unknown): Promise<string | undefined> {
  if (!isUsablePath(folder)) return undefined
  const found = resolve(folder)
  return (await isReadyFolder(found)) ? found : undefined
}
