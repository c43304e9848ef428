/**
 * What a review markup says about itself: its number, reviewer, status, comment and the answers of later
 * rounds. Every part of a markup carries it whole, as extended data, so that the markup survives programs
 * that know nothing of it.
 */
import { literalU } from '../dxf/escapes.ts'
import { encode } from '../dxf/write/numberText.ts'
import type { Entity } from '../model/types.ts'

export const MARKUP_APP = 'KELVANE_MARKUP'
export const MARKUP_STATUSES = ['Open', 'In progress', 'Closed'] as const
export const MARKUP_CODES = ['A', 'B', 'C'] as const
/** The most bytes of extended data that an entity can have in a drawing file. */
export const MARKUP_XDATA_LIMIT = 16383
export const MARKUP_AUTHOR_MAX = 30
export const MARKUP_REV_MAX = 20
/** The most characters in one piece of a long value. */
const PIECE = 200
/** The most bytes in one line of extended data. */
const LINE_BYTES = 255

export type MarkupKind = 'circle' | 'rect' | 'text'
export type MarkupRole = 'shape' | 'leader' | 'text'

/** What one later review round answered. */
export interface FollowUp {
  rev: string
  text: string
  /** "A", "B", "C" or empty. */
  code: string
  status: string
  author: string
  /** YYYY-MM-DD */
  date: string
}

export interface MarkupData {
  /** Shared by all parts of the markup. */
  uid: string
  no: number
  role: string
  kind: string
  author: string
  date: string
  /** As the latest follow-up left it; so is the code. */
  status: string
  code: string
  comment: string
  /** The review round in which the markup was made; empty when unknown. */
  rev: string
  /** Oldest first. */
  followUps: FollowUp[]
  /** What the first round said, before any follow-up. */
  origStatus: string
  origCode: string
}

export const todayUtc = (): string => new Date().toISOString().slice(0, 10)

export const isStatus = (status: unknown): boolean =>
  (MARKUP_STATUSES as readonly unknown[]).includes(status)

export const knownCode = (code: unknown): string =>
  MARKUP_CODES.find((known) => known === code) ?? ''

export function normFollowUp(given: Partial<FollowUp>): FollowUp {
  const code = knownCode(given.code)
  const status =
    given.status !== undefined && isStatus(given.status)
      ? given.status
      : code === 'A'
        ? 'Closed'
        : 'Open'
  return {
    rev: (given.rev ?? '').trim(),
    text: (given.text ?? '').trim(),
    code: status === 'Closed' ? code || 'A' : code,
    status,
    author: given.author || 'unknown',
    date: given.date || todayUtc(),
  }
}

/** What an entity says as part of a markup; null when it is none. */
export function markupData(entity: Pick<Entity, 'xdata'>): MarkupData | null {
  const pairs = entity.xdata?.[MARKUP_APP]
  if (!pairs) return null
  const values = new Map<string, string>()
  const answers = new Map<number, Partial<FollowUp>>()
  let comment = ''
  for (const [code, line] of pairs) {
    const split = line.indexOf('=')
    if (code !== 1000 || split < 0) continue
    const key = line.slice(0, split)
    const value = line.slice(split + 1)
    const [, number, field] = /^fu(\d+)\.(rev|text|code|status|author|date)$/.exec(key) ?? []
    if (key === 'comment') comment += value
    else if (!number) values.set(key, value)
    else {
      const answer = answers.get(Number(number)) ?? {}
      answers.set(Number(number), answer)
      const name = field as keyof FollowUp
      answer[name] = (name === 'text' ? (answer.text ?? '') : '') + unescX(value)
    }
  }
  const text = (key: string) => values.get(key) ?? ''
  const uid = text('uid')
  if (!uid) return null

  const followUps = [...answers].sort(([a], [b]) => a - b).map(([, answer]) => normFollowUp(answer))
  const { status, code } = followUps.at(-1) ?? { status: text('status'), code: text('code') }
  const no = Number(text('no'))
  const { ostatus, ocode, ...others } = Object.fromEntries(values)
  return {
    ...others,
    uid,
    no: Number.isFinite(no) ? no : 0,
    role: text('role'),
    kind: text('kind'),
    author: text('author'),
    date: text('date'),
    status,
    code,
    comment,
    rev: unescX(text('rev')),
    followUps,
    origStatus: followUps.length ? ostatus || 'Open' : status,
    origCode: followUps.length ? (ocode ?? '') : code,
  }
}

