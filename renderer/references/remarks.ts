/** What is wrong with a drawing's references, in plain words and with what helps. */
import { codeOf } from '../../src/core/model/errors.ts'
import type { Document, ExternalReference, LackingReference } from '../../src/core/model/types.ts'
import { folderOf, lastName, samePath } from '../../src/core/xref/paths.ts'
import { listXrefs, type XrefRow } from '../../src/core/xref/records.ts'
import { type DocState, homePath } from '../app/docState.ts'
import { listed } from '../app/opening/openingNotes.ts'
import { hasChanges } from '../app/place.ts'
import { fileFrom } from '../app/saving/lostReferences.ts'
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

/**
 * Dashes may be too short to be seen at another scale; empty when they look as in their own drawing. They don't
 * grow with the reference, whose `scales` are those it is placed with.
 */
export function dashRemark(
  { ltscale }: ExternalReference,
  { header }: Document,
  scales: Iterable<number> = [1],
): string {
  const own = header.ltscale || 1
  if (ltscale === undefined) return ''
  const wanted = Array.from(scales, (scale) => [scale, rounded(ltscale * scale)] as const).filter(
    ([, fits]) => fits > 0,
  )
  // Placed with several scales, its dashes can't be right everywhere.
  if (!wanted.length || wanted.some(([, fits]) => Math.abs(fits - own) <= 1e-5 * own)) return ''
  const [[scale, fits]] = wanted
  const placed = rounded(scale) === 1 ? '' : ` and it is placed at ${rounded(scale)} times its size`
  return `Its linetype scale is ${ltscale}${placed}, this drawing's is ${own}: LTSCALE ${fits} shows its dashes as there.`
}

const rounded = (value: number): number => Number(value.toPrecision(6))

export function remarksOn(
  { name, path, block, inserts }: XrefRow,
  drawing: string | null,
): string[] {
  const file = lastName(path)
  switch (block.xref.status) {
    case 'pending':
      // Nothing waits for it.
      if (!inserts) return []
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
      return [`${name}: ${file} can't be read now, or is no drawing.`]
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
export function unsavedRemark(
  { block }: Pick<XrefRow, 'block'>,
  tabs: readonly DocState[],
): string {
  const { status, resolved } = block.xref
  const tab = status === 'loaded' ? findTabByPath(tabs, resolved) : null
  if (!tab || !hasChanges(tab)) return ''
  const { name, format } = tab.file
  const unsaved = `${name} is open with unsaved changes. Save it, and Reload shows them here.`
  return format === 'dwg' ? `${unsaved} If it is saved as a DXF, Browse… chooses that.` : unsaved
}

/** No server is asked for a file while one of its name lies beside the drawing, which may be another. */
export function standInRemark({ path, block }: XrefRow, drawing: string | null): string {
  const { status, resolved } = block.xref
  if (status !== 'loaded' || !resolved || !drawing || !/^[\\/]{2}/.test(path)) return ''
  const home = folderOf(drawing)
  if (!samePath(folderOf(resolved), home) || samePath(folderOf(path), home)) return ''
  return `${lastName(path)} is shown from the folder of this drawing. Its path leads to ${folderOf(path)}; if that one is meant, Browse… chooses it.`
}

interface FileChange {
  path: string
  /** Otherwise it was written again. */
  isGone: boolean
  /** Nobody knows: its drive doesn't answer. */
  isSilent?: boolean
}

/** What has become of the files that a loaded reference shows; null when they are as they were. */
async function changeSince(
  { path, block }: XrefRow,
  now: string | null,
): Promise<FileChange | null> {
  const { status, version, inner = [] } = block.xref
  const drawing = block.xref.drawing ?? now
  if (status !== 'loaded' || !drawing || !api.xrefVersion) return null
  let gone: FileChange | null = null
  for (const file of [{ path, version }, ...inner]) {
    if (!file.version) continue
    let found: string | null | undefined
    try {
      found = await api.xrefVersion(drawing, file.path, file.version)
    } catch (error) {
      if (codeOf(error) === 'ETIMEDOUT') return { path: file.path, isGone: false, isSilent: true }
      continue
    }
    if (found === null) gone ??= { path: file.path, isGone: true }
    else if (found !== file.version) return { path: file.path, isGone: false }
  }
  return gone
}

/** Whether the files of a loaded reference are still those that were loaded; empty when they are. */
export async function changeOf(row: XrefRow, drawing: string | null): Promise<string> {
  const { name, path, block } = row
  const change = await changeSince(row, drawing)
  const behind = await leftBehind(block.xref, drawing)
  if (!change) return behind && `${name}: ${behind}`
  const isInner = change.path !== path
  const which = `${name}: ${lastName(change.path)}${isInner ? ', which it refers to,' : ''}`
  if (change.isSilent) return `${which} can't be looked at, because its drive doesn't answer.`
  if (!change.isGone) {
    const help = behind || 'Reload shows it as it is now.'
    return `${which} has changed since it was loaded. ${help}`
  }
  const stays = `${which} is no longer at its path. What was loaded stays until this drawing is closed`
  return isInner ? `${stays}.` : `${stays}; Browse… points to its new place.`
}

/** What a drawing that was saved into another folder has left there; empty when it finds the same from its new one. */
async function leftBehind(xref: ExternalReference, now: string | null): Promise<string> {
  const { status, path, drawing } = xref
  if (status !== 'loaded' || !drawing || !now || folderOf(drawing) === folderOf(now)) return ''
  const found = await fileFrom(api, now, xref)
  const file = lastName(path)
  if (found === 'other') {
    return `${file} is still shown from the folder that this drawing was saved from. Its new folder leads to another ${file}, which Reload shows.`
  }
  return found === 'same'
    ? ''
    : `${file} is still in the folder that this drawing was saved from, and won't be found from the new one. Browse… points to where it is.`
}

/** A finished plot isn't kept back any longer for a drive that may have gone. */
const LONGEST_LOOK_MS = 3000

/** Which references of these drawings a plot lacks, or shows as they were before their files were saved again. */
export async function plotRemarks(tabs: readonly DocState[]): Promise<string[]> {
  const rows = tabs.flatMap((tab) => listXrefs(tab.doc).map((row) => ({ ...row, tab })))
  const used = rows.filter(({ inserts }) => inserts > 0)
  const late = new Promise<void>((resolve) => {
    setTimeout(resolve, LONGEST_LOOK_MS)
  })
  const changes = await Promise.all(
    used.map((row) =>
      Promise.race([
        changeSince(row, homePath(row.tab)),
        late.then(() => ({ path: row.path, isGone: false, isSilent: true })),
      ]),
    ),
  )
  return used.flatMap(({ name, path, block, tab }, i) => {
    const { status } = block.xref
    // Whoever has unloaded a reference doesn't want to see it.
    if (status !== 'loaded' && status !== 'unloaded')
      return `${tab.file.name}: ${name} is missing, because ${lastName(path)} isn't loaded. To load it: View > External references…`
    const change = changes[i]
    if (!change || change.isGone) return []
    if (change.isSilent)
      return `${tab.file.name}: ${name} is plotted as it was loaded. Its drive doesn't answer, so ${lastName(change.path)} may have changed since.`
    return `${tab.file.name}: ${name} is plotted as it was loaded, but ${lastName(change.path)} has changed since. To reload it: View > External references…`
  })
}
