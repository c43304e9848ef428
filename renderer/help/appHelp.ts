/** Ties the help to this program: what its pages call a control, and where help shows. */
import { type HelpData, splitReference } from '../../src/core/help/helpData.ts'
import { groupOf } from '../../src/core/toolPanel/toolLayout.ts'
import type { App } from '../app/app.ts'
import { withoutKeptKeys } from '../app/browser/keptKeys.ts'
import type { Command } from '../app/commands/registry.ts'
import { readSetting } from '../app/settings.ts'
import { api } from '../bridge.ts'
import { type DecoratedDialog, setDialogDecorator } from '../dialogs/modal.ts'
import { frame } from './frame.ts'
import { followContainer, initHelp } from './help.ts'

/** The guide, which the build makes of its pages and puts in here. */
declare const GUIDE: HelpData

export interface AppHelp {
  readonly hasTours: boolean
  /** Opens a page; without one, or with an unknown one, what was shown last. */
  open(topic?: string): void
  /** Tells that something happened, for which a tour may wait. */
  event(name: string): void
  /** Offers the first tour, unless a program works the window. */
  welcome(): void
}

const PANELS = new Map([
  ['layers', '.panel[data-sec="layers"]'],
  ['props', '.panel[data-sec="props"]'],
  ['symbols', '#sym-panel'],
  ['markups', '#mk-panel'],
  ['tools', '#tools'],
  ['side', '#side'],
  ['qat', '#qat'],
  ['status', '#status'],
  ['tabs', '#tabbar'],
  ['canvas', '#cv'],
  ['menubar', '#menubar'],
])

const SELECTORS = new Map<string, (name: string) => string | undefined>([
  ['tool', (name) => `#tools button[data-tool="${CSS.escape(name)}"]`],
  ['el', (name) => `#${CSS.escape(name)}`],
  ['status', (name) => `#status button[data-key="${CSS.escape(name)}"]`],
  ['cmd', (name) => `#qat button[data-cmd="${CSS.escape(name)}"]`],
  ['panel', (name) => PANELS.get(name)],
  ['menu', (name) => `#menubar .menu > button[data-menu="${CSS.escape(name)}"]`],
])

/** The selector of a control by its id in the guide: "tool:line", or a bare name. */
function selectorOf(id: string): string | undefined {
  const colon = id.indexOf(':')
  if (colon > 0) return SELECTORS.get(id.slice(0, colon))?.(id.slice(colon + 1))
  const found = ['el', 'tool']
    .map((kind) => SELECTORS.get(kind)?.(id))
    .find((selector) => selector && document.querySelector(selector))
  return PANELS.get(id) ?? found
}

const isShown = (element: Element | null | undefined) => !!element?.getClientRects().length

/** What opens the group, panel or menu of a control that is hidden, or the menu that brings back where that was. */
function fallback(app: App, id: string, element: Element | null): Element | null | undefined {
  const known =
    id.startsWith('tool:') && groupOf(app.toolPanel.toolLayout, id.slice('tool:'.length))
  const group =
    element?.closest<HTMLElement>('.tgroup') ??
    document.querySelector<HTMLElement>(`#tools [data-group="${known}"]`)
  const panel = element?.closest<HTMLElement>('.panel')
  const openers = [
    ...(group?.querySelectorAll('.gmore, [data-head]') ?? []),
    document.querySelector(`[data-rail="${group?.dataset.group}"]`),
    group,
    panel?.querySelector(':scope > header'),
    document.querySelector(`#side [data-section="${panel?.dataset.sec}"]`),
    element?.closest('#menubar .menu')?.firstElementChild,
  ]
  const isMovable = (group ?? element)?.closest('#tools, #qat, #side, .panel')
  return (
    openers.find(isShown) ?? (isMovable && document.querySelector('#menubar [data-menu="View"]'))
  )
}

const DIALOG = 'dialog:'

