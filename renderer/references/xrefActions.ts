/**
 * What the External References panel does to one reference. Whatever changes what the drawing's file says of it is a
 * step: where it lies, and whether it is to be shown. Reading it anew isn't.
 */
import { codeOf } from '../../src/core/model/errors.ts'
import type { Session } from '../../src/core/model/session.ts'
import { runSliced } from '../../src/core/model/steps.ts'
import type { Document, ExternalReference } from '../../src/core/model/types.ts'
import { loadOneXref, refusalTracker, wholeNow } from '../../src/core/xref/loading.ts'
import { samePath } from '../../src/core/xref/paths.ts'
import {
  isXref,
  listXrefs,
  loadXrefSteps,
  matchContent,
  unloadXref,
  type XrefBlock,
  type XrefRow,
} from '../../src/core/xref/records.ts'
import type { DocState } from '../app/docState.ts'
import { loadDrawingImages } from '../app/opening/images.ts'
import { allowOutside, LEVELS, MOST_QUESTIONS } from '../app/opening/references.ts'
import { XrefFiles } from '../app/opening/xrefFiles.ts'
import { fileVersionOf } from '../app/saving/writing.ts'
import { api } from '../bridge.ts'
import { chooseDrawing, readChosen, writtenPath } from './picking.ts'
import { unsavedRemark } from './remarks.ts'

export interface ReferencingDrawing {
  doc: Document
  session: Session
  path: string | null
  /** The drawings that are open, this one among them. */
  tabs?: readonly DocState[]
}

/** Answers a message; an empty one when there is nothing to say, null when nothing was done. */
export type XrefAction = (drawing: ReferencingDrawing, name: string) => Promise<string | null>

/** References whose content is on its way. */
export const beingLoaded = new WeakSet<ExternalReference>()

/** A step that changes what the file says of a reference. The old record keeps its content, for an undo. */
function changeReference(
  { doc, session }: ReferencingDrawing,
  before: XrefBlock,
  label: string,
  change: Pick<ExternalReference, 'status'> & Partial<ExternalReference>,
): XrefBlock {
  const { lacking: _, inner: __, ...xref } = { ...before.xref, ...change }
  const block = { ...before, entities: [], xref }
  beingLoaded.add(xref)
  session.transact(label, (tx) => tx.block(block.name, block))
  matchContent(doc)
  return block
}

const isInPart = ({ block }: XrefRow): boolean =>
  block.xref.lacking?.some(({ status }) => status === 'cut') ?? false

export function xrefStatusLabel(row: XrefRow): string {
  const { block, status } = row
  if (isInPart(row)) return 'Incomplete'
  if (block.xref.status === 'unreadable') return 'Unreadable'
  if (block.xref.status === 'pending' && status !== 'Unreferenced') return 'Not loaded'
  return block.xref.status === 'circular' ? 'Circular reference' : status
}

export const reloadReference: XrefAction = async (drawing, name) => {
  const { doc, path, tabs = [] } = drawing
  const before = doc.blocks.get(name)
  const isUnloaded = before?.xref?.status === 'unloaded'
  if (!path && (isUnloaded || before?.xref?.status === 'loaded')) {
    return `${name}: save this drawing first; references are looked for from its folder`
  }
  if (isXref(before) && isUnloaded) {
    changeReference(drawing, before, 'Reload xref', { status: 'pending' })
  }
  const asked = doc.blocks.get(name)?.xref
  const isTakenBack = () => doc.blocks.get(name)?.xref !== asked
  const tracker = refusalTracker()
  const files = new XrefFiles(api, path)
  const read = tracker.wrap(files.find)
  const load = async (keepsWhole: boolean) => {
    const status = await loadOneXref(doc, name, read, files.parse, {
      showsWhole: keepsWhole ? wholeNow(doc, name) : undefined,
      chain: path ? [path] : [],
      depth: LEVELS,
      host: path,
    })
    if (status === 'loaded') {
      await loadDrawingImages({ imageRead: api.imageRead, tracker }, doc, path, { retry: true })
    }
    return status
  }
  let status = await load(true)
  let told = 0
  // What the reference refers to may lie elsewhere as well, and is known only once it has loaded.
  for (let question = 0; question < MOST_QUESTIONS && path && !tracker.declined; question++) {
    const fresh = tracker.refused.slice(told)
    if (!fresh.length || isTakenBack()) break
    told = tracker.refused.length
    if (!(await allowOutside(api, path, fresh))) break
    files.askAgain()
    status = await load(status !== 'loaded')
  }
  if (isTakenBack()) {
    if (asked) beingLoaded.delete(asked)
    return ''
  }
  if (status === 'kept') {
    return `${name}: the file is incomplete or can't be read, as while it is being written. What was loaded before stays.`
  }
  const row = listXrefs(doc).find((listed) => listed.name === name)
  if (status === 'loaded') {
    const loaded = `${name}: ${row && isInPart(row) ? 'loaded in part' : 'loaded'}`
    const unsaved = row && unsavedRemark(row, tabs)
    return unsaved ? `${loaded} as last saved. ${unsaved}` : loaded
  }
  if (tracker.refused.length) return `${name}: not loaded (outside the drawing folder)`
  return row ? `${name}: ${xrefStatusLabel(row)}` : ''
}

export const unloadReference: XrefAction = async (drawing, name) => {
  const before = drawing.doc.blocks.get(name)
  if (isXref(before) && before.xref.status !== 'unloaded') {
    changeReference(drawing, before, 'Unload xref', { status: 'unloaded' })
  }
  return `${name} unloaded`
}

export const browseReference: XrefAction = async (drawing, name) => {
  const { doc, path } = drawing
  const file = await chooseDrawing(path)
  if (!file) return null
  const isItself = samePath(file.path, path)
  let source: Document | null = null
  let version: string | undefined
  try {
    version = (await fileVersionOf(api, file.path))?.version
    if (!isItself) source = await readChosen(file, new AbortController())
  } catch (error) {
    if (codeOf(error) === 'CANCELLED') return null
  }
  const before = doc.blocks.get(name)
  if (!isXref(before)) return null
  const { xref } = changeReference(drawing, before, 'Xref path', {
    path: writtenPath(path, file),
    status: 'pending',
  })
  if (source) {
    await runSliced(loadXrefSteps(doc, name, source, file.path))
    Object.assign(xref, { version, drawing: path })
    if (xref.status === 'pending') beingLoaded.delete(xref)
  } else unloadXref(doc, name, isItself ? 'circular' : 'unreadable')
  return ''
}
