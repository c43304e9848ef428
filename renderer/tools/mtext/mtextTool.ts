/** MTEXT: two corners of a text box, which then opens for writing. A double click opens one that is there. */
import type { Point } from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { newTextHeight } from '../draw/textAndHatch.ts'
import { previewStroke, Tool, type ToolKey } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { commitMText, isEditingMText, openMTextEditor } from './editor.ts'

class MTextTool extends Tool {
  private first: Point | null = null

  override get prompt(): string {
    return this.first ? 'MTEXT  opposite corner' : 'MTEXT  first corner'
  }

  override get ignoresOrtho(): boolean {
    return this.first !== null
  }

  override activate(): void {
    super.activate()
    this.first = null
  }

  private setFirst(p: Point | null): void {
    this.first = p
    this.vp.lastPoint = p
  }

  override takeBack(): Point | null {
    const { first } = this
    this.setFirst(null)
    return first
  }

  override click(p: Point): void {
    const { first, h } = this
    if (!first) {
      this.setFirst(p)
      return
    }
    this.setFirst(null)
    const height = newTextHeight(h)
    h.setTool('select')
    openMTextEditor(h, null, {
      p: { x: Math.min(first.x, p.x), y: Math.max(first.y, p.y) },
      width: Math.abs(p.x - first.x),
      depth: Math.abs(p.y - first.y),
      height,
    })
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Escape') return false
    if (this.first) this.setFirst(null)
    else this.cancel()
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { first: a, vp } = this
    if (!a) return
    const b = vp.cursor
    previewStroke(ctx, vp)
    this.poly(ctx, [a, { x: b.x, y: a.y }, b, { x: a.x, y: b.y }], true)
  }
}

export const mtextTools = {
  create(host) {
    host.handOvers.add(commitMText)
    return { mtext: new MTextTool(host) }
  },
  names: { mtext: ['mt'] },
} satisfies ToolFamily

export function openClickedMText(app: AppHost, event: MouseEvent): boolean {
  const { vp } = app
  if (isEditingMText()) return false
  const { left, top } = vp.canvas.getBoundingClientRect()
  const found = vp.pick(vp.toWorld(event.clientX - left, event.clientY - top))
  // An attribute definition shows its tag, which has no lines.
  if (found?.type !== 'MTEXT' || found.attdef) return false
  event.preventDefault()
  openMTextEditor(app, found)
  return true
}
