/**
 * MEASUREGEOM and AREA: distances, radii, angles and areas. On a sheet, what lies inside one of its windows is
 * measured in the model, with its size on the sheet beside it.
 */
import { bearing } from '../../../src/core/geometry/coordinates.ts'
import { ccwSweep, DEG, dist } from '../../../src/core/geometry/matrix.ts'
import {
  angleAt,
  entityMeasure,
  formatLength,
  formatNumber,
  loopMeasure,
  type Measure,
  unitLabel,
} from '../../../src/core/geometry/measure.ts'
import { tessellate } from '../../../src/core/geometry/tessellate.ts'
import { polar } from '../../../src/core/geometry/vectors.ts'
import {
  layoutMmPerUnit,
  paperToModel,
  viewportAt,
  viewportClipEntity,
  viewportPrintScale,
  viewportScale,
} from '../../../src/core/layouts/viewports.ts'
import { mmPerUnit } from '../../../src/core/model/document.ts'
import { makeHatch } from '../../../src/core/model/entities.ts'
import type { Entity, Point, ViewportEntity } from '../../../src/core/model/types.ts'
import type { AppHost, ToolContract } from '../../app/host.ts'
import { ensureUnits, unitsOf } from '../../app/units.ts'
import { TO_READ, type ToolEvent } from '../../viewport/types.ts'
import type { Viewport } from '../../viewport/viewport.ts'
import { findHatchBoundary } from '../hatchBoundary.ts'
import { strokePoints, type ToolKey, takeLastPoint, tellDropped, tracePoints } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { angleBetween, angleGeom, type PickedSegment, segmentAt } from './angles.ts'
import {
  drawMarks,
  hasMarks,
  hasResults,
  MARK_FILL,
  type Marks,
  setMarks,
  showResults,
} from './results.ts'

/** Where more lie over each other, no outline is meant. */
const MOST_OVER_OUTLINE = 10

type Mode = 'distance' | 'radius' | 'angle' | 'area'
type SubMode = 'pick' | 'vertex' | 'points' | 'object'
type Format = (value: number) => string
type Shape = readonly (readonly Point[])[]
type SumMode = 'add' | 'subtract'
type AreaMeasure = Measure & { loops?: number }

const MODES = '   [Distance/Radius/aNgle/ARea/eXit]'
const MODE_WORDS: Readonly<Record<string, Mode>> = {
  d: 'distance',
  distance: 'distance',
  r: 'radius',
  radius: 'radius',
  n: 'angle',
  a: 'angle',
  angle: 'angle',
  ar: 'area',
  area: 'area',
}

/** An area of a sum. */
interface Summand {
  mode: SumMode
  measure: AreaMeasure
  shape: Shape
  /** The window of the sheet that it lies in, and what it is in the model behind that. */
  vp: ViewportEntity | null
  model: number
}

class MeasureGeomTool implements ToolContract {
  readonly withSelected = 'leaves'
  readonly command: 'MEASUREGEOM' | 'AREA'
  mode: Mode = 'distance'
  sub: SubMode = 'pick'
  pts: Point[] = []
  private picked: PickedSegment | null = null
  /** What the next area does to the sum; null while there is none. */
  private summing: SumMode | null = null
  /** The newest last. */
  private summands: readonly Summand[] = []
  /** The sheet's windows and their clip boundaries, while they are needed. */
  private vports: Entity[] | null = null
  private readonly h: AppHost
  private readonly vp: Viewport

  constructor(host: AppHost, command: 'MEASUREGEOM' | 'AREA' = 'MEASUREGEOM') {
    this.h = host
    this.vp = host.vp
    this.command = command
  }

  get prompt(): string {
    const [text, offersModes] = this.ask()
    return `${this.command}  ${text}${offersModes && this.command === 'MEASUREGEOM' ? MODES : ''}`
  }

