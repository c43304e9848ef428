/**
 * PEDIT: edits a polyline, or several at once. Each option is a step of its own while the command runs; at
 * its end they become one. An undo may take away what is being edited at any time, so every question is
 * asked of the drawing as it is now.
 */

import type { EditSet } from '../../../src/core/edit/editCommands.ts'
import { emptySet } from '../../../src/core/edit/engines/editSets.ts'
import {
  type JoinedSet,
  joinMany,
  joinToPolyline,
} from '../../../src/core/edit/engines/joinPolylines.ts'
import { decurve, fitCurve, splineFit } from '../../../src/core/edit/engines/polylineCurves.ts'
import { setClosed, setWidth } from '../../../src/core/edit/engines/polylines.ts'
import { toPolyline } from '../../../src/core/edit/engines/polylineVertices.ts'
import { reverseEntity } from '../../../src/core/edit/engines/reversing.ts'
import { mergeTopSteps } from '../../../src/core/edit/mergeSteps.ts'
import { boxAround } from '../../../src/core/geometry/bounds.ts'
import { diagonal } from '../../../src/core/geometry/boxes.ts'
import type { Session } from '../../../src/core/model/session.ts'
import type { Entity, Point, PolylineEntity } from '../../../src/core/model/types.ts'
import type { ToolEvent } from '../../viewport/types.ts'
import { lineSelector, stillThere } from '../modifyTool.ts'
import { Tool, type ToolKey } from '../tool.ts'
import { lengthOf } from '../typedNumbers.ts'
import { applyOrRefuse, tellJoined } from './kit.ts'
import { VertexEditor } from './peditVertices.ts'

/** What the command waits for. */
type State =
  'pick' | 'multi' | 'convert' | 'mconvert' | 'opts' | 'join' | 'fuzz' | 'width' | 'vertex'

const isPolyline = (e: Entity): e is PolylineEntity => e.type === 'LWPOLYLINE'
const isConvertible = ({ type }: Entity) => type === 'LINE' || type === 'ARC'

/** The options that change every polyline by itself. */
const EACH: ReadonlyMap<string, (e: Entity) => EditSet> = new Map(
  (
    [
      [['c', 'close'], (e) => setClosed(e, true)],
      [['o', 'open'], (e) => setClosed(e, false)],
      [['f', 'fit'], fitCurve],
      [['s', 'spline'], (e) => splineFit(e)],
      [['d', 'decurve'], decurve],
      [['r', 'reverse'], (e) => ({ ...emptySet(), change: [reverseEntity(e)] })],
    ] satisfies [string[], (e: Entity) => EditSet][]
  ).flatMap(([words, edit]) => words.map((word) => [word, edit] as const)),
)

export class PeditTool extends Tool {
  override readonly withSelected = 'takes'
  private readonly sel = lineSelector(this.vp)
  private readonly vertices = new VertexEditor(this.h, (compute) => this.run(compute) !== null)
  private wanted: State = 'pick'
  private ids: number[] = []
  private isMultiple = false
  /** The undo steps of this run, all of one session. */
  private stepIds: number[] = []
  private session: Session = this.h.session

  /** Back to picking when an undo has left nothing to edit. */
  private get state(): State {
    const { wanted } = this
    if (wanted === 'pick' || wanted === 'multi') return wanted
    const isConverting = wanted === 'convert' || wanted === 'mconvert'
    const hasObjects = isConverting ? this.edited().some(isConvertible) : this.polylines().length
    return hasObjects ? wanted : 'pick'
  }

  private edited(): Entity[] {
    return stillThere(this.vp, this.ids)
  }

  private polylines(): PolylineEntity[] {
    return this.edited().filter(isPolyline)
  }

  override get prompt(): string {
    return `PEDIT  ${this.question()}`
  }

  private question(): string {
    const { size } = this.vp.selection
    switch (this.state) {
      case 'pick':
        return 'select polyline or [Multiple]'
      case 'multi':
        return `select objects (${size} selected, Enter = done)`
      case 'convert':
        return 'Object selected is not a polyline. Do you want to turn it into one? <Y>'
      case 'mconvert':
        return 'Convert Lines and Arcs to polylines [Yes/No]? <Y>'
      case 'join':
        return `select objects to join (${size} selected, Enter = done)`
      case 'fuzz':
        return 'enter fuzz distance <0>'
      case 'width':
        return 'specify new width for all segments'
      case 'vertex':
        return this.vertices.question(this.polylines()[0])
      case 'opts':
        return `enter an option [${this.options()}/Fit/Spline/Decurve/Reverse/Undo]  (Enter = done)`
    }
  }

