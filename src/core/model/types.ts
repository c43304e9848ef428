/**
 * The records of a drawing: one discriminated union of entities, the tables they refer to, and the
 * document that holds them. Plain data only; whatever creates or changes these records lives elsewhere.
 *
 * The model is a plan: world coordinates with Y up, no Z. Entities are values: an edit replaces an
 * entity by a changed copy with the same id. Entity lists keep their identity: they are changed in
 * place, never swapped for another array, because undo steps hold on to them.
 */

export interface Point {
  x: number
  y: number
}

/** A polyline vertex; `bulge` shapes the segment that starts here (0 straight, else tan of a quarter of its angle). */
export interface Vertex extends Point {
  bulge: number
  /** Start and end widths of the segment after the vertex. */
  sw?: number
  ew?: number
}

export interface Box {
  minx: number
  miny: number
  maxx: number
  maxy: number
}

/** [a, b, c, d, e, f]: x' = a x + c y + e, y' = b x + d y + f. */
export type Matrix = readonly [number, number, number, number, number, number]

export interface TrueColor {
  r: number
  g: number
  b: number
  /**
   * What its file gives programs that know no true colours, where that isn't the nearest palette index. White has
   * it in any case: `shownColor` tells why.
   */
  index?: number
}

/** A colour index (1 to 255, 256 by layer, 0 by block) or a true colour. */
export type Color = number | TrueColor

/** One DXF group: its code and its value, as text when read, as number or text when written. */
export type Pair = readonly [code: number, value: string | number]
/** A group as read from a file: the value is the raw text of its line. */
export type RawPair = readonly [code: number, value: string]

export interface EntityHead {
  /** 0 until the entity joins a list. */
  id: number
  layer: string
  color: Color
  /** "BYLAYER", "BYBLOCK" or a linetype name. */
  linetype: string
  /** Millimetres, or -1 by layer, -2 by block, -3 default. */
  lineweight: number
  ltscale: number
  /** Opacity 0 to 255, -2 by block; absent by layer. */
  alpha?: number
  invisible?: boolean
  /** Extended data by application name, values as text. */
  xdata?: Record<string, [number, string][]>
  /** The INSERT or DIMENSION that a piece came from, while it is drawn or exploded. */
  parent?: Entity
}

export interface LineEntity extends EntityHead {
  type: 'LINE'
  p1: Point
  p2: Point
}

/** An endless line (XLINE) or one that starts at `p` (RAY); `dir` is a unit vector. */
export interface XlineEntity extends EntityHead {
  type: 'XLINE' | 'RAY'
  p: Point
  dir: Point
}

export interface CircleEntity extends EntityHead {
  type: 'CIRCLE'
  c: Point
  r: number
}

/** Runs counter-clockwise from `a0` to `a1`, in degrees. */
export interface ArcEntity extends EntityHead {
  type: 'ARC'
  c: Point
  r: number
  a0: number
  a1: number
}

/** `a0` and `a1` are parameter angles in radians; the minor axis is `major` turned left, times `ratio`. */
export interface EllipseEntity extends EntityHead {
  type: 'ELLIPSE'
  c: Point
  major: Point
  ratio: number
  a0: number
  a1: number
}

export interface PolylineEntity extends EntityHead {
  type: 'LWPOLYLINE'
  vertices: Vertex[]
  closed: boolean
  width?: number
  /** The vertices that a fitted or splined polyline was made from. */
  frame?: Vertex[]
  frameKind?: 'fit' | 'spline5' | 'spline6'
  /** The pattern of its linetype runs on through the vertices. */
  runningPattern?: boolean
  frameSegs?: number
}

export interface SplineEntity extends EntityHead {
  type: 'SPLINE'
  degree: number
  ctrl: Point[]
  knots: number[]
  weights: number[] | null
  fit: Point[]
  closed: boolean
  startTan?: Point
  endTan?: Point
}

/** What makes a text an attribute definition. */
export interface AttributeDefinition {
  tag: string
  prompt: string
  default: string
  flags: number
}

/** What makes a text an attribute of an INSERT. */
export interface AttributeValue {
  tag: string
  flags: number
}

