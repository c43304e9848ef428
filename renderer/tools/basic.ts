/** PAN, POINT and ERASE, and what the tools share to read typed numbers and to write measured ones. */
import { eraseEntities } from '../../src/core/edit/editCommands.ts'
import {
  boxOfLoop,
  findBoundary,
  findBoundaryNearby,
} from '../../src/core/geometry/boundary/boundary.ts'
import { Effort } from '../../src/core/geometry/boundary/effort.ts'
import { boxInside, INF_BOX } from '../../src/core/geometry/boxes.ts'
import { parseCoordinate } from '../../src/core/geometry/coordinates.ts'
import { DEG, inTurn, unionBox } from '../../src/core/geometry/matrix.ts'
import { angleOf } from '../../src/core/geometry/vectors.ts'
import { makePoint } from '../../src/core/model/entities.ts'
import { CodedError, codeOf } from '../../src/core/model/errors.ts'
import type { Document, Point, PolylineLoop } from '../../src/core/model/types.ts'
import { visibleWorldBox } from '../../src/core/scene/displayView.ts'
import type { AppHost } from '../app/host.ts'
import { shownUnits } from '../app/units.ts'
import type { Viewport } from '../viewport/viewport.ts'
import { ModifyTool } from './modifyTool.ts'
import { Tool, type ToolKey } from './tool.ts'
import type { ToolFamily } from './toolFamily.ts'

class PanTool extends Tool {
  override get prompt(): string {
    return 'PAN  drag to move the view (Esc or Enter: back to Select)'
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

class PointTool extends Tool {
  override get prompt(): string {
    return 'POINT  location'
  }

  override click(p: Point): void {
    this.add(makePoint(p, this.props()))
  }
}

class EraseTool extends ModifyTool {
  readonly name = 'ERASE'

  override get prompt(): string {
    return this.selPrompt
  }

  protected begin(): void {
    eraseEntities(this.h.session, this.ids)
    this.done()
  }
}

export const basicTools = {
  create: (host) => ({
    pan: new PanTool(host),
    point: new PointTool(host),
    erase: new EraseTool(host),
  }),
  names: { pan: ['p'], point: ['po'], erase: ['e'] },
} satisfies ToolFamily

/** What a search beyond the view may spend, and the outlines it may collect: it gives up within a second. */
const BEYOND_VIEW = { effort: 30_000_000, outlines: 50_000 }

/**
 * The smallest closed region around `p`, its outline first and then its islands; null when there is none.
 * With a viewport, what it shows is searched first, and the rest only where the region may reach out of it.
 */
export function findHatchBoundary(
  doc: Document,
  p: Point,
  vp?: Pick<Viewport, 'view' | 'index'> | null,
): PolylineLoop[] | null {
  if (!vp?.view.width || !vp.view.height) return findBoundary(doc, p)
  const view = visibleWorldBox(vp.view)
  const { index } = vp
  if (index.doc !== doc) return findBoundary(doc, p, { view }) ?? findBoundary(doc, p)
  const found = findBoundaryNearby(index, p, view)
  // A region that reaches out of the view may have islands there.
  const reach = found ? boxOfLoop(found[0].pts) : index.extentAround(INF_BOX)
  if (!reach || boxInside(reach, view)) return found
  try {
    const effort = new Effort(BEYOND_VIEW.effort, BEYOND_VIEW.outlines)
    return findBoundaryNearby(index, p, unionBox(view, reach)!, effort)
  } catch (error) {
    if (codeOf(error) !== 'TOO_MANY') throw error
    throw new CodedError(
      'The area reaches out of the view, where too many objects lie to look for its boundary. Zoom out until the whole outline shows, or hide other layers, and try again.',
      'TOO_MANY',
    )
  }
}

/**
 * The number that a text spells in digits with a point. Unlike `num` it leaves "5,0" to be read as a
 * point of the drawing.
 */
export function numOf(typed: string): number | null {
  const text = typed.trim()
  return /^[+-]?(\d+(\.\d+)?|\.\d+)$/.test(text) ? Number(text) : null
}

/** As `numOf`, where no point can be meant: a comma is a decimal one there. */
export function sizeOf(typed: string): number | null {
  return numOf(typed.replace(',', '.'))
}

/**
 * The length that a text spells where no point can be meant: in feet and inches too, where the drawing counts in
 * them.
 */
export function lengthOf(host: AppHost, typed: string): number | null {
  const pointed = typed.replace(',', '.')
  return parseCoordinate(pointed, undefined, null, null, shownUnits(host))?.distance ?? null
}

/** What to add when "240,50" was read as a number where a point could have been meant. */
export function pointHint(typed: string): string {
  return typed.includes(',') ? ` For a point, type ${typed.trim().replace(',', ';')}.` : ''
}

/** A measured number as a short text for a label at the cursor. */
export function fmt(value: number): string {
  const size = Math.abs(value)
  if (size >= 1000) return String(Number(value.toFixed(1)))
  return String(Number(size >= 1 ? value.toFixed(3) : value.toPrecision(4)))
}

/** The direction from `a` to `b` as a label shows it, in degrees from 0 up to 360. */
export function degreesOf(a: Point, b: Point): number {
  return inTurn(angleOf(a, b) / DEG)
}