  private ask(): readonly [text: string, offersModes: boolean] {
    const { mode, sub, pts, picked, summing } = this
    switch (mode) {
      case 'distance':
        return [pts.length ? 'second point' : 'first point', true]
      case 'radius':
        return ['select an arc or circle', true]
      case 'angle': {
        if (sub === 'vertex') {
          const asked = ['angle vertex', 'first end point of angle', 'second end point of angle']
          return [asked[pts.length], true]
        }
        const first = 'select an arc or line, or Enter to specify a vertex'
        return [picked ? 'select second line' : first, true]
      }
      case 'area': {
        const tag = summing ? `(${summing.toUpperCase()} mode) ` : ''
        if (sub === 'object') {
          const asked = 'select a closed object, or click inside a closed shape (Enter = points)'
          return [tag + asked, false]
        }
        if (pts.length) return [`${tag}next point (C or Enter = close, U = undo)`, false]
        const options = [
          'Object',
          summing !== 'add' && 'Add area',
          summing !== 'subtract' && 'Subtract area',
          'eXit',
        ]
        return [`${tag}first corner point or [${options.filter(Boolean).join('/')}] <Object>`, true]
      }
    }
  }

  activate(): void {
    this.vp.preview = (ctx) => this.draw(ctx)
    this.setMode(this.command === 'AREA' ? 'area' : 'distance')
    void this.askUnits()
  }

  deactivate(): void {
    const { vp } = this
    tellDropped(this.h, this.command, this.pts)
    vp.preview = hasMarks() && hasResults() ? (ctx) => drawMarks(ctx, vp) : null
    vp.rubber = null
    this.reset()
  }

  cancel(): void {
    this.reset()
    this.h.setTool('select')
  }

  rightClick(): void {
    this.key({ key: 'Enter' })
  }

  up(p: Point, ev: ToolEvent): void {
    if (ev.dragged) return
    this.vp.givenPoint = p
    this.click(p, ev)
  }

  /** Lengths mean nothing in a drawing without units until the user has said what one is. */
  private async askUnits(): Promise<void> {
    const { active } = this.h
    if (!active || unitsOf(active)) return
    const asked = ensureUnits(active).then((units) => ({ units }))
    const answer = await this.h.answerHere(asked)
    if (!answer) return
    if (answer.units === null) this.cancel()
    else this.h.refreshStatus()
    this.h.refreshPrompt()
  }

  setMode(mode: Mode): void {
    this.clearMarks()
    this.mode = mode
    this.summing = null
    this.summands = []
    this.sub = mode === 'area' ? 'points' : 'pick'
    this.reset()
  }

  reset(): void {
    this.pts = []
    this.picked = null
    this.vports = null
    this.vp.lastPoint = null
  }

  private clearMarks(): void {
    if (hasMarks()) setMarks(this.vp, null)
  }

  private mark(marks: Marks): void {
    setMarks(this.vp, marks)
  }

  text(typed: string): boolean {
    const word = typed.trim().toLowerCase()
    const isExit = word === 'x' || word === 'exit'
    const isTaken = (this.mode === 'area' && this.areaOption(word)) || isExit
    if (isExit) this.cancel()
    if (isTaken) return true
    if (word === 'v' && this.mode === 'angle' && !this.picked) {
      this.sub = 'vertex'
      this.pts = []
      return true
    }
    if (this.command !== 'MEASUREGEOM' || !Object.hasOwn(MODE_WORDS, word)) return false
    this.setMode(MODE_WORDS[word])
    return true
  }

  private areaOption(word: string): boolean {
    const { pts, vp } = this
    if (word === 'o' || word === 'object') {
      this.sub = 'object'
      this.pts = []
      vp.lastPoint = null
    } else if (word === 'a' || word === 'add') this.sum('add')
    else if (word === 's' || word === 'subtract') this.sum('subtract')
    else if (word === 'c' && pts.length > 2) this.closeArea()
    else if (word === 'u') {
      if (pts.length || this.summands.length) this.h.undo()
      else this.h.toast(`${this.command}: nothing to undo.`)
    } else return false
    return true
  }

  takeBack(): Point | (() => void) | null {
    const { picked } = this
    this.picked = null
    const taken = picked?.at ?? takeLastPoint(this.vp, this.pts) ?? this.takeArea()
    if (taken) this.vp.requestRender()
    return taken
  }

