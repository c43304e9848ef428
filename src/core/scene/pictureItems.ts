/** Raster pictures, embedded objects and wipeouts as scene items, with labels for what can't be shown. */
import { OP_L, OP_M } from '../geometry/outlines/pathOps.ts'
import { type Placement, pen } from '../geometry/outlines/pen.ts'
import { imageClipWorld, imageCorners, wipeoutRing } from '../geometry/parts/rasters.ts'
import { makeText } from '../model/entities.ts'
import type {
  ImageEntity,
  OleFrameEntity,
  Point,
  RasterFrame,
  TextEntity,
  WipeoutEntity,
} from '../model/types.ts'
import { olePreviewOf } from '../objects/oleFrame.ts'
import { type ItemSink, type PathItem, pathItem, type ResolvedStyle } from './sceneItems.ts'
import { restyled } from './styles.ts'

/** Takes the text that names what is missing, placed in world coordinates. */
export type LabelWriter = (label: TextEntity, style: ResolvedStyle) => void

/** How what is missing is drawn. */
export function missingStyle(layerName: string): ResolvedStyle {
  return {
    color: { rgb: [255, 0, 0], auto: false },
    lw: -3,
    lt: 'CONTINUOUS',
    lts: 1,
    layerName,
  }
}

/**
 * Traces the corners with the pen shared by the whole module, so begin() has to come first, and
 * ops and box are read straight after the ring.
 */
function framePath(corners: readonly Point[], style: ResolvedStyle): PathItem {
  pen.begin().ring(corners)
  return pathItem(pen.ops, style, pen.box)
}

/** A label just inside the fourth corner, along the first edge. */
function labelIn(corners: readonly Point[], height: number, text: string): TextEntity {
  const [first, second, , fourth] = corners
  // An edge without length gives 0 and is replaced by 1, so the divisions below stay finite; the
  // offset along that edge is then 0 anyway.
  const width = Math.hypot(second.x - first.x, second.y - first.y) || 1
  const side = Math.hypot(first.x - fourth.x, first.y - fourth.y) || 1
  // Half a text height along the first edge and 1.2 heights back towards the first corner, as
  // fractions of the edges. With corners (0,0), (100,0), (100,50), (0,50) and height 2 the text
  // starts at (1, 47.6).
  const along = (0.5 * height) / width
  const inward = (1.2 * height) / side
  return makeText(
    {
      x: fourth.x + (second.x - first.x) * along + (first.x - fourth.x) * inward,
      y: fourth.y + (second.y - first.y) * along + (first.y - fourth.y) * inward,
    },
    height,
    text,
    { rot: (Math.atan2(second.y - first.y, second.x - first.x) * 180) / Math.PI },
  )
}

function sides([first, second, , fourth]: readonly Point[]): [number, number] {
  return [
    Math.hypot(second.x - first.x, second.y - first.y),
    Math.hypot(fourth.x - first.x, fourth.y - first.y),
  ]
}

/**
 * Only p is placed as a point; u and v go through as vectors. Size and clip stay untouched,
 * because the scale is carried by u and v.
 */
function placedFrame(e: RasterFrame, place: Placement): RasterFrame {
  return {
    p: place.point(e.p),
    u: place.vector(e.u),
    v: place.vector(e.v),
    size: e.size,
    clip: e.clip,
  }
}

/**
 * Pushes one image item if the document has the file loaded, otherwise a red outline and a label
 * with the file's name.
 */
