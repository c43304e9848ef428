/** Where IMAGEs and WIPEOUTs lie: their corners, what they are clipped to, and moved copies. */
import { deepCopy } from '../../model/document.ts'
import type { Matrix, Point, RasterFrame } from '../../model/types.ts'

/** Lower left, lower right, upper right, upper left. */
export function imageCorners({ p, u, v, size }: Omit<RasterFrame, 'clip'>): Point[] {
  const width = { x: u.x * size.x, y: u.y * size.x }
  const height = { x: v.x * size.y, y: v.y * size.y }
  return [
    { x: p.x, y: p.y },
    { x: p.x + width.x, y: p.y + width.y },
    { x: p.x + width.x + height.x, y: p.y + width.y + height.y },
    { x: p.x + height.x, y: p.y + height.y },
  ]
}

/** The clip boundary in drawing units, as an open ring; null when there is none. */
export function imageClipWorld({ p, u, v, size, clip }: RasterFrame): Point[] | null {
  const { pts } = clip
  if (pts.length < 2) return null
  const [a, b] = pts
  const ring = pts.length === 2 ? [a, { x: b.x, y: a.y }, b, { x: a.x, y: b.y }] : pts
  return ring.map(({ x, y }) => {
    const right = x + 0.5
    const up = size.y - y - 0.5
    return { x: p.x + u.x * right + v.x * up, y: p.y + u.y * right + v.y * up }
  })
}

/** What a WIPEOUT masks: its clip area whenever it has one, on or off. */
export function wipeoutRing(frame: RasterFrame): Point[] {
  return imageClipWorld(frame) ?? imageCorners(frame)
}

/** A moved copy. The clip stays: it is in pixels and follows the picture. */
export function transformImage<Image extends RasterFrame>(image: Image, m: Matrix): Image {
  const [a, b, c, d, e, f] = m
  const turned = ({ x, y }: Point): Point => ({ x: a * x + c * y, y: b * x + d * y })
  const copy = deepCopy(image)
  const p = turned(image.p)
  copy.p = { x: p.x + e, y: p.y + f }
  copy.u = turned(image.u)
  copy.v = turned(image.v)
  return copy
}
