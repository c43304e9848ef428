/**
 * VIEWPORT entities: the windows on the model that a layout shows on its paper. Their DXF records, the
 * way between paper and model points, their scales, and the boundaries that clip them.
 */
import { decodeU } from '../dxf/escapes.ts'
import type { Rec } from '../dxf/records.ts'
import { boxOrNull } from '../geometry/bounds.ts'
import { givesScale } from '../geometry/boxes.ts'
import { CLOSELY } from '../geometry/chords.ts'
import { insidePoly } from '../geometry/clip/clipPolygon.ts'
import { applyVec, DEG, rotation } from '../geometry/matrix.ts'
import { tessellate } from '../geometry/tessellate.ts'
import { plus } from '../geometry/vectors.ts'
import { mmPerUnit } from '../model/document.ts'
import { entityHead, makePolyline } from '../model/entities.ts'
import { CodedError } from '../model/errors.ts'
import { paperRects } from '../model/layouts.ts'
import type { Tx } from '../model/session.ts'
import { readSnapAndGrid, USUAL_SNAP_AND_GRID } from '../model/snapAndGrid.ts'
import type {
  Box,
  DisplayView,
  Entity,
  Layout,
  PageSetup,
  Pair,
  Point,
  PolylineEntity,
  ViewportEntity,
} from '../model/types.ts'

const VP_LOCKED = 0x4000
export const VP_CLIP = 0x10000
export const VP_OFF = 0x20000
const NEW_FLAGS = 0x8000

/** The layers frozen in a VIEWPORT are in one of these groups, depending on the program. */
const FROZEN = [331, 341]

/** What can clip a VIEWPORT. */
const CLIP_TYPES: ReadonlySet<string> = new Set(['LWPOLYLINE', 'CIRCLE', 'ELLIPSE', 'SPLINE'])

/** The N of "1:N" offered for VIEWPORTs. */
export const STANDARD_SCALES: readonly number[] = [
  1, 2, 5, 10, 20, 25, 50, 100, 200, 250, 500, 1000,
]

/**
 * What a VIEWPORT shows was extended data before there were groups for it: numbers in a fixed order, then the
 * names of the layers that are frozen in it.
 */
function oldView(rec: Rec): { groups: ReadonlyMap<number, number>; frozen: string[] } | null {
  const tags = rec.has(1001) ? rec.tags() : []
  const start = tags.findIndex(([code, value]) => code === 1000 && value.trim() === 'MVIEW')
  if (start < 0) return null
  const data = tags.slice(start + 1)
  const numbers = data.filter(([code]) => code >= 1010 && code < 1050)
  const [x, y, , , , , twist, height, centerX, centerY] = numbers.map(([, value]) => Number(value))
  const groups = new Map<number, number>([
    [12, centerX],
    [22, centerY],
    [17, x],
    [27, y],
    [45, height],
    [51, twist / DEG],
  ])
  const frozen = data.flatMap(([code, value]) => (code === 1003 ? [decodeU(value).trim()] : []))
  return { groups, frozen }
}

/** `layers` gives the name behind a layer handle as the file writes it. */
export function readViewport(rec: Rec, layers: ReadonlyMap<string, string>): ViewportEntity {
  const old = oldView(rec)
  const num = (code: number, usual = 0) => {
    const value = rec.has(code) ? rec.num(code, usual) : old?.groups.get(code)
    return Number.isFinite(value) ? Number(value) : usual
  }
  const twist = num(51) * DEG
  const target = { x: num(17), y: num(27) }
  const flags = rec.int(90)
  const status = rec.int(68)
  const head = entityHead('VIEWPORT', { layer: rec.name(8, '0'), color: rec.int(62, 256) })
  return Object.assign(head, {
    c: { x: rec.num(10), y: rec.num(20) },
    width: rec.num(40),
    height: rec.num(41),
    status,
    vpId: rec.int(69),
    viewCenter: plus(target, applyVec(rotation(-twist), { x: num(12), y: num(22) })),
    target,
    viewHeight: num(45, 1),
    twist,
    frozen: old?.frozen.length
      ? old.frozen
      : FROZEN.flatMap((code) => rec.all(code)).flatMap((handle) => layers.get(handle) ?? []),
    flags,
    // A status of 0 alone only says that the file was saved while another layout was in front. Older
    // files have no flags, and it means off.
    on: rec.has(90) ? !(flags & VP_OFF) : status !== 0,
    locked: (flags & VP_LOCKED) !== 0,
    clipHandle: (flags & VP_CLIP && rec.str(340)) || null,
    snapAndGrid: readSnapAndGrid((group, usual) => rec.num(group, usual)),
  })
}

