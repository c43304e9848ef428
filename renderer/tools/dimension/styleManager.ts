/** The manager of dimension styles: which there are, which is current, new ones and changes. */
import {
  dimStyleNames,
  dimVarsOf,
  setCurrentDimStyle,
} from '../../../src/core/dimension/current.ts'
import { fixedTextHeight } from '../../../src/core/dimension/drawnStyle.ts'
import { textOf } from '../../../src/core/dimension/variables.ts'
import { setDimStyle } from '../../../src/core/edit/editCommands.ts'
import { resolveDimStyle } from '../../../src/core/model/dimensionStyles.ts'
import {
  FORBIDDEN_CHARACTERS,
  hasForbiddenCharacter,
  isSameName,
} from '../../../src/core/model/names.ts'
import type { DimensionStyle, Document } from '../../../src/core/model/types.ts'
import type { AppHost } from '../../app/host.ts'
import { el, modal, promptDialog, toast } from '../../dialogs/kit.ts'
import { fmt } from '../labels.ts'
import { editStyleDialog } from './styleDialog.ts'

const LEAST_ROWS = 4
const MOST_ROWS = 8

/** Shows the styles of the drawing in front until the user closes it; answers the current style. */
export async function dimStyleManager(h: AppHost): Promise<string> {
  const { doc, session } = h
  let chosen = dimVarsOf(doc).style
  for (;;) {
    const names = dimStyleNames(doc)
    const current = dimVarsOf(doc).style
    const list = styleList(names, current, chosen)
    const action = await modal<'current' | 'new' | 'modify' | null>(
      'Dimension Style Manager',
      [el('p', { text: `Current dimension style: ${current}` }), list],
      [
        { label: 'Set current', value: 'current', primary: true },
        { label: 'New…', value: 'new' },
        { label: 'Modify…', value: 'modify' },
        { label: 'Close', value: null },
      ],
    )
    if (!action) break
    chosen = list.value || current
    if (action === 'current') {
      setCurrentDimStyle(doc, chosen)
      continue
    }
    const base = resolveDimStyle(doc, chosen)
    const name = action === 'new' ? await askNewName(base.name, names) : base.name
    if (!name) continue
    const title = action === 'new' ? 'New dimension style' : 'Modify dimension style'
    const style = await editStyleDialog(`${title}: ${name}`, base, noteOnHeight(doc, base))
    if (!style) continue
    const notes = setDimStyle(session, name, style)
    if (notes.length) toast(notes.join(' '), 6000)
    chosen = name
  }
  return dimVarsOf(doc).style
}

/** Why the text height of a dimension style does nothing; null when it does. */
function noteOnHeight(doc: Document, style: DimensionStyle): string | null {
  const height = fixedTextHeight(doc, style)
  if (!height) return null
  const name = textOf(style, 'DIMTXSTY') || 'Standard'
  return `Text height has no effect: the text style "${name}" has its own, ${fmt(height)}.`
}

function styleList(names: readonly string[], current: string, chosen: string): HTMLSelectElement {
  const list = el(
    'select',
    {
      class: 'wide',
      size: Math.min(MOST_ROWS, Math.max(LEAST_ROWS, names.length)),
      'aria-label': 'Dimension styles',
    },
    names.map((name) =>
      // Plain spaces in a row would show as one.
      el('option', {
        value: name,
        text: isSameName(name, current) ? `${name}\u00a0 (current)` : name,
      }),
    ),
  )
  const named = (wanted: string) => names.find((name) => isSameName(name, wanted))
  list.value = named(chosen) ?? named(current) ?? ''
  return list
}

/** Null when cancelled or refused, which the user is told. */
async function askNewName(base: string, names: readonly string[]): Promise<string | null> {
  const typed = await promptDialog(`New dimension style (copy of ${base})`, `Copy of ${base}`)
  const name = typed?.trim()
  if (!name) return null
  if (names.some((known) => isSameName(known, name))) {
    toast(`A dimension style named "${name}" already exists.`)
  } else if (hasForbiddenCharacter(name)) {
    toast(`A dimension style name cannot contain ${FORBIDDEN_CHARACTERS}`)
  } else return name
  return null
}
