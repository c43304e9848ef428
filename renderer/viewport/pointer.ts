/**
 * Pointer, wheel and keys on the canvas: pans and zooms, and tells the tool of clicks and moves with the
 * point they mean. A move waits for the next display frame, so that only the latest is ever resolved;
 * whatever else happens first lets it run, so that a tool sees everything in its order.
 */
import type { Point } from '../../src/core/model/types.ts'
import { wheelScale } from '../../src/core/view/zooming.ts'
import { LEFT, MIDDLE, RIGHT } from './mouseButtons.ts'
import type { Resolved } from './resolvePoint.ts'
import { Resting } from './resting.ts'
import type { ToolEvent } from './types.ts'
import type { Viewport } from './viewport.ts'

/** The bit of each button among those held. */
const HELD = [1, 4, 2]

/** A pointer that moved further has dragged, not clicked. */
const CLICK_PX = 4
/** What browsers allow for a double click; less for the middle button, whose short pans may follow each other. */
const DOUBLE_PRESS_MS: Readonly<Record<number, number>> = { [LEFT]: 500, [MIDDLE]: 400 }
const DOUBLE_PRESS_PX = 5

interface Place {
  x: number
  y: number
}

/** A held left button. */
interface Press extends Place {
  moved: boolean
  isSecond: boolean
}

export class PointerInput {
  readonly resting: Resting
  private readonly vp: Viewport
  private press: Press | null = null
  private panFrom: Place | null = null
  private spaceHeld = false
  /** None after a double one: a third begins anew. */
  private lastPress: PointerEvent | null = null
  /** The last click was the second of a double click. */
  private isDouble = false
  private pending: { event: MouseEvent; request: number } | null = null
  /** Where the pointer last was over the canvas: typed distances still go there from outside it. */
  private latest: MouseEvent | null = null

  constructor(vp: Viewport) {
    this.vp = vp
    this.resting = new Resting(vp)
    const { canvas } = vp
    canvas.addEventListener('contextmenu', (event) => event.preventDefault())
    // A menu that a right press opens keeps the keyboard, and so does a text that is being written during a pan.
    canvas.addEventListener('mousedown', (event) => {
      // The browser may give more time, as the user has set it.
      if (this.press && event.detail === 2) this.press.isSecond = true
      if (event.button !== LEFT) event.preventDefault()
    })
    // Linux pastes into that text what was last selected.
    canvas.addEventListener('mouseup', (event) => {
      if (event.button === MIDDLE) event.preventDefault()
    })
    // A browser knows a double click only while the hand slips by no more than 2 pixels.
    canvas.addEventListener('click', (event) => {
      if (this.isDouble && event.detail < 2) canvas.dispatchEvent(new MouseEvent('dblclick', event))
    })
    canvas.addEventListener('wheel', (event) => this.onWheel(event), { passive: false })
    canvas.addEventListener('pointerdown', (event) => this.onPress(event))
    canvas.addEventListener('pointermove', (event) => this.onMove(event))
    canvas.addEventListener('pointerup', (event) => this.onRelease(event))
    canvas.addEventListener('pointercancel', () => this.letGo())
    canvas.addEventListener('lostpointercapture', () => this.letGo())
    canvas.addEventListener('pointerleave', () => this.onLeave())
    canvas.addEventListener('pointerenter', () => {
      vp.showCross = true
      vp.requestRender()
    })
    addEventListener('blur', () => {
      this.holdSpace(false)
      this.letGo()
    })
    // What was clicked before belonged to something else.
    const forgetPress = () => {
      this.lastPress = null
    }
    vp.on('doc', forgetPress)
    addEventListener('keydown', forgetPress, { capture: true })
    addEventListener('keydown', () => this.runPending(), { capture: true })
    // Last of all: an empty command line has left the key to the canvas by now.
    addEventListener('keydown', ({ code }) => {
      if (code === 'Space' && document.activeElement === canvas) this.holdSpace(true)
    })
    addEventListener('keyup', ({ code }) => {
      if (code === 'Space') this.holdSpace(false)
    })
    this.refreshCursor()
    followSize(vp)
    followScale(vp)
  }

