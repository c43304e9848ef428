/** Which DWG version a save writes, and where saving an opened drawing goes. */

export interface DwgSaveVersion {
  id: string
  label: string
}

/** What the ODA File Converter is offered to write, newest first. */
export const DWG_SAVE_VERSIONS: readonly DwgSaveVersion[] = [
  2018, 2013, 2010, 2007, 2004, 2000,
].map((year) => ({ id: `acad${year}`, label: `AutoCAD ${year} DWG` }))

export const DEFAULT_DWG_SAVE_VERSION = 'acad2018'

/** The version codes that DWG files begin with. */
export const HEADER_VERSIONS: ReadonlyMap<string, string> = new Map([
  ['AC1032', 'acad2018'],
  ['AC1027', 'acad2013'],
  ['AC1024', 'acad2010'],
  ['AC1021', 'acad2007'],
  ['AC1018', 'acad2004'],
  ['AC1015', 'acad2000'],
])

/** Writing DWG with the experimental converter is on only when the user turned it on. */
export function dwgSaveAllowed(stored: unknown): boolean {
  return stored === true
}

function isOffered(version: unknown): version is string {
  return DWG_SAVE_VERSIONS.some(({ id }) => id === version)
}

export function dwgSaveVersionFrom(stored: unknown): string {
  return isOffered(stored) ? stored : DEFAULT_DWG_SAVE_VERSION
}

/** Versions with such an id are written by the ODA File Converter, all others by LibreDWG. */
export function isOdaDwgVersion(version: string): boolean {
  return /^acad\d{4}$/.test(version)
}

/** The version to save a DWG in again, from the start of the file; null when it isn't known. */
export function dwgVersionFromHeader(head: string | Uint8Array): string | null {
  const code =
    typeof head === 'string' ? head.slice(0, 6) : String.fromCharCode(...head.slice(0, 6))
  const known = HEADER_VERSIONS.get(code)
  if (known) return known
  const isOlder = /^AC\d\.\d/.test(code) || (/^AC\d{4}$/.test(code) && Number(code.slice(2)) < 1015)
  return isOlder ? 'acad2000' : null
}

/** The version the ODA File Converter writes for the one of an earlier save. */
function odaVersionOf(version: string | null | undefined): string | null {
  if (version === 'r2000' || version === 'r14') return 'acad2000'
  return isOffered(version) ? version : null
}

export type SaveRoute =
  /** Over the DXF, or a DXF beside the DWG once the user agreed, or wherever the user says. */
  | { action: 'dxf-overwrite' | 'dxf-confirm' | 'save-as' }
  | { action: 'dwg-writeback'; version: string }

export interface SavedDrawing {
  format: string
  odaWrite: boolean
  /** The version of this drawing's last DWG save. */
  tabVersion?: string | null
  /** What the DWG it came from begins with. */
  header?: string | null
}

/** Where saving goes for a drawing that has a file. */
export function ctrlSaveRoute({ format, odaWrite, tabVersion, header }: SavedDrawing): SaveRoute {
  if (format === 'dxf') return { action: 'dxf-overwrite' }
  if (format !== 'dwg') return { action: 'save-as' }
  if (!odaWrite) return { action: 'dxf-confirm' }
  const version = odaVersionOf(tabVersion) ?? dwgVersionFromHeader(header ?? '')
  return { action: 'dwg-writeback', version: version ?? DEFAULT_DWG_SAVE_VERSION }
}
