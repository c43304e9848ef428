/**
 * How snap and grid of the model and of the windows on a sheet are set, by the groups that say so in a file. GRID and
 * SNAP set the distances of the model; all else is for other programs, and stays as it was read.
 */
import type { Document, SnapAndGrid } from './types.ts'

/** Of snap and grid, along and across. */
const DISTANCES = [14, 24, 15, 25]

/** The base point, the distances, the angle; whether snap and grid are on, the style and the plane of the snap. */
export const USUAL_SNAP_AND_GRID: SnapAndGrid = new Map([
  [13, 0],
  [23, 0],
  ...DISTANCES.map((group) => [group, 10] as const),
  [50, 0],
  [75, 0],
  [76, 0],
  [77, 0],
  [78, 0],
])

/** What a record says; `find` gives the value of a group, or the usual one. */
export function readSnapAndGrid(find: (group: number, usual: number) => number): SnapAndGrid {
  const isWhole = (group: number) => group >= 70
  return new Map(
    [...USUAL_SNAP_AND_GRID].map(([group, usual]) => {
      const value = find(group, usual)
      return [group, isWhole(group) ? Math.trunc(value) : value]
    }),
  )
}

/** In drawing units: from one point that the cursor keeps to in the model to the next. */
export function modelSpacing({ snapAndGrid = USUAL_SNAP_AND_GRID }: Document): number {
  const spacing = snapAndGrid.get(DISTANCES[0]) ?? 0
  return spacing > 0 ? spacing : USUAL_SNAP_AND_GRID.get(DISTANCES[0])!
}

/** False when that is no change. */
export function setModelSpacing(doc: Document, spacing: number): boolean {
  const { snapAndGrid = USUAL_SNAP_AND_GRID } = doc
  if (DISTANCES.every((group) => snapAndGrid.get(group) === spacing)) return false
  const distances = DISTANCES.map((group) => [group, spacing] as const)
  doc.snapAndGrid = new Map([...snapAndGrid, ...distances])
  return true
}
