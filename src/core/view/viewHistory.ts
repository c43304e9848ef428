/** The way back through earlier views. */
import type { DisplayView } from '../model/types.ts'

const VIEW_HISTORY_LIMIT = 10
/** View changes closer together than this, in milliseconds, are one gesture. */
const VIEW_GESTURE_MS = 400

/** How the view is turned is no part of it. */
type PastView = Pick<DisplayView, 'cx' | 'cy' | 'zoom'>

interface Trail {
  /** Earlier views, oldest first. */
  stack: PastView[]
  current: PastView | null
  changedAt: number
}

const isSame = (a: PastView | null, b: PastView) =>
  a?.cx === b.cx && a.cy === b.cy && a.zoom === b.zoom

/** Earlier views of each space, a whole wheel roll or pan counting as one step. */
export class ViewHistory {
  private readonly limit: number
  private readonly gestureMs: number
  private readonly trails = new Map<string, Trail>()

  constructor({ limit = VIEW_HISTORY_LIMIT, gestureMs = VIEW_GESTURE_MS } = {}) {
    this.limit = limit
    this.gestureMs = gestureMs
  }

  private trail(key: string): Trail {
    let trail = this.trails.get(key)
    if (!trail) {
      trail = { stack: [], current: null, changedAt: Number.NEGATIVE_INFINITY }
      this.trails.set(key, trail)
    }
    return trail
  }

  /** The space `key` shows `view` at the time `now`. */
  observe(key: string, { cx, cy, zoom }: PastView, now: number): void {
    const trail = this.trail(key)
    const { stack, current } = trail
    const view = { cx, cy, zoom }
    if (isSame(current, view)) return
    if (current && now - trail.changedAt > this.gestureMs) {
      stack.push(current)
      if (stack.length > this.limit) stack.shift()
    }
    trail.changedAt = now
    trail.current = view
  }

  /** The next change is a step of its own, however soon it comes. */
  breakGesture(key: string): void {
    this.trail(key).changedAt = Number.NEGATIVE_INFINITY
  }

  /** Takes the view to go back to off the trail; null when there is none. */
  previous(key: string, now = 0): PastView | null {
    const trail = this.trail(key)
    let view = trail.stack.pop()
    while (view && isSame(trail.current, view)) view = trail.stack.pop()
    if (!view) return null
    trail.current = view
    trail.changedAt = now
    return { ...view }
  }
}
