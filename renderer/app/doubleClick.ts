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

/** What can be opened by a double click joins here. */
const TAKERS: readonly DoubleClickTaker[] = [
  // Outside the window that is worked in, the model can't be seen.
  (app, event) => app.vp.mspace !== null && layoutDoubleClick(app, event),
  openClickedMText,
  openDimensionText,
  openAttributes,
  // After what lies on the sheet: most title blocks and dimensions there lie over a window.
  layoutDoubleClick,
]

export function bindDoubleClick(app: App): void {
  const { vp } = app
  /** Whether each of the last two presses, the latest first, was for no command and no grip. */
  let wereIdle: boolean[] = []
  const pressed = () => {
    wereIdle = [isIdle(app), ...wereIdle.slice(0, 1)]
  }
  vp.canvas.addEventListener('pointerdown', pressed, { capture: true })
  vp.canvas.addEventListener('dblclick', (event) => {
    const [second, first] = wereIdle
    // Both were points of a command, or the first has begun one.
    if (first ? app.toolId !== 'select' : !second) return
    // The last point of a command and a click beside it open nothing. After what does, the pointer rests, but may
    // point at the model instead of the sheet, or the other way round.
    if (first && TAKERS.some((take) => take(app, event))) {
      // Its clicks opened something: they choose nothing for the next command.
      vp.setSelection([])
      vp.renewPointer()
    }
    // The second press may have taken a grip: the next click would stretch the object.
    if (app.tool?.hot) app.tool.key?.({ key: 'Escape' })
  })
}
