/** EATTEDIT and ATTSYNC: the attributes of placed blocks, one by one or all of a block. */
import { attdefsOf, withAttribValues } from '../../../src/core/blocks/attributes.ts'
import { attSync } from '../../../src/core/blocks/attSync.ts'
import { blocksWithAttdefs, findBlockName } from '../../../src/core/blocks/blocks.ts'
import { definitionsOf } from '../../../src/core/blocks/placedAttributes.ts'
import { getEntity } from '../../../src/core/model/document.ts'
import { symbolName } from '../../../src/core/model/names.ts'
import type { AttributeText, Entity, InsertEntity, Point } from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { counted } from '../../dialogs/counted.ts'
import { TO_READ, type ToolEvent } from '../../viewport/types.ts'
import { PickTool } from '../tool.ts'
import { attribValuesDialog } from './attributeDialog.ts'

const LOCKED = 'This block is on a locked layer. Unlock that to change its texts.'

type WithAttributes = InsertEntity & { attribs: AttributeText[] }

function hasAttributes(e: Entity | null | undefined): e is WithAttributes {
  return e?.type === 'INSERT' && (e.attribs?.length ?? 0) > 0
}

/** Asks for the texts of an INSERT's attributes; false when it has none. */
async function editAttributes(h: AppHost, insert: Entity): Promise<boolean> {
  if (!hasAttributes(insert)) return false
  const definitions = definitionsOf(insert.attribs, h.doc.blocks.get(insert.block))
  // Two attributes may have one tag, so each is asked for, and written back, by its place.
  const asked = insert.attribs.map((attribute, place) => {
    const { type, attrib, text } = attribute
    const label = definitions.get(attribute)?.prompt || (attrib?.tag ?? '')
    return { type, place, label, text }
  })
  const title = `Edit attributes — ${symbolName(insert.block, h.doc.blocks)}`
  const texts = await h.answerHere(attribValuesDialog(title, asked))
  const now = texts && getEntity(h.doc, insert.id)
  if (!texts || !hasAttributes(now)) return true
  const changed = withAttribValues(now, texts)
  if (changed.attribs?.some(({ text }, place) => text !== now.attribs[place].text)) {
    h.session.transact('Edit attributes', (tx) => tx.replace(changed))
  }
  return true
}

/** Takes a double click on a block with attributes. */
export function openAttributes(h: AppHost, event: MouseEvent): boolean {
  const insert = h.vp.pickAt(event)
  if (hasAttributes(insert)) {
    void editAttributes(h, insert)
    return true
  }
  // Who double-clicks a locked title block doesn't mean the window under it.
  if (insert || !hasAttributes(h.vp.pickAt(event, TO_READ))) return false
  h.toast(LOCKED)
  return true
}

export class AttEditTool extends PickTool {
  override readonly withSelected = 'takes'
  override get prompt(): string {
    return 'EATTEDIT  select a block with attributes'
  }

  override activate(): void {
    super.activate()
    const [insert, ...others] = this.vp.selectedEntities()
    if (!others.length && hasAttributes(insert)) this.edit(insert)
  }

  override click(p: Point, ev?: ToolEvent): void {
    const at = ev?.raw ?? p
    const insert = this.vp.pick(at)
    if (hasAttributes(insert)) this.edit(insert)
    else if (hasAttributes(this.vp.pick(at, TO_READ))) this.h.toast(LOCKED)
    else this.h.toast('EATTEDIT: select a block that has attributes.')
  }

  private edit(insert: InsertEntity): void {
    this.vp.setSelection([])
    this.cancel()
    void editAttributes(this.h, insert)
  }
}

export class AttSyncTool extends PickTool {
  override readonly withSelected = 'takes'
  override get prompt(): string {
    return 'ATTSYNC  select a block, or type its name (? = list)'
  }

  override activate(): void {
    super.activate()
    const [insert, ...others] = this.vp.selectedEntities()
    if (!others.length && insert?.type === 'INSERT') this.sync(insert.block)
  }

  override click(p: Point, ev?: ToolEvent): void {
    const insert = this.vp.pick(ev?.raw ?? p)
    if (insert?.type === 'INSERT') this.sync(insert.block)
    else this.h.toast('ATTSYNC: select a block reference.')
  }

  override text(typed: string): boolean {
    const { h } = this
    const wanted = typed.trim()
    if (!wanted) return false
    if (wanted === '?') {
      const names = blocksWithAttdefs(h.fileDoc).join(', ')
      h.toast(
        names ? `Blocks with attributes: ${names}` : 'No block in this drawing has attributes.',
        5000,
      )
      return true
    }
    const name = findBlockName(h.fileDoc, wanted)
    if (name === null) h.toast(`ATTSYNC: no block named "${wanted}".`)
    else this.sync(name)
    return true
  }

  private sync(name: string): void {
    const { h } = this
    const { blocks } = h.fileDoc
    const called = symbolName(name, blocks)
    if (!attdefsOf(blocks.get(name)).length) {
      h.toast(`ATTSYNC: block "${called}" has no attributes.`)
      return
    }
    const count = attSync(h.session, name)
    h.toast(`ATTSYNC ${called}: ${counted(count, 'block')} updated`, 2500)
    this.vp.setSelection([])
    this.cancel()
  }
}
