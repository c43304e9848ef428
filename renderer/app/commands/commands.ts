/** The commands that the window itself answers. Other modules add theirs to the same table. */
import type { App } from '../app.ts'

export function appCommands(app: App): Record<string, () => unknown> {
  const regenerate = () => {
    app.vp.refreshStructure()
    app.vp.invalidate()
    app.toast('Regenerating model.', 1500)
  }
  return {
    u: () => app.undo(),
    undo: () => app.undo(),
    redo: () => app.redo(),
    ze: () => {
      app.viewHistory.breakGesture(app.viewHistoryKey)
      app.vp.zoomExtents()
    },
    all: () => app.selectAll(),
    new: () => app.newDrawing(),
    open: () => app.open(),
    save: () => app.save(),
    saveas: () => app.saveAs('dxf'),
    units: () => app.unitsDialog(),
    un: () => app.unitsDialog(),
    ddunits: () => app.unitsDialog(),
    re: regenerate,
    regen: regenerate,
    regenall: regenerate,
    redraw: regenerate,
    r: regenerate,
  }
}
