/** TEXTEDIT and what a double click on a dimension does: text in place of the measurement. */
import type { DimensionEntity, Entity, Point } from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { promptDialog } from '../../dialogs/kit.ts'
import type { ToolEvent } from '../../viewport/types.ts'
import { dimTextEdit } from '../grips.ts'
import { Tool } from '../tool.ts'

/** Asks for the text; false when nothing was changed. */
export async function editDimensionText(h: AppHost, e: DimensionEntity): Promise<boolean> {
  const title = 'Dimension text override ("<>" = measured value, empty = measured)'
  const text = await h.answerHere(promptDialog(title, e.def?.text ?? ''))
  return text !== null && dimTextEdit(h.session, e.id, text)
}

/** A dimension that can be built again with another text. */
function editable(e: Entity | null | undefined): DimensionEntity | null {
  return e?.type === 'DIMENSION' && e.def ? e : null
}

/** Takes a double click on a dimension. */
export function openDimensionText(h: AppHost, event: MouseEvent): boolean {
  const dimension = editable(h.vp.pickAt(event))
  if (dimension) void editDimensionText(h, dimension)
  return dimension !== null
}

export class DimTextEditTool extends Tool {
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
    const dimension = editable(this.vp.pick(ev?.raw ?? p))
    if (dimension) this.edit(dimension)
    else {
      this.h.toast(
        "TEXTEDIT edits a dimension's text. To edit multiline text, double-click it; for single-line text, select it and change it in Properties.",
      )
    }
  }

  private edit(dimension: DimensionEntity): void {
    this.cancel()
    void editDimensionText(this.h, dimension)
  }
}
