/**
 * Where a save writes to and what it changes on its tab. A save belongs to the tab and the state it began
 * with: the user may draw on, or look at another drawing, while a long conversion runs.
 */
import { ctrlSaveRoute, DWG_SAVE_VERSIONS } from '../../../src/core/dwg/saveRules.ts'
import { ownXrefs } from '../../../src/core/xref/records.ts'
import { api } from '../../bridge.ts'
import { el, message, toast } from '../../dialogs/kit.ts'
import type { App } from '../app.ts'
import { type DocState, type FileRecord, homePath } from '../docState.ts'
import { baseName, copyName, lastPart, savePathIn } from '../fileNames.ts'
import { noteSavedSpace } from '../layoutTabs.ts'
import { hasChanges } from '../place.ts'
import { findTabByPath } from '../tabs.ts'
import { DWG_SAVE_DISABLED_TEXT, DXF2DWG_NEEDED_TEXT, ODA_NEEDED_TEXT } from './dwgSave.ts'
import { lostReferences } from './lostReferences.ts'
import { tellOutdated } from './outdated.ts'
import { savedToast, untoldReport, verificationMessage } from './savedTexts.ts'
import {
  chooseDwgVersion,
  confirmDifferences,
  confirmDxf,
  confirmExperimentalDwg,
  confirmNewFile,
  confirmOverwrite,
  lossTexts,
  modalWithOdaLink,
} from './saveQuestions.ts'
import { blobOf, droppedBySave, type SavedFile, saveDwg, saveDxf } from './writing.ts'

/** Saves one tab; false when it was cancelled or failed. */
export type TabSave = (app: App, tab: DocState) => Promise<boolean>

/** Runs one save of a tab, with the state it has now as the save point. */
export async function guardedSave(
  app: App,
  save: TabSave,
  tab: DocState | null,
  endsWindow = false,
): Promise<boolean> {
  if (!tab) return false
  // First, since what becomes a step now may belong to a block editor that has to be settled.
  if (tab === app.active) app.handOver('save')
  if (!(await app.maySettle(tab, 'save'))) return false
  if (tab.saving) {
    toast('Still saving…', 2000)
    return false
  }
  const { session } = tab
  const isUnchanged = !hasChanges(tab)
  noteSavedSpace(tab)
  // Set again when the view is changed during the save, which is then a change of its own.
  const { viewTouched } = session
  session.viewTouched = false
  const ended: Promise<unknown> = Promise.resolve()
  const saving = { step: session.topStep, ended, isUnchanged, endsWindow }
  tab.saving = saving
  const running = save(app, tab).catch(saveFailed)
  saving.ended = running
  const saved = await running
  tab.saving = null
  if (!saved || tab.acceptedStep === saving.step) session.viewTouched ||= viewTouched
  return saved
}

async function saveFailed(error: unknown): Promise<false> {
  await message('Save failed', (error as Error).message)
  return false
}

/**
 * Where a save goes. Its dialog starts with the drawing that a recovered copy stands for. `loss`: what the
 * original would lose, should the user choose it there.
 */
function destination(tab: DocState, isCopy = false, loss: string | null = null) {
  const { file, recoveredFrom, incomplete, original, isBegunHere, session } = tab
  const name = recoveredFrom?.name ?? file.name
  const kept = incomplete?.path ?? (isCopy ? file.path : null)
  return {
    name: kept && kept === file.path ? copyName(name) : name,
    fromPath: homePath(tab),
    isBegunHere,
    read: file.read ?? recoveredFrom?.read,
    protect: kept ?? (loss && original?.path),
    loss: kept ? null : loss,
    // Not earlier: questions and answers of the host may have taken a while.
    onTaken: () => {
      if (tab.saving) tab.saving.step = session.topStep
    },
  }
}

/** What the file that the drawing came from would lose by such a save; null when that is nothing. */
function lossOfOriginal(
  { doc, original }: DocState,
  format: 'dxf' | 'dwg',
  version?: string,
): string | null {
  if (!original) return null
  const dropped = original.isOfCopy ? null : droppedBySave(doc, format, version)
  return dropped?.length === 0 ? null : lossTexts(lastPart(original.path), dropped).join('\n\n')
}

function noteLossTold({ saving }: DocState): void {
  if (saving) saving.isLossTold = true
}