  private options(): string {
    if (this.isMultiple) return 'Close/Open/Join/Width'
    return `${this.polylines()[0].closed ? 'Open' : 'Close'}/Join/Width/Edit vertex`
  }

  // Beginning and end

  override activate(): void {
    super.activate()
    this.session = this.h.session
    this.stepIds = []
    const chosen = this.vp.selectedEntities()
    this.pickAnew(false)
    if (chosen.length === 1) this.pick(chosen[0])
    else if (chosen.length) this.editMany(chosen)
  }

  override deactivate(): void {
    super.deactivate()
    this.sel.drop()
    const { session, stepIds } = this
    this.stepIds = []
    const top = session.undoStack.slice(-stepIds.length)
    // After an undo or another command in between they stay separate.
    if (stepIds.length < 2 || !stepIds.every((id, i) => id === top[i]?.id)) return
    // A drawing that was saved on the way is no longer as it was saved.
    if (mergeTopSteps(session, stepIds.length, 'Pedit')) this.h.updateTitle()
  }

  private pickAnew(clear = true): void {
    this.wanted = 'pick'
    this.ids = []
    this.isMultiple = false
    if (clear) this.vp.setSelection([])
  }

  private pickMany(): void {
    this.isMultiple = true
    this.wanted = 'multi'
  }

  override chooseAgain(): boolean {
    const { isMultiple } = this
    this.pickAnew(false)
    if (isMultiple) this.pickMany()
    return true
  }

  private end(): void {
    this.vp.setSelection([])
    this.cancel()
  }

  // Choosing what to edit

  private pick(e: Entity): void {
    this.isMultiple = false
    this.ids = [e.id]
    this.vp.setSelection(this.ids)
    if (isPolyline(e)) this.wanted = 'opts'
    else if (isConvertible(e)) this.wanted = 'convert'
    else {
      this.h.toast('PEDIT: that object is not a polyline, line or arc.')
      this.pickAnew()
    }
  }

  private editMany(entities: readonly Entity[]): void {
    this.isMultiple = true
    this.ids = entities.map(({ id }) => id)
    if (entities.some(isConvertible)) this.wanted = 'mconvert'
    else this.keepPolylines()
  }

  private keepPolylines(): void {
    this.ids = this.polylines().map(({ id }) => id)
    this.toOptions()
    if (this.ids.length) return
    this.h.toast('PEDIT: no polylines selected.')
    this.pickAnew()
  }

  /** Turns what isn't a polyline yet into one, or leaves it out. */
  private convert(agreed: boolean): void {
    const objects = this.edited().filter(isConvertible)
    if (agreed) this.run(() => forEach(objects, toPolyline))
    if (this.isMultiple) this.keepPolylines()
    else if (agreed) this.toOptions()
    else this.pickAnew()
  }

  private toOptions(): void {
    // As long as objects are chosen, leaving some out is a choice, which undo takes back.
    this.vp.setSelection(this.edited().map(({ id }) => id))
    this.wanted = 'opts'
  }

  override get choosesObjects(): boolean {
    return ['pick', 'multi', 'join'].includes(this.state)
  }

  override down(p: Point, ev: ToolEvent): void {
    if (!this.choosesObjects) return
    // What was being edited is gone, or not to be edited after all, and still marked as selected.
    if (this.state === 'pick') this.pickAnew()
    this.sel.down(p, ev)
  }

  override move(p: Point, ev: ToolEvent): void {
    if (this.choosesObjects) this.sel.move(p, ev)
  }

  override up(p: Point, ev: ToolEvent): void {
    if (!this.choosesObjects) {
      super.up(p, ev)
      return
    }
    this.sel.up(p, ev)
    const [first] = this.state === 'pick' ? this.vp.selectedEntities() : []
    if (first) this.pick(first)
    this.h.refreshPrompt()
  }

  override click(p: Point): void {
    if (this.state === 'vertex') this.vertices.click(this.polylines()[0], p)
  }

  // Options

  override text(typed: string): boolean {
    const word = typed.trim().toLowerCase()
    switch (this.state) {
      case 'pick':
        if (word !== 'm' && word !== 'multiple') return false
        this.pickAnew()
        this.pickMany()
        return true
      case 'convert':
      case 'mconvert':
        if (!/^(y|yes|n|no)$/.test(word)) return false
        this.convert(word.startsWith('y'))
        return true
      case 'width':
        this.setWidth(lengthOf(this.h, typed))
        return true
      case 'fuzz':
        this.joinMany(lengthOf(this.h, typed))
        return true
      case 'vertex':
        return this.editVertex(typed)
      case 'opts':
        return this.option(word)
      default:
        return false
    }
  }

