/** The changes of a compare as a table for a review sheet, numbered like the rectangles on the drawing. */
import type { Box, Document, Entity, Point } from '../model/types.ts'
import { drawnBox } from '../scene/textItems.ts'
import { csvText } from '../tables/csv.ts'
import type { ClusterMember, CompareResult } from './result.ts'

const CHANGE_LIST_HEADER = ['Group', 'Change', 'Layer', 'Object type', 'X', 'Y', 'Details'] as const

export type ChangeRow = [
  group: number,
  change: ClusterMember['k'],
  layer: string,
  type: string,
  x: number | '',
  y: number | '',
  details: string,
]

export function compareChangeRows(
  a: Document,
  b: Document,
  { clusters, clips }: Pick<CompareResult, 'clusters' | 'clips'>,
): ChangeRow[] {
  return clusters.flatMap(({ members }, i) =>
    members.flatMap((member): ChangeRow[] => {
      const shown = member.b ?? member.a
      if (!shown) return []
      const before = member.a && drawnBox(member.a, a)
      const after = member.b && drawnBox(member.b, b)
      const box = member.b ? after : before
      const centre = box && centreOf(box)
      const what = clips.has(shown) ? 'block clip' : ''
      const details = member.pair
        ? changeDetails(member, before, after, what)
        : what || nameOf(shown)
      return [
        [
          i + 1,
          member.k,
          shown.layer || '',
          shown.type,
          centre ? rounded(centre.x) : '',
          centre ? rounded(centre.y) : '',
          details,
        ],
      ]
    }),
  )
}

const centreOf = ({ minx, miny, maxx, maxy }: Box): Point => ({
  x: (minx + maxx) / 2,
  y: (miny + maxy) / 2,
})

const sizeOf = ({ minx, miny, maxx, maxy }: Box): Point => ({ x: maxx - minx, y: maxy - miny })

const isText = (e: Entity) => e.type === 'TEXT' || e.type === 'MTEXT'

/** How far an object was moved. The middle of one that grew, or has other words, lies elsewhere without that. */
function moveOf(a: Entity, b: Entity, before: Box, after: Box): Point {
  const between = (p: Point, q: Point) => ({ x: rounded(q.x - p.x), y: rounded(q.y - p.y) })
  if (isText(a) && isText(b)) return between(a.p, b.p)
  const growth = between(sizeOf(before), sizeOf(after))
  return growth.x || growth.y ? { x: 0, y: 0 } : between(centreOf(before), centreOf(after))
}

/** To 3 decimals, halves away from zero. */
function rounded(value: number): number {
  return (Math.sign(value) * Math.round(Math.abs(value) * 1000)) / 1000 + 0
}

const textOf = (e: Entity) => (e.type === 'TEXT' || e.type === 'MTEXT' ? e.text : null)
const blockOf = (e: Entity) => (e.type === 'INSERT' ? e.block : null)

function nameOf(e: Entity): string {
  const text = textOf(e)
  if (text !== null) return `text "${text}"`
  const block = blockOf(e)
  return block ? `block ${block}` : ''
}

function changeDetails(
  { a, b, pair }: ClusterMember,
  before: Box | null,
  after: Box | null,
  what: string,
): string {
  if (!a || !b) return ''
  const parts = what ? [what] : []
  const isOfProperties = pair?.why === 'props'
  if (isOfProperties) parts.push(`properties: ${pair.props?.join(', ') ?? ''}`)
  if (pair?.why === 'layer hidden') parts.push('layer hidden on one side')
  if (pair?.why === 'moved with group') parts.push('moved with its group')
  const [textA, textB] = [textOf(a), textOf(b)]
  if (textA !== null && textB !== null && textA !== textB) {
    parts.push(`text "${textA}" → "${textB}"`)
  }
  const [blockA, blockB] = [blockOf(a), blockOf(b)]
  if (blockA !== null && blockB !== null && blockA !== blockB) {
    parts.push(`block ${blockA} → ${blockB}`)
  }
  if (isOfProperties) return parts.join('; ')
  if (before && after) {
    const { x, y } = moveOf(a, b, before, after)
    if (x || y) parts.push(`moved ${x}, ${y}`)
    else if (!parts.length) parts.push('shape changed')
  }
  if (a.layer !== b.layer) parts.push(`layer ${a.layer} → ${b.layer}`)
  return parts.join('; ')
}

/** For the clipboard: a spreadsheet takes it apart into cells. */
export function compareChangeTsv(rows: readonly ChangeRow[]): string {
  return [CHANGE_LIST_HEADER, ...rows]
    .map((row) => `${row.map((cell) => String(cell).replace(/[\t\r\n]+/g, ' ')).join('\t')}\n`)
    .join('')
}

export function compareChangeCsv(rows: readonly ChangeRow[]): string {
  return csvText(CHANGE_LIST_HEADER, rows)
}

export function compareChangeFileName(nameA: string, nameB: string): string {
  return `${fileSafe(nameA)}-vs-${fileSafe(nameB)}-changes.csv`
}

function fileSafe(name: string): string {
  const safe = name
    .replace(/^.*[/\\]/s, '')
    .replace(/\.[^.]*$/s, '')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what file names can't hold
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_')
    .replace(/[. ]+$/, '')
  return safe || 'drawing'
}