/** Saves to where the drawing came from, or asks for a place. */
export async function saveTab(app: App, tab: DocState): Promise<boolean> {
  const { doc, file } = tab
  const { path, format, name } = file
  if (path) {
    const route = ctrlSaveRoute({
      format,
      odaWrite: format === 'dwg' && (await app.refreshDwgWrite()),
      tabVersion: tab.dwgVersion ?? null,
      header: tab.conversion?.dwgHeader ?? '',
    })
    if (route.action === 'dxf-overwrite' || route.action === 'dwg-writeback') {
      const version = 'version' in route ? route.version : undefined
      if (tab.incomplete?.path === path) {
        return (await confirmNewFile(tab)) && saveTabAs(app, tab, 'dxf', true)
      }
      // That would only bring back the old state over what a colleague has done.
      const isUnchanged = tab.saving?.isUnchanged
      if (isUnchanged && (await tellOutdated(tab, 'Nothing here needed saving. '))) return true
      const isOriginal = tab.original?.path === path
      const dropped = isOriginal ? droppedBySave(doc, version ? 'dwg' : 'dxf', version) : []
      const choice = dropped.length ? await confirmOverwrite(name, dropped) : 'overwrite'
      if (choice === 'new') {
        noteLossTold(tab)
        return saveTabAs(app, tab, version ? 'dwg' : 'dxf', true)
      }
      if (choice !== 'overwrite') return false
      return version ? writeDwg(app, tab, { version, path }) : writeDxf(app, tab, path)
    }
  }
  if (format === 'dwg' && !tab.dwgSaveAcked) {
    if (!(await confirmDxf(name, droppedBySave(doc, 'dxf')))) return false
    tab.dwgSaveAcked = true
    noteLossTold(tab)
  }
  return saveTabAs(app, tab, 'dxf')
}

/** Saves to a place the user chooses; for a copy, that can't be the file the drawing came from. */
export async function saveTabAs(
  app: App,
  tab: DocState,
  kind: 'dxf' | 'dwg',
  isCopy = false,
): Promise<boolean> {
  if (kind === 'dxf') return writeDxf(app, tab, null, isCopy)
  if (await app.refreshDwgWrite()) {
    const version = await chooseDwgVersion()
    return version !== null && writeDwg(app, tab, { version, path: null, isCopy })
  }
  if (app.allowDwgSave && app.libreWrite) return writeExperimentalDwg(app, tab, isCopy)
  const [title, reason] = app.allowDwgSave
    ? ['Save as DWG needs a converter', DXF2DWG_NEEDED_TEXT]
    : ['Save as DWG is turned off', DWG_SAVE_DISABLED_TEXT]
  const body = () => [reason, ODA_NEEDED_TEXT].map((text) => el('p', { text }))
  await modalWithOdaLink(title, body, [{ label: 'OK', value: true, primary: true }])
  return false
}

async function writeDxf(
  app: App,
  tab: DocState,
  path: string | null,
  isCopy = false,
): Promise<boolean> {
  const loss = path || isCopy ? null : lossOfOriginal(tab, 'dxf')
  const saved = await saveDxf(api, tab.doc, { path, ...destination(tab, isCopy, loss) })
  if (!saved) return false
  await afterSave(app, tab, saved, 'dxf')
  await tellSaved(tab, 'Saved', saved)
  return true
}

async function writeDwg(
  app: App,
  tab: DocState,
  { version, path, isCopy = false }: { version: string; path: string | null; isCopy?: boolean },
): Promise<boolean> {
  const loss = path || isCopy ? null : lossOfOriginal(tab, 'dwg', version)
  const saved = await saveDwg(api, tab.doc, {
    ...destination(tab, isCopy, loss),
    version,
    path,
    confirmDifferences: (verification) => confirmDifferences(verification, { oda: true }),
  })
  if (!saved) return false
  const { verification } = saved
  tab.dwgVersion = version
  await afterSave(app, tab, saved, 'dwg', verification.ok)
  const label = DWG_SAVE_VERSIONS.find(({ id }) => id === version)?.label ?? 'DWG'
  await tellSaved(tab, `Saved as ${label}`, saved, { backupNote: true })
  return true
}

