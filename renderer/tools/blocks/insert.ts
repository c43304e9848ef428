/** INSERT: places a block of the drawing, or its pieces. */
import { attdefsOf, instantiate } from '../../../src/core/blocks/attributes.ts'
import { placeableBlocks } from '../../../src/core/blocks/blocks.ts'
import { addEntities, explodedPieces } from '../../../src/core/edit/editCommands.ts'
import { boxAround } from '../../../src/core/geometry/bounds.ts'
import { explode } from '../../../src/core/geometry/explode.ts'
import { tessellate } from '../../../src/core/geometry/tessellate.ts'
import type { Block, Point } from '../../../src/core/model/types.ts'
import { el, modal, num, numberField, orCancel, select } from '../../dialogs/kit.ts'
import { ringOf } from '../ghost.ts'
import { orRefuse, quiet } from '../modify/kit.ts'
import { previewStroke, Tool, tracePoints } from '../tool.ts'
import { askedOnPlacing, attribValuesDialog } from './attributeDialog.ts'
import { drawThumb } from './thumbnail.ts'

/** The preview shows no more lines than this. */
const PREVIEW_OUTLINES = 2000

interface Choices {
  block: string
  sx: number
  sy: number
  /** Degrees. */
  rot: number
  uniform: boolean
  explode: boolean
}

interface Preview {
  block: Block
  zoom: number
  /** As placed at (0, 0). */
  outlines: Point[][]
}

export class InsertTool extends Tool {
  override readonly followsDialog = true
  /** Of the last INSERT in this window. */
  private choices: Choices = {
    block: '',
    sx: 1,
    sy: 1,
    rot: 0,
    uniform: true,
    explode: false,
  }
  private step: 'dialog' | 'point' | 'attributes' = 'dialog'
  private preview: Preview | null = null

  override get prompt(): string {
    return this.step === 'dialog' ? 'INSERT' : 'INSERT  specify insertion point'
  }

  override activate(): void {
    super.activate()
    this.step = 'dialog'
    this.preview = null
    if (this.h.isRestarting) this.cancel()
    else void this.ask()
  }

  private async ask(): Promise<void> {
    const { h } = this
    const names = placeableBlocks(h.doc)
    if (!names.length) {
      h.toast('INSERT: this drawing has no blocks. Define one with BLOCK.')
      this.cancel()
      return
    }
    const form = new InsertForm(this, names, this.choices)
    for (;;) {
      const answer = await h.answerHere(form.show().then((isAccepted) => ({ isAccepted })))
      if (!answer) return
      if (!answer.isAccepted) {
        this.cancel()
        return
      }
      const choices = form.read()
      if (!choices) h.toast('INSERT: scale must be a non-zero number and rotation a number.')
      else if (choices.explode && h.doc.blocks.get(choices.block)?.xref) {
        // The blocks among its pieces belong to its file: no save would keep them.
        h.toast(`INSERT: ${choices.block} is an external reference, which cannot be exploded.`)
      } else {
        this.choices = choices
        break
      }
    }
    this.step = 'point'
    h.refreshPrompt()
  }

  /** Undefined when an undo has taken it away. */
  private get block(): Block | undefined {
    return this.h.doc.blocks.get(this.choices.block)
  }

  override move(): void {
    if (this.step === 'point') this.vp.requestRender()
  }

  override click(p: Point): void {
    if (this.step === 'point') void this.place({ x: p.x, y: p.y })
  }

