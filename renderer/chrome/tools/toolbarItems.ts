/** What can be chosen about the tool panel: in the View menu, and in the menu at the pointer. */
import {
  LAYOUT_LABELS,
  LAYOUTS,
  PLACEMENTS,
  type Placement,
} from '../../../src/core/toolPanel/placement.ts'
import { compactKeys, foldMode, setQuickRow } from '../../../src/core/toolPanel/toolLayout.ts'
import type { App } from '../../app/app.ts'
import type { MenuEntry, MenuItem } from '../menuItems.ts'
import { openCustomize } from './customize.ts'

const PLACEMENT_LABELS: Readonly<Record<Placement, string>> = {
  left: 'Left',
  right: 'Right',
  top: 'Top',
  hidden: 'Hidden',
}

export function toolbarMenuItems({ toolPanel }: App): readonly MenuItem[] {
  const { toolModes } = toolPanel
  const placements = PLACEMENTS.map(
    (place): MenuEntry => [
      `Tool panel: ${PLACEMENT_LABELS[place]}`,
      '',
      () => toolPanel.setToolPlacement(place),
      () => toolPanel.toolPlacement === place,
    ],
  )
  const layouts = LAYOUTS.map(
    (layout): MenuEntry => [
      `Tool panel layout: ${LAYOUT_LABELS[layout]}`,
      '',
      () => toolModes.setLayout(layout),
      () => toolModes.layoutChoice === layout,
    ],
  )
  const option = (label: string, key: 'labels' | 'colours'): MenuEntry => [
    label,
    '',
    () => toolPanel.setToolPanel(key, !toolPanel.panelOpts[key]),
    () => toolPanel.panelOpts[key],
  ]
  const isFolded = (mode: string) => () => foldMode(toolPanel.collapsed) === mode
  const flipQuickRow = () => {
    const { toolLayout } = toolPanel
    toolPanel.setToolLayout(setQuickRow(toolLayout, !toolLayout.quickRow))
  }
  return [
    ...placements,
    '-',
    ...layouts,
    '-',
    option('Tool labels', 'labels'),
    option('Tool group colours', 'colours'),
    ['Tools: Compact', '', () => toolPanel.setFolded(compactKeys()), isFolded('compact')],
    ['Tools: Expanded', '', () => toolPanel.setFolded([]), isFolded('expanded')],
    '-',
    ['Quick Access row', '', flipQuickRow, () => toolPanel.toolLayout.quickRow],
    ['Customize tools…', '', () => openCustomize(toolPanel), () => false],
  ]
}