  private takeArea(): (() => void) | null {
    const { summing } = this
    const newest = this.summands.at(-1)
    if (!newest) return null
    this.summands = this.summands.slice(0, -1)
    this.summing = newest.mode
    this.clearMarks()
    const sum = this.sumSoFar()
    this.result(`Area (${newest.mode})`, () => [sum()])
    return () => {
      this.reset()
      this.summing = newest.mode
      this.addArea(newest.measure, newest.shape)
      // Another may have been chosen for the next area.
      this.summing = summing
    }
  }

  private sum(mode: SumMode): void {
    this.summing = mode
    this.reset()
    this.sub = 'points'
  }

  key({ key }: ToolKey): boolean {
    if (key === 'Escape') this.cancel()
    else if (key === 'Enter') this.enter()
    else return false
    this.vp.requestRender()
    return true
  }

  private enter(): void {
    const { mode, sub, pts, picked } = this
    if (mode === 'area') {
      if (sub === 'object') this.sub = 'points'
      else if (pts.length > 2) this.closeArea()
      else if (pts.length) this.reset()
      else this.sub = 'object'
    } else if (mode === 'angle' && sub === 'pick' && !picked) {
      this.sub = 'vertex'
      this.pts = []
    } else if (pts.length || picked) {
      this.reset()
      if (mode === 'angle') this.sub = 'pick'
    } else this.cancel()
    this.h.refreshPrompt()
  }

  click(p: Point, ev?: ToolEvent): void {
    const raw = ev?.raw ?? p
    // An undo may have changed them.
    this.vports = null
    if (this.mode === 'distance') this.clickDistance(p)
    else if (this.mode === 'radius') this.pickRadius(raw)
    else if (this.mode === 'angle') this.clickAngle(p, raw)
    else if (this.sub === 'object') this.pickArea(raw)
    else {
      if (!this.pts.length) this.clearMarks()
      this.addPoint(p)
    }
    this.vp.requestRender()
  }

  private addPoint({ x, y }: Point): void {
    this.pts.push({ x, y })
    this.vp.lastPoint = { x, y }
  }

  /** The sheet's window that holds every one of these points; null when they are measured as they are. */
  throughViewport(pts: readonly Point[]): ViewportEntity | null {
    const { layout, mspace, doc } = this.vp
    if (!layout || mspace || !pts.length) return null
    this.vports ??= doc.entities.flatMap((entity): Entity[] => {
      if (entity.type !== 'VIEWPORT') return []
      const boundary = viewportClipEntity(entity, doc.entities)
      return boundary ? [entity, boundary] : [entity]
    })
    const vports = this.vports
    const found = viewportAt(vports, pts[0])
    return found && pts.every((p) => viewportAt(vports, p) === found) ? found : null
  }

  private get units(): number {
    return unitsOf(this.h.active)
  }

  readonly len: Format = (value) => formatLength(value, this.h.fileDoc.header.luprec, this.units)
  readonly area: Format = (value) =>
    formatLength(value, this.h.fileDoc.header.luprec, this.units, 2)

  /**
   * Writes a value in the model with the one on the sheet; the latter alone where there is no window between.
   * To be taken when measuring: a result may be written again when the sheet is no longer shown.
   */
  get dual() {
    const plot = this.vp.layout?.plot
    const { sheetUnit } = this
    return (model: number, sheet: number, v: ViewportEntity | null, format: Format): string => {
      const onSheet = format(sheet * sheetUnit() ** (format === this.area ? 2 : 1))
      if (!v || !plot) return onSheet
      const scale = Number(viewportPrintScale(v, plot, this.units).toPrecision(6))
      return `${format(model)}  (sheet ${onSheet}, viewport 1:${scale})`
    }
  }

  /** How many drawing units a unit of the sheet shown is: a sheet may be in inches, a drawing in metres. */
  private get sheetUnit(): () => number {
    const { layout, mspace } = this.vp
    if (!layout || mspace) return () => 1
    return () => layoutMmPerUnit(layout.plot) / mmPerUnit(this.units)
  }