/** The record's body; `clipHandle` is the handle written for the clip boundary. */
export function viewportTags(
  sheetWindow: ViewportEntity,
  layerHandle: (name: string) => string | null | undefined,
  clipHandle: string | null = null,
): Pair[] {
  const { c, target = { x: 0, y: 0 }, twist = 0 } = sheetWindow
  const { snapAndGrid = USUAL_SNAP_AND_GRID } = sheetWindow
  const set = (group: number): Pair => [group, snapAndGrid.get(group) ?? 0]
  const view = applyVec(rotation(twist), {
    x: sheetWindow.viewCenter.x - target.x,
    y: sheetWindow.viewCenter.y - target.y,
  })
  const flags = (sheetWindow.flags ?? NEW_FLAGS) & ~(VP_LOCKED | VP_OFF | VP_CLIP)
  const frozen: Pair[] = []
  for (const name of sheetWindow.frozen ?? []) {
    const handle = layerHandle(name)
    if (handle) frozen.push([331, handle])
  }
  return [
    [100, 'AcDbViewport'],
    [10, c.x],
    [20, c.y],
    [30, 0],
    [40, sheetWindow.width],
    [41, sheetWindow.height],
    [68, sheetWindow.on === false ? 0 : sheetWindow.status || 1],
    [69, sheetWindow.paper ? 1 : sheetWindow.vpId > 1 ? sheetWindow.vpId : 2],
    [12, view.x],
    [22, view.y],
    ...[13, 23, 14, 24, 15, 25].map(set),
    [16, 0],
    [26, 0],
    [36, 1],
    [17, target.x],
    [27, target.y],
    [37, 0],
    [42, 50],
    [43, 0],
    [44, 0],
    [45, sheetWindow.viewHeight],
    set(50),
    [51, twist / DEG],
    [72, 1000],
    ...frozen,
    [
      90,
      flags |
        (sheetWindow.locked ? VP_LOCKED : 0) |
        (sheetWindow.on === false ? VP_OFF : 0) |
        (clipHandle ? VP_CLIP : 0),
    ],
    ...(clipHandle ? [[340, clipHandle] as const] : []),
    [1, ''],
    [281, 0],
    [71, 1],
    [74, 0],
    [110, 0],
    [120, 0],
    [130, 0],
    [111, 1],
    [121, 0],
    [131, 0],
    [112, 0],
    [122, 1],
    [132, 0],
    [79, 0],
    [146, 0],
  ]
}

function viewportsOf(entities: readonly Entity[]): ViewportEntity[] {
  return entities.filter((entity) => entity.type === 'VIEWPORT')
}

/**
 * Marks the VIEWPORT that shows the paper itself and returns it. Its ID should be 1, but converted files
 * can number them otherwise, so one that views its own rectangle comes first. Where they have no numbers, it
 * is the first of its layout.
 */
export function markPaperViewport(entities: readonly Entity[]): ViewportEntity | null {
  const viewports = viewportsOf(entities)
  const selfViewing = viewports.filter(viewsItself)
  const first = (list: ViewportEntity[]) => list.find((sheetWindow) => sheetWindow.vpId === 1)
  const unnumbered = viewports.every(({ vpId }) => !vpId) ? viewports[0] : null
  const paper = first(selfViewing) ?? selfViewing[0] ?? first(viewports) ?? unnumbered ?? null
  for (const sheetWindow of viewports) sheetWindow.paper = sheetWindow === paper
  return paper
}

