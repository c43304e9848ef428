/**
 * Hands a document that was read on another thread to the window without stopping it: first
 * everything but the entities, then these in batches of a few milliseconds each. The sender waits for
 * a credit before every batch, so at most one is under way.
 */
import { drain, type Steps } from '../../model/steps.ts'
import type { Document, Entity } from '../../model/types.ts'
import { decodeEnts, encodeEnts, type Packet } from './batches.ts'

/** `block` is present, though perhaps empty, when the entities belong to a block. */
export type DocumentMessage =
  | { head: Document; total: number }
  | { block?: string; ents: Packet | Entity[] }
  /** `late` is what reading found out after the head had gone. */
  | { done: true; late?: Omit<Document, 'entities' | 'blocks'> }

export type PostMessage = (message: DocumentMessage, transfer: ArrayBuffer[]) => void

export interface BatchOptions {
  /** How long encoding and posting a batch should take; the receiver needs several times as long. */
  targetMs?: number
  /** The size of the first batch, in entities. */
  first?: number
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
export function* batchSteps(doc: Document, post: PostMessage, options: BatchOptions): Steps<void> {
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
  /** The blocks that hold something, then model space. */
  private readonly lists: { block?: string; entities: Entity[] }[] = []
  private at = 0
  private size: number
  private prepared: { batch: ReturnType<typeof encodeEnts>; block?: string; ms: number } | null =
    null

  constructor(doc: Document, post: PostMessage, { targetMs = 4, first = 1000 }: BatchOptions = {}) {
    this.post = post
    this.targetMs = targetMs
    this.size = first
    const blocks: Document['blocks'] = new Map()
    for (const [name, block] of doc.blocks) {
      blocks.set(name, { ...block, entities: [] })
      if (block.entities.length) this.lists.push({ block: name, entities: block.entities })
    }
    this.lists.push({ entities: doc.entities })
    const total = this.lists.reduce((sum, { entities }) => sum + entities.length, 0)
    post({ head: { ...doc, blocks, entities: [] }, total }, [])
  }

  /** Encodes the next batch; false when every entity that is there has been sent. */
  prepare(): boolean {
    if (this.prepared) return true
    const { lists } = this
    if (lists.length > 1 && this.at === lists[0].entities.length) {
      lists.shift()
      this.at = 0
    }
    const [{ block, entities }] = lists
    if (this.at === entities.length) return false
    const started = performance.now()
    const batch = encodeEnts(entities.slice(this.at, this.at + this.size))
    this.prepared = { batch, block, ms: performance.now() - started }
    return true
  }

  /** Posts the batch that was prepared. */
  send(): void {
    if (!this.prepared) return
    const { block, batch, ms } = this.prepared
    const { packet, transfer } = batch
    const { count } = packet
    this.prepared = null
    const started = performance.now()
    this.post(block === undefined ? { ents: packet } : { block, ents: packet }, transfer)
    const elapsed = ms + performance.now() - started
    this.at += count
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
export class DocumentAssembler {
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
    const { block, ents } = message as { block?: string; ents: Packet | Entity[] }
    const list = block === undefined ? this.doc?.entities : this.doc?.blocks.get(block)?.entities
    if (!list) throw new Error('Entities came for a part of the drawing that is not there.')
    const entities = Array.isArray(ents) ? ents : decodeEnts<Entity>(ents)
    for (const entity of entities) list.push(entity)
    this.got += entities.length
    return true
  }
}

export function docAssembler(): DocumentAssembler {
  return new DocumentAssembler()
}
