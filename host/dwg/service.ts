/**
 * Every DWG that becomes a DXF, and every DXF that becomes a DWG, goes through here. The service picks
 * the converters that the user's preference allows, tries one after the other, refuses output that
 * can't be the whole drawing, and says in plain words what went wrong.
 */
import type {
  DwgAvailability,
  DwgConfig,
  DwgConvertResult,
  DwgEngine,
  DwgFailure,
  DwgMode,
} from '../../src/api/contract.ts'
import { CodedError, codeOf } from '../../src/core/model/errors.ts'
import { type DwgBridge, TooLargeError } from './libre.ts'
import { ODA_DWG_VERSIONS, type OdaBridge } from './oda.ts'
import { isSafeOdaPath, odaVersion } from './odaSettings.ts'
import {
  damageOf,
  emptyBlocksWarning,
  emptyReferencedBlocks,
  implausibleConversion,
  type MissingBlocks,
  ODA_INSTALL,
  solidBytesOf,
} from './plausible.ts'
import { cancelledError, TempFolderError } from './processes.ts'

const NOT_READ = 'The built-in converter could not read this DWG'
/**
 * Goes straight after NOT_READ, hence the leading space; the full stop is added where the two are
 * joined.
 */
const FORMAT_2018 = ' (AutoCAD 2018 format files from some programs are not fully supported)'
const TOO_LARGE_HINT = `This DWG is too large for the built-in converter. ${ODA_INSTALL} LibreDWG’s own program dwg2dxf, once installed, is used as well.`
/**
 * Added only when the preference is the built-in converter. Installing ODA would change nothing
 * then, as locateOda turns it down in that mode.
 */
const PREFERENCES_HINT = ' (Preferences > DWG converter must be Automatic or ODA File Converter.)'

/**
 * The most lines of a converter's log that a message quotes, blank ones not counted.
 */
const LOG_LINES = 20

interface Cancel {
  signal?: AbortSignal | null
}

export interface DwgService {
  available(): Promise<DwgAvailability>
  toDxf(dwg: Uint8Array, cancel?: Cancel): Promise<DwgConvertResult>
  fromDxf(dxf: Uint8Array, version: string): Promise<{ dwgBytes: Uint8Array; engine: DwgEngine }>
}

export interface DwgServiceOptions {
  libre: Pick<DwgBridge, 'available' | 'toDxf' | 'fromDxf'>
  /** Read again at every call, so that a changed preference takes effect at once. */
  getConfig(): Promise<DwgConfig>
  /**
   * Asked only when no path is saved and the preference allows ODA; null means that none was
   * found.
   */
  detectOda(): Promise<string | null>
  makeOda(exe: string): OdaBridge
  isFile(path: string): Promise<boolean>
}

/**
 * Either a path to run or a reason in words that can be shown to the user, never both.
 */
type OdaPlace =
  | { available: true; path: string; source: 'setting' | 'auto' }
  | { available: false; reason: string }

/**
 * The codes of toDxf: HOPELESS for a damaged file, FAILED when ODA was available and did not help
 * either, TRY_ODA when ODA was not available.
 */
const notConverted = (message: string, code: DwgFailure) => new CodedError(message, code)

