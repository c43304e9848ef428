/**
 * Review markups as parts of a drawing: a red dashed shape, a leader and the comment, or the comment alone.
 * They are plain entities that say of themselves what they belong to, so everything that draws, plots or
 * saves a drawing takes them along. A markup belongs to one space.
 */
import { unionBox } from '../geometry/matrix.ts'
import { makeCircle, makeLine, makeMText, makeRect } from '../model/entities.ts'
import type { Box, Document, Entity, MTextEntity, Point } from '../model/types.ts'
import { drawnBox } from '../scene/textItems.ts'
import { mtextPlain, paragraphsOf } from '../text/mtext.ts'
import {
  type FollowUp,
  type MarkupData,
  type MarkupKind,
  type MarkupRole,
  markupData,
  markupXData,
  normFollowUp,
  todayUtc,
} from './metadata.ts'

export const MARKUP_LAYER = 'KELVANE-MARKUP'
export const MARKUP_LINETYPE = 'DASHED'
export const RED = 1
const BLUE = 5
/** How an answer begins in the text: on a line of its own, in blue, with its round. */
const ANSWER = new RegExp(String.raw`\\P\{\\C${BLUE};(?=(?:\\[\\{}~]|[^\\{}])*?: )`)
const BOTTOM_LEFT = 7
const LEAST_HEIGHT = 1e-6

export interface MarkupGeometry {
  circle: { c: Point; r: number }
  rect: { p1: Point; p2: Point }
  text: { p: Point }
}

export interface MarkupOptions
  extends Partial<
    Pick<
      MarkupData,
      'uid' | 'no' | 'author' | 'date' | 'status' | 'code' | 'comment' | 'rev' | 'followUps'
    >
  > {
  /** Of the text. */
  height?: number
}

/** One markup as lists show it. */
export interface Markup extends Omit<MarkupData, 'role' | 'origStatus' | 'origCode'> {
  /** Of all its parts, in drawing order. */
  ids: number[]
  bbox: Box | null
}

export function newUid(): string {
  const random = Math.floor(Math.random() * 36 ** 4).toString(36)
  return `MK${Date.now().toString(36)}${random}`.toUpperCase()
}

/** The highest number of the markups among these entities, 0 when there are none. */
function highestNumber(entities: readonly Entity[]): number {
  let highest = 0
  for (const entity of entities) highest = Math.max(highest, markupData(entity)?.no ?? 0)
  return highest
}

/** The parts of a new markup, not yet in the drawing. */
export function makeMarkup<Kind extends MarkupKind>(
  doc: Document,
  kind: Kind,
  geometry: MarkupGeometry[Kind],
  options: MarkupOptions = {},
): Entity[] {
  const status = options.status || 'Open'
  const code = options.code ?? ''
  const data: Omit<MarkupData, 'role'> = {
    uid: options.uid || newUid(),
    no: options.no ?? highestNumber(doc.entities) + 1,
    kind,
    author: options.author || 'unknown',
    date: options.date || todayUtc(),
    status,
    code,
    comment: (options.comment ?? '').trim(),
    rev: (options.rev ?? '').trim(),
    followUps: (options.followUps ?? []).map(normFollowUp),
    origStatus: status,
    origCode: code,
  }
  const given = options.height
  const { shape, tip, size } = outline({ kind, ...geometry } as Outlined, given)
  const height = given || Math.max(size / 4, LEAST_HEIGHT)
  const look = { layer: MARKUP_LAYER, color: RED }
  const at = tip
    ? { x: tip.x + size / 2, y: tip.y + size / 2 }
    : (geometry as MarkupGeometry['text']).p
  const text = makeMText(at, height, markupLabel(data), { ...look, attach: BOTTOM_LEFT })
  const parts: [MarkupRole, Entity | null][] = [
    ['shape', shape],
    ['leader', tip && makeLine(tip, at, look)],
    ['text', text],
  ]
  return parts.flatMap(([role, entity]) =>
    entity ? [Object.assign(entity, { xdata: markupXData({ ...data, role }) })] : [],
  )
}

type Outlined = { [Kind in MarkupKind]: { kind: Kind } & MarkupGeometry[Kind] }[MarkupKind]

/** The shape, where its leader begins, and the size that the rest goes by. */
function outline(
  markup: Outlined,
  height = 1,
): { shape: Entity | null; tip: Point | null; size: number } {
  const look = (size: number) => ({
    layer: MARKUP_LAYER,
    color: RED,
    linetype: MARKUP_LINETYPE,
    ltscale: size / 4,
  })
  switch (markup.kind) {
    case 'circle': {
      const { c, r } = markup
      const tip = { x: c.x + r * Math.SQRT1_2, y: c.y + r * Math.SQRT1_2 }
      return { shape: makeCircle(c, r, look(r)), tip, size: r }
    }
    case 'rect': {
      const { p1, p2 } = markup
      const size = Math.max(Math.abs(p2.x - p1.x), Math.abs(p2.y - p1.y)) / 2
      const tip = { x: Math.max(p1.x, p2.x), y: Math.max(p1.y, p2.y) }
      return { shape: makeRect(p1, p2, look(size)), tip, size }
    }
    case 'text':
      return { shape: null, tip: null, size: 4 * height }
    default:
      return markup satisfies never
  }
}