function viewsItself(sheetWindow: ViewportEntity): boolean {
  const tolerance = 1e-6 * Math.max(1, Math.abs(sheetWindow.height))
  const near = (a: number, b: number) => Math.abs(a - b) <= tolerance
  return (
    !sheetWindow.twist &&
    sheetWindow.height > 0 &&
    near(sheetWindow.viewHeight, sheetWindow.height) &&
    near(sheetWindow.viewCenter.x, sheetWindow.c.x) &&
    near(sheetWindow.viewCenter.y, sheetWindow.c.y)
  )
}

export function isPaperViewport(sheetWindow: ViewportEntity): boolean {
  return sheetWindow.paper ?? sheetWindow.vpId === 1
}

/**
 * The layout's view of its own paper, which nobody sees. Programs that don't find it, this one among them,
 * take a window for it that shows what lies at its own place.
 */
export function makePaperViewport(layout: Layout): ViewportEntity {
  const { minx, miny, maxx, maxy } = paperRects(layout).sheet
  const sheetWindow = makeViewport({ x: minx, y: miny }, { x: maxx, y: maxy }, null, 1)
  return {
    ...sheetWindow,
    viewCenter: { ...sheetWindow.c },
    viewHeight: sheetWindow.height,
    paper: true,
  }
}

/** Every window of a layout on the model, also those that are off. */
export function modelViewports(entities: readonly Entity[]): ViewportEntity[] {
  return viewportsOf(entities).filter((sheetWindow) => !isPaperViewport(sheetWindow))
}

/** A VIEWPORT between two paper corners that shows all of `fit`. */
export function makeViewport(a: Point, b: Point, fit: Box | null = null, vpId = 2): ViewportEntity {
  const width = Math.abs(b.x - a.x)
  const height = Math.abs(b.y - a.y)
  const [fitWidth, fitHeight] =
    fit && givesScale(fit) ? [fit.maxx - fit.minx, fit.maxy - fit.miny] : [width, height]
  return Object.assign(entityHead('VIEWPORT'), {
    c: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 },
    width,
    height,
    status: 1,
    vpId,
    viewCenter: fit
      ? { x: (fit.minx + fit.maxx) / 2, y: (fit.miny + fit.maxy) / 2 }
      : { x: 0, y: 0 },
    target: { x: 0, y: 0 },
    viewHeight: 1.05 * Math.max(fitHeight, (fitWidth * height) / (width || 1), 1e-9),
    twist: 0,
    frozen: [],
    flags: NEW_FLAGS,
    on: true,
    locked: false,
    clipHandle: null,
  })
}

/** Model units in one paper unit. */
export function viewportScale(sheetWindow: Pick<ViewportEntity, 'height' | 'viewHeight'>): number {
  // Damaged files have a view without a height.
  const shown =
    sheetWindow.viewHeight > 0 && sheetWindow.viewHeight < Infinity ? sheetWindow.viewHeight : 1
  return sheetWindow.height > 0 ? shown / sheetWindow.height : 1
}

/** Paper millimetres in one layout unit as VIEWPORT scales count them: without the plot scale. */
export function layoutMmPerUnit(plot: Pick<PageSetup, 'units'>): number {
  return plot.units === 0 ? 25.4 : 1
}

/** The $INSUNITS code of a layout's paper. */
export function sheetUnits(plot: Pick<PageSetup, 'units'>): number {
  return layoutMmPerUnit(plot) === 1 ? 4 : 1
}

/** The N of the printed 1:N. */
export function viewportPrintScale(
  sheetWindow: Pick<ViewportEntity, 'height' | 'viewHeight'>,
  plot: Pick<PageSetup, 'units'>,
  units: number,
): number {
  return (viewportScale(sheetWindow) * mmPerUnit(units)) / layoutMmPerUnit(plot)
}

