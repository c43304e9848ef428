/**
 * Which blocks from elsewhere a drawing has already, be they from the clipboard or from a symbol file: a socket stays
 * that socket, and is counted as one. It is the same when all that it shows is, as far as a saved drawing can tell.
 */
import { blocksLeadingTo } from '../blocks/nesting.ts'
import { arrowKey, DRAWN_ARROWS } from '../dimension/arrows.ts'
import { isDimensionBlock } from '../dimension/blockNames.ts'
import { parseDxfSteps } from '../dxf/read/readDxf.ts'
import { isDefined } from '../dxf/write/changes.ts'
import { unwritable } from '../dxf/write/unwritable.ts'
import { writeDxfSteps } from '../dxf/write/writeDxf.ts'
import { ownDimStyle } from '../model/dimensionStyles.ts'
import { newDocument } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Steps } from '../model/steps.ts'
import type { Block, Document, Entity } from '../model/types.ts'
import { blockShownBy } from '../objects/entityNames.ts'
import { NameFinder } from './neededNames.ts'

/** What names from elsewhere mean here. */
export interface Translation {
  /** How a block of this name would be called, were it new. */
  block?(name: string): string
  /** Whether two external references, or two pictures, are the same file, as each drawing finds it from its folder. */
  isSameReference?(there: Block, here: Block): boolean
  isSamePicture?(there: string, here: string): boolean
}

const AS_WRITTEN: Required<Translation> = {
  block: (name) => name,
  isSameReference: () => false,
  isSamePicture: (there, here) => there === here,
}

/** Pairs of a block from elsewhere and the one here that takes its place. */
type Pairs = Map<Block, Block>

export class KnownBlocks {
  private readonly there: Document
  private readonly here: Document
  private readonly translation: Required<Translation>
  private readonly blocksThere: NameFinder<Block>
  private readonly blocksHere: NameFinder<Block>
  /** The names here, by the key of the name that they were made from when that was taken. */
  private readonly copies = new Map<string, string[]>()
  /** Those that people don't name, but for the pictures of dimensions, by what they were made from. */
  private readonly anonymous = new Map<string, string[]>()
  private readonly namesHere = new Map<Block, string>()
  /** Blocks that show the one being edited: none of them can go into it. */
  private readonly closed: ReadonlySet<string>
  private readonly known: Pairs = new Map()
  private readonly compared = new Map<Block, Map<Block, Pairs | null>>()

  constructor(there: Document, here: Document, translation: Translation = {}) {
    this.there = there
    this.here = here
    this.translation = { ...AS_WRITTEN, ...translation }
    this.blocksThere = new NameFinder(there.blocks)
    this.blocksHere = new NameFinder(new Map(here.blocks))
    this.closed = here.blockEdit ? blocksLeadingTo(here, here.blockEdit.name) : new Set()
    for (const [name, block] of here.blocks) {
      this.namesHere.set(block, name)
      const stem = stemOf(name)
      if (stem !== null) listed(this.copies, stem).push(name)
      else if (name.startsWith('*') && !isDimensionBlock(name))
        listed(this.anonymous, kindOf(block)).push(name)
    }
  }

  /** What all blocks from there that this drawing has are called here, by the keys of their names. */
  *findAll(): Steps<Map<string, string>> {
    const found = new Map<string, string>()
    const isAnonymous = ([name]: readonly [string, Block]) => Number(name.startsWith('*'))
    // What only others show is the same as theirs, so these come first.
    const blocks = [...this.there.blocks].sort((a, b) => isAnonymous(a) - isAnonymous(b))
    for (const [name, block] of blocks) {
      const known = yield* this.find(name, block)
      if (known !== null) found.set(nameKey(name), known)
    }
    return found
  }

  /** What the block is called here; null when there is none like it. */
  *find(name: string, block: Block): Steps<string | null> {
    for (const candidate of this.candidates(this.translation.block(name), block)) {
      if (this.closed.has(nameKey(candidate))) continue
      const here = this.here.blocks.get(candidate)!
      if (isArrow(name) || (yield* this.isSame(block, here))) return candidate
    }
    return null
  }

