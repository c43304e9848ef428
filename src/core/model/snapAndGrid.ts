/**
 * How snap and grid of the model and of the windows on a sheet are set, by the groups that say so in a file: for
 * other programs, since GRID and SNAP go by settings of this one. It stays as it was read.
 */
import type { SnapAndGrid } from './types.ts'

/**
 * The base point, the distances of snap and grid, the angle; whether snap and grid are on, the style and the plane of
 * the snap.
 */
export const USUAL_SNAP_AND_GRID: SnapAndGrid = new Map([
  [13, 0],
  [23, 0],
  [14, 10],
  [24, 10],
  [15, 10],
  [25, 10],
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
