/** What is written onto a compare drawing: the numbered rectangles around its clusters, and its legend. */
import { longerSide } from '../../geometry/boxes.ts'
import { addEntity } from '../../model/document.ts'
import { makeLine, makeRect, makeText } from '../../model/entities.ts'
import type { Box, Document, Entity } from '../../model/types.ts'
import { clusterMark } from '../clusters.ts'
import { defaultTolerance } from '../features.ts'
import type { Cluster } from '../result.ts'
import { COMPARE_DOT, COMPARE_LAYERS, type Status } from './statusLayers.ts'

/** Texts of this height can be read on an A3 sheet. */
const sheetTextHeight = (extent: number, millimetre: number) => extent / 120 || 10 * millimetre

/** The rectangle and number of each cluster, which learns where its rectangle is. */
export function markEntities(clusters: Cluster[], extent: number, millimetre: number): Entity[] {
  const layer = COMPARE_LAYERS.marks.name
  return clusters.flatMap((cluster, i) => {
    const mark = clusterMark(cluster)
    cluster.mark = mark
    const side = longerSide(mark)
    const height = Math.max(0.03 * side, sheetTextHeight(extent, millimetre))
    return [
      makeRect(
        { x: mark.minx, y: mark.miny },
        { x: mark.maxx, y: mark.maxy },
        { layer, linetype: COMPARE_DOT, ltscale: side / 60 },
      ),
      makeText({ x: mark.minx, y: mark.maxy }, height, String(i + 1), { layer }),
    ]
  })
}

export const isMark = ({ layer }: Entity): boolean => layer === COMPARE_LAYERS.marks.name

/** Puts the marks of these clusters in place of those that are there. `extent` is the drawing's longer side. */
export function rebuildMarks(doc: Document, clusters: Cluster[], extent: number): void {
  const { entities } = doc
  const others = entities.filter((entity) => !isMark(entity))
  entities.length = 0
  for (const entity of others) entities.push(entity)
  for (const mark of markEntities(clusters, extent, defaultTolerance(doc.units))) {
    addEntity(doc, mark)
  }
}

export interface LegendTexts {
  nameA?: string
  nameB?: string
  date?: string
}

const LEGEND_ROWS: readonly (readonly [label: string, status: Status])[] = [
  ['Added (Rev B)', 'added'],
  ['Removed (Rev A)', 'removed'],
  ['Changed', 'changed'],
  ['Property only', 'props'],
  ['Unchanged', 'same'],
]

/** Stands below the lower left corner of what is drawn. */
export function legendEntities(
  drawn: Box | null,
  extent: number,
  millimetre: number,
  { nameA = '', nameB = '', date = '' }: LegendTexts,
): Entity[] {
  const { name: layer } = COMPARE_LAYERS.legend
  const h = sheetTextHeight(extent, millimetre)
  const x = drawn?.minx ?? 0
  const top = (drawn?.miny ?? 0) - 2 * h
  const step = 1.8 * h
  const rows = LEGEND_ROWS.flatMap(([label, status], i) => {
    const y = top - i * step
    const { color, linetype = 'CONTINUOUS', lineweight } = COMPARE_LAYERS[status]
    const look = { layer, color, linetype, lineweight }
    return [
      makeLine({ x, y }, { x: x + 12 * h, y }, look),
      makeText({ x: x + 14 * h, y: y - h / 2 }, h, label, { layer }),
    ]
  })
  const names = `A: ${nameA}   B: ${nameB}   ${date}`
  const below = { x, y: top - LEGEND_ROWS.length * step - h / 2 }
  return [...rows, makeText(below, h, names, { layer })]
}
