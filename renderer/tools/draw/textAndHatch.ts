/** TEXT and HATCH: each click places one. */
import { polylinePoints } from '../../../src/core/geometry/curvePoints.ts'
import { isLoadedPattern, patternLines } from '../../../src/core/geometry/hatch/hatchPatterns.ts'
import { makeHatch, makeMText, makeText } from '../../../src/core/model/entities.ts'
import { codeOf } from '../../../src/core/model/errors.ts'
import type { Point, PolylineLoop } from '../../../src/core/model/types.ts'
import { paragraphsOf } from '../../../src/core/text/mtext.ts'
import { linesOf } from '../../../src/core/text/plainText.ts'
import type { AppHost } from '../../app/host.ts'
import type { ToolEvent } from '../../viewport/types.ts'
import { findHatchBoundary } from '../hatchBoundary.ts'
import { hintPatternScale, hintTextHeight } from '../scaleHints.ts'
import { Tool } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'

/** The last height; at first one that is easy to read in the view. */
export function newTextHeight({ defaults, vp }: AppHost): number {
  const { height, zoom } = vp.view
  return defaults.textHeight ?? Number((height / zoom / 50).toPrecision(2))
}

class TextTool extends Tool {
  private isAsking = false

  override get prompt(): string {
    return 'TEXT  insertion point'
  }

  override click(p: Point): void {
    if (!this.isAsking) void this.place(p)
  }

  private async place(p: Point): Promise<void> {
    const { h } = this
    this.isAsking = true
    const question = h.askText({ title: 'Add text', value: '', height: newTextHeight(h) })
    const answer = await h.answerHere(question).finally(() => {
      this.isAsking = false
    })
    if (!answer?.text.trim()) return
    const { text, height } = answer
    h.defaults.textHeight = height
    this.add(
      linesOf(text).length > 1
        ? makeMText(p, height, paragraphsOf(text), this.props())
        : makeText(p, height, text, this.props()),
    )
    hintTextHeight(h, height)
  }
}

class HatchTool extends Tool {
  override get prompt(): string {
    return 'HATCH  pick an internal point'
  }

  override get placesByOneClick(): boolean {
    return true
  }

  override click(p: Point, ev?: ToolEvent): void {
    let loops: PolylineLoop[] | null
    try {
      loops = findHatchBoundary(this.h.doc, ev?.raw ?? p, this.vp)
    } catch (error) {
      if (codeOf(error) !== 'TOO_MANY') throw error
      this.h.toast((error as Error).message)
      return
    }
    if (!loops) {
      this.h.toast('No closed boundary found around that point')
      return
    }
    const { hatchPattern: pattern, hatchScale: scale, hatchAngle: angle } = this.h.defaults
    const solid = pattern === 'SOLID'
    const hatch = makeHatch(loops, { ...this.props(), pattern, solid, scale, angle })
    const lines = solid ? null : patternLines(pattern, scale, angle)
    if (lines && isLoadedPattern(pattern)) hatch.patLines = lines
    this.add(hatch)
    hintPatternScale(this.h, lines, polylinePoints({ vertices: loops[0].pts, closed: true }))
  }
}

export const textAndHatchTools = {
  create: (host) => ({ text: new TextTool(host), hatch: new HatchTool(host) }),
  names: { text: ['t'], hatch: ['h'] },
} satisfies ToolFamily
