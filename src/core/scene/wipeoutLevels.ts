/**
 * Drawing in batches forgets the order of items; the one order it must not break is that of wipeouts,
 * which hide what came before and nothing that comes after. Levels keep it: each wipeout lies a level
 * above everything earlier that it may cover, and what comes later at its place lies on that level.
 */
import type { Steps } from '../model/steps.ts'
import type { Box } from '../model/types.ts'
import type { Scene } from './scene.ts'

const CELLS = 64
const TICK = 1024

/** Gives every item its level and returns the highest; worked out once for each version of a scene. */
export function* wipeoutLevels(scene: Scene): Steps<number> {
  const { bbox, version } = scene
  if (!bbox || !scene.wipeouts) return 0
  if (scene._levels?.version === version) return scene._levels.highest
  const columnWidth = (bbox.maxx - bbox.minx) / CELLS || 1
  const rowHeight = (bbox.maxy - bbox.miny) / CELLS || 1
  const drawn = new Int32Array(CELLS * CELLS).fill(-1)
  const hidden = new Int32Array(CELLS * CELLS)
  let highest = 0
  let work = 0
  for (const item of scene.items) {
    const box: Box = item.bbox ?? bbox
    const x0 = cellOf((box.minx - bbox.minx) / columnWidth)
    const x1 = cellOf((box.maxx - bbox.minx) / columnWidth)
    const y0 = cellOf((box.miny - bbox.miny) / rowHeight)
    const y1 = cellOf((box.maxy - bbox.miny) / rowHeight)
    const hides = item.kind === 'wipeout'
    const below = hides ? drawn : hidden
    const own = hides ? hidden : drawn
    let level = 0
    for (let y = y0; y <= y1; y++) {
      for (let x = x0; x <= x1; x++) {
        level = Math.max(level, below[y * CELLS + x] + (hides ? 1 : 0))
      }
    }
    for (let y = y0; y <= y1; y++) {
      for (let x = x0; x <= x1; x++) {
        const cell = y * CELLS + x
        if (own[cell] < level) own[cell] = level
      }
    }
    item.wl = level
    if (level > highest) highest = level
    if (++work % TICK === 0) yield
  }
  scene._levels = { version, highest }
  return highest
}

function cellOf(position: number): number {
  return position > 0 ? Math.min(CELLS - 1, Math.floor(position)) : 0
}
