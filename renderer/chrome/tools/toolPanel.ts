/**
 * The tool panel and the Quick Access row: what the user has chosen about them, and their rebuilding when
 * that changes. Its forms (a rail, a floating panel) are the business of `ToolModes`.
 */
import { modeAllows, type Placement, placementFrom } from '../../../src/core/toolPanel/placement.ts'
import {
  defaultLayout,
  panelGroups,
  samePanel,
  type ToolLayout,
} from '../../../src/core/toolPanel/toolLayout.ts'
import type { App } from '../../app/app.ts'
import { storeSetting } from '../../app/settings.ts'
import { ABOVE_0, el, numberField, numberIn, scrollByWheel } from '../../dialogs/kit.ts'
import { DimStyleList } from './dimStyleList.ts'
import { fillPatternList, makePatternList } from './patternList.ts'
import { commandOf, fillQuickAccess } from './quickAccess.ts'
import { fitToolBand, initToolBand } from './toolBand.ts'
import { applyCollapsed, buildToolPanel, isShown, toolGroup } from './toolGroups.ts'
import { initToolContextMenu } from './toolMenu.ts'
import { ToolModes } from './toolModes.ts'
import { readToolSettings, type ToolSettings } from './toolSettings.ts'

/** A control of the panel that had the focus, by what it stands for. */
type FocusToken = readonly [kind: 'tool' | 'group', name: string]

export class ToolPanel {
  toolLayout = defaultLayout()
  /** The groups that are folded. */
  collapsed: string[] = []
  panelOpts = { labels: false, colours: true }
  toolPlacement: Placement = 'left'
  readonly box = document.getElementById('tools') as HTMLElement
  readonly quickAccess = el('div', { id: 'qat', role: 'toolbar', 'aria-label': 'Quick Access' })
  readonly toolModes: ToolModes
  private readonly app: App
  private readonly labelsSwitch: HTMLElement
  readonly patternSel: HTMLSelectElement
  readonly hatchGroup: HTMLElement
  private readonly dimStyles: DimStyleList

  constructor(app: App) {
    this.app = app
    this.labelsSwitch = el('button', {
      type: 'button',
      class: 'labels quiet',
      text: 'Aa',
      title: 'Show or hide tool labels (View > Tool labels)',
      'aria-label': 'Tool labels',
      onclick: () => this.setToolPanel('labels', !this.panelOpts.labels),
    })
    this.dimStyles = new DimStyleList(app)
    this.patternSel = makePatternList(app.defaults)
    this.hatchGroup = this.makeHatchGroup()
    this.box.append(this.labelsSwitch, this.hatchGroup)
    document.getElementById('menubar')?.after(this.quickAccess)
    initToolContextMenu(app, this)
    scrollByWheel(this.quickAccess)
    this.toolModes = new ToolModes(app, this)
    readToolSettings((values) => this.restore(values))
    initToolBand(this.box, () => this.topBand())
  }

  private restore(stored: ToolSettings): void {
    this.toolLayout = stored['tools.layout']
    this.collapsed = stored['tools.collapsed']
    this.setToolPanel('labels', stored['tools.labels'], false)
    this.setToolPanel('colours', stored['tools.colours'], false)
    this.renderToolPanel()
    this.renderQuickAccess()
    this.setToolPlacement(stored['tools.placement'], false)
    this.toolModes.restore(stored)
  }

  private makeHatchGroup(): HTMLElement {
    const { defaults, panels } = this.app
    let shown = 0
    const show = () => {
      shown = defaults.hatchScale
      scale.value = String(shown)
    }
    const take = () => {
      const typed = numberIn(scale)
      if (typed > 0) shown = defaults.hatchScale = typed
      else show()
    }
    const scale = numberField({ title: 'Hatch scale', onchange: take }, ABOVE_0)
    // Each drawing has its own, and so have sheets; what is being typed stays.
    panels.add((selectionOnly) => {
      if (!selectionOnly && shown !== defaults.hatchScale) show()
    })
    const header = el('span', { class: 'head', text: 'Hatch' })
    const group = toolGroup('draw', 'Hatch', header, [this.patternSel, scale])
    group.classList.add('hatch')
    group.dataset.extra = 'hatch'
    return group
  }

  /** After patterns were loaded or removed. */
  refreshPatterns(): void {
    fillPatternList(this.patternSel, this.app.defaults)
  }

  /** The groups with tools, without that of the hatch settings. */
  get groups(): HTMLElement[] {
    return [...this.box.querySelectorAll<HTMLElement>('.tgroup[data-group]')]
  }

  /** The panel's button of a tool, wherever a flyout has taken it. */
  toolButton(id: string): HTMLElement | null {
    return this.box.querySelector(`[data-tool="${id}"]`)
  }

