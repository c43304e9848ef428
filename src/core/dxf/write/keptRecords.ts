/** Writes the records that were kept as read, under new handles, and with them whatever they refer to. */
import { isSameName, nameKey } from '../../model/names.ts'
import type { Steps } from '../../model/steps.ts'
import type { Entity, KeptTarget } from '../../model/types.ts'
import { decodeCarets } from '../escapes.ts'
import { GONE, MARK, MARKS, PAGE_SETUPS } from '../read/keptRecords.ts'
import type { Sheet } from './blocks.ts'
import { encode } from './numberText.ts'
import { dictionary, type Entries } from './objects.ts'
import { Out } from './output.ts'
import { FIXED, hex, type Writing } from './writing.ts'

const MARKS_PER_STEP = 1024

export interface WrittenRecords {
  /** What the drawing's own dictionary names of them. */
  entries: Entries
  content: Out
}

/** Entities that the records refer to, by their ids; undefined stands for the spaces, a name for a block. */
type ReferredEntities = ReadonlyMap<string | undefined, Map<number, Entity | null>>

const LOOKED_PER_STEP = 1 << 14

/** To be called before any entity is written: the handles of those that the records refer to are noted then. */
export function* referredSteps({ doc, namedEntities }: Writing): Steps<ReferredEntities> {
  const referred = new Map<string | undefined, Map<number, Entity | null>>()
  for (const target of doc.kept?.targets ?? []) {
    if (target.kind !== 'entity') continue
    const ids = referred.get(target.block) ?? new Map<number, Entity | null>()
    referred.set(target.block, ids.set(target.id, null))
  }
  let looked = 0
  for (const [block, ids] of referred) {
    const holders = block === undefined ? [doc, ...(doc.layouts ?? [])] : [doc.blocks.get(block)]
    for (const holder of holders) {
      for (const entity of holder?.entities ?? []) {
        if (ids.has(entity.id)) {
          ids.set(entity.id, entity)
          namedEntities.set(entity, null)
        }
        if (++looked % LOOKED_PER_STEP === 0) yield
      }
    }
  }
  return referred
}

/** To be called when all else has its handle. */
export function* keptRecordSteps(
  writing: Writing,
  sheets: readonly Sheet[],
  referred: ReferredEntities,
): Steps<WrittenRecords> {
  const content = new Out()
  const { entries = [], targets = [] } = writing.doc.kept ?? {}
  const handles = entries.map(({ count }) => Array.from({ length: count }, () => writing.handle()))
  const named = (arePageSetups: boolean) =>
    entries.flatMap(({ isPageSetup, name }, i) =>
      isPageSetup === arePageSetups ? [[name, handles[i][0]] as const] : [],
    )
  const root = named(false)
  const pageSetups = named(true)
  const pageSetupOwner = pageSetups.length ? writing.handle() : 0
  if (pageSetups.length) {
    root.push([PAGE_SETUPS, pageSetupOwner])
    dictionary(content, pageSetupOwner, FIXED.root, pageSetups)
  }

  const valueOfTarget = (target: KeptTarget, isName: boolean): string => {
    if (target.kind !== 'entity') {
      const handle = handleOf(writing, sheets, target)
      return handle === null ? GONE : isName ? encode(target.name) : handle
    }
    const entity = referred.get(target.block)?.get(target.id)
    const handle = entity && writing.namedEntities.get(entity)
    return handle ? hex(handle) : GONE
  }
  let marks = 0
  for (const [i, { isPageSetup, text }] of entries.entries()) {
    const valueFor = (mark: string, place: number): string => {
      if (mark === MARKS.record) return hex(handles[i][place])
      if (mark === MARKS.dictionary) return hex(isPageSetup ? pageSetupOwner : FIXED.root)
      return valueOfTarget(targets[place], mark === MARKS.name)
    }
    let at = 0
    for (let mark = text.indexOf(MARK); mark >= 0; mark = text.indexOf(MARK, at)) {
      writeLines(content, text.slice(at, mark))
      const end = text.indexOf('\n', mark)
      const place = Number(text.slice(mark + 2, end < 0 ? undefined : end))
      content.ready(`${valueFor(text.slice(mark, mark + 2), place)}\r\n`)
      at = end < 0 ? text.length : end + 1
      if (++marks % MARKS_PER_STEP === 0) yield
    }
    if (at < text.length) writeLines(content, `${text.slice(at)}\n`)
  }
  return { entries: root, content }
}

/** Nothing that has to be written otherwise than it was read. */
const READY = /^[\n -\]_-~]*$/

/** Codes and values in turn, each with its line end; the last code may stand alone, its value to follow. */
function writeLines(o: Out, text: string): void {
  if (READY.test(text)) {
    o.ready(text.replaceAll('\n', '\r\n'))
    return
  }
  const lines = text.split('\n')
  const count = lines.length - 1
  for (let i = 0; i + 1 < count; i += 2) o.p(Number(lines[i]), decodeCarets(lines[i + 1]))
  if (count % 2) o.ready(`${lines[count - 1]}\r\n`)
}

/** Null for what is gone. */
function handleOf(
  writing: Writing,
  sheets: readonly Sheet[],
  { kind, name }: Extract<KeptTarget, { name: string }>,
): string | null {
  const text = (handle: number | undefined) => (handle === undefined ? null : hex(handle))
  switch (kind) {
    case 'LAYOUT':
    case 'SHEET': {
      const sheet = sheets.find((each) => isSameName(each.name, name))
      if (!sheet) return isSameName(name, 'Model') ? text(FIXED.modelLayout) : null
      return text(kind === 'LAYOUT' ? sheet.handle : sheet.record)
    }
    case 'BLOCK_RECORD':
      return isSameName(name, '*Model_Space') ? text(FIXED.modelRecord) : writing.blockHandle(name)
    default:
      return text(writing.tableRecords.get(`${kind} ${nameKey(name)}`))
  }
}