/** In drawings, no text on paper is smaller in millimetres, or larger in inches. */
const SMALLEST_MM = 1

/**
 * How much larger than on paper a text must be in the model. Whether its height on paper is in inches or in
 * millimetres shows in the height itself: the units that drawings and layouts name are often wrong.
 */
export function paperSizeScale(
  sheetWindow: Pick<ViewportEntity, 'height' | 'viewHeight'>,
  plot: Pick<PageSetup, 'units'>,
  textHeight: number,
): number {
  const mmPerSize = textHeight < SMALLEST_MM ? 25.4 : 1
  return (viewportScale(sheetWindow) * mmPerSize) / layoutMmPerUnit(plot)
}

export function viewHeightForScale(
  sheetWindow: Pick<ViewportEntity, 'height'>,
  scale: number,
  plot: Pick<PageSetup, 'units'>,
  units: number,
): number {
  return (sheetWindow.height * scale * layoutMmPerUnit(plot)) / mmPerUnit(units)
}

export function paperToModel(sheetWindow: ViewportEntity, p: Point): Point {
  const scale = viewportScale(sheetWindow)
  const onPaper = { x: (p.x - sheetWindow.c.x) * scale, y: (p.y - sheetWindow.c.y) * scale }
  return plus(sheetWindow.viewCenter, applyVec(rotation(-(sheetWindow.twist || 0)), onPaper))
}

/** The view of the model that a view of the paper gives through the VIEWPORT, untwisted. */
export function modelViewThrough<View extends DisplayView>(
  paper: View,
  sheetWindow: ViewportEntity,
): View {
  const centre = paperToModel(sheetWindow, { x: paper.cx, y: paper.cy })
  return { ...paper, cx: centre.x, cy: centre.y, zoom: paper.zoom / viewportScale(sheetWindow) }
}

/** What the VIEWPORT must show for the model to appear as in `model`. */
export function viewportFromModelView(
  paper: DisplayView,
  sheetWindow: ViewportEntity,
  model: DisplayView,
): Pick<ViewportEntity, 'viewHeight' | 'viewCenter'> {
  const scale = paper.zoom / model.zoom
  return {
    viewHeight: scale * sheetWindow.height,
    viewCenter: {
      x: model.cx + (sheetWindow.c.x - paper.cx) * scale,
      y: model.cy + (sheetWindow.c.y - paper.cy) * scale,
    },
  }
}

export function viewportClipEntity(
  sheetWindow: ViewportEntity,
  entities: readonly Entity[],
): Entity | null {
  if (!sheetWindow.clipId) return null
  const boundary = entities.find((entity) => entity.id === sheetWindow.clipId)
  return boundary && CLIP_TYPES.has(boundary.type) ? boundary : null
}

/** The clip boundary in paper points; null for a rectangular VIEWPORT. */
export function viewportClipRing(
  sheetWindow: ViewportEntity,
  entities: readonly Entity[],
): Point[] | null {
  const boundary = viewportClipEntity(sheetWindow, entities)
  const ring = boundary && tessellate(boundary, null, CLOSELY)[0]
  return ring && ring.length >= 3 ? ring : null
}

/** The ids of what clips VIEWPORTs: whoever makes something else of it would uncover the rest of the model. */
export function clipBoundaryIds(entities: readonly Entity[]): ReadonlySet<number> {
  return new Set(viewportsOf(entities).flatMap(({ clipId }) => clipId ?? []))
}

/** The ids with those of clip boundaries and their VIEWPORTs, which are always edited together. */
export function withClipPartners(entities: readonly Entity[], ids: Iterable<number>): Set<number> {
  const widened = new Set(ids)
  const clipped = viewportsOf(entities).filter((sheetWindow) => sheetWindow.clipId)
  const pairs = clipped.filter((sheetWindow) => viewportClipEntity(sheetWindow, entities))
  for (const sheetWindow of pairs) if (widened.has(sheetWindow.id)) widened.add(sheetWindow.clipId!)
  for (const sheetWindow of pairs) if (widened.has(sheetWindow.clipId!)) widened.add(sheetWindow.id)
  return widened
}

