/** Puts the objects of the earlier drawing where the alignment says they lie on the later one. */
import { movedDefinition } from '../../dimension/dimension.ts'
import { BlockWalker } from '../../geometry/blockWalker.ts'
import { boxOrNull } from '../../geometry/bounds.ts'
import { finiteBox } from '../../geometry/boxes.ts'
import { apply, boxOfPoints, cornersOf, IDENTITY, unionBox } from '../../geometry/matrix.ts'
import { transformEntity } from '../../geometry/transform.ts'
import { codeOf } from '../../model/errors.ts'
import type { Steps } from '../../model/steps.ts'
import type { Box, Document, Entity, Matrix, Point } from '../../model/types.ts'
import type { Piece } from '../pieces.ts'
import type { MovedGroup } from '../result.ts'
import type { Realignment } from './alignment.ts'
import { rotationOf } from './signatures.ts'

const isIdentity = (m: Matrix) => m.every((value, i) => value === IDENTITY[i])

/** The entity moved; itself where nothing moves it, null for a kind that can't be moved so. */
export function placed(e: Entity, m: Matrix): Entity | null {
  if (isIdentity(m)) return e
  // What has no picture that could stand for it stays the dimension that it is.
  if (e.type === 'DIMENSION') {
    const moved = { ...e }
    if (e.p) moved.p = apply(m, e.p)
    if (e.defPoint) moved.defPoint = apply(m, e.defPoint)
    if (e.def) moved.def = movedDefinition(e.def, m)
    return moved
  }
  try {
    return transformEntity(e, m)
  } catch (error) {
    if (codeOf(error) === 'SHEAR') return null
    throw error
  }
}

export interface Moved {
  /** The kinds of which at least one object couldn't be moved. */
  unmovable: Set<Entity['type']>
  realigned: MovedGroup[]
  /** Where each group was and is. */
  boxes: (Box | null)[]
}

/** Moves the pieces themselves: they belong to the compare, their entities don't. */
export function* moveSteps(
  doc: Document,
  pieces: readonly Piece[],
  global: Matrix,
  { realigned, topM }: Realignment,
  tol: number,
): Steps<Moved> {
  const unmovable = new Set<Entity['type']>()
  const counts = realigned.map(() => 0)
  const extents = realigned.map((): Box | null => null)
  const walker = new BlockWalker()
  const groupOf = new Map(realigned.map(({ m }, group) => [m, group]))
  for (const [i, piece] of pieces.entries()) {
    if (i % 512 === 0) yield i / pieces.length
    const own = topM.get(piece.top)
    const still = piece.e
    const moved = placed(still, own ?? global)
    if (!moved) {
      unmovable.add(still.type)
      continue
    }
    piece.e = moved
    const group = own && groupOf.get(own)
    if (group === undefined) continue
    piece.group = group
    piece.still = still
    counts[group] += 1
    const box = boxOrNull(still, doc, walker)
    if (finiteBox(box)) extents[group] = unionBox(extents[group], box)
  }
  const groups = realigned.map((group, i) => ({
    ...group,
    pieces: counts[i],
    ...relativeMove(group.m, global, extents[i], tol),
  }))
  const boxes = realigned.map(({ m }, i) => boxOfBoth(extents[i], m, global))
  return { unmovable, realigned: groups, boxes }
}

/** How a group's own matrix differs from that of the whole drawing. */
function relativeMove(
  m: Matrix,
  global: Matrix,
  extent: Box | null,
  tol: number,
): Pick<MovedGroup, 'moved' | 'rel'> {
  const between = (p: Point): Point => {
    const own = apply(m, p)
    const common = apply(global, p)
    return { x: own.x - common.x, y: own.y - common.y }
  }
  const corners = extent ? cornersOf(extent) : []
  const moved = corners.map(between).some(({ x, y }) => Math.hypot(x, y) > tol)
  const { x, y } = between(
    extent
      ? { x: (extent.minx + extent.maxx) / 2, y: (extent.miny + extent.maxy) / 2 }
      : { x: 0, y: 0 },
  )
  const turn = (rotationOf(m) - rotationOf(global) + 360) % 360
  const rot = turn > 180 ? turn - 360 : turn
  return { moved, rel: { dx: x, dy: y, rot: Math.abs(rot) <= 1e-9 ? 0 : rot } }
}

/** The box around where the group is, and where it would be without a place of its own. */
function boxOfBoth(extent: Box | null, m: Matrix, global: Matrix): Box | null {
  const corners = extent ? cornersOf(extent) : []
  return boxOfPoints(
    [m, global].flatMap((matrix) => corners.map((corner) => apply(matrix, corner))),
  )
}