/** What is drawn for a markup: its number and comment, and the later answers below in blue. */
export function markupLabel({
  no,
  comment,
  followUps,
}: Pick<MarkupData, 'no' | 'comment' | 'followUps'>): string {
  const first = comment ? `${no}: ${paragraphsOf(comment)}` : String(no)
  const answers = followUps.map(({ rev, text }) => {
    const round = rev ? `${paragraphsOf(rev)}: ` : ''
    return `\\P{\\C${BLUE};${round}${paragraphsOf(text)}}`
  })
  return first + answers.join('')
}

/** Whether the drawing shows the markup's comment: its text can be erased alone, and the lists keep it. */
export function hasDrawnWords({ entities }: Document, uid: string): boolean {
  return entities.some((part) => {
    const data = part.xdata && markupData(part)
    return data?.uid === uid && data.role === 'text'
  })
}

/** The comment and the answers as they stand in the drawing: their text can be edited there like any other. */
export function drawnWords(
  part: Entity,
  data: MarkupData,
): Pick<MarkupData, 'comment' | 'followUps'> {
  const lines = drawnLines(part, data)
  if (!lines) return { comment: data.comment, followUps: data.followUps }
  return { ...lines, comment: lines.comment.replace(/\s*\n\s*/g, ' ') }
}

/** The same with the comment on as many lines as it has there; null when the text is as it was written. */
function drawnLines(
  part: Entity,
  data: MarkupData,
): Pick<MarkupData, 'comment' | 'followUps'> | null {
  const { no, role } = data
  if (role !== 'text' || part.type !== 'MTEXT') return null
  const label = markupLabel(data)
  if (part.text === label) return null
  const drawn = mtextPlain(part.text)
  if (drawn === mtextPlain(label)) return null

  const shown = (text: string) => mtextPlain(paragraphsOf(text))
  // A round may have been replaced with the other texts of the drawing: then its answers go by the new name.
  const answers = part.text.split(ANSWER).slice(1).map(mtextPlain)
  const isComplete =
    answers.length === data.followUps.length && data.followUps.every(({ rev }) => rev)
  const roundIn = (answer: string, { rev, text }: FollowUp): string => {
    if (answer.startsWith(`${shown(rev)}: `)) return rev
    // The new name may hold a colon, too.
    const end = answer.indexOf(`: ${shown(text)}`)
    return answer.slice(0, end < 0 ? answer.indexOf(': ') : end)
  }
  const followUps = isComplete
    ? data.followUps.map((answer, i) => ({ ...answer, rev: roundIn(answers[i], answer) }))
    : data.followUps

  // An answer goes from the line that begins with its round to that of the next.
  const isAt = (at: number, { rev, text }: FollowUp) =>
    drawn.startsWith(`\n${rev && `${shown(rev)}: `}${shown(text)}`, at)
  let searched = 0
  const found = followUps.flatMap((answer, i) => {
    const round = isComplete || answer.rev ? `${shown(answer.rev)}:` : ''
    const at = drawn.indexOf(`\n${round || shown(answer.text)}`, searched)
    if (at < 0) return []
    // Where lines were erased, this may be what the next one said in the same round.
    const mayBeOther = !isComplete && !isAt(at, answer)
    if (mayBeOther && followUps.slice(i + 1).some((later) => isAt(at, later))) return []
    searched = at + 1
    return [{ answer, at, from: searched + round.length }]
  })
  const texts = new Map(
    found.map(({ answer, from }, i) => [answer, drawn.slice(from, found[i + 1]?.at).trim()]),
  )
  return {
    comment: drawn
      .slice(0, found[0]?.at)
      .replace(new RegExp(`^\\s*${no}(?::|$)`), '')
      .trim(),
    followUps: followUps.map((answer) => {
      const text = texts.get(answer)
      return !text || text === shown(answer.text).trim() ? answer : { ...answer, text }
    }),
  }
}

/** The text of a markup with this record; its comment keeps the lines that it has in the drawing. */
export function redrawnLabel(part: MTextEntity, before: MarkupData, data: MarkupData): string {
  const lines = drawnLines(part, before)
  if (!lines) return markupLabel(data)
  const label = markupLabel({ ...data, comment: lines.comment })
  // A line of the comment may begin like an answer, and would be taken for one.
  const read = drawnWords({ ...part, text: label }, data)
  const isClear =
    read.comment === data.comment &&
    read.followUps.every((answer, i) => answer.text === data.followUps[i].text)
  return isClear ? label : markupLabel(data)
}

/** The markups of the space shown, by number. */
export function listMarkups(doc: Document): Markup[] {
  const markups = new Map<string, Markup>()
  const drawn = new Map<Markup, ReturnType<typeof drawnWords>>()
  for (const entity of doc.entities) {
    const data = entity.xdata && markupData(entity)
    if (!data) continue
    const { uid, no, kind, role, comment, author, date, status, code, rev, followUps } = data
    const said = { comment, author, date, status, code, rev, followUps }
    const known = markups.get(uid)
    const markup = known ?? { uid, no, kind, ...said, ids: [], bbox: null }
    if (!known) markups.set(uid, markup)
    if (role === 'shape' || (role === 'text' && kind === 'text')) Object.assign(markup, said)
    if (role === 'text') drawn.set(markup, drawnWords(entity, data))
    markup.ids.push(entity.id)
    markup.bbox = unionBox(markup.bbox, drawnBox(entity, doc))
  }
  for (const [markup, words] of drawn) Object.assign(markup, words)
  return [...markups.values()].sort((a, b) => a.no - b.no)
}
