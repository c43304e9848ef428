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
  layoutDoubleClick,
  openDimensionText,
  openAttributes,
]

export function bindDoubleClick(app: App): void {
  const { vp } = app
  const found = () => ({ isIdle: isIdle(app), selection: vp.selection })
  /** What the last two presses found, the latest first, with no key between them. */
  let presses: ReturnType<typeof found>[] = []
  const pressed = () => {
    presses = [found(), ...presses.slice(0, 1)]
  }
  const typed = () => {
    presses = []
  }
  vp.canvas.addEventListener('pointerdown', pressed, { capture: true })
  document.addEventListener('keydown', typed, { capture: true })
  vp.canvas.addEventListener('dblclick', (event) => {
    const [second, first] = presses
    // The browser counts on when a key has ended a command between them.
    if (!first) return
    // The first click gave a command or a grip its last point: the second is for nobody.
    const isSpare = !first.isIdle && second.isIdle
    if (!isSpare && !(first.isIdle && app.toolId === 'select')) return
    // The pointer rests, but may now point at the model instead of the sheet, or the other way round.
    if (!isSpare && TAKERS.some((take) => take(app, event))) vp.renewPointer()
    // A press on a selected object takes a grip: the next click would stretch it.
    if (app.tool?.hot) app.tool.key?.({ key: 'Escape' })
    if (isSpare) vp.setSelection(second.selection)
  })
}