export interface TextEntity extends EntityHead {
  type: 'TEXT'
  p: Point
  height: number
  text: string
  rot: number
  widthFactor: number
  style: string
  /** 0 left, 1 centre, 2 right, 3 aligned, 4 middle, 5 fit. */
  hAlign: number
  /** 0 baseline, 1 bottom, 2 middle, 3 top. */
  vAlign: number
  oblique?: number
  /** 2 backward, 4 upside down. */
  genFlags?: number
  p2?: Point
  attdef?: AttributeDefinition
  attrib?: AttributeValue
}

export interface MTextEntity extends EntityHead {
  type: 'MTEXT'
  p: Point
  height: number
  text: string
  width: number
  rot: number
  /** 1 top left to 9 bottom right, row by row. */
  attach: number
  style: string
  lineSpacing: number
  /** All lines are equally far apart, however high their letters are. */
  evenLines?: boolean
  attdef?: AttributeDefinition
  attrib?: AttributeValue
}

/** An attribute or its definition is a TEXT, or an MTEXT where it may have several lines. */
export type AttributeText = TextEntity | MTextEntity

export interface PointEntity extends EntityHead {
  type: 'POINT'
  p: Point
}

/** Corners in DXF order: filled as 1, 2, 4, 3. */
export interface SolidEntity extends EntityHead {
  type: 'SOLID'
  pts: Point[]
}

export interface FaceEntity extends EntityHead {
  type: '3DFACE'
  pts: Point[]
  /** Hidden edges: 1 for edge 1-2, 2 for 2-3, 4 for 3-4, 8 for 4-1. */
  inv: number
}

/** The boundary of a clipped INSERT, in the coordinates of its block; two points are a rectangle's corners. */
export interface InsertClip {
  pts: Point[]
  enabled?: boolean
  inverted: boolean
  showFrame: boolean
}

export interface InsertEntity extends EntityHead {
  type: 'INSERT'
  block: string
  p: Point
  sx: number
  sy: number
  rot: number
  cols: number
  rows: number
  colSp: number
  rowSp: number
  /** The attributes, placed in the coordinates of the space that holds the INSERT. */
  attribs?: AttributeText[]
  clip?: InsertClip
  table?: { raw: RawPair[] }
}

interface LoopMarks {
  /** The loop keeps a text free: nothing is filled inside it. */
  textBox?: boolean
  /** 0 around the whole area, 1 around an island in it; only there when the hatch names its `islands`. */
  level?: 0 | 1
}

export interface PolylineLoop extends LoopMarks {
  pts: Vertex[]
  closed: boolean
  segs?: undefined
}

/** A clockwise edge (`ccw` false) stores the angles of its mirror image. */
export type HatchEdge =
  | { type: 'line'; p1: Point; p2: Point }
  | { type: 'arc'; c: Point; r: number; a0: number; a1: number; ccw: boolean }
  | { type: 'ellipse'; c: Point; major: Point; ratio: number; a0: number; a1: number; ccw: boolean }
  | {
      type: 'spline'
      degree: number
      ctrl: Point[]
      fit: Point[]
      knots: number[]
      weights: number[] | null
    }

export interface EdgeLoop extends LoopMarks {
  segs: HatchEdge[]
  closed: true
  pts?: undefined
}

export type HatchLoop = PolylineLoop | EdgeLoop

export interface PatternLine {
  /** Degrees. */
  angle: number
  base: Point
  offset: Point
  dashes: number[]
}

export interface HatchEntity extends EntityHead {
  type: 'HATCH'
  loops: HatchLoop[]
  solid: boolean
  pattern: string
  angle: number
  scale: number
  patLines?: PatternLine[]
  /** 0: parallel lines, crossed when `crossed`; 2: a pattern of the user's own. Absent, one that all know. */
  patternType?: 0 | 2
  crossed?: boolean
  /** 1: nothing is filled inside islands; 2: all is filled, islands too. Absent, every other loop fills. */
  islands?: 1 | 2
}

