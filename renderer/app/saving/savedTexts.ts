/** What the user reads after a save: what was written, what was left out, and whether a DWG matches. */
import { keptOutTexts } from '../../../src/core/dxf/write/unwritable.ts'
import type { WriteReport } from '../../../src/core/model/types.ts'
import { lastPart } from '../fileNames.ts'
import type { SavedFile, Verification } from './writing.ts'

const SHOWN_NOTES = 3

export function verificationMessage(
  verification: Verification,
  { oda = false }: { oda?: boolean } = {},
): string {
  if (verification.error !== undefined) {
    return `The DWG was written, but it could not be read back to check it (${verification.error}). Please open it in your CAD program to confirm, or save as DXF.`
  }
  if (verification.ok) return 'The saved DWG was read back and matches the drawing.'
  const { mismatched, looks } = verification
  const types = [...mismatched.keys(), ...looks].join(', ') || 'some objects'
  if (oda) {
    const reader =
      verification.converter === 'LibreDWG'
        ? 'the built-in LibreDWG converter'
        : 'the ODA File Converter'
    return `The saved DWG, read back through ${reader}, differs from your drawing for: ${types}. Open it in your CAD program to check those objects, or save as DXF.`
  }
  return `The saved DWG differs from your drawing for: ${types}. DWG writing is experimental (text rotation and some hatch edges can be lost). Saving as DXF is lossless for everything this program supports.`
}

/** Takes out of a report what is in `told` already, and puts the rest in there. */
export function untoldReport(report: WriteReport, told: Set<string>): WriteReport {
  const isNew = (what: string) => !told.has(what)
  const skipped = new Map([...report.skipped].filter(([what]) => isNew(what)))
  const notes = report.notes.filter(isNew)
  for (const what of [...skipped.keys(), ...notes]) told.add(what)
  return { ...report, skipped, notes }
}

/** The text after a save and how long it shows: longer the more there is to read. */
export function savedToast(
  base: string,
  { report, backup, warning }: Partial<Pick<SavedFile, 'report' | 'backup' | 'warning'>>,
  { backupNote = false }: { backupNote?: boolean } = {},
): [text: string, milliseconds: number] {
  const skipped = keptOutTexts(report?.skipped ?? new Map())
  const notes = [...new Set((report?.notes ?? []).filter(Boolean))]
  const parts = [base]
  if (skipped.length) parts.push(`Not written: ${skipped.join(', ')}`)
  if (notes.length) {
    const shown = notes.slice(0, SHOWN_NOTES).map((note) => note.replace(/\.$/, ''))
    const more = notes.length - shown.length
    parts.push(shown.join('. ') + (more > 0 ? ` (and ${more} more)` : ''))
  }
  const text = parts.join('. ')
  if (warning) return [`${text}. ${warning}`, 10000]
  if (parts.length > 1) return [text, notes.length ? 8000 : 6000]
  if (backupNote && backup) return [`${text} (previous file kept as ${lastPart(backup)})`, 3000]
  return [text, 1500]
}
