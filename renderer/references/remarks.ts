/** What is wrong with a drawing's references, in plain words and with what helps. */
import type { Document, ExternalReference, LackingReference } from '../../src/core/model/types.ts'
import { lastName } from '../../src/core/xref/paths.ts'
import { listXrefs, type XrefRow } from '../../src/core/xref/records.ts'
import { type DocState, homePath } from '../app/docState.ts'
import { listed } from '../app/opening/openingNotes.ts'
import { hasChanges } from '../app/place.ts'
import { findTabByPath } from '../app/tabs.ts'
import { api } from '../bridge.ts'

const LACKING: Record<LackingReference['status'], string> = {
  pending: 'is not loaded yet. Reload shows it.',
  notfound: 'was not found, or lies outside the drawing folder and was not allowed.',
  unreadable: 'could not be read as a drawing.',
  circular: 'leads back to a drawing that contains it, and is left out there.',
  deep: 'is nested too deeply to be shown.',
  cut: 'is incomplete, and shown only in part. Reload shows the rest once the file is whole.',
  undrawn: "has objects that can't be shown",
}

/** Dashes may be too short to be seen at another scale; empty when they look as in their own drawing. */
export function dashRemark({ ltscale }: ExternalReference, { header }: Document): string {
  const own = header.ltscale || 1
  if (ltscale === undefined || ltscale === own) return ''
  return `Its linetype scale is ${ltscale}, this drawing's is ${own}: LTSCALE ${ltscale} shows its dashes as there.`
}

export function remarksOn({ name, path, block }: XrefRow, drawing: string | null): string[] {
  const file = lastName(path)
  switch (block.xref.status) {
    case 'pending':
      return [
        drawing
          ? `${name}: ${file} is not loaded yet. Reload shows it.`
          : `${name}: ${file} is looked for once this drawing is saved. Then Reload shows it.`,
      ]
    case 'notfound':
      return [
        drawing
          ? `${name}: there is no ${file} at its path or beside this drawing, or it was not allowed. If it was moved, Browse… points to its new place.`
          : `${name}: ${file} is looked for once this drawing is saved.`,
      ]
    case 'circular':
      return [
        `${name}: ${file} is this drawing itself. A drawing cannot be shown inside itself; Browse… chooses another file.`,
      ]
    case 'unreadable':
      return [`${name}: ${file} was found, but could not be read as a drawing.`]
    default:
      return (block.xref.lacking ?? []).map(({ path: inner, status, undrawn }) => {
        const isFile = status === 'cut' || status === 'undrawn'
        const which = inner === path && isFile ? file : `${lastName(inner)}, which it refers to,`
        const objects = undrawn ? `: ${listed(undrawn)}.` : ''
        return `${name}: ${which} ${LACKING[status]}${objects}`
      })
  }
}

/** A reference shows its file, not what another tab has of it; empty when both are the same. */
export function unsavedRemark({ block }: XrefRow, tabs: readonly DocState[]): string {
  const { status, resolved } = block.xref
  const tab = status === 'loaded' ? findTabByPath(tabs, resolved) : null
  if (!tab || !hasChanges(tab)) return ''
  return `${tab.file.name} is open with unsaved changes. Save it, and Reload shows them here.`
}

type FileChange = 'none' | 'changed' | 'gone'

/** What has become of the file of a loaded reference since. */
async function changeSince({ path, block }: XrefRow, drawing: string | null): Promise<FileChange> {
  const { status, version } = block.xref
  if (status !== 'loaded' || !version || !drawing || !api.xrefVersion) return 'none'
  const now = await api.xrefVersion(drawing, path).catch(() => version)
  if (now === version) return 'none'
  return now === null ? 'gone' : 'changed'
}

/** Whether the file of a loaded reference is still the one that was loaded; empty when it is. */
export async function changeOf(row: XrefRow, drawing: string | null): Promise<string> {
  const change = await changeSince(row, drawing)
  if (change === 'none') return ''
  const which = `${row.name}: ${lastName(row.path)}`
  return change === 'gone'
    ? `${which} is no longer at its path. What was loaded stays until this drawing is closed; Browse… points to its new place.`
    : `${which} has changed since it was loaded. Reload shows it as it is now.`
}

/** Which references of these drawings a plot shows as they were before their files were saved again. */
export async function outdatedIn(tabs: readonly DocState[]): Promise<string[]> {
  const rows = tabs.flatMap((tab) => listXrefs(tab.doc).map((row) => ({ ...row, tab })))
  const used = rows.filter(({ inserts }) => inserts > 0)
  const changes = await Promise.all(used.map((row) => changeSince(row, homePath(row.tab))))
  return used
    .filter((_, i) => changes[i] === 'changed')
    .map(
      ({ name, path, tab }) =>
        `${tab.file.name}: ${name} is plotted as it was loaded, but ${lastName(path)} has changed since. To reload it: View > External references…`,
    )
}
