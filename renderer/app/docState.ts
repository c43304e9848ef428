/** What the window keeps for one open drawing: its session, file, current properties and how it was last seen. */
import type { FileVersion } from '../../src/api/contract.ts'
import { BYLAYER, getLayer } from '../../src/core/model/document.ts'
import { Session } from '../../src/core/model/session.ts'
import type { Color, Document } from '../../src/core/model/types.ts'
import type { CompareState } from '../compare/compareState.ts'
import type { ConversionRecord } from './opening/conversion.ts'
import { Places } from './place.ts'

/** The file behind a drawing; `path` is null until it was saved or when it was read from bytes. */
export interface FileRecord {
  path: string | null
  name: string
  format: 'dxf' | 'dwg'
  /** Byte length, when the window itself read the file. */
  size?: number
  /** The file as it was read or last saved: a save looks whether another program changed it since. */
  read?: FileVersion | null
}

/** What new objects are drawn with. */
export interface CurrentProperties {
  layer: string
  color: Color
  linetype: string
  lineweight: number
  alpha?: number
}

/** One file tab. Modules that keep more for each drawing declare their field here. */
export interface DocState {
  readonly id: number
  doc: Document
  session: Session
  file: FileRecord
  state: CurrentProperties
  /** Where the user is in it, and how everything was last seen. */
  readonly places: Places

  /** No file has named what it refers to: full paths are there only because it had no folder. */
  isBegunHere: boolean
  /** Null when the drawing wasn't read from a DWG. */
  conversion?: ConversionRecord | null
  /** The file ended early; saving must not replace it with the part that was read. */
  incomplete?: { path: string | null; section: string | null; objects: number } | null
  /**
   * The file that the drawing was read from, until it is written over from this tab: it may hold more than the
   * drawing does. Of a copy that was recovered, nobody knows what else was in its file.
   */
  original?: { path: string; isOfCopy?: boolean } | null
  /** What saves left out, as far as the user was told. */
  toldLosses?: Set<string>
  /**
   * A save is running. `step` is the top undo step of the state being written. `isUnchanged`: the drawing held no
   * changes when it began. `isLossTold`: a question has said what it leaves out. `endsWindow`: the window closes
   * after it.
   */
  saving?: {
    step: number
    ended: Promise<unknown>
    isUnchanged: boolean
    endsWindow: boolean
    isLossTold?: boolean
  } | null
  /** The top undo step of a state whose file differs from the drawing, which the user accepted. */
  acceptedStep?: number
  /** The user agreed to save this drawing, once a DWG, as DXF. */
  dwgSaveAcked?: boolean
  /** The version of the last DWG written from this tab. */
  dwgVersion?: string
  /** What an autosave copy stands for, until the drawing is saved again. `isOutdated`: the file may be newer. */
  recoveredFrom?: (Pick<FileRecord, 'path' | 'name' | 'read'> & { isOutdated?: boolean }) | null
  autosaveId?: string
  /** The undo state of the last autosave copy; null once the copy is gone. */
  autosavedSig?: string | null
  /** The $INSUNITS code that a drawing without units is taken to be in, for this run. */
  assumedUnits?: number
  /** Only for the result of a compare. */
  compare?: CompareState
}

/** What a recovered drawing goes on with. */
export interface Recovery {
  autosaveId: string
  recoveredFrom: NonNullable<DocState['recoveredFrom']>
  round?: string
}

/** The file from whose folder a drawing's references count; null when it has none yet. */
export function homePath({ file, recoveredFrom }: Pick<DocState, 'file' | 'recoveredFrom'>) {
  return file.path ?? recoveredFrom?.path ?? null
}

let lastId = 0

export function createDocState(doc: Document, file: FileRecord): DocState {
  const current = getLayer(doc, doc.header.currentLayer ?? '0')
  const own = current?.xrefDep === undefined ? current : null
  const layer = own ?? getLayer(doc, '0') ?? doc.layers.values().next().value
  lastId += 1
  const session = new Session(doc)
  return {
    id: lastId,
    doc,
    session,
    file: { ...file },
    isBegunHere: file.path === null,
    original: file.path === null ? null : { path: file.path },
    state: { layer: layer?.name ?? '0', color: BYLAYER, linetype: 'BYLAYER', lineweight: -1 },
    places: new Places(doc, session),
  }
}
