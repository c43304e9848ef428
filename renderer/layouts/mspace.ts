/** Going into the model through a window of the sheet and back, and locking what windows show. */
import { isPaperViewport, modelViewports, viewportAt } from '../../src/core/layouts/viewports.ts'
import type { Point, ViewportEntity } from '../../src/core/model/types.ts'
import { screenToWorld } from '../../src/core/scene/displayView.ts'
import { layoutViewports } from '../../src/core/scene/draw/paperSheet.ts'
import type { App } from '../app/app.ts'
import { isIdle } from '../app/commands/commandLine.ts'
import type { Command } from '../app/commands/registry.ts'
import type { AppHost } from '../app/host.ts'
import { type Place, showPlace } from '../app/place.ts'
import { popMenu } from '../dialogs/kit.ts'
import { PICK_PX, type Viewport } from '../viewport/viewport.ts'
import { canEnter, ModelWindow } from './modelWindow.ts'

export function initMspace(app: App): void {
  const { vp } = app
  app.commands.add(...mspaceCommands(app))
  // Who looks around in the midst of a command takes back its last point, not the zoom.
  app.handOvers.add((why) => {
    if (why !== 'take back') commitViewportView(app)
  })
  vp.on('view', () => app.active.places.shown.mspace?.followView())
  vp.canvas.addEventListener('contextmenu', (event) => {
    if (isIdle(app)) viewportMenu(app, event)
  })
}

function mspaceCommands(app: App): readonly Command[] {
  return [
    { id: 'mspace', names: ['ms', 'mspace'], run: () => mspace(app) },
    { id: 'pspace', names: ['ps', 'pspace'], run: () => exitMspace(app) },
    { id: 'vplock', names: ['vplock'], run: () => vplock(app) },
  ]
}

/** False when the window can't be entered. */
function enterMspace(app: App, window: ViewportEntity): boolean {
  const { active, vp } = app
  const { places } = active
  const { layout } = vp
  if (!layout) return false
  if (!canEnter(window)) {
    app.toast('Model space through a twisted viewport is not supported in this version.')
    return false
  }
  const base = places.of(layout)
  const { session, doc } = places.model
  const at = { sheetWindow: window, layout, sheet: base.doc }
  const mspace = new ModelWindow(vp, session, at, () => app.updateTitle())
  const { cx, cy, zoom } = mspace.view
  const place: Place = {
    kind: 'window',
    session,
    doc,
    layout,
    mspace,
    get key() {
      return `${layout.name}\n${mspace.sheetWindow.id}`
    },
    base,
    seen: { view: { cx, cy, zoom, rot: 0 } },
  }
  showPlace(app, active, place)
  return true
}

/** Back to the sheet; false when it is there already. */
export function exitMspace(app: App): boolean {
  const { active } = app
  const { mspace, base } = active.places.shown
  if (!mspace || !base) return false
  showPlace(app, active, base)
  return true
}

/** Makes the zooms and pans in the window one undo step; false when there is nothing to record. */
function commitViewportView(app: App): boolean {
  const { mspace, session } = app.active.places.shown
  if (!mspace) return false
  const wasPending = session.viewPending
  const isRecorded = mspace.commit()
  // The drawing may count as saved again.
  if (wasPending && !isRecorded) app.updateTitle()
  return isRecorded
}

function mspace(app: App): void {
  const { vp } = app
  if (!vp.layout) app.toast('MSPACE works on a layout tab.')
  else if (!vp.mspace) {
    const windows = layoutViewports(vp.scene)
    const selected = currentWindow(app)
    const window = selected && windows.includes(selected) ? selected : windows[0]
    if (window) enterMspace(app, window)
    else app.toast('This layout has no viewport to enter.')
  }
}

/** The point of the sheet under a position on the canvas, also while the model is worked on. */
export function paperPoint({ mspace, view }: Viewport, sx: number, sy: number): Point {
  const { width, height } = view
  return screenToWorld(mspace ? { ...mspace.paperView, width, height } : view, sx, sy)
}

function paperPointOf(vp: Viewport, { clientX, clientY }: MouseEvent): Point {
  const { left, top } = vp.canvas.getBoundingClientRect()
  return paperPoint(vp, clientX - left, clientY - top)
}

/** A double click goes into the window under it, or back to the sheet. */
export function layoutDoubleClick(app: App, event: MouseEvent): boolean {
  const { vp } = app
  const { layout, mspace } = vp
  if (!layout) return false
  const window = viewportAt(layout.entities, paperPointOf(vp, event))
  if (!window) return exitMspace(app)
  if (window === mspace?.sheetWindow) return false
  enterMspace(app, window)
  return true
}

/** Locks the selected windows, or unlocks them when all are locked; inside one, it turns that one over. */
function vplock(app: App): void {
  const { vp, session } = app
  if (!vp.layout) {
    app.toast('VPLOCK works on a layout tab.')
    return
  }
  if (vp.mspace) {
    const { sheetWindow: window } = vp.mspace
    window.locked = !window.locked
    session.viewTouched = true
    app.updateTitle()
    app.toast(`Viewport display ${window.locked ? 'locked' : 'unlocked'}.`)
    return
  }
  const windows = modelViewports(vp.selectedEntities())
  if (!windows.length) app.toast('VPLOCK: select one or more viewports first.')
  else lock(app, windows, !windows.every(({ locked }) => locked))
}

function lock({ session }: AppHost, windows: readonly ViewportEntity[], locked: boolean): void {
  session.transact('VPLOCK', (tx) => {
    for (const window of windows) tx.replace({ ...window, locked })
  })
}

/** The menu of a window's border. */
function viewportMenu(app: App, event: MouseEvent): void {
  const { vp } = app
  if (!vp.layout || vp.mspace) return
  const p = paperPointOf(vp, event)
  const tolerance = PICK_PX / vp.view.zoom
  const window = modelViewports(vp.doc.entities).find((other) => isOnBorder(other, p, tolerance))
  if (!window) return
  const toggle = () => {
    const now = vp.doc.entities.find(({ id }) => id === window.id)
    if (now?.type === 'VIEWPORT') lock(app, [now], !now.locked)
  }
  popMenu(event, [[`Display locked${window.locked ? ' ✓' : ''}`, toggle]])
}

function isOnBorder({ c, width, height }: ViewportEntity, p: Point, tolerance: number): boolean {
  if (!(width > 0 && height > 0)) return false
  const toSide = Math.abs(p.x - c.x) - width / 2
  const toTop = Math.abs(p.y - c.y) - height / 2
  return Math.abs(Math.max(toSide, toTop)) <= tolerance
}

/** The window that scales and frozen layers are set for: the one entered, or the only one selected. */
export function currentWindow({ vp }: AppHost): ViewportEntity | null {
  if (!vp.layout) return null
  if (vp.mspace) return vp.mspace.sheetWindow
  // A clipped window is always selected together with its boundary.
  if (!vp.selection.size || vp.selection.size > 2) return null
  const selected = vp.selectedEntities()
  const [window, ...others] = selected.filter((entity) => entity.type === 'VIEWPORT')
  if (!window || others.length || isPaperViewport(window)) return null
  return selected.every((entity) => entity === window || entity.id === window.clipId)
    ? window
    : null
}
