/**
 * What a measurement leaves behind when its command ends: a panel with the last result, and marks on the
 * view along what was measured. Both belong to the drawing in front and are never part of it.
 */
import type { Point } from '../../../src/core/model/types.ts'
import { screenAngle } from '../../../src/core/scene/displayView.ts'
import type { AppHost } from '../../app/host.ts'
import { readSetting, storeSetting } from '../../app/settings.ts'
import { el, type StagePanel, stagePanel, toast } from '../../dialogs/kit.ts'
import type { Viewport } from '../../viewport/viewport.ts'
import { tracePoints } from '../tool.ts'

const MARK = '#00d0ff'
export const MARK_FILL = 'rgba(42,140,200,0.2)'
const CROSS = 6

export interface Marks {
  /** The ends of a measured distance, and what is written beside it. */
  a?: Point
  b?: Point
  label?: string
  /** The rings of a measured area. */
  shape?: readonly (readonly Point[])[]
  /** A circle, or an arc with its angles in degrees. */
  arc?: { c: Point; r: number; a0?: number; a1?: number }
  /** The vertex and a point on each ray. */
  angle?: { v: Point; a: Point; b: Point }
}

export interface ResultLines {
  lines: readonly string[]
  units: string
}

interface Result {
  title: string
  make(): ResultLines
  label?: () => string
}

let marks: Marks | null = null
let view: Viewport | null = null
let isShowingLegs = false
let last: Result | null = null
let panel: ResultsPanel | null = null

class ResultsPanel {
  readonly legs: HTMLInputElement
  private readonly title = el('h2')
  private readonly text = el('pre', { class: 'results' })
  private readonly units = el('span')
  private readonly stage: StagePanel

  constructor() {
    this.legs = el('input', {
      type: 'checkbox',
      onchange: () => {
        isShowingLegs = this.legs.checked
        storeSetting('measure.showLegs', isShowingLegs)
        view?.requestRender()
      },
    })
    const button = (text: string, title: string, onclick: () => unknown) =>
      el('button', { type: 'button', class: 'quiet', text, title, 'aria-label': title, onclick })
    const head = el(
      'header',
      null,
      this.title,
      button('Copy', 'Copy the results', () => this.copy()),
      button('×', 'Close', clearMeasureResults),
    )
    const legsTitle = 'Draw the horizontal and vertical legs of a measured distance'
    const foot = el(
      'footer',
      null,
      this.units,
      el('label', { title: legsTitle }, this.legs, 'Show ΔX / ΔY'),
    )
    this.stage = stagePanel({ id: 'measure-panel', label: 'Measure results' })
    this.stage.element.prepend(head)
    this.stage.body.append(this.text)
    this.stage.element.append(foot)
  }

  get isShown(): boolean {
    return this.stage.isShown
  }

  show(title: string, { lines, units }: ResultLines): void {
    this.title.textContent = title
    this.text.textContent = lines.join('\n')
    this.units.textContent = `Units: ${units || 'unitless'}`
    this.legs.checked = isShowingLegs
    this.stage.show()
  }

  hide(): void {
    this.stage.hide()
  }

  private async copy(): Promise<void> {
    try {
      await navigator.clipboard.writeText(this.text.textContent ?? '')
    } catch {
      getSelection()?.selectAllChildren(this.text)
      document.execCommand('copy')
    }
    toast('Copied', 1200)
  }
}

/** Keeps the results in step with the drawing that they belong to. */
export function initMeasureResults(app: AppHost): void {
  let measured = 0
  app.vp.on('doc', () => {
    if (app.active.id !== measured) clearMeasureResults()
    measured = app.active.id
  })
  app.statusItems.add(refreshMeasureResults)
  void readSetting('measure.showLegs').then(setShowLegs)
}

export function setMarks(vp: Viewport, next: Marks | null): void {
  marks = next
  view = vp
  vp.requestRender()
}

export const hasMarks = (): boolean => marks !== null
export const hasResults = (): boolean => panel?.isShown === true
export const legsShown = (): boolean => isShowingLegs

function setShowLegs(on: boolean): void {
  isShowingLegs = on
  if (panel) panel.legs.checked = on
  view?.requestRender()
}

