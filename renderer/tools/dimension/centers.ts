/** DIMCENTER, CENTERMARK and CENTERLINE: plain lines in the sizes of the current dimension style. */
import { dimVarsOf } from '../../../src/core/dimension/current.ts'
import { drawnStyle } from '../../../src/core/dimension/drawnStyle.ts'
import { addEntities } from '../../../src/core/edit/editCommands.ts'
import {
  centerlineSeg,
  dimCenOf,
  dimCenterSegs,
  type LineSegment,
} from '../../../src/core/geometry/centerMarks.ts'
import { getEntity } from '../../../src/core/model/document.ts'
import { makeDimension, makeLine } from '../../../src/core/model/entities.ts'
import { codeOf } from '../../../src/core/model/errors.ts'
import { isSameName } from '../../../src/core/model/names.ts'
import type { Entity, LineEntity, Point } from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { TO_READ, type ToolEvent } from '../../viewport/types.ts'
import type { Viewport } from '../../viewport/viewport.ts'
import { PickTool, type ToolKey } from '../tool.ts'
import { scaledHere } from './dimTool.ts'

function markSize(vp: Viewport): number {
  const { style } = dimVarsOf(vp.doc)
  return dimCenOf(drawnStyle(vp.doc, scaledHere(vp, { ...makeDimension(''), style })))
}

export class MarkTool extends PickTool {
  private readonly name: string
  private readonly label: string
  private readonly isExtended: boolean
  private marks: { curve: Entity; at: Point; lines: LineSegment[] }[] = []

  constructor(host: AppHost, name: string, label: string, isExtended = false) {
    super(host)
    this.name = name
    this.label = label
    this.isExtended = isExtended
  }

  /** Without the marks of curves that an undo has changed or taken away. */
  private get lines(): LineSegment[] {
    const { doc } = this.vp
    return this.marks
      .filter(({ curve }) => getEntity(doc, curve.id) === curve)
      .flatMap(({ lines }) => lines)
  }

  override get prompt(): string {
    return `${this.name}  select arc or circle${this.lines.length ? ' (Enter = done)' : ''}`
  }

  override activate(): void {
    super.activate()
    this.marks = []
  }

  override get placesByOneClick(): boolean {
    return true
  }

  override click(p: Point, ev?: ToolEvent): void {
    const { name, vp } = this
    const at = ev?.raw ?? p
    const curve = vp.pickLine(at, TO_READ)
    if (!curve) return
    const size = markSize(vp)
    if (curve.type !== 'CIRCLE' && curve.type !== 'ARC') {
      this.h.toast(`${name}: select an arc or a circle.`)
    } else if (!size) {
      this.h.toast(`${name}: DIMCEN is 0 in the current dimension style; no center mark.`)
    } else {
      const lines = dimCenterSegs(curve, this.isExtended ? -Math.abs(size) : size)
      this.marks.push({ curve, at, lines })
    }
  }

  override takeBack(): Point | null {
    return this.marks.pop()?.at ?? null
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Enter' && key !== 'Escape') return false
    this.cancel()
    return true
  }

  /** However the tool ends, what it marked stays. */
  override deactivate(): void {
    super.deactivate()
    const lines = this.lines.map(([a, b]) => makeLine(a, b, this.props()))
    this.marks = []
    if (!lines.length) return
    addEntities(this.h.session, lines, this.label)
    this.added()
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    ctx.strokeStyle = this.vp.inkColor
    ctx.setLineDash([])
    ctx.lineWidth = 1
    for (const segment of this.lines) this.line(ctx, ...segment)
  }
}

export class CenterlineTool extends PickTool {
  private firstId: number | null = null

  /** As it is now: an undo may have changed it, or taken it away. */
  private get first(): LineEntity | null {
    const entity = this.firstId === null ? null : getEntity(this.vp.doc, this.firstId)
    return entity?.type === 'LINE' ? entity : null
  }

  override get prompt(): string {
    return `CENTERLINE  select ${this.first ? 'second' : 'first'} line`
  }

  override activate(): void {
    super.activate()
    this.firstId = null
  }

  override click(p: Point, ev?: ToolEvent): void {
    const { first, vp } = this
    const line = vp.pickLine(ev?.raw ?? p, TO_READ)
    if (!line) return
    if (line.type !== 'LINE') this.h.toast('CENTERLINE: select a line.')
    else if (!first) {
      this.firstId = line.id
      this.mark(line)
    } else if (line !== first) this.drawBetween(first, line)
  }

  private drawBetween(first: LineEntity, second: LineEntity): void {
    const { doc } = this.vp
    let axis: LineSegment
    try {
      axis = centerlineSeg(first, second, Math.abs(markSize(this.vp)) || 2.5)
    } catch (error) {
      if (!codeOf(error)) throw error
      this.h.toast(`CENTERLINE: ${(error as Error).message}.`)
      return
    }
    const line = makeLine(...axis, this.props())
    const linetype = [...doc.linetypes.keys()].find((name) => isSameName(name, 'CENTER'))
    if (linetype) line.linetype = linetype
    else {
      this.h.toast(
        'CENTERLINE: the CENTER linetype is not loaded; drawn with the current linetype.',
      )
    }
    addEntities(this.h.session, [line], 'Centerline')
    this.added()
    this.cancel()
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Enter' && key !== 'Escape') return false
    this.cancel()
    return true
  }
}