  private async place(p: Point): Promise<void> {
    const { h, block, choices } = this
    if (!block) {
      void this.ask()
      return
    }
    const asked = askedOnPlacing(attdefsOf(block))
    let values: Map<number, string> | undefined
    if (asked.length) {
      this.step = 'attributes'
      const question = attribValuesDialog(`Edit attributes — ${block.name}`, asked)
      const answer = await h.answerHere(question.then((typed) => ({ typed })))
      if (!answer) return
      this.step = 'point'
      if (!answer.typed) return
      values = answer.typed
    }
    const { sx, sy, rot, explode } = choices
    const insert = instantiate(block, p, { ...this.props(), sx, sy, rot, values })
    const placed = explode ? orRefuse(h, 'INSERT', () => explodedPieces(insert, h.doc)) : [insert]
    if (!placed) return
    addEntities(h.session, placed, 'Insert')
    this.added(placed)
    this.cancel()
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    if (this.step !== 'point') return
    const { x, y } = this.vp.cursor
    previewStroke(ctx, this.vp)
    ctx.beginPath()
    for (const outline of this.outlines()) {
      tracePoints(
        ctx,
        this.vp,
        outline.map((p) => ({ x: p.x + x, y: p.y + y })),
      )
    }
    ctx.stroke()
  }

  /** Worked out once for each zoom: a block may hold thousands of curves. */
  private outlines(): Point[][] {
    const { block, vp, preview } = this
    if (!block) return []
    const { zoom } = vp.view
    if (preview?.block === block && preview.zoom === zoom) return preview.outlines
    const { sx, sy, rot } = this.choices
    const insert = instantiate(block, { x: 0, y: 0 }, { sx, sy, rot })
    let outlines = quiet(() => tessellate(insert, vp.doc, vp.tolWorld / 4)) ?? []
    if (!outlines.length) {
      // Nothing but text: its frame.
      const box = boxAround(quiet(() => explode(insert, vp.doc)) ?? [], vp.doc)
      if (box) outlines = [ringOf(box)]
    }
    this.preview = { block, zoom, outlines: outlines.slice(0, PREVIEW_OUTLINES) }
    return this.preview.outlines
  }
}

/** The fields of the Insert dialog, which keep their entries when it opens again. */
class InsertForm {
  private readonly list: HTMLSelectElement
  private readonly sx: HTMLInputElement
  private readonly sy: HTMLInputElement
  private readonly rot: HTMLInputElement
  private readonly uniform: HTMLInputElement
  private readonly explode: HTMLInputElement
  private readonly body: HTMLElement

  constructor({ h }: InsertTool, names: readonly string[], last: Choices) {
    const thumbnail = el('canvas', { width: 120, height: 120 })
    const ink = getComputedStyle(document.body).color || 'black'
    const show = () => drawThumb(thumbnail, h.doc.blocks.get(this.list.value), h.doc, ink)
    const chosen = names.includes(last.block) ? last.block : names[0]
    this.list = select(
      names.map((name) => [name, name]),
      chosen,
      show,
    )
    this.list.size = Math.min(8, Math.max(2, names.length))
    this.list.ariaLabel = 'Block'
    const text = (value: number) => numberField({ value })
    const box = (checked: boolean) => el('input', { type: 'checkbox', checked })
    this.sx = text(last.sx)
    this.sy = text(last.sy)
    this.rot = text(last.rot)
    this.uniform = box(last.uniform)
    this.explode = box(last.explode)
    const follow = () => {
      this.sy.disabled = this.uniform.checked
      if (this.uniform.checked) this.sy.value = this.sx.value
    }
    this.sx.addEventListener('input', follow)
    this.uniform.addEventListener('change', follow)
    follow()
    show()
    const rows = [
      ['Scale X', this.sx],
      ['Scale Y', this.sy],
      ['Uniform scale', this.uniform],
      ['Rotation', this.rot],
      ['Explode', this.explode],
    ] as const
    this.body = el(
      'div',
      null,
      el('div', { class: 'block-choice' }, this.list, thumbnail),
      el(
        'div',
        { class: 'form' },
        rows.map(([label, input]) => el('label', null, label, input)),
      ),
    )
  }

  async show(): Promise<boolean> {
    const accepted = await modal('Insert', this.body, orCancel('OK'))
    return accepted === true
  }

  /** Null when the numbers are none. */
  read(): Choices | null {
    const uniform = this.uniform.checked
    const sx = num(this.sx.value)
    const sy = uniform ? sx : num(this.sy.value)
    const rot = num(this.rot.value)
    if (!sx || !sy || rot === null) return null
    return { block: this.list.value, sx, sy, rot, uniform, explode: this.explode.checked }
  }
}
