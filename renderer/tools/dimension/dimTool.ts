/** The base of the dimension tools: placing a dimension in the current style, and its preview. */
import { arrowKey } from '../../../src/core/dimension/arrows.ts'
import { buildDimension, type DimensionBuild } from '../../../src/core/dimension/build.ts'
import { type DimensionVars, dimVarsOf } from '../../../src/core/dimension/current.ts'
import { rebuildDimension } from '../../../src/core/dimension/dimension.ts'
import {
  drawnStyle,
  fixedTextHeight,
  hasScale,
  scaledLike,
  variablesOfRow,
} from '../../../src/core/dimension/drawnStyle.ts'
import { isInFeet, MILLIMETRES_IN_INCH } from '../../../src/core/dimension/text.ts'
import { numberOf, textOf } from '../../../src/core/dimension/variables.ts'
import { nearestPoint } from '../../../src/core/geometry/intersect.ts'
import { tessellate } from '../../../src/core/geometry/tessellate.ts'
import { layoutMmPerUnit, paperSizeScale } from '../../../src/core/layouts/viewports.ts'
import { ensureDimStyle, resolveDimStyle } from '../../../src/core/model/dimensionStyles.ts'
import { getEntity, rootOf } from '../../../src/core/model/document.ts'
import { makeDimension } from '../../../src/core/model/entities.ts'
import { isSameName } from '../../../src/core/model/names.ts'
import type {
  DimensionDefinition,
  DimensionEntity,
  DimensionStyle,
  Document,
  Entity,
  Point,
} from '../../../src/core/model/types.ts'
import { mtextPlain } from '../../../src/core/text/mtext.ts'
import type { AppHost } from '../../app/host.ts'
import type { ToolEvent } from '../../viewport/types.ts'
import type { Viewport } from '../../viewport/viewport.ts'
import { quiet } from '../modify/kit.ts'
import { hintDimensionScale } from '../scaleHints.ts'
import { previewStroke, Tool } from '../tool.ts'

/** Closer together, two points are one. */
export const SAME_POINT = 1e-9

/** The last dimension of each style, as far as it was looked for: in a large drawing that takes a while. */
type LastOfStyle = Map<string, DimensionEntity | undefined>

/**
 * A new dimension with a scale of its own where its style has none: that of the dimension it goes on from, the
 * one that gives it its size on paper where it is drawn on a sheet or through a window, or that of the last one
 * there.
 */
export function scaledHere(
  { doc, layout, mspace }: Viewport,
  e: DimensionEntity,
  former: DimensionEntity | null = null,
  known: LastOfStyle = new Map(),
): DimensionEntity {
  const style = resolveDimStyle(doc, e.style)
  if (hasScale(style)) return e
  if (!former && layout) {
    const seen = mspace?.sheetWindow ?? { height: 1, viewHeight: 1 }
    const onPaper = fixedTextHeight(doc, style) || Number(style.DIMTXT)
    const shown = paperSizeScale(seen, layout.plot, onPaper)
    // Views set by hand are a little off their scale.
    const scale = Number(shown.toPrecision(6))
    return { ...e, dimOverrides: { ...e.dimOverrides, DIMSCALE: scale } }
  }
  const name = e.style ?? ''
  if (!former && !known.has(name)) known.set(name, lastScaled(doc, name))
  const model = former ?? known.get(name)
  return model ? scaledLike(doc, e, model) : e
}

/**
 * The last dimension in this style, which has no scale. A new style has none yet: unless the file names a scale, the
 * last one in another style without a scale shows which is in use.
 */
function lastScaled(doc: Document, name: string): DimensionEntity | undefined {
  const lastIn = (isMeant: (style: string) => boolean) =>
    doc.entities.findLast(
      (e): e is DimensionEntity => e.type === 'DIMENSION' && isMeant(e.style ?? ''),
    )
  const last = lastIn((style) => isSameName(style, name))
  if (last || rootOf(doc).header.dimScale) return last
  return lastIn((style) => !hasScale(resolveDimStyle(doc, style)))
}

/**
 * Measured on a sheet, a length counts in the units of the paper. Feet and inches are told of inches, whatever units
 * the drawing names.
 */
function measuredHere({ doc, layout, mspace }: Viewport, e: DimensionEntity): DimensionEntity {
  if (!layout || mspace) return e
  const style = drawnStyle(doc, e)
  if (!isInFeet(style) || numberOf(style, 'DIMLFAC', 1) !== 1) return e
  const factor = layoutMmPerUnit(layout.plot) / MILLIMETRES_IN_INCH
  return factor === 1 ? e : { ...e, dimOverrides: { ...e.dimOverrides, DIMLFAC: factor } }
}

/** Linear dimensions and those of circles have ticks where their style gives these a size. */
const WITH_TICKS: readonly DimensionDefinition['kind'][] = [
  'linear',
  'aligned',
  'radius',
  'diameter',
  'jogged',
]
const TICKS = ['_ARCHTICK', '_OBLIQUE']

const toldOfTicks = new WeakSet<Document>()

