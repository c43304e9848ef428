/** What the user is asked before and told after a save. */
import { DWG_SAVE_VERSIONS } from '../../../src/core/dwg/saveRules.ts'
import { api } from '../../bridge.ts'
import { type Child, type DialogButton, el, modal, orCancel, select } from '../../dialogs/kit.ts'
import type { DocState } from '../docState.ts'
import { readSetting, storeSetting } from '../settings.ts'
import {
  DWG_SAVE_VERSION_KEY,
  dwgOriginSaveText,
  ODA_GET_LABEL,
  ODA_NEEDED_TEXT,
  ODA_SAVE_HINT,
} from './dwgSave.ts'
import { verificationMessage } from './savedTexts.ts'
import type { Verification } from './writing.ts'

const paragraph = (text: string) => el('p', { text })

/** A dialog that also offers the download of the other converter, where the host can open it. */
export async function modalWithOdaLink<Value>(
  title: string,
  body: () => Child,
  buttons: readonly DialogButton<Value>[],
): Promise<Value | null> {
  const download = Symbol('download')
  const offered: DialogButton<Value | symbol>[] = [...buttons]
  if (api.openOdaDownload) offered.splice(-1, 0, { label: ODA_GET_LABEL, value: download })
  for (;;) {
    const choice = await modal(title, body(), offered)
    if (choice !== download) return choice as Value | null
    await api.openOdaDownload?.().catch(() => {})
  }
}

/** A file that ended early holds more than was read: it is never written over. */
export async function confirmNewFile({ file, incomplete }: DocState): Promise<boolean> {
  const read = (incomplete?.objects ?? 0).toLocaleString('en-US')
  const body = [
    paragraph(`${file.name} was incomplete when it was opened (${read} objects read).`),
    paragraph(
      'Saving over it would replace the original with the part that was read. Save a new copy instead.',
    ),
  ]
  const choice = await modal('Save as a new file', body, orCancel('Save as new file…'))
  return choice === true
}

/** What a file would lose by being written over; `dropped` is null when nobody knows. */
export function lossTexts(name: string, dropped: readonly string[] | null): string[] {
  return [
    dropped
      ? `${name} contains objects this program cannot keep: ${dropped.join(', ')}.`
      : `${name} may contain objects that the recovered copy doesn't have.`,
    'Overwriting the original would remove them from the file. Save a new copy instead to keep the original intact.',
  ]
}

export function confirmOverwrite(
  name: string,
  dropped: readonly string[],
): Promise<'new' | 'overwrite' | null> {
  const body = lossTexts(name, dropped).map(paragraph)
  return modal<'new' | 'overwrite' | null>('Overwrite the original file?', body, [
    { label: 'Save as new file…', value: 'new', primary: true },
    { label: 'Overwrite original', value: 'overwrite' },
    { label: 'Cancel', value: null },
  ])
}

/** A drawing from a DWG goes on as DXF. */
export async function confirmDxf(name: string, dropped: readonly string[]): Promise<boolean> {
  const texts = [dwgOriginSaveText(name), ODA_NEEDED_TEXT]
  if (dropped.length) texts.push(`Left out of this DXF: ${dropped.join(', ')}.`)
  const body = () => texts.map(paragraph)
  const choice = await modalWithOdaLink('Save as DXF', body, orCancel('Save as DXF'))
  return choice === true
}

export async function confirmExperimentalDwg(dropped: readonly string[]): Promise<boolean> {
  const warning =
    'DWG is written through the free LibreDWG converter. AutoCAD and DWG TrueView may not open a DWG written this way (in a test, DWG TrueView 2026 stopped while loading one), layouts and viewports may appear empty, and text rotation and some hatch details can be lost. The program re-reads the saved file and tells you if anything differs. DXF keeps everything this program supports.'
  const body = () => [
    paragraph(`${warning} ${ODA_SAVE_HINT} Save as DWG anyway?`),
    dropped.length > 0 &&
      el('p', { id: 'dwg-save-dropped', text: `Left out of this DWG: ${dropped.join(', ')}.` }),
  ]
  const choice = await modalWithOdaLink('Save as DWG (experimental)', body, orCancel('Save as DWG'))
  return choice === true
}

/** The DWG was read back and differs; nothing has been written yet. */
export async function confirmDifferences(
  verification: Verification,
  options?: { oda: boolean },
): Promise<boolean> {
  const body = [
    paragraph(verificationMessage(verification, options)),
    paragraph(
      'Save this DWG anyway? (Your drawing stays open and unsaved, so you can still save it as DXF.)',
    ),
  ]
  const choice = await modal(
    'The DWG does not match your drawing',
    body,
    orCancel('Save DWG anyway'),
  )
  return choice === true
}

/** The version to write DWG in, remembered for the next time; null when cancelled. */
export async function chooseDwgVersion(): Promise<string | null> {
  let version = await readSetting(DWG_SAVE_VERSION_KEY)
  const list = select(
    DWG_SAVE_VERSIONS.map(({ id, label }) => [id, label] as const),
    version,
    (chosen) => {
      version = chosen
    },
  )
  list.id = 'dwg-save-version'
  const body = [
    el('label', null, 'DWG version: ', list),
    paragraph(
      'The DWG is written by the ODA File Converter. AutoCAD 2018 opens in AutoCAD 2018 and later; choose an older version for older programs.',
    ),
  ]
  const choice = await modal('Save as DWG', body, orCancel('Save'))
  if (!choice) return null
  storeSetting(DWG_SAVE_VERSION_KEY, version)
  return version
}