  refreshCursor(): void {
    const { busy, panTool, canvas } = this.vp
    if (this.panFrom) canvas.style.cursor = 'grabbing'
    else if (busy) canvas.style.cursor = 'wait'
    else if (panTool || this.spaceHeld) canvas.style.cursor = 'grab'
    // The crosshair marks the point.
    else canvas.style.cursor = 'none'
  }

  private place({ clientX, clientY }: MouseEvent): Place {
    const { left, top } = this.vp.canvas.getBoundingClientRect()
    return { x: clientX - left, y: clientY - top }
  }

  private toolEvent(
    event: MouseEvent,
    raw: Point,
    more: Pick<ToolEvent, 'dragged' | 'dragging' | 'isSecond'> = {},
  ): ToolEvent {
    const { button, clientX, clientY, shiftKey, ctrlKey, altKey } = event
    const { x: sx, y: sy } = this.place(event)
    return { button, clientX, clientY, shiftKey, ctrlKey, altKey, raw, sx, sy, ...more }
  }

  /** Resolves the point of a press or release, without telling the tool of a move. */
  private pointAt(event: MouseEvent): Resolved {
    const { vp } = this
    const { x, y } = this.place(event)
    const found = vp.resolve(x, y)
    vp.cursor = found.p
    vp.snapMarker = found.marker
    vp.gridMarker = found.grid
    return found
  }

  private handleMove(event: MouseEvent, snap = this.vp.settings.snap): void {
    const { vp, press } = this
    const { x, y } = this.place(event)
    this.latest = event
    vp.showCross = true
    if (vp.isBuilding) {
      // Nothing is there yet to snap to. The tool hears of the pointer once there is.
      vp.rawCursor = vp.toWorld(x, y)
      vp.cursor = vp.rawCursor
      vp.emit('cursor', vp.cursor)
      vp.requestRender()
      return
    }
    const { p, raw, marker, grid } = vp.resolve(x, y, { snap })
    vp.cursor = p
    vp.rawCursor = raw
    vp.snapMarker = marker
    vp.gridMarker = grid
    this.resting.onDirection(raw)
    if (snap) this.resting.onPoint(raw, marker)
    if (press && Math.hypot(x - press.x, y - press.y) > CLICK_PX) press.moved = true
    vp.tool?.move?.(p, this.toolEvent(event, raw, { dragging: press?.moved ?? false }))
    vp.emit('cursor', p)
    vp.requestRender()
  }

  /** The pointer rests, but what it points at may have changed. */
  renew(): void {
    if (!this.latest || this.panFrom) return
    const isOutside = !this.vp.showCross
    this.handleMove(this.latest)
    if (isOutside) this.onLeave()
  }

  private runPending(): void {
    const event = this.pending?.event
    this.dropPending()
    if (event) this.handleMove(event)
  }

  private dropPending(): void {
    if (this.pending) cancelAnimationFrame(this.pending.request)
    this.pending = null
  }

  private onWheel(event: WheelEvent): void {
    event.preventDefault()
    const { vp } = this
    if (vp.gesture !== 'pan') {
      vp.beginGesture('zoom')
      vp.endGesture()
    }
    const { x, y } = this.place(event)
    vp.zoomBy(wheelScale(vp.settings.zoomFactor, event.deltaY, event.deltaMode), x, y)
    this.dropPending()
    // Zoomed out, the reach of a snap spans the whole drawing: the next real move snaps again.
    this.handleMove(event, false)
  }

  private onPress(event: PointerEvent): void {
    this.runPending()
    const { vp } = this
    const isWriting = document.activeElement?.matches('[contenteditable]')
    if (event.button !== MIDDLE || !isWriting) vp.canvas.focus({ preventScroll: true })
    const isSecond = this.isDoublePress(event)
    this.isDouble = false
    if (event.button === MIDDLE && isSecond) {
      vp.zoomExtents()
      return
    }
    const isHand = event.button === LEFT && (this.spaceHeld || vp.panTool)
    if (event.button === MIDDLE || isHand) {
      this.panFrom = { x: event.clientX, y: event.clientY }
      vp.beginGesture('pan')
      this.capture(event)
      this.refreshCursor()
      return
    }
    const { p, raw } = this.pointAt(event)
    if (event.button === RIGHT) {
      vp.tool?.rightClick?.(p, this.toolEvent(event, raw))
      vp.requestRender()
    } else if (event.button === LEFT) {
      this.capture(event)
      this.press = { ...this.place(event), moved: false, isSecond }
      vp.tool?.down?.(p, this.toolEvent(event, raw))
      vp.requestRender()
    }
  }

