/**
 * The model worked on through a window of a layout. Tools see the model as always; the sheet and the window
 * in it are kept here. A zoom or a pan changes what the window shows, or, where that is locked, moves the
 * whole sheet. Zooms and pans become one undo step once the user does something else.
 */
import {
  recordViewportView,
  type ViewportView,
  viewportView,
} from '../../src/core/edit/editCommands.ts'
import { boxBetween, givesScale } from '../../src/core/geometry/boxes.ts'
import { vpFrozen } from '../../src/core/layouts/frozenLayers.ts'
import {
  modelViewThrough,
  paperToModel,
  viewportFromModelView,
  viewportHolds,
  viewportScale,
} from '../../src/core/layouts/viewports.ts'
import type { ChangeInfo, Session } from '../../src/core/model/session.ts'
import type {
  Box,
  DisplayView,
  Document,
  Entity,
  Layout,
  Point,
  ViewportEntity,
} from '../../src/core/model/types.ts'
import { fitView, worldToScreen } from '../../src/core/scene/displayView.ts'
import { viewportToPaper } from '../../src/core/scene/draw/paperSheet.ts'
import { buildScene, type Scene, updateScene } from '../../src/core/scene/scene.ts'
import type { ModelSpace, Viewport } from '../viewport/viewport.ts'

const FIT_MARGIN = 0.02

export class ModelWindow implements ModelSpace {
  sheetWindow: ViewportEntity
  paperView: DisplayView
  paperScene: Scene
  readonly layout: Layout
  private readonly canvas: Viewport
  private readonly session: Session
  /** The layout as the document that its steps belong to. */
  private readonly sheet: Document
  /** What the window showed when the newest undo step was made. */
  private start: ViewportView

  private readonly changed: () => void

  /** `changed` is told when the drawing has a change that no step holds yet. */
  constructor(
    canvas: Viewport,
    session: Session,
    {
      sheetWindow,
      layout,
      sheet,
    }: { sheetWindow: ViewportEntity; layout: Layout; sheet: Document },
    changed: () => void,
  ) {
    const { mspace, view, scene } = canvas
    this.sheetWindow = sheetWindow
    this.layout = layout
    this.sheet = sheet
    this.canvas = canvas
    this.session = session
    this.changed = changed
    this.paperView = mspace?.paperView ?? { ...view }
    this.paperScene = mspace?.paperScene ?? scene
    this.start = viewportView(sheetWindow)
  }

  /** The view of the model that the sheet gives through the window. */
  get view(): DisplayView {
    const { width, height } = this.canvas.view
    return modelViewThrough({ ...this.paperView, width, height }, this.sheetWindow)
  }

  hides({ layer }: Entity): boolean {
    return vpFrozen(this.sheetWindow, layer)
  }

  get frame(): Box {
    const { c, width, height } = this.sheetWindow
    const corner = (side: number) =>
      paperToModel(this.sheetWindow, {
        x: c.x + (side * width) / 2,
        y: c.y + (side * height) / 2,
      })
    return boxBetween(corner(-1), corner(1))
  }

  holds(p: Point): boolean {
    const { sheetWindow, sheet } = this
    return viewportHolds(sheetWindow, viewportToPaper(sheetWindow, p), sheet.entities)
  }

  /** Takes over the view of the canvas. */
  followView(): void {
    const { sheetWindow, paperView, canvas } = this
    const { cx, cy, zoom } = canvas.view
    const given = this.view
    if (cx === given.cx && cy === given.cy && zoom === given.zoom) return
    if (sheetWindow.locked) {
      const centre = viewportToPaper(sheetWindow, { x: cx, y: cy })
      const paperZoom = zoom * viewportScale(sheetWindow)
      this.paperView = { ...paperView, cx: centre.x, cy: centre.y, zoom: paperZoom }
      return
    }
    Object.assign(sheetWindow, viewportFromModelView(paperView, sheetWindow, canvas.view))
    this.notePending()
  }

  private notePending(): void {
    if (this.session.viewPending) return
    this.session.viewPending = true
    this.changed()
  }

  get middle(): Point | null {
    const { width, height } = this.canvas.view
    if (this.sheetWindow.locked) return null
    return worldToScreen({ ...this.paperView, width, height }, this.sheetWindow.c)
  }

  zoomExtents(): void {
    const bbox = this.canvas.modelScene?.(this.sheetWindow.frozen).bbox
    if (bbox) this.zoomBox(bbox, FIT_MARGIN)
  }

  zoomBox(box: Box, margin: number): boolean {
    const { sheetWindow } = this
    if (sheetWindow.locked) return false
    const { cx, cy, zoom } = fitView(box, sheetWindow.width, sheetWindow.height, margin)
    sheetWindow.viewCenter = { x: cx, y: cy }
    if (givesScale(box)) sheetWindow.viewHeight = sheetWindow.height / zoom
    this.notePending()
    this.show()
    return true
  }

  /** Makes what was zoomed and panned one undo step; false when there is nothing to record. */
  commit(): boolean {
    const isRecorded = recordViewportView(this.session, this.sheetWindow, this.start, this.sheet)
    this.start = viewportView(this.sheetWindow)
    return isRecorded
  }

  /** Sets the scale as a step of its own. */
  setHeight(viewHeight: number): boolean {
    this.commit()
    const { sheetWindow, session, sheet } = this
    if (sheetWindow.viewHeight === viewHeight) return false
    session.transactIn(sheet, 'Viewport scale', (tx) => tx.props(sheetWindow, { viewHeight }))
    this.start = viewportView(sheetWindow)
    this.show()
    return true
  }

  /** Keeps up with the sheet; false when the window can't be worked in any more. */
  follow({ doc, ids, moved, structure, kind }: ChangeInfo): boolean {
    if (structure) this.renewPaper()
    else if (doc === this.sheet) updateScene(this.paperScene, ids, moved)
    if (kind === 'do') return true
    // An undo may have put another object in its place.
    const sheetWindow = this.layout.entities.find(({ id }) => id === this.sheetWindow.id)
    if (sheetWindow?.type !== 'VIEWPORT' || !canEnter(sheetWindow)) return false
    const { viewCenter, viewHeight } = this.start
    const isSame =
      sheetWindow.viewHeight === viewHeight &&
      sheetWindow.viewCenter.x === viewCenter.x &&
      sheetWindow.viewCenter.y === viewCenter.y
    if (sheetWindow === this.sheetWindow && isSame) return true
    this.sheetWindow = sheetWindow
    this.start = viewportView(sheetWindow)
    this.show()
    return true
  }

  /** For changes that no scene tells of. */
  renewPaper(): void {
    this.paperScene = buildScene(this.sheet)
  }

  private show(): void {
    const { canvas } = this
    canvas.view = this.view
    canvas.requestRender()
    canvas.emit('view')
  }
}

/** Tools know only an upright model. */
export function canEnter({ twist, width, height }: ViewportEntity): boolean {
  return !twist && width > 0 && height > 0
}
