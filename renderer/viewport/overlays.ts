/**
 * What is drawn over the drawing in every frame and belongs to the work on it: grips, the selection
 * rectangle, snap and tracking marks, the crosshair. All in pixels of the canvas.
 */
import { widened } from '../../src/core/geometry/boxes.ts'
import type { DisplayView, Entity, Point } from '../../src/core/model/types.ts'
import { type GripPick, gripAt, gripCount, visitGrips } from '../../src/core/pick/grips.ts'
import { type GlyphItem, OSNAP_LABEL, snapGlyph } from '../../src/core/pick/snapModes.ts'
import type { SnapResult } from '../../src/core/pick/snaps.ts'
import { type ExtensionPath, trackLabel } from '../../src/core/pick/tracking.ts'
import { screenAngle, visibleWorldBox } from '../../src/core/scene/displayView.ts'
import type { Viewport } from './viewport.ts'

/** With more objects selected no grips are shown. */
export const GRIP_OBJECTS = 300
/** Of more grips than this, those that would lie on one another are drawn once. */
const MANY_GRIPS = 2000
const GRIP_SIZE = 8
const GRIP_COLOURS = { normal: '#2d7dff', hover: '#ff6ec7', hot: '#ff2020' }
/** How far tracking lines go on beyond the marker. */
const BEYOND_PX = 2000

const ON_DARK = {
  ink: '#ffd400',
  cross: 'rgba(255,255,255,0.55)',
  tip: 'rgba(40,44,52,0.92)',
  tipText: '#e6e6e6',
}
const ON_LIGHT: typeof ON_DARK = {
  ink: '#b35c00',
  cross: 'rgba(0,0,0,0.6)',
  tip: 'rgba(255,255,225,0.95)',
  tipText: '#222',
}

/**
 * The result is shared by all callers and must not be altered.
 */
export function overlayColours(isDark: boolean): typeof ON_DARK {
  return isDark ? ON_DARK : ON_LIGHT
}

/** Adds a glyph to a new path, `r` pixels from its centre to its sides. */
export function glyphPath(
  ctx: CanvasRenderingContext2D,
  glyph: readonly GlyphItem[],
  x: number,
  y: number,
  r: number,
): void {
  ctx.beginPath()
  for (const item of glyph) {
    if ('r' in item) {
      // Starts at the circle's rightmost point, where the arc begins; without this a line would
      // join it to the item before.
      ctx.moveTo(x + item.r * r, y)
      ctx.arc(x, y, item.r * r, 0, 2 * Math.PI)
      ctx.closePath()
      continue
    }
    const [first, ...rest] = item.points
    // Points are in shares of `r`, and their y is not turned over: a positive one lies below the
    // centre.
    ctx.moveTo(x + first.x * r, y + first.y * r)
    for (const p of rest) ctx.lineTo(x + p.x * r, y + p.y * r)
    if (item.closed) ctx.closePath()
  }
}

/**
 * Paints from back to front: the overlays, grips and preview, then the selection rectangle,
 * tracking points, one marker and the pointer. The canvas state is set first because the picture
 * below may have been drawn in device pixels.
 */
export function drawOverlays(vp: Viewport): void {
  const { ctx, dpr, view } = vp
  ctx.setTransform(dpr, 0, 0, dpr, 0, 0)
  ctx.globalAlpha = 1
  ctx.setLineDash([])
  for (const paint of [...vp.overlays, () => drawGrips(vp), vp.preview]) {
    // Each painter gets its own saved state, so that dashes, colours or a transform it sets don't
    // reach the next.
    ctx.save()
    paint?.(ctx, view, vp)
    ctx.restore()
  }
  ctx.save()
  drawRubber(vp)
  drawTrackingPoints(vp)
  // At most one marker is shown, and a snap goes before the grid.
  if (vp.snapMarker) drawSnapMarker(vp, vp.snapMarker)
  else if (vp.gridMarker) drawGridMarker(vp, vp.gridMarker)
  drawPointer(vp)
  ctx.restore()
}

type ShownGrip = Point & Pick<GripPick, 'id' | 'i'>

/** By their places on the canvas, where they stay for as long as the view and the objects do. */
const shownGrips = new WeakMap<
  Viewport,
  { view: DisplayView; entities: readonly Entity[]; grips: readonly ShownGrip[] }
>()