  result(title: string, lines: () => readonly string[], label?: () => string): void {
    showResults(title, () => ({ lines: lines(), units: unitLabel(this.units) }), label)
  }

  private clickDistance(p: Point): void {
    const [a] = this.pts
    if (!a) {
      this.clearMarks()
      this.addPoint(p)
      return
    }
    const v = this.throughViewport([a, p])
    const [from, to] = v ? [paperToModel(v, a), paperToModel(v, p)] : [a, p]
    const length = dist(from, to)
    const sheet = dist(a, p)
    const delta = { x: to.x - from.x, y: to.y - from.y }
    this.reset()
    const { dual, sheetUnit } = this
    const measured = (value: number) => this.len(v ? value : value * sheetUnit())
    const label = () => measured(length)
    this.mark({ a, b: { x: p.x, y: p.y }, label: label() })
    const lines = () => [
      `Distance = ${dual(length, sheet, v, this.len)}`,
      `Delta X = ${measured(delta.x)}, Delta Y = ${measured(delta.y)}`,
      `Angle in XY plane = ${degrees(bearing(from, to, this.h.fileDoc.header))}`,
    ]
    this.result('Distance', lines, label)
  }

  private pickRadius(raw: Point): void {
    const entity = this.vp.pickLine(raw, TO_READ)
    if (entity?.type !== 'CIRCLE' && entity?.type !== 'ARC') {
      this.h.toast('Select an arc or a circle.')
      return
    }
    const { c, r } = entity
    const angles = entity.type === 'ARC' ? { a0: entity.a0, a1: entity.a1 } : {}
    this.mark({ arc: { c, r, ...angles } })
    const v = this.throughViewport([c, raw])
    const scale = v ? viewportScale(v) : 1
    const { dual } = this
    this.result('Radius', () => [
      `Radius = ${dual(r * scale, r, v, this.len)}`,
      `Diameter = ${dual(2 * r * scale, 2 * r, v, this.len)}`,
    ])
  }

  clickAngle(p: Point, raw: Point): void {
    if (this.sub === 'vertex') {
      this.addPoint(p)
      const [v, a, b] = this.pts
      if (!b) return
      this.reset()
      this.sub = 'pick'
      this.mark({ angle: { v, a, b } })
      this.angleResult(angleAt(v, a, b))
      return
    }
    const entity = this.vp.pickLine(raw, TO_READ)
    if (!entity) return
    if (!this.picked && entity.type === 'ARC') {
      const { c, r, a0, a1 } = entity
      const on = (angle: number) => polar(c, r, angle * DEG)
      this.mark({ arc: { c, r, a0, a1 }, angle: { v: c, a: on(a0), b: on(a1) } })
      this.angleResult(ccwSweep(a0 * DEG, a1 * DEG) / DEG)
      return
    }
    const segment = segmentAt(entity, raw)
    if (!segment) {
      this.h.toast('Select a line, a straight polyline segment or an arc.')
      return
    }
    const first = this.picked
    this.picked = first ? null : segment
    if (!first) return
    const angle = angleGeom(first, segment)
    if (angle) this.mark({ angle })
    this.angleResult(angleBetween(first, segment))
  }

  private angleResult(angle: number): void {
    this.result('Angle', () => [`Angle = ${degrees(angle)}`])
  }

  closeArea(): void {
    const { pts } = this
    this.reset()
    this.addArea(loopMeasure(pts), [[...pts, pts[0]]])
  }

  pickArea(raw: Point): void {
    const found = this.measuredAt(raw) ?? this.measuredAround(raw)
    if (found) this.addArea(found.measure, found.shape)
    else if (found === null) {
      this.h.toast(
        'Select a closed polyline, circle, ellipse, hatch or closed spline, or click inside a closed shape.',
      )
    }
  }

  /** The closed object at a point, also where other lines were drawn along its outline. */
  private measuredAt(raw: Point) {
    const exclude = new Set<number>()
    while (exclude.size < MOST_OVER_OUTLINE) {
      const entity = this.vp.pick(raw, { ...TO_READ, exclude })
      const found = entity && this.measured(entity)
      if (!entity || found) return found
      exclude.add(entity.id)
    }
    return null
  }

