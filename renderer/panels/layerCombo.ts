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

export interface LayerCombo {
  el: HTMLElement
  /** `selected` saves looking the objects up again. */
  refresh(selected?: readonly Entity[]): void
  close(): void
}

export function initLayerCombo(app: AppHost): LayerCombo {
  let active = 0
  /** The layer that the head names; null when the objects lie on several. */
  let shown: string | null = null
  let watching: AbortController | null = null

  const head = el('button', {
    type: 'button',
    class: 'head',
    'aria-haspopup': 'listbox',
    'aria-expanded': 'false',
    onclick: () => (watching ? close() : open()),
    onkeydown: (event: KeyboardEvent) => {
      if (watching || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return
      event.preventDefault()
      event.stopPropagation()
      open()
    },
  })
  const filter = el('input', {
    type: 'text',
    placeholder: 'Filter layers',
    'aria-label': 'Filter layers by name',
    oninput: () => {
      build(shown)
      box.scrollTop = 0
    },
    onkeydown: filterKey,
  })
  const box = el('div', { class: 'layer-options', role: 'listbox', 'aria-label': 'Layers' })
  const list = el(
    'div',
    {
      class: 'layer-pop pop-up',
      style: `width: ${LIST_WIDTH}px`,
      // Typing goes on after a click on a switch or a name.
      onmousedown: (event: Event) => event.target !== filter && event.preventDefault(),
    },
    filter,
    box,
  )
  const rows = new RowWindow<Layer>(box, {
    height: ROW_H,
    build: optionRow,
    stateOf: (layer, index) => JSON.stringify([layer, layer.name === shown, index === active]),
  })

  function shownLayer(entities: readonly Entity[]): string | null {
    if (!entities.length) return app.state.layer
    const [{ layer }] = entities
    return entities.every((entity) => entity.layer === layer) ? layer : null
  }

  let headState = ''
  function showHead(selected: readonly Entity[]): void {
    shown = shownLayer(selected)
    const layer = shown === null ? undefined : app.fileDoc.layers.get(shown)
    const text = shown ?? '(varies)'
    // Asked after every change of the drawing, most of which change nothing here.
    const state = JSON.stringify([layer, text, selected.length > 0])
    if (state === headState) return
    headState = state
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

  function optionRow(layer: Layer, index: number): HTMLElement {
    const { name } = layer
    const isCurrent = name === shown
    return el(
      'div',
      {
        class: ['row', index === active && 'active', isCurrent && 'is-current']
          .filter(Boolean)
          .join(' '),
        role: 'option',
        'aria-selected': String(index === active),
      },
      FLAGS.map((flag) => flagButton(app, flag, layer)),
      el('span', { class: 'swatch', style: `--swatch: ${layerCss(layer)}` }),
      el('span', { class: 'name', text: name, title: name, onclick: () => pick(name) }),
    )
  }

  /** Lists the layers that match the filter, with this one active when it is among them. */
  function build(name: string | null): void {
    const wanted = filter.value.trim()
    const layers = sortedLayers(app.fileDoc)
    const listed = wanted ? layers.filter((layer) => layerMatches(layer, wanted)) : layers
    active = Math.max(
      0,
      listed.findIndex((layer) => layer.name === name),
    )
    rows.show(listed, `No layer matches "${wanted}".`)
  }

  function open(): void {
    if (watching) return
    watching = new AbortController()
    const { signal } = watching
    filter.value = ''
    const { left, bottom } = head.getBoundingClientRect()
    list.style.left = `${Math.max(4, Math.min(left, innerWidth - LIST_WIDTH - 20))}px`
    list.style.top = `${bottom + 2}px`
    const height = Math.min(18 * ROW_H, innerHeight - bottom - 60)
    box.style.maxHeight = `${Math.max(4 * ROW_H, height)}px`
    head.ariaExpanded = 'true'
    document.body.append(list)
    build(shown)
    box.scrollTop = active * ROW_H - box.clientHeight / 2
    filter.focus()
    const pressed = ({ target }: Event) => {
      if (!list.contains(target as Node) && !head.contains(target as Node)) close()
    }
    addEventListener('pointerdown', pressed, { capture: true, signal })
    addEventListener('blur', close, { signal })
  }

  function close(): void {
    watching?.abort()
    watching = null
    list.remove()
    head.ariaExpanded = 'false'
  }

  function pick(name: string): void {
    close()
    head.focus()
    if (app.vp.selection.size) applyProps(app, { layer: name })
    else layerOps.makeCurrent(app, name)
  }

  function move(by: number): void {
    active = Math.min(Math.max(active + by, 0), Math.max(0, rows.items.length - 1))
    rows.show(rows.items, `No layer matches "${filter.value.trim()}".`)
    rows.reveal(active)
  }

  function filterKey(event: KeyboardEvent): void {
    event.stopPropagation()
    if (event.isComposing) return
    const keys: Record<string, () => void> = {
      ArrowDown: () => move(1),
      ArrowUp: () => move(-1),
      PageDown: () => move(rows.page),
      PageUp: () => move(-rows.page),
      Enter: () => {
        const layer = rows.items[active]
        if (layer) pick(layer.name)
      },
      Escape: () => {
        close()
        head.focus()
      },
    }
    if (!Object.hasOwn(keys, event.key)) return
    event.preventDefault()
    keys[event.key]()
  }

  return {
    el: el('div', { class: 'layer-combo' }, head),
    refresh(selected = app.vp.selectedEntities()) {
      showHead(selected)
      if (watching) build(rows.items[active]?.name ?? shown)
    },
    close,
  }
}
