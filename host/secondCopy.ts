/** What happens when the program is started again while it runs: the running window takes over. */
import type { SecondCopy } from './shell/singleInstance.ts'

/** Tells two copies of the program apart that share one user-data folder. */
export interface LockData {
  exe: string
  version: string
}

export const lockData = ({ exe, version }: LockData): LockData => ({ exe, version })

/** True only when `data` names another program file than ours. */
function isForeignCopy(
  data: unknown,
  { exe, win = process.platform === 'win32' }: { exe: string; win?: boolean },
): boolean {
  const other = (data as Partial<LockData> | null | undefined)?.exe
  if (typeof other !== 'string' || !other) return false
  return win ? other.toLowerCase() !== exe.toLowerCase() : other !== exe
}

function foreignCopyMessage(data: Partial<LockData>, me: LockData, opened: number): string {
  const version = data.version || 'unknown version'
  const text = `Quillmere ${me.version} is already running from ${me.exe}. The copy you started (${version}, ${data.exe}) shares the same settings, so it was not opened. Close this window first to use the other copy.`
  if (opened === 0) return text
  if (opened === 1) return `${text} The drawing you opened is shown in this window.`
  return `${text} The ${opened} drawings you opened are shown in this window.`
}

interface Desktop {
  me: LockData
  drawingArgs(argv: string[], cwd: string): Promise<string[]>
  openFile(path: string): void
  notify(message: string): void
  focus(): void
}

export async function onSecondInstance(
  { argv, cwd, additionalData }: SecondCopy,
  desktop: Desktop,
): Promise<void> {
  const drawings = await desktop.drawingArgs(argv, cwd)
  for (const path of drawings) desktop.openFile(path)
  desktop.focus()
  if (isForeignCopy(additionalData, desktop.me))
    desktop.notify(
      foreignCopyMessage(additionalData as Partial<LockData>, desktop.me, drawings.length),
    )
}
