/**
 * The bridge to LibreDWG: its programs dwg2dxf and dxf2dwg where they are installed, else the program
 * of our own that reads DWG with LibreDWG as WebAssembly. That one can't write DWG.
 */
import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { delimiter, dirname, isAbsolute, join } from 'node:path'
import { MAX_FILE_BYTES } from '../api/checks.ts'
import { files } from '../files/drives.ts'
import { createConvertersAhead } from './ahead.ts'
import { endsWithEof, STDERR_READ, stderrCollector } from './output.ts'
import {
  type ConverterRegistry,
  type ConverterRun,
  cancelledError,
  inTempFolder,
  runConverter,
  startWaiting,
  TempFolderError,
  type WaitingConverter,
} from './processes.ts'

export const DWG_OUT_VERSIONS: readonly string[] = ['r2000', 'r14']

/** The exit code of our own dwg2dxf for a drawing that needs more memory than WebAssembly has. */
const OUT_OF_MEMORY = 12
/** What our own dwg2dxf says of a drawing that was empty before its conversion, too. */
const EMPTY = /^The drawing has no objects\.$/m
/** What it says of each part of the DXF that stays as LibreDWG has written it. */
const NOT_CORRECTED = /^ERROR: not corrected: /m
const NOT_CORRECTED_WARNING =
  'The built-in converter could not correct all that it wrote: layers, colours, arrowheads or curves may differ from the DWG.'
/** The version codes of drawings from before R13. */
const BEFORE_R13 = /^(MC0|AC[12]\.|AC100)/
const MINUTE = 60_000
const [TAB, BLANK, LETTER_I, CARET] = Buffer.from('\t I^')

export interface LibreConversion {
  dxfBytes: Uint8Array
  errorCount: number
  log: string
  warnings?: string[]
  isEmpty?: boolean
}

export interface LibreAvailability {
  available: boolean
  version: string | null
  reason?: string
  /** Whether dxf2dwg is there as well. */
  canWrite: boolean
}

export interface DwgBridge {
  available(): Promise<LibreAvailability>
  toDxf(dwg: Uint8Array, options?: { signal?: AbortSignal | null }): Promise<LibreConversion>
  fromDxf(dxf: Uint8Array, version: string): Promise<{ dwgBytes: Uint8Array }>
  /** Has our own program get ready for a DWG that may be among the chosen files. */
  whileChoosing(choose: () => Promise<string[]>): Promise<string[]>
  /** Differs whenever another dwg2dxf runs than before; null when there is none. */
  identity(): Promise<string | null>
}

export interface DwgBridgeOptions {
  /** Where LibreDWG's programs are looked for, in this order. */
  folders: readonly string[]
  /** Our own dwg2dxf, a script for Node.js. */
  script: string
  tmpRoot: string
  registry: ConverterRegistry
  platform?: NodeJS.Platform
  timeoutMs?: number
}

interface Program {
  file: string
  /** What stands before the program's own arguments. */
  args: string[]
  /** The file that tells one version of the program from another. */
  path: string
}

/** The drawing is larger than the WebAssembly converter can take, which another converter may well do. */
export class TooLargeError extends Error {
  constructor() {
    super(
      'the drawing needs more memory than the built-in converter can use; LibreDWG’s own program dwg2dxf has no such limit',
    )
  }
}

/** Folders of the command search path; a relative one would depend on where the program was started. */
export function searchFolders(environment = process.env): string[] {
  return (environment.PATH ?? '').split(delimiter).filter(isAbsolute)
}

function converterPath(folder: string, platform: NodeJS.Platform, name: string): string {
  return join(folder, platform === 'win32' ? `${name}.exe` : name)
}

