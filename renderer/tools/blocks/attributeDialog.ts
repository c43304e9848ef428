/** Asks for the values of a block's attributes. */
import type { AttributeDefinition } from '../../../src/core/model/types.ts'
import { el, modal, orCancel } from '../../dialogs/kit.ts'

/** An attribute to ask for; its label is the prompt, or the tag where there is none. */
export interface AskedAttribute {
  attdef: Pick<AttributeDefinition, 'tag' | 'prompt'> & Partial<AttributeDefinition>
}

/** Answers the texts by tag, `current` being what they are now; null when cancelled. */
export async function attribValuesDialog(
  title: string,
  defs: readonly AskedAttribute[],
  current: ReadonlyMap<string, string> = new Map(),
): Promise<Map<string, string> | null> {
  const fields = defs.map(({ attdef }) => {
    const { tag, prompt, default: value = '' } = attdef
    const input = el('input', { type: 'text', value: current.get(tag) ?? value })
    return { tag, input, label: el('label', null, prompt || tag, input) }
  })
  const form = el(
    'div',
    { class: 'form attributes' },
    fields.map(({ label }) => label),
  )
  const accepted = await modal(title, form, orCancel('OK'))
  return accepted ? new Map(fields.map(({ tag, input }) => [tag, input.value])) : null
}
