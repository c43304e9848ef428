/** ERASE, MOVE, COPY, ROTATE, SCALE, MIRROR and EXPLODE: commands on objects that are chosen first. */
import {
  countPieces,
  eraseEntities,
  explodeEntities,
  type Pieces,
  piecesAhead,
} from '../../../src/core/edit/editCommands.ts'
import {
  mirrorEntities,
  moveEntities,
  rotateEntities,
  scaleEntities,
} from '../../../src/core/edit/transformCommands.ts'
import { MAX_PIECES } from '../../../src/core/geometry/blockWalker.ts'
import { clipOn } from '../../../src/core/geometry/clip/clipPolygon.ts'
import {
  DEG,
  dist,
  mirrorLine,
  rotation,
  SAME_PLACE,
  scaling,
  translation,
} from '../../../src/core/geometry/matrix.ts'
import { angleOf } from '../../../src/core/geometry/vectors.ts'
import type { Matrix, Point } from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { grouped } from '../../dialogs/counted.ts'
import { num } from '../../dialogs/numberField.ts'
import { ghost } from '../ghost.ts'
import { fmt, turnOf } from '../labels.ts'
import { ModifyTool } from '../modifyTool.ts'
import { previewStroke, type ToolKey } from '../tool.ts'
import type { ToolFamily } from '../toolFamily.ts'
import { pointHint } from '../typedNumbers.ts'
import { ExtendTool, OffsetTool, TrimTool } from './edges.ts'

class EraseTool extends ModifyTool {
  readonly name = 'ERASE'

  override get prompt(): string {
    return this.selPrompt
  }

  protected begin(): void {
    eraseEntities(this.h.session, this.ids)
    this.done()
  }
}

/** Transforms the chosen objects about, or away from, a base point. */
abstract class BasePointTool extends ModifyTool {
  private given: Point | null = null
  /** The undo step on top when the base point was given. */
  private stepBefore = 0

  /** None while objects are chosen: one may be left from a run that something else has ended. */
  protected get base(): Point | null {
    return this.phase === 'go' ? this.given : null
  }

  protected begin(): void {
    this.given = null
  }

  protected override reset(): void {
    this.given = null
    this.vp.lastPoint = null
  }

  override click(p: Point): void {
    if (this.phase !== 'go') return
    if (this.base) this.next(this.base, p)
    else this.setBase(p)
  }

  protected setBase(p: Point): void {
    this.given = p
    this.vp.lastPoint = p
    this.stepBefore = this.h.session.topStep
  }

  /** The copies made since are undone first. */
  override takeBack(): Point | null {
    const { base } = this
    if (!base || this.h.session.topStep !== this.stepBefore) return null
    this.given = null
    this.vp.lastPoint = null
    return base
  }

  /** A point was given after the base point. */
  protected abstract next(base: Point, p: Point): void

  override draw(ctx: CanvasRenderingContext2D): void {
    const { base, vp } = this
    if (!base) return
    previewStroke(ctx, vp)
    this.sketch(ctx, base, vp.cursor)
  }

  protected abstract sketch(ctx: CanvasRenderingContext2D, base: Point, cursor: Point): void

  protected ghost(ctx: CanvasRenderingContext2D, m: Matrix): void {
    ghost(this.vp, this.ids, m)(ctx)
  }
}

class MoveTool extends BasePointTool {
  readonly name: string
  private readonly copy: boolean

  constructor(host: AppHost, copy: boolean) {
    super(host)
    this.copy = copy
    this.name = copy ? 'COPY' : 'MOVE'
  }

  override get prompt(): string {
    if (this.phase === 'select') return this.selPrompt
    return `${this.name}  ${this.base ? 'second point (or @dx,dy)' : 'base point'}`
  }

  override get placesByOneClick(): boolean {
    return this.copy && this.base !== null
  }

  protected next(base: Point, p: Point): void {
    const { copy } = this
    const [dx, dy] = [p.x - base.x, p.y - base.y]
    this.transform(translation(dx, dy), (ready) => {
      this.report(moveEntities(this.h.session, this.ids, dx, dy, { copy, ready }), this.name)
      // Each further copy is measured from the same base.
      if (copy) this.vp.lastPoint = base
      else this.done()
    })
  }