  private option(word: string): boolean {
    const edit = EACH.get(word)
    if (edit) this.run(() => forEach(this.polylines(), edit))
    else if (word === 'j' || word === 'join') this.startJoin()
    else if (word === 'w' || word === 'width') this.wanted = 'width'
    else if (word === 'u' || word === 'undo') this.undoOne()
    else if (!this.isMultiple && ['e', 'edit', 'edit vertex'].includes(word)) {
      this.vertices.start()
      this.wanted = 'vertex'
    } else return false
    return true
  }

  private editVertex(typed: string): boolean {
    const answer = this.vertices.text(this.polylines()[0], typed)
    if (answer === 'exit') this.toOptions()
    return answer !== 'not taken'
  }

  private setWidth(width: number | null): void {
    if (width === null || width < 0) {
      this.h.toast('Enter a width of 0 or more.')
      return
    }
    this.run(() => forEach(this.polylines(), (e) => setWidth(e, width)))
    this.toOptions()
  }

  private startJoin(): void {
    if (!this.isMultiple) this.vp.setSelection([])
    this.wanted = this.isMultiple ? 'fuzz' : 'join'
  }

  private joinSelected(): void {
    const [polyline] = this.polylines()
    const others = this.vp.selectedEntities().filter(({ id }) => id !== polyline.id)
    const box = boxAround([polyline, ...others])
    const fuzz = box ? 1e-6 * diagonal(box) : 0
    this.join(() => joinToPolyline(polyline, others, { fuzz }), 'polyline')
  }

  private joinMany(fuzz: number | null): void {
    if (fuzz === null || fuzz < 0) {
      this.h.toast('Enter a distance of 0 or more.')
      return
    }
    this.join(() => joinMany(this.polylines(), { fuzz }), 'polylines')
  }

  private join(compute: () => JoinedSet, what: string): void {
    // Before the edit, which undo takes back first.
    this.toOptions()
    // Where nothing connects there is nothing to undo.
    const set = this.run(() => {
      const found = compute()
      return found.joined ? found : { ...found, change: [] }
    })
    if (set) {
      const { joined, left } = set
      tellJoined(this.h, `${joined} segment(s) added to ${what}`, joined && left)
    }
  }

  /** Applies what an option works out; null when it is refused. */
  private run<Set extends EditSet>(compute: () => Set): Set | null {
    const { session } = this
    const before = session.topStep
    const set = applyOrRefuse(this.h, 'Pedit', compute, 'PEDIT')
    if (!set) return null
    if (session.topStep !== before) this.stepIds.push(session.topStep)
    this.vp.setSelection(this.edited().map(({ id }) => id))
    return set
  }

  private undoOne(): void {
    const { session, stepIds } = this
    if (!stepIds.length || session.topStep !== stepIds.at(-1)) {
      this.h.toast('PEDIT: nothing to undo.')
      return
    }
    session.undo()
    stepIds.pop()
    if (this.polylines().length) this.toOptions()
    else this.pickAnew()
  }

  // Enter and Escape

  override key({ key }: ToolKey): boolean {
    if (key === 'Enter') this.enter()
    else if (key === 'Escape') this.escape()
    else return false
    this.h.refreshPrompt()
    return true
  }

  private enter(): void {
    switch (this.state) {
      case 'pick':
        this.cancel()
        break
      case 'multi': {
        const chosen = this.vp.selectedEntities()
        if (chosen.length) this.editMany(chosen)
        else this.cancel()
        break
      }
      case 'convert':
      case 'mconvert':
        this.convert(true)
        break
      case 'join':
        this.joinSelected()
        break
      case 'fuzz':
        this.joinMany(0)
        break
      case 'width':
        this.toOptions()
        break
      case 'vertex':
        this.vertices.enter(this.polylines()[0])
        break
      case 'opts':
        this.end()
    }
  }

  private escape(): void {
    switch (this.state) {
      case 'pick':
      case 'multi':
      case 'mconvert':
        this.cancel()
        break
      case 'convert':
        this.pickAnew()
        break
      case 'join':
      case 'fuzz':
      case 'width':
        this.toOptions()
        break
      case 'vertex':
        if (this.vertices.escape() === 'exit') this.toOptions()
        break
      case 'opts':
        this.end()
    }
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    if (this.state === 'vertex') this.vertices.draw(ctx, this.polylines()[0])
  }
}

/** One edit set for all: when one is refused, so is the whole. */
function forEach(entities: readonly Entity[], edit: (e: Entity) => EditSet): EditSet {
  return { ...emptySet(), change: entities.flatMap((e) => edit(e).change) }
}
