/** ARRAYRECT, ARRAYPOLAR and ARRAYPATH: copies of chosen objects, previewed while their numbers are typed. */
import { dimRegenNotes, turnsWithPicture } from '../../../src/core/dimension/picture.ts'
import type { EditSet } from '../../../src/core/edit/editCommands.ts'
import {
  arrayPath,
  arrayPolar,
  arrayRect,
  pathItemCount,
} from '../../../src/core/edit/engines/arrays.ts'
import { geometryError } from '../../../src/core/edit/engines/editSets.ts'
import { boxAround } from '../../../src/core/geometry/bounds.ts'
import { DEG, rotation } from '../../../src/core/geometry/matrix.ts'
import type { Entity, Point } from '../../../src/core/model/types.ts'
import { TO_READ, type ToolEvent } from '../../viewport/types.ts'
import { piecesOf } from '../ghost.ts'
import { fmt } from '../labels.ts'
import { ModifyTool } from '../modifyTool.ts'
import {
  applyOrRefuse,
  drawSet,
  orRefuse,
  type ParamField,
  type ParamValues,
  paramsDialog,
  quiet,
} from './kit.ts'

/** An array makes no more objects than this, with those that are there already. */
const MOST_OBJECTS = 100_000
/** Nor more points of outlines and curves: splines of twice as many can end the window, with the work of all tabs. */
const MOST_POINTS = 4_000_000

type Compute = (values: ParamValues) => EditSet

abstract class ArrayTool extends ModifyTool {
  /** The array for the values of the dialog: worked out in the first frame that shows it. */
  private shown: { set?: EditSet | null; compute: () => EditSet } | null = null
  /** The dialog is open. */
  protected isAsked = false

  protected begin(): void {
    this.reset()
  }

  protected override reset(): void {
    this.shown = null
    this.isAsked = false
    this.vp.lastPoint = null
  }

  override deactivate(): void {
    super.deactivate()
    this.reset()
  }

  /** Asks for the numbers, makes the array and ends the command. */
  protected async ask(
    title: string,
    fields: readonly ParamField[],
    compute: Compute,
  ): Promise<void> {
    this.isAsked = true
    const show = (values: ParamValues) => {
      this.shown = { compute: () => compute(values) }
      this.vp.requestRender()
    }
    const question = paramsDialog(title, fields, show).then((values) => ({ values }))
    const answer = await this.h.answerHere(question)
    if (!answer) return
    const { values } = answer
    const set = values && applyOrRefuse(this.h, 'Array', () => compute(values))
    const notes = set ? this.notes(set) : []
    if (notes.length) this.h.toast(notes.join(' '))
    this.done()
  }

  /** What there is to tell of an array that was made: turned copies of dimensions are drawn anew. */
  protected notes({ copies = [] }: EditSet): string[] {
    const { doc } = this.vp
    const drawnAnew = copies.flat().flatMap(([source, copy]) => {
      if (source.type !== 'DIMENSION' || copy.type !== 'INSERT' || !copy.rot) return []
      return turnsWithPicture(doc, source, rotation(copy.rot * DEG)) ? [] : [source]
    })
    return dimRegenNotes(doc, drawnAnew)
  }

  protected checkCount(items: number, entities: readonly Entity[]): void {
    if (items * entities.length > MOST_OBJECTS) {
      throw geometryError(`too many items (at most ${MOST_OBJECTS})`)
    }
    // A block is only placed anew.
    const outlines = entities.filter(({ type }) => type !== 'INSERT')
    const points = outlines.reduce((sum, e) => sum + piecesOf(this.vp, e), 0)
    if (items * points > MOST_POINTS) {
      const most = Math.floor(MOST_POINTS / points)
      throw geometryError(`too many items with so many points (at most ${most})`)
    }
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { shown, vp } = this
    if (!shown) return
    if (shown.set === undefined) shown.set = quiet(shown.compute)
    drawSet(vp, ctx, shown.set)
  }
}

export class ArrayRectTool extends ArrayTool {
  readonly name = 'ARRAYRECT'
  private rows = 3
  private cols = 4

  override get prompt(): string {
    if (this.phase === 'select') return this.selPrompt
    return 'ARRAYRECT  set rows, columns and spacing in the dialog'
  }

