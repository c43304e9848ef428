/**
 * Records of the drawing's dictionaries that only other programs go by, such as named page setups. Each is kept
 * with all it owns, if everything that these refer to is kept as well; else it counts as lost. They are looked for
 * before the entities are read, and kept when it shows what came of those.
 */
import { parseLayoutObject } from '../../model/layouts.ts'
import { isSameName } from '../../model/names.ts'
import type { KeptRecord, KeptRecords, KeptTarget } from '../../model/types.ts'
import { decodeU } from '../escapes.ts'
import { isReference, LAYER_NAME, PAGE_SETUPS } from '../keptGroups.ts'
import { eachRecord, type PairRange, Rec, recordEnd } from '../records.ts'
import type { TokenStream } from '../tokens.ts'
import type { ReadContext } from './readContext.ts'
import { decodedTags } from './tables.ts'

/** What a page setup shades its 3D views like. */
const SHADING = 333
const EXTENSION = '{ACAD_XDICTIONARY'
const REACTORS = '{ACAD_REACTORS'

/** Records that say all there is to know about them, in every release. */
const PLAIN: ReadonlySet<string> = new Set([
  'DICTIONARY',
  'DICTIONARYVAR',
  'XRECORD',
  'PLOTSETTINGS',
  'ACDBPLACEHOLDER',
])

const MODEL = 'Model'
const MODEL_SPACE = '*Model_Space'

const owns = (code: number): boolean => code >= 350 && code <= 369

interface Entry {
  isPageSetup: boolean
  name: string
  /** The first pairs of what the dictionary holds under this name and all that this owns, each with its owner's. */
  members: Map<number, number | undefined>
}

export class RecordKeeper {
  private readonly tk: TokenStream
  private readonly context: ReadContext
  /** The first pair of each object by its handle. */
  private readonly objects = new Map<number, number>()
  private readonly entries: Entry[] = []
  private readonly taken = new Set<number>()
  /** What handles outside of the objects stand for; null when the file has them, but the drawing doesn't. */
  private readonly others = new Map<number, KeptTarget | null>()

  /** `ofApplications` are the handles of what the root dictionary holds for them. */
  constructor(
    tk: TokenStream,
    objects: readonly PairRange[],
    root: Rec,
    ofApplications: readonly string[],
    context: ReadContext,
  ) {
    this.tk = tk
    this.context = context
    for (const rec of eachRecord(tk, objects)) this.objects.set(this.handleOf(rec), rec.a)
    const entries = this.entriesOf(root.a)
    const pageSetups = entries.find(({ name }) => name === PAGE_SETUPS)
    const dictionary = pageSetups && this.objects.get(pageSetups.handle)
    for (const { name, handle } of dictionary === undefined ? [] : this.entriesOf(dictionary)) {
      this.find(name, handle, true)
    }
    const names = new Map(entries.map(({ name, handle }) => [handle, name]))
    for (const text of ofApplications) {
      const handle = Number.parseInt(text, 16)
      this.find(names.get(handle) ?? '', handle, false)
    }
  }

  private handleOf(rec: Rec): number {
    const pair = rec.find(rec.type === 'DIMSTYLE' ? 105 : 5)
    return pair < 0 ? Number.NaN : this.tk.handle(pair)
  }

  private recordAt(at: number): Rec {
    return new Rec(this.tk, at, recordEnd(this.tk, at, this.tk.count))
  }

  private entriesOf(dictionary: number): { name: string; handle: number }[] {
    const { tk, a, b } = this.recordAt(dictionary)
    const entries: { name: string; handle: number }[] = []
    for (let i = a + 1; i + 1 < b; i++) {
      if (this.isEntry(i)) entries.push({ name: decodeU(tk.val(i)), handle: tk.handle(i + 1) })
    }
    return entries
  }

  /** Whether a name in a dictionary leads to an object. */
  private isEntry(i: number): boolean {
    const { codes } = this.tk
    return codes[i] === 3 && owns(codes[i + 1]) && this.objects.has(this.tk.handle(i + 1))
  }

  private find(name: string, handle: number, isPageSetup: boolean): void {
    const members = this.membersFrom(handle)
    if (members) this.entries.push({ isPageSetup, name, members })
    else this.lose(isPageSetup)
  }

  private lose(isPageSetup: boolean): void {
    this.context.lose(isPageSetup ? 'pageSetup' : 'drawingData')
  }

  /** An object and all that it owns; null when something of it can't be kept. */
  private membersFrom(handle: number): Entry['members'] | null {
    const { tk, objects, taken, context } = this
    const first = objects.get(handle)
    if (first === undefined) return null
    const members: Entry['members'] = new Map([[first, undefined]])
    const referred: number[] = []
    for (const at of members.keys()) {
      const rec = this.recordAt(at)
      if (taken.has(at) || !PLAIN.has(rec.type)) return null
      taken.add(at)
      // Some programs list what they don't write; where nothing is left, it was lost on the way here.
      if (rec.has(3) && rec.type === 'DICTIONARY' && !this.entriesOf(at).length) return null
      for (let i = at + 1; i < rec.b; i++) {
        const code = tk.codes[i]
        const named = isReference(code) && code !== LAYER_NAME ? tk.handle(i) : 0
        if (!named) continue
        const object = objects.get(named)
        if (!owns(code)) {
          if (object === undefined) referred.push(named)
        } else if (object === undefined) {
          if (rec.type !== 'DICTIONARY') return null
        } else if (!members.has(object)) members.set(object, at)
      }
    }
    for (const each of referred) context.referred.set(each, null)
    return members
  }

