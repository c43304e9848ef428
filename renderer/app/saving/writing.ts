/**
 * Saving a drawing: its DXF bytes, and a DWG through the host's converter, which is read back and compared
 * before it may replace a file.
 */
import type {
  Api,
  Content,
  FileVersion,
  SaveQuestion,
  SaveResult,
} from '../../../src/api/contract.ts'
import { isOdaDwgVersion } from '../../../src/core/dwg/saveRules.ts'
import { changedLooks, compareDocuments } from '../../../src/core/dxf/readBack.ts'
import {
  keptOutTexts,
  unkeptObjects,
  unwritable,
  type WriteOptions,
} from '../../../src/core/dxf/write/unwritable.ts'
import { writeDxfPieces, writeDxfPiecesAsync } from '../../../src/core/dxf/write/writeDxf.ts'
import { rootOf } from '../../../src/core/model/document.ts'
import { snapshotOf } from '../../../src/core/model/snapshot.ts'
import { nextTask } from '../../../src/core/model/steps.ts'
import type { Document, Entity, WriteReport } from '../../../src/core/model/types.ts'
import { countFrom, hasFullPaths } from '../../../src/core/xref/fullPaths.ts'
import { baseName, savePathIn } from '../fileNames.ts'
import { converterOf, type DwgConverter } from '../opening/conversion.ts'
import { readDxfAsync } from '../opening/readerThread.ts'

export interface SavedFile {
  /** Null when the file went out as a download. */
  path: string | null
  report: WriteReport | null
  /** Where the previous content is kept. */
  backup: string | null
  /** Why the previous content could not be kept. */
  warning: string | null
  /** The file as it is now. */
  read: FileVersion | null
}

export type Verification =
  | (ReturnType<typeof compareDocuments> & {
      /** What looks otherwise, in words. */
      looks: string[]
      converter: DwgConverter
      error?: undefined
    })
  /** The DWG could not be read back. */
  | { ok: false; error: string; converter: null }

export interface SavedDwg extends SavedFile {
  verification: Verification
  /** What read the DWG back. */
  readBack: DwgConverter | null
  version: string
}

export function dxfBytesOf(doc: Document, options: WriteOptions = {}): Uint8Array<ArrayBuffer> {
  const pieces = writeDxfPieces(doc, options)
  const whole = new Uint8Array(pieces.reduce((size, { length }) => size + length, 0))
  let at = 0
  for (const piece of pieces) {
    whole.set(piece, at)
    at += piece.length
  }
  return whole
}

/** The same bytes, written in slices: what was written is only good if the drawing did not change meanwhile. */
export async function dxfBytesAsync(
  doc: Document,
  options: WriteOptions = {},
  { signal = null, sliceMs = 30 }: { signal?: AbortSignal | null; sliceMs?: number } = {},
): Promise<Blob> {
  return blobOf(await writeDxfPiecesAsync(doc, options, { signal, sliceMs }))
}

/** Up to so many bytes are copied in a moment. */
const COPIED_AT_ONCE = 1 << 22

/** The memory of large pieces moves away: they are empty afterwards. */
export async function blobOf(pieces: Uint8Array<ArrayBuffer>[]): Promise<Blob> {
  const size = pieces.reduce((sum, { length }) => sum + length, 0)
  if (size <= COPIED_AT_ONCE || typeof Worker === 'undefined') return new Blob(pieces)
  const worker = new Worker('blobWorker.js', { type: 'module', name: 'dxf-blob' })
  try {
    return await new Promise<Blob>((resolve, reject) => {
      worker.onmessage = ({ data }) => resolve(data)
      worker.onerror = (event) => {
        event.preventDefault()
        reject(new Error(`The file's content could not be put together: ${event.message}`))
      }
      worker.postMessage(pieces, [...new Set(pieces.map(({ buffer }) => buffer))])
    })
  } finally {
    worker.terminate()
  }
}

interface WrittenDxf {
  content: Blob
  /** The drawing as it was written. */
  doc: Document
  report: WriteReport | null
}

/** Writes the drawing as it is now, in slices: the user may draw on. */
async function writtenDxf(
  live: Document,
  { onTaken }: Destination,
  options: WriteOptions = {},
): Promise<WrittenDxf> {
  onTaken?.()
  let { doc, isIntact } = snapshotOf(live)
  await nextTask()
  let content = await dxfBytesAsync(doc, options)
  if (!isIntact()) {
    // Rare, so it may hold the window.
    onTaken?.()
    doc = snapshotOf(live).doc
    content = await blobOf(writeDxfPieces(doc, options))
  }
  const report = doc.lastWriteReport
  rootOf(live).lastWriteReport = report
  return { content, doc, report }
}

/** What each kind of save asks of the writer. */
function saveWriterOpts(format: 'dxf' | 'dwg', version?: string | null): WriteOptions {
  if (format === 'dxf') return {}
  return isOdaDwgVersion(version ?? '')
    ? { mleadersAsGeometry: true }
    : { dimensionsAsGeometry: true, forDxf2dwg: true }
}

/** What a save would leave out of the file, each as "<count> <what>". */
export function droppedBySave(
  doc: Document,
  format: 'dxf' | 'dwg',
  version?: string | null,
): string[] {
  const counts = unkeptObjects(doc, saveWriterOpts(format, version))
  return keptOutTexts(counts)
}

interface Destination {
  /** A granted file to replace; the user is asked for one when there is none. */
  path?: string | null
  /** What the Save dialog suggests, and the file beside which it starts. */
  name: string
  fromPath?: string | null
  isBegunHere?: boolean
  /** The file that the drawing was read from. */
  read?: FileVersion | null
  /** A file that the user may not choose, or only after agreeing to what it would lose. */
  protect?: string | null
  loss?: string | null
  /** The drawing is taken as it is at this moment; what counts is the last time. */
  onTaken?(): void
}