  protected override begin(): void {
    super.begin()
    const entities = this.chosenInDrawOrder()
    const box = boxAround(entities, this.vp.index.shown.doc)
    const spacing = (size: number) => Number(fmt(1.5 * (size || 1)))
    const fields: ParamField[] = [
      ['rows', 'Rows', this.rows, 'num'],
      ['cols', 'Columns', this.cols, 'num'],
      ['rowSpacing', 'Row spacing', spacing(box ? box.maxy - box.miny : 0), 'num'],
      ['colSpacing', 'Column spacing', spacing(box ? box.maxx - box.minx : 0), 'num'],
      ['angle', 'Angle (degrees)', 0, 'num'],
    ]
    void this.ask('Rectangular array', fields, (values) => this.array(entities, values))
  }

  private array(entities: readonly Entity[], values: ParamValues): EditSet {
    const rows = Math.round(Number(values.rows))
    const cols = Math.round(Number(values.cols))
    if (rows < 1 || cols < 1) throw geometryError('rows and columns must be at least 1')
    this.checkCount(rows * cols, entities)
    Object.assign(this, { rows, cols })
    const [rowSpacing, colSpacing, angle] = ['rowSpacing', 'colSpacing', 'angle'].map((key) =>
      Number(values[key]),
    )
    return arrayRect(entities, { rows, cols, rowSpacing, colSpacing, angle })
  }
}

export class ArrayPolarTool extends ArrayTool {
  readonly name = 'ARRAYPOLAR'
  private count = 6
  private fillAngle = 360
  private rotate = true

  override get prompt(): string {
    if (this.phase === 'select') return this.selPrompt
    return this.isAsked
      ? 'ARRAYPOLAR  set items, fill angle and rotation in the dialog'
      : 'ARRAYPOLAR  center point of array'
  }

  override click(center: Point): void {
    if (this.phase === 'select' || this.isAsked) return
    const entities = this.chosenInDrawOrder()
    const fields: ParamField[] = [
      ['count', 'Items (total)', this.count, 'num'],
      ['fillAngle', 'Angle to fill (degrees)', this.fillAngle, 'num'],
      ['rotate', 'Rotate items as copied', this.rotate, 'bool'],
    ]
    void this.ask('Polar array', fields, (values) => this.array(entities, center, values))
  }

  private array(entities: readonly Entity[], center: Point, values: ParamValues): EditSet {
    const count = Math.round(Number(values.count))
    this.checkCount(count, entities)
    const options = {
      count,
      fillAngle: Number(values.fillAngle),
      rotate: values.rotate === true,
    }
    Object.assign(this, options)
    return arrayPolar(entities, { center, ...options, doc: this.vp.index.shown.doc })
  }
}

export class ArrayPathTool extends ArrayTool {
  readonly name = 'ARRAYPATH'
  private count: number | null = 6
  private spacing: number | null = null
  private align = true

  override get prompt(): string {
    if (this.phase === 'select') return this.selPrompt
    return this.isAsked
      ? 'ARRAYPATH  set items, spacing and alignment in the dialog'
      : 'ARRAYPATH  select path curve'
  }

  override click(p: Point, ev?: ToolEvent): void {
    if (this.phase === 'select' || this.isAsked) return
    const path = this.vp.pickLine(ev?.raw ?? p, TO_READ)
    if (!path) return
    if (this.ids.includes(path.id)) {
      this.h.toast('The path cannot be one of the arrayed objects.')
      return
    }
    const isPath = orRefuse(this.h, 'Array', () => pathItemCount(path, { count: 1 }, this.vp.doc))
    if (!isPath) return
    const entities = this.chosenInDrawOrder()
    const fields: ParamField[] = [
      ['count', 'Items (blank = fill the path at the spacing)', this.count, 'opt'],
      ['spacing', 'Spacing (blank = divide the path evenly)', this.spacing, 'opt'],
      ['align', 'Align items to the path', this.align, 'bool'],
    ]
    void this.ask('Path array', fields, (values) => this.array(entities, path, values))
  }

  protected override notes(set: EditSet): string[] {
    const [made, asked] = [set.copies?.length ?? 0, this.count ?? 0]
    const left = made < asked ? [`Only ${made} of ${asked} items fit on the path.`] : []
    return [...left, ...super.notes(set)]
  }

  private array(entities: readonly Entity[], path: Entity, values: ParamValues): EditSet {
    const { doc } = this.vp.index.shown
    const count = values.count === null ? null : Math.round(Number(values.count))
    const spacing = values.spacing === null ? null : Number(values.spacing)
    this.checkCount(pathItemCount(path, { count, spacing }, doc), entities)
    const options = { count, spacing, align: values.align === true }
    Object.assign(this, options)
    return arrayPath(entities, path, { ...options, doc })
  }
}
