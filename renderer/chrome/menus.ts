/** What the menus of the menu bar hold: the commands by their ids, in the order in which they show. */
import { TOOL_BUTTONS } from '../../src/core/toolPanel/commands.ts'
import type { App } from '../app/app.ts'
import type { Menu } from './menuBar.ts'
import type { MenuItem, Submenu } from './menuItems.ts'
import { toolbarMenuItems } from './tools/toolbarItems.ts'

type Line = string | Submenu

const FILE: readonly Line[] = [
  'new',
  'open',
  'recent',
  'close',
  '-',
  'compare',
  '-',
  'save',
  'saveas',
  'saveasdwg',
  '-',
  'print',
  'plot',
  'publish',
  'exportsvg',
  'exportpng',
]

const EDIT: readonly Line[] = [
  'undo',
  'redo',
  '-',
  'copyclip',
  'copybase',
  'pasteclip',
  'pasteblock',
  'pasteorig',
  'delete',
  '-',
  'selectall',
  'qselect',
  'selectsimilar',
  'find',
  '-',
  'preferences',
]

const PANELS: readonly Line[] = [
  'sidepanel-expanded',
  'sidepanel-collapsed',
  'sidepanel-hidden',
  '-',
  'symbols-side',
  'symbols-left',
  'symbols-right',
  'symbols-float',
  'symbols-hidden',
  '-',
  'history',
]

/** Named views that have an entry of their own. */
const VIEW_ENTRIES = Array.from({ length: 10 }, (_, i) => `view-${i + 1}`)

const view = (app: App): readonly Line[] => [
  'zoomfit',
  'zoomin',
  'zoomout',
  '-',
  'planview',
  'savedview',
  '-',
  'view',
  ...VIEW_ENTRIES,
  '-',
  { sub: 'Toolbars', items: toolbarMenuItems(app) },
  { sub: 'Panels', items: items(app, PANELS) },
  '-',
  'toggle-grid',
  'toggle-gridSnap',
  'toggle-lineweights',
  'toggle-dark',
  'theme',
  '-',
  'showmarkups',
  'mkimport',
  '-',
  'xref',
]

const FORMAT: readonly Line[] = [
  'units',
  'dsettings',
  'purge',
  '-',
  'loadpatterns',
  'hatchpatterns',
]

const DIMENSION: readonly Line[] = [
  ...TOOL_BUTTONS.flatMap(({ key, tools }) => (key === 'annotate' ? tools.map(([id]) => id) : [])),
  '-',
  'dimstyle',
]

const HELP: readonly Line[] = [
  'help',
  'tours',
  '-',
  'shortcuts',
  '-',
  'limitations',
  'converterlog',
  'about',
]

export function appMenus(app: App): readonly Menu[] {
  return [
    ['File', items(app, FILE)],
    ['Edit', items(app, EDIT)],
    ['View', items(app, view(app))],
    ['Format', items(app, FORMAT)],
    ['Dimension', items(app, DIMENSION)],
    ['Help', items(app, HELP)],
  ]
}

function items({ commands }: App, lines: readonly Line[]): readonly MenuItem[] {
  return lines.map((line) =>
    line === '-' || typeof line !== 'string' ? line : commands.menuEntry(line),
  )
}
