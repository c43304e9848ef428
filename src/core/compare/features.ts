/**
 * What is compared of an object: a text of all that must be equal, points and lengths that may differ by the
 * tolerance, and the properties it is drawn with. Two objects agree when their features do.
 */
import { BlockWalker } from '../geometry/blockWalker.ts'
import { boxOrNull } from '../geometry/bounds.ts'
import { finiteBox, isSomewhere, longerSide } from '../geometry/boxes.ts'
import { nurbsOf } from '../geometry/curves/nurbs.ts'
import { patternLines } from '../geometry/hatch/hatchPatterns.ts'
import { unionBox } from '../geometry/matrix.ts'
import { shownColor } from '../model/colors.ts'
import { BYLAYER, mmPerUnit, textStyleOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type {
  Box,
  Color,
  Document,
  Entity,
  HatchEntity,
  Point,
  SplineEntity,
} from '../model/types.ts'
import { oleDataWithCorners } from '../objects/oleFrame.ts'
import { faceOf } from '../scene/styles.ts'
import { checkPoints } from './checkPoints.ts'
import { comparedFields, Reading } from './fields.ts'
import { layerOf } from './layers.ts'

/** The names of the properties, in the order in which a feature lists them. */
const PROP_NAMES = ['layer', 'color', 'linetype', 'lineweight', 'ltscale', 'hidden'] as const
export type PropName = (typeof PROP_NAMES)[number]

type Properties = readonly [
  layer: string,
  color: Color,
  linetype: string,
  lineweight: number,
  ltscale: number,
  hidden: 0 | 1,
]

export interface Feature {
  e: Entity
  /** Its identity: type, texts, counts and whole numbers. */
  s: string
  pa: Properties
  props: string
  /** Its layer is hidden in its own drawing, and not in the other. */
  hid: boolean
  /** x and y of each point in turn. */
  pts: number[]
  /** Lengths, and angles and ratios as the length by which they move what is drawn. */
  sc: number[]
  /** The first point. */
  ax: number
  ay: number
  /** It has found its partner. */
  isTaken: boolean
}

export interface ChangedPair {
  /** The object of the earlier drawing, moved onto the later one. */
  a: Entity
  b: Entity
  /** Absent for a change of shape, place or content. */
  why?: 'layer hidden' | 'props' | 'moved with group'
  /** What differs, for "props". */
  props?: PropName[]
}

/** A millimetre in the drawing's units. */
export function defaultTolerance(units: number): number {
  return 1 / mmPerUnit(units)
}

/** Less than this part of a drawing can't be seen in it. */
const UNSEEN = 1 / 10_000

/** What differs by less counts as the same: a millimetre, and far less in the drawing of a small part. */
export function usualTolerance(doc: Document, units: number): number {
  const millimetre = defaultTolerance(units)
  const walker = new BlockWalker()
  let box: Box | null = null
  for (const e of doc.entities) {
    const own = boxOrNull(e, doc, walker)
    // A damaged object can lie anywhere.
    if (own && isSomewhere(own)) box = unionBox(box, own)
    if (box && longerSide(box) * UNSEEN >= millimetre) return millimetre
  }
  const unseen = box ? longerSide(box) * UNSEEN : 0
  return unseen > 0 ? 10 ** Math.floor(Math.log10(unseen)) : millimetre
}

/** What many features of one compare have in common, kept once. */
export class KnownTexts {
  private readonly texts = new Map<string, string>()
  private readonly fields = new Map<string, { keys: readonly string[]; compared: string[] }>()
  private readonly layers = new WeakMap<Document, Map<string, Pick<Feature, 'pa' | 'props'>>>()

  kept(text: string): string {
    const known = this.texts.get(text)
    if (known !== undefined) return known
    this.texts.set(text, text)
    return text
  }

  /** The fields of an entity that are compared, in order: nearly always those of the last one of its type. */
  comparedFields(e: Entity): readonly string[] {
    const keys = Object.keys(e)
    const known = this.fields.get(e.type)
    if (known?.keys.length === keys.length && keys.every((key, i) => key === known.keys[i])) {
      return known.compared
    }
    const compared = comparedFields(e.type, keys)
    this.fields.set(e.type, { keys, compared })
    return compared
  }

  /** Most objects take everything from their layer. */
  propertiesOf(e: Entity, doc: Document, hid: boolean): Pick<Feature, 'pa' | 'props'> {
    const isPlain =
      !hid &&
      e.color === BYLAYER &&
      e.linetype === 'BYLAYER' &&
      e.lineweight === -1 &&
      e.ltscale === 1
    const layers = isPlain ? this.layersOf(doc) : null
    const known = layers?.get(e.layer)
    if (known) return known
    const pa = effectiveProps(e, doc, hid)
    const properties = { pa, props: this.kept(JSON.stringify(pa)) }
    layers?.set(e.layer, properties)
    return properties
  }

  private layersOf(doc: Document): Map<string, Pick<Feature, 'pa' | 'props'>> {
    const known = this.layers.get(doc) ?? new Map()
    this.layers.set(doc, known)
    return known
  }
}

const NO_LENGTHS: number[] = []
const ORIGIN: Point = { x: 0, y: 0 }

export function feature(e: Entity, doc: Document, hid = false, texts = new KnownTexts()): Feature {
  // Left "by block" after exploding one, it is drawn opaque.
  const compared = asDrawn(e.alpha === -2 ? { ...e, alpha: undefined } : e, doc)
  const { pts, sc, identity, sized } = new Reading(compared, texts.comparedFields(compared))
  if (e.type === 'DIMENSION') {
    const box = boxOrNull(e, doc)
    if (finiteBox(box)) pts.push(box.minx, box.miny, box.maxx, box.maxy)
  }
  if (e.type === 'LINE') orderEnds(pts)
  checkPoints(e, doc, pts)
  // A hole goes by its diameter.
  if (e.type === 'CIRCLE') sc.push(2 * e.r)
  const size = sizeOf(e, pts)
  for (const value of sized) sc.push(value * size)
  const { pa, props } = texts.propertiesOf(e, doc, hid)
  return {
    e,
    s: texts.kept(identity.length ? JSON.stringify([e.type, identity]) : e.type),
    pa,
    props,
    hid,
    // Lists that grew hold room for more; millions of them would fill the memory.
    pts: pts.slice(),
    sc: sc.length ? sc.slice() : NO_LENGTHS,
    ax: pts[0] ?? 0,
    ay: pts[1] ?? 0,
    isTaken: false,
  }
}

/** The entity with what it is drawn with in place of what its file says of that. */
function asDrawn(e: Entity, doc: Document): Entity {
  switch (e.type) {
    case 'TEXT':
      return { ...e, style: styleAsDrawn(doc, e.style) }
    case 'MTEXT': {
      // Single lines have a width of their own.
      const width = textStyleOf(doc, e.style)?.widthFactor ?? 1
      return { ...e, style: `${styleAsDrawn(doc, e.style)} ${width.toFixed(6)}` }
    }
    case 'SPLINE':
      return controlled(e)
    case 'HATCH':
      return lined(e)
    case 'OLE2FRAME':
      // Its bytes without the corners among them, however the file cuts them into lines.
      return { ...e, data: [oleDataWithCorners(e.data, ORIGIN, ORIGIN).join('')] }
    default:
      return e
  }
}

/**
 * By what its texts are drawn with, as some programs name their styles anew in each file. The rest of it, such as a
 * height, only new ones take over.
 */
function styleAsDrawn(doc: Document, name: string): string {
  const style = textStyleOf(doc, name)
  const { bold = false, italic = false, vertical = false, bigFont = '' } = style ?? {}
  return [faceOf(style), bold, italic, vertical, bigFont].join()
}

/**
 * The earlier drawing with the standard style of the later one: whatever font another program gives that, its texts
 * are the same.
 */
export function withStandardOf(later: Document, earlier: Document): Document {
  const textStyles = new Map(earlier.textStyles)
  const standard = later.textStyles.get('STANDARD')
  if (standard) {
    const widthFactor = textStyles.get('STANDARD')?.widthFactor ?? standard.widthFactor
    textStyles.set('STANDARD', { ...standard, widthFactor })
  }
  return { ...earlier, textStyles }
}

/** A hatch drawn here goes by the name of its pattern; once saved it has the lines, too. */
function lined(e: HatchEntity): Entity {
  if (e.solid || e.patLines?.length) return e
  const patLines = patternLines(e.pattern, e.scale || 1, e.angle || 0)
  return patLines ? { ...e, patLines } : e
}

/** A spline by its control points alone, whether its file has those or the points it passes through. */
function controlled(e: SplineEntity): Entity {
  const curve = nurbsOf(e)
  if (!curve) return e
  const { startTan: _, endTan: __, ...own } = e
  const { p: degree, P, U } = curve
  const [first, last] = [U[0], U[U.length - 1]]
  const isWeighted = P.some(({ w }) => Math.abs(w / P[0].w - 1) > 1e-12)
  return {
    ...own,
    degree,
    ctrl: P.map(({ x, y, w }) => ({ x: x / w, y: y / w })),
    knots: U.map((knot) => (knot - first) / (last - first)),
    weights: isWeighted ? P.map(({ w }) => w / P[0].w) : null,
    fit: [],
  }
}

/** A line is the same from either end. One as good as upright goes by its heights, whatever it leans. */
function orderEnds(pts: number[]): void {
  const [x1, y1, x2, y2] = pts
  const isUpright = Math.abs(x2 - x1) <= 1e-6 * Math.abs(y2 - y1)
  if (!(isUpright ? y1 > y2 : x1 > x2)) return
  pts.length = 0
  pts.push(x2, y2, x1, y1)
}

function sizeOf(e: Entity, pts: readonly number[]): number {
  let size = 1
  if (pts.length >= 4) {
    let [minx, miny] = pts
    let [maxx, maxy] = pts
    for (let i = 2; i < pts.length; i += 2) {
      minx = Math.min(minx, pts[i])
      maxx = Math.max(maxx, pts[i])
      miny = Math.min(miny, pts[i + 1])
      maxy = Math.max(maxy, pts[i + 1])
    }
    size = Math.max(size, Math.sqrt((maxx - minx) ** 2 + (maxy - miny) ** 2))
  }
  if ('r' in e) size = Math.max(size, 2 * Math.abs(e.r))
  if ('height' in e) size = Math.max(size, Math.abs(e.height))
  return size
}

/**
 * Colour, linetype and lineweight as they are drawn, whether they come from the object or its layer. What is
 * left "by block" lies in none, as after exploding one, and is drawn plainly.
 */
function effectiveProps(e: Entity, doc: Document, hid: boolean): Properties {
  const { color, linetype, lineweight } = e
  const layer = layerOf(doc, e.layer)
  const isByLayer = !linetype || /^bylayer$/i.test(linetype)
  const drawnLinetype = isByLayer ? layer?.linetype : linetype
  const pattern = nameKey(drawnLinetype ?? '')
  const drawnLineweight = lineweight === -1 ? layer?.lineweight : lineweight
  return [
    e.layer,
    drawnColor(color === BYLAYER ? layer?.color : color),
    doc.linetypes.has(pattern) ? pattern : 'CONTINUOUS',
    drawnLineweight === -2 ? -3 : (drawnLineweight ?? -3),
    e.ltscale ?? 1,
    hid ? 1 : 0,
  ]
}

/** Without what a file says beside a true colour, which nobody sees. */
function drawnColor(own: Color | undefined): Color {
  const color = shownColor(own) || 7
  return typeof color === 'object' ? { r: color.r, g: color.g, b: color.b } : color
}

/** Whether the geometry agrees, `f` moved by (dx, dy). */
export function within(f: Feature, g: Feature, tol: number, dx = 0, dy = 0): boolean {
  const { pts, sc } = f
  if (pts.length !== g.pts.length || sc.length !== g.sc.length) return false
  for (let i = 0; i < pts.length; i += 2) {
    if (!(Math.abs(pts[i] + dx - g.pts[i]) <= tol)) return false
    if (!(Math.abs(pts[i + 1] + dy - g.pts[i + 1]) <= tol)) return false
  }
  for (let i = 0; i < sc.length; i++) if (!(Math.abs(sc[i] - g.sc[i]) <= tol)) return false
  return true
}

export function sameIdentity(f: Feature, g: Feature): boolean {
  return f.s === g.s && f.props === g.props
}

export function changedPair(f: Feature, g: Feature, tol: number): ChangedPair {
  const pair: ChangedPair = { a: f.e, b: g.e }
  if (f.hid !== g.hid) return { ...pair, why: 'layer hidden' }
  if (f.s !== g.s || f.props === g.props || !within(f, g, tol)) return pair
  const props = PROP_NAMES.filter((_, i) => JSON.stringify(f.pa[i]) !== JSON.stringify(g.pa[i]))
  return { ...pair, why: 'props', props }
}