  override key(ev: ToolKey): boolean {
    if (!this.copy || !this.base || ev.key !== 'Enter') return super.key(ev)
    this.done()
    return true
  }

  protected sketch(ctx: CanvasRenderingContext2D, base: Point, cursor: Point): void {
    this.ghost(ctx, translation(cursor.x - base.x, cursor.y - base.y))
    this.line(ctx, base, cursor)
  }
}

class RotateTool extends BasePointTool {
  readonly name = 'ROTATE'

  override get prompt(): string {
    if (this.phase === 'select') return this.selPrompt
    return `ROTATE  ${this.base ? 'angle (click or type degrees)' : 'base point'}`
  }

  protected next(base: Point, p: Point): void {
    this.rotate(base, angleOf(base, p))
  }

  override text(typed: string): boolean {
    const degrees = this.base ? num(typed) : null
    if (!this.base || degrees === null) return false
    const hint = pointHint(typed)
    if (hint) this.h.toast(`ROTATE: turned by ${degrees}°.${hint}`)
    this.rotate(this.base, degrees * DEG)
    return true
  }

  private rotate(base: Point, angle: number): void {
    this.transform(rotation(angle, base.x, base.y), (ready) => {
      this.report(rotateEntities(this.h.session, this.ids, base, angle, { ready }), 'Rotate')
      this.done()
    })
  }

  protected sketch(ctx: CanvasRenderingContext2D, base: Point, cursor: Point): void {
    this.ghost(ctx, rotation(angleOf(base, cursor), base.x, base.y))
    this.line(ctx, base, cursor)
    this.dyn(ctx, `${fmt(turnOf(base, cursor))}°`, cursor)
  }
}

class ScaleTool extends BasePointTool {
  readonly name = 'SCALE'
  /** What is this far from the base point now will be as far as the next point. */
  private reference: Point | null = null

  override get prompt(): string {
    if (this.phase === 'select') return this.selPrompt
    if (!this.base) return 'SCALE  base point'
    return this.reference
      ? 'SCALE  new length point'
      : 'SCALE  type a factor, or click a reference point'
  }

  protected override begin(): void {
    super.begin()
    this.reference = null
  }

  protected override reset(): void {
    super.reset()
    this.reference = null
  }

  protected next(base: Point, p: Point): void {
    const length = dist(base, p)
    if (this.reference) this.scale(base, length / dist(base, this.reference))
    else if (length > SAME_PLACE) this.reference = p
  }

  override takeBack(): Point | null {
    const { reference } = this
    this.reference = null
    return reference ?? super.takeBack()
  }

  override text(typed: string): boolean {
    const factor = this.base ? num(typed) : null
    // "-5,0" can only be a point.
    if (!this.base || factor === null || (factor <= 0 && typed.includes(','))) return false
    if (factor > 0) {
      const hint = pointHint(typed)
      if (hint) this.h.toast(`SCALE: the factor was ${factor}.${hint}`)
      this.scale(this.base, factor)
    } else {
      this.h.toast('SCALE: the factor must be above 0.')
    }
    return true
  }

  private scale(base: Point, factor: number): void {
    if (!(factor > 0 && factor < Infinity)) {
      this.h.toast('SCALE: the new length must be above 0. Nothing has changed.')
      this.done()
      return
    }
    this.transform(scaling(factor, factor, base.x, base.y), (ready) => {
      this.report(scaleEntities(this.h.session, this.ids, base, factor, { ready }), 'Scale')
      this.done()
    })
  }

  protected sketch(ctx: CanvasRenderingContext2D, base: Point, cursor: Point): void {
    if (!this.reference) return
    const factor = dist(base, cursor) / dist(base, this.reference)
    if (factor > 0) this.ghost(ctx, scaling(factor, factor, base.x, base.y))
    this.dyn(ctx, `× ${fmt(factor)}`, cursor)
  }
}

/** The base point is the first one of the mirror line. */
class MirrorTool extends BasePointTool {
  readonly name = 'MIRROR'
  /** Kept from one run to the next. */
  private deleteSource = false

