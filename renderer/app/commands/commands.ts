/** The commands that the window itself answers. Other modules add theirs to the same registry. */
import { quickCommand } from '../../../src/core/toolPanel/commands.ts'
import { ZOOM_STEP } from '../../chrome/zoomButtons.ts'
import { message } from '../../dialogs/kit.ts'
import { TOOL_NAMES } from '../../tools/registry.ts'
import type { App } from '../app.ts'
import { savedTwist } from '../savedView.ts'
import type { Command } from './registry.ts'

export function appCommands(app: App): readonly Command[] {
  return [
    ...fileCommands(app),
    ...editCommands(app),
    ...viewCommands(app),
    {
      id: 'units',
      label: 'Units…',
      names: ['units', 'un', 'ddunits'],
      hint: 'UNITS',
      run: () => app.unitsDialog(),
    },
    { id: 'converterlog', label: 'Converter log…', run: () => app.converterLog() },
  ]
}

/** Each tool as a command: its name starts it. */
export function toolCommands(app: App): readonly Command[] {
  return Object.entries(TOOL_NAMES).map(([id, more]) => {
    const [label, alias] = quickCommand(id) ?? []
    return { id, label, names: [id, ...more], hint: alias ?? '', run: () => app.setTool(id) }
  })
}

function fileCommands(app: App): readonly Command[] {
  return [
    {
      id: 'new',
      label: 'New',
      names: ['new'],
      keys: ['Ctrl+N'],
      run: () => app.newDrawing(),
    },
    { id: 'open', label: 'Open…', names: ['open'], keys: ['Ctrl+O'], run: () => app.open() },
    {
      id: 'recent',
      label: 'Recent files…',
      run: () =>
        app.sessionStore
          .showRecent()
          .catch((error: Error) => message('Could not open the file', error.message)),
    },
    { id: 'close', label: 'Close', keys: ['Ctrl+W', 'Ctrl+F4'], run: () => app.closeTab() },
    { id: 'save', label: 'Save', names: ['save'], keys: ['Ctrl+S'], run: () => app.save() },
    { id: 'saveas', label: 'Save as DXF…', names: ['saveas'], run: () => app.saveAs('dxf') },
    {
      id: 'saveasdwg',
      label: () => (app.odaWrite ? 'Save as DWG…' : 'Save as DWG… (experimental)'),
      run: () => app.saveAs('dwg'),
      isOffered: () => app.odaWrite || app.allowDwgSave,
    },
    { id: 'nexttab', keys: ['Ctrl+Tab'], run: () => app.cycleTab(1) },
    { id: 'previoustab', keys: ['Ctrl+Shift+Tab'], run: () => app.cycleTab(-1) },
  ]
}

function editCommands(app: App): readonly Command[] {
  return [
    { id: 'undo', label: 'Undo', names: ['u', 'undo'], keys: ['Ctrl+Z'], run: () => app.undo() },
    { id: 'redo', label: 'Redo', names: ['redo'], keys: ['Ctrl+Y'], run: () => app.redo() },
    { id: 'delete', label: 'Delete', hint: 'Del', run: () => app.deleteSelection() },
    {
      id: 'selectall',
      label: 'Select all',
      names: ['all'],
      keys: ['Ctrl+A'],
      run: () => app.selectAll(),
    },
  ]
}

function viewCommands(app: App): readonly Command[] {
  const { vp } = app
  const showsModel = () => app.active.places.shown.kind === 'model'
  return [
    {
      id: 'zoomfit',
      label: 'Zoom to fit',
      names: ['ze'],
      hint: 'Z, E',
      run: () => {
        app.viewHistory.breakGesture(app.viewHistoryKey)
        vp.zoomExtents()
      },
    },
    { id: 'zoomin', label: 'Zoom in', run: () => vp.zoomBy(ZOOM_STEP) },
    { id: 'zoomout', label: 'Zoom out', run: () => vp.zoomBy(1 / ZOOM_STEP) },
    {
      id: 'planview',
      label: 'Plan view (no twist)',
      run: () => vp.setRot(0),
      isOffered: () => !vp.layout,
    },
    {
      id: 'savedview',
      label: 'Saved view orientation',
      run: () => vp.setRot(savedTwist(app.fileDoc)),
      isOffered: () => showsModel() && savedTwist(app.fileDoc) !== 0,
    },
    {
      id: 'regen',
      names: ['re', 'regen', 'regenall', 'redraw', 'r'],
      run: () => {
        vp.refreshStructure()
        vp.invalidate()
        app.toast('Regenerating model.', 1500)
      },
    },
    {
      id: 'history',
      label: 'Command history',
      keys: ['F2'],
      run: () => app.toggleHistory(),
      isOn: () => app.historyView.open,
    },
    {
      id: 'theme',
      label: 'Dark theme',
      run: () => app.setTheme(app.theme === 'dark' ? 'light' : 'dark'),
      isOn: () => app.theme === 'dark',
    },
  ]
}
