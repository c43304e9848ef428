/**
 * Text as scene items. Text in a compiled shape font becomes strokes; everything else is left to the
 * canvas, placed so that it lies where its box does.
 */
import type { BlockWalker } from '../geometry/blockWalker.ts'
import { boxOrNull } from '../geometry/bounds.ts'
import { finiteOrNull } from '../geometry/boxes.ts'
import { boxOfPoints, DEG, growBox, unionBox } from '../geometry/matrix.ts'
import { OP_L, OP_M, type PathOps } from '../geometry/outlines/pathOps.ts'
import { IN_PLACE, type Placement, pen } from '../geometry/outlines/pen.ts'
import { type RunColor, runAci, runColor } from '../model/colors.ts'
import { textStyleOf } from '../model/document.ts'
import type {
  Box,
  Document,
  Entity,
  MTextEntity,
  Point,
  TextEntity,
  TextStyle,
} from '../model/types.ts'
import {
  DESCENT,
  displayedText,
  type FramedText,
  type TextFrame,
  textCorners,
  textFrame,
} from '../text/metrics.ts'
import { parseMText, shownText } from '../text/mtext.ts'
import {
  type LaidOutGlyph,
  type LaidOutRule,
  layoutLines,
  type MTextLayout,
  measureIn,
  type TextBlock,
  withGlyphs,
} from '../text/mtextLayout.ts'
import { isRawRun, isStackRun, type MTextModel } from '../text/mtextModel.ts'
import { scaledLengths } from '../text/plainText.ts'
import {
  gdtModel,
  isGdtFont,
  shxSubstitute,
  strokeAdvance,
  strokeLayout,
  strokeTop,
} from '../text/strokeFont.ts'
import { Row } from './itemTable.ts'
import {
  type ItemSink,
  type PathItem,
  pathItem,
  type ResolvedStyle,
  type TextItem,
} from './sceneItems.ts'
import { faceFlags, faceOf, restyled, withAci } from './styles.ts'

/** Emits the items of a TEXT (attributes and their definitions included) or an MTEXT. */
export function emitText(
  sink: ItemSink,
  e: TextEntity | MTextEntity,
  place: Placement,
  style: ResolvedStyle,
  rootId: number,
  isPlaceholder = false,
): void {
  const textStyle = styleOf(e, sink.doc)
  if (e.type === 'MTEXT') {
    const text = new PlacedMText(e, place, textStyle)
    if (text.shown) text.emit(sink, style, rootId)
  } else {
    emitSingleLine(sink, e, place, textStyle, style, rootId, isPlaceholder)
  }
}

const styleOf = ({ style }: TextEntity | MTextEntity, doc: Document) => textStyleOf(doc, style)

/** Laying out a text takes long, and an index asks again for each text with every change of a block. */
const knownCorners = new WeakMap<MTextEntity, { style?: TextStyle; corners: readonly Point[] }>()

/** The corners around the lines of a text, as they are drawn. */
export function mtextCorners(e: MTextEntity, doc: Document): readonly Point[] {
  const style = styleOf(e, doc)
  let known = knownCorners.get(e)
  if (!known || known.style !== style) {
    known = { style, corners: new PlacedMText(e, IN_PLACE, style).cornersOfLines() }
    knownCorners.set(e, known)
  }
  return known.corners
}

/** The corners of a frame `gap` around a text; null when it takes no room. */
export function mtextFrame(e: MTextEntity, doc: Document, gap: number): Point[] | null {
  return new PlacedMText(e, IN_PLACE, styleOf(e, doc)).cornersOfFrame(gap)
}

/** The finite box of an entity, with a paragraph text where it is drawn; null for a damaged one. */
export function drawnBox(e: Entity, doc: Document, walker?: BlockWalker): Box | null {
  if (e.type !== 'MTEXT') return finiteOrNull(boxOrNull(e, doc, walker))
  try {
    return finiteOrNull(boxOfPoints(mtextCorners(e, doc)))
  } catch {
    return null
  }
}

