/**
 * Opening a drawing file: a DXF is read as it is, a DWG is converted by the host first and its DXF goes
 * straight to the reader thread. What is made here isn't shown yet; a failure leaves nothing behind.
 */
import type {
  Api,
  DwgConvertResult,
  DwgFailure,
  DwgOpenResult,
  OpenedFile,
} from '../../../src/api/contract.ts'
import { codeOf } from '../../../src/core/model/errors.ts'
import { runSliced } from '../../../src/core/model/steps.ts'
import type { Document } from '../../../src/core/model/types.ts'
import { SpatialIndex } from '../../../src/core/pick/spatialIndex.ts'
import { buildSceneSteps, type Scene } from '../../../src/core/scene/scene.ts'
import { extOf } from '../fileNames.ts'
import {
  type ConversionRecord,
  converterOf,
  emptyConversionText,
  isEmptyConversion,
  objectsRead,
  TRY_DXF,
} from './conversion.ts'
import { LARGE_FILE } from './memory.ts'
import { type OpeningNotes, openingNotesSteps } from './openingNotes.ts'
import { cancelled, type ReadingOptions, readDxfAsync, unlessCancelled } from './readerThread.ts'
import { takeViewAhead } from './viewAhead.ts'

export interface LoadedDrawing extends OpeningNotes {
  doc: Document
  format: 'dxf' | 'dwg'
  /** The converter's own messages. */
  warnings: string[]
  /** Null for a DXF. */
  conversion: ConversionRecord | null
}

export interface LoadOptions extends ReadingOptions {
  /** A granted path: the host converts the DWG there without its bytes passing through the window. */
  path?: string | null
  /** "convert" when a conversion begins, of which nobody knows how far it is; "read" when it has ended. */
  onStage?: ((stage: 'convert' | 'read') => void) | null
  /** Waited for before a file is read that may be too much for the window. */
  beforeLarge?: (() => Promise<void>) | null
}

/** Why a drawing can't be opened; with `odaHint` the other converter may still read it. */
export class OpenError extends Error {
  readonly odaHint: boolean

  constructor(message: string, odaHint = false) {
    super(message)
    this.odaHint = odaHint
  }
}

/** What opening needs of the bridge. */
export type OpeningApi = Pick<
  Api,
  'isDesktop' | 'dwgAvailable' | 'dwgToDxf' | 'dwgOpen' | 'dwgCancel' | 'dwgRelease'
> &
  Partial<Pick<Api, 'readLargeFile'>>

/** Reads a drawing. `bytes` may be empty afterwards: take what you need of them before. */
export async function loadDrawing(
  api: OpeningApi,
  name: string,
  bytes: Uint8Array | null,
  options: LoadOptions = {},
): Promise<LoadedDrawing> {
  const extension = extOf(name)
  const isByPath = !bytes && options.path && extension !== 'dwg'
  const file = isByPath ? api.readLargeFile?.(options.path as string) : bytes
  const content = await unlessCancelled<Blob | Uint8Array | null | undefined>(file, options.signal)
  if (extension === 'dwg' || (content && (await looksLikeDwg(content)))) {
    return loadDwg(api, bytes, options)
  }
  if (extension && extension !== 'dxf') {
    throw new OpenError(`Unsupported file type ".${extension}". Open a DWG or DXF file.`)
  }
  if (!content) throw new OpenError('This file could not be read.')
  const doc = await readSource(api, content, options)
  const notes = await runSliced(openingNotesSteps(doc, []), { signal: options.signal })
  return { doc, format: 'dxf', ...notes, warnings: [], conversion: null }
}

export function loadPicked(
  api: OpeningApi,
  { name, bytes, path }: OpenedFile,
  options: LoadOptions = {},
): Promise<LoadedDrawing> {
  return loadDrawing(api, name, bytes ?? null, { ...options, path })
}

async function looksLikeDwg(content: Uint8Array | Blob): Promise<boolean> {
  const start =
    content instanceof Blob ? new Uint8Array(await content.slice(0, 7).arrayBuffer()) : content
  return start.length > 6 && /^AC1\d/.test(startOf(start))
}

function startOf(bytes: Uint8Array): string {
  return String.fromCharCode(...bytes.subarray(0, 6))
}

