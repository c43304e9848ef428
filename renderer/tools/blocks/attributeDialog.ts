/** Asks for the values of a block's attributes. */
import type { AttributeDefinition, AttributeText } from '../../../src/core/model/types.ts'
import { mtextPlain, paragraphsOf } from '../../../src/core/text/mtext.ts'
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
    const { value, stored } = asTyped(type, current.get(tag) ?? text)
    const input =
      type === 'MTEXT' ? el('textarea', { rows: 3, value }) : el('input', { type: 'text', value })
    return { tag, input, stored, label: el('label', null, prompt || tag, input) }
  })
  const form = el(
    'div',
    { class: 'form attributes' },
    fields.map(({ label }) => label),
  )
  const accepted = await modal(title, form, orCancel('OK'))
  if (!accepted) return null
  return new Map(fields.map(({ tag, input, stored }) => [tag, stored(input.value)]))
}

/** What the field of an attribute shows, and how what is typed there is stored. */
function asTyped(
  type: AttributeText['type'],
  raw: string,
): { value: string; stored: (typed: string) => string } {
  // Only who sees codes types any: elsewhere "C:\Plans" is a folder.
  const plain = mtextPlain(raw)
  if (type === 'MTEXT' && paragraphsOf(plain) === raw) return { value: plain, stored: paragraphsOf }
  return { value: editableText(type, raw), stored: (typed) => storedText(type, typed) }
}
