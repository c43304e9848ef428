/**
 * Finds the pages of the guide that hold every word of a query, best first: a word of the title counts more
 * than a keyword, and that more than a word of the text; a whole word counts more than the beginning of one.
 */

/** The words of a page, made once when the guide is built. */
export interface IndexEntry {
  readonly id: string
  /** Of its title. */
  readonly t: readonly string[]
  /** Of its keywords, each once. */
  readonly k: readonly string[]
  /** Of its text, each once. */
  readonly x: readonly string[]
}

export interface SearchResult {
  readonly id: string
  readonly score: number
}

const BEGINNING = 0.6
const PHRASE = 10

/** The words of a text, without case and accents. */
export function tokens(text: unknown): string[] {
  return String(text ?? '')
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .split(/[^a-z0-9]+/)
    .filter(Boolean)
}

interface Indexed {
  id: string
  title: string
  keywords?: readonly string[]
  text?: string
}

export function indexEntry({ id, title, keywords = [], text = '' }: Indexed): IndexEntry {
  return {
    id,
    t: tokens(title),
    k: [...new Set(keywords.flatMap(tokens))],
    x: [...new Set(tokens(text))],
  }
}

export function searchHelp(
  index: readonly IndexEntry[],
  query: string,
  { limit = 20 } = {},
): SearchResult[] {
  const words = tokens(query)
  if (!words.length) return []
  return index
    .map((entry) => ({ id: entry.id, score: scoreOf(entry, words) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || (a.id < b.id ? -1 : 1))
    .slice(0, limit)
}

/** 0 as soon as one word is nowhere in the page. */
function scoreOf({ t, k, x }: IndexEntry, words: readonly string[]): number {
  let score = 0
  for (const word of words) {
    const found = 10 * match(t, word) + 5 * match(k, word) + match(x, word)
    if (!found) return 0
    score += found
  }
  const isPhrase = words.length > 1 && t.join(' ').includes(words.join(' '))
  return isPhrase ? score + PHRASE : score
}

function match(field: readonly string[], word: string): number {
  if (field.includes(word)) return 1
  return field.some((token) => token.startsWith(word)) ? BEGINNING : 0
}
