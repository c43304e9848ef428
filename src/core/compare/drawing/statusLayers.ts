/** The layers of a compare drawing: one for each thing that can become of an object, and how the views show them. */
import { addLayer, addLinetype } from '../../model/document.ts'
import type { Document, Layer } from '../../model/types.ts'

export type Status =
  'same' | 'added' | 'removed' | 'changed' | 'changedA' | 'props' | 'marks' | 'legend'

type StatusLayer = Pick<Layer, 'name' | 'color'> & Partial<Pick<Layer, 'linetype' | 'lineweight'>>

export const COMPARE_DOT = 'COMPARE_DOT'

/** Linetypes and lineweights tell them apart on a print without colours, too. */
export const COMPARE_LAYERS: Readonly<Record<Status, StatusLayer>> = {
  same: { name: 'COMPARE-SAME', color: 8, lineweight: 0.13 },
  added: { name: 'COMPARE-ADDED', color: 3, lineweight: 0.5 },
  removed: {
    name: 'COMPARE-REMOVED',
    color: 1,
    linetype: 'COMPARE_DASH',
    lineweight: 0.35,
  },
  changed: {
    name: 'COMPARE-CHANGED',
    color: 40,
    linetype: 'COMPARE_DASHDOT',
    lineweight: 0.35,
  },
  changedA: {
    name: 'COMPARE-CHANGED-A',
    color: 40,
    linetype: 'COMPARE_DASHDOT',
    lineweight: 0.35,
  },
  props: {
    name: 'COMPARE-PROPS',
    color: 252,
    linetype: 'COMPARE_PROP_DOT',
    lineweight: 0.13,
  },
  marks: { name: 'COMPARE-MARKS', color: 6 },
  legend: { name: 'COMPARE-LEGEND', color: 7 },
}

/** The colour of each layer by view; null turns it off. */
const COMPARE_VIEWS = {
  differences: {
    same: 8,
    added: 3,
    removed: 1,
    changed: 40,
    changedA: 40,
    props: 252,
    marks: 6,
    legend: 7,
  },
  overlay: {
    same: 7,
    added: 3,
    removed: 1,
    changed: 3,
    changedA: 1,
    props: 252,
    marks: 6,
    legend: 7,
  },
  a: {
    same: 7,
    added: null,
    removed: 1,
    changed: null,
    changedA: 1,
    props: 1,
    marks: 6,
    legend: 7,
  },
  b: {
    same: 7,
    added: 3,
    removed: null,
    changed: 3,
    changedA: null,
    props: 3,
    marks: 6,
    legend: 7,
  },
} as const satisfies Record<string, Record<Status, number | null>>

export type CompareView = keyof typeof COMPARE_VIEWS

const STATUSES = Object.keys(COMPARE_LAYERS) as Status[]

export function addStatusLayers(doc: Document): void {
  for (const status of STATUSES) addLayer(doc, COMPARE_LAYERS[status])
}

/** The dashes for a drawing of this size; `millimetre` serves for one without any. */
export function addCompareLinetypes(doc: Document, extent: number, millimetre: number): void {
  const u = extent / 250 || millimetre
  const linetypes = [
    ['COMPARE_DASH', 'Compare removed __ __', [3 * u, -1.5 * u]],
    ['COMPARE_DASHDOT', 'Compare changed __ . __ .', [3 * u, -u, 0.4 * u, -u]],
    ['COMPARE_PROP_DOT', 'Compare property changes . . .', [0.5 * u, -0.8 * u]],
    [COMPARE_DOT, 'Compare marks . . .', [1, -1]],
  ] as const
  for (const [name, description, pattern] of linetypes) {
    addLinetype(doc, { name, description, pattern: [...pattern] })
  }
}

/** Colours and hides the layers of a compare drawing; whoever shows it rebuilds its scene. */
export function setCompareView(doc: Document, view: string): void {
  if (!Object.hasOwn(COMPARE_VIEWS, view)) throw new Error(`unknown compare view ${view}`)
  const colors = COMPARE_VIEWS[view as CompareView]
  for (const status of STATUSES) {
    const layer = doc.layers.get(COMPARE_LAYERS[status].name)
    const color = colors[status]
    if (!layer) continue
    layer.visible = color !== null
    if (color !== null) layer.color = color
  }
}
