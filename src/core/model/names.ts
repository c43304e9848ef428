/** Names of layers, blocks, styles, views and the like: what they may not contain, and which are the same. */
import type { Block } from './types.ts'

/** The characters as messages list them. */
export const FORBIDDEN_CHARACTERS = '< > / \\ " : ; ? * | , = `'

export function hasForbiddenCharacter(name: string): boolean {
  return /[<>/\\":;?*|,=`]/.test(name)
}

/**
 * What all spellings of a name have in common: whatever looks up or compares names of a drawing does it by this.
 * Each letter becomes its own capital and nothing else, as in other programs: "Maße" is not "MASSE", nor "kapı" "KAPI".
 */
export function nameKey(name: string): string {
  const upper = name.toUpperCase()
  // Nearly always all letters are plain ones, and looking at each would take ten times as long.
  return !BEYOND_ASCII.test(name) || isPlainCapital(upper, name)
    ? upper
    : name.replace(/[a-z]|[^\0-\x7f]/gu, capital)
}

const BEYOND_ASCII = /[^\0-\x7f]/

/** Where the way back leads elsewhere, as from SS, it is another letter. */
const isPlainCapital = (upper: string, name: string): boolean =>
  upper.toLowerCase() === name.toLowerCase()

/** "ς" is a "σ" at the end of a word. */
function capital(letter: string): string {
  const upper = letter.toUpperCase()
  return isPlainCapital(upper, letter) || letter === 'ς' ? upper : letter
}

export function isSameName(a: string, b: string): boolean {
  return a === b || nameKey(a) === nameKey(b)
}

/** The name of a linetype or text style as people know it; tables have it in capitals. */
export function spelledName({ name, spelling }: { name: string; spelling?: string }): string {
  return spelling ?? name
}

/**
 * What other programs call something that came with a reference of a reference: they leave out the outer one, so
 * that "Site|House|Walls" is "House|Walls".
 */
export function nameElsewhere(name: string): string {
  const bar = name.lastIndexOf('|')
  return name.slice(name.lastIndexOf('|', bar - 1) + 1)
}

/**
 * Gives one name after another, each with a number added where it is taken or was given already. Very many alike
 * don't take long.
 */
export function freeNames(taken: Iterable<string>): (wanted: string) => string {
  const keys = new Set(Array.from(taken, nameKey))
  const reached = new Map<string, number>()
  return (wanted) => {
    const key = nameKey(wanted)
    let number = reached.get(key) ?? 2
    let free = wanted
    for (; keys.has(nameKey(free)); number++) free = `${wanted}${number}`
    reached.set(key, number)
    keys.add(nameKey(free))
    return free
  }
}

export type Blocks = ReadonlyMap<string, Block>

/** What users call a block: a dynamic one is one symbol in all its shapes, which are blocks without such a name. */
export const symbolName = (block: string, blocks?: Blocks): string =>
  blocks?.get(block)?.effectiveName ?? block
