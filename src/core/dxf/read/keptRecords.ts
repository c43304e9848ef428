/**
 * Records of the drawing's dictionaries that only other programs go by, such as named page setups. Each is kept
 * with all it owns, if everything that these refer to is kept as well; else it counts as lost. They are looked for
 * before the entities are read, and kept when it shows what came of those.
 */
import { parseLayoutObject } from '../../model/layouts.ts'
import { isSameName } from '../../model/names.ts'
import type { KeptRecords, KeptTarget } from '../../model/types.ts'
import { decodeU } from '../escapes.ts'
import { eachRecord, type PairRange, Rec, recordEnd } from '../records.ts'
import { isReference, LAYER_NAME, type TokenStream } from '../tokens.ts'
import type { ReadContext } from './readContext.ts'
import { decodedTags } from './tables.ts'

/** The dictionary of the named page setups. */
export const PAGE_SETUPS = 'ACAD_PLOTSETTINGS'
/** What a page setup shades its 3D views like. */
const SHADING = 333
const EXTENSION = '{ACAD_XDICTIONARY'
const REACTORS = '{ACAD_REACTORS'

/**
 * What stands for a handle in the lines of an entry: after a character that no text has, a letter tells whose
 * it is, and mostly a number which one.
 */
export const MARK = '\u0001'
export const MARKS = {
  /** A record of the entry, by its place. */
  record: `${MARK}r`,
  /** The dictionary that holds the entry. */
  dictionary: `${MARK}d`,
  /** One of the targets. */
  target: `${MARK}t`,
  /** The name of one of them, not its handle. */
  name: `${MARK}n`,
} as const

/** The handle of nothing. */
export const GONE = '0'
const MOST_LINES = 1000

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
  /** What the dictionary holds under this name and all that this owns, by their places among the members. */
  from: number
  to: number
}

export class RecordKeeper {
  private readonly tk: TokenStream
  private readonly context: ReadContext
  /** The first pair of each object by its handle. */
  private readonly objects = new Map<number, number>()
  private readonly entries: Entry[] = []
  /** The first pairs of all objects that may be kept, the places of their owners, and those of themselves. */
  private readonly members: number[] = []
  private readonly owners: number[] = []
  private readonly places = new Map<number, number>()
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

  private hasEntry({ a, b }: Rec): boolean {
    for (let i = a + 1; i + 1 < b; i++) if (this.isEntry(i)) return true
    return false
  }

  /** Whether a name in a dictionary leads to an object. */
  private isEntry(i: number): boolean {
    const { codes } = this.tk
    return codes[i] === 3 && owns(codes[i + 1]) && this.objects.has(this.tk.handle(i + 1))
  }

  private find(name: string, handle: number, isPageSetup: boolean): void {
    const from = this.members.length
    if (this.addMembers(handle)) {
      this.entries.push({ isPageSetup, name, from, to: this.members.length })
    } else this.lose(isPageSetup)
  }

  private lose(isPageSetup: boolean): void {
    this.context.lose(isPageSetup ? 'pageSetup' : 'drawingData')
  }

  private addMember(at: number, owner: number): void {
    this.places.set(at, this.members.length)
    this.members.push(at)
    this.owners.push(owner)
  }

  /** Adds an object and all that it owns; false when something of it can't be kept. */
  private addMembers(handle: number): boolean {
    const { tk, objects, places, members, context } = this
    const first = objects.get(handle)
    if (first === undefined || places.has(first)) return false
    const from = members.length
    const referred: number[] = []
    this.addMember(first, -1)
    for (let owner = from; owner < members.length; owner++) {
      const rec = this.recordAt(members[owner])
      if (!PLAIN.has(rec.type)) return false
      const isDictionary = rec.type === 'DICTIONARY'
      // Some programs list what they don't write; where nothing is left, it was lost on the way here.
      if (isDictionary && rec.has(3) && !this.hasEntry(rec)) return false
      for (let i = rec.a + 1; i < rec.b; i++) {
        const code = tk.codes[i]
        const named = isReference(code) && code !== LAYER_NAME ? tk.handle(i) : 0
        if (!named) continue
        const object = objects.get(named)
        if (!owns(code)) {
          if (object === undefined) referred.push(named)
        } else if (object === undefined) {
          if (!isDictionary) return false
        } else {
          const place = places.get(object)
          if (place === undefined) this.addMember(object, owner)
          else if (place < from) return false
        }
      }
    }
    for (const each of referred) context.referred.set(each, null)
    return true
  }

  /** To be called when the tables, entities and layouts are there. */
  keep(tables: readonly PairRange[]): void {
    const { entries, context } = this
    if (!entries.length) return
    this.findOthers(tables)
    const kept: KeptRecords = { entries: [], targets: [], types: [], applications: [] }
    const types = new Set<string>()
    const applications = new Set<string>()
    for (const entry of entries) {
      const { isPageSetup, name, from, to } = entry
      const targets: KeptTarget[] = []
      const text = this.textOf(entry, kept.targets.length, targets)
      if (text === null) {
        this.lose(isPageSetup)
        continue
      }
      kept.entries.push({ isPageSetup, name, count: to - from, text })
      for (const target of targets) kept.targets.push(target)
      for (const at of this.members.slice(from, to)) this.noteNames(at, types, applications)
    }
    kept.types = [...types]
    kept.applications = [...applications]
    if (kept.entries.length) context.doc.kept = kept
  }

