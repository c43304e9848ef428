/**
 * What a drawing is shown from: outlines as flat lists of numbers, the style each is drawn in, and
 * the items that carry both. Everything is in world coordinates, Y up, angles in radians.
 */
import type { PathOps } from '../geometry/outlines/pathOps.ts'
import type { Placement } from '../geometry/outlines/pen.ts'
import type { ResolvedColor } from '../model/colors.ts'
import type {
  Box,
  Document,
  Entity,
  ImageClip,
  Matrix,
  PatternLine,
  Point,
} from '../model/types.ts'
import type { MTextLayout } from '../text/mtextLayout.ts'
import type { MTextModel } from '../text/mtextModel.ts'

/** What an item is drawn and plotted with, after ByLayer and ByBlock are worked out. Never changed once built. */
export interface ResolvedStyle {
  color: ResolvedColor
  /** Millimetres; any negative value is the default width. */
  lw: number
  lt: string
  lts: number
  layerName: string
  /** Opacity 0 to 1; absent is opaque. */
  alpha?: number
  /** The colour of MTEXT runs coloured by layer. */
  byLayer?: ResolvedColor
  /** The colour index to plot with; null for a true colour. */
  aci?: number | null
  byLayerAci?: number | null
}

interface ItemHead {
  style: ResolvedStyle
  /** Null only for an endless line. */
  bbox: Box | null
  /** The top-level entity it comes from; set when the item enters a scene. */
  id: number
  /** Its place in the drawing order; set when the item enters a scene. */
  pos: number
  /** True on what stands in for something that can't be shown. */
  ui?: boolean
}

export interface PathItem extends ItemHead {
  kind: 'path'
  ops: PathOps
  inf?: { p: Point; dir: Point; ray: boolean }
  /** Text drawn as strokes: the start, direction and length of its baseline. */
  strokeText?: { p: Point; h: number; rot: number; w: number }
  /** A border that is shown and never plotted. */
  oleFrame?: boolean
}

export interface FillItem extends ItemHead {
  kind: 'fill'
  ops: PathOps
  /** One segment of a polyline `w` wide. */
  wide?: boolean
  w?: number
  _loops?: number
  _ccw?: boolean
}

export interface HatchItem extends ItemHead {
  kind: 'hatch'
  ops: PathOps
  solid: boolean
  /** In world units; null for a solid hatch. */
  lines: PatternLine[] | null
  _loops?: number
  _ccw?: boolean
  _spacing?: number
}

export interface PointItem extends ItemHead {
  kind: 'point'
  p: Point
}

/** A preview picture: RGBA, top row first. */
export interface PreviewPicture {
  width: number
  height: number
  rgba: Uint8Array | Uint8ClampedArray
}

export interface SceneImage {
  /** The lower left corner, and the steps of one pixel along a row and up a column. */
  p: Point
  u: Point
  v: Point
  size: Point
  clip?: ImageClip
  fade?: number
  /** The key of the loaded picture. */
  path?: string
  clipPts?: Point[] | null
  ole?: PreviewPicture
}

export interface ImageItem extends ItemHead {
  kind: 'image'
  ops: PathOps
  image: SceneImage
}

export interface WipeoutItem extends ItemHead {
  kind: 'wipeout'
  ops: PathOps
  _loops?: number
  _ccw?: boolean
}

/** The boundary of a clipped INSERT: seen only while it is selected. */
export interface ClipFrameItem extends ItemHead {
  kind: 'clipFrame'
  ops: PathOps
}

export interface TextItem extends ItemHead {
  kind: 'text'
  p: Point
  h: number
  rot: number
  lines: string[]
  wf: number
  mtext: boolean
  attach: number
  boxW: number
  hAlign: number
  vAlign: number
  font: string
  bold?: boolean
  italic?: boolean
  mt: MTextModel | null
  lineSpacing: number
  /** The mirror of backward or upside-down text. */
  xf?: Matrix
  /** A fixed layout that holds only what the canvas is to write. */
  lay?: MTextLayout
  /** The canvas layout, once made. */
  _lay?: MTextLayout
  /**
   * Of a reference that isn't shown: its path, which stays readable on screen however far the view is away.
   * Paper doesn't name what was left out on purpose.
   */
  names?: 'missing' | 'unloaded'
}

export type SceneItem =
  PathItem | FillItem | HatchItem | PointItem | ImageItem | WipeoutItem | ClipFrameItem | TextItem

/** Where finished items go: cut by the clips in force, tested and recorded. The scene builder is one. */
export interface ItemSink {
  readonly doc: Document
  push(item: SceneItem, rootId: number): void
  /**
   * Whether the entity's only item need not be made yet: it will be asked for when somebody wants it. The pen
   * has its box; `row` tells what it will be.
   */
  putOff(
    entity: Entity,
    place: Placement,
    row: number,
    style: ResolvedStyle,
    rootId: number,
  ): boolean
}

/** The commonest item of all; made in one place so that a million of them share one shape. */
export function pathItem(ops: PathOps, style: ResolvedStyle, bbox: Box | null): PathItem {
  return { kind: 'path', ops, style, bbox, id: 0, pos: 0 }
}
