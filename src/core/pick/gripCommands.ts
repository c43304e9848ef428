/**
 * Edits by grips as undo steps: reshaping one object or several, and moving, turning, scaling or
 * mirroring all that are selected about one grip.
 */
import { rebuildDimension } from '../dimension/dimension.ts'
import { dimRegenNote } from '../dimension/picture.ts'
import { type EditOutcome, transformEntities } from '../edit/transformCommands.ts'
import { insertMatrix } from '../geometry/insertMatrix.ts'
import {
  DEG,
  det,
  dist,
  invert,
  mirrorLine,
  rotation,
  scaling,
  translation,
} from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { followBoundaries } from '../layouts/viewports.ts'
import { separateMarkups } from '../markups/copies.ts'
import { copyEntity, getEntity } from '../model/document.ts'
import type { Session, UndoStep } from '../model/session.ts'
import type {
  AttributeText,
  Document,
  Entity,
  InsertEntity,
  Matrix,
  Point,
} from '../model/types.ts'
import { applyGrip, stretched } from './gripEdits.ts'
import type { GripPick } from './grips.ts'

const SAME = 1e-12

export const GRIP_MODES = ['STRETCH', 'MOVE', 'ROTATE', 'SCALE', 'MIRROR'] as const
export type GripMode = (typeof GRIP_MODES)[number]

const MODE_LABEL: Record<GripMode, string> = {
  STRETCH: 'Grip stretch',
  MOVE: 'Grip move',
  ROTATE: 'Grip rotate',
  SCALE: 'Grip scale',
  MIRROR: 'Grip mirror',
}

/** What the user points at or types. */
export type GripArgument = { p: Point } | { value: number }

/** Told when a dimension read from a file loses its look by being edited here. */
export type Tell = (note: string) => void
const untold: Tell = () => {}

/** Replaces an entity by what `edit` makes of a copy; false when that is nothing. */
export function editEntity(
  s: Session,
  id: number,
  edit: (copy: Entity) => Entity | null | undefined,
  label = 'Properties',
  tell: Tell = untold,
): boolean {
  const before = getEntity(s.doc, id)
  const after = before && edit(copyEntity(before))
  return !!after && exchange(s, before, after, label, tell)
}

function exchange(s: Session, before: Entity, after: Entity, label: string, tell: Tell): true {
  after.id = before.id
  const whole = withDependents(s.doc, before, after, tell)
  s.transact(label, (tx) => {
    tx.replace(whole)
    followBoundaries(tx)
  })
  return true
}

/** Brings along what follows the shape: a dimension's block, a reference's attributes. */
function withDependents(doc: Document, before: Entity, after: Entity, tell: Tell): Entity {
  if (after.type === 'DIMENSION' && after.def) {
    const note = before.type === 'DIMENSION' && dimRegenNote(doc, before)
    if (note) tell(note)
    return rebuildDimension(doc, after)
  }
  return before.type === 'INSERT' && after.type === 'INSERT' ? carryAttribs(before, after) : after
}

/** Moves the attributes of an edited reference from its old placement to the new one. */
export function carryAttribs(old: InsertEntity, copy: InsertEntity): InsertEntity {
  const from = insertMatrix(old)
  const to = insertMatrix(copy)
  const isPlaced = Math.abs(det(from)) > SAME
  if (!old.attribs?.length || !isPlaced || from.every((value, i) => value === to[i])) return copy
  // Turned back first: another scale along a slanted axis would turn the texts.
  const turnedBack = invert(insertMatrix({ ...old, sx: 1, sy: 1 }))
  const sx = (copy.sx ?? 1) / (old.sx ?? 1)
  const sy = (copy.sy ?? 1) / (old.sy ?? 1)
  const placed = insertMatrix({ ...copy, sx, sy })
  copy.attribs = old.attribs.map(
    (text) => transformEntity(transformEntity(text, turnedBack), placed) as AttributeText,
  )
  return copy
}

export function gripEdit(
  s: Session,
  id: number,
  i: number,
  p: Point,
  tell: Tell = untold,
): boolean {
  const before = getEntity(s.doc, id)
  const after = before && applyGrip(before, i, p)
  return !!after && exchange(s, before, after, 'Grip edit', tell)
}

/** Moves several grips by `d`; changes nothing when one object can't take its new shape. */
export function gripsStretch(
  s: Session,
  picks: Iterable<Pick<GripPick, 'id' | 'i'>>,
  d: Point,
  tell: Tell = untold,
): boolean {
  const whole = stretchedObjects(s.doc, picks, d, tell)
  if (!whole) return false
  s.transact(MODE_LABEL.STRETCH, (tx) => {
    for (const entity of whole) tx.replace(entity)
    followBoundaries(tx)
  })
  return true
}