  override get prompt(): string {
    if (this.phase === 'select') return this.selPrompt
    if (!this.base) return 'MIRROR  first point of mirror line'
    const answer = this.deleteSource ? 'yes' : 'no'
    return `MIRROR  second point of mirror line (D = delete source: ${answer})`
  }

  override text(typed: string): boolean {
    if (typed.trim().toLowerCase() !== 'd') return false
    this.deleteSource = !this.deleteSource
    this.h.refreshPrompt()
    return true
  }

  protected next(base: Point, p: Point): void {
    if (dist(base, p) <= SAME_PLACE) return
    const { deleteSource } = this
    this.transform(mirrorLine(base, p), (ready) => {
      const options = { deleteSource, ready }
      this.report(mirrorEntities(this.h.session, this.ids, base, p, options), 'Mirror')
      this.done()
    })
  }

  protected sketch(ctx: CanvasRenderingContext2D, base: Point, cursor: Point): void {
    if (dist(base, cursor) <= SAME_PLACE) return
    this.ghost(ctx, mirrorLine(base, cursor))
    this.line(ctx, base, cursor)
  }
}

/** Why something stays whole that others of its kind don't. */
const WHOLE: Readonly<Record<string, string>> = {
  SHEAR: 'stretched, with turned blocks inside that would be slanted',
  TOO_LARGE: 'an array of too many blocks',
  XREF: 'an external reference',
  CLIPS: 'the boundary of a viewport',
}

class ExplodeTool extends ModifyTool {
  readonly name = 'EXPLODE'

  override get prompt(): string {
    return this.selPrompt
  }

  protected begin(): void {
    const { doc } = this.h
    const count = countPieces(doc, this.ids)
    // A single block may be as large as the drawing that came with it.
    if (count > MAX_PIECES && this.ids.length > 1) {
      this.h.toast(
        `EXPLODE would leave ${grouped(count)} objects, more than the ${grouped(MAX_PIECES)} it can make at once. Select fewer objects. Nothing has changed.`,
      )
      this.cancel()
      return
    }
    this.whenReady(
      () => piecesAhead(doc, this.ids),
      (pieces) => this.explode(pieces),
      count,
    )
  }

  private explode(pieces: Pieces | undefined): void {
    const clips = this.h.doc.entities.filter((e) => e.type === 'INSERT' && clipOn(e))
    const chosen = new Set(clips.length ? this.ids : [])
    const clipped = clips.filter(({ id }) => chosen.has(id))
    const { failed, notes: told = [] } = explodeEntities(this.h.session, this.ids, pieces)
    const left = new Set(clipped.length ? failed.map(({ id }) => id) : [])
    const whole = clipped.filter(({ id }) => !left.has(id)).length
    const counts = new Map<string, number>()
    for (const { reason } of failed) {
      const why = WHOLE[reason] ?? 'only blocks, dimensions and polylines'
      counts.set(why, (counts.get(why) ?? 0) + 1)
    }
    const notes = Array.from(
      counts,
      ([why, count]) => `${count} object(s) cannot be exploded (${why}).`,
    )
    if (whole)
      notes.push(`${whole} clipped block(s) exploded whole: what their clip hid is shown again.`)
    notes.push(...told)
    if (notes.length) this.h.toast(notes.join(' '))
    this.done()
  }
}

export const modifyTools = {
  create: (host) => ({
    erase: new EraseTool(host),
    move: new MoveTool(host, false),
    copy: new MoveTool(host, true),
    rotate: new RotateTool(host),
    scale: new ScaleTool(host),
    mirror: new MirrorTool(host),
    explode: new ExplodeTool(host),
    offset: new OffsetTool(host),
    trim: new TrimTool(host),
    extend: new ExtendTool(host),
  }),
  names: {
    erase: ['e'],
    move: ['m'],
    copy: ['co', 'cp'],
    rotate: ['ro'],
    scale: ['sc'],
    mirror: ['mi'],
    explode: ['x'],
    offset: ['o'],
    trim: ['tr'],
    extend: ['ex'],
  },
} satisfies ToolFamily
