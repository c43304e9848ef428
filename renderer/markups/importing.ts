/** MKIMPORT: the markups of another drawing file, such as the previous revision, come into the one shown. */
import type { OpenedFile } from '../../src/api/contract.ts'
import {
  alignForImportSteps,
  type ImportAlignment,
  type ImportOptions,
  type ImportResult,
  importMarkups,
} from '../../src/core/markups/importing.ts'
import { listMarkups, type Markup } from '../../src/core/markups/markups.ts'
import { nextRevLabel, revLabels } from '../../src/core/markups/rounds.ts'
import { codeOf } from '../../src/core/model/errors.ts'
import { snapshotOf } from '../../src/core/model/snapshot.ts'
import { nextTask, runSliced } from '../../src/core/model/steps.ts'
import type { Document } from '../../src/core/model/types.ts'
import { homePath } from '../app/docState.ts'
import type { AppHost } from '../app/host.ts'
import { hasChanges } from '../app/place.ts'
import { fileVersionOf } from '../app/saving/writing.ts'
import { findTabByPath } from '../app/tabs.ts'
import { api } from '../bridge.ts'
import { counted, el, message, modal, orCancel, progressToast, select } from '../dialogs/kit.ts'
import { chooseDrawing, readChosen } from '../references/picking.ts'
import { markedSpaces } from './lists.ts'

let isImporting = false

export async function importFromFile(app: AppHost): Promise<void> {
  const { active: tab, session } = app
  if (!tab) return
  if (isImporting) {
    app.toast('An import is already running.')
    return
  }
  const isHere = () => {
    if (app.active === tab && app.session === session) return true
    app.toast('Import cancelled: the drawing was switched', 4000)
    return false
  }
  isImporting = true
  try {
    const file = await chooseDrawing(homePath(tab))
    if (!file) return
    // One that is open in another tab comes with what was said since it was saved.
    const others = app.tabs.filter((other) => other !== tab && hasChanges(other))
    const version = await fileVersionOf(api, file.path)
    const open = findTabByPath(others, file.path, version?.realPath)
    const source = open ? snapshotOf(open.doc).doc : await read(app, file)
    if (!source) return
    const count = allMarkups(source).length
    if (!count) {
      app.toast(`No markups in ${file.name}`)
      return
    }
    if (!isHere()) return
    const alignment = await align(app, source, tab.doc)
    if (!alignment || !isHere()) return
    const choice = await importDialog(file.name, count, alignment)
    if (!choice || !isHere()) return

    const known = new Set(allMarkups(tab.doc).map(({ uid }) => uid))
    const result = importMarkups(session, source, choice)
    // Numbers to look up take longer to read.
    app.toast(importReport(result), result.answeredOtherwise.length ? 15_000 : 6000)
    if (!result.imported) return
    const isNew = ({ uid }: Markup) => !known.has(uid)
    const { markupPanel } = app
    markupPanel.showAll(listMarkups(app.doc).filter(isNew))
    const next = nextRevLabel(revLabels(allMarkups(tab.doc).filter(isNew)))
    markupPanel.useRound(tab, markupPanel.tabRound(tab) || next)
  } finally {
    isImporting = false
  }
}

const allMarkups = (doc: Document) => markedSpaces(doc).flatMap(({ markups }) => markups)

/** Null when that was cancelled, or after the reason was told. */
async function read(app: AppHost, file: OpenedFile): Promise<Document | null> {
  try {
    return await readChosen(file, new AbortController())
  } catch (error) {
    if (codeOf(error) === 'CANCELLED') app.toast('Import cancelled.', 2500)
    else await message('Cannot open this file', (error as Error).message)
    return null
  }
}

async function align(
  app: AppHost,
  source: Document,
  target: Document,
): Promise<ImportAlignment | null> {
  const cancel = new AbortController()
  const progress = progressToast('Aligning…', () => cancel.abort())
  try {
    // The message shows before the work begins.
    await new Promise(requestAnimationFrame)
    await nextTask()
    const alignment = await runSliced(alignForImportSteps(source, target), {
      signal: cancel.signal,
      onProgress: (fraction) => progress.set(fraction ?? 0),
      cancelMessage: 'Import was cancelled.',
    })
    app.toast('', 1)
    return alignment
  } catch (error) {
    if (codeOf(error) === 'CANCELLED') app.toast('Import cancelled.', 2500)
    else app.toast(`Alignment failed: ${(error as Error).message}`, 8000)
    return null
  }
}

/** What to bring and where to put it; null when cancelled. */
async function importDialog(
  fileName: string,
  count: number,
  { transform, quality, method }: ImportAlignment,
): Promise<ImportOptions | null> {
  const isAligned = method === 'auto'
  const only = select(
    [
      ['all', 'All'],
      ['open', 'Only open (not closed and not code A)'],
    ],
    'all',
    () => {},
  )
  const placement = select(
    [
      ...(isAligned ? [['aligned', 'Aligned to the content'] as const] : []),
      ['same', 'Place at same coordinates'],
    ],
    isAligned ? 'aligned' : 'same',
    () => {},
  )
  const body = [
    el('p', { text: `${fileName}: ${counted(count, 'markup')} found` }),
    el('label', null, 'Bring ', only),
    el('p', {
      text: isAligned
        ? `Aligned automatically (quality ${quality} %)`
        : `Could not align automatically (${quality} %)`,
    }),
    el('label', null, 'Placement ', placement),
  ]
  const isWanted = await modal('Import markups', body, orCancel('Import'))
  if (!isWanted) return null
  return {
    only: only.value === 'open' ? 'open' : 'all',
    transform: placement.value === 'aligned' ? transform : undefined,
  }
}

function importReport(result: ImportResult): string {
  const { imported, answeredOtherwise, numberCollisions } = result
  const other = answeredOtherwise.length
    ? ` (answered differently there: ${answeredOtherwise.join(', ')})`
    : ''
  const skipped = [
    result.skippedClosed && `${result.skippedClosed} closed`,
    result.skippedDuplicate && `${result.skippedDuplicate} already here${other}`,
    result.skippedNoLayout && `${result.skippedNoLayout} on a layout this drawing lacks`,
  ].filter(Boolean)
  const sentences = [
    `Imported ${counted(imported, 'markup')}`,
    skipped.length && `skipped ${skipped.join(', ')}`,
    numberCollisions.length && `numbers already used: ${numberCollisions.join(', ')}`,
    imported && 'Undo removes them',
  ]
  return `${sentences.filter(Boolean).join('; ')}.`
}
