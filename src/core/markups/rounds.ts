/** Review rounds: short labels such as "Rev.01", in their order, and the one each drawing is in. */
import { MARKUP_REV_MAX } from './metadata.ts'

interface RevLabel {
  /** As written, with the separators after it. */
  prefix: string
  /** False for a letter. */
  digits: boolean
  value: number
  width: number
  lower: boolean
}

function parseRev(label: string): RevLabel | null {
  const found = /^\s*(r(?:ev)?[._\-\s]*)(?:(\d+)|([a-z]))\s*$/i.exec(label)
  if (!found) return null
  const [, prefix, number, letter] = found
  if (number) {
    return { prefix, digits: true, value: Number(number), width: number.length, lower: false }
  }
  const value = letter.toUpperCase().charCodeAt(0) - 64
  return { prefix, digits: false, value, width: 1, lower: letter === letter.toLowerCase() }
}

function latest(labels: readonly string[]): { label: string; rev: RevLabel } | null {
  let best: { label: string; rev: RevLabel } | null = null
  for (const label of labels) {
    const rev = parseRev(label)
    if (!rev) continue
    const isLater =
      !best || (rev.digits === best.rev.digits ? rev.value > best.rev.value : rev.digits)
    if (isLater) best = { label: label.trim(), rev }
  }
  return best
}

/** The highest label, letters below all numbers; empty when there is none. */
export function latestRevLabel(labels: readonly string[]): string {
  return latest(labels)?.label ?? ''
}

export function nextRevLabel(labels: readonly string[]): string {
  const rev = latest(labels)?.rev
  if (!rev) return 'Rev.01'
  const { prefix, digits, value, width, lower } = rev
  if (digits) return prefix + String(value + 1).padStart(width, '0')
  const next = value === 26 ? 'AA' : String.fromCharCode(65 + value)
  return prefix + (lower ? next.toLowerCase() : next)
}

/** What the rounds of a markup are read from. */
interface Reviewed {
  rev: string
  followUps: readonly { rev: string }[]
}

export function revLabels(markups: readonly Reviewed[]): string[] {
  return markups.flatMap(({ rev, followUps }) => [rev, ...followUps.map((answer) => answer.rev)])
}

const FIRST_ROUND = 'Rev.00'
/** How many drawings' rounds are remembered. */
const ROUND_MAX = 200

/** Drawing key and label, the oldest first. */
export type RoundList = readonly (readonly [key: string, label: string])[]

export function roundLabel(label: string): string {
  return [...label.trim()].slice(0, MARKUP_REV_MAX).join('')
}

/** The round that a drawing with these markups is in when nothing else tells. */
export function defaultRound(markups: readonly Reviewed[]): string {
  const labels = revLabels(markups).filter((label) => label.trim())
  return labels.length ? nextRevLabel(labels) : FIRST_ROUND
}

/** Whether somebody said something in a later round. After numbers, letters may have been typed to begin anew. */
export function isPassed(round: string, markups: readonly Reviewed[]): boolean {
  const passed = parseRev(round)
  return revLabels(markups).some((label) => {
    const rev = parseRev(label)
    return !!rev && rev.digits === passed?.digits && rev.value > passed.value
  })
}

/** What a stored value holds of remembered rounds. */
export function cleanRounds(value: unknown): RoundList {
  let list: RoundList = []
  for (const pair of Array.isArray(value) ? value : []) {
    if (!Array.isArray(pair)) continue
    const [key, label] = pair
    if (typeof key === 'string' && typeof label === 'string' && label.trim()) {
      list = rememberRound(list, key, label)
    }
  }
  return list
}

export function recallRound(list: RoundList, key: string): string {
  return (key && list.find(([known]) => known === key)?.[1]) || ''
}

/** An empty label forgets the drawing. */
export function rememberRound(list: RoundList, key: string, label: string): RoundList {
  if (!key) return list
  const others = list.filter(([known]) => known !== key)
  const kept = roundLabel(label)
  return (kept ? [...others, [key, kept] as const] : others).slice(-ROUND_MAX)
}

export function roundOf(list: RoundList, key: string, tabRound: string, fallback: string): string {
  return recallRound(list, key) || tabRound || fallback || FIRST_ROUND
}

/** Remembers the first round that was used in a drawing, and no later one. */
export function useRound(list: RoundList, key: string, label: string): RoundList {
  return key && label && !recallRound(list, key) ? rememberRound(list, key, label) : list
}
