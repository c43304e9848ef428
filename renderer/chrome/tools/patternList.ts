/** The list of hatch patterns in the tool panel: those built in, then those loaded from files. */
import { loadedPatterns, PATTERN_NAMES } from '../../../src/core/geometry/hatch/hatchPatterns.ts'
import type { ObjectDefaults } from '../../app/objectDefaults.ts'
import { el } from '../../dialogs/kit.ts'

const USUAL = 'ANSI31'

export function makePatternList(defaults: ObjectDefaults): HTMLSelectElement {
  const list = el('select', {
    title: 'Hatch pattern',
    onchange: () => {
      defaults.hatchPattern = list.value
    },
  })
  fillPatternList(list, defaults)
  return list
}

/** New hatches go back to the usual pattern when theirs is gone. */
export function fillPatternList(list: HTMLSelectElement, defaults: ObjectDefaults): void {
  const loaded = loadedPatterns().map(({ name }) => name)
  const builtIn = PATTERN_NAMES.filter((name) => !loaded.includes(name))
  const options = (names: readonly string[]) =>
    names.map((name) => el('option', { value: name, text: name }))
  list.replaceChildren(...options(builtIn))
  if (loaded.length) list.append(el('optgroup', { label: 'Loaded' }, options(loaded)))
  if (![...builtIn, ...loaded].includes(defaults.hatchPattern)) defaults.hatchPattern = USUAL
  list.value = defaults.hatchPattern
}
