/** MKC, MKR and MKT: a circle, a rectangle or a place with a reviewer's comment. */
import { addMarkup } from '../../src/core/markups/edits.ts'
import type { MarkupGeometry } from '../../src/core/markups/markups.ts'
import type { MarkupKind } from '../../src/core/markups/metadata.ts'
import type { DisplayView, Point } from '../../src/core/model/types.ts'
import type { AppHost } from '../app/host.ts'
import { hintTextHeight, pixelsPerUnit } from '../tools/scaleHints.ts'
import { Tool, type ToolKey } from '../tools/tool.ts'
import type { ToolFamily } from '../tools/toolFamily.ts'
import { authorOf, ensureReviewer } from './reviewer.ts'
import { tellIfHidden } from './visibility.ts'

const NO_SIZE = 1e-12
const PEN = '#e02020'

/** In pixels; smaller letters are hard to read. */
const READABLE = 10

const rounded = (height: number) => Number(height.toPrecision(2))

abstract class MarkupTool extends Tool {
  /** The centre or the first corner. */
  protected a: Point | null = null
  /** The geometry is complete, and its comment is being asked for. */
  protected busy = false

  override activate(): void {
    super.activate()
    this.a = null
    this.busy = false
  }

  protected begin(p: Point): void {
    this.a = p
    this.vp.lastPoint = p
    this.h.refreshPrompt()
  }

  override takeBack(): Point | null {
    const { a } = this
    if (!a || this.busy) return null
    this.a = null
    this.vp.lastPoint = null
    return a
  }

  /** The height of a comment that can be read, here and on paper. */
  protected readableHeight(): number {
    return rounded(READABLE / Math.min(this.vp.view.zoom, pixelsPerUnit(this.vp)))
  }

  /** The proposed height of the comment beside a shape of this size. */
  protected heightBeside(size: number): number {
    const { layout, mspace } = this.vp
    // A sentence must find room on a sheet, which may be seen from afar.
    const least = layout && !mspace ? READABLE / pixelsPerUnit(this.vp) : this.readableHeight()
    return rounded(Math.max(size / 12, least))
  }

  protected async finish<Kind extends MarkupKind>(
    kind: Kind,
    geometry: MarkupGeometry[Kind],
    height: number,
  ): Promise<void> {
    const { h, vp } = this
    this.busy = true
    vp.lastPoint = null
    h.refreshPrompt()
    const ended = this.comment(kind, geometry, height)
    const end = () => true
    // What came to the front meanwhile has started the tool anew.
    if (await h.answerHere(ended.then(end, end))) {
      this.a = null
      this.busy = false
      h.refreshPrompt()
      vp.requestRender()
    }
    await ended
  }

  /** Asks for what a markup needs besides its place, and adds it. */
  private async comment<Kind extends MarkupKind>(
    kind: Kind,
    geometry: MarkupGeometry[Kind],
    proposed: number,
  ): Promise<void> {
    const { h } = this
    const { active, session, doc } = h
    await ensureReviewer(h)
    let answer: { text: string; height: number } | null = { text: '', height: proposed }
    for (;;) {
      const { text: value, height: size } = answer
      answer = await h.askText({ title: 'Markup comment', value, height: size })
      if (!answer) return
      if (h.active !== active || h.session !== session || h.doc !== doc) {
        h.toast('Markup not added: the drawing was switched.')
        return
      }
      const comment = answer.text.replaceAll('\r', '').trim().replaceAll('\n', ' ')
      if (!comment) {
        h.toast('A markup needs a short comment; nothing was added.')
        return
      }
      const rev = h.markupPanel.round()
      const { height } = answer
      const no = h.markupPanel.markupStartNo ?? undefined
      try {
        addMarkup(session, kind, geometry, { comment, author: authorOf(h), rev, height, no })
      } catch (error) {
        if (!(error instanceof RangeError)) throw error
        h.toast(error.message)
        continue
      }
      hintTextHeight(h, height)
      tellIfHidden(h, doc)
      h.markupPanel.useRound(active, rev)
      h.markupPanel.markupStartNo = null
      h.markupPanel.render()
      return
    }
  }

  override key({ key }: ToolKey): boolean {
    if (key === 'Escape' && this.a) {
      this.a = null
      this.vp.lastPoint = null
      this.h.refreshPrompt()
      this.vp.requestRender()
      return true
    }
    if (key === 'Escape') this.cancel()
    // Enter is taken: a markup tool goes on until it is left.
    return key === 'Escape' || key === 'Enter'
  }

  protected pen(ctx: CanvasRenderingContext2D): void {
    ctx.strokeStyle = PEN
    ctx.setLineDash([6, 4])
    ctx.lineWidth = 1.5
  }
}

class MarkupCircleTool extends MarkupTool {
  override get prompt(): string {
    return `MARKUP CIRCLE  ${this.a ? 'radius (click or type)' : 'center point'}`
  }

  override click(p: Point): void {
    if (this.busy) return
    if (this.a) this.radius(Math.hypot(p.x - this.a.x, p.y - this.a.y))
    else this.begin(p)
  }

  private radius(r: number): boolean {
    if (!this.a || !(r > NO_SIZE && r < Infinity)) return false
    void this.finish('circle', { c: this.a, r }, this.heightBeside(2 * r))
    return true
  }

  override text(typed: string): boolean {
    return !this.busy && typed.trim() !== '' && this.radius(Number(typed))
  }

  override draw(ctx: CanvasRenderingContext2D, { zoom }: DisplayView): void {
    const { a, busy, vp } = this
    if (!a || busy || !vp.cursor) return
    const centre = vp.toScreen(a)
    this.pen(ctx)
    ctx.beginPath()
    ctx.arc(centre.x, centre.y, zoom * Math.hypot(vp.cursor.x - a.x, vp.cursor.y - a.y), 0, 7)
    ctx.stroke()
  }
}

class MarkupRectTool extends MarkupTool {
  override get prompt(): string {
    return `MARKUP RECTANGLE  ${this.a ? 'opposite corner' : 'first corner'}`
  }

  override get ignoresOrtho(): boolean {
    return this.a !== null
  }

  override click(p: Point): void {
    if (this.busy) return
    const { a } = this
    if (!a) {
      this.begin(p)
      return
    }
    const width = Math.abs(p.x - a.x)
    const height = Math.abs(p.y - a.y)
    if (!(width > NO_SIZE && height > NO_SIZE)) return
    void this.finish('rect', { p1: a, p2: p }, this.heightBeside(Math.max(width, height)))
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { a, busy, vp } = this
    const b = vp.cursor
    if (!a || busy || !b) return
    this.pen(ctx)
    this.poly(ctx, [a, { x: b.x, y: a.y }, b, { x: a.x, y: b.y }], true)
  }
}

class MarkupNoteTool extends MarkupTool {
  override get prompt(): string {
    return 'MARKUP NOTE  location of the comment'
  }

  override click(p: Point): void {
    if (this.busy) return
    void this.finish('text', { p }, this.h.defaults.textHeight ?? this.readableHeight())
  }
}

export const markupTools = {
  create: (host: AppHost) => ({
    mkc: new MarkupCircleTool(host),
    mkr: new MarkupRectTool(host),
    mkt: new MarkupNoteTool(host),
  }),
  names: { mkc: [], mkr: [], mkt: [] },
} satisfies ToolFamily