/** What a dimension measures: its kind and defining points, and the text that overrides the measurement. */
export type DimensionDefinition = { text?: string } & (
  | { kind: 'linear'; p1: Point; p2: Point; at: Point; angle?: number }
  | { kind: 'aligned'; p1: Point; p2: Point; at: Point }
  | { kind: 'angular'; l1: [Point, Point]; l2: [Point, Point]; at: Point }
  | { kind: 'angular3'; vertex: Point; p1: Point; p2: Point; at: Point }
  | { kind: 'radius'; center: Point; p: Point }
  | { kind: 'diameter'; center: Point; p: Point }
  | { kind: 'arc'; center: Point; p1: Point; p2: Point; at: Point; partial?: boolean }
  | {
      kind: 'jogged'
      center: Point
      chord: Point
      override: Point
      jog: Point
      at: Point
      jogAngle?: number
    }
  | {
      kind: 'ordinate'
      feature: Point
      end: Point
      xType: boolean
      origin?: Point
      /** Where the datum's own X axis points, in degrees; absent along X. */
      direction?: number
      /** Many programs show how far the feature is from the datum, on either side. */
      isUnsigned?: boolean
    }
)

/** A value kept as read, for a group code without a variable of its own. */
export interface KeptOverride {
  x: number
  v: string
}

/** Dimension variables that one dimension sets for itself, in file order. */
export type DimensionOverrides = Record<string, number | string | KeptOverride>

export interface DimensionEntity extends EntityHead {
  type: 'DIMENSION'
  /** The anonymous block that shows the dimension. */
  block: string
  dimType: number
  p: Point | null
  text: string
  style?: string
  /** The dimension's own groups as read, until it is built here. */
  raw?: RawPair[] | null
  def?: DimensionDefinition
  dimOverrides?: DimensionOverrides
  defPoint?: Point
  measurement?: number
  dimText?: string
  textRot?: number
}

export interface LeaderEntity extends EntityHead {
  type: 'LEADER'
  /** The first point is the arrow tip. */
  pts: Point[]
  arrow: boolean
  /** The line is a smooth curve through the points. */
  curved?: boolean
  /** A dimension style, and the variables that this leader sets for itself. */
  style?: string
  dimOverrides?: DimensionOverrides
}

export interface MLeaderBranch {
  /** The landing point. */
  last: Point
  dir: Point
  doglegLen: number
  /** Leader lines, arrow tip first, without the landing point. */
  lines: Point[][]
}

export interface MLeaderEntity extends EntityHead {
  type: 'MLEADER'
  text: string
  textP: Point
  textHeight: number
  textAttach: number
  textRot: number
  textWidth: number
  arrowSize: number
  landingGap: number
  scale: number
  base: Point
  style: string
  arrow: boolean
  dogleg: boolean
  textFrame?: boolean
  /** How a leader meets the left and the right of the text, by its DXF number; absent, beside the first line. */
  landings?: { left: number; right: number }
  textStyle?: string
  /** Colours and lineweight that the text and the lines have for themselves. */
  textColor?: Color
  lineColor?: Color
  lineLineweight?: number
  leaders: MLeaderBranch[]
}

export interface MLineVertex {
  p: Point
  dir: Point
  miter: Point
  /** Per element: its offset along `miter`, then its break marks. */
  params: number[][]
  fills: number[][]
}

export interface MLineEntity extends EntityHead {
  type: 'MLINE'
  styleH: string
  styleName: string
  scale: number
  just: number
  flags: number
  start: Point
  verts: MLineVertex[]
}

export interface ImageClip {
  on: boolean
  /** 1 rectangle, 2 polygon. */
  type: number
  /** In pixels, from the centre of the top-left pixel, Y down. */
  pts: Point[]
  mode?: number
}

export interface ImageDefinition {
  path: string
  size: Point
  pixel: Point
  units: number
  loaded: number
}

/** A picture's parallelogram: `size` pixels from `p`, one pixel being `u` wide and `v` high. */
export interface RasterFrame {
  p: Point
  u: Point
  v: Point
  size: Point
  clip: ImageClip
}

interface RasterFields extends RasterFrame {
  flags: number
  brightness: number
  contrast: number
  fade: number
}

export interface ImageEntity extends EntityHead, RasterFields {
  type: 'IMAGE'
  def: ImageDefinition | null
  path: string
}

export interface WipeoutEntity extends EntityHead, RasterFields {
  type: 'WIPEOUT'
}

