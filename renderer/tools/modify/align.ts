/** ALIGN: objects are moved, turned and scaled until one or two of their points lie where they should. */
import { transformEntities } from '../../../src/core/edit/transformCommands.ts'
import { alignTransform } from '../../../src/core/geometry/align.ts'
import type { Matrix, Point } from '../../../src/core/model/types.ts'
import { ModifyTool } from '../modifyTool.ts'
import { type ToolKey, takeLastPoint, tellDropped } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'

const PROMPTS = [
  'specify first source point',
  'specify first destination point',
  'specify second source point (Enter = move only)',
  'specify second destination point',
  'Scale objects based on alignment points? [Yes/No] <N>',
]

class AlignTool extends ModifyTool {
  readonly name = 'ALIGN'
  /** Source and destination in turn. */
  private points: Point[] = []

  override get prompt(): string {
    return this.phase === 'select' ? this.selPrompt : `ALIGN  ${PROMPTS[this.points.length]}`
  }

  /** The second source point lies where it lies: it isn't measured from the first destination. */
  override get ignoresOrtho(): boolean {
    return this.points.length === 2
  }

  protected begin(): void {
    this.points = []
  }

  protected override reset(): void {
    this.points = []
    this.vp.lastPoint = null
  }

  override deactivate(): void {
    tellDropped(this.h, this.name, this.points)
    this.points = []
    super.deactivate()
  }

  override click(p: Point): void {
    if (this.phase === 'select' || this.points.length === 4) return
    this.points.push(p)
    this.vp.lastPoint = p
  }

  override takeBack(): Point | null {
    return this.phase === 'go' ? takeLastPoint(this.vp, this.points) : null
  }

  override text(typed: string): boolean {
    if (this.phase === 'select' || this.points.length < 4) return false
    const answer = typed.trim().toLowerCase()
    if (!/^(y|yes|n|no)$/.test(answer)) return false
    this.align(answer.startsWith('y'))
    return true
  }

  override key(ev: ToolKey): boolean {
    if (this.phase === 'select' || ev.key !== 'Enter') return super.key(ev)
    const { length } = this.points
    if (!length) this.done()
    else if (length % 2 === 0) this.align(false)
    return true
  }

  private align(scale: boolean): void {
    const matrix = this.matrix(scale)
    if (matrix) {
      const label = 'Align'
      this.report(transformEntities(this.h.session, this.ids, matrix, { label }), label)
    }
    this.done()
  }

  private matrix(scale: boolean): Matrix | null {
    const [s1, d1, s2, d2] = this.points
    try {
      return alignTransform(s1, d1, s2, d2, scale)
    } catch (error) {
      // Two points in one place give no direction.
      this.h.toast((error as Error).message)
      return null
    }
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { points, vp } = this
    if (!points.length || this.phase === 'select') return
    ctx.strokeStyle = vp.inkColor
    ctx.setLineDash([6, 4])
    ctx.lineWidth = 1
    for (let i = 0; i < points.length; i += 2) this.line(ctx, points[i], points[i + 1] ?? vp.cursor)
  }
}

export const alignTools = {
  create: (host) => ({ align: new AlignTool(host) }),
  names: { align: ['al'] },
} satisfies ToolFamily
