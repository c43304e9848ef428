/** Tells when a colleague has written to the file of an open drawing. */
import { api } from '../../bridge.ts'
import { toast } from '../../dialogs/kit.ts'
import type { DocState } from '../docState.ts'
import { hasChanges } from '../place.ts'
import { fileVersionOf } from './writing.ts'

/** False when the file is as it was read or last saved here. `before` says what that has led to. */
export async function tellOutdated(tab: DocState, before = ''): Promise<boolean> {
  const { path, name, read } = tab.file
  const now = await fileVersionOf(api, path, read)
  if (!read || !now || now.version === read.version) return false
  const first = hasChanges(tab) ? 'save yours under another name, then ' : ''
  toast(
    `${before}Another program has changed ${name} since it was opened or saved here. To see that, ${first}close it and open it again.`,
    10000,
  )
  return true
}
