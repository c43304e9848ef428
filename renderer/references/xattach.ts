/** XATTACH: another drawing as a reference, placed at a point. */
import type { OpenedFile } from '../../src/api/contract.ts'
import { instantiate } from '../../src/core/blocks/attributes.ts'
import { unitScale } from '../../src/core/edit/fragments.ts'
import { boxesTouch, INF_BOX } from '../../src/core/geometry/boxes.ts'
import { codeOf } from '../../src/core/model/errors.ts'
import type { Document, InsertEntity, Point } from '../../src/core/model/types.ts'
import { visibleWorldBox } from '../../src/core/scene/displayView.ts'
import { samePath } from '../../src/core/xref/paths.ts'
import { attachXref, isXref, uniqueXrefName } from '../../src/core/xref/records.ts'
import { homePath } from '../app/docState.ts'
import type { AppHost } from '../app/host.ts'
import { listed } from '../app/opening/openingNotes.ts'
import { fileVersionOf } from '../app/saving/writing.ts'
import { recalledUnits, shownUnits } from '../app/units.ts'
import { api } from '../bridge.ts'
import { unitsName } from '../tools/clipboard.ts'
import { areFarFrom } from '../tools/farAway.ts'
import { Tool } from '../tools/tool.ts'
import type { Viewport } from '../viewport/viewport.ts'
import { chooseDrawing, readChosen, writtenPath } from './picking.ts'
import { dashRemark, unsavedRemark } from './remarks.ts'

export interface PickedDrawing {
  file: OpenedFile
  /** As the new reference writes it. */
  path: string
  xdoc: Document
  /** What its lengths count in, as far as anybody knows. */
  units: number
  version?: string
}

/** Asks for a drawing and reads it; null when there is none, after the reason was told. */
async function pickXref(
  app: AppHost,
  cancel = new AbortController(),
): Promise<PickedDrawing | null> {
  const drawing = homePath(app.active)
  const file = await chooseDrawing(drawing)
  if (!file) return null
  if (cancel.signal.aborted) {
    app.toast(`XATTACH was not finished: ${file.name} is not attached.`)
    return null
  }
  if (samePath(file.path, drawing)) {
    app.toast(`XATTACH: ${file.name} is this drawing itself; a drawing cannot refer to itself.`)
    return null
  }
  try {
    const version = (await fileVersionOf(api, file.path))?.version
    const xdoc = await readChosen(file, cancel)
    const units = xdoc.units || (await recalledUnits(file))
    return { file, path: writtenPath(drawing, file), xdoc, units, version }
  } catch (error) {
    if (codeOf(error) !== 'CANCELLED') {
      app.toast(`XATTACH: ${file.name} could not be read (${(error as Error).message})`)
    }
    return null
  }
}

export class XAttachTool extends Tool {
  override readonly followsDialog = true
  private picked: PickedDrawing | null = null
  private reading: AbortController | null = null
  /** Given while the drawing was still being read. */
  private givenAhead: Point | null = null

  override get prompt(): string {
    const { picked } = this
    return picked ? `XATTACH  ${picked.file.name}: specify insertion point` : 'XATTACH'
  }

  override activate(): void {
    super.activate()
    this.picked = null
    this.givenAhead = null
    if (this.h.isRestarting) this.cancel()
    else void this.ask()
  }

  override deactivate(): void {
    super.deactivate()
    this.picked = null
    // A conversion may take minutes, and nobody waits for it any more.
    this.reading?.abort()
    this.reading = null
  }

  private async ask(): Promise<void> {
    const { h } = this
    const reading = new AbortController()
    this.reading = reading
    const answer = await h.answerHere(pickXref(h, reading).then((picked) => ({ picked })))
    if (!answer) return
    this.reading = null
    this.picked = answer.picked
    if (!this.picked) this.cancel()
    else if (this.givenAhead) this.click(this.givenAhead)
    else h.refreshPrompt()
  }

  override click(p: Point): void {
    const { h, picked } = this
    if (!picked) {
      this.givenAhead = p
      return
    }
    const { file, path, xdoc, units, version } = picked
    const name = uniqueXrefName(h.doc, file.name)
    const attached = h.session.transact('Attach xref', (tx) => {
      const block = attachXref(tx, name, path, xdoc, file.path)
      if (block.xref) Object.assign(block.xref, { version, drawing: homePath(h.active) })
      const insert = instantiate(block, p, { ...this.props(), sx: 1, sy: 1 })
      tx.add(insert)
      const lacking = block.xref?.lacking ?? []
      const lacks = lacking.some(({ status }) => status === 'pending')
      const undrawn = lacking.find((missing) => missing.undrawn)?.undrawn
      const dashes = block.xref ? dashRemark(block.xref, h.fileDoc) : ''
      const unsaved = isXref(block) ? unsavedRemark({ block }, h.tabs) : ''
      return { insert, isPartial: lacks || hasPictures(xdoc), undrawn, dashes, unsaved }
    })
    const { insert, isPartial, undrawn, dashes, unsaved } = attached
    const more = isPartial ? 'Reload it in External references to show what it refers to.' : ''
    const unseen = undrawn ? `Some of its objects can't be shown: ${listed(undrawn)}.` : ''
    const place = h.vp.layout && !h.vp.mspace ? 'sheet' : 'drawing'
    const size = sizeRemark(units, shownUnits(h), place)
    const far = farRemark(p, insert, h.vp, place)
    const remarks = [far, unsaved, more, unseen, size, dashes].filter(Boolean).join(' ')
    h.toast(
      `XATTACH: ${name} attached${remarks && `. ${remarks}`}`,
      far || unsaved || unseen || size || dashes ? 9000 : undefined,
    )
    if (far) h.vp.selectWithinReach([insert.id])
    this.cancel()
  }
}

/** How to see a plan of which nothing shows, as it is in map coordinates, or the drawing is. */
function farRemark(p: Point, insert: InsertEntity, vp: Viewport, place: string): string {
  const box = vp.boxOf(insert)
  // A sheet's window shows nothing beside its frame.
  const shown = [visibleWorldBox(vp.view), vp.mspace?.frame ?? INF_BOX]
  if (!box || shown.every((part) => boxesTouch(box, part))) return ''
  if ((place === 'sheet' || p.x || p.y) && areFarFrom(p, [insert], vp)) {
    return 'It lies far away from that point: to have it where its file says, undo, and attach it in the model at 0,0.'
  }
  const canZoomThere = vp.isSelectable(insert) && !vp.mspace?.sheetWindow.locked
  return `It is out of sight${canZoomThere ? ', but selected: type ZOOM and OBJECT to see it' : ''}.`
}

/** A reference keeps its coordinates: in other units, it may be too small to be seen. */
function sizeRemark(from: number, to: number, place: string): string {
  if (!from !== !to) {
    const [its, own] = from
      ? [`is drawn in ${unitsName(from)}`, 'has no units']
      : ['has no units', `is in ${unitsName(to)}`]
    return `It ${its}, and this ${place} ${own}: if its size is wrong, SCALE it.`
  }
  const scale = unitScale(from, to)
  if (scale === 1) return ''
  const factor = Number(scale.toPrecision(6))
  return `It is drawn in ${unitsName(from)}, this ${place} in ${unitsName(to)}: SCALE it by ${factor} for its true size.`
}

const hasPictures = ({ entities, blocks }: Document): boolean =>
  [{ entities }, ...blocks.values()].some((holder) =>
    holder.entities.some(({ type }) => type === 'IMAGE'),
  )
