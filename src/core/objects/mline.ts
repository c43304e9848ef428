/**
 * Multilines: parallel lines along a path. Each vertex says where every line runs; colours, linetypes
 * and end caps come from the multiline style that the entity names by its handle.
 */
import { decodeU } from '../dxf/escapes.ts'
import { elementCount, type MLineFields } from '../geometry/parts/mlines.ts'
import { decimalOf, integerOf } from '../model/pairValues.ts'
import type { MLineStyle, MLineVertex, Pair, RawPair } from '../model/types.ts'

/** The groups that say where the object hangs in its file. */
const HANDLES: ReadonlySet<number> = new Set([5, 102, 330, 360])

/** Reads an MLINESTYLE object; its groups are kept whole, since the style is written back as read. */
export function mlineStyleFromTags(tags: readonly RawPair[]): MLineStyle {
  const style: MLineStyle = {
    name: 'Standard',
    flags: 0,
    elements: [],
    tags: tags.filter(([code]) => !HANDLES.has(code)),
  }
  let inElements = false
  for (const [code, value] of tags) {
    const element = style.elements.at(-1)
    if (code === 2) style.name = decodeU(value)
    else if (code === 70) style.flags = integerOf(value, 0)
    else if (code === 71) inElements = true
    else if (!inElements) continue
    else if (code === 49) {
      style.elements.push({ offset: decimalOf(value, 0), color: 256, linetype: 'BYLAYER' })
    } else if (code === 62 && element) element.color = integerOf(value, 256)
    else if (code === 6 && element) element.linetype = decodeU(value)
  }
  return style
}

/** A style whose lines look like the multiline itself. */
function plainMlineStyle(name: string, offsets: readonly number[]): MLineStyle {
  return mlineStyleFromTags([
    [100, 'AcDbMlineStyle'],
    [2, name],
    [70, '0'],
    [3, ''],
    [62, '256'],
    [51, '90'],
    [52, '90'],
    [71, String(offsets.length)],
    ...offsets.flatMap((offset): RawPair[] => [
      [49, String(offset)],
      [62, '256'],
      [6, 'BYLAYER'],
    ]),
  ])
}

export const STANDARD_MLINE: MLineStyle = plainMlineStyle('Standard', [0.5, -0.5])

/** The justification in which the path of a multiline is where its style counts from. */
const ZERO = 1

/** How much a multiline tells of its style: nothing without a scale, and how far apart its lines are in any case. */
export function saysOfStyle({ scale, just }: MLineFields): number {
  if (!scale) return 0
  return just === ZERO ? 2 : 1
}

/** The style that a multiline must have been drawn in. */
export function mlineStyleLike({ styleName, scale, verts }: MLineFields): MLineStyle {
  const [{ dir, miter, params }] = verts
  // In the corner where a closed one begins, its lines are further apart than beside it.
  const across = dir.x * miter.y - dir.y * miter.x || 1
  return plainMlineStyle(
    styleName,
    params.map(([offset = 0]) => (offset * across) / (scale || 1)),
  )
}

/** Reads an MLINE record; null when it has no vertex. */
export function mlineFromTags(tags: readonly RawPair[]): MLineFields | null {
  const fields: MLineFields = {
    styleH: '',
    styleName: 'Standard',
    scale: 1,
    just: 0,
    flags: 1,
    start: { x: 0, y: 0 },
    verts: [],
  }
  let vertex: MLineVertex | null = null
  let list: number[] = []
  let wanted = 0
  let feeding = 0
  for (const [code, value] of tags) {
    switch (code) {
      case 340:
        fields.styleH = value
        break
      case 2:
        fields.styleName = decodeU(value)
        break
      case 40:
        fields.scale = decimalOf(value, 1)
        break
      case 70:
        fields.just = integerOf(value, 0)
        break
      case 71:
        fields.flags = integerOf(value, 1)
        break
      case 10:
        fields.start.x = decimalOf(value, 0)
        break
      case 20:
        fields.start.y = decimalOf(value, 0)
        break
      case 11:
        vertex = {
          p: { x: decimalOf(value, 0), y: 0 },
          dir: { x: 1, y: 0 },
          miter: { x: 0, y: 1 },
          params: [],
          fills: [],
        }
        fields.verts.push(vertex)
        break
      case 21:
        if (vertex) vertex.p.y = decimalOf(value, 0)
        break
      case 12:
        if (vertex) vertex.dir.x = decimalOf(value, 0)
        break
      case 22:
        if (vertex) vertex.dir.y = decimalOf(value, 0)
        break
      case 13:
        if (vertex) vertex.miter.x = decimalOf(value, 0)
        break
      case 23:
        if (vertex) vertex.miter.y = decimalOf(value, 0)
        break
      case 74:
      case 75:
        if (!vertex) break
        list = []
        if (code === 74) vertex.params.push(list)
        else vertex.fills.push(list)
        wanted = integerOf(value, 0)
        feeding = code === 74 ? 41 : 42
        break
      case 41:
      case 42:
        if (code === feeding && wanted > 0) {
          list.push(decimalOf(value, 0))
          wanted--
        }
        break
    }
  }
  return fields.verts.length ? fields : null
}

/** The body of an MLINE record, naming the given style. */
export function mlineTags(mline: MLineFields, styleH: string, styleName: string): Pair[] {
  const { start, verts } = mline
  const pairs: Pair[] = [
    [100, 'AcDbMline'],
    [2, styleName],
    [340, styleH],
    [40, mline.scale ?? 1],
    [70, mline.just ?? 0],
    [71, mline.flags ?? 1],
    [72, verts.length],
    [73, elementCount(mline)],
    [10, start.x],
    [20, start.y],
    [30, 0],
    [210, 0],
    [220, 0],
    [230, 1],
  ]
  for (const vertex of verts) {
    for (const [code, { x, y }] of [
      [11, vertex.p],
      [12, vertex.dir],
      [13, vertex.miter],
    ] as const) {
      pairs.push([code, x], [code + 10, y], [code + 20, 0])
    }
    vertex.params.forEach((params, el) => {
      const fills = vertex.fills[el] ?? []
      pairs.push([74, params.length])
      for (const value of params) pairs.push([41, value])
      pairs.push([75, fills.length])
      for (const value of fills) pairs.push([42, value])
    })
  }
  return pairs
}