export interface OleFrameEntity extends EntityHead {
  type: 'OLE2FRAME'
  /** Upper left and lower right corners. */
  p1: Point
  p2: Point
  version: number
  desc: string
  kind: number
  tile: number
  /** The object's bytes as hexadecimal text, never changed in place. */
  data: string[]
}

/** A window on the model, on the paper of a layout. */
export interface ViewportEntity extends EntityHead {
  type: 'VIEWPORT'
  c: Point
  width: number
  height: number
  status: number
  vpId: number
  viewCenter: Point
  target: Point
  viewHeight: number
  /** Radians. */
  twist: number
  frozen: string[]
  flags: number
  on: boolean
  locked: boolean
  clipHandle: string | null
  clipId?: number
  /** True on the layout's own view of its paper. */
  paper?: boolean
  /** For other programs; as is usual when absent. */
  snapAndGrid?: SnapAndGrid
}

/** An object without a reader of its own, shown from its saved graphics. */
export interface ProxyEntity extends EntityHead {
  type: 'PROXY'
  name: string
  parts: Entity[]
  raw?: RawPair[] | null
  /** What the graphics in `raw` mean by the numbers of layers and linetypes. */
  names?: { layers: Record<number, string>; linetypes: Record<number, string> }
}

export type Entity =
  | LineEntity
  | XlineEntity
  | CircleEntity
  | ArcEntity
  | EllipseEntity
  | PolylineEntity
  | SplineEntity
  | TextEntity
  | MTextEntity
  | PointEntity
  | SolidEntity
  | FaceEntity
  | InsertEntity
  | HatchEntity
  | DimensionEntity
  | LeaderEntity
  | MLeaderEntity
  | MLineEntity
  | ImageEntity
  | WipeoutEntity
  | OleFrameEntity
  | ViewportEntity
  | ProxyEntity

export type EntityType = Entity['type']
export type EntityOf<T extends EntityType> = Extract<Entity, { type: T }>

export interface Layer {
  name: string
  color: Color
  linetype: string
  lineweight: number
  /** False: the layer is off. */
  visible: boolean
  frozen: boolean
  locked: boolean
  plot: boolean
  alpha?: number
  description?: string
  /** The external reference the layer came from. */
  xrefDep?: string
  /** How the file of that reference has the layer: every setting that isn't this drawing's own. */
  asReferred?: Partial<Layer>
}

export interface Linetype {
  /** In capitals. */
  name: string
  /** The name as the file has it, where that isn't all in capitals. */
  spelling?: string
  description: string
  /** Dashes positive, gaps negative, dots 0; empty is continuous. */
  pattern: number[]
  marks?: LinetypeMark[]
  xrefDep?: string
}

/** Letters or a shape that other programs draw along a linetype. */
export interface LinetypeMark {
  /** The element of the pattern that it belongs to. */
  element: number
  isShape: boolean
  /** Its rotation counts from the paper, not from the line. */
  isUpright: boolean
  /** The number of the shape in its file. */
  shape: number
  /** The key of the text style, or the file that holds the shape. */
  style: string
  scale: number
  /** Degrees. */
  rotation: number
  offset: Point
  text: string
}

export interface TextStyle {
  name: string
  /** As for a linetype. */
  spelling?: string
  font: string
  height: number
  widthFactor: number
  oblique: number
  fontFile?: string
  /** The font of the characters that the font file lacks, such as Chinese ones. */
  bigFont?: string
  /** Letters stand below each other. */
  vertical?: boolean
  /** How new text runs: 2 backward, 4 upside down. */
  genFlags?: number
  family?: string
  bold?: boolean
  italic?: boolean
  acadFace?: { family: string; flags: number }
  xrefDep?: string
}

export interface ExternalReference {
  path: string
  /** Absent on a reference that was attached here. */
  flags?: number
  overlay?: boolean
  status: 'pending' | 'loaded' | 'notfound' | 'unloaded' | 'unreadable' | 'circular'
  /** The file that the content was last loaded from, and what it was like then. */
  resolved?: string
  version?: string
  /** The drawing that the host was asked for it with, and the files that it refers to in turn, as they were asked for. */
  drawing?: string | null
  inner?: readonly { path: string; version?: string }[]
  /** The linetype scale of that drawing, when it has dashes; those of the content follow this drawing's. */
  ltscale?: number
  /** What the content in turn refers to and shows without; absent when it is complete. */
  lacking?: LackingReference[]
}

