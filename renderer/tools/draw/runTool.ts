/** The base of tools that go on placing objects: all of one run are undone together. */
import type { UndoStep } from '../../../src/core/model/session.ts'
import type { Entity } from '../../../src/core/model/types.ts'
import { Tool } from '../tool.ts'

export abstract class RunTool extends Tool {
  private runStep: UndoStep | null = null

  override activate(): void {
    super.activate()
    this.runStep = null
  }

  /** Something of this run is in the drawing: undo takes that back first. */
  protected get hasPlaced(): boolean {
    return this.runStep !== null && this.h.session.undoStack.includes(this.runStep)
  }

  protected override add<E extends Entity>(entity: E): E {
    const { session } = this.h
    super.add(entity)
    // After an undo in between, the run's step is no longer there to take more.
    if (!session.fold(this.runStep)) this.runStep = session.undoStack.at(-1) ?? null
    return entity
  }
}