function gripsInView(vp: Viewport, entities: readonly Entity[]): readonly ShownGrip[] {
  const { view } = vp
  const known = shownGrips.get(vp)
  const isSame = known?.view === view && known.entities.length === entities.length
  // Compares by identity: the kept places hold only while the view and each entity, in the same
  // order, are the same objects. A change of either has to bring a new object to be noticed here.
  if (isSame && entities.every((entity, at) => entity === known.entities[at])) return known.grips

  const grips: ShownGrip[] = []
  const count = entities.reduce((sum, entity) => sum + gripCount(entity), 0)
  const covered = count > MANY_GRIPS ? new Set<number>() : null
  // Half a grip in drawing units, which is 2 at zoom 2. It is 0 while the grips are few, so none
  // are thinned out then.
  const apart = covered ? GRIP_SIZE / 2 / view.zoom : 0
  // Widened by the size of one grip, so that those whose centre lies just outside the view are
  // still visited.
  const reach = widened(visibleWorldBox(view), GRIP_SIZE / view.zoom)
  for (const entity of entities) {
    const { id } = entity
    const show = (grip: Point, i: number): false => {
      const { x, y } = vp.toScreen(grip)
      // Written as a negation so that a place that is not a number is dropped too.
      if (!(x > -5 && y > -5 && x < view.width + 5 && y < view.height + 5)) return false
      if (covered) {
        // Numbers the cells of a grid as wide as a grip, row by row. At x 20 and y 17 in a view
        // 800 wide this is 2 + 2 * 800 = 1602; the first grip in a cell takes it and later ones
        // are left out.
        const place = Math.floor(x / GRIP_SIZE) + Math.floor(y / GRIP_SIZE) * view.width
        if (covered.has(place)) return false
        covered.add(place)
      }
      grips.push({ x, y, id, i })
      return false
    }
    visitGrips(entity, reach, show, apart)
  }
  shownGrips.set(vp, { view, entities, grips })
  return grips
}

function drawGrips(vp: Viewport): void {
  const { ctx, selection, gripHover, gripHot, gripHots } = vp
  if (!selection.size || selection.size > GRIP_OBJECTS) {
    // The kept places go as well, so that they don't hold on to entities no longer shown with
    // grips.
    shownGrips.delete(vp)
    return
  }
  ctx.lineWidth = 1
  ctx.strokeStyle = '#ffffff'
  const draw = ({ x, y }: Point, colour: string): void => {
    ctx.fillStyle = colour
    ctx.fillRect(x - 4, y - 4, GRIP_SIZE, GRIP_SIZE)
    // The outline runs on half pixels around the square: for x 100 the fill spans 96 to 104 and
    // the line is centred on 95.5 and 104.5.
    ctx.strokeRect(x - 4.5, y - 4.5, 9, 9)
  }
  const entities = vp.selectedEntities()
  const isSame = (a: Pick<GripPick, 'id' | 'i'>, b: typeof a) => a.id === b.id && a.i === b.i
  // A grip may be picked in several ways at once. The first entry stays, so hot ones go before the
  // hovered one.
  const marked = [gripHot, ...(gripHots ?? []), gripHover]
    .filter((pick) => pick !== null)
    .filter((pick, at, all) => all.findIndex((other) => isSame(other, pick)) === at)
  for (const grip of gripsInView(vp, entities)) {
    // Marked grips are left for the loop below, which puts them on top of their neighbours.
    if (!marked.some((pick) => isSame(pick, grip))) draw(grip, GRIP_COLOURS.normal)
  }
  for (const pick of marked) {
    // Looked up among the selected entities, not in the places above, so a marked grip shows even
    // when thinning left it out. A pick whose entity is no longer selected is skipped.
    const entity = entities.find(({ id }) => id === pick.id)
    const grip = entity && gripAt(entity, pick.i)
    if (grip) draw(vp.toScreen(grip), GRIP_COLOURS[pick === gripHover ? 'hover' : 'hot'])
  }
}

function drawRubber(vp: Viewport): void {
  const { ctx, rubber } = vp
  if (!rubber) return
  const a = vp.toScreen(rubber.a)
  const b = vp.toScreen(rubber.b)
  // Width and height turn negative when b lies left of or above a, which the canvas accepts.
  const rect = [a.x, a.y, b.x - a.x, b.y - a.y] as const
  ctx.fillStyle = rubber.crossing ? 'rgba(60,200,100,0.15)' : 'rgba(60,140,255,0.15)'
  ctx.strokeStyle = rubber.crossing ? '#3cc864' : '#3c8cff'
  ctx.lineWidth = 1
  ctx.setLineDash(rubber.crossing ? [5, 3] : [])
  ctx.fillRect(...rect)
  ctx.strokeRect(...rect)
  ctx.setLineDash([])
}

function drawTrackingPoints(vp: Viewport): void {
  // Has to run before the fields are read below, so that only points that remain are drawn.
  vp.dropLostTracking()
  const { parallel, acquired, lastPoint } = vp
  if (parallel && lastPoint) strokeGlyph(vp, 'par', parallel.at, 5)
  for (const { at } of acquired) strokeGlyph(vp, 'ext', at, 4)
}

function strokeGlyph(vp: Viewport, kind: string, at: Point, r: number): void {
  const { ctx } = vp
  const { x, y } = vp.toScreen(at)
  ctx.strokeStyle = vp.inkColor
  ctx.lineWidth = 1.5
  glyphPath(ctx, snapGlyph(kind), x, y, r)
  ctx.stroke()
}

