/**
 * The layer list of the Quick Access row. It shows the layer of the selected objects, or the current one;
 * picking a layer moves the objects there, or makes it current.
 */
import type { Entity, Layer } from '../../src/core/model/types.ts'
import type { AppHost } from '../app/host.ts'
import { el } from '../dialogs/kit.ts'
import {
  applyProps,
  layerCss,
  layerMatches,
  layerOps,
  sortedLayers,
} from '../dialogs/properties.ts'
import { FLAGS, flagButton, flagIcon } from './layerFlags.ts'
import { RowWindow } from './rowWindow.ts'

const ROW_H = 22
const LIST_WIDTH = 300

export class LayerCombo {
  /** To be placed in the row. */
  readonly el: HTMLElement
  /** The row that the keyboard is on. */
  private active = 0
  /** The layer that the head names; null when the objects lie on several. */
  private shown: string | null = null
  /** What the head shows: it is built again only for something else. */
  private headState = ''
  /** Ends what the open list listens to; null while it is closed. */
  private watching: AbortController | null = null

  private readonly app: AppHost
  private readonly head = el('button', {
    type: 'button',
    class: 'head',
    'aria-haspopup': 'listbox',
    'aria-expanded': 'false',
    onclick: () => (this.watching ? this.close() : this.open()),
    onkeydown: (event: KeyboardEvent) => {
      if (this.watching || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return
      event.preventDefault()
      event.stopPropagation()
      this.open()
    },
  })
  private readonly filter = el('input', {
    type: 'text',
    placeholder: 'Filter layers',
    'aria-label': 'Filter layers by name',
    oninput: () => {
      this.build(this.shown)
      this.box.scrollTop = 0
    },
    onkeydown: (event: KeyboardEvent) => this.filterKey(event),
  })
  private readonly box = el('div', {
    class: 'layer-options',
    role: 'listbox',
    'aria-label': 'Layers',
  })
  private readonly list = el(
    'div',
    {
      class: 'layer-pop pop-up',
      style: `width: ${LIST_WIDTH}px`,
      // Typing goes on after a click on a switch or a name.
      onmousedown: (event: Event) => event.target !== this.filter && event.preventDefault(),
    },
    this.filter,
    this.box,
  )
  private readonly rows = new RowWindow<Layer>(this.box, {
    height: ROW_H,
    build: (layer, index) => this.optionRow(layer, index),
    stateOf: (layer, index) =>
      JSON.stringify([layer, layer.name === this.shown, index === this.active]),
  })

  constructor(app: AppHost) {
    this.app = app
    this.el = el('div', { class: 'layer-combo' }, this.head)
  }

  /** `selected` saves looking the objects up again. */
  refresh(selected: readonly Entity[] = this.app.vp.selectedEntities()): void {
    this.showHead(selected)
    if (this.watching) this.build(this.rows.items[this.active]?.name ?? this.shown)
  }

  close(): void {
    this.watching?.abort()
    this.watching = null
    this.list.remove()
    this.head.ariaExpanded = 'false'
  }

  private open(): void {
    if (this.watching) return
    this.watching = new AbortController()
    const { head, filter, box, list } = this
    const { signal } = this.watching
    filter.value = ''
    const { left, bottom } = head.getBoundingClientRect()
    list.style.left = `${Math.max(4, Math.min(left, innerWidth - LIST_WIDTH - 20))}px`
    list.style.top = `${bottom + 2}px`
    const height = Math.min(18 * ROW_H, innerHeight - bottom - 60)
    box.style.maxHeight = `${Math.max(4 * ROW_H, height)}px`
    head.ariaExpanded = 'true'
    document.body.append(list)
    this.build(this.shown)
    box.scrollTop = this.active * ROW_H - box.clientHeight / 2
    filter.focus()
    const pressed = ({ target }: Event) => {
      if (!list.contains(target as Node) && !head.contains(target as Node)) this.close()
    }
    addEventListener('pointerdown', pressed, { capture: true, signal })
    addEventListener('blur', () => this.close(), { signal })
  }

  private shownLayer(entities: readonly Entity[]): string | null {
    if (!entities.length) return this.app.state.layer
    const [{ layer }] = entities
    return entities.every((entity) => entity.layer === layer) ? layer : null
  }

  private showHead(selected: readonly Entity[]): void {
    const { head } = this
    const shown = this.shownLayer(selected)
    this.shown = shown
    const layer = shown === null ? undefined : this.app.fileDoc.layers.get(shown)
    const text = shown ?? '(varies)'
    // Asked after every change of the drawing, most of which change nothing here.
    const state = JSON.stringify([layer, text, selected.length > 0])
    if (state === this.headState) return
    this.headState = state
    head.replaceChildren(
      ...(layer ? FLAGS.map((flag) => flagIcon(flag, layer)) : []),
      el('span', {
        class: 'swatch',
        style: layer ? `--swatch: ${layerCss(layer)}` : 'visibility: hidden',
      }),
      el('span', { class: 'name', text }),
      el('span', { class: 'arrow', 'aria-hidden': 'true' }),
    )
    head.title = selected.length
      ? `Layer of the selected objects: ${text}\nPick a layer to move them to it`
      : `Current layer: ${text}\nPick a layer to make it current`
  }

  private optionRow(layer: Layer, index: number): HTMLElement {
    const { name } = layer
    const isActive = index === this.active
    const isCurrent = name === this.shown
    return el(
      'div',
      {
        class: ['row', isActive && 'active', isCurrent && 'is-current'].filter(Boolean).join(' '),
        role: 'option',
        'aria-selected': String(isActive),
        onclick: ({ target }: Event) => {
          if (!(target as Element).closest('button')) this.pick(name)
        },
      },
      FLAGS.map((flag) => flagButton(this.app, flag, layer)),
      el('span', { class: 'swatch', style: `--swatch: ${layerCss(layer)}` }),
      el('span', { class: 'name', text: name, title: name }),
    )
  }

  /** Lists the layers that match the filter, with this one active when it is among them. */
  private build(name: string | null): void {
    const wanted = this.filter.value.trim()
    const layers = sortedLayers(this.app.fileDoc)
    const listed = wanted ? layers.filter((layer) => layerMatches(layer, wanted)) : layers
    this.active = Math.max(
      0,
      listed.findIndex((layer) => layer.name === name),
    )
    this.show(listed)
  }

  private show(layers: readonly Layer[]): void {
    this.rows.show(layers, `No layer matches "${this.filter.value.trim()}".`)
  }

  private pick(name: string): void {
    const { app } = this
    this.close()
    this.head.focus()
    if (app.vp.selection.size) applyProps(app, { layer: name })
    else layerOps.makeCurrent(app, name)
  }

  private move(by: number): void {
    const { rows } = this
    this.active = Math.min(Math.max(this.active + by, 0), Math.max(0, rows.items.length - 1))
    this.show(rows.items)
    rows.reveal(this.active)
  }

  private filterKey(event: KeyboardEvent): void {
    event.stopPropagation()
    if (event.isComposing) return
    const { rows } = this
    const keys: Record<string, () => void> = {
      ArrowDown: () => this.move(1),
      ArrowUp: () => this.move(-1),
      PageDown: () => this.move(rows.page),
      PageUp: () => this.move(-rows.page),
      Enter: () => {
        const layer = rows.items[this.active]
        if (layer) this.pick(layer.name)
      },
      Escape: () => {
        this.close()
        this.head.focus()
      },
    }
    if (!Object.hasOwn(keys, event.key)) return
    event.preventDefault()
    keys[event.key]()
  }
}
