/** What the Layers panel, the Properties panel and the layer list share: choices, colours and operations. */
import {
  type EntityProps,
  propertiesAhead,
  setEntityProps,
} from '../../src/core/edit/editCommands.ts'
import { setLayerProps } from '../../src/core/layers/editing.ts'
import { aciToRgb, shownColor } from '../../src/core/model/colors.ts'
import { nameKey } from '../../src/core/model/names.ts'
import type { Document, Entity, Layer } from '../../src/core/model/types.ts'
import { LONG } from '../../src/core/scene/rebuilding.ts'
import { entitiesLeft } from '../../src/core/scene/scene.ts'
import type { AppHost } from '../app/host.ts'

export const ACI_CHOICES = [
  [256, 'ByLayer'],
  [1, '1 Red'],
  [2, '2 Yellow'],
  [3, '3 Green'],
  [4, '4 Cyan'],
  [5, '5 Blue'],
  [6, '6 Magenta'],
  [7, '7 White/Black'],
  [8, '8 Grey'],
  [9, '9 Light grey'],
] as const

export const LW_CHOICES = [
  [-1, 'ByLayer'],
  [-3, 'Default'],
  [0.13, '0.13 mm'],
  [0.18, '0.18 mm'],
  [0.25, '0.25 mm'],
  [0.35, '0.35 mm'],
  [0.5, '0.50 mm'],
  [0.7, '0.70 mm'],
  [1, '1.00 mm'],
  [1.4, '1.40 mm'],
  [2, '2.00 mm'],
] as const

/** The swatch colour of an index. Index 7 turns black or white with the background, so it shows as grey. */
export function cssOfAci(code: number): string {
  return code === 7 || code === 256 ? '#dddddd' : `rgb(${aciToRgb(code).join(', ')})`
}

/** A layer that is off may carry its colour index negated. */
export function layerCss(layer: Pick<Layer, 'color'>): string {
  const color = shownColor(layer.color) ?? 7
  if (typeof color === 'number') return cssOfAci(Math.abs(color))
  return `rgb(${color.r}, ${color.g}, ${color.b})`
}

const byName = new Intl.Collator(undefined, { numeric: true })

/** The names of each layer table in order, which seldom change. */
const sorted = new WeakMap<Document['layers'], readonly string[]>()

/** The layers by name, with "A9" before "A10". */
export function sortedLayers({ layers }: Pick<Document, 'layers'>): Layer[] {
  let names = sorted.get(layers)
  if (names?.length !== layers.size || !names.every((name) => layers.has(name))) {
    names = [...layers.keys()].sort(byName.compare)
    sorted.set(layers, names)
  }
  return names.map((name) => layers.get(name) as Layer)
}

export function layerMatches(layer: Pick<Layer, 'name'>, filter: string): boolean {
  return nameKey(layer.name).includes(nameKey(filter))
}

/** Being off, frozen and locked are independent: each of these changes only its own. */
export const layerOps = {
  makeCurrent(app: AppHost, name: string): void {
    app.state.layer = name
    app.refreshPanels()
  },
  toggleOn(app: AppHost, layer: Layer): void {
    setLayerProps(app.session, layer.name, { visible: layer.visible === false })
  },
  toggleFreeze(app: AppHost, layer: Layer): void {
    setLayerProps(app.session, layer.name, { frozen: !layer.frozen })
  },
  toggleLock(app: AppHost, layer: Layer): void {
    setLayerProps(app.session, layer.name, { locked: !layer.locked })
  },
}

/** Changes what is selected, or what new objects will be drawn with when nothing is. */
export function applyProps(app: AppHost, props: EntityProps): void {
  const { session, longEdits } = app
  const ids = [...app.vp.selection]
  const edit = (changed?: Entity[]) => {
    setEntityProps(session, ids, props, changed)
    if (props.layer !== undefined) tellIfUnseen(app, ids, props.layer)
  }
  const refresh = () => app.refreshPanels()
  if (ids.length > LONG) {
    const ahead = () => propertiesAhead(session.doc, ids, props)
    longEdits.run('Changing properties', ahead, edit, refresh)
  } else if (ids.length) edit()
  else {
    Object.assign(app.state, props)
    refresh()
  }
}

/** Whoever sees something vanish looks for it. */
function tellIfUnseen({ vp, toast }: AppHost, ids: readonly number[], layer: string): void {
  if (entitiesLeft(vp.entities, ids).every((entity) => vp.sees(entity))) return
  toast(`The layer ${layer} is hidden: what was moved there won't show.`)
}
