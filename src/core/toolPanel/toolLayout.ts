/**
 * How a user has arranged the tool panel and the Quick Access row. An edit answers a new layout and leaves
 * the one it was given as it is.
 */
import {
  DEFAULT_HIDDEN,
  isAppCommand,
  isCommand,
  isTool,
  QUICK_ACCESS,
  TOOL_BUTTONS,
  type ToolButton,
  toolButton,
} from './commands.ts'

export interface ToolLayout {
  groupOrder: string[]
  /** The tools of each group; every tool stands in exactly one. */
  order: Record<string, string[]>
  /** Tools without a button. They can still be typed. */
  hidden: string[]
  /** The Quick Access row: commands, each once, and separators. */
  quick: string[]
  /** Whether the Quick Access row shows. */
  quickRow: boolean
}

/** A group as the panel shows it. */
export interface PanelGroup {
  key: string
  label: string
  tools: ToolButton[]
}

/** Separates two runs of the Quick Access row. */
export const SEP = '|'
const ALWAYS_SHOWN = 'select'
/** The group that stays open when the others are folded. */
const COMPACT_KEEPS = 'select'
const GROUP_KEYS: readonly string[] = TOOL_BUTTONS.map(({ key }) => key)
/** Groups with more than tools in them. */
const EXTRAS_GROUPS: readonly string[] = ['annotate']
/** No one has arranged more; a stored list that is longer is damaged. */
const MAX_LIST = 1000

const copyOf = (layout: ToolLayout): ToolLayout => ({
  groupOrder: [...layout.groupOrder],
  order: Object.fromEntries(Object.entries(layout.order).map(([key, ids]) => [key, [...ids]])),
  hidden: [...layout.hidden],
  quick: [...layout.quick],
  quickRow: layout.quickRow,
})
const unique = (list: readonly string[]) => [...new Set(list)]

export function defaultLayout(): ToolLayout {
  return {
    groupOrder: [...GROUP_KEYS],
    order: Object.fromEntries(TOOL_BUTTONS.map(({ key, tools }) => [key, tools.map(([id]) => id)])),
    hidden: [...DEFAULT_HIDDEN],
    quick: QUICK_ACCESS.flatMap<string>((run, index) => (index ? [SEP, ...run] : run)),
    quickRow: true,
  }
}

// What a layout says

export function groupLabel(key: string): string {
  return TOOL_BUTTONS.find((group) => group.key === key)?.label ?? key
}

export const canHide = (id: string) => isTool(id) && id !== ALWAYS_SHOWN
export const isHidden = (layout: ToolLayout, id: string) => layout.hidden.includes(id)
export const inQuick = (layout: ToolLayout, id: string) => layout.quick.includes(id)

export function groupOf({ groupOrder, order }: ToolLayout, id: string): string | null {
  return groupOrder.find((key) => order[key].includes(id)) ?? null
}

/** The panel to build. A group with nothing to show is left out. */
export function panelGroups(layout: ToolLayout): PanelGroup[] {
  return layout.groupOrder
    .map((key) => {
      const shown = layout.order[key].filter((id) => !isHidden(layout, id))
      return {
        key,
        label: groupLabel(key),
        tools: shown.map(toolButton).filter((tool) => tool !== undefined),
      }
    })
    .filter(({ key, tools }) => tools.length || EXTRAS_GROUPS.includes(key))
}

/** Whether two layouts build the same panel, whatever their Quick Access rows. */
export function samePanel(one: ToolLayout, other: ToolLayout): boolean {
  const parts = ({ groupOrder, order, hidden }: ToolLayout) =>
    JSON.stringify([groupOrder, groupOrder.map((key) => order[key]), hidden])
  return parts(one) === parts(other)
}

/** A button of the Quick Access row in the colour of its group, or a separator. */
export type QuickEntry = typeof SEP | readonly [colour: string, id: string]

/** The Quick Access row to build: separators only between commands. */
export function quickRow(layout: ToolLayout): QuickEntry[] {
  const row: QuickEntry[] = []
  for (const id of layout.quick) {
    if (id !== SEP) row.push([isAppCommand(id) ? 'file' : (groupOf(layout, id) ?? 'file'), id])
    else if (row.length && row.at(-1) !== SEP) row.push(SEP)
  }
  if (row.at(-1) === SEP) row.pop()
  return row
}

/** Every group but the one that stays open. */
export function compactKeys(): string[] {
  return GROUP_KEYS.filter((key) => key !== COMPACT_KEEPS)
}

export function foldMode(collapsed: readonly string[]): 'expanded' | 'compact' | 'custom' {
  if (!collapsed.some((key) => GROUP_KEYS.includes(key))) return 'expanded'
  const isCompact = GROUP_KEYS.every((key) => collapsed.includes(key) === (key !== COMPACT_KEEPS))
  return isCompact ? 'compact' : 'custom'
}

// Edits