/** The page on the innermost control around an element that has one. */
function contextOf(context: HelpData['context'] = {}, element: Element): string | null {
  let deepest = 0
  let reference: string | null = null
  for (const [selector, candidate] of Object.entries(context)) {
    if (selector.startsWith(DIALOG)) continue
    const depth = depthOf(closest(element, selector))
    if (depth <= deepest) continue
    deepest = depth
    reference = candidate
  }
  return reference
}

function closest(element: Element, selector: string): Element | null {
  try {
    return element.closest(selector)
  } catch {
    return null
  }
}

function depthOf(element: Element | null): number {
  let depth = 0
  for (let around = element; around; around = around.parentElement) depth += 1
  return depth
}

/** A key that ends with "*" stands for all titles that begin so; the longest one wins. */
function dialogTopic(context: HelpData['context'] = {}, title: string): string | undefined {
  const key = DIALOG + title
  if (Object.hasOwn(context, key) && context[key]) return context[key]
  const [best] = Object.keys(context)
    .filter((other) => other.startsWith(DIALOG) && other.endsWith('*'))
    .filter((other) => key.startsWith(other.slice(0, -1)))
    .sort((a, b) => b.length - a.length)
  return best === undefined ? undefined : context[best]
}

/** What floats at the right of the drawing, such as a measured length, moves out from under the help. */
function keepClear(): void {
  const stage = document.getElementById('stage')
  const help = frame?.root
  if (!stage || !help) return
  const observer = new ResizeObserver(() => {
    const { left, width } = help.getBoundingClientRect()
    const covered = width ? Math.max(stage.getBoundingClientRect().right - left, 0) : 0
    stage.style.setProperty('--covered', `${covered}px`)
  })
  observer.observe(stage)
  observer.observe(help)
}

export function initHelpAdapter(app: App): AppHelp {
  const data = withoutKeptKeys(GUIDE)
  const { context, topics, tours = [] } = data
  const known = new Set(topics.map(({ id }) => id))
  const { openHelp, helpEvent, helpButton, maybeWelcome } = initHelp({
    appName: 'Quillmere',
    data,
    targets: { get: selectorOf },
    fallback: (id, element) => fallback(app, id, element),
    contextOf: (element) => contextOf(context, element),
    container: () => document.querySelector('dialog[open]') ?? document.body,
    getPref: readSetting,
    setPref: (key, value) => api.settingsSet(key, value),
    openUrl: (address) => void api.openExternal(address).catch(() => {}),
    top: () => document.getElementById('menubar')?.getBoundingClientRect().bottom ?? 0,
    home: known.has('welcome') ? 'welcome' : topics[0]?.id,
  })

  setDialogDecorator(({ dialog, titleEl, title }: DecoratedDialog) => {
    const reference = dialogTopic(context, title)
    if (!reference || !known.has(splitReference(reference)[0])) return
    dialog.setAttribute('data-help', reference)
    titleEl.after(helpButton(reference))
  })
  keepClear()
  const dialog = document.getElementById('dlg')
  if (dialog) {
    const changes = { attributeFilter: ['open'], childList: true }
    new MutationObserver(followContainer).observe(dialog, changes)
  }

  return {
    hasTours: tours.length > 0,
    open: (topic) => openHelp(topic !== undefined && known.has(topic) ? topic : undefined),
    event: helpEvent,
    welcome() {
      const isWanted = Reflect.get(window, '__kelvaneHelpWelcome') === true
      if (!navigator.webdriver || isWanted) void maybeWelcome()
    },
  }
}

export function helpCommands({ help }: App): readonly Command[] {
  return [
    { id: 'help', label: 'User guide', hint: 'F1', run: () => help.open() },
    {
      id: 'tours',
      label: 'Guided tours…',
      run: () => help.open(),
      isOffered: () => help.hasTours,
    },
    {
      id: 'shortcuts',
      label: 'Keyboard shortcuts',
      run: () => help.open('keyboard-shortcuts'),
    },
  ]
}