/** Tells once for each drawing that a size for ticks makes none here, and what does. */
function hintTicks(h: AppHost, { kind }: DimensionDefinition, style: DimensionStyle): void {
  const drawing = rootOf(h.vp.doc)
  if (toldOfTicks.has(drawing) || !WITH_TICKS.includes(kind)) return
  const arrow = arrowKey(textOf(style, 'DIMBLK') ?? '')
  if (!(numberOf(style, 'DIMTSZ', 0) > 0) || TICKS.includes(arrow)) return
  toldOfTicks.add(drawing)
  h.toast(
    'The dimension has arrowheads where its style asks for ticks. For ticks, set "Arrowhead" of the dimension style to "Architectural tick" (DIMSTYLE, Modify…).',
    9000,
  )
}

export abstract class DimTool extends Tool {
  /** The command in upper case. */
  abstract readonly name: string
  /** What the points given so far were read from. */
  protected picked: Entity[] = []
  /** The points that picked these, and the undo step on top at the last one. */
  private picks: Point[] = []
  private pickedAt = 0
  /** Where such a point finds its object when it is given again. */
  private readonly pointers = new WeakMap<Point, Point>()
  private readonly lastOfStyle: LastOfStyle = new Map()

  /** The prompt after the command's name. */
  protected abstract readonly question: string
  /** Forgets what this run was given. */
  protected abstract startOver(): void
  /** A point was chosen; `raw` is where the pointer itself was, which alone picks objects. */
  protected abstract take(p: Point, raw: Point): void
  protected abstract sketch(ctx: CanvasRenderingContext2D, cursor: Point): void

  override get prompt(): string {
    this.checkPicked()
    return `${this.name}  ${this.question}`
  }

  override activate(): void {
    super.activate()
    this.reset()
  }

  override click(p: Point, ev?: ToolEvent): void {
    this.checkPicked()
    const { length } = this.picked
    const raw = ev?.raw ?? this.pointers.get(p) ?? p
    this.take(p, raw)
    if (this.picked.length <= length) return
    this.picks.push(p)
    this.pickedAt = this.h.session.topStep
    // On the object itself, which is found there at any zoom.
    this.pointers.set(p, nearestPoint(this.picked[length], raw) ?? raw)
  }

  /** Asks again for the object that was picked last. */
  override takeBack(): Point | null {
    const { picks, pickedAt, h } = this
    const last = picks.at(-1)
    if (!last || h.session.topStep !== pickedAt) return null
    this.reset()
    this.picks = picks.slice(0, -1)
    return last
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    this.checkPicked()
    this.sketch(ctx, this.vp.cursor)
  }

  private reset(): void {
    this.picked = []
    this.picks = []
    this.lastOfStyle.clear()
    this.vp.lastPoint = null
    this.startOver()
  }

  /** An undo may have changed what was picked, or taken it away: the tool then asks for it again. */
  private checkPicked(): void {
    const { doc } = this.vp
    if (this.picked.some((entity) => getEntity(doc, entity.id) !== entity)) this.reset()
  }

  protected get vars(): DimensionVars {
    return dimVarsOf(this.vp.doc)
  }

  /** What a new dimension goes on from: a row stays in its style, whichever is current. */
  protected get former(): DimensionEntity | null {
    return null
  }

  private get styleName(): string {
    return this.former?.style || this.vars.style
  }

  protected get style(): DimensionStyle {
    return drawnStyle(this.vp.doc, this.template(this.styleName))
  }

  private template(style: string): DimensionEntity {
    const { former, vp } = this
    // The picture of the former one shows which of its text heights counts.
    const template = { ...makeDimension(former?.block ?? '', this.props()), style }
    if (former) template.dimOverrides = variablesOfRow(former)
    return measuredHere(vp, scaledHere(vp, template, former, this.lastOfStyle))
  }

  protected place(def: DimensionDefinition): DimensionEntity {
    const { doc } = this.vp
    const style = ensureDimStyle(doc, this.styleName)
    const template = this.template(style.name)
    const dimension = this.add(rebuildDimension(doc, template, def, style))
    this.vars.lastId = dimension.id
    const drawn = drawnStyle(doc, template, style)
    // One at a time; the other comes with the next dimension.
    const isHinted = !fixedTextHeight(doc, drawn) && hintDimensionScale(this.h, drawn)
    if (!isHinted) hintTicks(this.h, def, drawn)
    return dimension
  }

  /** Places the only dimension of this run. */
  protected finish(def: DimensionDefinition): void {
    this.place(def)
    this.cancel()
  }

  protected drawDef(ctx: CanvasRenderingContext2D, def: DimensionDefinition | null): void {
    const build: DimensionBuild | null = def && quiet(() => buildDimension(def, this.style))
    if (!build) return
    const { vp } = this
    previewStroke(ctx, vp)
    for (const entity of build.entities) {
      for (const points of tessellate(entity, null, vp.tolWorld / 4)) this.poly(ctx, points)
    }
    if (build.text) this.dyn(ctx, mtextPlain(build.text), build.textMid)
  }

  protected dashed(ctx: CanvasRenderingContext2D, from: Point, to: Point): void {
    previewStroke(ctx, this.vp)
    this.line(ctx, from, to)
  }
}
