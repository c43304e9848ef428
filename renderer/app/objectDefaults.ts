/** What new objects begin with, beside the current properties of their drawing. */
import { layoutMmPerUnit } from '../../src/core/layouts/viewports.ts'
import { rootOf } from '../../src/core/model/document.ts'
import type { Document, Layout } from '../../src/core/model/types.ts'
import { DrawingLength } from '../viewport/drawingLength.ts'
import type { Viewport } from '../viewport/viewport.ts'

export class ObjectDefaults {
  hatchPattern = 'ANSI31'
  hatchAngle = 0
  private readonly vp: Viewport
  private readonly heightInModels = new DrawingLength()
  /** In millimetres: all sheets are read from as near. */
  private heightOnPaper: number | null = null
  private readonly scales = new WeakMap<Document, number>()
  private readonly lastScales = new Map<Document['units'], number>()
  private scaleOnPaper = 1

  constructor(vp: Viewport) {
    this.vp = vp
  }

  /** The sheet on which objects are drawn now. */
  private get sheet(): Layout | null {
    return this.vp.mspace ? null : this.vp.layout
  }

  /** The height last given to letters here; null where none of them helps. */
  get textHeight(): number | null {
    const { sheet, heightOnPaper } = this
    if (!sheet) return this.heightInModels.of(this.vp)
    return heightOnPaper && Number((heightOnPaper / layoutMmPerUnit(sheet.plot)).toPrecision(6))
  }

  set textHeight(height: number) {
    const { sheet } = this
    if (sheet) this.heightOnPaper = height * layoutMmPerUnit(sheet.plot)
    else this.heightInModels.choose(this.vp, height)
  }

  /** Of patterns: the one last chosen in this drawing, or else in another that has the same unit. */
  get hatchScale(): number {
    if (this.sheet) return this.scaleOnPaper
    const drawing = rootOf(this.vp.doc)
    return this.scales.get(drawing) ?? this.lastScales.get(drawing.units) ?? 1
  }

  set hatchScale(scale: number) {
    if (this.sheet) {
      this.scaleOnPaper = scale
      return
    }
    const drawing = rootOf(this.vp.doc)
    this.scales.set(drawing, scale)
    this.lastScales.set(drawing.units, scale)
  }
}
