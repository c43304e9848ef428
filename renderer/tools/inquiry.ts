/** ID, LIST and LTSCALE. */
import { linetypeScaleOf, setLinetypeScale } from '../../src/core/edit/linetypeScale.ts'
import { formatId, listEntities } from '../../src/core/geometry/listing.ts'
import { lengthPrecision } from '../../src/core/geometry/measure.ts'
import type { Point } from '../../src/core/model/types.ts'
import { shownUnits } from '../app/units.ts'
import type { ToolEvent } from '../viewport/types.ts'
import { Gatherer } from './gatherer.ts'
import { Tool, type ToolKey } from './tool.ts'
import type { ToolFamily } from './toolFamily.ts'
import { sizeOf } from './typedNumbers.ts'

class IdTool extends Tool {
  override readonly withSelected = 'leaves'
  override get prompt(): string {
    return 'ID  specify point'
  }

  override click(p: Point): void {
    this.cancel()
    const text = formatId(p, lengthPrecision(this.h.fileDoc.header.luprec))
    this.h.toast(text, 8000)
    this.h.log(text)
  }
}

class ListTool extends Tool {
  override readonly withSelected = 'leaves'
  private readonly gatherer = new Gatherer(this.vp)

  override get prompt(): string {
    return 'LIST  select objects'
  }

  override get choosesObjects(): boolean {
    return true
  }

  override activate(): void {
    super.activate()
    this.gatherer.begin()
    if (!this.vp.selection.size) return
    queueMicrotask(() => {
      if (this.h.tool === this) this.list()
    })
  }

  override deactivate(): void {
    super.deactivate()
    this.gatherer.end()
  }

  override down(_p: Point, ev: ToolEvent): void {
    this.gatherer.down(ev)
  }

  override up(_p: Point, ev: ToolEvent): void {
    this.gatherer.up(ev)
  }

  override key(ev: ToolKey): boolean {
    if (ev.key !== 'Enter') return super.key(ev)
    if (this.gatherer.entities.length) this.list()
    else this.cancel()
    return true
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    this.gatherer.draw(ctx)
  }

  private list(): void {
    const { doc, fileDoc } = this.h
    const { entities } = this.gatherer
    if (!entities.length) {
      this.h.toast('LIST: select objects first.')
      return
    }
    this.cancel()
    const form = { prec: lengthPrecision(fileDoc.header.luprec), units: shownUnits(this.h) }
    const text = listEntities(entities, doc, form)
    this.h.log(`LIST: ${entities.length} objects\n${text}`)
    void this.h.listDialog(text)
  }
}

class LtScaleTool extends Tool {
  override readonly withSelected = 'leaves'
  override get prompt(): string {
    return `LTSCALE  new linetype scale factor <${linetypeScaleOf(this.h.fileDoc)}>`
  }

  override text(typed: string): boolean {
    const scale = sizeOf(typed)
    if (!scale || scale < 0) {
      this.h.toast('LTSCALE: requires a number greater than 0.')
      return true
    }
    this.cancel()
    if (setLinetypeScale(this.h.session, scale, this.h.fileDoc)) {
      this.h.toast(`Linetype scale = ${scale}`, 2500)
    }
    return true
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Escape' && key !== 'Enter') return false
    this.cancel()
    return true
  }
}

export const inquiryTools = {
  create: (host) => ({
    id: new IdTool(host),
    list: new ListTool(host),
    ltscale: new LtScaleTool(host),
  }),
  names: { id: [], list: ['li', 'ls'], ltscale: ['lts'] },
} satisfies ToolFamily