export interface LackingReference {
  path: string
  /**
   * `pending`: a reload brings it; `deep`: too many drawings lie between; `cut`: there is only the beginning;
   * `undrawn`: some of its objects can't be shown.
   */
  status: 'pending' | 'notfound' | 'unreadable' | 'circular' | 'deep' | 'cut' | 'undrawn'
  /** Those objects, counted by type. */
  undrawn?: ReadonlyMap<string, number>
}

export interface Block {
  name: string
  base: Point
  entities: Entity[]
  xref?: ExternalReference
  xrefDep?: string
  /** The dynamic block that an anonymous block was made from. */
  effectiveName?: string
  description?: string
  /** $INSUNITS code of the units that the block is drawn in. */
  units?: number
}

/** A dimension style: `name` and one value for each dimension variable. */
export interface DimensionStyle {
  name: string
  [variable: string]: number | string
}

export interface MLineStyle {
  name: string
  flags: number
  elements: { offset: number; color: Color; linetype: string }[]
  tags: RawPair[]
  xrefDep?: string
}

export interface PageSetup {
  pageName: string
  printer: string
  paperName: string
  margins: { l: number; b: number; r: number; t: number }
  paperW: number
  paperH: number
  origin: Point
  scaleNum: number
  scaleDen: number
  /** 0 inches, 1 millimetres, 2 pixels. */
  units: number
  /** Quarter turns: 0 none, 1 counter-clockwise, 2 upside down, 3 clockwise. */
  rotation: number
  /** 0 display, 1 extents, 2 limits, 3 named view, 4 window, 5 layout. */
  plotType: number
  flags: number
  window?: { x1: number; y1: number; x2: number; y2: number }
  imageOrigin?: Point
  styleSheet?: string
  stdScale?: number
  /** The named view that is plotted when the type says so. */
  viewName?: string
}

export interface Layout {
  name: string
  tab: number
  /** The paper-space block it was read from; only used while reading. */
  block: string | null
  plot: PageSetup
  limMin: Point
  limMax: Point
  layoutFlags?: number
  entities: Entity[]
}

/** What a kept record refers to: an entity of a block, or of any space; a table's record; a layout, or its sheet. */
export type KeptTarget =
  { kind: 'entity'; id: number; block?: string } | { kind: KeptName; name: string }

export type KeptName =
  'LAYER' | 'LTYPE' | 'STYLE' | 'DIMSTYLE' | 'BLOCK_RECORD' | 'LAYOUT' | 'SHEET'

/**
 * Records that only other programs go by, as the file has them: named page setups, and what applications keep in
 * the drawing.
 */
export interface KeptRecords {
  entries: KeptEntry[]
  targets: KeptTarget[]
  /** The types of the records, and the applications that have extended data in them. */
  types: string[]
  applications: string[]
}

/** What a dictionary of the drawing holds under a name, with all that this owns. */
export interface KeptEntry {
  isPageSetup: boolean
  name: string
  count: number
  /** The records' lines: there can be very many. Where a handle belongs, it says whose, as `read/keptRecords.ts` tells. */
  text: string
}

/** What a hatch, dimension or leader follows in other programs. `core/dxf/ties.ts` tells how long it does. */
export interface Tie {
  /** The one that follows, then what it follows, all in one list of entities. */
  objects: TiedObject[]
  /** The groups that say how, as read. Where a handle belongs stands the place of its object, as a number. */
  groups: Pair[]
}

/** An entity and what it was like: a place on it, and a sum over its shape. */
export interface TiedObject extends Point {
  id: number
  sum: number
}

export interface NamedView {
  name: string
  center: Point
  width: number
  height: number
  /** Degrees. */
  twist: number
  /** "model" or a layout's name. */
  space: string
  dxf?: {
    flags?: number
    dir?: Point & { z: number }
    target?: Point & { z: number }
    dcs?: Point
    lens?: number
    front?: number
    back?: number
    mode?: number
    render?: number
  }
}

