/**
 * Drawing in batches forgets the order of items; the one order it must not break is that of wipeouts, pictures
 * and fills, which hide what came before and nothing that comes after. Levels keep it: each of them is drawn
 * later than everything earlier that it may cover, and what comes later at its place is drawn later than it.
 */
import type { Steps } from '../../model/steps.ts'
import { hides, PAGE_SIZE, Row } from '../itemTable.ts'
import type { Scene } from '../scene.ts'

const CELLS = 64
const TICK = 1024

/** On each level, wipeouts are drawn first, then pictures, then fills, then the rest. */
const PHASES = 4
const phaseOf = new Uint8Array(16).fill(3)
phaseOf[Row.wipeout] = 0
phaseOf[Row.image] = 1
phaseOf[Row.fill] = phaseOf[Row.pattern] = 2

/** Notes every item's level in the scene's table and returns the highest; once for each version. */
export function* coverLevels(scene: Scene): Steps<number> {
  const { bbox, doc, version, table } = scene
  if (!bbox || !scene.covers) return 0
  if (scene.levels.version === version) return scene.levels.highest
  const columnWidth = (bbox.maxx - bbox.minx) / CELLS || 1
  const rowHeight = (bbox.maxy - bbox.miny) / CELLS || 1
  // When the last item of each cell is drawn, and the last that hides others: counted in phases.
  const drawn = new Int32Array(CELLS * CELLS).fill(-1)
  const hidden = new Int32Array(CELLS * CELLS).fill(-1)
  let highest = 0
  for (const { rows, boxes, levels } of table.pages) {
    for (let at = 0; at < PAGE_SIZE; at++) {
      if (at % TICK === 0) yield
      const row = rows[at]
      if (row === Row.none) continue
      const x0 = cellOf((boxes[4 * at] - bbox.minx) / columnWidth)
      const y0 = cellOf((boxes[4 * at + 1] - bbox.miny) / rowHeight)
      const x1 = cellOf((boxes[4 * at + 2] - bbox.minx) / columnWidth)
      const y1 = cellOf((boxes[4 * at + 3] - bbox.miny) / rowHeight)
      // A compare drawing has all that changed last: it lies on what didn't, and must not hide it.
      const isCover = doc.isCompare ? row === Row.wipeout : hides(row)
      const below = isCover ? drawn : hidden
      let last = -1
      for (let y = y0; y <= y1; y++) {
        for (let cell = y * CELLS + x0; cell <= y * CELLS + x1; cell++) {
          if (below[cell] > last) last = below[cell]
        }
      }
      const phase = phaseOf[row]
      const level = Math.max(0, Math.ceil((last - phase) / PHASES))
      const now = level * PHASES + phase
      for (let y = y0; y <= y1; y++) {
        for (let cell = y * CELLS + x0; cell <= y * CELLS + x1; cell++) {
          if (drawn[cell] < now) drawn[cell] = now
          if (isCover && hidden[cell] < now) hidden[cell] = now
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
