/**
 * Drawing in batches forgets the order of items; the one order it must not break is that of wipeouts,
 * which hide what came before and nothing that comes after. Levels keep it: each wipeout lies a level
 * above everything earlier that it may cover, and what comes later at its place lies on that level.
 */
import type { Steps } from '../../model/steps.ts'
import { PAGE_SIZE, Row } from '../itemTable.ts'
import type { Scene } from '../scene.ts'

const CELLS = 64
const TICK = 1024

/** Notes every item's level in the scene's table and returns the highest; once for each version. */
export function* wipeoutLevels(scene: Scene): Steps<number> {
  const { bbox, version, table } = scene
  if (!bbox || !scene.wipeouts) return 0
  if (scene.levels.version === version) return scene.levels.highest
  const columnWidth = (bbox.maxx - bbox.minx) / CELLS || 1
  const rowHeight = (bbox.maxy - bbox.miny) / CELLS || 1
  const drawn = new Int32Array(CELLS * CELLS).fill(-1)
  const hidden = new Int32Array(CELLS * CELLS)
  let highest = 0
  for (const { rows, boxes, levels } of table.pages) {
    for (let at = 0; at < PAGE_SIZE; at++) {
      if (at % TICK === 0) yield
      if (rows[at] === Row.none) continue
      const x0 = cellOf((boxes[4 * at] - bbox.minx) / columnWidth)
      const y0 = cellOf((boxes[4 * at + 1] - bbox.miny) / rowHeight)
      const x1 = cellOf((boxes[4 * at + 2] - bbox.minx) / columnWidth)
      const y1 = cellOf((boxes[4 * at + 3] - bbox.miny) / rowHeight)
      const hides = rows[at] === Row.wipeout
      const below = hides ? drawn : hidden
      const own = hides ? hidden : drawn
      let level = 0
      for (let y = y0; y <= y1; y++) {
        for (let cell = y * CELLS + x0; cell <= y * CELLS + x1; cell++) {
          const least = hides ? below[cell] + 1 : below[cell]
          if (least > level) level = least
        }
      }
      for (let y = y0; y <= y1; y++) {
        for (let cell = y * CELLS + x0; cell <= y * CELLS + x1; cell++) {
          if (own[cell] < level) own[cell] = level
        }
      }
      levels[at] = level
      if (level > highest) highest = level
    }
  }
  scene.levels = { version, highest }
  return highest
}

function cellOf(position: number): number {
  return position > 0 ? Math.min(CELLS - 1, Math.floor(position)) : 0
}
