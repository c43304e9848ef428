/** Tells after which steps only some entities look different, or only layers, and not perhaps every block. */
import type { Operation } from '../../src/core/model/journal.ts'
import type { ChangeInfo, Session } from '../../src/core/model/session.ts'
import type { Document, Entity, Layer } from '../../src/core/model/types.ts'
import { blockShownBy, partsOf } from '../../src/core/objects/entityNames.ts'

const KEEPS_BOXES: ReadonlySet<Operation['k']> = new Set([
  'add',
  'remove',
  'replace',
  'move',
  'order',
  'layer',
])

/** Whether the boxes and outlines known of the entities stay true after this change. */
export function changesOnlyLayers(session: Session, change: ChangeInfo): boolean {
  return operationsOf(session, change)?.every((op) => KEEPS_BOXES.has(op.k)) ?? false
}

const PATCHED: ReadonlySet<Operation['k']> = new Set(['add', 'remove', 'replace', 'move'])

/**
 * Whether nothing looks different but the entities that the change names: layers were only locked, for
 * instance, or the blocks that came are those of what was just inserted.
 */
export function keepsOthers(session: Session, change: ChangeInfo): boolean {
  const added = new Set<string>()
  const keeps = (op: Operation): boolean => {
    if (PATCHED.has(op.k)) return true
    if ((op.k !== 'layer' && op.k !== 'block') || !op.after) return false
    if (op.before) return op.k === 'layer' && isSameLook(op.before, op.after)
    added.add(op.name)
    return change.kind !== 'undo'
  }
  if (!operationsOf(session, change)?.every(keeps)) return false
  return !added.size || !isNamed(session.doc, added, new Set(change.ids))
}

/** Whether an entity lies on a layer or shows a block of these names, besides those left out. */
function isNamed(
  { entities, blocks }: Document,
  names: ReadonlySet<string>,
  except: ReadonlySet<number>,
): boolean {
  const isMeant = (e: Entity): boolean => {
    const block = blockShownBy(e)
    const isNamed = names.has(e.layer) || (block !== undefined && names.has(block))
    return isNamed || partsOf(e).some(isMeant)
  }
  return (
    entities.some((e) => isMeant(e) && !except.has(e.id)) ||
    [...blocks.values()].some(({ name, entities }) => !names.has(name) && entities.some(isMeant))
  )
}

function isSameLook(a: Layer, b: Layer): boolean {
  return JSON.stringify(lookOf(a)) === JSON.stringify(lookOf(b))
}

function lookOf({ locked: _locked, plot: _plot, description: _text, ...look }: Layer) {
  return Object.entries(look).sort()
}

/** Null when the step isn't the session's last one. */
function operationsOf(
  session: Session,
  { kind, doc, label }: ChangeInfo,
): readonly Operation[] | null {
  const step = (kind === 'undo' ? session.redoStack : session.undoStack).at(-1)
  if (step?.doc !== doc || step.label !== label || session.tableSession) return null
  return step.ops
}