async function writeExperimentalDwg(app: App, tab: DocState, isCopy: boolean): Promise<boolean> {
  if (!(await confirmExperimentalDwg(droppedBySave(tab.doc, 'dwg', 'r2000')))) return false
  noteLossTold(tab)
  // The question knows what this drawing loses, not what a recovered copy has lost before.
  const loss = tab.original?.isOfCopy ? lossOfOriginal(tab, 'dwg') : null
  const saved = await saveDwg(api, tab.doc, {
    ...destination(tab, isCopy, loss),
    confirmDifferences,
  })
  if (!saved) return false
  const { verification } = saved
  tab.dwgVersion = saved.version
  await afterSave(app, tab, saved, 'dwg', verification.ok)
  // How it differs was agreed to before it was written.
  if (!verification.ok) await tellSaved(tab, 'DWG saved', saved)
  else await message('DWG saved', withWarning(verificationMessage(verification), saved))
  return true
}

/** A window that closes takes its toasts along: what somebody should know is then said in a dialog. */
async function tellSaved(
  { file, saving }: DocState,
  base: string,
  saved: SavedFile,
  options?: { backupNote: boolean },
): Promise<void> {
  const { report, warning } = saved
  const isNews = warning || report?.skipped.size || report?.notes.length
  if (saving?.endsWindow && isNews) {
    await message('Drawing saved', savedToast(`${file.name} was saved`, saved)[0])
  } else toast(...savedToast(base, saved, options))
}

const withWarning = (text: string, { warning }: SavedFile) =>
  warning ? `${text}\n\n${warning}` : text

/**
 * Applies a finished save to its tab, adds to the warnings what the file has lost by its new place, and leaves
 * in the report only what the user hasn't been told. A file that differs from the drawing leaves it unsaved.
 */
async function afterSave(
  app: App,
  tab: DocState,
  saved: SavedFile,
  format: 'dxf' | 'dwg',
  clean = true,
): Promise<void> {
  if (!app.tabs.includes(tab)) return
  const { session, file } = tab
  const home = homePath(tab)
  const { path, read, warning } = saved
  const step = tab.saving?.step ?? session.topStep
  if (path) releasePath(app, tab, path, read?.realPath)
  const name = path ? lastPart(path) : `${baseName(file.name)}.${format}`
  const round = app.markupPanel.tabRound(tab)
  tab.file = { path, name, format, read }
  app.markupPanel.fileSaved(tab, round)
  const { original, saving } = tab
  const isOverOriginal = path !== null && path === original?.path
  if (isOverOriginal) tab.original = null
  tab.toldLosses ??= new Set()
  const untold = saved.report && untoldReport(saved.report, tab.toldLosses)
  // The question before an original is overwritten tells all that it loses.
  const isTold = saving?.isLossTold || (isOverOriginal && !original?.isOfCopy)
  saved.report = isTold ? null : untold
  if (clean) {
    const { viewTouched, viewPending } = session
    session.markSaved(step)
    Object.assign(session, { viewTouched, viewPending })
    tab.recoveredFrom = null
    tab.acceptedStep = undefined
    void app.autosave.discard(tab)
  } else tab.acceptedStep = step
  app.updateTitle()
  app.help.event('file:saved')
  // What was attached while there was no folder is looked for from the first one.
  for (const { xref } of ownXrefs(tab.doc)) xref.drawing ??= home ?? path
  const lost = await lostReferences(api, tab.doc, home, path)
  if (lost) saved.warning = warning ? `${warning} ${lost}` : lost
}

/** Another drawing was saved over the file of a tab: that one has neither the file nor its name any more. */
function releasePath(app: App, saved: DocState, path: string, realPath?: string): void {
  const others = app.tabs.filter((tab) => tab !== saved)
  const tab = findTabByPath(others, path, realPath)
  if (!tab) return
  let name = copyName(tab.file.name)
  while (others.some(({ file }) => file.name === name)) name = copyName(name)
  tab.file = { ...tab.file, path: null, read: null, name }
  tab.original = null
  tab.session.markSaved(-1)
}

/**
 * Lets the user choose where exported content goes; false when cancelled. `file` is the drawing that was
 * exported, which may not be the one in front any more. The bytes are of no use afterwards.
 */
export async function saveBytes(
  file: FileRecord,
  bytes: Uint8Array,
  extension: string,
  label: string,
  fileName = `${baseName(file.name)}.${extension}`,
): Promise<boolean> {
  const saved = await api.saveFile({
    bytes: await blobOf([bytes as Uint8Array<ArrayBuffer>]),
    defaultPath: savePathIn(file.path, fileName),
    filters: [{ name: label, extensions: [extension] }],
  })
  const text = `Exported ${extension.toUpperCase()}`
  if (saved?.warning) toast(`${text}. ${saved.warning}`, 10000)
  else if (saved) toast(text, 2000)
  return saved !== null
}
