/**
 * Begins what showing a drawing needs while it is still arriving: the window builds the scene from the
 * entities that have come, and the reader thread lays the spatial index once it has sent them all.
 */
import { nextTask, type Steps } from '../../../src/core/model/steps.ts'
import type { Document } from '../../../src/core/model/types.ts'
import type { PackedIndex } from '../../../src/core/pick/spatialIndex.ts'
import { buildSceneSteps, type Scene, WAITING } from '../../../src/core/scene/scene.ts'

/** Short, since a batch of entities may come in between two slices of one frame. */
const SLICE_MS = 10

const begun = new WeakMap<Document, ViewAhead>()

/** Content of other files is loaded only after reading, and may lie in any block. */
export function canBeginView(doc: Document): boolean {
  for (const { xref } of doc.blocks.values()) if (xref) return false
  return true
}

/** What was begun for a drawing, which must not have changed since it was read. */
export function takeViewAhead(doc: Document): ViewAhead | null {
  const ahead = begun.get(doc)
  begun.delete(doc)
  return ahead ?? null
}

export class ViewAhead {
  /** Null when the thread could not lay it. */
  index: Promise<PackedIndex | null> = Promise.resolve(null)
  /** False once every entity is there. */
  more = true
  private readonly doc: Document
  private readonly signal: AbortSignal | null | undefined
  private readonly steps: Steps<Scene>
  private isRunning = false

  constructor(doc: Document, signal?: AbortSignal | null) {
    this.doc = doc
    this.signal = signal
    this.steps = buildSceneSteps(doc, this)
    begun.set(doc, this)
  }

  /** What is left to build. Pictures that were loaded in the meantime are drawn in another way. */
  sceneSteps(): Steps<Scene> {
    return this.doc.images?.size ? buildSceneSteps(this.doc) : this.steps
  }

  /** Goes on with the entities that have come. */
  async run(): Promise<void> {
    if (this.isRunning) return
    this.isRunning = true
    try {
      while (this.more && !this.signal?.aborted && this.advance()) await nextTask()
    } catch {
      // Building it again will tell whoever waits for the scene.
      this.more = false
      begun.delete(this.doc)
    }
    this.isRunning = false
  }

  /** Whether more could be done at once. */
  private advance(): boolean {
    const until = performance.now() + SLICE_MS
    while (performance.now() < until) {
      if (this.steps.next().value === WAITING) return false
    }
    return true
  }

  /** Every entity is there. The thread lives on until the index has come. */
  finish(worker: Worker): void {
    this.more = false
    this.index = new Promise((resolve) => {
      const end = (index: PackedIndex | null) => {
        worker.terminate()
        resolve(index)
      }
      worker.onmessage = ({ data }) => end(data.index ?? null)
      worker.onerror = (event) => {
        event.preventDefault()
        end(null)
      }
      this.signal?.addEventListener('abort', () => end(null), { once: true })
    })
  }
}
