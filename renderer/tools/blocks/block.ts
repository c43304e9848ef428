/** BLOCK: makes a block definition of chosen objects. */
import { blockNameError, makeBlock } from '../../../src/core/blocks/blocks.ts'
import { reachesBlock, selfReference } from '../../../src/core/blocks/nesting.ts'
import { clipBoundaryIds } from '../../../src/core/layouts/viewports.ts'
import type { Entity, Point } from '../../../src/core/model/types.ts'
import { el, modal, num, numberField } from '../../dialogs/kit.ts'
import { unlistedMarkups } from '../../markups/visibility.ts'
import { areFarFrom } from '../farAway.ts'
import { orRefuse } from '../modify/kit.ts'
import { ModifyTool } from '../modifyTool.ts'
import type { ToolKey } from '../tool.ts'

/** What becomes of the objects that the block was made of. */
const HANDLINGS = ['Retain', 'Convert to block', 'Delete'] as const
type Handling = (typeof HANDLINGS)[number]

type Button = 'ok' | 'base' | 'objects' | null

/** Shows a coordinate in short; what isn't typed over keeps all its digits, as does what is no number. */
function coordinateField(exact: number) {
  const shown = String(Number(exact.toFixed(6)))
  const input = numberField({ value: shown })
  return {
    input,
    value: () => (input.value === shown ? exact : (num(input.value) ?? exact)),
    isNoNumber: () => input.value.trim() !== '' && num(input.value) === null,
  }
}

export class BlockTool extends ModifyTool {
  readonly name = 'BLOCK'
  override readonly followsDialog = true
  private step: 'dialog' | 'base' | 'objects' = 'dialog'
  private blockName = ''
  private base: Point = { x: 0, y: 0 }
  /** What was typed for a coordinate and is no number. */
  private unread: string | undefined
  private handling: Handling = 'Convert to block'

  protected override get phase(): 'select' | 'go' {
    return this.step === 'objects' ? 'select' : 'go'
  }

  override get prompt(): string {
    if (this.step === 'objects') return this.selPrompt
    return this.step === 'base' ? 'BLOCK  specify base point' : 'BLOCK'
  }

  /** A layout's windows can't be part of a block, and keep what clips them. */
  protected override chosen(): Entity[] {
    const boundaries = clipBoundaryIds(this.vp.doc.entities)
    return super.chosen().filter(({ type, id }) => type !== 'VIEWPORT' && !boundaries.has(id))
  }

  override activate(): void {
    this.step = 'dialog'
    this.blockName = ''
    this.base = { x: 0, y: 0 }
    this.handling = 'Convert to block'
    super.activate()
    if (!this.ids.length) this.begin()
  }

  protected begin(): void {
    if (this.h.isRestarting) this.cancel()
    else void this.ask()
  }

  private async ask(): Promise<void> {
    this.step = 'dialog'
    this.h.refreshPrompt()
    const pressed = await this.h.answerHere(this.dialog().then((button) => ({ button })))
    switch (pressed?.button) {
      case undefined:
        return
      case null:
        this.done()
        return
      case 'ok':
        this.define()
        return
      case 'objects':
        this.vp.setSelection(this.ids)
    }
    this.step = pressed!.button as 'base' | 'objects'
    this.h.refreshPrompt()
  }

  /** The entries are kept whichever button ends it. */
  private async dialog(): Promise<Button> {
    const name = el('input', { type: 'text', value: this.blockName })
    const x = coordinateField(this.base.x)
    const y = coordinateField(this.base.y)
    const handlings = HANDLINGS.map((handling) => {
      const checked = handling === this.handling
      const radio = el('input', { type: 'radio', name: 'handling', checked })
      radio.addEventListener('change', () => {
        this.handling = handling
      })
      return el('label', null, radio, handling)
    })
    const body = [
      el('div', { class: 'form' }, el('label', null, 'Name', name)),
      el(
        'fieldset',
        { class: 'form' },
        el('legend', { text: 'Base point' }),
        el('label', null, 'X', x.input),
        el('label', null, 'Y', y.input),
      ),
      el(
        'fieldset',
        null,
        el('legend', { text: `Objects — ${this.chosen().length} selected` }),
        handlings,
      ),
    ]
    const button = await modal<Button>('Block definition', body, [
      { label: 'OK', value: 'ok', primary: true },
      { label: 'Pick point', value: 'base' },
      { label: 'Select objects', value: 'objects' },
      { label: 'Cancel', value: null },
    ])
    this.blockName = name.value
    this.base = { x: x.value(), y: y.value() }
    this.unread = [x, y].find((field) => field.isNoNumber())?.input.value
    return button
  }

  override click(p: Point): void {
    if (this.step !== 'base') return
    this.base = { x: p.x, y: p.y }
    void this.ask()
  }

  override key(ev: ToolKey): boolean {
    return this.step !== 'dialog' && super.key(ev)
  }

  /** Back to the dialog, which holds all that was given so far. */
  override takeBack(): Point | null {
    if (this.step !== 'base') return null
    void this.ask()
    return this.base
  }

  protected override finishSelect(): void {
    this.ids = [...this.vp.selection]
    void this.ask()
  }

  private refusalOf(objects: readonly Entity[]): string | null {
    if (!objects.length) return 'Select objects for the block.'
    if (this.unread !== undefined)
      return `The base point can't be at "${this.unread}": type a number.`
    // A reference to a block that is missing would find this one.
    const name = this.blockName.trim()
    return reachesBlock(this.h.fileDoc, objects, name) ? selfReference(name) : null
  }

  private define(): void {
    const { h, blockName, base, handling } = this
    const objects = this.chosenInDrawOrder()
    const refusal = blockNameError(h.fileDoc, blockName) ?? this.refusalOf(objects)
    if (refusal) h.toast(`BLOCK: ${refusal}`)
    // Some objects can't be moved into a block.
    const made = refusal
      ? null
      : orRefuse(h, 'BLOCK', () => makeBlock(h.doc, blockName, objects, base))
    if (!made) {
      void this.ask()
      return
    }
    const { block, insert } = made
    const far = areFarFrom(base, objects, this.vp)
      ? [
          'its base point is far away, and INSERT would place it out of sight: undo, and use Pick point',
        ]
      : []
    h.session.transact('Block', (tx) => {
      tx.block(block.name, block)
      if (handling !== 'Retain') tx.remove(objects.map(({ id }) => id))
      if (handling === 'Convert to block') tx.add(Object.assign(insert, h.newProps()))
    })
    const unlisted = handling === 'Retain' ? [] : unlistedMarkups(objects)
    const defined = `Block "${block.name}" defined (${objects.length} objects)`
    const notes = [...far, ...unlisted]
    h.toast([defined, ...notes].join('; '), notes.length ? 6000 : 2000)
    // The objects were seen, and now go where the current layer goes.
    if (handling === 'Convert to block') this.added([insert])
    this.done()
  }
}
