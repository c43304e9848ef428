/** Files in a dialog's list: the name, where it lies, and what else is to say about it. */
import { el } from '../../dialogs/kit.ts'
import { lastPart } from '../fileNames.ts'

export interface FileLabel {
  name: string
  folder: string
}

export function fileLabel(path: string): FileLabel {
  const name = lastPart(path)
  return { name, folder: path.slice(0, -name.length - 1) }
}

export function fileRow(name: string, ...details: string[]): HTMLLIElement {
  return el('li', null, fileTexts(name, ...details))
}

/** The name, and below it the rest. */
export function fileTexts(name: string, ...details: (string | null)[]): HTMLSpanElement[] {
  return [
    el('span', { class: 'file-name', text: name }),
    ...details.flatMap((detail) => (detail ? [el('span', { text: detail })] : [])),
  ]
}
