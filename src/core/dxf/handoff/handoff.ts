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
  { head: Document; total: number } | { block?: string; ents: Packet | Entity[] } | { done: true }

export type PostMessage = (message: DocumentMessage, transfer: ArrayBuffer[]) => void

export interface BatchOptions {
  /** How long encoding and posting a batch should take; the receiver needs about twice as long. */
  targetMs: number
  /** The size of the first batch, in entities. */
  first: number
}

const SMALLEST_BATCH = 50
const LARGEST_BATCH = 50_000
/** A shorter time says nothing about how many entities would take the target time. */
const SHORTEST_MS = 0.5

export function postDocInBatches(
  doc: Document,
  post: PostMessage,
  options?: Partial<BatchOptions> & { ready?: undefined },
): void
export function postDocInBatches(
  doc: Document,
  post: PostMessage,
  options: Partial<BatchOptions> & { ready: () => Promise<void> },
): Promise<void>
export function postDocInBatches(
  doc: Document,
  post: PostMessage,
  options: Partial<BatchOptions> & { ready?: () => Promise<void> } = {},
): void | Promise<void> {
  const { targetMs = 6, first = 1000, ready } = options
  const steps = batchSteps(doc, post, { targetMs, first })
  return ready ? postWhenReady(steps, ready) : drain(steps)
}

async function postWhenReady(steps: Steps<void>, ready: () => Promise<void>): Promise<void> {
  while (!steps.next().done) await ready()
}

/** Posts the document, pausing before every batch. */
export function* batchSteps(
  doc: Document,
  post: PostMessage,
  { targetMs, first }: BatchOptions,
): Steps<void> {
  const lists: { block?: string; entities: Entity[] }[] = []
  const blocks: Document['blocks'] = new Map()
  for (const [name, block] of doc.blocks) {
    blocks.set(name, { ...block, entities: [] })
    if (block.entities.length) lists.push({ block: name, entities: block.entities })
  }
  lists.push({ entities: doc.entities })
  const total = lists.reduce((sum, { entities }) => sum + entities.length, 0)
  post({ head: { ...doc, blocks, entities: [] }, total }, [])

  let size = first
  for (const { block, entities } of lists) {
    for (let at = 0; at < entities.length; ) {
      yield undefined
      const batch = entities.slice(at, at + size)
      const started = performance.now()
      const { packet, transfer } = encodeEnts(batch)
      post(block === undefined ? { ents: packet } : { block, ents: packet }, transfer)
      const elapsed = performance.now() - started
      at += batch.length
      if (batch.length < size) continue
      const fitting = Math.round((size * targetMs) / Math.max(elapsed, SHORTEST_MS))
      size = Math.min(LARGEST_BATCH, Math.max(SMALLEST_BATCH, fitting))
    }
  }
  post({ done: true }, [])
}

export interface BatchCredits {
  /** Completes when the next batch may go. */
  ready(): Promise<void>
  /** The receiver has taken a batch. */
  give(): void
}

export function batchCredits(): BatchCredits {
  let free = 1
  let waiting: (() => void) | null = null
  return {
    ready() {
      if (free > 0) {
        free--
        return Promise.resolve()
      }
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
    return this.total ? this.got / this.total : 1
  }

  /** Whether the message was the head or a batch. */
  accept(message: object): boolean {
    if ('head' in message) {
      const { head, total } = message as { head: Document; total: number }
      this.doc = head
      this.total = total
      return true
    }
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