  private capture({ pointerId }: PointerEvent): void {
    try {
      this.vp.canvas.setPointerCapture(pointerId)
    } catch {
      // A touch that had to wait is over by now.
    }
  }

  private isDoublePress(event: PointerEvent): boolean {
    const { lastPress: last } = this
    const isDouble =
      last?.button === event.button &&
      last.shiftKey === event.shiftKey &&
      event.timeStamp - last.timeStamp < DOUBLE_PRESS_MS[event.button] &&
      Math.hypot(event.clientX - last.clientX, event.clientY - last.clientY) <= DOUBLE_PRESS_PX
    this.lastPress = isDouble ? null : event
    return isDouble
  }

  private onMove(event: PointerEvent): void {
    // A second button that goes down or up while one is held comes as a move.
    if (event.button >= 0) {
      if (event.buttons & HELD[event.button]) this.onPress(event)
      else this.onRelease(event)
      return
    }
    const { panFrom } = this
    if (panFrom) {
      this.panFrom = { x: event.clientX, y: event.clientY }
      this.vp.panPixels(event.clientX - panFrom.x, event.clientY - panFrom.y)
      return
    }
    const request = this.pending?.request ?? requestAnimationFrame(() => this.runPending())
    this.pending = { event, request }
  }

  private onRelease(event: PointerEvent): void {
    this.runPending()
    if (this.panFrom) {
      this.endPan()
      return
    }
    if (event.button === LEFT) this.endPress(event)
  }

  private endPan(): void {
    this.panFrom = null
    this.refreshCursor()
    this.vp.endGesture()
  }

  private endPress(event: PointerEvent): void {
    const { vp, press } = this
    if (!press) return
    const { p, raw } = this.pointAt(event)
    this.press = null
    const { moved: dragged, isSecond } = press
    this.isDouble = isSecond && !dragged
    vp.tool?.up?.(p, this.toolEvent(event, raw, { dragged, isSecond }))
    vp.requestRender()
  }

  /** The release will never come: another window took the pointer. The press never was, then. */
  private letGo(): void {
    if (this.panFrom) this.endPan()
    if (!this.press) return
    const { vp } = this
    this.press = null
    vp.rubber = null
    vp.tool?.letGo?.()
    vp.requestRender()
  }

  private onLeave(): void {
    const { vp } = this
    this.dropPending()
    this.resting.end()
    vp.showCross = false
    vp.snapMarker = null
    vp.gridMarker = null
    vp.requestRender()
    vp.emit('cursor', null)
  }

  private holdSpace(isHeld: boolean): void {
    if (this.spaceHeld === isHeld) return
    this.spaceHeld = isHeld
    this.refreshCursor()
  }
}

/** Device pixels too: they change when the window moves to another screen. */
function followSize(vp: Viewport): void {
  const observer = new ResizeObserver(() => {
    vp.resize()
    // A canvas of a new size is empty: it must not be seen so.
    vp.render()
  })
  // Safari knows no box of device pixels, and refuses to observe one.
  const knowsPixels = 'devicePixelContentBoxSize' in ResizeObserverEntry.prototype
  observer.observe(vp.canvas, { box: knowsPixels ? 'device-pixel-content-box' : 'content-box' })
}

/** A screen with another scale may leave the canvas its size. The next frame looks at the scale. */
function followScale(vp: Viewport): void {
  const current = matchMedia(`(resolution: ${devicePixelRatio}dppx)`)
  const changed = () => {
    vp.requestRender()
    followScale(vp)
  }
  current.addEventListener('change', changed, { once: true })
}
