/**
 * What a double click on the drawing does while the Select tool waits. Each taker is asked in the order of
 * the list, until one answers that the click was for it.
 */
import { layoutDoubleClick } from '../layouts/mspace.ts'
import { openAttributes } from '../tools/blocks/attributes.ts'
import { openDimensionText } from '../tools/dimension/textEdit.ts'
import { openClickedMText } from '../tools/mtext/mtextTool.ts'
import type { App } from './app.ts'
import { isIdle } from './commands/commandLine.ts'

/** True when it took the double click. */
type DoubleClickTaker = (app: App, event: MouseEvent) => boolean

/** In pixels; a little more than a press on a grip may miss it by. */
const GRIP_REACH = 8

/** What can be opened by a double click joins here. */
const TAKERS: readonly DoubleClickTaker[] = [
  // Outside the window that is worked in, the model can't be seen.
  (app, event) => app.vp.mspace !== null && layoutDoubleClick(app, event),
  openClickedMText,
  layoutDoubleClick,
  openDimensionText,
  openAttributes,
]

export function bindDoubleClick(app: App): void {
  const { canvas } = app.vp
  /** In a row, and for no command: the last point of one and a click beside it are no double click. */
  let presses = 0
  const count = () => {
    presses = app.toolId === 'select' ? presses + 1 : 0
  }
  canvas.addEventListener('pointerdown', count, { capture: true })
  canvas.addEventListener('dblclick', (event) => {
    const isOnGrip = tookGrip(app, event)
    if (presses < 2 || (!isOnGrip && !isIdle(app))) return
    // The pointer rests, but may now point at the model instead of the sheet, or the other way round.
    if (TAKERS.some((take) => take(app, event))) app.vp.renewPointer()
    // Where nothing opens, the next click would still stretch the object.
    if (isOnGrip) app.tool?.key?.({ key: 'Escape' })
  })
}

/** The first click has selected the object, and the second took the grip that appeared there. */
function tookGrip({ toolId, tool, vp }: App, { offsetX, offsetY }: MouseEvent): boolean {
  if (toolId !== 'select' || !tool?.hot) return false
  const { x, y } = vp.toScreen(tool.hot.base)
  return Math.hypot(x - offsetX, y - offsetY) <= GRIP_REACH
}
