/**
 * Hands a document that was read on another thread to the window without stopping it: first
 * everything but the entities, then these in batches of a few milliseconds each. The sender waits for
 * a credit before every batch, so at most one is under way.
 */
import { drain, type Steps } from '../../model/steps.ts'
import type { Document, Entity } from '../../model/types.ts'
import { decodeEnts, encodeEnts, type Packet } from './batches.ts'

/** How many entities come for a block, or for model space when it is null. */
type Share = readonly [block: string | null, count: number]

export type DocumentMessage =
  | { head: Document; total: number }
  /** A drawing may have thousands of small blocks, so one batch can hold the entities of many. */
  | { shares: readonly Share[]; ents: Packet | Entity[] }
  /** `late` is what reading found out after the head had gone. */
  | { done: true; late?: Omit<Document, 'entities' | 'blocks'> }

export type PostMessage = (message: DocumentMessage, transfer: ArrayBuffer[]) => void

export interface BatchOptions {
  /** How long encoding and posting a batch should take; the receiver needs several times as long. */
  targetMs?: number
  /** The size of the first batch, in entities. */
  first?: number
  /** Lets go of the entities of model space once they are encoded: two copies of a huge drawing don't fit. */
  letsGo?: boolean
}

const SMALLEST_BATCH = 50
const LARGEST_BATCH = 50_000
/** A shorter time says nothing about how many entities would take the target time. */
const SHORTEST_MS = 0.5

export function postDocInBatches(
  doc: Document,
  post: PostMessage,
  options?: BatchOptions & { ready?: undefined },
): void
export function postDocInBatches(
  doc: Document,
  post: PostMessage,
  options: BatchOptions & { ready: () => Promise<void> },
): Promise<void>
export function postDocInBatches(
  doc: Document,
  post: PostMessage,
  options: BatchOptions & { ready?: () => Promise<void> } = {},
): void | Promise<void> {
  const { ready, ...size } = options
  const steps = batchSteps(doc, post, size)
  return ready ? postWhenReady(steps, ready) : drain(steps)
}

async function postWhenReady(steps: Steps<void>, ready: () => Promise<void>): Promise<void> {
  while (!steps.next().done) await ready()
}

/** Posts the document, pausing before every batch. The next one is encoded while the last is under way. */
function* batchSteps(doc: Document, post: PostMessage, options: BatchOptions): Steps<void> {
  const sender = new DocumentSender(doc, post, options)
  while (sender.prepare()) {
    yield undefined
    sender.send()
  }
  post({ done: true }, [])
}

/** Sends a document whose model space may still be growing: only at its end, and in its final order. */
export class DocumentSender {
  private readonly post: PostMessage
  private readonly targetMs: number
  private readonly letsGo: boolean
  /** The blocks that hold something, then model space. */
  private readonly lists: { block: string | null; entities: Entity[] }[] = []
  /** The list being sent, and how much of it went. */
  private list = 0
  private at = 0
  private size: number
  private prepared: { batch: ReturnType<typeof encodeEnts>; shares: Share[]; ms: number } | null =
    null

  constructor(
    doc: Document,
    post: PostMessage,
    { targetMs = 4, first = 1000, letsGo = false }: BatchOptions = {},
  ) {
    this.post = post
    this.targetMs = targetMs
    this.letsGo = letsGo
    this.size = first
    const blocks: Document['blocks'] = new Map()
    for (const [name, block] of doc.blocks) {
      blocks.set(name, { ...block, entities: [] })
      if (block.entities.length) this.lists.push({ block: name, entities: block.entities })
    }
    this.lists.push({ block: null, entities: doc.entities })
    const total = this.lists.reduce((sum, { entities }) => sum + entities.length, 0)
    post({ head: { ...doc, blocks, entities: [] }, total }, [])
  }

  /** Encodes the next batch; false when every entity that is there has been sent. */
  prepare(): boolean {
    if (this.prepared) return true
    const started = performance.now()
    const { shares, entities } = this.next()
    if (!entities.length) return false
    this.prepared = { batch: encodeEnts(entities), shares, ms: performance.now() - started }
    return true
  }

  private next(): { shares: Share[]; entities: Entity[] } {
    const { lists, size } = this
    const shares: Share[] = []
    const taken: Entity[] = []
    for (;;) {
      const { block, entities } = lists[this.list]
      const until = Math.min(entities.length, this.at + size - taken.length)
      if (until > this.at) shares.push([block, until - this.at])
      for (let i = this.at; i < until; i++) taken.push(entities[i])
      if (this.letsGo && block === null) {
        entities.fill(null as unknown as Entity, this.at, until)
      }
      this.at = until
      const isLast = this.list === lists.length - 1
      if (isLast || until < entities.length) return { shares, entities: taken }
      this.list++
      this.at = 0
    }
  }

  /** Posts the batch that was prepared. */
  send(): void {
    if (!this.prepared) return
    const { shares, batch, ms } = this.prepared
    const { packet, transfer } = batch
    const { count } = packet
    this.prepared = null
    const started = performance.now()
    this.post({ shares, ents: packet }, transfer)
    const elapsed = ms + performance.now() - started
    if (count < this.size) return
    const fitting = Math.round((this.size * this.targetMs) / Math.max(elapsed, SHORTEST_MS))
    this.size = Math.min(LARGEST_BATCH, Math.max(SMALLEST_BATCH, fitting))
  }
}

export interface BatchCredits {
  /** Takes a free slot if there is one. */
  take(): boolean
  /** Completes when the next batch may go. */
  ready(): Promise<void>
  /** The receiver has taken a batch. */
  give(): void
}

export function batchCredits(): BatchCredits {
  let free = 1
  let waiting: (() => void) | null = null
  const take = () => {
    if (!free) return false
    free--
    return true
  }
  return {
    take,
    ready() {
      if (take()) return Promise.resolve()
      return new Promise((resolve) => {
        waiting = resolve
      })
    },
    give() {
      const wake = waiting
      waiting = null
      if (wake) wake()
      else free++
    },
  }
}

/** Puts the document together again from the messages. */
class DocumentAssembler {
  /** Grows with every batch; null until the head has come. */
  doc: Document | null = null
  private total = 0
  private got = 0

  /** The share of the entities that has come. */
  get fraction(): number {
    return this.total ? Math.min(1, this.got / this.total) : 1
  }

  /** Whether the message was the head or a batch. */
  accept(message: object): boolean {
    if ('head' in message) {
      const { head, total } = message as { head: Document; total: number }
      this.doc = head
      this.total = total
      return true
    }
    if ('late' in message) Object.assign(this.doc ?? {}, message.late)
    if (!('ents' in message)) return false
    const { shares, ents } = message as Extract<DocumentMessage, { ents: unknown }>
    const entities = Array.isArray(ents) ? ents : decodeEnts<Entity>(ents)
    let at = 0
    for (const [block, count] of shares) {
      const list = block === null ? this.doc?.entities : this.doc?.blocks.get(block)?.entities
      if (!list) throw new Error('Entities came for a part of the drawing that is not there.')
      for (const end = at + count; at < end; at++) list.push(entities[at])
    }
    this.got += entities.length
    return true
  }
}

export function docAssembler(): DocumentAssembler {
  return new DocumentAssembler()
}
