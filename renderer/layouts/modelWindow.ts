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
import { vpFrozen } from '../../src/core/layouts/frozenLayers.ts'
import {
  modelViewThrough,
  viewportFromModelView,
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
  vp: ViewportEntity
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
    { vp, layout, sheet }: { vp: ViewportEntity; layout: Layout; sheet: Document },
    changed: () => void,
  ) {
    const { mspace, view, scene } = canvas
    this.vp = vp
    this.layout = layout
    this.sheet = sheet
    this.canvas = canvas
    this.session = session
    this.changed = changed
    this.paperView = mspace?.paperView ?? { ...view }
    this.paperScene = mspace?.paperScene ?? scene
    this.start = viewportView(vp)
  }

  /** The view of the model that the sheet gives through the window. */
  get view(): DisplayView {
    const { width, height } = this.canvas.view
    return modelViewThrough({ ...this.paperView, width, height }, this.vp)
  }

  hides({ layer }: Entity): boolean {
    return vpFrozen(this.vp, layer)
  }

  /** Takes over the view of the canvas. */
  followView(): void {
    const { vp, paperView, canvas } = this
    const { cx, cy, zoom } = canvas.view
    const given = this.view
    if (cx === given.cx && cy === given.cy && zoom === given.zoom) return
    if (vp.locked) {
      const centre = viewportToPaper(vp, { x: cx, y: cy })
      const paperZoom = zoom * viewportScale(vp)
      this.paperView = { ...paperView, cx: centre.x, cy: centre.y, zoom: paperZoom }
      return
    }
    Object.assign(vp, viewportFromModelView(paperView, vp, canvas.view))
    this.notePending()
  }

  private notePending(): void {
    if (this.session.viewPending) return
    this.session.viewPending = true
    this.changed()
  }

  get middle(): Point | null {
    const { width, height } = this.canvas.view
    if (this.vp.locked) return null
    return worldToScreen({ ...this.paperView, width, height }, this.vp.c)
  }

  zoomExtents(): void {
    const bbox = this.canvas.modelScene?.(this.vp.frozen).bbox
    if (bbox) this.zoomBox(bbox, FIT_MARGIN)
  }

  zoomBox(box: Box, margin: number): boolean {
    const { vp } = this
    if (vp.locked) return false
    const { cx, cy, zoom } = fitView(box, vp.width, vp.height, margin)
    vp.viewCenter = { x: cx, y: cy }
    vp.viewHeight = vp.height / zoom
    this.notePending()
    this.show()
    return true
  }

  /** Makes what was zoomed and panned one undo step; false when there is nothing to record. */
  commit(): boolean {
    const isRecorded = recordViewportView(this.session, this.vp, this.start, this.sheet)
    this.start = viewportView(this.vp)
    return isRecorded
  }

  /** Sets the scale as a step of its own. */
  setHeight(viewHeight: number): boolean {
    this.commit()
    const { vp, session, sheet } = this
    if (vp.viewHeight === viewHeight) return false
    session.transactIn(sheet, 'Viewport scale', (tx) => tx.props(vp, { viewHeight }))
    this.start = viewportView(vp)
    this.show()
    return true
  }

  /** Keeps up with the sheet; false when the window can't be worked in any more. */
  follow({ doc, ids, moved, structure, kind }: ChangeInfo): boolean {
    if (structure) this.renewPaper()
    else if (doc === this.sheet) updateScene(this.paperScene, ids, moved)
    if (kind === 'do') return true
    // An undo may have put another object in its place.
    const vp = this.layout.entities.find(({ id }) => id === this.vp.id)
    if (vp?.type !== 'VIEWPORT' || !canEnter(vp)) return false
    const { viewCenter, viewHeight } = this.start
    const isSame =
      vp.viewHeight === viewHeight &&
      vp.viewCenter.x === viewCenter.x &&
      vp.viewCenter.y === viewCenter.y
    if (vp === this.vp && isSame) return true
    this.vp = vp
    this.start = viewportView(vp)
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
