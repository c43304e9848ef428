/** MLEADER: an arrow to a point, and a text at its other end. */
import { dist } from '../../../src/core/geometry/matrix.ts'
import { mleaderParts } from '../../../src/core/geometry/parts/mleaders.ts'
import type { MLeaderEntity, Point } from '../../../src/core/model/types.ts'
import { makeMLeader } from '../../../src/core/objects/mleader.ts'
import { paragraphsOf } from '../../../src/core/text/mtext.ts'
import { newTextHeight } from '../draw/textAndHatch.ts'
import { hintTextHeight } from '../scaleHints.ts'
import { previewStroke, Tool, type ToolKey } from '../tool.ts'
import { SAME_POINT } from './dimTool.ts'

export class MLeaderTool extends Tool {
  private tip: Point | null = null
  /** While it is there, the text is being asked for. */
  private landing: Point | null = null

  override get prompt(): string {
    if (this.landing) return 'MLEADER  enter the text'
    return this.tip ? 'MLEADER  landing location' : 'MLEADER  arrowhead location'
  }

  override activate(): void {
    super.activate()
    this.tip = null
    this.landing = null
  }

  override click(p: Point): void {
    if (!this.tip) {
      this.tip = p
      this.vp.lastPoint = p
    } else if (!this.landing && dist(this.tip, p) > SAME_POINT) {
      this.landing = p
      this.vp.lastPoint = null
      void this.askText(this.tip, p)
    }
  }

  override takeBack(): Point | null {
    const { tip } = this
    if (!tip || this.landing) return null
    this.tip = null
    this.vp.lastPoint = null
    return tip
  }

  private async askText(tip: Point, landing: Point): Promise<void> {
    const { h } = this
    const question = h.askText({ title: 'Multileader text', value: '', height: newTextHeight(h) })
    const answer = await h.answerHere(question)
    // The user may have gone elsewhere, where another tool runs, or this one anew.
    if (h.tool !== this || this.landing !== landing) return
    if (answer?.text.trim()) {
      const { text, height } = answer
      h.defaults.textHeight = height
      this.add(this.leader(tip, landing, paragraphsOf(text), height))
      hintTextHeight(h, height)
    }
    this.cancel()
  }

  private leader(tip: Point, landing: Point, text: string, height: number): MLeaderEntity {
    return makeMLeader(tip, landing, text, {
      ...this.props(),
      textHeight: height,
      arrowSize: height,
      landingGap: 0.4 * height,
      doglegLen: height,
    })
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Enter' && key !== 'Escape') return false
    this.cancel()
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { h, landing, tip, vp } = this
    if (!tip || landing || dist(tip, vp.cursor) <= SAME_POINT) return
    previewStroke(ctx, vp)
    const leader = this.leader(tip, vp.cursor, '', newTextHeight(h))
    for (const part of mleaderParts(leader)) this.outline(ctx, part)
  }
}
