/** The Edit vertex option of PEDIT: goes from vertex to vertex of one polyline and changes it there. */
import type { EditSet } from '../../../src/core/edit/editCommands.ts'
import {
  breakBetweenVertices,
  insertVertex,
  moveVertex,
  setSegmentWidth,
  straightenBetween,
} from '../../../src/core/edit/engines/polylines.ts'
import type { Point, PolylineEntity } from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { lengthOf } from '../typedNumbers.ts'

type State = 'vertex' | 'insert' | 'move' | 'startWidth' | 'endWidth'
type Step = 'n' | 'p'

/** A vertex from which a span of segments is chosen. */
interface Mark {
  at: number
  mode: 'break' | 'straighten'
}

const WORDS: ReadonlyMap<string, string> = new Map(
  ['next', 'previous', 'go', 'break', 'insert', 'move', 'straighten', 'tangent', 'width'].map(
    (word) => [word, word[0]],
  ),
)

export class VertexEditor {
  private readonly h: AppHost
  /** Makes an undo step of what is computed; false when it was refused. */
  private readonly run: (compute: () => EditSet) => boolean

  private state: State = 'vertex'
  private at = 0
  private last: Step = 'n'
  private mark: Mark | null = null
  private startWidth = 0

  constructor(h: AppHost, run: (compute: () => EditSet) => boolean) {
    this.h = h
    this.run = run
  }

  start(): void {
    this.toVertex()
    this.at = 0
    this.last = 'n'
    this.mark = null
  }

  private toVertex(): void {
    this.state = 'vertex'
    this.h.vp.lastPoint = null
  }

  question(polyline: PolylineEntity): string {
    const at = this.placeIn(polyline)
    const step = this.last.toUpperCase()
    switch (this.state) {
      case 'vertex':
        return this.mark
          ? `enter an option [Next/Previous/Go/eXit] <${step}>  (${this.mark.mode} from vertex ${inRange(this.mark.at, polyline)})`
          : `enter a vertex editing option [Next/Previous/Break/Insert/Move/Straighten/Tangent/Width/eXit] <${step}>  (vertex ${at})`
      case 'insert':
        return 'specify location for new vertex'
      case 'move':
        return 'specify new location for marked vertex'
      case 'startWidth':
        return `specify starting width for next segment <${widthAt(polyline, at)}>`
      case 'endWidth':
        return `specify ending width for next segment <${this.startWidth}>`
    }
  }

  /** The current vertex; an undo may have taken some away. */
  private placeIn(polyline: PolylineEntity): number {
    return inRange(this.at, polyline)
  }

  text(polyline: PolylineEntity, typed: string): 'taken' | 'not taken' | 'exit' {
    const { state } = this
    // A typed point comes as a click.
    if (state === 'insert' || state === 'move') return 'not taken'
    if (state === 'vertex') return this.option(polyline, typed.trim().toLowerCase())
    const width = lengthOf(this.h, typed)
    if (width === null || width < 0) this.h.toast('Enter a width of 0 or more.')
    else this.setWidth(polyline, width)
    return 'taken'
  }

  private option(polyline: PolylineEntity, word: string): 'taken' | 'exit' {
    const option = WORDS.get(word) ?? word
    if (option === 'x' || option === 'exit') return this.escape()
    if (option === 'n' || option === 'p') this.go(polyline, option)
    else if (this.mark) {
      if (option === 'g') this.applyMark(polyline, this.mark)
      else this.h.toast('PEDIT: enter Next, Previous, Go or eXit.')
    } else this.edit(polyline, option)
    return 'taken'
  }

  private edit(polyline: PolylineEntity, option: string): void {
    const { h } = this
    const at = this.placeIn(polyline)
    switch (option) {
      case 'b':
        this.mark = { at, mode: 'break' }
        break
      case 's':
        this.mark = { at, mode: 'straighten' }
        break
      case 'i':
      case 'm': {
        this.state = option === 'i' ? 'insert' : 'move'
        const { x, y } = polyline.vertices[at]
        h.vp.lastPoint = { x, y }
        break
      }
      case 'w':
        if (!polyline.closed && at === polyline.vertices.length - 1) {
          h.toast('PEDIT: no segment after the last vertex.')
        } else this.state = 'startWidth'
        break
      case 't':
        h.toast('PEDIT: Tangent is not supported.')
        break
      default:
        h.toast('PEDIT: invalid vertex editing option.')
    }
  }

  private go(polyline: PolylineEntity, step: Step): void {
    const { length } = polyline.vertices
    this.last = step
    const next = this.placeIn(polyline) + (step === 'n' ? 1 : -1)
    if (polyline.closed) this.at = (next + length) % length
    else if (next < 0) this.h.toast('PEDIT: already at the first vertex.')
    else if (next >= length) this.h.toast('PEDIT: already at the last vertex.')
    else this.at = next
  }

  private applyMark(polyline: PolylineEntity, mark: Mark): void {
    const from = inRange(mark.at, polyline)
    const to = this.placeIn(polyline)
    const edit = mark.mode === 'break' ? breakBetweenVertices : straightenBetween
    this.mark = null
    if (!this.run(() => edit(polyline, from, to))) return
    // A closed polyline now starts at the later vertex.
    this.at = mark.mode === 'break' && polyline.closed ? 0 : Math.min(from, to)
  }

  click(polyline: PolylineEntity, p: Point): void {
    const { state } = this
    if (state !== 'insert' && state !== 'move') return
    const edit = state === 'insert' ? insertVertex : moveVertex
    this.run(() => edit(polyline, this.placeIn(polyline), p))
    this.toVertex()
  }

  private setWidth(polyline: PolylineEntity, width: number): void {
    if (this.state === 'startWidth') {
      this.startWidth = width
      this.state = 'endWidth'
      return
    }
    this.run(() => setSegmentWidth(polyline, this.placeIn(polyline), this.startWidth, width))
    this.toVertex()
  }

  enter(polyline: PolylineEntity): void {
    const { state } = this
    if (state === 'vertex') this.go(polyline, this.last)
    else if (state === 'startWidth') {
      this.setWidth(polyline, widthAt(polyline, this.placeIn(polyline)))
    } else if (state === 'endWidth') this.setWidth(polyline, this.startWidth)
    else this.toVertex()
  }

  /** Leaves what is going on: a question, a mark, and last the vertices. */
  escape(): 'taken' | 'exit' {
    if (this.state !== 'vertex') this.toVertex()
    else if (this.mark) this.mark = null
    else return 'exit'
    return 'taken'
  }

  draw(ctx: CanvasRenderingContext2D, polyline: PolylineEntity): void {
    ctx.strokeStyle = this.h.vp.inkColor
    ctx.setLineDash([])
    ctx.lineWidth = 1.5
    this.cross(ctx, polyline.vertices[this.placeIn(polyline)], 7)
    if (this.mark) this.cross(ctx, polyline.vertices[inRange(this.mark.at, polyline)], 4)
  }

  private cross(ctx: CanvasRenderingContext2D, vertex: Point, arm: number): void {
    const { x, y } = this.h.vp.toScreen(vertex)
    ctx.beginPath()
    ctx.moveTo(x - arm, y - arm)
    ctx.lineTo(x + arm, y + arm)
    ctx.moveTo(x - arm, y + arm)
    ctx.lineTo(x + arm, y - arm)
    ctx.stroke()
  }
}

const inRange = (at: number, { vertices }: PolylineEntity) => Math.min(at, vertices.length - 1)

const widthAt = ({ vertices, width }: PolylineEntity, at: number): number =>
  vertices[at].sw ?? width ?? 0
