/** What an INSERT shows near a place, nested blocks included: each part as an entity of its own, where it is drawn. */
import { CLOSELY } from '../geometry/chords.ts'
import { clipPolyline } from '../geometry/clip/clipOutlines.ts'
import { keepsPoint, type WorldClip } from '../geometry/clip/clipPolygon.ts'
import { type Primitive, toPrims } from '../geometry/primitives.ts'
import { type SnapPoint, snapPoints } from '../geometry/snapPoints.ts'
import { tessellate } from '../geometry/tessellate.ts'
import { transformEntity } from '../geometry/transform.ts'
import { makePolyline } from '../model/entities.ts'
import type { Box, Entity, InsertEntity, Matrix } from '../model/types.ts'
import { lookNear } from './largeBlocks.ts'
import { asVertex, longLinesOf, segmentEnds, segmentsNear } from './longLines.ts'
import { piecesNear } from './outlines.ts'
import type { SpatialIndex } from './spatialIndex.ts'

export interface Part {
  shape: Entity
  clips: readonly WorldClip[]
  /** The edge of a hatch is a line, but its corners are no points of the drawing. */
  isEdge: boolean
}

/** Those found until `isEnough`, which hears of each, or null for what can't lean, and may make `near` smaller. */
export function partsNear(
  index: SpatialIndex,
  insert: InsertEntity,
  near: Box,
  isEnough: (part: Part | null) => boolean,
): Part[] {
  const parts: Part[] = []
  lookNear(index, insert, near, (entity, matrix, nearEntity, clips) => {
    const around = [...clips]
    for (const piece of piecesOf(entity, nearEntity)) {
      const shape = placedOrNull(piece, matrix)
      const part = shape && { shape, clips: around, isEdge: entity.type === 'HATCH' }
      if (part) parts.push(part)
      if (isEnough(part)) return true
    }
    return false
  })
  return parts
}

/** Of a long line, such as a contour of a map, only the segments near `near`, one after the other. */
function* piecesOf(e: Entity, near: Box): Generator<Entity, void, void> {
  if (e.type === 'TEXT' || e.type === 'MTEXT') return
  const lines = longLinesOf(e)
  if (e.type === 'PROXY') yield* e.parts
  else if (!lines) yield e
  else {
    for (const line of lines) {
      for (const i of segmentsNear(line, near)) {
        yield makePolyline(segmentEnds(line, i).map(asVertex))
      }
    }
  }
}

/** Null for what can't lean. */
function placedOrNull(e: Entity, matrix: Matrix): Entity | null {
  try {
    return transformEntity(e, matrix)
  } catch {
    return null
  }
}

/** Without insertion points: nobody looks for those within a block. */
export function pointsOf({ shape, clips, isEdge }: Part): SnapPoint[] {
  if (isEdge) return []
  return snapPoints(shape).filter(
    ({ x, y, kind }) => kind !== 'ins' && clips.every((clip) => keepsPoint(clip, x, y)),
  )
}

export function outlineOf(index: SpatialIndex, { shape, clips }: Part, near: Box): Primitive[] {
  if (!clips.length) return piecesNear(index, shape, near)
  const lines = clips.reduce(
    (left, clip) => left.flatMap((line) => clipPolyline(line, clip)),
    tessellate(shape, index.shown.doc, CLOSELY),
  )
  return lines.flatMap((line) => toPrims(makePolyline(line)))
}
