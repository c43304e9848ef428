/** The list of a drawing's layer states, one of them selected: by a click, or with the arrow keys. */
import {
  hasReferredLayers,
  listLayerStates,
  stateMatches,
} from '../../../src/core/model/layerStates.ts'
import type { Document, LayerState } from '../../../src/core/model/types.ts'
import { el } from '../kit.ts'

/**
 * Shows the layer states of a drawing as a listbox and remembers the selected one by name. Clicks
 * and keys end in `select`, which stores the name and has `mark` bring the rows in line with it.
 * The owner may also set `selected` itself and then call `show`, which reads the states anew and
 * falls back to the first when that name is gone. A double click on a row calls the function given
 * to the constructor.
 */
export class LayerStateList {
  readonly element: HTMLElement
  /** The name of the state that the buttons work on. */
  selected: string | null = null
  /**
   * As last shown, in the order of the rows; the arrow keys step through it.
   */
  private states: readonly LayerState[] = []

  constructor(restore: () => void) {
    this.element = el('div', {
      class: 'layer-states',
      role: 'listbox',
      'aria-label': 'Layer states',
      tabindex: 0,
      onkeydown: (event: KeyboardEvent) => this.key(event),
      // A click beside the rows gives undefined here, which `select` ignores.
      onclick: ({ target }: MouseEvent) => this.select(rowOf(target)?.dataset.state),
      // The clicks that make up a double click have selected the row by now, so the restore finds
      // it.
      ondblclick: ({ target }: MouseEvent) => rowOf(target) && restore(),
    })
  }

  show(doc: Document): void {
    this.states = listLayerStates(doc)
    if (!this.states.some(({ name }) => name === this.selected)) {
      this.selected = this.states[0]?.name ?? null
    }
    const matches = hasReferredLayers(doc)
      ? 'Matches the current layers, apart from those of external references'
      : 'Matches the current layers'
    const rows = this.states.map((state, index) =>
      el(
        'div',
        {
          id: `layer-state-${index}`,
          class: 'row',
          role: 'option',
          title: 'Double-click to restore',
          'data-state': state.name,
        },
        el('span', { class: 'name', text: state.name }),
        el('span', { class: 'description', text: state.description }),
        stateMatches(doc, state) && el('span', { class: 'match', text: '✓', title: matches }),
      ),
    )
    const none = el('p', { class: 'note', text: 'No layer states saved in this drawing.' })
    this.element.replaceChildren(...(rows.length ? rows : [none]))
    this.mark()
  }

  private select(name: string | undefined): void {
    if (name === undefined) return
    this.selected = name
    this.mark()
  }

  private mark(): void {
    // Taken off first, so that it doesn't go on naming a row that is gone when none is selected.
    this.element.removeAttribute('aria-activedescendant')
    for (const row of this.element.querySelectorAll<HTMLElement>('.row')) {
      const isSelected = row.dataset.state === this.selected
      row.ariaSelected = String(isSelected)
      if (!isSelected) continue
      this.element.setAttribute('aria-activedescendant', row.id)
      row.scrollIntoView({ block: 'nearest' })
    }
  }

  private key(event: KeyboardEvent): void {
    const at = this.states.findIndex(({ name }) => name === this.selected)
    const last = this.states.length - 1
    // Held within the list: with three states and the last selected, ArrowDown gives min(3, 2) =
    // 2. In an empty list, `at` and `last` are -1, and the index finds no state, so nothing is
    // selected.
    const steps: Record<string, number> = {
      ArrowDown: Math.min(at + 1, last),
      ArrowUp: Math.max(at - 1, 0),
      Home: 0,
      End: last,
    }
    // Other keys leave before `preventDefault`, so Tab and Enter keep their usual effect.
    if (!Object.hasOwn(steps, event.key)) return
    event.preventDefault()
    this.select(this.states[steps[event.key]]?.name)
  }
}

/**
 * The target may be a span inside the row, hence the search upwards.
 */
const rowOf = (target: EventTarget | null) =>
  (target as HTMLElement | null)?.closest<HTMLElement>('.row') ?? null