  /** To be called when the tables, entities and layouts are there. */
  keep(tables: readonly PairRange[]): void {
    const { entries, context } = this
    if (!entries.length) return
    this.findOthers(tables)
    const kept: KeptRecords = { entries: [], records: [], targets: [], applications: [] }
    const applications = new Set<string>()
    for (const entry of entries) {
      const { isPageSetup, name } = entry
      const place = kept.records.length
      const own = this.copied(entry, place, kept.targets.length)
      if (!own) {
        this.lose(isPageSetup)
        continue
      }
      kept.entries.push({ isPageSetup, name, place })
      for (const record of own.records) kept.records.push(record)
      for (const target of own.targets) kept.targets.push(target)
      for (const name of own.applications) applications.add(name)
    }
    kept.applications = [...applications]
    if (kept.entries.length) context.doc.kept = kept
  }

  /** The records of an entry, from these places on; null when they refer to something that isn't kept. */
  private copied(
    { members }: Entry,
    firstRecord: number,
    firstTarget: number,
  ): Omit<KeptRecords, 'entries'> | null {
    const { tk } = this
    const places = new Map(Array.from(members.keys(), (at, i) => [at, firstRecord + i] as const))
    const [records, targets, applications]: [KeptRecord[], KeptTarget[], string[]] = [[], [], []]
    for (const [at, owner] of members) {
      const rec = this.recordAt(at)
      const { extension, body } = headOf(rec)
      const lines: (string | number)[] = []
      for (let i = body; i < rec.b; i++) {
        const code = tk.codes[i]
        if (code === 3 && rec.type === 'DICTIONARY' && !this.isEntry(i)) {
          i++
          continue
        }
        let value: string | number = tk.val(i).replace(/[\r\n]+/g, ' ')
        if (code === 1001) applications.push(decodeU(value))
        if (isReference(code)) {
          const target = code === LAYER_NAME ? this.layer(value) : this.target(tk.handle(i), places)
          if (target === null) return null
          // The release that is written doesn't know this group, which says nothing here.
          if (!target && code === SHADING && rec.type === 'PLOTSETTINGS') continue
          value = target ? firstTarget + targets.push(target) - 1 : ''
        }
        lines.push(code, value)
      }
      const record: KeptRecord = { type: rec.type, groups: lines.join('\n') }
      if (owner !== undefined) record.owner = places.get(owner)
      if (extension >= 0) record.extension = places.get(this.objects.get(tk.handle(extension))!)
      records.push(record)
    }
    return { records, targets, applications }
  }

  private layer(name: string): KeptTarget | undefined {
    const known = this.context.layerAsDefined(decodeU(name))
    return this.context.doc.layers.has(known) ? { kind: 'LAYER', name: known } : undefined
  }

  /** Undefined when the file has no such object, null when only the drawing doesn't. */
  private target(
    handle: number,
    places: ReadonlyMap<number, number>,
  ): KeptTarget | null | undefined {
    if (!handle) return undefined
    const object = this.objects.get(handle)
    if (object === undefined) return this.others.get(handle)
    const place = places.get(object)
    if (place !== undefined) return { kind: 'record', place }
    const rec = this.recordAt(object)
    if (rec.type !== 'LAYOUT') return null
    const name = parseLayoutObject(decodedTags(rec)).name
    const isKept = this.context.doc.layouts?.some((layout) => isSameName(layout.name, name))
    return isKept || isSameName(name, MODEL) ? { kind: 'LAYOUT', name } : null
  }

  /** Finds out what the handles outside of the objects stand for. */
  private findOthers(tables: readonly PairRange[]): void {
    const { tk, context, others } = this
    const { referred, doc } = context
    if (!referred.size) return
    const blocks = new Map(Array.from(doc.blocks, ([name, { entities }]) => [entities, name]))
    for (const [handle, found] of referred) {
      if (!found) continue
      const block = blocks.get(found.list)
      others.set(handle, {
        kind: 'entity',
        id: found.id,
        ...(block === undefined ? {} : { block }),
      })
    }
    for (const rec of eachRecord(tk, tables)) {
      const handle = this.handleOf(rec)
      if (referred.has(handle)) others.set(handle, this.tableRecord(rec))
    }
    if (others.size === referred.size) return
    for (let i = 0; i < tk.count; i++) {
      if (tk.codes[i] !== 5 && tk.codes[i] !== 105) continue
      const handle = tk.handle(i)
      if (referred.has(handle) && !others.has(handle)) others.set(handle, null)
    }
  }

  private tableRecord(rec: Rec): KeptTarget | null {
    const { doc } = this.context
    const name = rec.str(2)
    switch (rec.type) {
      case 'LAYER':
        return this.layer(rec.str(2)) ?? null
      case 'LTYPE':
      case 'STYLE':
      case 'DIMSTYLE':
        return name ? { kind: rec.type, name } : null
      case 'BLOCK_RECORD': {
        if (doc.blocks.has(name) || isSameName(name, MODEL_SPACE)) return { kind: rec.type, name }
        const sheet = doc.layouts?.find(({ block }) => isSameName(block ?? '', name))
        return sheet ? { kind: 'SHEET', name: sheet.name } : null
      }
      default:
        return null
    }
  }
}

/** Where the groups begin that a record has for itself, and the pair that names its own dictionary, or -1. */
function headOf({ tk, a, b }: Rec): { extension: number; body: number } {
  let extension = -1
  let list = ''
  let i = a + 1
  for (; i < b; i++) {
    const code = tk.codes[i]
    if (code === 102 && [EXTENSION, REACTORS, '}'].includes(tk.val(i).trim()))
      list = tk.val(i).trim()
    else if (code === 360 && list === EXTENSION) extension = i
    else if (code !== 5 && code !== 330) break
  }
  return { extension, body: i }
}
