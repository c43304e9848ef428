/** The size of the cache of converted drawings in the preferences, and its clearing. */
import type { DwgCacheInfo } from '../../../src/api/contract.ts'
import { storeSetting } from '../../app/settings.ts'
import { api } from '../../bridge.ts'
import { counted, el, select, toast } from '../kit.ts'

/**
 * The numbers are stored as they stand in 'dwg.cacheMaxMB', so they must stay in megabytes of 2 **
 * 20 bytes, with 0 for no cache.
 */
const LIMITS: readonly (readonly [megabytes: number, label: string])[] = [
  [0, 'Off'],
  [1024, '1 GB'],
  [2048, '2 GB'],
  [5120, '5 GB'],
  [10240, '10 GB'],
]

/**
 * Below 1 GB a second digit keeps small caches visible: 300 MB reads "0.29 GB", while 1.5 GB reads
 * "1.5 GB". The spaces at both ends part the text from its neighbours.
 */
function useText({ bytes, entries }: Pick<DwgCacheInfo, 'bytes' | 'entries'>): string {
  const digits = bytes < 2 ** 30 ? 2 : 1
  return ` ${(bytes / 2 ** 30).toFixed(digits)} GB used by ${counted(entries, 'drawing')} `
}

/** Null when the host tells nothing about its cache. */
export async function cacheRow() {
  // A host without this method ends the whole chain as undefined, and a failing one gives null;
  // the next line treats both alike.
  const info = await api.dwgCacheInfo?.().catch(() => null)
  if (!info) return null
  const limit = Math.round(info.limitBytes / 2 ** 20)
  let chosen = limit
  // A limit outside the list, such as 3000, gets its own entry "3000 MB" at the end, so the select
  // can show what is really set.
  const isListed = LIMITS.some(([megabytes]) => megabytes === limit)
  const limits = select(
    isListed ? LIMITS : [...LIMITS, [limit, `${limit} MB`] as const],
    limit,
    (value) => {
      chosen = Number(value)
    },
  )
  const use = el('span', { text: useText(info) })
  // Clearing happens at once, whether or not the dialog is later saved.
  const clear = async () => {
    try {
      const removed = (await api.dwgCacheClear?.()) ?? 0
      use.textContent = useText({ bytes: 0, entries: 0 })
      toast(`Converted-drawing cache cleared (${counted(removed, 'drawing')})`, 2500)
    } catch (error) {
      toast(`The cache could not be cleared: ${(error as Error).message}`, 4000)
    }
  }
  const label =
    'Keep converted DWG drawings (reopening an unchanged DWG skips the conversion), up to '
  return {
    row: [
      el('label', null, label, limits),
      el(
        'div',
        { class: 'actions' },
        use,
        el('button', {
          type: 'button',
          text: 'Clear converted-drawing cache',
          onclick: () => void clear(),
        }),
      ),
    ],
    // An untouched limit is not written back.
    apply() {
      if (chosen !== limit) storeSetting('dwg.cacheMaxMB', chosen)
    },
  }
}
