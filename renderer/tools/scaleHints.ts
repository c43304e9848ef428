/**
 * Text sizes and patterns begin at the size they have on paper. On a plan in real size that is too small to
 * see, which looks as if they were missing: once for each drawing, the user is told where the scale is.
 */
import { layoutMmPerUnit, viewportScale } from '../../src/core/layouts/viewports.ts'
import { mmPerUnit, rootOf } from '../../src/core/model/document.ts'
import type { DimensionStyle, Document, PatternLine, Point } from '../../src/core/model/types.ts'
import { hatchFamily, lineSpacing } from '../../src/core/scene/drawn/hatchLines.ts'
import { textHeightOnPlan } from '../../src/core/symbols/schedule.ts'
import type { LibrarySymbol } from '../../src/core/symbols/symbol.ts'
import type { AppHost } from '../app/host.ts'
import { shownUnits } from '../app/units.ts'
import type { Viewport } from '../viewport/viewport.ts'

/** In pixels; smaller sizes and gaps can't be seen. */
const VISIBLE = 2
/** Of a sheet on the screen at the size that it has on paper. */
const PIXELS_PER_MM = 4

const toldOfText = new WeakSet<Document>()
const toldOfPattern = new WeakSet<Document>()
const toldOfSymbol = new WeakSet<Document>()
const toldOfSchedule = new WeakSet<Document>()

/** Answers whether it told anything. */
function hint(host: AppHost, told: WeakSet<Document>, size: number, text: string): boolean {
  const { vp } = host
  const drawing = rootOf(vp.doc)
  if ((vp.layout && !vp.mspace) || told.has(drawing) || !(size * pixelsPerUnit(vp) < VISIBLE))
    return false
  told.add(drawing)
  host.toast(text, 9000)
  return true
}

/** On a sheet and through its windows, what counts is the size on paper, from however far it is seen. */
export function pixelsPerUnit({ layout, mspace, view }: Viewport): number {
  if (!layout) return view.zoom
  const scale = mspace ? viewportScale(mspace.sheetWindow) : 1
  return (PIXELS_PER_MM * layoutMmPerUnit(layout.plot)) / scale
}

const heightOnPlan = (host: AppHost): number => textHeightOnPlan(shownUnits(host), 50)

/** Letters as high as on a plan are right, and only seen from afar. */
function hintLetters(host: AppHost, height: number, text: string): boolean {
  // They need more to be told apart than lines do.
  return height < heightOnPlan(host) && hint(host, toldOfText, height / 2, text)
}

export function hintDimensionScale(host: AppHost, { DIMTXT, DIMSCALE }: DimensionStyle): boolean {
  if ((Number(DIMSCALE) || 1) !== 1) return false
  const height = Number(DIMTXT)
  const millimetres = height * mmPerUnit(shownUnits(host))
  // The sizes of a style are those on paper, but perhaps not in the unit of the drawing.
  const isAsOnPaper = millimetres >= 1 && millimetres <= 10
  const scale = isAsOnPaper ? 50 : Number((heightOnPlan(host) / height).toPrecision(2))
  return hintLetters(
    host,
    height,
    `The text of the dimension is too small to see here. For a plan at 1:50, set "Overall scale" of the dimension style to ${scale} (DIMSTYLE, Modify…).`,
  )
}

export function hintTextHeight(host: AppHost, height: number): void {
  const usual = Number(heightOnPlan(host).toPrecision(3))
  hintLetters(
    host,
    height,
    `The text is too small to see here. On a plan at 1:50, the usual height is ${usual}: undo, and enter that.`,
  )
}

/** Whether the area lies between two neighbouring lines. */
function isMissed(line: PatternLine, outline: readonly Point[]): boolean {
  const family = hatchFamily(line)
  if (!family) return true
  const { dx, dy, base, spacing } = family
  const linesBefore = ({ x, y }: Point) =>
    Math.floor(((y - base.y) * dx - (x - base.x) * dy) / spacing)
  const first = linesBefore(outline[0])
  return outline.every((p) => linesBefore(p) === first)
}

/** `outline` is that of what is hatched. */
export function hintPatternScale(
  host: AppHost,
  lines: readonly PatternLine[] | null,
  outline: readonly Point[],
): void {
  if (!lines?.length) return
  if (lines.every((line) => isMissed(line, outline))) {
    host.toast(
      'The lines of the pattern are too far apart to show here. Undo, enter a smaller scale under Hatch at the end of the tools, and click again.',
      9000,
    )
    return
  }
  if (host.defaults.hatchScale !== 1) return
  hint(
    host,
    toldOfPattern,
    Math.min(...lines.map((line) => Math.abs(lineSpacing(line)))),
    'The lines of the pattern are too close together to see here. Undo, enter a larger scale under Hatch at the end of the tools, such as 50, and click again.',
  )
}

/** `size` is how large the symbol lies in the drawing. */
export function hintSymbolScale(host: AppHost, { paper }: LibrarySymbol, size: number): boolean {
  if (!paper || host.symbolsPanel.drawingScale !== 1) return false
  return hint(
    host,
    toldOfSymbol,
    // In fewer pixels than this, a symbol is only a dot.
    size / 3,
    'The symbol is too small to see here. For a plan at 1:50, undo, enter 50 as "Drawing scale 1:" in the Symbols panel, and place it again.',
  )
}

export function hintScheduleScale(host: AppHost, textHeight: number): void {
  if (host.symbolsPanel.drawingScale !== 1) return
  hint(
    host,
    toldOfSchedule,
    textHeight / 2,
    'The schedule is too small to read here. For a plan at 1:50, undo, enter 50 as "Drawing scale 1:" in the Symbols panel, and place it again.',
  )
}
