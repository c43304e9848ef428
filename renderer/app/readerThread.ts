/**
 * The window's side of reading: a thread parses the file, and the document arrives in batches small
 * enough that the window goes on painting between them.
 */
import { type DocumentMessage, docAssembler } from '../../src/core/dxf/handoff/handoff.ts'
import { readDxf } from '../../src/core/dxf/read/readDxf.ts'
import { CodedError } from '../../src/core/model/errors.ts'
import type { Document } from '../../src/core/model/types.ts'
import type { ReaderAnswer, ReaderRequest } from './readerMessages.ts'
import { canBeginScene, SceneAhead } from './sceneAhead.ts'

/** A DXF file's content, or the address that gives it once. */
export type DxfSource = Uint8Array | Blob | { url: string }

export interface ReadingOptions {
  /** Gets the share of the work that is done, 0 to 1. */
  onProgress?: ((fraction: number) => void) | null
  signal?: AbortSignal | null
  /** The drawing will be shown: what that needs is begun while it is still arriving. */
  willShow?: boolean
}

/** Reading the file is the first nine tenths, taking the document over the last. */
const READING_SHARE = 0.9

export function cancelled(): CodedError {
  return new CodedError('Opening was cancelled.', 'CANCELLED')
}

/** Reads a drawing. The memory of `source` may move to the thread: its array is empty afterwards. */
export async function readDxfAsync(
  source: DxfSource,
  options: ReadingOptions = {},
): Promise<Document> {
  const { onProgress, signal } = options
  if (signal?.aborted) throw cancelled()
  if (typeof Worker === 'undefined') return readDxf(await bytesOf(source), { onProgress })

  const worker = new Worker('readerWorker.js', { type: 'module', name: 'dxf-reader' })
  const cancel = new AbortController()
  try {
    return await new Promise<Document>((resolve, reject) => {
      signal?.addEventListener('abort', () => reject(cancelled()), { signal: cancel.signal })
      worker.onerror = (event) => {
        event.preventDefault()
        reject(new Error(`The DXF reader stopped: ${event.message || 'worker error'}`))
      }
      worker.onmessageerror = () => {
        reject(new Error('The drawing could not be read: a message of the reader was damaged'))
      }
      worker.onmessage = receiver(worker, resolve, reject, options)
      send(worker, source)
    })
  } finally {
    cancel.abort()
    worker.terminate()
  }
}

function receiver(
  worker: Worker,
  resolve: (doc: Document) => void,
  reject: (error: Error) => void,
  { onProgress, signal, willShow }: ReadingOptions,
) {
  const assembler = docAssembler()
  let scene: SceneAhead | null = null
  let read = 0
  let percent = -1
  const take = (data: unknown) => {
    const answer = data as Partial<{ progress: number; head: Document; ents: unknown }> &
      Partial<ReaderAnswer>
    if (answer.progress !== undefined) {
      read = answer.progress
      onProgress?.((READING_SHARE * read) / 100)
    } else if (assembler.accept(data as DocumentMessage)) {
      if (answer.head && willShow && canBeginScene(answer.head)) {
        scene = new SceneAhead(answer.head, signal)
      }
      if (!answer.ents) return
      worker.postMessage({ ack: true } satisfies ReaderRequest)
      void scene?.run()
      const taken = Math.floor(assembler.fraction * 100)
      if (read < 100 || taken === percent) return
      percent = taken
      onProgress?.(READING_SHARE + (1 - READING_SHARE) * assembler.fraction)
    } else if ('error' in answer && answer.error) {
      const { message, code } = answer.error
      reject(code ? new CodedError(message, code) : new Error(message))
    } else {
      if (scene) scene.more = false
      resolve(assembler.doc as Document)
    }
  }
  return ({ data }: MessageEvent) => {
    try {
      take(data)
    } catch (error) {
      reject(new Error(`The drawing could not be read: ${(error as Error).message}`))
    }
  }
}

/** Moves the bytes when they are all of their memory; otherwise others may still use the rest of it. */
function send(worker: Worker, source: DxfSource): void {
  if (!(source instanceof Uint8Array)) {
    const request = source instanceof Blob ? { blob: source } : source
    worker.postMessage(request satisfies ReaderRequest)
    return
  }
  const { buffer, byteOffset, byteLength } = source
  const isWhole =
    buffer instanceof ArrayBuffer && byteOffset === 0 && byteLength === buffer.byteLength
  const bytes = isWhole ? (source as Uint8Array<ArrayBuffer>) : new Uint8Array(source)
  worker.postMessage({ bytes } satisfies ReaderRequest, [bytes.buffer])
}

async function bytesOf(source: DxfSource): Promise<Uint8Array> {
  if (source instanceof Uint8Array) return source
  if (source instanceof Blob) return new Uint8Array(await source.arrayBuffer())
  const response = await fetch(source.url)
  if (!response.ok) {
    throw new Error('The converted drawing is no longer available; open the file again.')
  }
  return new Uint8Array(await response.arrayBuffer())
}
