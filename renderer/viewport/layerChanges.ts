/** Tells steps that only switch layers from those after which blocks may look different. */
import type { ChangeInfo, Operation, Session } from '../../src/core/model/session.ts'

const KEEPS_BOXES: ReadonlySet<Operation['k']> = new Set([
  'add',
  'remove',
  'replace',
  'move',
  'order',
  'layer',
])

/** Whether the boxes and outlines known of the entities stay true after this change. */
export function changesOnlyLayers(session: Session, { kind, doc, label }: ChangeInfo): boolean {
  const step = (kind === 'undo' ? session.redoStack : session.undoStack).at(-1)
  if (step?.doc !== doc || step.label !== label || session.tableSession) return false
  return step.ops.every((op) => KEEPS_BOXES.has(op.k))
}