  private *candidates(name: string, block: Block): Generator<string> {
    const own = this.blocksHere.key(name)
    if (!name.startsWith('*')) {
      if (own !== null) yield* [own, ...(this.copies.get(nameKey(name)) ?? [])]
      return
    }
    const match = this.known.get(block)
    if (match) yield this.namesHere.get(match)!
    // Each dimension has a picture of its own, which changes with it.
    if (isDimensionBlock(name)) return
    if (own !== null) yield own
    for (const other of this.anonymous.get(kindOf(block)) ?? []) {
      const { entities } = this.here.blocks.get(other)!
      const isAlike = (e: Entity, place: number) =>
        isEqual(asShown(e, this.here), asShown(block.entities[place], this.there))
      if (entities.every(isAlike)) yield other
    }
  }

  private *isSame(there: Block, here: Block): Steps<boolean> {
    const pairs: Pairs = new Map([[there, here]])
    // A map grows while it is walked through.
    for (const [one, other] of pairs) {
      if (this.known.get(one) === other) continue
      const inner = yield* this.shownInside(one, other)
      if (!inner) return false
      for (const [block, match] of inner) {
        if ((pairs.get(block) ?? match) !== match) return false
        pairs.set(block, match)
      }
    }
    for (const [one, other] of pairs) this.known.set(one, other)
    return true
  }

  /** What two blocks show inside, which has to be the same as well; null when they differ in anything else. */
  private *shownInside(there: Block, here: Block): Steps<Pairs | null> {
    const results = this.compared.get(there) ?? new Map<Block, Pairs | null>()
    this.compared.set(there, results)
    let inner = results.get(here)
    if (inner === undefined) {
      inner = yield* this.compare(there, here)
      results.set(here, inner)
    }
    return inner
  }

  private *compare(there: Block, here: Block): Steps<Pairs | null> {
    const inner: Pairs = new Map()
    if (there.xref || here.xref) return this.translation.isSameReference(there, here) ? inner : null
    const ones = there.entities.filter((entity) => isKept(entity, this.there, this.blocksThere))
    const others = here.entities.filter((entity) => isKept(entity, this.here, this.blocksHere))
    if (ones.length !== others.length || !isEqual(there.base, here.base)) return null
    // One with a name of its own is no shape of a dynamic block any more.
    const { effectiveName = '' } = there
    if (nameKey(here.effectiveName ?? effectiveName) !== nameKey(effectiveName)) return null
    const doubtful: [Entity, Entity][] = []
    for (const position of ones.keys()) {
      if (position % BATCH === 0) yield
      const one = asShown(ones[position], this.there)
      const other = asShown(others[position], this.here)
      if (one.type !== other.type || !this.showSame(one, other, inner)) return null
      if (isEqual(one, other)) continue
      if (!isEqual(placeOf(one), placeOf(other))) return null
      doubtful.push([one, other])
    }
    // Mostly the first one tells.
    for (let from = 0, count = 1; from < doubtful.length; from += count, count *= 10) {
      if (!(yield* this.areSavedAlike(doubtful.slice(from, from + count)))) return null
    }
    return inner
  }

  /** Whether what two entities name may be the same: their linetype, and the block or picture that they show. */
  private showSame(one: Entity, other: Entity, inner: Pairs): boolean {
    if (linetypeOf(one, this.there) !== linetypeOf(other, this.here)) return false
    if (one.type === 'IMAGE' && other.type === 'IMAGE') {
      return this.translation.isSamePicture(one.path, other.path)
    }
    const [name, match] = [blockShownBy(one), blockShownBy(other)]
    if (name === undefined || match === undefined) return name === match
    if (isArrow(name) && nameKey(name) === nameKey(match)) return true
    const [there, here] = [this.blocksThere.find(name)?.[1], this.blocksHere.find(match)?.[1]]
    if (!there || !here || !this.areNamesakes(name, match)) return false
    if ((inner.get(there) ?? here) !== here) return false
    inner.set(there, here)
    return true
  }

  /** What nobody named may have any such name here. */
  private areNamesakes(there: string, here: string): boolean {
    if (there.startsWith('*') && here.startsWith('*')) return true
    const key = nameKey(this.translation.block(there))
    return key === nameKey(here) || key === stemOf(here)
  }

