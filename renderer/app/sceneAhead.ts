/**
 * Builds the scene of a drawing while its entities still arrive: the window has little else to do then.
 * Showing the drawing takes the scene over and builds the rest.
 */
import { nextTask, type Steps } from '../../src/core/model/steps.ts'
import type { Document } from '../../src/core/model/types.ts'
import { buildSceneSteps, type Scene, WAITING } from '../../src/core/scene/scene.ts'

/** Short, since a batch of entities may come in between two slices of one frame. */
const SLICE_MS = 10

const begun = new WeakMap<Document, SceneAhead>()

export class SceneAhead {
  /** False once every entity is there. */
  more = true
  readonly steps: Steps<Scene>
  private readonly doc: Document
  private readonly signal: AbortSignal | null | undefined
  private isRunning = false

  constructor(doc: Document, signal?: AbortSignal | null) {
    this.doc = doc
    this.signal = signal
    this.steps = buildSceneSteps(doc, this)
    begun.set(doc, this)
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
    while (performance.now() < until) if (this.steps.next().value === WAITING) return false
    return true
  }
}

/** The steps that are left to the scene of a document, which must not have changed since it was read. */
export function sceneSteps(doc: Document): Steps<Scene> {
  const ahead = begun.get(doc)
  begun.delete(doc)
  // Pictures that were loaded in the meantime are drawn in another way.
  return ahead && !doc.images?.size ? ahead.steps : buildSceneSteps(doc)
}

/** Content of other files is loaded only after reading, and may lie in any block. */
export function canBeginScene(doc: Document): boolean {
  for (const { xref } of doc.blocks.values()) if (xref) return false
  return true
}