/**
 * Adds the objects as they would be with these grips moved by `d`, and leaves the objects as they are.
 * `join` and the answer are those of `gripModeEdit`; null when one object can't take its new shape.
 */
export function gripsStretchCopy(
  s: Session,
  picks: Iterable<Pick<GripPick, 'id' | 'i'>>,
  d: Point,
  join: number | null,
  tell: Tell = untold,
): number | null {
  const copies = stretchedObjects(s.doc, picks, d, tell)
  if (!copies) return null
  const earlier = s.undoStack.at(-1)
  s.transact(MODE_LABEL.STRETCH, (tx) => {
    for (const entity of copies) {
      entity.id = 0
      tx.add(entity)
    }
    separateMarkups(s.doc, [copies])
  })
  return joinSteps(s, earlier, join)
}

/** The objects of these grips with the grips moved by `d`; null when one can't take its new shape. */
function stretchedObjects(
  doc: Document,
  picks: Iterable<Pick<GripPick, 'id' | 'i'>>,
  d: Point,
  tell: Tell,
): Entity[] | null {
  const edited: [before: Entity, after: Entity][] = []
  for (const [id, grips] of gripsByEntity(picks)) {
    const before = getEntity(doc, id)
    const after = before && stretched(before, grips, d)
    if (!after) return null
    edited.push([before, after])
  }
  if (!edited.length) return null
  return edited.map(([before, after]) => withDependents(doc, before, after, tell))
}

export function gripsByEntity(
  picks: Iterable<Pick<GripPick, 'id' | 'i'>>,
): Map<number, Set<number>> {
  const grips = new Map<number, Set<number>>()
  for (const { id, i } of picks) grips.set(id, (grips.get(id) ?? new Set()).add(i))
  return grips
}

/** Sets what a dimension shows in place of its measurement; false when that is no change. */
export function dimTextEdit(s: Session, id: number, text: string, tell?: Tell): boolean {
  const withText = (copy: Entity): Entity | null => {
    if (copy.type !== 'DIMENSION' || !copy.def || (copy.def.text ?? '') === text) return null
    copy.def.text = text
    return copy
  }
  return editEntity(s, id, withText, 'Edit dimension text', tell)
}

export function nextGripMode(mode: string): GripMode {
  return GRIP_MODES[(GRIP_MODES.indexOf(mode as GripMode) + 1) % GRIP_MODES.length]
}

/** What a mode does to the selected objects; null when the point or value gives no transformation. */
export function gripMatrix(mode: GripMode, base: Point, arg: GripArgument): Matrix | null {
  const p = 'p' in arg ? arg.p : null
  const value = 'value' in arg ? arg.value : null
  const isAway = p !== null && dist(base, p) > SAME
  switch (mode) {
    case 'MOVE':
      return p && translation(p.x - base.x, p.y - base.y)
    case 'ROTATE': {
      if (value === null && !isAway) return null
      const angle = value === null ? Math.atan2(p!.y - base.y, p!.x - base.x) : value * DEG
      return rotation(angle, base.x, base.y)
    }
    case 'SCALE': {
      const factor = value ?? dist(base, p!)
      return factor > SAME && factor < Infinity ? scaling(factor, factor, base.x, base.y) : null
    }
    case 'MIRROR':
      return isAway ? mirrorLine(base, p!) : null
    default:
      return null
  }
}

/**
 * Transforms `ids`, or copies of them. `join` is the step of an earlier copy of the same grip command,
 * which then takes this one in; `step` in the answer is the one to join next.
 */
export function gripModeEdit(
  s: Session,
  ids: Iterable<number>,
  mode: GripMode,
  base: Point,
  arg: GripArgument,
  { copy = false, join = null }: { copy?: boolean; join?: number | null } = {},
): (EditOutcome & { step: number | null }) | null {
  const m = gripMatrix(mode, base, arg)
  if (!m) return null
  const earlier = s.undoStack.at(-1)
  const outcome = transformEntities(s, ids, m, { copy, label: MODE_LABEL[mode] })
  if (s.undoStack.at(-1) === earlier) return { ...outcome, step: join }
  return { ...outcome, step: joinSteps(s, earlier, join) }
}

/** Takes the newest step into `earlier` when that is the step to join; answers the one to join next. */
function joinSteps(s: Session, earlier: UndoStep | undefined, join: number | null): number {
  if (earlier && earlier.id === join) s.fold(earlier)
  return s.topStep
}