  /** A save writes some things in another way, such as the direction of a text, and leaves out others. */
  private *areSavedAlike(pairs: readonly (readonly [Entity, Entity])[]): Steps<boolean> {
    const { there, here } = this
    const doc = newDocument()
    doc.linetypes = new Map([...there.linetypes, ...here.linetypes])
    doc.textStyles = new Map([...there.textStyles, ...here.textStyles])
    doc.dimStyles = new Map([...(there.dimStyles ?? []), ...(here.dimStyles ?? [])])
    doc.blocks.set(ANY_BLOCK, { name: ANY_BLOCK, base: { x: 0, y: 0 }, entities: [] })
    for (const entity of pairs.flat()) {
      const copy = { ...entity, id: doc.entities.length + 1 }
      doc.entities.push('block' in copy ? { ...copy, block: ANY_BLOCK } : copy)
    }
    const { entities } = yield* parseDxfSteps(yield* writeDxfSteps(doc))
    return (
      entities.length === doc.entities.length &&
      pairs.every((_, i) => isEqual(entities[2 * i], entities[2 * i + 1]))
    )
  }
}

const ANY_BLOCK = '*U1'
/** Entities compared between two looks at the clock. */
const BATCH = 1000

function listed<Key>(lists: Map<Key, string[]>, key: Key): string[] {
  const list = lists.get(key) ?? []
  lists.set(key, list)
  return list
}

/** The key of the name that this one was made from, as pasting (DOOR$0) or placing a symbol (DOOR (2)) makes it. */
function stemOf(name: string): string | null {
  const made = /^(.+)(?:\$\d+| \(\d+\))$/.exec(name)
  return made && nameKey(made[1])
}

/** Blocks that every program draws alike. */
const isArrow = (name: string): boolean => name.startsWith('_') && DRAWN_ARROWS.has(arrowKey(name))

const kindOf = ({ effectiveName = '', entities }: Block): string =>
  `${entities.length} ${nameKey(effectiveName)}`

/** A save leaves out the names of those that the drawing lacks. */
const linetypeOf = ({ linetype }: Entity, doc: Document): string =>
  linetype && isDefined(doc.linetypes, linetype) ? nameKey(linetype) : 'BYLAYER'

/** By a save; the windows of a sheet show nothing in a block. */
function isKept(entity: Entity, doc: Document, blocks: NameFinder<Block>): boolean {
  if (entity.type === 'VIEWPORT') return false
  const shown = blockShownBy(entity)
  return shown === undefined ? unwritable(entity, doc) === null : blocks.key(shown) !== null
}

/**
 * A leader with the arrowhead that it shows, be that by its style or by itself. A dimension shows its picture, which
 * is compared with it.
 */
function asShown(e: Entity, doc: Document): Entity {
  if (e.type === 'DIMENSION') return { ...e, dimOverrides: undefined }
  if (e.type !== 'LEADER') return e
  const { DIMSCALE, DIMASZ, DIMLDRBLK = '' } = ownDimStyle(doc, e)
  return { ...e, dimOverrides: { DIMSCALE, DIMASZ, DIMLDRBLK } }
}

/** What no save changes: most blocks that differ are told apart by it, which is far quicker. */
function placeOf(e: Entity): unknown {
  switch (e.type) {
    case 'LINE':
      return [e.p1, e.p2]
    case 'CIRCLE':
    case 'ARC':
      return [e.c, e.r]
    case 'LWPOLYLINE':
      return e.vertices.map(({ x, y }) => ({ x, y }))
    case 'POINT':
    case 'INSERT':
    case 'MTEXT':
      return e.p
    default:
      return null
  }
}

/** What says nothing about an entity, or the same as other fields do in the words of its file. */
const SILENT: ReadonlySet<string> = new Set([
  'id',
  'raw',
  'table',
  'names',
  'styleH',
  // Compared by what they lead to.
  'linetype',
  'block',
  'path',
])
const NAMES: ReadonlySet<string> = new Set(['layer', 'style', 'textStyle', 'styleName'])

/** Whether two pieces of drawing data say the same. The last digits of a number say nothing: a save can change them. */
function isEqual(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (typeof one === 'number' && typeof other === 'number') {
    return Math.abs(one - other) <= 1e-11 * Math.max(1, Math.abs(one), Math.abs(other))
  }
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  const [fields, others] = [one, other] as Record<string, unknown>[]
  for (const key in fields) {
    if (SILENT.has(key) || isEqual(fields[key], others[key])) continue
    const [name, match] = [fields[key], others[key]]
    const areNames = NAMES.has(key) && typeof name === 'string' && typeof match === 'string'
    if (!areNames || nameKey(name) !== nameKey(match)) return false
  }
  for (const key in others) {
    if (fields[key] === undefined && others[key] !== undefined && !SILENT.has(key)) return false
  }
  return true
}
