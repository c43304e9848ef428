/** What the names of layers, blocks and views may not contain. */

/** The characters as messages list them. */
export const FORBIDDEN_CHARACTERS = '< > / \\ " : ; ? * | , = `'

export function hasForbiddenCharacter(name: string): boolean {
  return /[<>/\\":;?*|,=`]/.test(name)
}

/** Names in a drawing are the same whatever their case. */
export function isSameName(a: string, b: string): boolean {
  return a.toUpperCase() === b.toUpperCase()
}

/** The name, with a number added while another thing has it. */
export function freeName(name: string, isTaken: (name: string) => boolean): string {
  let free = name
  for (let number = 2; isTaken(free); number++) free = `${name}${number}`
  return free
}