function drawSnapMarker(vp: Viewport, snap: SnapResult): void {
  // The lines come first, so that the glyph and label lie over them.
  drawTrackingLines(vp, snap)
  strokeGlyph(vp, snap.kind, snap, 6)

  const { ctx } = vp
  const { tip, tipText } = overlayColours(vp.overlayDark)
  const isTracked = snap.kind === 'ext' || snap.kind === 'track' || snap.kind === 'trackint'
  // Tracked kinds get a text made from the snap itself; others take theirs from the table, or show
  // the bare kind if it has none.
  const label = isTracked
    ? trackLabel(snap, undefined, vp.doc.header)
    : (OSNAP_LABEL[snap.kind] ?? snap.kind)
  const at = vp.toScreen(snap)
  const x = at.x + 12
  const y = at.y + 10
  ctx.font = '11px "Segoe UI", sans-serif'
  // Measured after the font is set, as the width depends on it; the extra 8 leave 4 pixels on
  // either side of the text.
  const width = ctx.measureText(label).width + 8
  ctx.fillStyle = tip
  ctx.fillRect(x, y, width, 16)
  ctx.lineWidth = 1
  // The frame takes the ink colour that strokeGlyph left as stroke style.
  ctx.strokeRect(x + 0.5, y + 0.5, width - 1, 15)
  ctx.fillStyle = tipText
  ctx.fillText(label, x + 4, y + 12)
}

function drawTrackingLines(vp: Viewport, snap: SnapResult): void {
  const { ctx } = vp
  ctx.strokeStyle = vp.inkColor
  ctx.lineWidth = 1
  ctx.setLineDash([3, 3])
  ctx.beginPath()
  // Lines listed by the snap go before a path with a centre, and that before a single line from
  // `from`. If none applies, the path stays empty and nothing is stroked.
  if (snap.lines) {
    for (const { from } of snap.lines) traceThrough(vp, from, snap)
  } else if (snap.path?.c) {
    traceExtendedArc(vp, snap.path, snap)
  } else if (snap.from && (snap.kind === 'par' || snap.track)) {
    traceThrough(vp, snap.from, snap)
  }
  ctx.stroke()
  ctx.setLineDash([])
}

function traceThrough(vp: Viewport, from: Point, to: Point): void {
  const a = vp.toScreen(from)
  const b = vp.toScreen(to)
  const length = Math.hypot(b.x - a.x, b.y - a.y)
  // Two points in one place give no direction, and the division below would have no finite result.
  if (!length) return
  const beyond = BEYOND_PX / length
  vp.ctx.moveTo(a.x, a.y)
  // Goes on in the same direction past `to`: from (0, 0) through (100, 0), `beyond` is 20 and the
  // line ends at x 2100.
  vp.ctx.lineTo(b.x + (b.x - a.x) * beyond, b.y + (b.y - a.y) * beyond)
}

function traceExtendedArc(
  vp: Viewport,
  { from, c, r, ccw }: Extract<ExtensionPath, { r: number }>,
  to: Point,
): void {
  const centre = vp.toScreen(c)
  // The angle is measured in the drawing and then turned into one for the view, since the canvas
  // has its y running down.
  const angle = (p: Point): number => screenAngle(vp.view, Math.atan2(p.y - c.y, p.x - c.x))
  vp.ctx.arc(centre.x, centre.y, r * vp.view.zoom, angle(from), angle(to), ccw)
}

function drawGridMarker(vp: Viewport, p: Point): void {
  const { ctx } = vp
  const at = vp.toScreen(p)
  ctx.strokeStyle = vp.inkColor
  ctx.lineWidth = 1
  // Rounded first, so that the square's sides fall on half pixels: 100.3 becomes 100, and they lie
  // at 97.5 and 102.5.
  ctx.strokeRect(Math.round(at.x) - 2.5, Math.round(at.y) - 2.5, 5, 5)
}

/** The crosshair, unless the pointer shows in another way. */
export function drawPointer(vp: Viewport): void {
  if (!vp.showCross || vp.busy || vp.panTool) return
  const { ctx, dpr } = vp
  const { x, y } = vp.toScreen(vp.cursor)
  // Sets all the state it needs, because it is also called straight after a picture was drawn,
  // without drawOverlays.
  ctx.setTransform(dpr, 0, 0, dpr, 0, 0)
  ctx.globalAlpha = 1
  ctx.setLineDash([])
  ctx.strokeStyle = vp.crossColor
  ctx.lineWidth = 1
  ctx.beginPath()
  ctx.moveTo(x - 10, y)
  ctx.lineTo(x + 10, y)
  ctx.moveTo(x, y - 10)
  ctx.lineTo(x, y + 10)
  ctx.stroke()
}