export function setHidden(layout: ToolLayout, id: string, hidden: boolean): ToolLayout {
  const others = layout.hidden.filter((other) => other !== id)
  return { ...copyOf(layout), hidden: hidden && canHide(id) ? [...others, id] : others }
}

export function setGroupShown(layout: ToolLayout, group: string, shown: boolean): ToolLayout {
  const tools = Object.hasOwn(layout.order, group) ? layout.order[group] : []
  return tools.reduce((edited, id) => setHidden(edited, id, !shown), copyOf(layout))
}

/** Changes places with a neighbour, where there is one. */
function swap(list: string[], at: number, by: number): void {
  const other = at + by
  if (at in list && other in list) [list[at], list[other]] = [list[other], list[at]]
}

/** Moves a tool within its group; hidden tools count as places. */
export function moveItem(layout: ToolLayout, id: string, by: number): ToolLayout {
  const edited = copyOf(layout)
  const group = groupOf(edited, id)
  if (group) swap(edited.order[group], edited.order[group].indexOf(id), by)
  return edited
}

/** Moves a tool to the end of another group. */
export function moveToGroup(layout: ToolLayout, id: string, group: string): ToolLayout {
  const edited = copyOf(layout)
  const from = groupOf(edited, id)
  if (!from || from === group || !Object.hasOwn(edited.order, group)) return edited
  edited.order[from] = edited.order[from].filter((other) => other !== id)
  edited.order[group].push(id)
  return edited
}

export function moveGroup(layout: ToolLayout, group: string, by: number): ToolLayout {
  const edited = copyOf(layout)
  swap(edited.groupOrder, edited.groupOrder.indexOf(group), by)
  return edited
}

export function quickAdd(layout: ToolLayout, id: string): ToolLayout {
  const edited = copyOf(layout)
  if (id === SEP || (isCommand(id) && !inQuick(layout, id))) edited.quick.push(id)
  return edited
}

/** Removes the entry at a place of the row, or the first that is this command. */
export function quickRemove(layout: ToolLayout, at: number | string): ToolLayout {
  const edited = copyOf(layout)
  const index = typeof at === 'number' ? at : edited.quick.indexOf(at)
  if (index in edited.quick) edited.quick.splice(index, 1)
  return edited
}

export function quickMove(layout: ToolLayout, index: number, by: number): ToolLayout {
  const edited = copyOf(layout)
  swap(edited.quick, index, by)
  return edited
}

export function setQuickRow(layout: ToolLayout, shown: boolean): ToolLayout {
  return { ...copyOf(layout), quickRow: shown }
}

// Reading a stored layout

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const textsOf = (value: unknown): string[] =>
  Array.isArray(value)
    ? value.slice(0, MAX_LIST).filter((entry): entry is string => typeof entry === 'string')
    : []

function parsed(stored: unknown): unknown {
  if (typeof stored !== 'string') return stored
  try {
    return JSON.parse(stored)
  } catch {
    return null
  }
}

/** Puts what is missing right after the nearest one that usually stands before it. */
function complete(list: string[], usual: readonly string[], isMissing: (id: string) => boolean) {
  usual.forEach((id, place) => {
    if (!isMissing(id)) return
    const before = usual.slice(0, place).findLast((earlier) => list.includes(earlier))
    list.splice(before === undefined ? 0 : list.indexOf(before) + 1, 0, id)
  })
}

/** Makes a whole layout of a stored one, which may be older than some tools, or damaged. */
export function cleanLayout(stored: unknown): ToolLayout {
  const raw = parsed(stored)
  if (!isRecord(raw)) return defaultLayout()
  const usual = defaultLayout()

  const groupOrder = unique(textsOf(raw.groupOrder)).filter((key) => GROUP_KEYS.includes(key))
  complete(groupOrder, GROUP_KEYS, (key) => !groupOrder.includes(key))

  const storedOrder = new Map(isRecord(raw.order) ? Object.entries(raw.order) : [])
  const mentioned = new Set([...storedOrder.values()].flatMap(textsOf))
  const placed = new Set<string>()
  const order: Record<string, string[]> = {}
  for (const key of groupOrder) {
    const tools = unique(textsOf(storedOrder.get(key)))
    order[key] = tools.filter((id) => isTool(id) && !placed.has(id))
    for (const id of order[key]) placed.add(id)
  }
  for (const key of GROUP_KEYS) complete(order[key], usual.order[key], (id) => !placed.has(id))

  const known = textsOf(raw.quick).filter(
    (id, index, all) => id === SEP || (isCommand(id) && all.indexOf(id) === index),
  )
  const quick = known.filter((id, index) => id !== SEP || known[index - 1] !== SEP)

  // A less common tool that is new to this layout starts without a button, as for a new user.
  const unseen = DEFAULT_HIDDEN.filter((id) => !mentioned.has(id))
  return {
    groupOrder,
    order,
    hidden: unique([...textsOf(raw.hidden), ...unseen]).filter(canHide),
    quick: Array.isArray(raw.quick) ? quick : usual.quick,
    quickRow: raw.quickRow !== false,
  }
}