/** The extended data that stores this with an entity. */
export function markupXData(data: MarkupData): Record<string, [number, string][]> {
  const followUps = data.followUps.map(normFollowUp)
  const { status, code } = followUps.at(-1) ?? data
  const lines: string[] = []
  const put = (key: string, value: string) => {
    if (value) lines.push(`${key}=${value}`)
  }
  const cut = (key: string, value: string, most: number) => put(key, xLine(`${key}=`, value, most))
  const putPieces = (key: string, value: string) => {
    for (const piece of xPieces(`${key}=`, value)) lines.push(`${key}=${piece}`)
  }

  put('uid', data.uid)
  put('no', String(data.no))
  put('role', data.role)
  put('kind', data.kind)
  cut('author', data.author, MARKUP_AUTHOR_MAX)
  put('date', data.date)
  put('status', status)
  put('code', code)
  putPieces('comment', data.comment)
  cut('rev', escX(data.rev), MARKUP_REV_MAX)
  if (followUps.length) {
    put('ostatus', data.origStatus || data.status)
    put('ocode', data.origCode)
  }
  for (const [index, answer] of followUps.entries()) {
    const key = `fu${index + 1}`
    cut(`${key}.rev`, escX(answer.rev), MARKUP_REV_MAX)
    cut(`${key}.code`, escX(answer.code), PIECE)
    cut(`${key}.status`, escX(answer.status), PIECE)
    cut(`${key}.author`, escX(answer.author), MARKUP_AUTHOR_MAX)
    cut(`${key}.date`, escX(answer.date), PIECE)
    putPieces(`${key}.text`, escX(answer.text))
  }
  return { [MARKUP_APP]: lines.map((line) => [1000, line]) }
}

/** The bytes that a record takes in a drawing file. */
export function xdataBytes(xdata: Record<string, readonly (readonly [number, string])[]>): number {
  let bytes = 0
  for (const [application, pairs] of Object.entries(xdata)) {
    bytes += 3 + application.length
    for (const [, value] of pairs) bytes += 3 + dxfLen(value)
  }
  return bytes
}

/** The bytes of a text in a DXF file. */
const dxfLen = (text: string): number => encode(literalU(text)).length

/** Line breaks would not survive a DXF file. */
function escX(text: string): string {
  return text.replace(
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced
    /[%\u0000-\u001f]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase().padStart(2, '0')}`,
  )
}

function unescX(text: string): string {
  return text.replace(/%([0-9a-f]{2})/gi, (_, digits: string) =>
    String.fromCharCode(Number.parseInt(digits, 16)),
  )
}

/** Characters, and escapes as wholes. */
const tokens = (text: string): string[] => text.match(/%[0-9a-f]{2}|\\U\+[0-9a-f]{4}|./gisu) ?? []

/** What of a value has room in the one line that begins with `prefix`. */
function xLine(prefix: string, value: string, most: number): string {
  let room = LINE_BYTES - dxfLen(prefix)
  const fitting: string[] = []
  for (const token of tokens(value)) {
    room -= dxfLen(token)
    if (room < 0 || fitting.length === most) break
    fitting.push(token)
  }
  return fitting.join('')
}

/** A long value in pieces that each have room in a line. */
function xPieces(prefix: string, value: string): string[] {
  const most = LINE_BYTES - dxfLen(prefix)
  const pieces = ['']
  let bytes = 0
  for (const token of tokens(value)) {
    const more = dxfLen(token)
    const last = pieces.length - 1
    if (pieces[last].length + token.length > PIECE || bytes + more > most) {
      pieces.push(token)
      bytes = more
    } else {
      pieces[last] += token
      bytes += more
    }
  }
  return pieces
}
