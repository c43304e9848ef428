/** The changes of a compare as a table for a review sheet, numbered like the rectangles on the drawing. */
import type { Document, Entity, Point } from '../model/types.ts'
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
      const before = member.a && centreOf(member.a, a)
      const after = member.b && centreOf(member.b, b)
      const centre = member.b ? after : before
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

function centreOf(e: Entity, doc: Document): Point | null {
  const box = drawnBox(e, doc)
  return box && { x: (box.minx + box.maxx) / 2, y: (box.miny + box.maxy) / 2 }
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
  before: Point | null,
  after: Point | null,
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
    const dx = rounded(after.x - before.x)
    const dy = rounded(after.y - before.y)
    if (dx || dy) parts.push(`moved ${dx}, ${dy}`)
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
