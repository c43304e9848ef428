/**
 * The commands that have buttons: the tools of the tool panel by group, and what else the Quick Access row
 * offers. A command joins by its line once it can be run; the order here is the one a new user sees.
 */

/** The alias is for reading; the command line has its own table of names. */
export type ToolButton = readonly [id: string, label: string, alias?: string]

export interface ToolGroup {
  /** Names the group in settings, and its colour in the style sheet. */
  key: string
  label: string
  /** Stands for the group where it has a single button. */
  icon: string
  tools: readonly ToolButton[]
}

export const TOOL_BUTTONS = [
  {
    key: 'select',
    label: 'Select',
    icon: 'select',
    tools: [
      ['select', 'Select'],
      ['pan', 'Pan', 'P'],
    ],
  },
  {
    key: 'draw',
    label: 'Draw',
    icon: 'line',
    tools: [
      ['line', 'Line', 'L'],
      ['pline', 'Polyline', 'PL'],
      ['rect', 'Rectangle', 'REC'],
      ['polygon', 'Polygon', 'POL'],
      ['circle', 'Circle', 'C'],
      ['arc', 'Arc', 'A'],
      ['ellipse', 'Ellipse', 'EL'],
      ['spline', 'Spline', 'SPL'],
      ['donut', 'Donut', 'DO'],
      ['xline', 'Construction line', 'XL'],
      ['ray', 'Ray', 'RAY'],
      ['point', 'Point', 'PO'],
      ['divide', 'Divide', 'DIV'],
      ['text', 'Text', 'T'],
      ['hatch', 'Hatch', 'H'],
    ],
  },
  {
    key: 'modify',
    label: 'Modify',
    icon: 'move',
    tools: [
      ['move', 'Move', 'M'],
      ['copy', 'Copy', 'CO'],
      ['rotate', 'Rotate', 'RO'],
      ['scale', 'Scale', 'SC'],
      ['align', 'Align', 'AL'],
      ['mirror', 'Mirror', 'MI'],
      ['offset', 'Offset', 'O'],
      ['trim', 'Trim', 'TR'],
      ['extend', 'Extend', 'EX'],
      ['explode', 'Explode', 'X'],
      ['erase', 'Erase', 'E'],
      ['fillet', 'Fillet', 'F'],
      ['chamfer', 'Chamfer', 'CHA'],
      ['break', 'Break', 'BR'],
      ['breakatpoint', 'Break at point', 'BREAKATPOINT'],
      ['join', 'Join', 'J'],
      ['pedit', 'Edit polyline', 'PE'],
      ['lengthen', 'Lengthen', 'LEN'],
      ['stretch', 'Stretch', 'STR'],
      ['arrayrect', 'Array rect', 'AR'],
      ['arraypolar', 'Array polar', 'ARRAYPOLAR'],
      ['arraypath', 'Array path', 'ARRAYPATH'],
    ],
  },
  {
    key: 'block',
    label: 'Block',
    icon: 'insert',
    tools: [
      ['block', 'Create block', 'B'],
      ['insert', 'Insert', 'I'],
      ['attdef', 'Attribute', 'ATT'],
      ['eattedit', 'Edit attributes', 'ATE'],
    ],
  },
  {
    key: 'annotate',
    label: 'Dimension',
    icon: 'dimlinear',
    tools: [
      ['dimlinear', 'Linear', 'DLI'],
      ['dimaligned', 'Aligned', 'DAL'],
      ['dimangular', 'Angular', 'DAN'],
      ['dimarc', 'Arc length', 'DAR'],
      ['dimradius', 'Radius', 'DRA'],
      ['dimjogged', 'Jogged', 'DJO'],
      ['dimdiameter', 'Diameter', 'DDI'],
      ['dimcenter', 'Center mark', 'DCE'],
      ['mleader', 'Multileader', 'MLD'],
      ['dimcontinue', 'Continue', 'DCO'],
      ['dimbaseline', 'Baseline', 'DBA'],
    ],
  },
  {
    key: 'inquiry',
    label: 'Inquiry',
    icon: 'measure',
    tools: [
      ['measure', 'Measure', 'MEA'],
      ['area', 'Area', 'AREA'],
    ],
  },
  {
    key: 'markup',
    label: 'Markup',
    icon: 'mkc',
    tools: [
      ['mkc', 'Markup circle', 'MKC'],
      ['mkr', 'Markup rectangle', 'MKR'],
      ['mkt', 'Markup note', 'MKT'],
    ],
  },
] as const satisfies readonly ToolGroup[]

/** A tool that has a button, as opposed to one that is only typed. */
export type ToolId = (typeof TOOL_BUTTONS)[number]['tools'][number][0]
export type ToolGroupKey = (typeof TOOL_BUTTONS)[number]['key']

/** What the Quick Access row offers beside tools, with the keys that do the same. */
export const APP_COMMANDS = {
  new: ['New', 'Ctrl+N'],
  open: ['Open', 'Ctrl+O'],
  save: ['Save', 'Ctrl+S'],
  undo: ['Undo', 'Ctrl+Z'],
  redo: ['Redo', 'Ctrl+Y'],
  zoomfit: ['Zoom extents', 'Z, E'],
  layers: ['Layers panel', ''],
} as const satisfies Readonly<Record<string, readonly [label: string, shortcut: string]>>
export type AppCommandId = keyof typeof APP_COMMANDS

/** The Quick Access row of a new user, with a separator between the runs. */
export const QUICK_ACCESS: readonly (readonly (ToolId | AppCommandId)[])[] = [
  ['new', 'open', 'save', 'undo', 'redo'],
  ['select', 'pan', 'zoomfit'],
  ['line', 'pline', 'circle', 'text'],
  ['move', 'copy', 'trim', 'erase'],
  ['dimlinear'],
  ['measure'],
  ['mkc', 'mkr'],
  ['layers'],
]

/** Less common tools have no button at first, so that the panel fits a small screen. */
export const DEFAULT_HIDDEN: readonly ToolId[] = [
  'donut',
  'xline',
  'ray',
  'divide',
  'align',
  'breakatpoint',
  'dimcenter',
  'dimjogged',
]

const BUTTONS = new Map<string, ToolButton>(
  TOOL_BUTTONS.flatMap(({ tools }) => tools.map((tool) => [tool[0], tool])),
)

export const isTool = (id: string) => BUTTONS.has(id)
export const isAppCommand = (id: string): id is AppCommandId => Object.hasOwn(APP_COMMANDS, id)
export const isCommand = (id: string) => isTool(id) || isAppCommand(id)

export function toolButton(id: string): ToolButton | undefined {
  return BUTTONS.get(id)
}

/** The label of a command and what else starts it; null for an unknown one. */
export function quickCommand(id: string): readonly [label: string, typed?: string] | null {
  if (isAppCommand(id)) return APP_COMMANDS[id]
  const tool = BUTTONS.get(id)
  return tool ? [tool[1], tool[2]] : null
}

/** What shows when the pointer rests on a command's button. */
export function toolTitle(label: string, typed?: string): string {
  return typed ? `${label} (${typed})` : label
}
