/**
 * What the menus of the menu bar hold. A command joins by its line here once it can be run; a menu without
 * entries isn't shown at all.
 */
import type { App } from '../app/app.ts'
import { savedTwist } from '../app/savedView.ts'
import { message } from '../dialogs/kit.ts'
import type { SideMode } from '../panels/sideSettings.ts'
import { draftingSettings } from '../tools/draftingSettings.ts'
import type { Menu } from './menuBar.ts'
import type { MenuEntry, MenuItem } from './menuItems.ts'
import { toolbarMenuItems } from './tools/toolbarItems.ts'
import { ZOOM_STEP } from './zoomButtons.ts'

export function appMenus(app: App): readonly Menu[] {
  return [
    ['File', fileMenu(app)],
    ['Edit', editMenu(app)],
    ['View', viewMenu(app)],
    ['Format', formatMenu(app)],
    ['Help', helpMenu(app)],
  ]
}

function fileMenu(app: App): readonly MenuItem[] {
  const showRecent = () =>
    app.sessionStore
      .showRecent()
      .catch((error: Error) => message('Could not open the file', error.message))
  return [
    ['New', 'Ctrl+N', () => app.newDrawing()],
    ['Open…', 'Ctrl+O', () => app.open()],
    ['Recent files…', '', showRecent],
    ['Close', 'Ctrl+W', () => app.closeTab()],
    '-',
    ['Save', 'Ctrl+S', () => app.save()],
    ['Save as DXF…', '', () => app.saveAs('dxf')],
    [
      () => (app.odaWrite ? 'Save as DWG…' : 'Save as DWG… (experimental)'),
      '',
      () => app.saveAs('dwg'),
      null,
      () => app.allowDwgSave || app.odaWrite,
    ],
  ]
}

function editMenu(app: App): readonly MenuItem[] {
  return [
    ['Undo', 'Ctrl+Z', () => app.undo()],
    ['Redo', 'Ctrl+Y', () => app.redo()],
    '-',
    ['Delete', 'Del', () => app.deleteSelection()],
    '-',
    ['Select all', 'Ctrl+A', () => app.selectAll()],
  ]
}

function viewMenu(app: App): readonly MenuItem[] {
  const { vp } = app
  const showsModel = () => !vp.layout && !vp.mspace
  const hasTurnedView = () => showsModel() && savedTwist(app.fileDoc) !== 0
  const sidePanel = (label: string, shortcut: string, mode: SideMode): MenuEntry => [
    label,
    shortcut,
    () => app.setSideMode(mode),
    () => app.sideMode === mode,
  ]
  return [
    ['Zoom to fit', 'Z, E', () => vp.zoomExtents()],
    ['Zoom in', '', () => vp.zoomBy(ZOOM_STEP)],
    ['Zoom out', '', () => vp.zoomBy(1 / ZOOM_STEP)],
    '-',
    ['Plan view (no twist)', '', () => vp.setRot(0), null, showsModel],
    ['Saved view orientation', '', () => vp.setRot(savedTwist(app.fileDoc)), null, hasTurnedView],
    '-',
    { sub: 'Toolbars', items: toolbarMenuItems(app) },
    {
      sub: 'Panels',
      items: [
        sidePanel('Side panel: Expanded', 'Ctrl+3', 'expanded'),
        sidePanel('Side panel: Collapsed', '', 'collapsed'),
        sidePanel('Side panel: Hidden', '', 'hidden'),
        '-',
        ['Command history', 'F2', () => app.toggleHistory(), () => app.historyView.open],
      ],
    },
    '-',
    ['Grid', 'F7', () => app.toggle('grid'), () => vp.settings.grid],
    ['Snap to grid', 'F9', () => app.toggle('gridSnap'), () => vp.settings.gridSnap],
    ['Show lineweights', '', () => app.toggle('lineweights')],
    ['Model space background: dark', '', () => app.toggle('dark'), () => vp.settings.dark],
    [
      'Dark theme',
      '',
      () => app.setTheme(app.theme === 'dark' ? 'light' : 'dark'),
      () => app.theme === 'dark',
    ],
  ]
}

function formatMenu(app: App): readonly MenuItem[] {
  return [
    ['Units…', 'UNITS', () => app.unitsDialog()],
    ['Drafting settings…', 'DSETTINGS', () => draftingSettings(app)],
  ]
}

function helpMenu(app: App): readonly MenuItem[] {
  return [['Converter log…', '', () => app.converterLog()]]
}
