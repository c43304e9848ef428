/**
 * Reads one drawing on a thread of its own and hands the document to the window in batches. Most drawings
 * begin to arrive there while the rest is still being read.
 */
import { reuseMemory } from '../../../src/core/dxf/handoff/batches.ts'
import {
  batchCredits,
  DocumentSender,
  type PostMessage,
  postDocInBatches,
} from '../../../src/core/dxf/handoff/handoff.ts'
import { readDxfSteps } from '../../../src/core/dxf/read/readDxf.ts'
import { CodedError, codeOf } from '../../../src/core/model/errors.ts'
import { nextTask, type Steps } from '../../../src/core/model/steps.ts'
import type { Document } from '../../../src/core/model/types.ts'
import { SpatialIndex } from '../../../src/core/pick/spatialIndex.ts'
import '../../viewport/textMeasure.ts'
import {
  bytesOfText,
  type DrawingContent,
  type ReaderAnswer,
  type ReaderRequest,
} from './readerMessages.ts'
import { canBeginView } from './viewAhead.ts'

/** The worker's side of the thread; the page's types know only the window's. */
const thread = globalThis as unknown as {
  onmessage: ((event: MessageEvent<ReaderRequest>) => void) | null
  postMessage(message: unknown, transfer?: Transferable[]): void
}

const credits = batchCredits()
/** Short, since the window may be waiting for the next batch meanwhile. */
const INDEX_SLICE_MS = 3

thread.onmessage = ({ data }) => {
  if (!('ack' in data)) {
    void read(data)
    return
  }
  if (data.ack) reuseMemory(data.ack)
  credits.give()
}

async function read(source: DrawingContent & { willShow: boolean; room: number }): Promise<void> {
  const { willShow, room } = source
  let doc: Document
  try {
    // The bytes live only inside this call: they are gone before the rest of the document is posted.
    doc = await parse('bytes' in source ? takeBytes(source) : await fetchBytes(source), room)
  } catch (error) {
    fail(reasonOf(error), codeOf(error) || null)
    return
  }
  const index = willShow && !isHuge && canBeginView(doc) ? new IndexWork(doc) : null
  try {
    await postRest(doc, index)
  } catch (error) {
    fail(`The drawing could not be handed to the window (${reasonOf(error)}).`)
    return
  }
  if (index) index.post()
  else if (isHuge) thread.postMessage({ index: null })
}

/** Lays the spatial index in the time in which the window is busy with a batch. */
class IndexWork {
  private readonly index: SpatialIndex
  private readonly steps: Steps<void>
  private state: 'laying' | 'laid' | 'failed' = 'laying'

  constructor(doc: Document) {
    this.index = new SpatialIndex(doc, { deferred: true })
    this.steps = this.index.rebuildSteps()
  }

  /** Works for a moment; false when there is nothing left to do. */
  advance(milliseconds: number): boolean {
    const until = performance.now() + milliseconds
    try {
      while (this.state === 'laying' && performance.now() < until) {
        if (this.steps.next().done) this.state = 'laid'
      }
    } catch {
      this.state = 'failed'
    }
    return this.state === 'laying'
  }

  /** The window waits for an answer; without an index it lays one itself. */
  post(): void {
    this.advance(Infinity)
    const packed = this.state === 'laid' ? this.index.pack() : { index: null, transfer: [] }
    thread.postMessage({ index: packed.index }, packed.transfer)
  }
}

/** Sends model space while it is being read; stays null for a drawing that has to be read whole first. */
let sender: DocumentSender | null = null

/** The drawing takes so much of the room that two copies of it would not fit: it is let go as it is sent. */
let isHuge = false
const HUGE_SHARE = 1 / 3

function measure(footprint: number, atMost: number, room: number): void {
  if (atMost > room) throw new CodedError('Too large.', 'TOO_LARGE')
  isHuge = footprint > HUGE_SHARE * room
  post({ footprint })
}

async function parse(bytes: Uint8Array, room: number): Promise<Document> {
  let posted = -1
  const steps = readDxfSteps(bytes, {
    onProgress: (fraction) => {
      const progress = Math.floor(fraction * 100)
      if (progress === posted) return
      posted = progress
      post({ progress })
    },
    onFootprint: (footprint, atMost) => measure(footprint, atMost, room),
    onModelSpace: (doc) => {
      sender = new DocumentSender(doc, postDocument, { letsGo: isHuge })
    },
  })
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
    // The window's answers come in here.
    await nextTask()
    if (sender?.prepare() && credits.take()) sender.send()
    // Reading must not run ahead.
    while (isHuge && sender?.prepare()) {
      await credits.ready()
      sender.send()
    }
  }
}

async function postRest(doc: Document, index: IndexWork | null): Promise<void> {
  const ready = () => nextCredit(index)
  if (!sender) return postDocInBatches(doc, postDocument, { ready, letsGo: isHuge })
  while (sender.prepare()) {
    await ready()
    sender.send()
  }
  const { entities: _, blocks: __, ...late } = doc
  postDocument({ done: true, late }, [])
}

async function nextCredit(index: IndexWork | null): Promise<void> {
  while (!credits.take()) {
    if (!index?.advance(INDEX_SLICE_MS)) return credits.ready()
    // The window's answers come in here.
    await nextTask()
  }
}

const postDocument: PostMessage = (message, transfer) => thread.postMessage(message, transfer)

function takeBytes(source: { bytes: Uint8Array<ArrayBuffer> }): Uint8Array {
  const { bytes } = source
  source.bytes = new Uint8Array()
  return bytes
}

async function fetchBytes(
  source: { blob: Blob } | { url: string } | { text: string },
): Promise<Uint8Array> {
  if ('text' in source) return bytesOfText(source.text)
  if ('blob' in source) return new Uint8Array(await source.blob.arrayBuffer())
  try {
    const response = await fetch(source.url)
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    return new Uint8Array(await response.arrayBuffer())
  } catch (error) {
    throw new Error(`The converted drawing could not be read (${reasonOf(error)}).`)
  }
}

function fail(message: string, code: string | null = null): void {
  post({ error: { message, code } })
}

function post(answer: ReaderAnswer): void {
  thread.postMessage(answer)
}

function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