/** The text as it stands in the world. Text is never mirrored by its block, only moved and turned. */
function placedText(e: TextEntity, place: Placement, ui: boolean): TextEntity & FramedText {
  if (place === IN_PLACE && !ui) return e
  const placed: TextEntity & FramedText = {
    ...e,
    ui,
    p: place.point(e.p),
    height: (e.height || 1) * place.scale,
    rot: (e.rot || 0) + place.angle / DEG,
  }
  if (e.p2) placed.p2 = place.point(e.p2)
  return placed
}

function emitSingleLine(
  sink: ItemSink,
  source: TextEntity,
  place: Placement,
  textStyle: TextStyle | undefined,
  style: ResolvedStyle,
  rootId: number,
  isPlaceholder: boolean,
): void {
  const e = placedText(source, place, isPlaceholder)
  const text = displayedText(e, textStyle?.fontFile || textStyle?.font)
  if (!text) return
  const frame = textFrame(e, sink.doc)
  if (frame.stroke) {
    const look = continuous(style)
    pen.begin().reachOver(textCorners({ ...frame, top: strokeTop(text) * frame.h }))
    if (sink.putOff(source, place, Row.strokeText, look, rootId)) return
    sink.push(strokeTextItem(text, frame, look, pen.box), rootId)
    return
  }
  pen.begin().reachOver(textCorners(frame))
  if (sink.putOff(source, place, Row.text, style, rootId)) return
  const isFitted = e.hAlign === 3 || e.hAlign === 5
  const item: TextItem = {
    kind: 'text',
    style,
    bbox: pen.box,
    id: 0,
    pos: 0,
    p: isFitted ? frame.o : { x: e.p.x, y: e.p.y },
    h: frame.h,
    rot: frame.rot,
    lines: text.split('\n'),
    wf: frame.wf,
    mtext: false,
    attach: 1,
    boxW: 0,
    hAlign: isFitted ? 0 : e.hAlign || 0,
    vAlign: isFitted ? 0 : e.vAlign || 0,
    font: faceOf(textStyle),
    ...faceFlags(textStyle),
    mt: null,
    lineSpacing: 1,
  }
  if (frame.xf) item.xf = frame.xf
  sink.push(item, rootId)
}

/** Text strokes ignore the linetype. */
function continuous(style: ResolvedStyle): ResolvedStyle {
  return style.lt === 'CONTINUOUS' ? style : restyled(style, { lt: 'CONTINUOUS' })
}

/**
 * A line of text in strokes. Strokes take far more room than the text they draw, so they are made when
 * somebody first asks for them: in a large drawing most text is never seen at a readable size.
 */
function strokeTextItem(text: string, frame: TextFrame, style: ResolvedStyle, bbox: Box): PathItem {
  const { h, wf, xf } = frame
  const toWorld = worldOf(frame)
  const along = Math.cos(frame.rot)
  const up = Math.sin(frame.rot)
  let ops: PathOps | null = null
  return {
    kind: 'path',
    get ops() {
      ops ??= strokeOps(text, frame)
      return ops
    },
    style,
    bbox,
    id: 0,
    pos: 0,
    strokeText: {
      p: toWorld(0, 0),
      h,
      rot: xf ? Math.atan2(xf[1] * along + xf[3] * up, xf[0] * along + xf[2] * up) : frame.rot,
      w: (strokeAdvance(text) ?? 0) * h * wf,
    },
  }
}

/** From along and above the baseline to the world. */
function worldOf({ o, rot, xf }: TextFrame): (along: number, up: number) => Point {
  const cos = Math.cos(rot)
  const sin = Math.sin(rot)
  return (along, up) => {
    const x = o.x + along * cos - up * sin
    const y = o.y + along * sin + up * cos
    return xf ? { x: xf[0] * x + xf[2] * y + xf[4], y: xf[1] * x + xf[3] * y + xf[5] } : { x, y }
  }
}

function strokeOps(text: string, frame: TextFrame): PathOps {
  const { h, wf, t } = frame
  const toWorld = worldOf(frame)
  const ops: PathOps = []
  for (const stroke of strokeLayout(text, h)?.strokes ?? []) {
    for (let i = 0; i < stroke.length; i += 2) {
      const p = toWorld(stroke[i] * wf + stroke[i + 1] * t, stroke[i + 1])
      ops.push(i ? OP_L : OP_M, p.x, p.y)
    }
  }
  return ops
}

