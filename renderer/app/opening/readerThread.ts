/**
 * The window's side of reading: a thread parses the file, and the document arrives in batches small
 * enough that the window goes on painting between them.
 */
import { type DocumentMessage, docAssembler } from '../../../src/core/dxf/handoff/handoff.ts'
import { readDxf } from '../../../src/core/dxf/read/readDxf.ts'
import { CodedError } from '../../../src/core/model/errors.ts'
import type { Document } from '../../../src/core/model/types.ts'
import { noteFootprint, roomBeside } from './memory.ts'
import { bytesOfText, type ReaderAnswer, type ReaderRequest } from './readerMessages.ts'
import { canBeginView, ViewAhead } from './viewAhead.ts'

/** A DXF file's content, as a text too, or the address that gives it once. */
export type DxfSource = Uint8Array | Blob | { url: string } | { text: string }

export interface ReadingOptions {
  /** Gets the share of the work that is done, 0 to 1. */
  onProgress?: ((fraction: number) => void) | null
  signal?: AbortSignal | null
  /** The drawing will be shown: what that needs is begun while it is still arriving. */
  willShow?: boolean
  /** The memory that the drawing may take, in bytes; as much as there is when no other is open. */
  room?: number
}

/** Reading the file is the first nine tenths, taking the document over the last. */
export const READING_SHARE = 0.9

export function cancelled(): CodedError {
  return new CodedError('Opening was cancelled.', 'CANCELLED')
}

/** The host may be converting a DWG for minutes; nobody waits for it after a cancel. */
export function unlessCancelled<Answer>(
  answer: Promise<Answer> | Answer,
  signal?: AbortSignal | null,
): Promise<Answer> {
  const settled = Promise.resolve(answer)
  if (!signal) return settled
  return new Promise((resolve, reject) => {
    const cancel = () => reject(cancelled())
    if (signal.aborted) cancel()
    signal.addEventListener('abort', cancel, { once: true })
    settled.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel))
  })
}

/** Reads a drawing. The memory of `source` may move to the thread: its array is empty afterwards. */
export async function readDxfAsync(
  source: DxfSource,
  options: ReadingOptions = {},
): Promise<Document> {
  const { onProgress, signal } = options
  if (signal?.aborted) throw cancelled()
  if (typeof Worker === 'undefined') return readDxf(await bytesOf(source), { onProgress })
  return new Reader(options).read(source)
}

/** One reading. Its thread ends with it, unless it goes on to lay the index. */
class Reader {
  private readonly options: ReadingOptions
  private readonly worker = new Worker('readerWorker.js', { type: 'module', name: 'dxf-reader' })
  private readonly assembler = docAssembler()
  private view: ViewAhead | null = null
  private footprint = 0
  private percentRead = 0
  private percentTaken = -1

  constructor(options: ReadingOptions) {
    this.options = options
  }

  async read(source: DxfSource): Promise<Document> {
    const { worker } = this
    const listening = new AbortController()
    try {
      await new Promise<void>((resolve, reject) => {
        const { signal } = this.options
        signal?.addEventListener('abort', () => reject(cancelled()), { signal: listening.signal })
        worker.onerror = (event) => {
          event.preventDefault()
          reject(new Error(`The DXF reader stopped: ${event.message || 'worker error'}`))
        }
        const failed = (reason: string) =>
          reject(new Error(`The drawing could not be read: ${reason}`))
        worker.onmessageerror = () => failed('a message of the reader was damaged')
        worker.onmessage = ({ data }: MessageEvent<ReaderAnswer | DocumentMessage>) => {
          if ('error' in data) {
            const { message, code } = data.error
            reject(code ? new CodedError(message, code) : new Error(message))
            return
          }
          try {
            this.take(data)
            if ('done' in data) resolve()
          } catch (error) {
            failed((error as Error).message)
          }
        }
        this.send(source)
      })
    } catch (error) {
      worker.terminate()
      throw error
    } finally {
      listening.abort()
    }
    if (this.view) this.view.finish(worker)
    else worker.terminate()
    const doc = this.assembler.doc as Document
    noteFootprint(doc, this.footprint)
    return doc
  }

  private take(data: Exclude<ReaderAnswer, { error: object }> | DocumentMessage): void {
    const { assembler, worker } = this
    const { onProgress, signal, willShow } = this.options
    if ('progress' in data) {
      this.percentRead = data.progress
      onProgress?.((READING_SHARE * data.progress) / 100)
      return
    }
    if ('footprint' in data) {
      this.footprint = data.footprint
      return
    }
    assembler.accept(data)
    if ('head' in data && willShow && canBeginView(data.head)) {
      this.view = new ViewAhead(data.head, signal)
    }
    if ('ents' in data) {
      const memory = Array.isArray(data.ents) ? null : data.ents.nums.buffer
      worker.postMessage({ ack: memory } satisfies ReaderRequest, memory ? [memory] : [])
      void this.view?.run()
    }
    // Entities may already come while the file is being read.
    const taken = Math.floor(assembler.fraction * 100)
    if (this.percentRead < 100 || taken === this.percentTaken) return
    this.percentTaken = taken
    onProgress?.(READING_SHARE + (1 - READING_SHARE) * assembler.fraction)
  }

  /** Moves bytes when they are all of their memory; otherwise others may still use the rest of it. */
  private send(source: DxfSource): void {
    const { worker } = this
    const { willShow = false, room = roomBeside([]) } = this.options
    if (!(source instanceof Uint8Array)) {
      const content = source instanceof Blob ? { blob: source } : source
      worker.postMessage({ ...content, willShow, room } satisfies ReaderRequest)
      return
    }
    const { buffer, byteOffset, byteLength } = source
    const isWhole =
      buffer instanceof ArrayBuffer && byteOffset === 0 && byteLength === buffer.byteLength
    const bytes = isWhole ? (source as Uint8Array<ArrayBuffer>) : new Uint8Array(source)
    worker.postMessage({ bytes, willShow, room } satisfies ReaderRequest, [bytes.buffer])
  }
}

async function bytesOf(source: DxfSource): Promise<Uint8Array> {
  if (source instanceof Uint8Array) return source
  if (source instanceof Blob) return new Uint8Array(await source.arrayBuffer())
  if ('text' in source) return bytesOfText(source.text)
  const response = await fetch(source.url)
  if (!response.ok) {
    throw new Error('The converted drawing is no longer available; open the file again.')
  }
  return new Uint8Array(await response.arrayBuffer())
}
