/** What the names of layers, blocks and views may not contain. */

/** The characters as messages list them. */
export const FORBIDDEN_CHARACTERS = '< > / \\ " : ; ? * | , = `'

export function hasForbiddenCharacter(name: string): boolean {
  return /[<>/\\":;?*|,=`]/.test(name)
}
