/** XCLIP: shows only what lies inside a boundary of placed blocks, or outside of it. */
import { type ClipChange, xclipInserts } from '../../../src/core/edit/clipInserts.ts'
import { worldToBlock } from '../../../src/core/geometry/clip/insertClips.ts'
import { boxOfPoints, dist } from '../../../src/core/geometry/matrix.ts'
import { tessellate } from '../../../src/core/geometry/tessellate.ts'
import { rootOf } from '../../../src/core/model/document.ts'
import type { Box, Entity, InsertEntity, Point } from '../../../src/core/model/types.ts'
import { counted } from '../../dialogs/counted.ts'
import { TO_READ, type ToolEvent } from '../../viewport/types.ts'
import { ModifyTool } from '../modifyTool.ts'
import { type ToolKey, takeLastPoint, tellDropped } from '../tool.ts'

type Step = 'option' | 'delold' | 'boundary' | 'rect' | 'poly' | 'pline'

/** Closer than this counts as the same place. */
const SAME = 1e-9

export class XclipTool extends ModifyTool {
  readonly name = 'XCLIP'
  private step: Step = 'option'
  private inverted = false
  /** Of the boundary picked so far, in the coordinates of the drawing. */
  private pts: Point[] = []

  override get prompt(): string {
    return this.phase === 'select' ? this.selPrompt : `XCLIP  ${this.ask()}`
  }

  private ask(): string {
    const { step, pts, inverted } = this
    switch (step) {
      case 'option':
        return 'Enter clipping option [ON/OFF/Delete/New boundary] <New>:'
      case 'delold':
        return 'Delete old boundary? [Yes/No] <Yes>:'
      case 'boundary':
        return `Specify clipping boundary${inverted ? ' (inverted: the inside is hidden)' : ''} [Select polyline/Polygonal/Rectangular/Invert clip] <Rectangular>:`
      case 'rect':
        return pts.length ? 'Specify opposite corner:' : 'Specify first corner:'
      case 'poly':
        return pts.length ? 'Specify next point (Enter = close):' : 'Specify first point:'
      case 'pline':
        return 'Select a closed polyline:'
    }
  }

  override get ignoresOrtho(): boolean {
    return this.step === 'rect' && this.pts.length > 0
  }

  protected begin(): void {
    const objects = this.chosen()
    const inserts = objects.filter(({ type }) => type === 'INSERT')
    const ignored = objects.length - inserts.length
    if (ignored) {
      const what = ignored === 1 ? 'object' : 'objects'
      this.h.toast(`XCLIP: ${ignored} ${what} ignored (not block references).`)
    }
    // Without any, the user chooses again.
    this.ids = inserts.map(({ id }) => id)
    if (!inserts.length) this.vp.setSelection([])
    this.step = 'option'
    this.inverted = false
    this.pts = []
  }

  override deactivate(): void {
    tellDropped(this.h, this.name, this.pts)
    this.pts = []
    super.deactivate()
  }

  override cancel(): void {
    this.pts = []
    super.cancel()
  }

  protected override done(): void {
    this.pts = []
    super.done()
  }

  override text(typed: string): boolean {
    return this.phase === 'go' && this.answer(typed.trim().toLowerCase())
  }

  private answer(word: string): boolean {
    const is = (...words: string[]) => words.includes(word)
    switch (this.step) {
      case 'option':
        if (is('on', 'off')) this.turn(word === 'on')
        else if (is('d', 'delete')) this.apply('Clipping boundary deleted', () => null)
        else if (is('', 'n', 'new', 'new boundary'))
          this.step = this.hasClip ? 'delold' : 'boundary'
        else return false
        return true
      case 'delold':
        if (is('', 'y', 'yes')) this.step = 'boundary'
        else if (is('n', 'no')) this.done()
        else return false
        return true
      case 'boundary':
        if (is('', 'r', 'rectangular')) this.step = 'rect'
        else if (is('p', 'polygonal')) this.step = 'poly'
        else if (is('s', 'select', 'select polyline')) this.step = 'pline'
        else if (is('i', 'invert', 'invert clip')) this.invert()
        else return false
        return true
      default:
        return false
    }
  }

  private get hasClip(): boolean {
    return this.chosen().some((entity) => entity.type === 'INSERT' && entity.clip)
  }

  private invert(): void {
    this.inverted = !this.inverted
    const side = this.inverted ? 'inside' : 'outside'
    this.h.toast(`XCLIP: objects ${side} the boundary will be hidden.`)
  }

