/** The strip of formatting controls above the text editor. */
import type { Document } from '../../../src/core/model/types.ts'
import { faceOf } from '../../../src/core/scene/styles.ts'
import {
  formatMText,
  insertMText,
  listMText,
  stackMText,
  unstackMText,
} from '../../../src/core/text/mtextEditing.ts'
import type { RunProps } from '../../../src/core/text/mtextModel.ts'
import { ABOVE_0, el, numberField, numberIn, select } from '../../dialogs/kit.ts'
import type { Steps } from '../../dialogs/numberField.ts'
import { ACI_CHOICES } from '../../dialogs/properties.ts'
import type { MTextEditor } from './editor.ts'

const FONTS = [
  'Arial',
  'Arial Narrow',
  'Calibri',
  'Cambria',
  'Consolas',
  'Courier New',
  'Georgia',
  'Segoe UI',
  'Tahoma',
  'Times New Roman',
  'Verdana',
]

const SYMBOLS = [
  ['°', 'Degree'],
  ['±', 'Plus / minus'],
  ['Ø', 'Diameter'],
  ['≈', 'Almost equal'],
  ['∠', 'Angle'],
  ['℄', 'Centre line'],
  ['Δ', 'Delta'],
  ['≠', 'Not equal'],
  ['Ω', 'Ohm'],
  ['²', 'Squared'],
  ['³', 'Cubed'],
  ['\u00a0', 'Non-breaking space'],
] as const

const ATTACH = [
  'Top left',
  'Top centre',
  'Top right',
  'Middle left',
  'Middle centre',
  'Middle right',
  'Bottom left',
  'Bottom centre',
  'Bottom right',
]

const OBLIQUE = { min: -85, max: 85 }

export function textToolbar(editor: MTextEditor, doc: Document): HTMLElement {
  const format = (patch: Partial<RunProps>) =>
    editor.act((model, a, b) => formatMText(model, a, b, patch))
  return el(
    'div',
    { class: 'mtext-tools', role: 'toolbar', 'aria-label': 'Text formatting' },
    list(
      'font',
      'Font',
      'Font of the selected text',
      fontsOf(doc).map((font) => [font, font]),
      (font) => format({ font }),
    ),
    number('height', 'Height of the selected text', editor.height, ABOVE_0, (h) => format({ h })),
    button('bold', 'B', 'Bold (Ctrl+B)', () => editor.toggle('bold')),
    button('italic', 'I', 'Italic (Ctrl+I)', () => editor.toggle('italic')),
    button('underline', 'U', 'Underline (Ctrl+U)', () => editor.toggle('u')),
    button('overline', 'O', 'Overline', () => editor.toggle('o')),
    list('color', 'Colour', 'Colour of the selected text', ACI_CHOICES, (code) =>
      format({ color: { aci: Number(code) } }),
    ),
    button('stack', 'a/b', 'Stack the selected "a/b", "a#b" or "a^b"', () =>
      editor.act(stackMText),
    ),
    button('unstack', 'a b', 'Unstack', () => editor.act(unstackMText)),
    button(
      'bullets',
      '•≡',
      'Bulleted list (selected paragraphs, all when nothing is selected)',
      () => editor.act((model, a, b) => listMText(model, a, b, 'bullet')),
    ),
    button(
      'numbering',
      '1.',
      'Numbered list (selected paragraphs, all when nothing is selected)',
      () => editor.act((model, a, b) => listMText(model, a, b, 'number')),
    ),
    list(
      'symbol',
      'Symbol',
      'Insert a symbol',
      SYMBOLS.map(([sign, name]) => [sign, sign === '\u00a0' ? name : `${sign}  ${name}`]),
      (sign) => editor.act((model, a, b) => insertMText(model, a, b, sign)),
    ),
    named(
      select(
        ATTACH.map((name, i) => [i + 1, name]),
        editor.attach,
        (value) => editor.justify(Number(value)),
      ),
      'attach',
      'Justification (attachment point)',
    ),
    number('wf', 'Width factor of the selected text', editor.own.widthFactor, { min: 0.01 }, (wf) =>
      format({ wf }),
    ),
    number('oblique', 'Oblique angle of the selected text (degrees)', 0, OBLIQUE, (oblique) =>
      format({ oblique }),
    ),
    button('left', '⇤', 'Align paragraph left', () => editor.align(0)),
    button('center', '≡', 'Centre paragraph', () => editor.align(1)),
    button('right', '⇥', 'Align paragraph right', () => editor.align(2)),
    button('ok', 'OK', 'Commit (Ctrl+Enter)', () => editor.commit()),
  )
}

/** Some that every system has or replaces, then those of the drawing's text styles. */
function fontsOf(doc: Document): string[] {
  const own = [...doc.textStyles.values()].map((style) => faceOf(style).replace(/\.[ot]tf$/i, ''))
  return [...new Set([...FONTS, ...own])].filter(Boolean)
}

function named<Control extends HTMLElement>(
  control: Control,
  command: string,
  title: string,
): Control {
  control.dataset.cmd = command
  control.title = title
  control.ariaLabel = title
  return control
}

function button(command: string, text: string, title: string, onclick: () => void): HTMLElement {
  return named(el('button', { type: 'button', text, onclick }), command, title)
}

/** Choices that do something; the control itself always shows its label. */
function list(
  command: string,
  label: string,
  title: string,
  choices: readonly (readonly [value: unknown, label: string])[],
  choose: (value: string) => void,
): HTMLElement {
  const control = select([['', label], ...choices], '', (value) => {
    control.value = ''
    if (value) choose(value)
  })
  return named(control, command, title)
}

function number(
  command: string,
  title: string,
  value: number,
  range: Steps,
  change: (value: number) => void,
): HTMLElement {
  const take = () => {
    const entered = numberIn(field)
    if (entered >= (range.min ?? -Infinity) && entered <= (range.max ?? Infinity)) change(entered)
  }
  const field = numberField({ value, onchange: take }, range)
  return named(field, command, title)
}