async function loadDwg(
  api: OpeningApi,
  bytes: Uint8Array | null,
  options: LoadOptions,
): Promise<LoadedDrawing> {
  if (!api.isDesktop) {
    throw new OpenError(
      'Opening DWG files needs the desktop app (it includes the free LibreDWG converter). In this browser preview, please open a DXF file.',
    )
  }
  const { available, reason } = await api.dwgAvailable()
  if (!available) {
    throw new OpenError(
      `The DWG converter is not available: ${reason || 'unknown reason'}. DXF files can still be opened.`,
    )
  }
  const size = bytes?.length ?? 0
  const header = bytes ? startOf(bytes) : ''
  const answer = await convert(api, bytes, options)
  const warnings = Array.isArray(answer.warnings) ? answer.warnings : []
  const doc = await readSource(api, 'url' in answer ? answer : answer.dxfBytes, options)

  const conversion: ConversionRecord = {
    converter: converterOf(answer),
    errorCount: answer.errorCount || 0,
    log: answer.log || '',
    objects: objectsRead(doc),
    skipped: new Map(doc.skipped),
    dwgHeader: 'header' in answer && answer.header ? answer.header : header,
  }
  const dwgSize = ('dwgSize' in answer && answer.dwgSize) || size
  if (isEmptyConversion(dwgSize, doc, answer.isEmpty)) {
    throw new OpenError(
      emptyConversionText(dwgSize, conversion),
      conversion.converter === 'LibreDWG',
    )
  }
  const notes = await runSliced(openingNotesSteps(doc, warnings), { signal: options.signal })
  return { doc, format: 'dwg', ...notes, warnings, conversion }
}

/** Has the host convert a DWG; cancelling ends its converter. */
async function convert(
  api: OpeningApi,
  bytes: Uint8Array | null,
  { path, signal, onStage }: LoadOptions,
): Promise<DwgOpenResult | DwgConvertResult> {
  if (signal?.aborted) throw cancelled()
  const source = path ?? bytes
  if (!source) throw new OpenError('This file could not be read.')
  const job = `open-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 10)}`
  const cancel = () => void api.dwgCancel?.(job).catch(() => {})
  signal?.addEventListener('abort', cancel)
  onStage?.('convert')
  try {
    if (api.dwgOpen) return await api.dwgOpen(source, job)
    if (!bytes) throw new OpenError('This file could not be read.')
    return await api.dwgToDxf(bytes)
  } catch (error) {
    throw signal?.aborted ? cancelled() : conversionError(error as Error)
  } finally {
    signal?.removeEventListener('abort', cancel)
    onStage?.('read')
  }
}

function conversionError(error: Error): OpenError {
  const [line] = error.message.split(/\r?\n/)
  switch (codeOf(error) as DwgFailure | '') {
    case 'TRY_ODA':
      return new OpenError(error.message, true)
    case 'HOPELESS':
      return new OpenError(line)
    case 'FAILED':
      return new OpenError(`${line} ${TRY_DXF}`)
    default:
      return new OpenError(`This DWG file could not be converted (${line}). ${TRY_DXF}`)
  }
}

async function readSource(
  api: OpeningApi,
  source: Uint8Array | Blob | { url: string; size: number },
  { beforeLarge, ...options }: LoadOptions,
): Promise<Document> {
  try {
    if (sizeOf(source) >= LARGE_FILE) await unlessCancelled(beforeLarge?.(), options.signal)
    const given = 'url' in source ? { url: source.url } : source
    return await readDxfAsync(given, options)
  } catch (error) {
    // Nobody will fetch it any more, and it may be large.
    if ('url' in source) void api.dwgRelease?.(source.url).catch(() => {})
    switch (codeOf(error)) {
      case 'BINARY_DXF':
        throw new OpenError(
          'This is a binary DXF file, which is not supported. Save it as an ASCII DXF, or open the DWG instead.',
        )
      case 'TOO_LARGE':
        throw new OpenError(
          'This drawing is too large for the memory of the window. Close other large drawings first, or divide it into smaller files in the program it comes from. Nothing that is open was changed.',
        )
      case 'BAD_DXF':
        throw new OpenError('This file is not a valid DXF drawing.')
      default:
        throw error
    }
  }
}

function sizeOf(source: Uint8Array | Blob | { size: number }): number {
  return source instanceof Uint8Array ? source.length : source.size
}

export interface PreparedView {
  scene: Scene
  index: SpatialIndex
}

/** Builds what showing a drawing needs, in slices, or takes over what was begun while it was read. */
export async function prepareView(
  doc: Document,
  { signal, onProgress }: ReadingOptions = {},
): Promise<PreparedView> {
  const ahead = takeViewAhead(doc)
  const scene = await runSliced(ahead?.sceneSteps() ?? buildSceneSteps(doc), {
    signal,
    onProgress: (fraction = 0) => onProgress?.(fraction / 3),
  })
  const packed = (await ahead?.index) ?? null
  const index = new SpatialIndex(doc, { deferred: true })
  await runSliced(packed ? index.unpackSteps(packed) : index.rebuildSteps(), {
    signal,
    onProgress: (fraction = 0) => onProgress?.((1 + 2 * fraction) / 3),
  })
  return { scene, index }
}
