/**
 * All that the host has for DWG files, put together: the converters and the choice between them, the
 * cache of what they converted, and the way their drawings reach the window.
 */
import { join } from 'node:path'
import type { DwgConfig, DwgConvertResult, DwgOpenResult } from '../../src/api/contract.ts'
import { isRegularFile, readGranted } from '../api/checks.ts'
import { files } from '../files/drives.ts'
import type { Settings } from '../files/settings.ts'
import { type CachedOpen, createDwgCache, describe, openCached } from './cache.ts'
import { createHandoffStore } from './handoff.ts'
import { createDwgBridge, searchFolders } from './libre.ts'
import { createOdaBridge } from './oda.ts'
import { findOdaConverter, isSafeOdaPath, programFolders } from './odaSettings.ts'
import { cancelledError, createConverterRegistry, sweepConverterTemp } from './processes.ts'
import { createDwgService } from './service.ts'

export type Dwg = ReturnType<typeof createDwg>

interface DwgOptions {
  /** The folder of the built program. */
  appFolder: string
  userData: string
  tmpRoot: string
  settings: Settings
  environment?: NodeJS.ProcessEnv
}

export function createDwg(options: DwgOptions) {
  const { appFolder, userData, tmpRoot, settings, environment = process.env } = options
  const registry = createConverterRegistry()
  const ownFolder = join(appFolder, 'libredwg')
  const libre = createDwgBridge({
    folders: [environment.KELVANE_LIBREDWG_DIR || ownFolder, ...searchFolders(environment)],
    script: join(ownFolder, 'dwg2dxf.js'),
    tmpRoot,
    registry,
  })

  /** The user's converter preference; a path that may not be run counts as none. */
  async function config(): Promise<DwgConfig> {
    const saved = await settings.read('dwg.odaPath')
    return {
      mode: await settings.read('dwg.converter'),
      odaPath: isSafeOdaPath(saved) ? saved : '',
    }
  }

  const service = createDwgService({
    libre,
    getConfig: config,
    detectOda: async () =>
      process.platform === 'win32' ? findOdaConverter(programFolders(environment)) : null,
    makeOda: (exe) => createOdaBridge(exe, { tmpRoot, registry }),
    isFile: isRegularFile,
  })
  const cacheLimit = async () => (await settings.read('dwg.cacheMaxMB')) * 2 ** 20
  const cache = createDwgCache({ dir: join(userData, 'dwg-cache'), limitBytes: cacheLimit })
  const handoff = createHandoffStore()

  /** A converter that was replaced, updated or switched never uses the conversions of the one before. */
  async function converterIdentity(): Promise<string> {
    const { mode, libredwg, oda } = await service.available()
    const exe = oda?.available ? oda.path : null
    return JSON.stringify([
      mode,
      libredwg?.version ?? null,
      await libre.identity(),
      exe,
      oda?.available ? oda.version : null,
      await sizeAndTime(exe),
    ])
  }

  return {
    ...service,
    config,
    cache,
    cacheLimit,
    handoff,

    /** Converts a DWG, given by its path or as it is. The answer's `url` is the token to fetch it by. */
    async open(
      source: string | Uint8Array,
      signal: AbortSignal,
    ): Promise<Omit<DwgOpenResult, 'url'> & { token: string }> {
      const convert = (dwg: Uint8Array) => service.toDxf(dwg, { signal })
      const opened =
        typeof source === 'string'
          ? await openCached(cache, source, {
              converter: await converterIdentity(),
              read: readGranted,
              convert,
            })
          : withDescription(source, await convert(source))
      const { dxfBytes, stored: _, ...description } = opened
      const token = await handoff.putWhenFree(dxfBytes)
      if (signal.aborted) {
        handoff.release(token)
        throw cancelledError()
      }
      return { ...description, token, size: dxfBytes.length }
    },

    /** Asks the user for files, while the converter gets ready for a DWG among them. */
    async whileChoosing(choose: () => Promise<string[]>): Promise<string[]> {
      const { mode } = await config()
      return mode === 'oda' ? choose() : libre.whileChoosing(choose)
    },

    /** How many converters run now. */
    get running() {
      return registry.children.size
    },

    /** Removes what an earlier run left when it was killed. */
    sweep: () => void sweepConverterTemp(tmpRoot).catch(() => {}),

    /** Ends every conversion that still runs. */
    end: () => registry.killAll(),
  }
}

function withDescription(
  dwg: Uint8Array,
  { dxfBytes, ...conversion }: DwgConvertResult,
): Omit<CachedOpen, 'cached'> {
  return { ...describe(dwg, conversion), dxfBytes }
}

async function sizeAndTime(path: string | null): Promise<[number, number] | null> {
  const found = path === null ? null : await files.stat(path).catch(() => null)
  return found && [found.size, found.mtimeMs]
}
