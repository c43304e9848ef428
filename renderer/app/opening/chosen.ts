/** Drawing files that a person chose: one that was cut short is taken only when that person agrees. */
import type { Api, OpenedFile } from '../../../src/api/contract.ts'
import { el, modal, orCancel } from '../../dialogs/kit.ts'
import { doneTyping } from '../../dialogs/typing.ts'
import { incompleteText } from './openingNotes.ts'
import { cancelled } from './readerThread.ts'
import { type LoadedDrawing, type LoadOptions, loadPicked } from './reading.ts'

/** Reads the file; fails as cancelled when it is incomplete and nobody wants it like that. */
export async function loadChosen(
  api: Api,
  file: OpenedFile,
  options: LoadOptions = {},
): Promise<LoadedDrawing> {
  const loaded = await loadPicked(api, file, options)
  const { incomplete } = loaded.doc.header
  if (!incomplete) return loaded
  const texts = [
    `${file.name}: ${incompleteText(incomplete)}`,
    'Objects after the cut are missing; the original file is kept as it is.',
  ]
  const body = texts.map((text) => el('p', { text }))
  await doneTyping()
  const choice = await modal('Incomplete DXF file', body, orCancel('Open anyway'))
  if (!choice) throw cancelled()
  return loaded
}
