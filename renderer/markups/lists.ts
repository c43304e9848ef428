/** Saves the markups as lists: those of the space shown as CSV, those of the whole drawing as a review sheet. */
import { MODEL, spaceDoc } from '../../src/core/layouts/spaces.ts'
import { markupsCrsSheet, markupsCsv } from '../../src/core/markups/listExports.ts'
import { listMarkups } from '../../src/core/markups/markups.ts'
import type { Document } from '../../src/core/model/types.ts'
import { xlsxBytes } from '../../src/core/tables/xlsx.ts'
import { baseName, savePathIn } from '../app/fileNames.ts'
import type { AppHost } from '../app/host.ts'
import { api } from '../bridge.ts'
import { message } from '../dialogs/kit.ts'
import { NO_MARKUPS } from './visibility.ts'

/** What to say where no markup is: there may be some elsewhere in the drawing. */
export function noMarkupsHere({ fileDoc }: AppHost, none = NO_MARKUPS): string {
  const names = markedSpaces(fileDoc).map(({ name }) => name)
  return names.length ? `No markups here. Others are on: ${names.join(', ')}.` : none
}

export async function exportCsv(app: AppHost): Promise<void> {
  const list = listMarkups(app.doc)
  if (!list.length) app.toast(noMarkupsHere(app))
  else await save(app, '-markups.csv', 'CSV', new TextEncoder().encode(markupsCsv(list)))
}

export async function exportCrs(app: AppHost): Promise<void> {
  const spaces = markedSpaces(app.fileDoc)
  if (!spaces.length) {
    app.toast(NO_MARKUPS)
    return
  }
  const sheet = markupsCrsSheet(spaces, { drawing: app.file.name || 'drawing' })
  await save(app, '-CRS.xlsx', 'Excel workbook', xlsxBytes([sheet]))
}

/** The spaces of a drawing that have markups: the model, then its layouts in their order. */
export function markedSpaces(doc: Document) {
  const spaces = [
    { name: MODEL, markups: listMarkups(doc) },
    ...(doc.layouts ?? []).map((layout) => ({
      name: layout.name,
      markups: listMarkups(spaceDoc(doc, layout)),
    })),
  ]
  return spaces.filter(({ markups }) => markups.length)
}

async function save(
  app: AppHost,
  ending: string,
  label: string,
  bytes: Uint8Array<ArrayBuffer>,
): Promise<void> {
  const { path, name } = app.file
  try {
    await api.saveFile({
      bytes,
      defaultPath: savePathIn(path, `${baseName(name) || 'drawing'}${ending}`),
      filters: [{ name: label, extensions: [ending.split('.')[1]] }],
    })
  } catch (error) {
    await message('Could not save the list', (error as Error).message)
  }
}
