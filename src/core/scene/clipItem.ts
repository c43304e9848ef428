/**
 * The clip boundary of an INSERT, applied to whatever the INSERT shows: outlines are cut, text and
 * points stay or go as a whole. The scene, pictures of it, picking and snapping all see the cut result.
 */
import { clipFillOps, clipPathOps, opsBox } from '../geometry/clip/clipOutlines.ts'
import {
  area2,
  clipRingConvex,
  isWithin,
  keepsPoint,
  partsOf,
  type WorldClip,
} from '../geometry/clip/clipPolygon.ts'
import { cornersOf } from '../geometry/matrix.ts'
import { OP_L, OP_M } from '../geometry/outlines/pathOps.ts'
import type { Box, Point } from '../model/types.ts'
import type {
  FillItem,
  HatchItem,
  ImageItem,
  PathItem,
  SceneItem,
  WipeoutItem,
} from './sceneItems.ts'

/** Cutting leaves so much of an area that is hidden altogether. */
const ROUNDING = 1e-9

/** Cuts an endless line to a box; passed in, because that module cuts with this one. */
export type InfiniteClipper = (
  p: Point,
  dir: Point,
  ray: boolean,
  box: Box,
) => [Point, Point] | null

/** What a clip leaves of an item: the item itself, a cut copy, or null. */
export function clipItem(
  item: SceneItem,
  clip: WorldClip,
  clipInfinite: InfiniteClipper,
): SceneItem | null {
  switch (item.kind) {
    case 'text':
    case 'point':
      return keepsPoint(clip, item.p.x, item.p.y) ? item : null
    case 'clipFrame':
      return item
    case 'image':
      return clipImage(item, clip)
    case 'fill':
    case 'hatch':
    case 'wipeout':
      return clipFill(item, clip)
    case 'path': {
      const { strokeText } = item
      if (strokeText) return keepsPoint(clip, strokeText.p.x, strokeText.p.y) ? item : null
      return item.inf ? clipEndless(item, clip, clipInfinite) : clipPath(item, clip)
    }
  }
}

function clipEndless(
  item: PathItem,
  clip: WorldClip,
  clipInfinite: InfiniteClipper,
): PathItem | null {
  const { inf, ...rest } = item
  if (!inf || clip.inverted) return item
  const ends = clipInfinite(inf.p, inf.dir, inf.ray, clip.box)
  if (!ends) return null
  const [a, b] = ends
  const ops = [OP_M, a.x, a.y, OP_L, b.x, b.y]
  return clipPath({ ...rest, ops, bbox: opsBox(ops) }, clip)
}

function clipPath(item: PathItem, clip: WorldClip): PathItem | null {
  if (item.bbox && isApart(item.bbox, clip)) return clip.inverted ? item : null
  const { ops, cut } = clipPathOps(item.ops, clip)
  if (!cut) return item
  if (!ops.length) return null
  return { ...item, ops, bbox: opsBox(ops) }
}

function clipFill(item: FillItem | HatchItem | WipeoutItem, clip: WorldClip): SceneItem | null {
  const { bbox } = item
  if (bbox) {
    if (isApart(bbox, clip)) return clip.inverted ? item : null
    if (clip.convex && cornersOf(bbox).every(({ x, y }) => isWithin(clip, x, y))) {
      return clip.inverted ? null : item
    }
  }
  const ops = clipFillOps(item.ops, clip)
  if (!ops.length) return null
  const copy = { ...item, ops, bbox: opsBox(ops) }
  delete copy._loops
  delete copy._ccw
  return copy
}

/** An image is cut by the polygon it is shown through. */
function clipImage(item: ImageItem, clip: WorldClip): ImageItem | null {
  const { ops, image } = item
  const own = image.clipPts && image.clipPts.length >= 3 ? image.clipPts : null
  let clipPts = own ? ringThrough(own, clip) : clip.poly
  if (clip.inverted) {
    const shown = own ?? [1, 4, 7, 10].map((i) => ({ x: ops[i], y: ops[i + 1] }))
    const hidden = ringThrough(shown, clip).reverse()
    if (!hidden.length) return item
    clipPts = [...shown, shown[0], ...hidden, hidden[0]]
    if (Math.abs(area2(clipPts)) <= ROUNDING * Math.abs(area2(shown))) return null
  }
  return clipPts.length ? { ...item, image: { ...image, clipPts } } : null
}

/**
 * The part of a ring inside the boundary, as one ring. Pieces that lie apart are joined by lines there
 * and back, which enclose nothing.
 */
function ringThrough(ring: readonly Point[], clip: WorldClip): Point[] {
  const pieces = partsOf(clip).map((part) => clipRingConvex(ring, part))
  const [first, ...others] = pieces.filter((piece) => piece.length)
  if (!first || !others.length) return first ?? []
  const joined = [...first, first[0]]
  for (const piece of others) joined.push(...piece, piece[0], first[0])
  return joined
}

function isApart(box: Box, { box: boundary, tol }: WorldClip): boolean {
  return (
    box.maxx < boundary.minx - tol ||
    box.minx > boundary.maxx + tol ||
    box.maxy < boundary.miny - tol ||
    box.miny > boundary.maxy + tol
  )
}
