/** TEXTEDIT and what a double click on a dimension does: text in place of the measurement. */
import { DEG } from '../../../src/core/geometry/matrix.ts'
import { direction, dot, leftOf, minus } from '../../../src/core/geometry/vectors.ts'
import type { DimensionEntity, Document, Entity, Point } from '../../../src/core/model/types.ts'
import { isLocked } from '../../../src/core/pick/spatialIndex.ts'
import { LETTER_WIDTH } from '../../../src/core/text/metrics.ts'
import type { AppHost } from '../../app/host.ts'
import { promptDialog } from '../../dialogs/kit.ts'
import type { ToolEvent } from '../../viewport/types.ts'
import type { Viewport } from '../../viewport/viewport.ts'
import { dimTextEdit } from '../grips.ts'
import { PickTool } from '../tool.ts'

/** Asks for the text; false when nothing was changed. */
async function editDimensionText(h: AppHost, e: DimensionEntity): Promise<boolean> {
  const title = 'Dimension text override ("<>" = measured value, empty = measured)'
  const text = await h.answerHere(promptDialog(title, e.def?.text ?? ''))
  return text !== null && dimTextEdit(h.session, e.id, text)
}

/** A dimension that can be built again with another text. */
function editable(e: Entity | null | undefined): DimensionEntity | null {
  return e?.type === 'DIMENSION' && e.def ? e : null
}

/** The dimension at a point; people point at its text, which is no part of its outline. */
function dimensionAt(vp: Viewport, p: Point): DimensionEntity | null {
  const picked = vp.pick(p)
  if (picked) return editable(picked)
  const { doc, index, mspace } = vp
  if (mspace?.holds(p) === false) return null
  const found = doc.entities.findLast(
    (e) => editable(e) && isOnText(e as DimensionEntity, doc, p) && index.sees(e),
  )
  return found && !isLocked(doc, found) ? editable(found) : null
}

function isOnText(e: DimensionEntity, doc: Document, p: Point): boolean {
  const text = e.p && doc.blocks.get(e.block)?.entities.find((part) => part.type === 'MTEXT')
  if (!e.p || text?.type !== 'MTEXT') return false
  const across = direction(text.rot * DEG)
  const away = minus(p, e.p)
  // An estimate of its width is enough to tell what is meant.
  return (
    Math.abs(dot(away, across)) <= (text.text.length * text.height * LETTER_WIDTH) / 2 &&
    Math.abs(dot(away, leftOf(across))) <= text.height * 0.7
  )
}

/** Takes a double click on a dimension. */
export function openDimensionText(h: AppHost, event: MouseEvent): boolean {
  const { vp } = h
  const dimension = dimensionAt(vp, vp.toWorld(event.offsetX, event.offsetY))
  if (dimension) void editDimensionText(h, dimension)
  return dimension !== null
}

export class DimTextEditTool extends PickTool {
  override readonly withSelected = 'takes'
  override get prompt(): string {
    return 'TEXTEDIT  select a dimension'
  }

  override activate(): void {
    super.activate()
    const selected = this.vp.selectedEntities()
    const dimension = selected.length === 1 ? editable(selected[0]) : null
    if (dimension) this.edit(dimension)
  }

  override click(p: Point, ev?: ToolEvent): void {
    const dimension = dimensionAt(this.vp, ev?.raw ?? p)
    if (dimension) this.edit(dimension)
    else {
      this.h.toast(
        "TEXTEDIT edits a dimension's text. To edit multiline text, double-click it; for single-line text, select it and change it in Properties.",
      )
    }
  }

  private edit(dimension: DimensionEntity): void {
    this.vp.setSelection([])
    this.cancel()
    void editDimensionText(this.h, dimension)
  }
}
