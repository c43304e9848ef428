/**
 * What the items of a scene are on paper. Here it is decided what an item is drawn as; an output, such as
 * SVG or PDF, only knows how to write a line, an area, a text or a picture. All that it gets is in drawing
 * units, Y up.
 */
import { diagonal } from '../geometry/boxes.ts'
import { OP_L, OP_M, type PathOps } from '../geometry/outlines/pathOps.ts'
import type { Box, Document, Point } from '../model/types.ts'
import { endDashes } from '../scene/drawn/endDashes.ts'
import { infiniteItem } from '../scene/infiniteItem.ts'
import { readableHeight } from '../scene/missingReference.ts'
import type {
  FillItem,
  HatchItem,
  ImageItem,
  ResolvedStyle,
  SceneItem,
  TextItem,
  WipeoutItem,
} from '../scene/sceneItems.ts'
import { type HatchLineFamily, hatchFamilies } from './hatchFamilies.ts'
import type { PlotStyleTable } from './plotStyleTable.ts'
import { dashUnits } from './plottedLook.ts'

/** Those that write an outline answer how much of it they had to skip. `Later`: a promise where something is fetched. */
export interface PlotOutput<Later = void> {
  line(ops: PathOps, style: ResolvedStyle, dashes: readonly number[] | null): number
  /** An area, by the even-odd rule. */
  fill(item: FillItem | HatchItem): number
  /** A pattern inside the boundary of its hatch. */
  pattern(item: HatchItem, families: readonly HatchLineFamily[]): number
  /** A hatch whose lines are too many, as a light area. */
  tint(item: HatchItem): number
  /** An area of bare paper over what was drawn before. */
  mask(item: WipeoutItem): number
  text(item: TextItem): Later
  picture(item: ImageItem): Later
}

/** What an export could not draw as it is. */
export interface Losses {
  /** Objects left out or cut short for coordinates that aren't finite. */
  objects: number
  tints: number
}

export interface Plot {
  doc: Document
  /** Endless lines are cut to it. */
  reach: Box
  /** How large points are. */
  markers: number
  /** The size of a pixel where a screen shows all of the page. */
  pixel: number
  /** The unit of dashes in drawing units: in a window of a sheet it can be that of the paper. */
  dashUnit?: number
  table?: PlotStyleTable | null
  losses: Losses
}

export function plotItem<Later>(
  given: SceneItem,
  plot: Plot,
  out: PlotOutput<Later>,
): Later | undefined {
  const item = given.kind === 'path' && given.inf ? infiniteItem(given, plot.reach) : given
  if (!item) return undefined
  if (!finiteAnchor(item)) {
    plot.losses.objects++
    return undefined
  }
  if (item.kind === 'text') {
    if (item.names === 'unloaded') return undefined
    return out.text(item.names ? { ...item, h: readableHeight(item.h, plot.pixel) } : item)
  }
  if (item.kind === 'image') return out.picture(item)
  if (plotOutline(item, plot, out)) plot.losses.objects++
  return undefined
}

function plotOutline(
  item: Exclude<SceneItem, TextItem | ImageItem>,
  { doc, markers, dashUnit, table, losses }: Plot,
  out: PlotOutput<unknown>,
): number {
  switch (item.kind) {
    case 'path': {
      const { ops, style, strokeText } = item
      // A pen's linetype would break the letters of a stroke font.
      const dashes = dashUnits(doc, style, strokeText ? null : table)
      const ends = dashes ? endDashes(item, dashes, dashUnit) : []
      return out.line(ends.length ? ops.concat(ends) : ops, style, dashes)
    }
    case 'fill':
      return out.fill(item)
    case 'hatch': {
      if (item.solid) return out.fill(item)
      const families = hatchFamilies(item)
      if (families) return out.pattern(item, families)
      losses.tints++
      return out.tint(item)
    }
    case 'point':
      return out.line(cross(item.p, markers / 3), item.style, null)
    case 'wipeout':
      return out.mask(item)
    case 'clipFrame':
      return 0
    default:
      return item satisfies never
  }
}

function cross({ x, y }: Point, arm: number): PathOps {
  return [OP_M, x - arm, y, OP_L, x + arm, y, OP_M, x, y - arm, OP_L, x, y + arm]
}

const isFinitePoint = ({ x, y }: Point): boolean => Number.isFinite(x) && Number.isFinite(y)

/** Whether an item has a place; outlines are looked at while they are written. */
function finiteAnchor(item: SceneItem): boolean {
  if (item.kind === 'text' || item.kind === 'point') return isFinitePoint(item.p)
  if (item.kind === 'image') return isFinitePoint(item.image.p)
  return true
}

/** The size of points in a drawing with these extents. */
export function markerSize(box: Box | null): number {
  return (box && diagonal(box) / 400) || 1
}

/** What the user is told after an export. */
export function exportNotes({ objects, tints }: Losses): string[] {
  const notes: string[] = []
  if (objects) {
    const named = objects === 1 ? '1 object' : `${objects} objects`
    notes.push(`${named} could not be drawn (invalid coordinates)`)
  }
  if (tints === 1) notes.push('1 dense hatch was printed as a tint')
  else if (tints) notes.push(`${tints} dense hatches were printed as a tint`)
  return notes
}