type FilesApi = Pick<Api, 'writeFile' | 'saveFile' | 'saveTarget' | 'fileVersion'>
type Delivery = SaveResult & Pick<SavedFile, 'read'>
type DwgApi = FilesApi & Pick<Api, 'isDesktop' | 'dwgAvailable' | 'dwgToDxf' | 'dxfToDwg'>

/** Null when the user cancelled. */
export function saveDxf(
  api: FilesApi,
  doc: Document,
  destination: Destination,
): Promise<SavedFile | null> {
  return savedFromPlace(api, doc, destination, 'dxf', async (placed) => {
    const { content, report } = await writtenDxf(doc, placed)
    const saved = await deliver(api, content, placed, 'dxf')
    return saved && { ...savedFile(saved, report), path: saved.path ?? null }
  })
}

/**
 * Runs a save. What a drawing named by full paths while it had no folder is named in the file as seen from there, so
 * the place has to be known before. Later saves look again: an undo may have brought such a path back.
 */
async function savedFromPlace<Place extends Destination, Saved>(
  api: FilesApi,
  doc: Document,
  destination: Place,
  format: 'dxf' | 'dwg',
  save: (destination: Place) => Promise<Saved | null>,
): Promise<Saved | null> {
  const { path, isBegunHere } = destination
  if (!isBegunHere || !api.saveTarget || !hasFullPaths(doc)) return save(destination)
  const target = path ?? (await api.saveTarget(questionFor(destination, format)))
  if (!target) return null
  const undo = countFrom(target, doc)
  let saved: Saved | null = null
  try {
    saved = await save({ ...destination, path: target })
    return saved
  } finally {
    if (!saved) undo()
  }
}

export interface DwgDestination extends Destination {
  version?: string
  /** Asked before a DWG that differs from the drawing is written anywhere. */
  confirmDifferences?: ((verification: Verification) => Promise<unknown>) | null
}

/** Null when the user cancelled; nothing is written then. */
export async function saveDwg(
  api: DwgApi,
  doc: Document,
  destination: DwgDestination,
): Promise<SavedDwg | null> {
  if (!api.isDesktop) throw new Error('Saving DWG needs the desktop app.')
  const { available, reason } = await api.dwgAvailable()
  if (!available) {
    throw new Error(`The DWG converter is not available: ${reason || 'unknown reason'}.`)
  }
  return savedFromPlace(api, doc, destination, 'dwg', (placed) =>
    convertedAndSaved(api, doc, placed),
  )
}

async function convertedAndSaved(
  api: DwgApi,
  doc: Document,
  destination: DwgDestination,
): Promise<SavedDwg | null> {
  const { version = 'r2000', confirmDifferences } = destination
  const options = saveWriterOpts('dwg', version)
  const written = await writtenDxf(doc, destination, options)
  const { report } = written
  const { dwgBytes } = await api.dxfToDwg(written.content, version)
  const verification = await verify(api, dwgBytes, written, options)
  if (!verification.ok && confirmDifferences) {
    if ((await confirmDifferences(verification)) !== true) return null
  }

  const saved = await deliver(api, dwgBytes, destination, 'dwg')
  if (!saved) return null
  return {
    ...savedFile(saved, report),
    path: saved.path ?? destination.path ?? null,
    verification,
    readBack: verification.converter,
    version,
  }
}

function savedFile(
  { path, backup, warning, read }: Delivery,
  report: WriteReport | null,
): SavedFile {
  return { path, report, backup: backup ?? null, warning: warning ?? null, read }
}

async function deliver(
  api: FilesApi,
  bytes: Content,
  destination: Destination,
  format: 'dxf' | 'dwg',
): Promise<Delivery | null> {
  const { path, read = null } = destination
  const saved = path
    ? await api.writeFile(path, bytes, read)
    : await api.saveFile({ bytes, read, ...questionFor(destination, format) })
  return saved && { ...saved, read: await fileVersionOf(api, saved.path) }
}

function questionFor(
  { name, fromPath, protect = null, loss = null }: Destination,
  format: 'dxf' | 'dwg',
): SaveQuestion {
  return {
    defaultPath: savePathIn(fromPath, `${baseName(name)}.${format}`),
    filters: [{ name: `AutoCAD ${format.toUpperCase()}`, extensions: [format] }],
    protect,
    loss,
  }
}

/** Which file a path leads to, in the version that the window has; null without a host or a file. */
export async function fileVersionOf(
  api: Pick<Api, 'fileVersion'>,
  path: string | null | undefined,
  read?: FileVersion | null,
): Promise<FileVersion | null> {
  return (path && (await api.fileVersion?.(path, read).catch(() => null))) || null
}

async function verify(
  api: DwgApi,
  dwg: Uint8Array,
  { doc, report }: WrittenDxf,
  options: WriteOptions,
): Promise<Verification> {
  try {
    // What was left out is no difference: a question has told it.
    const isWritten = (entity: Entity) => unwritable(entity, doc, options) === null
    const saved = { ...doc, entities: doc.entities.filter(isWritten) }
    const answer = await api.dwgToDxf(dwg)
    const readBack = await readDxfAsync(answer.dxfBytes)
    const comparison = compareDocuments(saved, readBack, 5, report?.renamedBlocks)
    const looks = changedLooks(doc, readBack, report?.renamedBlocks)
    const ok = comparison.ok && !looks.length
    return { ...comparison, ok, looks, converter: converterOf(answer) }
  } catch (error) {
    return { ok: false, error: (error as Error).message, converter: null }
  }
}