/** Links each copied VIEWPORT to the copy of its boundary, given the [source, copy] pairs of one copy. */
export function relinkClipCopies(
  pairs: readonly (readonly [source: Entity, copy: Entity])[],
): void {
  const clipped = pairs.filter(([source]) => source.type === 'VIEWPORT' && source.clipId)
  if (!clipped.length) return
  const copies = new Map(pairs.map(([source, copy]) => [source.id, copy.id]))
  for (const [source, copy] of clipped as [ViewportEntity, ViewportEntity][]) {
    const boundary = copies.get(source.clipId!)
    if (boundary) copy.clipId = boundary
    else delete copy.clipId
  }
}

/** Gives the VIEWPORT the box of its boundary; what it shows stays where it is on the paper. */
export function fitViewportToBoundary(
  sheetWindow: ViewportEntity,
  boundary: Entity,
): ViewportEntity {
  const box = boxOrNull(boundary)
  if (!box) return sheetWindow
  const scale = viewportScale(sheetWindow)
  const centre = { x: (box.minx + box.maxx) / 2, y: (box.miny + box.maxy) / 2 }
  sheetWindow.viewCenter = paperToModel(sheetWindow, centre)
  sheetWindow.c = centre
  sheetWindow.width = box.maxx - box.minx
  sheetWindow.height = box.maxy - box.miny
  sheetWindow.viewHeight = scale * sheetWindow.height
  return sheetWindow
}

/**
 * VIEWPORTs follow the boundaries that were changed, or the part beyond their old box would stay empty. Throws where
 * one would lose its boundary: it would show the rest of the model.
 */
export function followBoundaries(tx: Tx): void {
  const { doc, ids } = tx
  if (!doc.layout) return
  for (const sheetWindow of viewportsOf(doc.entities)) {
    if (!sheetWindow.clipId || !ids.has(sheetWindow.clipId) || ids.has(sheetWindow.id)) continue
    const boundary = viewportClipEntity(sheetWindow, doc.entities)
    if (!boundary) throw new CodedError('it clips a viewport', 'CLIPS')
    tx.replace(fitViewportToBoundary({ ...sheetWindow }, boundary))
  }
}

/** A boundary for the VIEWPORT through the points of `ring`. */
export function viewportBoundary(
  sheetWindow: ViewportEntity,
  ring: readonly Point[],
): PolylineEntity {
  const { layer, color, linetype, lineweight } = sheetWindow
  const corners = ring.map(({ x, y }) => ({ x, y }))
  return makePolyline(corners, true, { layer, color, linetype, lineweight })
}

/** The topmost window on the model that holds the paper point. */
export function viewportAt(entities: readonly Entity[], p: Point): ViewportEntity | null {
  for (let i = entities.length - 1; i >= 0; i--) {
    const sheetWindow = entities[i]
    if (sheetWindow.type !== 'VIEWPORT' || isPaperViewport(sheetWindow) || sheetWindow.on === false)
      continue
    if (!(sheetWindow.width > 0 && sheetWindow.height > 0)) continue
    if (viewportHolds(sheetWindow, p, entities)) return sheetWindow
  }
  return null
}

/** Whether the paper point lies in the frame of the VIEWPORT and, where it has one, in its clip boundary. */
export function viewportHolds(
  sheetWindow: ViewportEntity,
  p: Point,
  entities: readonly Entity[],
): boolean {
  const { c, width, height } = sheetWindow
  if (Math.abs(p.x - c.x) > width / 2 || Math.abs(p.y - c.y) > height / 2) return false
  const ring = viewportClipRing(sheetWindow, entities)
  return !ring || insidePoly(p.x, p.y, ring)
}
