/** What the handlers work with: made once at start-up, alive as long as the program. */
import type { Grants } from './api/grants.ts'
import type { Dwg } from './dwg/dwg.ts'
import type { AutosaveStore } from './files/autosave.ts'
import type { LastSession } from './files/lastSession.ts'
import type { Settings } from './files/settings.ts'
import type { JsonStores } from './files/stores.ts'
import type { SymbolLibrary } from './files/symbolFolders.ts'
import type { UnfinishedWrites } from './files/unfinished.ts'
import type { LaunchFiles } from './launch.ts'
import type { Shell, ShellWindow } from './shell/shell.ts'

export interface Services {
  version: string
  /** The folder that holds settings, autosave copies and caches. */
  userData: string
  /** The user's own documents folder. */
  documents: string
  shell: Shell
  /** The drawing window; null before it opens and after it has closed. */
  window(): ShellWindow | null
  grants: Grants
  launch: LaunchFiles
  stores: JsonStores
  settings: Settings
  lastSession: LastSession
  autosave: AutosaveStore
  writes: UnfinishedWrites
  symbols: SymbolLibrary
  dwg: Dwg
}