/** Shows a result. Its makers run again whenever the drawing's units or precision may have changed. */
export function showResults(title: string, make: () => ResultLines, label?: () => string): void {
  last = { title, make, label }
  panel ??= new ResultsPanel()
  panel.show(title, make())
}

function refreshMeasureResults(): void {
  if (!last || !hasResults()) return
  const { title, make, label } = last
  panel?.show(title, make())
  if (!label || !marks?.a) return
  const text = label()
  if (text === marks.label) return
  marks.label = text
  view?.requestRender()
}

/** Answers whether there was a panel to close. */
function clearMeasureResults(): boolean {
  const wasShown = hasResults()
  panel?.hide()
  last = null
  if (marks && view) setMarks(view, null)
  return wasShown
}

export function drawMarks(ctx: CanvasRenderingContext2D, vp: Viewport): void {
  if (!marks) return
  const { a, b, label, shape, arc, angle } = marks
  const pen = new MarkPen(ctx, vp)
  if (a && b) {
    if (isShowingLegs) pen.line([a, { x: b.x, y: a.y }, b], [2, 3])
    pen.line([a, b])
    pen.cross(a)
    pen.cross(b)
    if (label) pen.label(label, a, b)
  }
  if (shape) pen.area(shape)
  if (arc) pen.arc(arc)
  if (angle) {
    pen.line([angle.a, angle.v, angle.b])
    pen.cross(angle.v)
  }
}

/** Strokes each path twice: a halo that stands out from any drawing, and the mark itself. */
class MarkPen {
  private readonly ctx: CanvasRenderingContext2D
  private readonly vp: Viewport
  private readonly halo: string

  constructor(ctx: CanvasRenderingContext2D, vp: Viewport) {
    this.ctx = ctx
    this.vp = vp
    this.halo = vp.overlayDark ? 'rgba(0,0,0,0.85)' : 'rgba(255,255,255,0.9)'
  }

  private stroke(dashes: number[]): void {
    const { ctx, halo } = this
    ctx.setLineDash([])
    ctx.lineWidth = 3.5
    ctx.strokeStyle = halo
    ctx.stroke()
    ctx.setLineDash(dashes)
    ctx.lineWidth = 1.5
    ctx.strokeStyle = MARK
    ctx.stroke()
  }

  line(points: readonly Point[], dashes = [6, 4], closed = false): void {
    const { ctx, vp } = this
    ctx.beginPath()
    tracePoints(ctx, vp, points)
    if (closed) ctx.closePath()
    this.stroke(dashes)
  }

  cross(p: Point): void {
    const { ctx } = this
    const { x, y } = this.vp.toScreen(p)
    ctx.beginPath()
    ctx.moveTo(x - CROSS, y)
    ctx.lineTo(x + CROSS, y)
    ctx.moveTo(x, y - CROSS)
    ctx.lineTo(x, y + CROSS)
    this.stroke([])
  }

  label(text: string, a: Point, b: Point): void {
    const { ctx, vp } = this
    const from = vp.toScreen(a)
    const to = vp.toScreen(b)
    const at = [(from.x + to.x) / 2 + 8, (from.y + to.y) / 2 - 8] as const
    ctx.setLineDash([])
    ctx.font = '12px "Segoe UI", sans-serif'
    ctx.lineWidth = 3
    ctx.strokeStyle = this.halo
    ctx.strokeText(text, ...at)
    ctx.fillStyle = MARK
    ctx.fillText(text, ...at)
  }

  area(rings: readonly (readonly Point[])[]): void {
    const { ctx, vp } = this
    ctx.beginPath()
    for (const ring of rings) tracePoints(ctx, vp, ring)
    ctx.fillStyle = MARK_FILL
    ctx.fill('evenodd')
    for (const ring of rings) if (ring.length > 1) this.line(ring, [6, 4], true)
  }

  arc({ c, r, a0, a1 }: NonNullable<Marks['arc']>): void {
    const { ctx, vp } = this
    const { x, y } = vp.toScreen(c)
    const angle = (degrees: number) => screenAngle(vp.view, (degrees * Math.PI) / 180)
    ctx.beginPath()
    if (a0 === undefined || a1 === undefined) ctx.arc(x, y, r * vp.view.zoom, 0, 2 * Math.PI)
    else ctx.arc(x, y, r * vp.view.zoom, angle(a0), angle(a1), true)
    this.stroke([6, 4])
    this.cross(c)
  }
}
