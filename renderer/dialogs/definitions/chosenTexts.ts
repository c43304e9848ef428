/** Text files that the user picks to take definitions from. */
import type { FileFilter } from '../../../src/api/contract.ts'
import { decodeDxfBytes } from '../../../src/core/dxf/encoding.ts'
import { api } from '../../bridge.ts'

export interface ChosenText {
  name: string
  text: string
}

/** Empty when the user cancels. */
export async function chosenTexts(filter: FileFilter, multiple = false): Promise<ChosenText[]> {
  const files = await api.openFiles({ filters: [filter], multiple })
  const texts: ChosenText[] = []
  for (const { name, path, bytes } of files) {
    // The host leaves the reading of larger files to the window.
    const content = bytes ?? (await api.readFile(path as string))
    // Older programs wrote these files in the code page of their system.
    texts.push({ name, text: decodeDxfBytes(content) })
  }
  return texts
}