/** An MTEXT in world coordinates: parsed, given its style's face, and laid out once for its box. */
class PlacedMText {
  readonly shown: string
  private readonly e: MTextEntity
  private readonly place: Placement
  private readonly textStyle: TextStyle | undefined
  private readonly model: MTextModel
  private readonly block: TextBlock
  private readonly hasStrokes: boolean
  private readonly p: Point
  private readonly h: number
  private readonly rot: number
  private readonly cos: number
  private readonly sin: number
  private readonly boxW: number

  constructor(e: MTextEntity, place: Placement, textStyle: TextStyle | undefined) {
    this.e = e
    this.place = place
    this.textStyle = textStyle
    const font = textStyle?.fontFile || textStyle?.font
    const height = e.height || 1
    const widthFactor = textStyle?.widthFactor || 1
    const own = { height, widthFactor, ...faceFlags(textStyle) }
    this.model = scaled(parseMText(e.text, own), place.scale)
    gdtModel(this.model, isGdtFont(font))
    this.shown = shownText(this.model)
    this.hasStrokes = markStrokeRuns(this.model, font)
    this.p = place.point(e.p)
    this.h = height * place.scale
    this.rot = (e.rot || 0) * DEG + place.angle
    this.cos = Math.cos(this.rot)
    this.sin = Math.sin(this.rot)
    this.boxW = (e.width || 0) * place.scale
    this.block = layoutLines(this.model, {
      width: this.boxW,
      attach: e.attach || 1,
      lineSpacing: e.lineSpacing || 1,
      measure: measureIn(faceOf(textStyle)),
    })
  }

  emit(sink: ItemSink, style: ResolvedStyle, rootId: number): void {
    if (!this.hasStrokes) {
      pen.begin().reachOver(this.cornersOfLines())
      if (!sink.putOff(this.e, this.place, Row.text, style, rootId)) {
        this.emitCanvasText(sink, style, rootId)
      }
      return
    }
    const layout = withGlyphs(this.block)
    const box = this.box()
    for (const line of strokeLines(layout)) this.emitStrokeLine(sink, line, box, style, rootId)
    const glyphs = layout.glyphs.filter(({ stroke, text }) => !stroke && text.trim())
    const rules = layout.rules.filter(({ stroke }) => !stroke)
    if (!glyphs.length && !rules.length) return
    this.emitCanvasText(sink, style, rootId, { ...layout, glyphs, rules })
  }

  private emitCanvasText(
    sink: ItemSink,
    style: ResolvedStyle,
    rootId: number,
    lay?: MTextLayout,
  ): void {
    const item: TextItem = {
      kind: 'text',
      style,
      bbox: this.box(),
      id: 0,
      pos: 0,
      p: this.p,
      h: this.h,
      rot: this.rot,
      lines: this.shown.split('\n'),
      wf: 1,
      mtext: true,
      attach: this.e.attach || 1,
      boxW: this.boxW,
      hAlign: 0,
      vAlign: 0,
      font: faceOf(this.textStyle),
      ...faceFlags(this.textStyle),
      mt: this.model,
      lineSpacing: this.e.lineSpacing || 1,
    }
    if (lay) item.lay = lay
    sink.push(item, rootId)
  }

  /** From the layout's frame, whose y runs down. */
  private toWorld(x: number, y: number): Point {
    const { p, cos, sin } = this
    return { x: p.x + x * cos + y * sin, y: p.y + x * sin - y * cos }
  }

  /** The box of all lines: the frame that they wrap in can be far wider, or narrower than a long word. */
  private box(): Box {
    return pen.begin().reachOver(this.cornersOfLines()).box
  }

  cornersOfLines(): Point[] {
    const { y0, height, lines } = this.block
    let left = Infinity
    let right = -Infinity
    for (const { x, w } of lines) {
      left = Math.min(left, x)
      right = Math.max(right, x + w)
    }
    return this.cornersAround(left, y0, right, y0 + height + DESCENT * lines[lines.length - 1].h)
  }

