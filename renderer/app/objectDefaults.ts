/** What new objects begin with, beside the current properties of their drawing. */
import { layoutMmPerUnit } from '../../src/core/layouts/viewports.ts'
import type { Layout } from '../../src/core/model/types.ts'
import { DrawingLength } from '../viewport/drawingLength.ts'
import type { Viewport } from '../viewport/viewport.ts'

export class ObjectDefaults {
  hatchPattern = 'ANSI31'
  hatchScale = 1
  hatchAngle = 0
  private readonly vp: Viewport
  private readonly heightInModels = new DrawingLength()
  /** In millimetres: all sheets are read from as near. */
  private heightOnPaper: number | null = null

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
}
