/** MVIEW, which puts a window on the model onto a sheet, and VPLAYER, which freezes layers in windows. */
import { addEntities } from '../../src/core/edit/editCommands.ts'
import { matchLayerNames } from '../../src/core/layouts/frozenLayers.ts'
import {
  isPaperViewport,
  makePaperViewport,
  makeViewport,
  modelViewports,
  viewportAt,
} from '../../src/core/layouts/viewports.ts'
import type { Point, ViewportEntity } from '../../src/core/model/types.ts'
import { counted } from '../dialogs/counted.ts'
import { currentWindow, paperPoint } from '../layouts/mspace.ts'
import { freezeInWindows } from '../layouts/vpFreeze.ts'
import type { ToolEvent } from '../viewport/types.ts'
import { frozenHere, PickTool, previewWindow, Tool, type ToolKey } from './tool.ts'
import type { ToolFamily } from './toolFamily.ts'

/** Corners nearer than this span nothing. */
const SAME = 1e-9

class MviewTool extends Tool {
  private a: Point | null = null

  override get prompt(): string {
    return this.a ? 'MVIEW  opposite corner' : 'MVIEW  first corner of the viewport'
  }

  override get ignoresOrtho(): boolean {
    return this.a !== null
  }

  override activate(): void {
    super.activate()
    this.a = null
  }

  override click(p: Point): void {
    const { a, vp } = this
    if (!vp.layout || vp.mspace) {
      this.h.toast(
        vp.mspace
          ? 'MV works on the sheet: leave the viewport first (PSPACE).'
          : 'MV works on a layout tab.',
      )
      this.cancel()
      return
    }
    this.setCorner(a ? null : p)
    if (a && Math.abs(p.x - a.x) > SAME && Math.abs(p.y - a.y) > SAME) {
      const hasPaper = vp.doc.entities.some((e) => e.type === 'VIEWPORT' && isPaperViewport(e))
      const paper = hasPaper ? [] : [makePaperViewport(vp.layout)]
      addEntities(this.h.session, [...paper, this.window(a, p)])
    }
  }

  override takeBack(): Point | null {
    const { a } = this
    this.setCorner(null)
    return a
  }

  private setCorner(corner: Point | null): void {
    this.a = corner
    this.vp.lastPoint = corner
    this.h.refreshPrompt()
  }

  /** Shows the whole model. */
  private window(a: Point, b: Point): ViewportEntity {
    const { vp } = this
    const ids = modelViewports(vp.doc.entities).map(({ vpId }) => vpId)
    const vpId = ids.reduce((highest, id) => Math.max(highest, id), 1) + 1
    const window = makeViewport(a, b, vp.modelScene?.([]).bbox, vpId)
    const { layer } = this.h.state
    return Object.assign(window, { layer })
  }

  override key({ key }: ToolKey): boolean {
    if (key === 'Escape') {
      if (this.a) this.setCorner(null)
      else this.cancel()
    }
    return key === 'Escape' || key === 'Enter'
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    if (this.a) previewWindow(ctx, this.vp, this.a)
  }
}

type Mode = 'freeze' | 'thaw' | 'reset'

const MODES: Readonly<Record<string, Mode>> = {
  f: 'freeze',
  freeze: 'freeze',
  t: 'thaw',
  thaw: 'thaw',
  r: 'reset',
  reset: 'reset',
}
const ALL = ['a', 'all', 'all viewports']
const SELECT = ['s', 'select', 'select viewports']
const CURRENT = ['', 'c', 'current', 'current viewport']

class VplayerTool extends PickTool {
  override readonly withSelected = 'leaves'
  private step: 'option' | 'layers' | 'viewports' | 'select' = 'option'
  private mode: Mode = 'freeze'
  private names: string[] = []
  /** By their ids: an undo may put other objects in their place. */
  private readonly picked = new Set<number>()

  override get prompt(): string {
    const questions = {
      option: 'Enter an option [Freeze/Thaw/Reset]:',
      layers: `Enter layer name(s) to ${this.mode} (comma list, * wildcard):`,
      viewports: 'Apply to [All viewports/Select viewports/Current viewport] <Current>:',
      select: `Select viewports (${this.picked.size} selected, Enter = done):`,
    }
    return `VPLAYER  ${questions[this.step]}`
  }

  override get tracks(): boolean {
    return false
  }

  override activate(): void {
    super.activate()
    this.step = 'option'
    this.names = []
    this.picked.clear()
    if (this.vp.layout) return
    this.h.toast('VPLAYER works on a layout tab.')
    this.cancel()
  }

  private get windows(): ViewportEntity[] {
    return modelViewports(this.vp.layout?.entities ?? [])
  }

  private goTo(step: typeof this.step): true {
    this.step = step
    this.h.refreshPrompt()
    return true
  }

  override text(typed: string): boolean {
    const text = typed.trim()
    const word = text.toLowerCase()
    if (this.step === 'option' && Object.hasOwn(MODES, word)) {
      this.mode = MODES[word]
      return this.goTo('layers')
    }
    if (this.step === 'layers' && text) return this.takeNames(text)
    return this.step === 'viewports' && this.takeViewports(word)
  }

  private takeNames(list: string): true {
    const { names, missing } = matchLayerNames(this.h.fileDoc, list)
    if (missing.length) this.h.toast(`VPLAYER: no layer named ${missing.join(', ')}.`)
    this.names = names
    return names.length ? this.goTo('viewports') : true
  }

  private takeViewports(word: string): boolean {
    if (ALL.includes(word)) this.apply(this.windows)
    else if (SELECT.includes(word)) this.goTo('select')
    else if (CURRENT.includes(word)) {
      const window = currentWindow(this.h)
      if (window) this.apply([window])
      else {
        this.h.toast(
          'VPLAYER: there is no current viewport; enter MSPACE in one, select one, or use All / Select.',
        )
      }
    } else return false
    return true
  }

  override click(p: Point, ev?: ToolEvent): void {
    const { vp, picked } = this
    if (this.step !== 'select' || !vp.layout) return
    const window = viewportAt(vp.layout.entities, ev ? paperPoint(vp, ev.sx, ev.sy) : p)
    if (window) picked.add(window.id)
    this.h.refreshPrompt()
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter') return super.key(ev)
    if (this.step === 'viewports') this.takeViewports('')
    else if (this.step === 'select' && this.picked.size) {
      this.apply(this.windows.filter(({ id }) => this.picked.has(id)))
    } else this.cancel()
    return true
  }

  private apply(windows: readonly ViewportEntity[]): void {
    const { h, names } = this
    const freeze = this.mode === 'freeze'
    const count = freezeInWindows(h, windows, names, freeze)
    const state = freeze ? 'frozen' : 'thawed'
    const done = `VPLAYER: ${names.join(', ')} ${state} in ${counted(count, 'viewport')}.`
    const { layer } = h.state
    const current = currentWindow(h)
    // One message: a second would take the place of the first.
    if (freeze && names.includes(layer) && current && windows.includes(current)) {
      h.toast(`${done} ${frozenHere(layer)}`, 4000)
    } else h.toast(done, 2500)
    this.cancel()
  }
}

export const layoutTools = {
  create: (host) => ({ mview: new MviewTool(host), vplayer: new VplayerTool(host) }),
  names: { mview: ['mv'], vplayer: [] },
} satisfies ToolFamily
