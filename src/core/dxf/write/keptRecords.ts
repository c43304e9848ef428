/** Writes the records that were kept as read, under new handles, and with them whatever they refer to. */
import { isSameName, nameKey } from '../../model/names.ts'
import type { Steps } from '../../model/steps.ts'
import type { Entity, KeptTarget } from '../../model/types.ts'
import { withoutCarets } from '../escapes.ts'
import { isReference, LAYER_NAME, PAGE_SETUPS } from '../keptGroups.ts'
import type { Sheet } from './blocks.ts'
import { dictionary, type Entries, ownedObject } from './objects.ts'
import { Out } from './output.ts'
import { FIXED, hex, type Writing } from './writing.ts'

const RECORDS_PER_STEP = 256
const GONE = '0'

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
  const { kept } = writing.doc
  if (!kept) return { entries: [], content }
  const handles = kept.records.map(() => writing.handle())
  const named = (arePageSetups: boolean) =>
    kept.entries
      .filter(({ isPageSetup }) => isPageSetup === arePageSetups)
      .map(({ name, place }) => [name, handles[place]] as const)
  const entries = named(false)
  const pageSetups = named(true)
  let pageSetupOwner = 0
  if (pageSetups.length) {
    pageSetupOwner = writing.handle()
    entries.push([PAGE_SETUPS, pageSetupOwner])
    dictionary(content, pageSetupOwner, FIXED.root, pageSetups)
  }
  const isPageSetup = new Set(pageSetups.map(([, handle]) => handle))

  const valueOfTarget = (code: number, place: string): string => {
    const target = place ? kept.targets[Number(place)] : undefined
    if (!target) return GONE
    if (target.kind === 'record') return hex(handles[target.place])
    if (target.kind === 'entity') {
      const entity = referred.get(target.block)?.get(target.id)
      const handle = entity && writing.namedEntities.get(entity)
      return handle ? hex(handle) : GONE
    }
    const handle = handleOf(writing, sheets, target)
    if (handle === null) return GONE
    return code === LAYER_NAME ? target.name : handle
  }
  for (const [place, { type, owner, extension, groups }] of kept.records.entries()) {
    const handle = handles[place]
    const dictionaryHandle = isPageSetup.has(handle) ? pageSetupOwner : FIXED.root
    const ownerHandle = owner === undefined ? dictionaryHandle : handles[owner]
    const own = extension === undefined ? null : handles[extension]
    ownedObject(content, type, handle, ownerHandle, [], own)
    const lines = groups.split('\n')
    for (let i = 0; i + 1 < lines.length; i += 2) {
      const code = Number(lines[i])
      if (isReference(code)) content.p(code, valueOfTarget(code, lines[i + 1]))
      else content.pairs(withoutCarets([[code, lines[i + 1]]]))
    }
    if (place % RECORDS_PER_STEP === 0) yield
  }
  return { entries, content }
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