export function createDwgBridge(options: DwgBridgeOptions): DwgBridge {
  const { folders, script, tmpRoot, registry, platform = process.platform } = options
  const versions = new Map<string, Promise<string | null>>()
  const ownReader: Program = { file: process.execPath, args: [script], path: script }

  async function find(name: 'dwg2dxf' | 'dxf2dwg'): Promise<Program | null> {
    for (const folder of folders) {
      const path = converterPath(folder, platform, name)
      if (await isProgram(path)) return { file: path, args: [], path }
    }
    if (name !== 'dwg2dxf' || !(await isFile(script))) return null
    return ownReader
  }

  /** Drawings from before R13 come out right only by our own program. */
  async function readerOf(dwg: Uint8Array): Promise<Program | null> {
    const isOld = BEFORE_R13.test(Buffer.from(dwg.subarray(0, 6)).toString('latin1'))
    return isOld && (await isFile(script)) ? ownReader : find('dwg2dxf')
  }

  /** Asks the program, once for each state of its file. */
  async function versionOf(program: Program): Promise<string | null> {
    const { size, mtimeMs } = await stat(program.path)
    const key = `${program.path} ${size} ${mtimeMs}`
    const known = versions.get(key)
    if (known) return known
    const asked = askVersion(program)
    versions.set(key, asked)
    return asked
  }

  async function askVersion({ file, args }: Program): Promise<string | null> {
    const output = stderrCollector(1000)
    const run = await runConverter(file, [...args, '--version'], {
      registry,
      timeout: 15_000,
      stdout: true,
      onOutput: output.push,
    })
    if (run.error || run.code !== 0) return null
    return /\d+(\.\d+)+/.exec(output.finish().log)?.[0] ?? 'unknown'
  }

  const ahead = createConvertersAhead(async () => {
    if ((await find('dwg2dxf')) !== ownReader) return null
    const { file, args } = ownReader
    const waiting = startWaiting(file, args, { registry, cwd: tmpRoot })
    // Opening a DWG asks for it.
    void versionOf(ownReader).catch(() => {})
    return waiting
  })

  /** Runs a program on one file in a folder of its own. */
  async function convert(
    program: Program,
    names: { input: string; output: string; args: string[] },
    bytes: Uint8Array,
    { signal, waiting }: { signal?: AbortSignal | null; waiting?: WaitingConverter | null } = {},
  ) {
    if (bytes.length > MAX_FILE_BYTES) throw new RangeError('the file is larger than 1536 MB')
    return inTempFolder({ registry, tmpRoot, prefix: 'kelvane-dwg-' }, async (folder) => {
      const output = join(folder, names.output)
      await writeFile(join(folder, names.input), bytes)
      const messages = stderrCollector(STDERR_READ)
      const errors = createErrorCounter()
      const timeout = options.timeoutMs ?? timeoutFor(bytes.length)
      const args = [...program.args, ...names.args, '-y', '-o', output, join(folder, names.input)]
      const run = await runConverter(program.file, args, {
        waiting,
        registry,
        cwd: folder,
        timeout,
        signal,
        platform,
        onOutput(chunk) {
          messages.push(chunk)
          errors.push(chunk)
        },
      })
      const { log } = messages.finish()
      const failure = failureOf(run, timeout, log)
      if (failure) throw failure
      const written = await stat(output).catch(() => null)
      if (!written?.size) throw new Error(withFirstLine('it wrote no drawing', log))
      if (written.size > MAX_FILE_BYTES)
        throw new RangeError('the converted drawing is larger than 1536 MB')
      const content = await readFile(output)
      if (names.output.endsWith('.dxf') && !endsWithEof(content))
        throw new Error(withFirstLine('it wrote only part of the drawing', log))
      return { bytes: content, errorCount: errors.count(), log }
    })
  }

  return {
    whileChoosing: ahead.whileChoosing,

    async available() {
      const [reader, writer] = await Promise.all([find('dwg2dxf'), find('dxf2dwg')])
      const canWrite = writer !== null
      const version = reader && (await versionOf(reader))
      if (version) return { available: true, version, canWrite }
      const reason = reader
        ? `LibreDWG’s program ${reader.path} can’t be run`
        : 'LibreDWG’s program dwg2dxf was not found'
      return { available: false, version: null, reason, canWrite }
    },

    async identity() {
      const program = await find('dwg2dxf')
      if (!program) return null
      const own = (await isFile(script)) ? await contentOf(dirname(script)) : ''
      if (program === ownReader) return own
      const { size, mtimeMs } = await stat(program.path)
      return `${program.path} ${size} ${mtimeMs} ${own}`
    },

    async toDxf(dwg, { signal } = {}) {
      const program = await readerOf(dwg)
      if (!program) throw new Error('LibreDWG’s program dwg2dxf was not found')
      const names = { input: 'drawing.dwg', output: 'drawing.dxf', args: [] }
      const waiting = program === ownReader ? await ahead.take() : null
      const converting = convert(program, names, dwg, { signal, waiting }).finally(() => {
        waiting?.end()
        ahead.converted()
      })
      const { bytes, errorCount, log } = await converting
      const conversion = { dxfBytes: bytes, errorCount, log }
      if (program !== ownReader) return conversion
      const warnings = NOT_CORRECTED.test(log) ? [NOT_CORRECTED_WARNING] : []
      return { ...conversion, warnings, isEmpty: EMPTY.test(log) }
    },

    async fromDxf(dxf, version) {
      if (!DWG_OUT_VERSIONS.includes(version))
        throw new RangeError(`unsupported DWG output version ${JSON.stringify(version)}`)
      const program = await find('dxf2dwg')
      if (!program)
        throw new Error(
          'Saving this DWG version needs LibreDWG’s program dxf2dwg, which is not installed. Install LibreDWG, or save the drawing as DXF.',
        )
      const names = { input: 'drawing.dxf', output: 'drawing.dwg', args: ['--as', version] }
      try {
        return { dwgBytes: (await convert(program, names, withBareCarets(dxf))).bytes }
      } catch (error) {
        if (error instanceof TempFolderError) throw error
        throw new Error(`LibreDWG could not write this DWG: ${(error as Error).message}.`)
      }
    },
  }
}