  override click(p: Point, ev?: ToolEvent): void {
    if (this.phase === 'select') return
    if (this.step === 'rect') this.addCorner(p)
    else if (this.step === 'poly') this.addPoint(p)
    else if (this.step === 'pline') this.take(this.vp.pickLine(ev?.raw ?? p, TO_READ))
    else this.h.toast('XCLIP: no point is asked for yet; choose one of the options first.')
  }

  private addPoint({ x, y }: Point): void {
    this.pts.push({ x, y })
    this.vp.lastPoint = { x, y }
  }

  override takeBack(): Point | null {
    return takeLastPoint(this.vp, this.pts)
  }

  private addCorner(p: Point): void {
    const [a] = this.pts
    if (!a) this.addPoint(p)
    else if (Math.abs(p.x - a.x) < SAME || Math.abs(p.y - a.y) < SAME) {
      this.h.toast('XCLIP: the rectangle has no area.')
    } else this.clip(rectangle(a, p), true)
  }

  private take(entity: Entity | null): void {
    const ring = entity && this.ringOf(entity)
    if (ring) this.clip(ring)
    else this.h.toast('XCLIP: select a closed polyline.')
  }

  /** The corners of a closed polyline, its arcs as chords; null for anything else. */
  private ringOf(entity: Entity): Point[] | null {
    if (entity.type !== 'LWPOLYLINE') return null
    const points = tessellate(entity, this.vp.doc, this.vp.tolWorld / 4)[0] ?? []
    const isRepeated = points.length > 1 && dist(points[0], points[points.length - 1]) <= SAME
    if (!entity.closed && !isRepeated) return null
    const ring = isRepeated ? points.slice(0, -1) : points
    return ring.length < 3 ? null : ring
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter' || this.phase === 'select') return super.key(ev)
    if (this.answer('')) return true
    if (this.step === 'poly' && this.pts.length >= 3) {
      this.clip(this.pts)
      return true
    }
    if (this.step === 'poly') {
      this.h.toast('XCLIP: a polygonal boundary needs at least 3 points; nothing clipped.')
    }
    this.done()
    return true
  }

  private turn(enabled: boolean): void {
    this.apply(`Clipping turned ${enabled ? 'on' : 'off'}`, (clip) => clip && { ...clip, enabled })
  }

  private clip(boundary: readonly Point[], isRectangle = false): void {
    const { blocks } = rootOf(this.vp.doc)
    const { inverted } = this
    this.apply('Block clipped', (_clip, insert: InsertEntity) => {
      const block = blocks.get(insert.block)
      const inBlock = block && worldToBlock(insert, block.base, boundary)
      if (!inBlock) return undefined
      const pts = isRectangle && isUpright(inBlock) ? oppositeCorners(inBlock) : inBlock
      return { pts, enabled: true, inverted, showFrame: true }
    })
  }

  private apply(what: string, change: ClipChange): void {
    const count = xclipInserts(this.h.session, this.ids, change)
    if (count) {
      this.h.toast(`XCLIP: ${what} (${counted(count, 'block')}).`, 2500)
    } else this.h.toast('XCLIP: no clipping boundary on the selected blocks.')
    this.done()
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { pts, step, vp } = this
    if (!pts.length || this.phase === 'select') return
    ctx.strokeStyle = vp.inkColor
    ctx.lineWidth = 1
    this.poly(ctx, step === 'rect' ? rectangle(pts[0], vp.cursor) : [...pts, vp.cursor], true)
  }
}

function rectangle(a: Point, b: Point): Point[] {
  return [
    { x: a.x, y: a.y },
    { x: b.x, y: a.y },
    { x: b.x, y: b.y },
    { x: a.x, y: b.y },
  ]
}

/** Whether every edge runs along an axis. */
function isUpright(ring: readonly Point[]): boolean {
  const isSame = (a: number, b: number) => Math.abs(a - b) <= SAME * (1 + Math.abs(a))
  return ring.every((a, i) => {
    const b = ring[(i + 1) % ring.length]
    return isSame(a.x, b.x) || isSame(a.y, b.y)
  })
}

function oppositeCorners(ring: readonly Point[]): Point[] {
  const { minx, miny, maxx, maxy } = boxOfPoints(ring) as Box
  return [
    { x: minx, y: miny },
    { x: maxx, y: maxy },
  ]
}
