/** The style that new dimensions take, and the last dimension placed in each space. */
import { currentDimStyle } from '../model/dimensionStyles.ts'
import { rootOf } from '../model/document.ts'
import { isSameName, nameKey } from '../model/names.ts'
import type { Document } from '../model/types.ts'

export interface DimensionVars {
  /** The dimension that a chain goes on from; null when none was placed here yet. */
  lastId: number | null
  /** The name of the drawing's current style, which the drawing need not define. */
  style: string
}

const known = new WeakMap<Document, DimensionVars>()

/** Always the same record for the same space; the current style is one for the whole drawing. */
export function dimVarsOf(doc: Document): DimensionVars {
  let vars = known.get(doc)
  if (!vars) {
    vars = {
      lastId: null,
      get style() {
        return currentDimStyle(rootOf(doc))
      },
      set style(name) {
        rootOf(doc).header.currentDimStyle = name
      },
    }
    known.set(doc, vars)
  }
  return vars
}

/** What lists of styles offer: those of the drawing, the built-in ones and the current one. */
export function dimStyleNames(doc: Document): string[] {
  const names = new Map<string, string>()
  const styles = doc.dimStyles?.keys() ?? []
  for (const name of [...styles, 'ISO-25', 'Standard', dimVarsOf(doc).style]) {
    const key = nameKey(name)
    if (!names.has(key)) names.set(key, name)
  }
  return [...names.values()]
}

/** No undo step, and no change that would have to be saved. */
export function setCurrentDimStyle(doc: Document, name: string): void {
  dimVarsOf(doc).style = name
}

/**
 * After a step was taken back that may have brought the current style: new dimensions would have its name, and not
 * its looks. "Standard" looks the same whether the drawing defines it or not.
 */
export function dropLostDimStyle(doc: Document): void {
  const { dimStyles, header } = rootOf(doc)
  const current = currentDimStyle(rootOf(doc))
  const known = [...(dimStyles?.keys() ?? []), 'Standard']
  if (!known.some((name) => isSameName(name, current))) delete header.currentDimStyle
}
