/** PAN, ZOOM with its options, and ZOOMFACTOR, the speed of the mouse wheel. */
import type { Point } from '../../src/core/model/types.ts'
import { parseZoomFactor, ZOOMFACTOR_MAX, ZOOMFACTOR_MIN } from '../../src/core/view/zoomFactor.ts'
import { entitiesBox, parseZoomInput, type ZoomOption } from '../../src/core/view/zooming.ts'
import type { ToolEvent } from '../viewport/types.ts'
import { Gatherer } from './gatherer.ts'
import { PickTool, previewWindow, Tool, type ToolKey } from './tool.ts'
import type { ToolFamily } from './toolFamily.ts'

/** Corners nearer than this on the screen, in pixels, span nothing. */
const SAME_PX = 1e-9

class PanTool extends Tool {
  override readonly withSelected = 'leaves'
  override get prompt(): string {
    const back = this.h.hasInterrupted ? 'the command' : 'Select'
    return `PAN  drag to move the view (Esc or Enter: back to ${back})`
  }

  override cancel(): void {
    if (!this.h.goBack()) super.cancel()
  }

  override activate(): void {
    this.vp.preview = null
    this.vp.setPanTool(true)
  }

  override deactivate(): void {
    super.deactivate()
    this.vp.setPanTool(false)
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Escape' && key !== 'Enter') return false
    this.cancel()
    return true
  }
}

class ZoomTool extends PickTool {
  override readonly withSelected = 'leaves'
  private readonly gatherer = new Gatherer(this.vp)
  private mode: 'window' | 'object' | null = null
  /** The first corner of the window. */
  private a: Point | null = null

  override get prompt(): string {
    if (this.mode === 'object') return 'ZOOM  select objects, then Enter'
    if (this.a) return 'ZOOM  specify opposite corner'
    if (this.mode === 'window') return 'ZOOM  specify first corner'
    return 'ZOOM  [All/Extents/Window/Previous/Object] or scale (nX) <Window>'
  }

  /** In the midst of a command, even the first corner would be drawn to the last point of that. */
  override get ignoresOrtho(): boolean {
    return true
  }

  override cancel(): void {
    if (!this.h.goBack()) super.cancel()
  }

  override get choosesObjects(): boolean {
    return this.mode === 'object'
  }

  override activate(): void {
    super.activate()
    this.mode = null
    this.a = null
    this.gatherer.begin()
  }

  override deactivate(): void {
    super.deactivate()
    this.gatherer.end()
  }

  /** A step of its own on the way back through the views. */
  private finish(changeView: () => void): void {
    this.h.viewHistory.breakGesture(this.h.viewHistoryKey)
    changeView()
    this.cancel()
  }

  override text(typed: string): boolean {
    const input = this.mode || this.a ? null : parseZoomInput(typed)
    if (!input) return false
    if ('opt' in input) this.choose(input.opt)
    else if ('scale' in input) this.finish(() => this.vp.zoomBy(input.scale))
    else {
      this.cancel()
      this.h.zoomPaperScale(input.k)
    }
    return true
  }

  private choose(option: ZoomOption): void {
    if (option === 'all' || option === 'extents') this.finish(() => this.vp.zoomExtents())
    else if (option === 'previous') {
      if (!this.h.zoomPrevious()) this.h.toast('ZOOM: no previous view.')
      this.cancel()
    } else if (option === 'object' && this.vp.selection.size) this.zoomToObjects()
    else this.setMode(option)
  }

  private setMode(mode: 'window' | 'object'): void {
    this.mode = mode
    this.h.refreshPrompt()
  }

  private zoomToObjects(): void {
    const box = entitiesBox(this.gatherer.entities, this.vp.index)
    if (box) this.finish(() => this.vp.zoomBox(box))
    else this.h.toast('ZOOM Object: select objects first.')
  }

  override down(_p: Point, ev: ToolEvent): void {
    if (this.mode === 'object') this.gatherer.down(ev)
  }

  override up(p: Point, ev: ToolEvent): void {
    if (this.mode === 'object') this.gatherer.up(ev)
    else super.up(p, ev)
  }

  override click(p: Point): void {
    const { a, vp } = this
    if (!a) {
      this.a = p
      this.mode = 'window'
      vp.lastPoint = p
      return
    }
    const from = vp.toScreen(a)
    const to = vp.toScreen(p)
    if (Math.abs(to.x - from.x) < SAME_PX || Math.abs(to.y - from.y) < SAME_PX) {
      this.h.toast('ZOOM Window: the corners must differ in X and Y.')
    } else this.finish(() => vp.zoomCorners(a, p))
  }

  override takeBack(): Point | null {
    const { a } = this
    if (!a) return null
    this.a = null
    this.vp.lastPoint = null
    return a
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter') return super.key(ev)
    if (this.mode === 'object') this.zoomToObjects()
    else if (!this.mode) this.setMode('window')
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    if (this.a) previewWindow(ctx, this.vp, this.a)
    this.gatherer.draw(ctx)
  }
}

class ZoomFactorTool extends Tool {
  override readonly withSelected = 'leaves'
  override get prompt(): string {
    const range = `${ZOOMFACTOR_MIN} to ${ZOOMFACTOR_MAX}`
    return `ZOOMFACTOR  mouse wheel zoom speed, ${range} <${this.vp.settings.zoomFactor}>`
  }

  override text(typed: string): boolean {
    const factor = parseZoomFactor(typed)
    if (factor === null) {
      this.h.toast('ZOOMFACTOR: requires a whole number from 3 to 100.')
      return true
    }
    this.cancel()
    this.h.setZoomFactor(factor)
    this.h.toast(`ZOOMFACTOR = ${factor}`, 2500)
    return true
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Escape' && key !== 'Enter') return false
    this.cancel()
    return true
  }
}

export const viewTools = {
  create: (host) => ({
    pan: new PanTool(host),
    zoom: new ZoomTool(host),
    zoomfactor: new ZoomFactorTool(host),
  }),
  names: { pan: ['p'], zoom: ['z'], zoomfactor: [] },
} satisfies ToolFamily