  renderToolPanel(): void {
    const { app } = this
    this.toolModes.close()
    for (const group of this.groups) group.remove()
    const groups = buildToolPanel(panelGroups(this.toolLayout), {
      choose: (id) => app.setTool(id),
      fold: (key, isFolded) => {
        const others = this.collapsed.filter((other) => other !== key)
        this.collapsed = isFolded ? [...others, key] : others
        storeSetting('tools.collapsed', this.collapsed)
        this.fitBand()
      },
      extras: (key) => key === 'annotate' && this.dimStyles.element,
    })
    this.labelsSwitch.after(...groups)
    applyCollapsed(groups, this.collapsed)
    this.markTool()
    this.fitBand()
    this.toolModes.refresh()
  }

  renderQuickAccess(): void {
    const row = this.quickAccess
    const focused = document.activeElement as HTMLElement
    const hadFocus = row.contains(focused)
    fillQuickAccess(row, this.app, this.toolLayout)
    row.classList.toggle('off', !this.toolLayout.quickRow)
    this.markTool()
    this.toolModes.seat()
    if (!hadFocus) return
    const same = focused.isConnected
      ? focused
      : row.querySelector<HTMLElement>(`[data-cmd="${focused.dataset.cmd}"]`)
    ;(same && isShown(same) ? same : this.app.vp.canvas).focus()
  }

  /** Lights the buttons of the tool that runs. */
  markTool(): void {
    const { toolId } = this.app
    for (const bar of [this.box, this.quickAccess]) {
      for (const button of bar.querySelectorAll<HTMLElement>('[data-tool], [data-cmd]')) {
        const isCurrent = commandOf(button) === toolId
        button.classList.toggle('active', isCurrent)
        button.ariaCurrent = isCurrent ? 'true' : null
      }
    }
    this.toolModes.mark()
  }

  setToolLayout(layout: ToolLayout, save = true): void {
    const isSamePanel = samePanel(this.toolLayout, layout)
    this.toolLayout = layout
    if (!isSamePanel) {
      const token = this.focusToken()
      this.renderToolPanel()
      this.restoreFocus(token)
    }
    this.renderQuickAccess()
    if (save) storeSetting('tools.layout', layout)
  }

  /** Shows or hides the labels of the tools, or the colours of their groups. */
  setToolPanel(option: 'labels' | 'colours', isOn: boolean, save = true): void {
    this.panelOpts = { ...this.panelOpts, [option]: isOn }
    const { labels, colours } = this.panelOpts
    this.box.classList.toggle('labelled', labels)
    this.labelsSwitch.ariaPressed = String(labels)
    this.box.classList.toggle('plain', !colours)
    this.fitBand()
    if (save) storeSetting(`tools.${option}`, isOn)
  }

  /** A mode that can't stand there gives way to the full panel. */
  setToolPlacement(wanted: Placement, save = true): void {
    const place = placementFrom(wanted)
    const { toolModes } = this
    this.toolPlacement = place
    const work = document.getElementById('work') as HTMLElement
    work.dataset.tools = place
    if (!modeAllows(toolModes.mode, place)) toolModes.setMode('full', save)
    else if (toolModes.mode === 'rail') {
      toolModes.close()
      toolModes.refresh()
    }
    this.fitBand()
    if (save) storeSetting('tools.placement', place)
  }

  /** Folds exactly these groups. */
  setFolded(keys: readonly string[]): void {
    this.collapsed = [...keys]
    applyCollapsed(this.groups, keys)
    this.fitBand()
    storeSetting('tools.collapsed', this.collapsed)
  }

  /** Whether the panel is the band above the drawing. */
  topBand(): boolean {
    return this.toolPlacement === 'top' && this.toolModes.mode !== 'rail'
  }

  fitBand(): void {
    fitToolBand(this.box, this.topBand())
  }

  focusToken(): FocusToken | null {
    const focused = document.activeElement
    if (!focused || !this.box.contains(focused)) return null
    const tool = focused.closest<HTMLElement>('.tool')?.dataset.tool
    if (tool) return ['tool', tool]
    const group = focused.closest('.head')?.closest<HTMLElement>('[data-group]')?.dataset.group
    return group ? ['group', group] : null
  }

  /** Focuses what the token stands for, or else the first tool, or the drawing. */
  restoreFocus(token: FocusToken | null): void {
    if (!token) return
    const [kind, name] = token
    const same =
      kind === 'tool'
        ? this.toolButton(name)
        : this.box.querySelector(`[data-group="${name}"] .head`)
    const tools = this.box.querySelectorAll('.tool')
    const target = [same, ...tools].find((button) => button && isShown(button))
    ;((target as HTMLElement | undefined) ?? this.app.vp.canvas).focus()
  }
}
