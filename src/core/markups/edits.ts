/** Everything that changes markups, each as one undo step in the space shown. */
import { displayText, replaceInRaw } from '../edit/textTokens.ts'
import { addLinetype, copyEntity, getLayer } from '../model/document.ts'
import type { Session, Tx } from '../model/session.ts'
import type { Entity } from '../model/types.ts'
import {
  drawnWords,
  listMarkups,
  MARKUP_LAYER,
  MARKUP_LINETYPE,
  type MarkupGeometry,
  type MarkupOptions,
  makeMarkup,
  markupLabel,
  RED,
  redrawnLabel,
} from './markups.ts'
import {
  type FollowUp,
  isStatus,
  knownCode,
  MARKUP_XDATA_LIMIT,
  type MarkupData,
  type MarkupKind,
  markupData,
  markupXData,
  normFollowUp,
  todayUtc,
  xdataBytes,
} from './metadata.ts'
import { nextRevLabel, revLabels } from './rounds.ts'

export const DASHED = {
  name: MARKUP_LINETYPE,
  description: 'Dashed __ __ __ __',
  pattern: [0.5, -0.25],
}

/** Makes what markups are drawn with, where the drawing lacks it. */
function ensureMarkupLayer(tx: Tx): void {
  // The linetype stays when the markup is undone, as one loaded for any other object does.
  if (!tx.doc.linetypes.has(MARKUP_LINETYPE)) addLinetype(tx.doc, DASHED)
  addMarkupLayer(tx)
}

export function addMarkupLayer(tx: Tx): void {
  if (getLayer(tx.doc, MARKUP_LAYER)) return
  tx.layer(MARKUP_LAYER, { color: RED, linetype: MARKUP_LINETYPE, plot: true })
}

/** Throws a `RangeError` when the comment is longer than a drawing can store. */
export function addMarkup<Kind extends MarkupKind>(
  s: Session,
  kind: Kind,
  geometry: MarkupGeometry[Kind],
  options: MarkupOptions,
): Entity[] {
  const parts = makeMarkup(s.doc, kind, geometry, options)
  for (const { xdata } of parts) checkRoom(xdata)
  return s.transact('Markup', (tx) => {
    ensureMarkupLayer(tx)
    return parts.map((part) => tx.add(part))
  })
}

function checkRoom(xdata: Entity['xdata']): void {
  if (xdataBytes(xdata ?? {}) > MARKUP_XDATA_LIMIT) {
    throw new RangeError('Markup text too long: the drawing cannot store it (XDATA limit)')
  }
}

/** A copy of a part that says this of itself. */
export function withData<E extends Entity>(part: E, data: MarkupData): E {
  const copy = copyEntity(part)
  copy.xdata = { ...copy.xdata, ...markupXData(data) }
  return copy
}

type Change = (data: MarkupData) => MarkupData | null

/** Gives all parts of a markup a new record, and its text what that says; answers how many changed. */
function rewriteMarkup(s: Session, uid: string, label: string, change: Change): number {
  const parts = s.doc.entities.flatMap((part) => {
    const data = part.xdata && markupData(part)
    return data?.uid === uid ? [{ part, data }] : []
  })
  const text = parts.find(({ data }) => data.role === 'text')
  const words = text && drawnWords(text.part, text.data)
  const changed: Entity[] = []
  for (const { part, data: before } of parts) {
    const read = { ...before, ...words }
    const data = change(read)
    if (!data) continue
    const copy = withData(part, data)
    checkRoom(copy.xdata)
    const saysOther = markupLabel(data) !== markupLabel(read)
    if (saysOther && data.role === 'text' && copy.type === 'MTEXT') {
      copy.text = redrawnLabel(copy, before, markupData(copy) ?? data)
    }
    if (JSON.stringify(copy) !== JSON.stringify(part)) changed.push(copy)
  }
  if (changed.length) {
    s.transact(label, (tx) => {
      for (const part of changed) tx.replace(part)
    })
  }
  return changed.length
}

/** The code that goes with a new status. */
export function codeForStatus(status: string, code: string): string {
  if (status === 'Closed') return code || 'A'
  return code === 'A' ? '' : code
}

/** The status that goes with a new code. */
export function statusForCode(code: string, status: string): string {
  return code === 'A' ? 'Closed' : status || 'Open'
}

/** Who answers, and in which round. */
export type Answering = Pick<FollowUp, 'author' | 'rev'>

/** The place of the latest answer if it is theirs, to be changed by what they say now; else -1. */
export function ownAnswer(followUps: readonly FollowUp[], { author, rev }: Answering): number {
  const last = followUps.at(-1)
  return last?.author === author && last.rev === rev ? followUps.length - 1 : -1
}

type Standing = Pick<MarkupData, 'status' | 'code'>

/** The words of an answer that nobody typed any for. */
const standingText = ({ status, code }: Standing) =>
  code && status !== 'Closed' ? `${status}, code ${code}` : status

/** Changes where a markup stands. What others answered stays as it is: that `by` says otherwise is a new answer. */
function answered(data: MarkupData, change: (before: Standing) => Standing, by?: Answering) {
  const { followUps } = data
  const last = followUps.at(-1)
  if (!last) return { ...data, ...change(data) }
  const standing = change(last)
  const text = standingText(standing)
  if (by && ownAnswer(followUps, by) < 0) {
    return { ...data, followUps: [...followUps, { ...by, ...standing, text, date: todayUtc() }] }
  }
  const changed = {
    ...last,
    ...standing,
    text: last.text === standingText(last) ? text : last.text,
  }
  return { ...data, followUps: [...followUps.slice(0, -1), changed] }
}