  private noteNames(at: number, types: Set<string>, applications: Set<string>): void {
    const { tk } = this
    types.add(tk.name(at))
    for (let i = at + 1; i < tk.count && tk.codes[i] !== 0; i++) {
      if (tk.codes[i] === 1001) applications.add(decodeU(tk.name(i)))
    }
  }

  /** The records of an entry; null when they refer to something that isn't kept. `targets` begin at a place of the whole list. */
  private textOf(entry: Entry, firstTarget: number, targets: KeptTarget[]): string | null {
    const { tk } = this
    const parts: string[] = []
    const lines: string[] = []
    for (let member = entry.from; member < entry.to; member++) {
      // Very many short texts that wait to be joined take longer than all else.
      if (lines.length > MOST_LINES) parts.push(lines.splice(0).join('\n'))
      const { type, a, b } = this.recordAt(this.members[member])
      const { extension, body } = headOf(tk, a, b)
      lines.push(this.headLines(entry, member, type, extension))
      let from = body
      const takeUpTo = (i: number) => {
        // Comments are left out, and there may be nothing else.
        const taken = from < i ? tk.lines(from, i) : ''
        if (taken) lines.push(unmarked(taken))
        from = i + 1
      }
      for (let i = body; i < b; i++) {
        const code = tk.codes[i]
        // No file may hold these, which come from a damaged one.
        if (code < 0) return null
        if (code === 3 && type === 'DICTIONARY' && !this.isEntry(i)) {
          takeUpTo(i)
          from = ++i + 1
        } else if (isReference(code)) {
          takeUpTo(i)
          const value = this.reference(i, entry, firstTarget, targets)
          if (value === null) return null
          // The release that is written doesn't know this group, which says nothing then.
          if (value !== GONE || code !== SHADING || type !== 'PLOTSETTINGS') {
            lines.push(`${code}\n${value}`)
          }
        }
      }
      takeUpTo(b)
    }
    return [...parts, ...lines].join('\n')
  }

  /** What every record begins with: its handle, its owner, and the dictionary that it may have for itself. */
  private headLines(entry: Entry, member: number, type: string, extension: number): string {
    const isOwned = member > entry.from
    const owner = isOwned ? MARKS.record + (this.owners[member] - entry.from) : MARKS.dictionary
    const own = extension < 0 ? undefined : this.placeIn(entry, this.tk.handle(extension))
    const dictionary =
      own === undefined ? '' : `102\n${EXTENSION}\n360\n${MARKS.record}${own}\n102\n}\n`
    const reactors = `102\n${REACTORS}\n330\n${owner}\n102\n}\n`
    return `0\n${type}\n5\n${MARKS.record}${member - entry.from}\n${reactors}${dictionary}330\n${owner}`
  }

  /** The value of a group that refers to something; null when that isn't kept. */
  private reference(
    i: number,
    entry: Entry,
    firstTarget: number,
    targets: KeptTarget[],
  ): string | null {
    const { tk } = this
    const isName = tk.codes[i] === LAYER_NAME
    const place = isName ? undefined : this.placeIn(entry, tk.handle(i))
    if (place !== undefined) return MARKS.record + place
    const target = isName ? this.layer(tk.val(i)) : this.target(tk.handle(i))
    if (!target) return target === null ? null : GONE
    return (isName ? MARKS.name : MARKS.target) + (firstTarget + targets.push(target) - 1)
  }

  private layer(name: string): KeptTarget | undefined {
    const known = this.context.layerAsDefined(decodeU(name))
    return this.context.doc.layers.has(known) ? { kind: 'LAYER', name: known } : undefined
  }

  /** The place of an object among the records of an entry, if it is one of them. */
  private placeIn({ from, to }: Entry, handle: number): number | undefined {
    const place = this.places.get(this.objects.get(handle) ?? -1)
    return place !== undefined && place >= from && place < to ? place - from : undefined
  }

  /** Undefined when the file has no such object, null when only the drawing doesn't. */
  private target(handle: number): KeptTarget | null | undefined {
    if (!handle) return undefined
    const object = this.objects.get(handle)
    if (object === undefined) return this.others.get(handle)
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
    for (let i = 1; i < tk.count; i++) {
      // Other groups 5 only tell of an order, also that of objects that are gone.
      if (tk.codes[i - 1] !== 0 || (tk.codes[i] !== 5 && tk.codes[i] !== 105)) continue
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

/** A damaged file may hold the character, too. */
const unmarked = (lines: string): string =>
  lines.includes(MARK) ? lines.replaceAll(MARK, ' ') : lines

/** Where the groups begin that a record has for itself, and the pair that names its own dictionary, or -1. */
function headOf(tk: TokenStream, a: number, b: number): { extension: number; body: number } {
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