export interface LayerStateEntry {
  on: boolean
  frozen: boolean
  locked: boolean
  plot: boolean
  color: Color
  linetype: string
  lineweight: number
  transparency: number
  flags?: number
  plotStyle?: string
  extra?: Pair[]
}

export interface LayerState {
  name: string
  description: string
  mask: number
  currentLayer: string
  layers: Map<string, LayerStateEntry>
  vpFlag?: number
  extra?: Pair[]
}

export interface Header {
  version?: string
  codepage?: string
  currentDimStyle?: string
  ltscale?: number
  psltscale?: number
  angbase?: number
  angdir?: number
  tilemode?: number
  xclipframe?: number
  /** How points look, and how large. */
  pdmode?: number
  pdsize?: number
  currentLayer?: string
  currentTextStyle?: string
  /** The dimension variables as read: other programs set them apart from the current style. */
  dimVariables?: Map<string, number>
  /** What the current style said then; once it says something else, they go by it. */
  dimVariablesStyle?: DimensionStyle
  /** Settings that only other programs go by, as the file has them. */
  settings?: Map<string, RawPair[]>
  /** The record that holds the drawing's title, author and the like. */
  properties?: RawPair[]
  insbase?: Point
  extmin?: Point
  extmax?: Point
  luprec?: number
  /** The scale of dimensions whose style has none. */
  dimScale?: number
  dimStyles?: string[]
  wipeoutFrame?: number
  /** How other programs show pictures and their frames, as read. */
  imageVariables?: RawPair[]
  activeLayout?: string
  readErrors?: string[]
  repairedValues?: number
  incomplete?: { section: string | null; objects: number }
}

/** The model view saved in a file; `twist` in radians. */
export interface SavedModelView {
  cx: number
  cy: number
  height: number
  aspect: number
  twist: number
}

/** How these are set, by the groups that say so in a file. */
export type SnapAndGrid = ReadonlyMap<number, number>

/** What the last completed DXF write left out or changed; counts and names by what they are called in the drawing. */
export interface WriteReport {
  version: string
  entities: number
  blocks: number
  skipped: Map<string, number>
  notes: string[]
  /** Source name to the name in the file. */
  renamedBlocks: Map<string, string>
}

/** The picture file behind IMAGE entities. */
export interface LoadedImage {
  status: 'loaded' | 'notfound' | 'unreadable'
  /** What the page draws; only there when loaded. */
  bitmap?: unknown
  /** Where it was found. */
  file?: string
  /** Of that file, when it was loaded. */
  version?: string
}

export interface Document {
  /** $INSUNITS code. */
  units: number
  layers: Map<string, Layer>
  linetypes: Map<string, Linetype>
  textStyles: Map<string, TextStyle>
  blocks: Map<string, Block>
  entities: Entity[]
  /** What was read but can't be represented, counted by type. */
  skipped: Map<string, number>
  /** What the file held beyond what is kept here, counted by kind; absent when there was nothing. */
  losses?: Map<string, number>
  header: Header
  nextId: number
  lastWriteReport: WriteReport | null
  activeView?: SavedModelView
  /** How snap and grid of the model are set; as is usual when absent. */
  snapAndGrid?: SnapAndGrid
  dimStyles?: Map<string, DimensionStyle>
  mlineStyles?: Map<string, MLineStyle>
  layerStates?: Map<string, LayerState>
  /** How the drawing shows layers of external references that aren't loaded, by the keys of their names. */
  referenceLayers?: Map<string, Layer>
  layouts?: Layout[]
  kept?: KeptRecords
  ties?: Tie[]
  /** How other programs plot the model. */
  modelPage?: Omit<Layout, 'entities'>
  views?: Map<string, NamedView>
  viewTwist?: number
  /** By the path as written in the IMAGE. */
  images?: Map<string, LoadedImage>
  isCompare?: boolean
  /** The longer side of what a compare drawing draws. */
  compareExtent?: number
  /** The drawing behind a view of it: set on a layout or block seen as a document. */
  modelDoc?: Document
  layout?: Layout
  blockEdit?: { name: string; base: Point }
}

/** What a canvas shows: centre in drawing units, `zoom` in pixels per unit, size in pixels, twist in radians. */
export interface DisplayView {
  cx: number
  cy: number
  zoom: number
  width: number
  height: number
  rot?: number
}
