/**
 * The tabs under the drawing: the model and its layouts, one of them shown. Going to another space is no
 * change of the drawing; a save records which one was in front.
 */
import { MODEL, Spaces } from '../../src/core/layouts/spaces.ts'
import type { Layout } from '../../src/core/model/types.ts'
import { el } from '../dialogs/kit.ts'
import type { DocState } from './docState.ts'
import type { AppHost } from './host.ts'
import { savedTwist } from './savedView.ts'

/** A space as the header of a file names it. */
export interface FileSpace {
  tilemode: number
  activeLayout?: string
}

/** Makes the strip of tabs, and has the viewport see the model through a layout's windows. */
export function initSpaces(app: AppHost): HTMLElement {
  const { vp } = app
  vp.modelScene = (frozen) => spacesOf(app.active!).modelScene(frozen)
  vp.on('structure', () => app.active?.spaces?.forgetModel())
  vp.on('change', (change) => {
    app.active?.spaces?.follow(change, vp.scene)
    if (change.kind !== 'do') syncSpace(app)
  })
  return el('div', { id: 'spacebar', role: 'tablist', 'aria-label': 'Model and layouts' })
}

export function spacesOf(tab: DocState): Spaces {
  tab.spaces ??= new Spaces(tab.doc)
  return tab.spaces
}

/** Shows the model or the layout of exactly this name. */
export function setSpace(app: AppHost, name: string): void {
  const tab = app.active
  if (!tab) return
  const layout = layoutNamed(tab, name)
  if (layout !== undefined && layout !== spacesOf(tab).layout) showSpace(app, tab, layout)
}

/** Null for the model, undefined when there is no such layout. */
function layoutNamed({ doc }: DocState, name: string): Layout | null | undefined {
  return name === MODEL ? null : doc.layouts?.find((layout) => layout.name === name)
}

function showSpace(app: AppHost, tab: DocState, layout: Layout | null): void {
  const { vp } = app
  const spaces = spacesOf(tab)
  const { cx, cy, zoom, rot = 0 } = vp.view
  spaces.views.set(spaces.layout, { cx, cy, zoom, rot })
  // A half-done command is dropped with the space it belongs to.
  app.restartTool(() => {
    if (vp.doc === tab.doc) spaces.keepModel({ scene: vp.scene, index: vp.index })
    const kept = layout ? {} : spaces.takeModel()
    tab.session.doc = spaces.docOf(layout)
    spaces.layout = layout
    vp.layout = layout
    vp.setSession(tab.session, {
      ...kept,
      view: spaces.views.get(layout),
      rot: savedTwist(tab.doc),
    })
  })
  app.refreshPanels()
  app.refreshStatus()
  renderSpaceBar(app)
}

export function renderSpaceBar(app: AppHost): void {
  const { active, spaceBar } = app
  if (!active || !spaceBar) return
  const { cur } = spacesOf(active)
  const layouts = [...(active.doc.layouts ?? [])].sort((a, b) => a.tab - b.tab)
  const hadFocus = spaceBar.contains(document.activeElement)
  const { scrollLeft } = spaceBar
  spaceBar.replaceChildren(
    ...[MODEL, ...layouts.map(({ name }) => name)].map((name) => spaceTab(app, name, name === cur)),
  )
  spaceBar.scrollLeft = scrollLeft
  const shown = spaceBar.querySelector<HTMLElement>('.active')
  shown?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  if (hadFocus) shown?.focus()
}

function spaceTab(app: AppHost, name: string, isShown: boolean): HTMLElement {
  return el('button', {
    type: 'button',
    role: 'tab',
    class: isShown ? 'active' : null,
    'aria-selected': String(isShown),
    text: name,
    onclick: ({ detail }: MouseEvent) => {
      setSpace(app, name)
      // A press of the pointer; the keyboard stays where it is.
      if (detail) app.vp.canvas.focus()
    },
  })
}

/** After layouts were changed: one that is gone gives way to the model. */
export function syncSpace(app: AppHost): void {
  const tab = app.active
  if (!tab) return
  const { layout } = spacesOf(tab)
  if (layout && !tab.doc.layouts?.includes(layout)) showSpace(app, tab, null)
  else renderSpaceBar(app)
}

/** Before the session of a tab is shown again. */
export function restoreSpace(app: AppHost, tab: DocState): void {
  app.vp.layout = tab.spaces?.layout ?? null
}

/** Shows the layout that a drawing was saved on. */
export function openSavedSpace(app: AppHost): void {
  const { tilemode, activeLayout } = app.active?.doc.header ?? {}
  if (tilemode === 0 && activeLayout !== undefined) setSpace(app, activeLayout)
}

/** The space a file of this drawing should open on; null when none was ever shown. */
export function shownSpace({ doc, spaces }: DocState): FileSpace | null {
  if (!spaces) return null
  if (!spaces.layout) return { tilemode: 1, activeLayout: doc.header.activeLayout }
  return { tilemode: 0, activeLayout: spaces.layout.name }
}

/** Before a save; no change of the drawing. */
export function noteSavedSpace(tab: DocState): void {
  Object.assign(tab.doc.header, shownSpace(tab))
}