export function emitImage(
  sink: ItemSink,
  e: ImageEntity,
  place: Placement,
  style: ResolvedStyle,
  rootId: number,
  writeLabel: LabelWriter,
): void {
  const frame = placedFrame(e, place)
  const corners = imageCorners(frame)
  if (sink.doc.images?.get(e.path)?.status === 'loaded') {
    const { ops, bbox } = framePath(corners, style)
    const clipPts = frame.clip?.on ? imageClipWorld(frame) : null
    const image = { ...frame, fade: e.fade, path: e.path, clipPts }
    sink.push({ kind: 'image', ops, style, bbox, id: 0, pos: 0, image }, rootId)
    return
  }
  const red = missingStyle(style.layerName)
  sink.push(framePath(corners, red), rootId)
  // Cuts after the last slash of either kind. Without one, -1 + 1 = 0 keeps the whole path; a path
  // that ends in one leaves nothing, and 'IMAGE' is written instead.
  const name = e.path.slice(Math.max(e.path.lastIndexOf('/'), e.path.lastIndexOf('\\')) + 1)
  // Two hundredths of the shorter side, so 400 by 100 gives 2. The lower limit keeps the height
  // above zero for a picture squashed flat.
  const height = Math.max(0.02 * Math.min(...sides(corners)), 1e-9)
  writeLabel(labelIn(corners, height, name || 'IMAGE'), red)
}

export function emitOleFrame(
  sink: ItemSink,
  e: OleFrameEntity,
  place: Placement,
  style: ResolvedStyle,
  rootId: number,
  writeLabel: LabelWriter,
): void {
  // Goes from fractions of the rectangle p1 to p2 to world coordinates. Interpolating before
  // placing lets a turned or mirrored block carry the corners along.
  const at = (fx: number, fy: number): Point =>
    place.point({ x: e.p1.x + (e.p2.x - e.p1.x) * fx, y: e.p1.y + (e.p2.y - e.p1.y) * fy })
  const corners = [at(0, 0), at(1, 0), at(1, 1), at(0, 1)]
  const frame = framePath(corners, style)
  const preview = olePreviewOf(e)
  if (!('error' in preview)) {
    const { width, height, box } = preview
    const p = at(box[0], box[3])
    const right = at(box[2], box[3])
    const top = at(box[0], box[1])
    // u and v are one step of the preview: an edge 50 long with a width of 200 gives a u of length
    // 0.25.
    const image = {
      p,
      u: { x: (right.x - p.x) / width, y: (right.y - p.y) / width },
      v: { x: (top.x - p.x) / height, y: (top.y - p.y) / height },
      size: { x: width, y: height },
      ole: preview,
    }
    const { ops, bbox } = frame
    // The ops are copied because the frame pushed next keeps its own array.
    sink.push({ kind: 'image', ops: [...ops], style, bbox, id: 0, pos: 0, image }, rootId)
    sink.push({ ...frame, oleFrame: true }, rootId)
    return
  }
  sink.push(frame, rootId)
  const [a, b, c, d] = corners
  const cross = [OP_M, a.x, a.y, OP_L, c.x, c.y, OP_M, b.x, b.y, OP_L, d.x, d.y]
  // A missing alpha counts as 1; 0.5 becomes 0.2.
  const faint = restyled(style, { alpha: (style.alpha ?? 1) * 0.4 })
  sink.push(pathItem(cross, faint, frame.bbox), rootId)
  const [width, height] = sides(corners)
  if (width > 0 && height > 0) {
    const size = Math.min(0.1 * Math.min(width, height), (0.8 / 6) * width)
    writeLabel(labelIn(corners, size, 'OLE object'), style)
  }
}

export function emitWipeout(
  sink: ItemSink,
  e: WipeoutEntity,
  place: Placement,
  style: ResolvedStyle,
  rootId: number,
): void {
  const ring = wipeoutRing(placedFrame(e, place))
  if (ring.length < 3) return
  const { ops, bbox } = framePath(ring, style)
  sink.push({ kind: 'wipeout', ops, style, bbox, id: 0, pos: 0 }, rootId)
  // A header without a value counts as 1, a plain frame. With 0 only the cover is pushed, with 2
  // the frame is marked like that of an embedded object.
  const shown = sink.doc.header.wipeoutFrame ?? 1
  if (shown === 0) return
  const frame = pathItem(ops, style, bbox)
  if (shown === 2) frame.oleFrame = true
  sink.push(frame, rootId)
}
