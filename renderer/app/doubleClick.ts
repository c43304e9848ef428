/**
 * What a double click on the drawing does while the Select tool waits. Each taker is asked in the order of
 * the list, until one answers that the click was for it.
 */
import { openAttributes } from '../tools/blocks/attributes.ts'
import { openDimensionText } from '../tools/dimension/textEdit.ts'
import { openClickedMText } from '../tools/mtext/mtextTool.ts'
import type { App } from './app.ts'
import { isIdle } from './commands/commandLine.ts'

/** True when it took the double click. */
export type DoubleClickTaker = (app: App, event: MouseEvent) => boolean

/** What can be opened by a double click joins here. */
const TAKERS: readonly DoubleClickTaker[] = [openClickedMText, openDimensionText, openAttributes]

export function bindDoubleClick(app: App): void {
  app.vp.canvas.addEventListener('dblclick', (event) => {
    if (isIdle(app)) TAKERS.some((take) => take(app, event))
  })
}
