/** Where a drawing's references may lie: as written, else beside the drawing. Touches no file. */

/** The path rules of the machine that looks for the files. */
export interface PathRules {
  readonly sep: string
  resolve(...paths: string[]): string
  join(...paths: string[]): string
  dirname(path: string): string
}

/** The full paths to try for `reference`, in order and each once. */
export function xrefCandidates(drawing: string, reference: string, rules: PathRules): string[] {
  const written = rules.sep === '/' ? reference.replaceAll('\\', '/') : reference
  const folder = rules.dirname(drawing)
  const isAbsolute = /^([A-Za-z]:)?[\\/]/.test(written)
  const asWritten = isAbsolute ? rules.resolve(written) : rules.resolve(folder, written)
  const name = reference.split(/[\\/]/).at(-1) ?? ''
  return [...new Set([asWritten, rules.join(folder, name)])]
}
