/** ATTDEF: places the definition of an attribute, for a block that is made of it later. */
import {
  ATT_CONSTANT,
  ATT_INVISIBLE,
  ATT_PRESET,
  ATT_VERIFY,
  makeAttdef,
} from '../../../src/core/blocks/attributes.ts'
import type { Point } from '../../../src/core/model/types.ts'
import { el, modal, num, numberField, orCancel } from '../../dialogs/kit.ts'
import { newTextHeight } from '../draw/textAndHatch.ts'
import { hintTextHeight } from '../scaleHints.ts'
import { Tool } from '../tool.ts'

const MODES = [
  ['Invisible', ATT_INVISIBLE],
  ['Constant', ATT_CONSTANT],
  ['Verify', ATT_VERIFY],
  ['Preset', ATT_PRESET],
] as const

interface Entries {
  tag: string
  prompt: string
  value: string
  height: string
  flags: number
}

export class AttdefTool extends Tool {
  override readonly followsDialog = true
  private accepted: (Omit<Entries, 'height'> & { height: number }) | null = null

  override get prompt(): string {
    return this.accepted ? 'ATTDEF  specify start point' : 'ATTDEF'
  }

  override activate(): void {
    super.activate()
    this.accepted = null
    if (this.h.isRestarting) this.cancel()
    else void this.ask()
  }

  private async ask(): Promise<void> {
    const { h } = this
    const height = String(newTextHeight(h))
    const entries: Entries = { tag: '', prompt: '', value: '', height, flags: 0 }
    for (;;) {
      const answer = await h.answerHere(dialog(entries).then((isAccepted) => ({ isAccepted })))
      if (!answer) return
      if (!answer.isAccepted) {
        this.cancel()
        return
      }
      const refusal = refusalOf(entries)
      if (!refusal) break
      h.toast(`ATTDEF: ${refusal}`)
    }
    this.accepted = { ...entries, tag: entries.tag.trim(), height: num(entries.height) as number }
    h.defaults.textHeight = this.accepted.height
    h.refreshPrompt()
  }

  override click(p: Point): void {
    if (!this.accepted) return
    const { tag, prompt, value, height, flags } = this.accepted
    const options = { ...this.props(), prompt, default: value, flags }
    this.add(makeAttdef(p, height, tag, options))
    hintTextHeight(this.h, height)
    this.cancel()
  }
}

function refusalOf({ tag, height }: Entries): string | null {
  if (!tag.trim()) return 'Enter a tag.'
  if (/\s/.test(tag.trim())) return 'Tags cannot contain spaces.'
  return (num(height) ?? 0) > 0 ? null : 'Enter a text height above 0.'
}

/** Leaves what was typed in `entries`; true for OK. */
async function dialog(entries: Entries): Promise<boolean> {
  const texts = (
    [
      ['Tag', 'tag'],
      ['Prompt', 'prompt'],
      ['Default', 'value'],
      ['Text height', 'height'],
    ] as const
  ).map(([label, key]) => {
    const value = entries[key]
    const input = key === 'height' ? numberField({ value }) : el('input', { type: 'text', value })
    return { key, input, label: el('label', null, label, input) }
  })
  const modes = MODES.map(([label, flag]) => {
    const input = el('input', { type: 'checkbox', checked: (entries.flags & flag) !== 0 })
    return { flag, input, label: el('label', null, input, label) }
  })
  const body = [
    el(
      'div',
      { class: 'form' },
      texts.map(({ label }) => label),
    ),
    el(
      'fieldset',
      null,
      el('legend', { text: 'Mode' }),
      modes.map(({ label }) => label),
    ),
  ]
  const accepted = await modal('Attribute definition', body, orCancel('OK'))
  for (const { key, input } of texts) entries[key] = input.value
  entries.flags = modes.reduce((sum, { flag, input }) => sum + (input.checked ? flag : 0), 0)
  return accepted === true
}
