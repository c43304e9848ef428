/** Names of layers, blocks, styles, views and the like: what they may not contain, and which are the same. */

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
  return BEYOND_ASCII.test(name) ? name.replace(/[a-z]|[^\0-\x7f]/g, capital) : name.toUpperCase()
}

const BEYOND_ASCII = /[^\0-\x7f]/

function capital(letter: string): string {
  const upper = letter.toUpperCase()
  // Where the way back leads elsewhere, as from SS, it is another letter; but "ς" is a "σ" at the end of a word.
  return upper.toLowerCase() === letter || letter === 'ς' ? upper : letter
}

export function isSameName(a: string, b: string): boolean {
  return a === b || nameKey(a) === nameKey(b)
}

/**
 * What other programs call something that came with a reference of a reference: they leave out the outer one, so
 * that "Site|House|Walls" is "House|Walls".
 */
export function nameElsewhere(name: string): string {
  const bar = name.lastIndexOf('|')
  return name.slice(name.lastIndexOf('|', bar - 1) + 1)
}

/** The name, with a number added while another thing has it. */
export function freeName(name: string, isTaken: (name: string) => boolean): string {
  let free = name
  for (let number = 2; isTaken(free); number++) free = `${name}${number}`
  return free
}
