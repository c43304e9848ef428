/** Opening and writing DWG files, and the preference for the converter that does it. */
import type { DwgOpenResult } from '../../src/api/contract.ts'
import { DWG_MODES } from '../../src/core/settings/settings.ts'
import { DWG_OUT_VERSIONS } from '../dwg/libre.ts'
import { ODA_DOWNLOAD_URL, ODA_DWG_VERSIONS } from '../dwg/oda.ts'
import { chosenProgram, odaPathProblem, resolveOdaPathChange } from '../dwg/odaSettings.ts'
import type { Services } from '../services.ts'
import { asBytes, plainObject } from './checks.ts'
import type { Handlers } from './handlers.ts'

/**
 * A longer name is not refused. The opening still runs, but under no name, so dwgCancel can't
 * reach it.
 */
const LONGEST_JOB_ID = 64
const OPEN_PATH = '/_open/'

type DwgHandlers = Pick<
  Handlers,
  | 'dwgAvailable'
  | 'dwgConfig'
  | 'dwgSetConfig'
  | 'dwgBrowseOda'
  | 'dwgToDxf'
  | 'dwgOpen'
  | 'dwgCancel'
  | 'dwgRelease'
  | 'dwgCacheInfo'
  | 'dwgCacheClear'
  | 'dxfToDwg'
  | 'openOdaDownload'
>

export function dwgHandlers(services: Services): DwgHandlers {
  const { dwg, grants, settings, shell } = services
  // Only openings still under way, by the name the page gave them. dwgOpen adds and removes
  // entries, dwgCancel just aborts them.
  const jobs = new Map<string, AbortController>()
  /** The converter the user picked last in this run. */
  let browsed: string | null = null

  // A string counts as a path and must have been granted, anything else must be bytes. The page
  // gets an address built from the token, which it later hands back to dwgRelease.
  async function open(source: unknown, signal: AbortSignal): Promise<DwgOpenResult> {
    const given =
      typeof source === 'string' ? grants.grantedPath(source) : asBytes(source, 'DWG data')
    const { token, ...opened } = await dwg.open(given, signal)
    return { ...opened, url: `${services.window()?.origin}${OPEN_PATH}${token}` }
  }

  return {
    dwgAvailable: () => dwg.available(),

    dwgConfig: () => dwg.config(),

    async dwgSetConfig(config) {
      const { mode, odaPath } = plainObject(config)
      if (!DWG_MODES.some((known) => known === mode))
        throw new RangeError(`mode must be one of ${DWG_MODES.join(', ')}`)
      // If the change of path is refused here, nothing has been stored yet, so the mode stays as
      // it was too.
      const { odaPath: saved } = await dwg.config()
      const path = resolveOdaPathChange({ requested: odaPath, saved, browsed })
      await settings.set({ 'dwg.converter': mode, 'dwg.odaPath': path })
      return true
    },

    async dwgBrowseOda() {
      const [answer] = await shell.dialogs.openFiles({
        title: 'Locate ODAFileConverter.exe',
        filters: [
          { name: 'ODA File Converter', extensions: [process.platform === 'win32' ? 'exe' : '*'] },
        ],
        multiple: false,
      })
      // A cancelled dialog leaves an earlier choice in place.
      if (!answer) return null
      const chosen = chosenProgram(answer)
      const problem = odaPathProblem(chosen)
      if (problem) throw new TypeError(problem)
      // Set only after the check, so a refused program doesn't replace an earlier choice. Nothing
      // is saved until dwgSetConfig gets this path.
      browsed = chosen
      return chosen
    },

    dwgToDxf: (bytes) => dwg.toDxf(asBytes(bytes, 'DWG data')),

    async dwgOpen(source, job) {
      const controller = new AbortController()
      const id = typeof job === 'string' && job.length <= LONGEST_JOB_ID ? job : null
      if (id !== null) jobs.set(id, controller)
      try {
        // Without the await, the cleanup would run while the file is still being opened, and
        // dwgCancel would find no job to abort.
        return await open(source, controller.signal)
      } finally {
        // A newer opening with the same name keeps its own.
        if (id !== null && jobs.get(id) === controller) jobs.delete(id)
      }
    },

    dwgCancel(job) {
      if (typeof job === 'string') jobs.get(job)?.abort()
    },

    dwgRelease(address) {
      // Must match the address built in open(), as what follows the prefix is taken for the token.
      // Other addresses are ignored without an error.
      const prefix = `${services.window()?.origin}${OPEN_PATH}`
      if (typeof address === 'string' && address.startsWith(prefix))
        dwg.handoff.release(address.slice(prefix.length))
    },

    dwgCacheInfo: async () => ({
      ...(await dwg.cache.info()),
      limitBytes: await dwg.cacheLimit(),
    }),

    dwgCacheClear: () => dwg.cache.clear(),

    dxfToDwg(dxf, wished) {
      // What the page leaves out may arrive as null.
      const version = wished ?? 'r2000'
      // The wish is compared as a whole, so 'r2000 -o x' is refused although it begins with a
      // known version.
      const known = [...ODA_DWG_VERSIONS.keys(), ...DWG_OUT_VERSIONS]
      if (typeof version !== 'string' || !known.includes(version))
        throw new RangeError(`version must be one of ${known.join(', ')}`)
      return dwg.fromDxf(asBytes(dxf, 'DXF data'), version)
    },

    async openOdaDownload() {
      const { protocol, host, href } = new URL(ODA_DOWNLOAD_URL)
      // The host includes any port other than the default, so an address with such a port is
      // refused as well.
      if (protocol !== 'https:' || host !== 'www.opendesign.com')
        throw new Error('download address not allowed')
      await shell.openAddress(href)
      return true
    },
  }
}
