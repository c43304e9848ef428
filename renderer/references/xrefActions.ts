/**
 * What the External References panel does to one reference. Loading and unloading change only what the
 * drawing shows; pointing a reference at another file is a step.
 */
import { codeOf } from '../../src/core/model/errors.ts'
import type { Session } from '../../src/core/model/session.ts'
import { runSliced } from '../../src/core/model/steps.ts'
import type { Document } from '../../src/core/model/types.ts'
import { samePath } from '../../src/core/xref/paths.ts'
import {
  listXrefs,
  loadXrefSteps,
  unloadXref,
  type XrefBlock,
  type XrefRow,
} from '../../src/core/xref/records.ts'
import {
  allowOutside,
  LEVELS,
  loadDrawingImages,
  loadOneXref,
  MOST_QUESTIONS,
  refusalTracker,
  XrefFiles,
} from '../app/opening/references.ts'
import { fileVersionOf } from '../app/saving/writing.ts'
import { api } from '../bridge.ts'
import { chooseDrawing, readChosen, writtenPath } from './picking.ts'

export interface ReferencingDrawing {
  doc: Document
  session: Session
  path: string | null
}

/** Answers a message; an empty one when there is nothing to say, null when nothing was done. */
export type XrefAction = (drawing: ReferencingDrawing, name: string) => Promise<string | null>

export function xrefStatusLabel({ block, status }: XrefRow): string {
  if (block.xref.status === 'unreadable') return 'Unreadable'
  return block.xref.status === 'circular' ? 'Circular reference' : status
}

export const reloadReference: XrefAction = async ({ doc, path }, name) => {
  if (!path && doc.blocks.get(name)?.xref?.status === 'loaded') {
    return `${name}: save this drawing first; references are looked for from its folder`
  }
  const tracker = refusalTracker()
  const files = new XrefFiles(api, path)
  const read = tracker.wrap(files.find)
  const pictures = {
    imageRead: tracker.wrap((host: string, image: string) => api.imageRead(host, image)),
  }
  const load = async () => {
    const status = await loadOneXref(doc, name, read, files.parse, {
      chain: path ? [path] : [],
      depth: LEVELS,
      host: path,
    })
    if (status === 'loaded') await loadDrawingImages(pictures, doc, path, { retry: true })
    return status
  }
  let status = await load()
  let asked = 0
  // What the reference refers to may lie elsewhere as well, and is known only once it has loaded.
  for (let question = 0; question < MOST_QUESTIONS && path && !tracker.declined; question++) {
    const fresh = tracker.refused.slice(asked)
    if (!fresh.length) break
    asked = tracker.refused.length
    if (!(await allowOutside(api, path, fresh))) break
    files.askAgain()
    status = await load()
  }
  if (status === 'loaded') return `${name}: loaded`
  if (tracker.refused.length) return `${name}: not loaded (outside the drawing folder)`
  const row = listXrefs(doc).find((listed) => listed.name === name)
  return row ? `${name}: ${xrefStatusLabel(row)}` : ''
}

export const unloadReference: XrefAction = async ({ doc }, name) => {
  unloadXref(doc, name)
  return `${name} unloaded`
}

export const browseReference: XrefAction = async ({ doc, session, path }, name) => {
  const file = await chooseDrawing(path)
  const before = doc.blocks.get(name)
  if (!file || !before?.xref) return null
  // An undo brings the old record back; it must not claim content that has since been replaced.
  unloadXref(doc, name)
  const block: XrefBlock = {
    ...before,
    entities: [],
    xref: { ...before.xref, path: writtenPath(path, file) },
  }
  session.transact('Xref path', (tx) => tx.block(name, block))
  /** False when the step was undone while the file was read. */
  const isThere = () => doc.blocks.get(name)?.xref === block.xref
  if (samePath(file.path, path)) {
    unloadXref(doc, name, 'circular')
    return ''
  }
  try {
    const version = (await fileVersionOf(api, file.path))?.version
    const source = await readChosen(file, new AbortController())
    if (!isThere()) return ''
    await runSliced(loadXrefSteps(doc, name, source, file.path))
    block.xref.version = version
  } catch (error) {
    if (codeOf(error) === 'CANCELLED') return `${name}: not loaded`
    if (isThere()) unloadXref(doc, name, 'unreadable')
  }
  return ''
}