  private measured(entity: Entity): { measure: Measure; shape: Shape } | null {
    const shape = tessellate(entity, this.vp.doc)
    const measure = entityMeasure(entity, entity.type === 'SPLINE' ? shape[0] : null)
    return measure && { measure, shape }
  }

  /** The region around a point; undefined when it can't be sought, which the user has been told. */
  private measuredAround(raw: Point) {
    try {
      const loops = findHatchBoundary(this.vp.doc, raw, this.vp)
      return loops ? this.measured(makeHatch(loops, {})) : null
    } catch (error) {
      this.h.toast((error as Error).message)
      return undefined
    }
  }

  /** To be taken when measuring, as `dual` is. */
  private sumSoFar(): () => string {
    const { dual, summands } = this
    const total = (sizeOf: (summand: Summand) => number) =>
      summands.reduce((sum, each) => sum + (each.mode === 'add' ? 1 : -1) * sizeOf(each), 0)
    const model = total((each) => each.model)
    const sheet = total(({ measure }) => measure.area)
    const windows = new Set(summands.map(({ vp }) => vp))
    const vp = windows.size === 1 ? summands[0].vp : null
    // Windows have scales of their own: on the sheet, their sum would mean nothing.
    const isOfModel = windows.size > 1 && !windows.has(null)
    return () => `Total area = ${isOfModel ? this.area(model) : dual(model, sheet, vp, this.area)}`
  }

  addArea(measure: AreaMeasure, shape: Shape): void {
    this.mark({ shape })
    const { summing, dual } = this
    const { area, perimeter, loops = 1 } = measure
    const v = this.throughViewport(shape.flat())
    const scale = v ? viewportScale(v) : 1
    const model = area * scale * scale
    if (summing) {
      this.summands = [...this.summands, { mode: summing, measure, shape, vp: v, model }]
    }
    const sum = summing && this.sumSoFar()

    const lines = () => {
      const size = dual(model, area, v, this.area)
      const length = dual(perimeter * scale, perimeter, v, this.len)
      return [
        ...(v
          ? [`Area = ${size}`, `Perimeter = ${length}`]
          : [`Area = ${size}, Perimeter = ${length}`]),
        ...(loops > 1 ? [`${loops} loops (separate areas added, holes subtracted)`] : []),
        ...(sum ? [sum()] : []),
      ]
    }
    this.result(summing ? `Area (${summing})` : 'Area', lines)
  }

  draw(ctx: CanvasRenderingContext2D): void {
    const { vp, pts, mode, sub } = this
    const { cursor } = vp
    drawMarks(ctx, vp)
    if (!pts.length) return
    ctx.setLineDash([])
    ctx.lineWidth = 1
    ctx.strokeStyle = vp.inkColor
    if (mode === 'area') {
      ctx.beginPath()
      tracePoints(ctx, vp, [...pts, cursor])
      ctx.closePath()
      ctx.fillStyle = MARK_FILL
      ctx.fill('evenodd')
      ctx.stroke()
    } else if (mode === 'distance') {
      const [from] = pts
      strokePoints(ctx, vp, [from, cursor])
      const v = this.throughViewport([from, cursor])
      const length = dist(from, cursor) * (v ? viewportScale(v) : this.sheetUnit())
      const at = vp.toScreen(cursor)
      ctx.font = '12px "Segoe UI", sans-serif'
      ctx.fillStyle = vp.inkColor
      ctx.fillText(this.len(length), at.x + 14, at.y + 18)
    } else if (sub === 'vertex') {
      const [v, a] = pts
      strokePoints(ctx, vp, a ? [a, v, cursor] : [v, cursor])
    }
  }
}

const degrees = (angle: number) => `${formatNumber(angle, 4)}°`

export const measureTools = {
  create: (host) => ({
    measure: new MeasureGeomTool(host),
    area: new MeasureGeomTool(host, 'AREA'),
  }),
  names: { measure: ['mea', 'measuregeom', 'di', 'dist'], area: ['aa'] },
} satisfies ToolFamily