/** Without `by`, the latest answer changes, whoever gave it. */
export function setMarkupStatus(s: Session, uid: string, status: string, by?: Answering): number {
  if (!isStatus(status)) return 0
  const change = ({ code }: Standing) => ({ status, code: codeForStatus(status, code) })
  return rewriteMarkup(s, uid, 'Markup status', (data) => answered(data, change, by))
}

/** Without `by`, the latest answer changes, whoever gave it. */
export function setMarkupCode(s: Session, uid: string, wanted: string, by?: Answering): number {
  const code = knownCode(wanted)
  const change = ({ status }: Standing) => ({ code, status: statusForCode(code, status) })
  return rewriteMarkup(s, uid, 'Markup code', (data) => answered(data, change, by))
}

export function addFollowUp(s: Session, uid: string, followUp: Partial<FollowUp>): number {
  return saveFollowUps(s, uid, { add: followUp })
}

export function editFollowUp(
  s: Session,
  uid: string,
  index: number,
  changes: Partial<FollowUp>,
): number {
  return changeFollowUps(s, uid, 'Edit follow-up', (data) =>
    data.followUps[index] ? edited(data.followUps, index, changes) : null,
  )
}

export function removeFollowUp(s: Session, uid: string, index: number): number {
  return changeFollowUps(s, uid, 'Remove follow-up', ({ followUps }) =>
    followUps[index] ? followUps.filter((_, at) => at !== index) : null,
  )
}

export interface FollowUpChanges {
  /** The follow-up that `changes` are for. */
  index?: number
  changes?: Partial<FollowUp> | null
  /** Places in the list as it was before. */
  remove?: readonly number[]
  add?: Partial<FollowUp> | null
}

export function saveFollowUps(
  s: Session,
  uid: string,
  { index = -1, changes = null, remove = [], add = null }: FollowUpChanges,
): number {
  return changeFollowUps(s, uid, 'Markup follow-up', ({ rev, followUps }) => {
    const left = (changes ? edited(followUps, index, changes) : followUps).filter(
      (_, at) => !remove.includes(at),
    )
    if (!add) return left
    const round = add.rev || nextRevLabel(revLabels([{ rev, followUps: left }]))
    return [...left, normFollowUp({ ...add, rev: round })]
  })
}

function edited(
  followUps: readonly FollowUp[],
  index: number,
  changes: Partial<FollowUp>,
): FollowUp[] {
  // Code A closes an item unless told otherwise.
  const closing = changes.code === 'A' && changes.status === undefined ? { status: undefined } : {}
  return followUps.map((answer, at) =>
    at === index ? normFollowUp({ ...answer, ...changes, ...closing }) : answer,
  )
}

function changeFollowUps(
  s: Session,
  uid: string,
  label: string,
  change: (data: MarkupData) => FollowUp[] | null,
): number {
  const rewrite: Change = (data) => {
    const followUps = change(data)
    if (!followUps) return null
    const { origStatus: status, origCode: code } = data
    return followUps.length ? { ...data, followUps } : { ...data, followUps, status, code }
  }
  return rewriteMarkup(s, uid, label, rewrite)
}

/** Sets the round in which a markup was made; empty when unknown. */
export function setMarkupRev(s: Session, uid: string, rev: string): number {
  return rewriteMarkup(s, uid, 'Markup revision', (data) => ({ ...data, rev: rev.trim() }))
}

/** Numbers the markups in their order; answers how many got another number. */
export function renumberMarkups(s: Session, start = 1): number {
  const first = Math.trunc(start) || 1
  const numbers = new Map(listMarkups(s.doc).map(({ uid }, index) => [uid, first + index]))
  const renumbered = new Set<string>()
  s.transact('Renumber markups', (tx) => {
    for (const part of [...s.doc.entities]) {
      const data = part.xdata && markupData(part)
      const no = data && numbers.get(data.uid)
      if (!data || no === undefined || no === data.no) continue
      tx.replace(withNumber(part, data, no as number))
      renumbered.add(data.uid)
    }
  })
  return renumbered.size
}

/** A copy of a part with another number, in its text too. */
export function withNumber<E extends Entity>(part: E, data: MarkupData, no: number): E {
  const copy = withData(part, { ...data, no })
  if (data.role !== 'text' || copy.type !== 'MTEXT') return copy
  const old = String(data.no)
  const drawn = displayText(copy.text)
  // Someone may have worked on the text of a markup; only its number is ours.
  if (data.followUps.length) {
    copy.text = redrawnLabel(copy, data, { ...data, ...drawnWords(part, data), no })
  } else if (drawn === old || drawn.startsWith(`${old}:`)) {
    const first = { mtext: true, only: new Set([0]) }
    copy.text = replaceInRaw(copy.text, old, String(no), {}, first).text
  }
  return copy
}

export function deleteMarkup(s: Session, uid: string): number {
  const ids = s.doc.entities.flatMap((part) =>
    part.xdata && markupData(part)?.uid === uid ? [part.id] : [],
  )
  return s.transact('Delete markup', (tx) => tx.remove(ids).length)
}

/** False when the drawing has no markup layer. */
export function setMarkupsVisible(s: Session, on: boolean): boolean {
  if (!getLayer(s.doc, MARKUP_LAYER)) return false
  s.transact(on ? 'Show markups' : 'Hide markups', (tx) => tx.layer(MARKUP_LAYER, { visible: on }))
  return true
}
