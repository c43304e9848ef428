/** The changes of a compare as a table for a review sheet, numbered like the rectangles on the drawing. */
import type { Document, Entity, Point } from '../model/types.ts'
import { drawnBox } from '../scene/textItems.ts'
import { csvText } from '../tables/csv.ts'
import { type ChangedPair, feature, within, withStandardOf } from './features.ts'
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
  { clusters, clips, tol }: Pick<CompareResult, 'clusters' | 'clips' | 'tol'>,
): ChangeRow[] {
  const compared = withStandardOf(b, a)
  return clusters.flatMap(({ members }, i) =>
    members.flatMap((member): ChangeRow[] => {
      const shown = member.b ?? member.a
      if (!shown) return []
      const box = drawnBox(shown, member.b ? b : a)
      const what = clips.has(shown) ? 'block clip' : ''
      // What has no end has no place that it was moved from.
      const move = box && member.pair ? moveOf(member.pair, compared, b, tol) : null
      return [
        [
          i + 1,
          member.k,
          shown.layer || '',
          shown.type,
          box ? rounded((box.minx + box.maxx) / 2) : '',
          box ? rounded((box.miny + box.maxy) / 2) : '',
          member.pair ? changeDetails(member.pair, move, what) : what || nameOf(shown),
        ],
      ]
    }),
  )
}

/** How far an object was moved; not at all when it got another shape, which only lies elsewhere for it. */
function moveOf({ a, b }: ChangedPair, docA: Document, docB: Document, tol: number): Point {
  const between = (p: Point, q: Point) => ({ x: rounded(q.x - p.x), y: rounded(q.y - p.y) })
  // Other words, or another block, stand where the former did.
  const isReplaced = contentOf(a) !== contentOf(b)
  if (isReplaced && 'p' in a && 'p' in b && a.p && b.p) return between(a.p, b.p)
  const [f, g] = [feature(a, docA), feature(b, docB)]
  const isMoved = f.s === g.s && within(f, g, tol, g.ax - f.ax, g.ay - f.ay)
  return isMoved ? between({ x: f.ax, y: f.ay }, { x: g.ax, y: g.ay }) : { x: 0, y: 0 }
}

/** To 3 decimals, halves away from zero. */
function rounded(value: number): number {
  return (Math.sign(value) * Math.round(Math.abs(value) * 1000)) / 1000 + 0
}

const textOf = (e: Entity) => (e.type === 'TEXT' || e.type === 'MTEXT' ? e.text : null)
const blockOf = (e: Entity) => (e.type === 'INSERT' ? e.block : null)

const contentOf = (e: Entity) => textOf(e) ?? blockOf(e)

function nameOf(e: Entity): string {
  const text = textOf(e)
  if (text !== null) return `text "${text}"`
  const block = blockOf(e)
  return block ? `block ${block}` : ''
}

/** `move` is missing for what has no place. */
function changeDetails(
  { a, b, why, props }: ChangedPair,
  move: Point | null,
  what: string,
): string {
  const parts = what ? [what] : []
  const isOfProperties = why === 'props'
  if (isOfProperties) parts.push(`properties: ${props?.join(', ') ?? ''}`)
  if (why === 'layer hidden') parts.push('layer hidden on one side')
  if (why === 'moved with group') parts.push('moved with its group')
  const [textA, textB] = [textOf(a), textOf(b)]
  if (textA !== null && textB !== null && textA !== textB) {
    parts.push(`text "${textA}" → "${textB}"`)
  }
  const [blockA, blockB] = [blockOf(a), blockOf(b)]
  if (blockA !== null && blockB !== null && blockA !== blockB) {
    parts.push(`block ${blockA} → ${blockB}`)
  }
  if (isOfProperties) return parts.join('; ')
  if (move?.x || move?.y) parts.push(`moved ${move.x}, ${move.y}`)
  else if (move && !parts.length) parts.push('shape changed')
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
