/**
 * The stored form of an INSERT's clip boundary: the groups of a SPATIAL_FILTER object. The boundary is
 * in the coordinates of the block both here and there.
 */
import { insertMatrix } from '../blocks/insertMatrix.ts'
import { apply, IDENTITY, invert } from '../geometry/matrix.ts'
import type { InsertClip, InsertEntity, Matrix, Pair, Point } from '../model/types.ts'

/** The groups of the object that stores the clip of `insert`; `base` is the base point of its block. */
export function spatialFilterTags(insert: InsertEntity, base: Point): Pair[] {
  const clip = insert.clip
  if (!clip) return []
  const tags: Pair[] = [
    [100, 'AcDbFilter'],
    [100, 'AcDbSpatialFilter'],
    [70, clip.pts.length],
  ]
  for (const p of clip.pts) tags.push([10, p.x], [20, p.y])
  tags.push([210, 0], [220, 0], [230, 1])
  tags.push([11, 0], [21, 0], [31, 0])
  tags.push([71, clip.enabled === false ? 0 : 1], [72, 0], [73, 0])
  if (clip.inverted) tags.push([290, 1])
  for (const matrix of [inverseOrIdentity(insertMatrix(insert, { base })), IDENTITY]) {
    for (const value of transformRows(matrix)) tags.push([40, value])
  }
  return tags
}

/** The clip that a SPATIAL_FILTER object stores, or null when its boundary can't be used. */
export function clipFromSpatialFilter(
  tags: Iterable<readonly [code: number, value: string | number]>,
): InsertClip | null {
  const pts: Point[] = []
  const transforms: number[] = []
  let reading = false
  let expected = 0
  let heldX: number | null = null
  let enabled = true
  let inverted = false
  for (const [code, text] of tags) {
    if (code === 100) {
      reading = text === 'AcDbSpatialFilter'
      continue
    }
    if (!reading) continue
    const value = numberOf(text)
    if (code === 70) expected = value
    else if (code === 10) heldX = value
    else if (code === 20 && heldX !== null) {
      pts.push({ x: heldX, y: value })
      heldX = null
    } else if (code === 71) enabled = value !== 0
    else if (code === 290) inverted = value !== 0
    else if (code === 40) transforms.push(value)
  }
  if (pts.length < 2 || (expected !== 0 && expected !== pts.length)) return null
  const toBlock = clipTransform(transforms)
  return {
    pts: toBlock ? pts.map((p) => apply(toBlock, p)) : pts,
    enabled,
    inverted,
    showFrame: true,
  }
}

/** The last twelve values: a front clip distance may stand before the two transforms. */
function clipTransform(values: readonly number[]): Matrix | null {
  if (values.length < 12) return null
  const rows = values.slice(-12)
  const matrix: Matrix = [rows[0], rows[4], rows[1], rows[5], rows[3], rows[7]]
  const difference = matrix.reduce((sum, value, i) => sum + Math.abs(value - IDENTITY[i]), 0)
  return difference < 1e-12 ? null : matrix
}

function transformRows([a, b, c, d, e, f]: Matrix): number[] {
  return [a, c, 0, e, b, d, 0, f, 0, 0, 1, 0]
}

function inverseOrIdentity(matrix: Matrix): Matrix {
  try {
    return invert(matrix)
  } catch {
    return IDENTITY
  }
}

function numberOf(value: string | number): number {
  const number = typeof value === 'number' ? value : Number.parseFloat(value)
  return Number.isFinite(number) ? number : 0
}