/** LibreDWG takes carets and tabs as they stand, not as a DXF has them: with a blank behind a caret, and as ^I. */
function withBareCarets(dxf: Uint8Array): Uint8Array {
  let from = dxf.indexOf(CARET)
  if (from < 0) return dxf
  const bare = new Uint8Array(dxf)
  let to = from
  for (; from < dxf.length; from++) {
    const isTab = dxf[from] === CARET && dxf[from + 1] === LETTER_I
    bare[to++] = isTab ? TAB : dxf[from]
    if (isTab || (dxf[from] === CARET && dxf[from + 1] === BLANK)) from++
  }
  return bare.subarray(0, to)
}

function failureOf(run: ConverterRun, timeout: number, log: string): Error | null {
  if (run.cancelled) return cancelledError()
  if (run.error)
    return new Error(`the program did not start (${run.error.code ?? run.error.message})`)
  if (run.timedOut) return new Error(`timed out after ${Math.round(timeout / 1000)} s`)
  if (run.code === OUT_OF_MEMORY) return new TooLargeError()
  if (run.signal) return new Error(`terminated by ${run.signal}`)
  return run.code === 0 ? null : new Error(withFirstLine(`exit code ${run.code}`, log))
}

/** Only the first line of a message reaches the user, and the converter's own first words say most. */
function withFirstLine(text: string, log: string): string {
  const first = log.split(/\r?\n/).find((line) => line.trim())
  return first ? `${text}: ${first.trim().slice(0, 200)}` : text
}

/** A large drawing takes about half a second a megabyte here; a slow machine gets far more. */
function timeoutFor(bytes: number): number {
  return Math.min(60 * MINUTE, 5 * MINUTE + Math.ceil(bytes / 2 ** 20) * 15_000)
}

/** Counts the lines that report an error, however many more there are than the log keeps. */
function createErrorCounter() {
  let count = 0
  let rest = ''
  return {
    push(chunk: Uint8Array) {
      const lines = (rest + Buffer.from(chunk).toString('latin1')).split('\n')
      rest = (lines.pop() ?? '').slice(0, 1000)
      for (const line of lines) if (line.startsWith('ERROR')) count++
    },
    count: () => count + (rest.startsWith('ERROR') ? 1 : 0),
  }
}

/** Our own program is copied at every build, so the times of its files tell nothing. */
async function contentOf(folder: string): Promise<string> {
  const hash = createHash('sha256')
  const names = (await readdir(folder)).filter((name) => name.endsWith('.js'))
  for (const name of names.sort()) hash.update(await readFile(join(folder, name)))
  return hash.digest('hex')
}

const isFile = (path: string) =>
  files.stat(path).then(
    (found) => found.isFile(),
    () => false,
  )

async function isProgram(path: string): Promise<boolean> {
  return (
    (await isFile(path)) &&
    files.access(path, constants.X_OK).then(
      () => true,
      () => false,
    )
  )
}
