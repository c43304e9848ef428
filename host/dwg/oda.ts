/**
 * The bridge to the ODA File Converter, a free program that the user installs. It converts whole
 * folders, so each conversion gets one of its own with a single file in it.
 */
import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { MAX_FILE_BYTES } from '../api/checks.ts'
import { odaVersion } from './odaSettings.ts'
import { STDERR_READ, stderrCollector } from './output.ts'
import {
  type ConverterRegistry,
  type ConverterRun,
  cancelledError,
  inTempFolder,
  runConverter,
} from './processes.ts'

const ODA_MAX_BYTES = MAX_FILE_BYTES
/** The version of every DXF it writes here. */
const ODA_OUT_VERSION = 'ACAD2018'
const ODA_TIMEOUT_MS = 600_000
const LONGEST_TIMEOUT_MS = 3_600_000
export const ODA_DOWNLOAD_URL = 'https://www.opendesign.com/guestfiles/oda_file_converter'

/** The versions it writes as DWG, by the ids that the window offers. */
export const ODA_DWG_VERSIONS: ReadonlyMap<string, string> = new Map(
  [2018, 2013, 2010, 2007, 2004, 2000].map((year) => [`acad${year}`, `ACAD${year}`]),
)

type OutType = 'DXF' | 'DWG'

export interface OdaBridge {
  exe: string
  version: string
  toDxf(
    dwg: Uint8Array,
    options?: { signal?: AbortSignal | null },
  ): Promise<{ dxfBytes: Uint8Array; errorCount: number; log: string; converter: 'ODA' }>
  fromDxf(dxf: Uint8Array, version: string): Promise<{ dwgBytes: Uint8Array }>
}

export interface OdaOptions {
  tmpRoot: string
  registry: ConverterRegistry
  maxBytes?: number
  /** Instead of a limit by the size of the drawing. */
  timeoutMs?: number
  version?: string
}

/** Nothing but the folders' paths and fixed texts, never a name that a drawing or the user chose. */
function odaArgs(inDir: string, outDir: string, outType: OutType, version?: string): string[] {
  if (outType !== 'DXF' && outType !== 'DWG')
    throw new RangeError(`unsupported ODA output type ${JSON.stringify(outType)}`)
  const isDxf = outType === 'DXF'
  const outVersion = isDxf ? ODA_OUT_VERSION : ODA_DWG_VERSIONS.get(version ?? '')
  if (!outVersion)
    throw new RangeError(
      `unsupported DWG output version ${JSON.stringify(version)}; use one of ${[...ODA_DWG_VERSIONS.keys()].join(', ')}`,
    )
  const [noSubfolders, audit] = ['0', '1']
  const filter = isDxf ? 'drawing.dwg' : 'drawing.dxf'
  return [inDir, outDir, outVersion, outType, noSubfolders, audit, filter]
}

/** With its audit the converter needs minutes for a hundred megabytes. */
export function odaTimeoutFor(bytes: number): number {
  const bySize = Math.ceil(bytes / 2 ** 20) * 15_000
  return Math.min(LONGEST_TIMEOUT_MS, Math.max(ODA_TIMEOUT_MS, bySize))
}

export function createOdaBridge(exe: string, options: OdaOptions): OdaBridge {
  const { tmpRoot, registry, maxBytes = ODA_MAX_BYTES } = options

  async function convert(
    bytes: Uint8Array,
    outType: OutType,
    version?: string,
    signal?: AbortSignal | null,
  ): Promise<{ bytes: Uint8Array; log: string }> {
    const kind = outType === 'DXF' ? 'DWG' : 'DXF'
    if (!bytes.length) throw new RangeError(`${kind} data is empty`)
    if (bytes.length > maxBytes)
      throw new RangeError(`${kind} data is ${bytes.length} bytes; the limit is ${maxBytes} bytes`)
    return inTempFolder({ registry, tmpRoot, prefix: 'kelvane-oda-' }, async (folder) => {
      const [inDir, outDir] = [join(folder, 'in'), join(folder, 'out')]
      await mkdir(inDir)
      await mkdir(outDir)
      await writeFile(join(inDir, `drawing.${kind.toLowerCase()}`), bytes)
      const output = stderrCollector(STDERR_READ)
      const timeout = options.timeoutMs ?? odaTimeoutFor(bytes.length)
      const run = await runConverter(exe, odaArgs(inDir, outDir, outType, version), {
        registry,
        cwd: folder,
        timeout,
        signal,
        stdout: true,
        onOutput: output.push,
      })
      if (run.cancelled) throw cancelledError()
      const why = failureOf(run, timeout)
      if (why) throw new Error(`ODA File Converter failed (${why})`)
      const { content, detail } = await readOutput(outDir, outType, maxBytes)
      const log = [output.finish().log.trim(), detail].filter(Boolean).join('\n')
      return { bytes: content, log }
    })
  }

  return {
    exe,
    version: options.version ?? odaVersion(exe),

    async toDxf(dwg, { signal } = {}) {
      const { bytes, log } = await convert(dwg, 'DXF', undefined, signal)
      return { dxfBytes: bytes, errorCount: 0, log, converter: 'ODA' }
    },

    async fromDxf(dxf, version) {
      // An unknown version fails before anything is written.
      odaArgs('', '', 'DWG', version)
      return { dwgBytes: (await convert(dxf, 'DWG', version)).bytes }
    },
  }
}

function failureOf(run: ConverterRun, timeout: number): string | null {
  const seconds = Math.round(timeout / 1000)
  if (run.error?.code === 'ENOENT') return 'executable not found'
  if (run.stuck) return `timed out after ${seconds} s and did not stop when it was ended`
  if (run.timedOut) return `timed out after ${seconds} s`
  if (run.code) return `exit code ${run.code}`
  if (run.signal) return `terminated by ${run.signal}`
  return run.error?.message ?? null
}

/** The converter says what went wrong in a file beside the one it should have written. */
async function readOutput(folder: string, outType: OutType, maxBytes: number) {
  const names = await readdir(folder)
  const ending = `.${outType.toLowerCase()}`
  const drawing = names.find((name) => name.toLowerCase().endsWith(ending))
  const report = names.find((name) => name.toLowerCase().endsWith('.err'))
  const detail = report ? (await readFile(join(folder, report), 'utf8')).trim().slice(0, 4096) : ''
  if (!drawing)
    throw new Error(`ODA File Converter produced no ${outType}${detail ? `: ${detail}` : ''}`)
  const { size } = await stat(join(folder, drawing))
  if (!size) throw new Error('ODA File Converter produced an empty file')
  if (size > maxBytes) throw new RangeError(`ODA File Converter output exceeds ${maxBytes} bytes`)
  return { content: await readFile(join(folder, drawing)), detail }
}
