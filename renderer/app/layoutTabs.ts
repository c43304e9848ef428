/**
 * The tabs under the drawing: the model and its layouts, one of them shown. Going to another space is no
 * change of the drawing; a save records which one was in front.
 */
import { MODEL } from '../../src/core/layouts/spaces.ts'
import { isPaperViewport } from '../../src/core/layouts/viewports.ts'
import type { UndoStep } from '../../src/core/model/session.ts'
import type { Layout } from '../../src/core/model/types.ts'
import { el, scrollByWheel, toast } from '../dialogs/kit.ts'
import { tabMenu } from '../layouts/layoutActions.ts'
import { exitMspace } from '../layouts/mspace.ts'
import type { Viewport } from '../viewport/viewport.ts'
import type { App } from './app.ts'
import type { DocState } from './docState.ts'
import { showPlace } from './place.ts'

/** What a step did to the objects of its space, not to what the whole drawing shares. */
const OBJECT_CHANGES: ReadonlySet<string> = new Set(['add', 'remove', 'replace', 'move', 'order'])

/** A space as the header of a file names it. */
export interface FileSpace {
  tilemode: number
  activeLayout?: string
}

/** Makes the strip of tabs, and has the viewport see the model through a layout's windows. */
export function initSpaces(app: App): HTMLElement {
  const { vp } = app
  vp.modelScene = (frozen) =>
    vp.mspace && !frozen.length ? vp.scene : app.active.places.spaces.modelScene(frozen)
  vp.on('doc', () => renderSpaceBar(app))
  vp.on('structure', () => {
    const { spaces, shown } = app.active.places
    spaces.forgetModel()
    shown.mspace?.renewPaper()
  })
  vp.on('change', (change) => {
    const { spaces, shown } = app.active.places
    spaces.follow(change, vp.entities)
    const isUsable = shown.mspace?.follow(change) ?? true
    if (change.kind !== 'do') syncSpace(app)
    if (!isUsable && app.active.places.shown === shown) exitMspace(app)
  })
  const strip = el('div', { id: 'spacebar', role: 'tablist', 'aria-label': 'Model and layouts' })
  scrollByWheel(strip)
  return strip
}

/** Shows the model or the layout of exactly this name. */
export function setSpace(app: App, name: string): void {
  const { active } = app
  const { places } = active
  const layout = layoutNamed(active, name)
  // An open block editor is left by closing it.
  if (places.block && app.commands.isRefused('layout')) return
  if (layout !== undefined && layout !== places.layout) {
    showPlace(app, active, places.of(layout))
    hintEmptySheet(app, layout)
  }
}

/** A blank sheet looks as if the drawing were gone. */
function hintEmptySheet(app: App, layout: Layout | null): void {
  const isEmpty = () =>
    layout?.entities.every((e) => e.type === 'VIEWPORT' && isPaperViewport(e)) &&
    app.active.places.layout === layout
  if (!isEmpty() || !app.active.doc.entities.length) return
  const text = 'This sheet is empty. To show the model on it, type MVIEW and click two corners.'
  const hide = toast(text, 7000)
  const stops = (['doc', 'change'] as const).map((event) =>
    app.vp.on(event, () => {
      if (isEmpty()) return
      for (const stop of stops) stop()
      hide()
    }),
  )
}

/** Null for the model, undefined when there is no such layout. */
function layoutNamed({ doc }: DocState, name: string): Layout | null | undefined {
  return name === MODEL ? null : doc.layouts?.find((layout) => layout.name === name)
}

function renderSpaceBar(app: App): void {
  const { active, spaceBar } = app
  const cur = active.places.layout?.name ?? MODEL
  const layouts = [...(active.doc.layouts ?? [])].sort((a, b) => a.tab - b.tab)
  const hadFocus = spaceBar.contains(document.activeElement)
  // Asking where it stands has the page laid out, which a start without layouts can do without.
  const scrollLeft = layouts.length ? spaceBar.scrollLeft : 0
  spaceBar.replaceChildren(
    ...[MODEL, ...layouts.map(({ name }) => name)].map((name) => spaceTab(app, name, name === cur)),
  )
  const shown = spaceBar.querySelector<HTMLElement>('.active')
  if (layouts.length) {
    spaceBar.scrollLeft = scrollLeft
    shown?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }
  if (hadFocus) shown?.focus()
}

function spaceTab(app: App, name: string, isShown: boolean): HTMLElement {
  return el('button', {
    type: 'button',
    role: 'tab',
    class: isShown ? 'active' : null,
    'aria-selected': String(isShown),
    text: name,
    oncontextmenu: (event: MouseEvent) => tabMenu(app, name, event),
    onclick: () => setSpace(app, name),
  })
}

/** After layouts were changed: one that is gone gives way to the model. */
export function syncSpace(app: App): void {
  const { active } = app
  const { layout, model } = active.places
  if (layout && !active.doc.layouts?.includes(layout)) showPlace(app, active, model)
  else renderSpaceBar(app)
}

/** Shows the layout that a drawing was saved on. */
export function openSavedSpace(app: App): void {
  const { tilemode, activeLayout } = app.active.doc.header
  if (tilemode === 0 && activeLayout !== undefined) setSpace(app, activeLayout)
}

/** The name of the space whose objects a step changed, unless that can be seen. */
export function changedElsewhere({ ops, doc }: UndoStep, { doc: shown, layout }: Viewport) {
  // The sheet is in sight around a window that is worked in.
  if (doc.entities === shown.entities || (doc.layout && doc.layout === layout)) return null
  // A step may change several spaces, as that of a dimension style does.
  if (ops.some((op) => op.k === 'set' && op.obj === shown.entities)) return null
  // A zoom, a pan or a scale of a window is a step of nothing but properties.
  const isOfObjects =
    ops.some(({ k }) => OBJECT_CHANGES.has(k)) || ops.every(({ k }) => k === 'props')
  return isOfObjects ? (doc.layout?.name ?? MODEL) : null
}

/** The space a file of this drawing should open on. An open block editor counts as where it came from. */
export function shownSpace({ doc, places }: DocState): FileSpace {
  const { shown } = places
  const { layout } = shown === places.block ? places.block.from : shown
  if (!layout) return { tilemode: 1, activeLayout: doc.header.activeLayout }
  return { tilemode: 0, activeLayout: layout.name }
}

/** Before a save; no change of the drawing. */
export function noteSavedSpace(tab: DocState): void {
  Object.assign(tab.doc.header, shownSpace(tab), { currentLayer: tab.state.layer })
}
