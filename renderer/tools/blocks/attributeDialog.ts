/** Asks for the values of a block's attributes. */
import {
  ATT_PRESET,
  hasAttribute,
  isAttributeDefinition,
} from '../../../src/core/blocks/attributes.ts'
import type { AttributeText, Entity } from '../../../src/core/model/types.ts'
import { mtextPlain, paragraphsOf } from '../../../src/core/text/mtext.ts'
import { editableText, storedText } from '../../../src/core/text/plainText.ts'
import { el, modal, orCancel } from '../../dialogs/kit.ts'

export interface AskedAttribute {
  /** An MTEXT may have several lines. */
  type: AttributeText['type']
  /** Among the attributes of the INSERT: two of them may have one tag. */
  place: number
  label: string
  text: string
}

/** What a new INSERT of a block with these entities asks for. */
export const askedOnPlacing = (entities: readonly Entity[]): AskedAttribute[] =>
  entities
    .filter(isAttributeDefinition)
    .filter(hasAttribute)
    .flatMap(({ type, attdef }, place) => {
      const { tag, prompt, default: text = '', flags } = attdef
      return flags & ATT_PRESET ? [] : { type, place, label: prompt || tag, text }
    })

/** Answers the texts by place; null when cancelled. */
export async function attribValuesDialog(
  title: string,
  asked: readonly AskedAttribute[],
): Promise<Map<number, string> | null> {
  const fields = asked.map(({ type, place, label, text }) => {
    const { value, stored } = asTyped(type, text)
    const input =
      type === 'MTEXT' ? el('textarea', { rows: 3, value }) : el('input', { type: 'text', value })
    return { place, input, stored, label: el('label', null, label, input) }
  })
  const form = el(
    'div',
    { class: 'form attributes' },
    fields.map(({ label }) => label),
  )
  const accepted = await modal(title, form, orCancel('OK'))
  if (!accepted) return null
  return new Map(fields.map(({ place, input, stored }) => [place, stored(input.value)]))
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
