/** Where the pixels of a picture lie in the drawing, and how strongly they show. */
import type { Matrix } from '../../model/types.ts'
import type { SceneImage } from '../sceneItems.ts'

/** From pixels, counted from the top left corner, x to the right and y down, to the drawing. */
export function pictureMatrix({ p, u, v, size }: SceneImage): Matrix {
  return [u.x, u.y, -v.x, -v.y, p.x + v.x * size.y, p.y + v.y * size.y]
}

export function pictureOpacity({ fade = 0 }: SceneImage): number {
  return Math.min(1, Math.max(0, 1 - fade / 100))
}
