/** A pointer that rests on something acquires it: a point to track from, or a direction to run parallel to. */
import type { Point } from '../../src/core/model/types.ts'
import type { SnapResult } from '../../src/core/pick/snaps.ts'
import { directionAt } from '../../src/core/pick/specialSnaps.ts'
import {
  ACQUIRE_KINDS,
  type AcquiredPoint,
  extensionEnds,
  toggleAcquired,
} from '../../src/core/pick/tracking.ts'
import { TO_READ } from './types.ts'
import type { Viewport } from './viewport.ts'

const ACQUIRE_MS = 500

/** Acts once the same thing has been pointed at for long enough, and not again before it was left. */
class Rest {
  private key: string | null = null
  private timer: ReturnType<typeof setTimeout> | undefined

  on(key: string | null, act: () => void): void {
    if (key === this.key) return
    this.end()
    this.key = key
    if (key !== null) this.timer = setTimeout(act, ACQUIRE_MS)
  }

  end(): void {
    clearTimeout(this.timer)
    this.key = null
  }
}

export class Resting {
  private readonly vp: Viewport
  private readonly point = new Rest()
  private readonly direction = new Rest()

  constructor(vp: Viewport) {
    this.vp = vp
  }

  end(): void {
    this.endPoint()
    this.direction.end()
  }

  endPoint(): void {
    this.point.end()
  }

  onPoint(raw: Point, marker: SnapResult | null): void {
    const { vp } = this
    const candidate = vp.settings.snap && vp.tool?.tracks ? this.candidate(raw, marker) : null
    this.point.on(candidate && `${candidate.at.x},${candidate.at.y}`, () => {
      vp.acquired = toggleAcquired(vp.acquired, candidate!)
      vp.requestRender()
    })
  }

  private candidate(raw: Point, marker: SnapResult | null): AcquiredPoint | null {
    const { vp } = this
    const { kinds, otrack } = vp.settings
    let found: AcquiredPoint | null = null
    if (kinds.has('ext')) {
      const entity = vp.pickLine(raw, TO_READ)
      const end = entity && extensionEnds(entity).find(({ at }) => isNear(at, raw, vp.tolWorld))
      if (end) found = { ...end, id: entity.id }
    }
    if (otrack && marker && ACQUIRE_KINDS.has(marker.kind)) {
      const at = { x: marker.x, y: marker.y }
      if (!found || !isNear(found.at, at, 1e-9)) found = { at }
    }
    return found
  }

  onDirection(raw: Point): void {
    const { vp } = this
    const { snap, kinds } = vp.settings
    const entity = snap && kinds.has('par') && vp.lastPoint ? vp.pickLine(raw, TO_READ) : null
    const dir = entity && directionAt(entity, raw)
    const key = dir ? `${entity.id} ${dir.x.toFixed(9)} ${dir.y.toFixed(9)}` : null
    this.direction.on(key, () => {
      if (!vp.lastPoint) return
      vp.parallel = { dir: dir!, at: raw, id: entity!.id }
      vp.requestRender()
    })
  }
}

function isNear(a: Point, b: Point, reach: number): boolean {
  return Math.hypot(a.x - b.x, a.y - b.y) <= reach
}
