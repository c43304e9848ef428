/** The markups as lists for people who follow a review outside the drawing: CSV, and a review sheet. */
import type { CellStyle } from '../tables/cellFormats.ts'
import { csvText } from '../tables/csv.ts'
import type { Cell, CellValue, TextRun, Worksheet } from '../tables/xlsx.ts'
import type { Markup } from './markups.ts'
import { type FollowUp, knownCode, MARKUP_CODES, MARKUP_STATUSES, todayUtc } from './metadata.ts'
import { latestRevLabel, revLabels } from './rounds.ts'

export function markupsCsv(list: readonly Markup[]): string {
  const header = ['No', 'Rev.', 'Comment', 'Author', 'Date', 'Status', 'Follow-ups']
  const rows = list.map(({ no, rev, comment, author, date, status, followUps }) => {
    const answers = followUps.map(answerText).join('\n')
    return [no, rev, comment, author, date, status, answers]
  })
  return csvText(header, rows)
}

const answerText = ({ rev, text }: FollowUp) => (rev ? `${rev}: ${text}` : text)

export interface MarkedSpace {
  /** "Model" or the name of a layout. */
  name: string
  markups: readonly Markup[]
}

const CRS_HEAD = ['No.', 'Rev.', 'Sheet / Layout', 'Comment', 'Reviewer', 'Date', 'Status', 'Code']
const CRS_CODE_FILLS = new Map([
  ['A', '00B050'],
  ['B', 'FFC000'],
  ['C', 'FF0000'],
])
const CRS_FOLLOWUP_COLOR = '0070C0'

const bold = (v: CellValue): Cell => ({ v, style: { bold: true } })
const top = (v: CellValue, style: CellStyle = {}): Cell => ({
  v,
  style: { vAlign: 'top', ...style },
})

/** The Comment Review Sheet: one row for each markup of the whole drawing. */
export function markupsCrsSheet(
  spaces: readonly MarkedSpace[],
  { drawing = '', date = todayUtc() }: { drawing?: string; date?: string } = {},
): Worksheet {
  const round = latestRevLabel(spaces.flatMap(({ markups }) => revLabels(markups)))
  const rows: Cell[][] = [
    [bold('Comment Review Sheet (CRS) - drawing markups')],
    [bold('Drawing'), drawing],
    [bold('Export date'), date],
    ...(round ? [[bold('Review round'), round]] : []),
    [],
    CRS_HEAD.map((v): Cell => ({ v, style: { bold: true, wrap: true, vAlign: 'top' } })),
  ]
  const first = rows.length + 1
  for (const { name, markups } of spaces) {
    for (const markup of markups) rows.push(crsRow(name, markup))
  }
  const last = Math.max(first, rows.length)
  return {
    name: 'CRS',
    rows,
    boldRows: [],
    colWidths: [6, 8, 16, 60, 18, 12, 10, 8],
    validations: [
      { sqref: `G${first}:G${last}`, list: MARKUP_STATUSES },
      { sqref: `H${first}:H${last}`, list: MARKUP_CODES },
    ],
  }
}

function crsRow(space: string, markup: Markup): Cell[] {
  const { no, rev, author, date, status } = markup
  const code = knownCode(markup.code)
  const fill = CRS_CODE_FILLS.get(code)
  return [
    top(no),
    top(rev),
    top(space),
    top(crsComment(markup), { wrap: true }),
    top(author),
    top(date),
    top(status || 'Open', fill ? { fill } : {}),
    top(code),
  ]
}

function crsComment({ comment, followUps }: Markup): CellValue {
  if (!followUps.length) return comment
  const answers = followUps.map(
    (answer): TextRun => ({
      text: `\n${answerText(answer)}`,
      color: CRS_FOLLOWUP_COLOR,
      bold: false,
    }),
  )
  return { runs: [{ text: comment }, ...answers] }
}
