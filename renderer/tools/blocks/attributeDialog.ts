/** Asks for the values of a block's attributes. */
import type { AttributeDefinition, AttributeText } from '../../../src/core/model/types.ts'
import { editableText, storedText } from '../../../src/core/text/plainText.ts'
import { el, modal, orCancel } from '../../dialogs/kit.ts'

/** An attribute to ask for; its label is the prompt, or the tag where there is none. */
export interface AskedAttribute {
  /** An MTEXT may have several lines. */
  type: AttributeText['type']
  attdef: Pick<AttributeDefinition, 'tag' | 'prompt'> & Partial<AttributeDefinition>
}

/** Answers the texts by tag, `current` being what they are now; null when cancelled. */
export async function attribValuesDialog(
  title: string,
  defs: readonly AskedAttribute[],
  current: ReadonlyMap<string, string> = new Map(),
): Promise<Map<string, string> | null> {
  const fields = defs.map(({ type, attdef }) => {
    const { tag, prompt, default: text = '' } = attdef
    const value = editableText(type, current.get(tag) ?? text)
    const input =
      type === 'MTEXT' ? el('textarea', { rows: 3, value }) : el('input', { type: 'text', value })
    return { type, tag, input, label: el('label', null, prompt || tag, input) }
  })
  const form = el(
    'div',
    { class: 'form attributes' },
    fields.map(({ label }) => label),
  )
  const accepted = await modal(title, form, orCancel('OK'))
  if (!accepted) return null
  return new Map(fields.map(({ type, tag, input }) => [tag, storedText(type, input.value)]))
}