  private cornersAround(left: number, top: number, right: number, bottom: number): Point[] {
    return [
      this.toWorld(left, top),
      this.toWorld(right, top),
      this.toWorld(right, bottom),
      this.toWorld(left, bottom),
    ]
  }

  /** Those of a frame around the text, as far from its capitals as from its sides; null when it takes no room. */
  cornersOfFrame(gap: number): Point[] | null {
    const { x0, y0, width, height } = this.block
    if (!(width > 0)) return null
    return this.cornersAround(x0 - gap, y0 - gap, x0 + width + gap, y0 + height + gap)
  }

  private emitStrokeLine(
    sink: ItemSink,
    { li, color, strokes }: StrokeLine,
    textBox: Box,
    style: ResolvedStyle,
    rootId: number,
  ): void {
    if (!strokes.length) return
    const ops: PathOps = []
    let strokeBox: Box | null = null
    let left = Infinity
    let right = -Infinity
    for (const stroke of strokes) {
      for (let i = 0; i < stroke.length; i += 2) {
        const p = this.toWorld(stroke[i], stroke[i + 1])
        ops.push(i ? OP_L : OP_M, p.x, p.y)
        strokeBox = growBox(strokeBox, p)
        left = Math.min(left, stroke[i])
        right = Math.max(right, stroke[i])
      }
    }
    let look = continuous(style)
    const ownColor = runColor(color, style)
    if (ownColor) look = withAci(restyled(look, { color: ownColor }), runAci(color, style))
    const item = pathItem(ops, look, unionBox(textBox, strokeBox))
    const line = this.block.lines[li]
    item.strokeText = {
      p: this.toWorld(left, line.y),
      h: line.h,
      rot: this.rot,
      w: right - left,
    }
    sink.push(item, rootId)
  }
}

interface StrokeLine {
  li: number
  color: RunColor | null
  /** In the layout's frame. */
  strokes: number[][]
}

/** The stroke-font content, one group for each colour on each line. */
function strokeLines(layout: MTextLayout): Iterable<StrokeLine> {
  const groups = new Map<string, StrokeLine>()
  const groupOf = ({ li = 0, color }: LaidOutGlyph | LaidOutRule): StrokeLine => {
    const key = `${li} ${color?.rgb ?? color?.aci ?? ''}`
    let group = groups.get(key)
    if (!group) {
      group = { li, color, strokes: [] }
      groups.set(key, group)
    }
    return group
  }
  for (const glyph of layout.glyphs) {
    if (!glyph.stroke) continue
    const { strokes } = strokeLayout(glyph.text, glyph.h, glyph.track) ?? { strokes: [] }
    const slant = Math.tan(glyph.oblique * DEG)
    const group = groupOf(glyph)
    for (const stroke of strokes) {
      const placed: number[] = []
      for (let i = 0; i < stroke.length; i += 2) {
        const up = stroke[i + 1]
        placed.push(glyph.x + stroke[i] * glyph.wf + up * slant, glyph.y - up)
      }
      group.strokes.push(placed)
    }
  }
  for (const rule of layout.rules) {
    if (rule.stroke) groupOf(rule).strokes.push([rule.x1, rule.y, rule.x2, rule.y])
  }
  return groups.values()
}

/** Heights and indents that the content names are drawing units of the space the text was written in. */
function scaled(model: MTextModel, scale: number): MTextModel {
  if (scale === 1) return model
  if (model.base) model.base.h *= scale
  for (const { runs } of model.paras) {
    for (const run of runs) {
      if (isRawRun(run)) run.raw = scaledLengths(run.raw, scale)
      else run.props.h *= scale
    }
  }
  return model
}

/** Marks the runs that the stroke font draws. */
export function markStrokeRuns(model: MTextModel, styleFont: string | undefined): boolean {
  let isAnyMarked = false
  for (const { runs } of model.paras) {
    for (const run of runs) {
      if (isRawRun(run)) continue
      const { props } = run
      if (!shxSubstitute(props.font || styleFont)) continue
      const text = isStackRun(run) ? `${run.stack.a}${run.stack.b}/` : run.text
      if (strokeAdvance(text) === null) continue
      props.stroke = true
      isAnyMarked = true
    }
  }
  return isAnyMarked
}