export function createDwgService(options: DwgServiceOptions): DwgService {
  const { libre, getConfig, detectOda, makeOda, isFile } = options

  async function engines(): Promise<{ mode: DwgMode; oda: OdaPlace }> {
    const { mode, odaPath } = await getConfig()
    return { mode, oda: await locateOda(mode, odaPath) }
  }

  // A saved path is final. If it can't be used, that is reported, and detectOda is not asked for a
  // replacement.
  async function locateOda(mode: DwgMode, saved: string): Promise<OdaPlace> {
    if (mode === 'libredwg') return { available: false, reason: 'not used (Built-in selected)' }
    if (saved) {
      // The path is checked before the disk is touched, and a refused path gets the same reason as
      // a missing file.
      return isSafeOdaPath(saved) && (await isFile(saved))
        ? { available: true, path: saved, source: 'setting' }
        : { available: false, reason: `ODA File Converter not found at ${saved}` }
    }
    const path = await detectOda()
    return path
      ? { available: true, path, source: 'auto' }
      : { available: false, reason: 'ODA File Converter is not installed' }
  }

  return {
    async available() {
      const { mode, oda } = await engines()
      // `canWrite` is split off because it belongs under `write`, not in the description of
      // LibreDWG. In mode 'oda' LibreDWG is not even asked.
      const { canWrite, ...found } =
        mode === 'oda'
          ? {
              available: false,
              version: null,
              reason: 'not used (ODA File Converter selected)',
              canWrite: false,
            }
          : await libre.available()
      const odaFound = oda.available ? { ...oda, version: odaVersion(oda.path) } : null
      // In mode 'oda' the null version is dropped and just the reason remains.
      const libredwg = mode === 'oda' ? { available: false, reason: found.reason } : found
      // Keeps the order in which toDxf tries them: LibreDWG if it is there, otherwise ODA.
      const engine = found.available ? 'libredwg' : odaFound ? 'oda' : null
      // Both texts are built, even for a converter that is absent, but only that of the chosen
      // engine is used.
      const version = {
        libredwg: `LibreDWG ${found.version}`,
        oda: `ODA File Converter ${odaFound?.version}`,
      }
      // Matters only when there is no engine. With ODA selected, what helps is why ODA is missing,
      // not that LibreDWG is unused.
      const reason = mode === 'oda' && !oda.available ? oda.reason : found.reason
      return {
        available: engine !== null,
        mode,
        engine,
        version: engine && version[engine],
        ...(engine === null && reason ? { reason } : {}),
        oda: odaFound ?? (oda as { available: false; reason: string }),
        libredwg,
        write: {
          oda: oda.available,
          odaVersions: oda.available ? [...ODA_DWG_VERSIONS.keys()] : [],
          libredwg: canWrite,
        },
      }
    },

    // A LibreDWG result is returned at once if its size is plausible and no block is missing. With
    // missing blocks it is kept in `partial` while ODA tries, and returned with a warning if ODA
    // gives nothing better. An implausible result is never returned, only described in the error.
    async toDxf(dwg, { signal } = {}) {
      const { mode, oda } = await engines()
      /** When the user has cancelled, or no converter can do better. */
      const throwIfOver = (error?: unknown) => {
        // Once the signal is aborted, whatever error a converter ended with counts as the
        // cancellation.
        if (signal?.aborted || codeOf(error) === 'CANCELLED') throw cancelledError()
        if (error instanceof TempFolderError) throw error
      }
      const failures: string[] = []
      let partial: { result: DwgConvertResult; missing: MissingBlocks } | null = null
      let implausible: { reason: string; log: string } | null = null
      let tooLarge = false

      // LibreDWG first: it takes a fraction of the time that the other needs for a large drawing.
      if (mode !== 'oda') {
        // Catches an abort that came while the configuration was read and ODA was looked for.
        throwIfOver()
        try {
          const answer = await libre.toDxf(dwg, { signal })
          const result = { ...answer, engine: 'libredwg', converter: 'LibreDWG' } as const
          const reason = implausibleConversion(sizesOf(dwg, result))
          if (reason) {
            implausible = { reason, log: result.log }
            failures.push(`LibreDWG: produced an incomplete drawing (${reason})`)
          } else {
            // Searched only after the size check has passed.
            const missing = await emptyReferencedBlocks(result.dxfBytes)
            if (!missing.count) return result
            partial = { result, missing }
          }
        } catch (error) {
          throwIfOver(error)
          tooLarge = error instanceof TooLargeError
          failures.push(`LibreDWG: ${firstLine(error)}`)
        }
      }

      // Stays null if ODA was not tried, so the warning on missing blocks can tell that from a
      // failure.
      let odaError: string | null = null
      if (oda.available) {
        // The user may have cancelled while LibreDWG ran or its blocks were checked.
        throwIfOver()
        try {
          const answer = await makeOda(oda.path).toDxf(dwg, { signal })
          const result = { ...answer, engine: 'oda' } as const
          // Only sizes and the number of errors are judged here; missing blocks are not looked for
          // in this result.
          const reason = implausibleConversion(sizesOf(dwg, result))
          if (!reason) return result
          odaError = `produced an incomplete drawing (${reason})`
        } catch (error) {
          throwIfOver(error)
          odaError = firstLine(error)
        }
        failures.push(`ODA File Converter: ${odaError}`)
      }

      const preferencesHint = mode === 'libredwg' ? PREFERENCES_HINT : ''
      // Comes before the search for damage: a drawing that lacks some blocks is still opened, with
      // the warning added to those it already has.
      if (partial) {
        const { result, missing } = partial
        const warning = emptyBlocksWarning(missing, odaError, preferencesHint)
        return { ...result, warnings: [...(result.warnings ?? []), warning] }
      }
      // No failures means that nothing was tried, which happens when ODA is selected and not
      // available. The file is not blamed then.
      const damage = failures.length ? damageOf(dwg) : null
      if (damage)
        throw notConverted(
          `This DWG file ${damage}. Get it again from where it came from, or open its .bak copy.`,
          'HOPELESS',
        )
      // ODA has been tried and has failed if this point is reached, so advice to install it would
      // be no help.
      if (oda.available)
        throw notConverted(
          `This DWG file could not be converted (${failures.join('; ')}).`,
          'FAILED',
        )
      const detail = failures.join('; ') || 'no converter available'
      if (implausible) {
        const { reason, log } = implausible
        const excerpt = logExcerpt(log)
        throw notConverted(
          `The built-in converter produced an incomplete drawing from this DWG: ${reason}. It was not opened, so that you do not work on a drawing with missing objects. ${ODA_INSTALL}${preferencesHint} [${detail}${excerpt && `\n${excerpt}`}]`,
          'TRY_ODA',
        )
      }
      // The first six bytes name the format; a shorter file gives a shorter text and simply
      // doesn't match.
      const is2018 = Buffer.from(dwg.subarray(0, 6)).toString('latin1') === 'AC1032'
      const hint = tooLarge
        ? TOO_LARGE_HINT
        : `${NOT_READ}${is2018 ? FORMAT_2018 : ''}. ${ODA_INSTALL}`
      throw notConverted(`${hint}${preferencesHint} [${detail}]`, 'TRY_ODA')
    },

    async fromDxf(dxf, version) {
      // Versions that ODA is not used for go to LibreDWG whatever the preference, which is not
      // even read.
      if (!ODA_DWG_VERSIONS.has(version))
        return { ...(await libre.fromDxf(dxf, version)), engine: 'libredwg' }
      const { mode, oda } = await engines()
      if (!oda.available) {
        // Relies on the names in ODA_DWG_VERSIONS starting with 'acad': 'acad2013' gives '2013'.
        const year = version.slice('acad'.length)
        const reason =
          mode === 'libredwg' ? 'the DWG converter preference is Built-in (LibreDWG)' : oda.reason
        throw new Error(
          `Saving DWG ${year} needs the ODA File Converter (${reason}). ${ODA_INSTALL}`,
        )
      }
      return { ...(await makeOda(oda.path).fromDxf(dxf, version)), engine: 'oda' }
    },
  }
}

function sizesOf(dwg: Uint8Array, { dxfBytes, errorCount }: DwgConvertResult) {
  return {
    dwgBytes: dwg.length,
    solidBytes: solidBytesOf(dwg),
    dxfBytes: dxfBytes.length,
    errorCount,
  }
}

/**
 * Keeps each failure to one line inside a longer message: 'exit code 1\nmore' gives 'exit code 1'.
 * A thrown value that is no Error is turned into text.
 */
function firstLine(error: unknown): string {
  return (error instanceof Error ? error.message : String(error)).split(/\r?\n/)[0]
}

/** The window splits off what stands in the last brackets, so the log may hold none. */
function logExcerpt(log: string): string {
  // Blank lines go before the limit is applied, so they don't use up any of the 20.
  const lines = log.split(/\r?\n/).filter((line) => line.trim())
  const text = lines.slice(0, LOG_LINES).join('\n')
  return text.replaceAll('[', '(').replaceAll(']', ')')
}
