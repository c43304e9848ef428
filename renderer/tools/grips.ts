/** Edits by grips as the window makes them: with a word on dimensions that change their look, and previews. */
import { blockNamed } from '../../src/core/dimension/blockNames.ts'
import { buildDimension } from '../../src/core/dimension/build.ts'
import { drawnStyle } from '../../src/core/dimension/drawnStyle.ts'
import { tessellate } from '../../src/core/geometry/tessellate.ts'
import type { Session } from '../../src/core/model/session.ts'
import type { Document, Entity, Point } from '../../src/core/model/types.ts'
import * as commands from '../../src/core/pick/gripCommands.ts'
import { gripsByEntity } from '../../src/core/pick/gripCommands.ts'
import { stretched } from '../../src/core/pick/gripEdits.ts'
import type { GripPick } from '../../src/core/pick/grips.ts'
import { isLong } from '../../src/core/pick/longLines.ts'
import { entityLookup } from '../../src/core/scene/scene.ts'
import { toast } from '../dialogs/kit.ts'
import type { Viewport } from '../viewport/viewport.ts'
import { frameInstead } from './ghost.ts'
import { previewStroke, tracePoints } from './tool.ts'

const tell = (note: string): void => void toast(note, 4000)

export function editEntity(
  s: Session,
  id: number,
  edit: (copy: Entity) => Entity | null | undefined,
  label?: string,
): boolean {
  return commands.editEntity(s, id, edit, label, tell)
}

export function gripEdit(s: Session, id: number, i: number, p: Point): boolean {
  return commands.gripEdit(s, id, i, p, tell)
}

export function gripsStretch(s: Session, picks: Iterable<GripPick>, d: Point): boolean {
  return commands.gripsStretch(s, picks, d, tell)
}

export function gripsStretchCopy(
  s: Session,
  picks: Iterable<GripPick>,
  d: Point,
  join: number | null,
): number | null {
  return commands.gripsStretchCopy(s, picks, d, join, tell)
}

export function dimTextEdit(s: Session, id: number, text: string): boolean {
  return commands.dimTextEdit(s, id, text, tell)
}

/** Strokes the objects of these grips as they would be with the grips moved by `d`. */
export function drawStretched(
  ctx: CanvasRenderingContext2D,
  vp: Viewport,
  picks: Iterable<GripPick>,
  d: Point,
): void {
  const find = entityLookup(vp.entities)
  previewStroke(ctx, vp)
  ctx.beginPath()
  for (const [id, grips] of gripsByEntity(picks)) {
    const entity = find(id)
    const outlines = entity ? stretchedOutlines(vp, entity, grips, d) : []
    for (const outline of outlines) tracePoints(ctx, vp, outline)
  }
  ctx.stroke()
}

function stretchedOutlines(
  vp: Viewport,
  entity: Entity,
  grips: ReadonlySet<number>,
  d: Point,
): Point[][] {
  const frame = frameInstead(vp, entity)
  if (frame) {
    // Blocks and texts move as a whole; of a long line, the line to the cursor tells enough.
    return !isLong(entity) && grips.has(0)
      ? [frame.map(({ x, y }) => ({ x: x + d.x, y: y + d.y }))]
      : []
  }
  const edited = stretched(entity, grips, d)
  if (!edited) return []
  return lookOf(edited, vp.doc).flatMap((part) => tessellate(part, vp.doc, 0.5 / vp.view.zoom))
}

/** What an edited entity will show; a dimension's block still shows it as it was. */
export function lookOf(e: Entity, doc: Document): Entity[] {
  if (e.type !== 'DIMENSION' || !e.def) return [e]
  return buildDimension(e.def, drawnStyle(doc, e), (name) => blockNamed(doc, name)).entities
}
