/**
 * Copying between drawings: a fragment is a small drawing of its own that holds the copied entities and
 * every named thing they need. It travels as DXF text, so other programs can take it too.
 */
import { anonBlockName, blockNamed, isDimensionBlock } from '../dimension/blockNames.ts'
import { dimRegenNotes } from '../dimension/picture.ts'
import { parseDxfSteps } from '../dxf/read/readDxf.ts'
import { unwritable } from '../dxf/write/unwritable.ts'
import { writeDxfSteps } from '../dxf/write/writeDxf.ts'
import { transformEntity } from '../geometry/transform.ts'
import { separateMarkups } from '../markups/copies.ts'
import { cloneEntity, deepCopy, MM_PER_UNIT, newDocument, rootOf } from '../model/document.ts'
import { makeInsert } from '../model/entities.ts'
import { nameKey } from '../model/names.ts'
import type { Session, Tx } from '../model/session.ts'
import { drain, type Steps } from '../model/steps.ts'
import type { Block, Document, Entity, ExternalReference, Matrix, Point } from '../model/types.ts'
import { type NewNames, rename } from '../objects/entityNames.ts'
import { folderOf, joinRel, relativePath, samePath } from '../xref/paths.ts'
import { KnownBlocks, type Translation } from './knownBlocks.ts'
import { addMissingTables, adoptMlineStyle, NameFinder, Needs } from './neededNames.ts'
import {
  keepLengthFactor,
  keepLook,
  type PastedDimension,
  pastedDimension,
  withUsedStyles,
} from './pastedDimensions.ts'

export interface PasteOptions {
  /** Where the fragment's base point goes. */
  at?: Point | null
  /** Keeps the coordinates, whatever `at` says. */
  orig?: boolean
  /** Inserts everything as one new block. */
  asBlock?: boolean
  /** The $INSUNITS code that lengths count in where it goes; that of the drawing when absent. */
  units?: number
  /** The file that it goes to: references are written as seen from there, so that they can move together. */
  drawing?: string | null
}

export interface PasteResult {
  entities: Entity[]
  scale: number
  /** Blocks that had to take another name. */
  renamed: [from: string, to: string][]
  /** External references that are new to the drawing, and so not loaded yet. */
  references: string[]
  /** What dimensions of other programs lose by being measured anew in other units. */
  notes: string[]
  /** What can't be moved to its place, counted by name. */
  leftOut: Map<string, number>
  block: string | null
}

/** The factor between lengths in two $INSUNITS codes; 1 when either has no unit. */
export function unitScale(from: number, to: number): number {
  const [source, target] = [from, to].map((code) =>
    Object.hasOwn(MM_PER_UNIT, code) ? MM_PER_UNIT[code] : null,
  )
  return source && target ? source / target : 1
}

/** Entities copied or placed between two looks at the clock. */
const BATCH = 500

/** The entities with these ids in the space shown, as a drawing of their own. */
export function buildFragment(
  doc: Document,
  ids: Iterable<number>,
  base: Point | null = null,
): Document {
  return drain(buildFragmentSteps(doc, ids, base))
}

function* buildFragmentSteps(
  doc: Document,
  ids: Iterable<number>,
  base: Point | null,
  units = rootOf(doc).units,
  drawing: string | null = null,
): Steps<Document> {
  const { header } = rootOf(doc)
  const fragment = newDocument()
  fragment.units = units ?? 0
  if (header.ltscale) fragment.header.ltscale = header.ltscale
  if (base) fragment.header.insbase = { x: base.x, y: base.y }

  // In drawing order, so that copies cover each other as their sources do.
  const wanted = new Set(ids)
  const selected = doc.entities.filter(({ id }) => wanted.has(id))
  for (const [position, entity] of selected.entries()) {
    const copy = cloneEntity(entity, fragment)
    fragment.entities.push(copy)
    if (copy.type === 'DIMENSION') keepLengthFactor(doc, copy)
    if (position % BATCH === 0) yield
  }

  const needs = new Needs(doc)
  needs.visit(selected)
  needs.copyTables(fragment)
  for (const [name, block] of needs.blocks) {
    const copy = deepCopy(block.xref ? { ...block, entities: [] } : block)
    fragment.blocks.set(name, findable(copy, drawing))
  }
  const { images } = rootOf(doc)
  for (const { entities } of [fragment, ...fragment.blocks.values()]) {
    for (const entity of entities) moveFile(entity, (path) => images?.get(path)?.file ?? path)
  }
  return fragment
}

/** Lets a picture name its file in another way. */
export function moveFile(entity: Entity, written: (path: string) => string): void {
  if (entity.type !== 'IMAGE' || !entity.path) return
  const path = written(entity.path)
  if (path === entity.path) return
  entity.path = path
  if (entity.def) entity.def = { ...entity.def, path }
}

/** The path of an external reference may count from the drawing's folder, which says nothing elsewhere. */
function findable(block: Block, drawing: string | null): Block {
  const { xref } = block
  if (xref?.status === 'loaded' && xref.resolved) xref.path = xref.resolved
  else if (xref) xref.path = pathFrom(drawing, xref)
  return block
}

const pathFrom = (drawing: string | null, { path }: ExternalReference): string =>
  joinRel(folderOf(drawing ?? ''), path)

/** What the text of a fragment can't hold, counted by name: among others the windows of sheets. */
export function keptOutOfFragment(doc: Document, entities: readonly Entity[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const entity of entities) {
    const name = entity.type === 'VIEWPORT' ? entity.type : unwritable(entity, doc)
    if (name !== null) counts.set(name, (counts.get(name) ?? 0) + 1)
  }
  return counts
}

/** The fragment as text for the clipboard. */
export function fragmentDxf(
  doc: Document,
  ids: Iterable<number>,
  base: Point | null = null,
): string {
  return drain(fragmentDxfSteps(doc, ids, base))
}

/**
 * `units` is the $INSUNITS code that lengths count in there; that of the drawing when absent. `drawing` is the file
 * that it comes from.
 */
export function* fragmentDxfSteps(
  doc: Document,
  ids: Iterable<number>,
  base: Point | null = null,
  units?: number,
  drawing?: string | null,
): Steps<string> {
  return yield* writeDxfSteps(yield* buildFragmentSteps(doc, ids, base, units, drawing))
}

/**
 * Entities added before the window may go on. Of so many at most, what is shown is patched, not built anew.
 */
const ADDED_AT_ONCE = 1000

const DXF_START = /^(0[^\S\r\n]*\r?\n\s*SECTION|999[^\S\r\n]*\r?\n)/

/** A clipboard text without what may stand in front of a drawing; null when it isn't one. */
export function drawingText(text: string | null | undefined): string | null {
  const content = (text ?? '').replace(/^\uFEFF/, '').trimStart()
  return DXF_START.test(content) ? content : null
}

/** The fragment in a clipboard text; null when it holds no drawing objects. */
export function readFragment(text: string | null | undefined): Document | null {
  return drain(readFragmentSteps(text))
}

export function* readFragmentSteps(text: string | null | undefined): Steps<Document | null> {
  const content = drawingText(text)
  if (content === null) return null
  try {
    const fragment = yield* parseDxfSteps(content)
    return fragment.entities.length ? fragment : null
  } catch {
    return null
  }
}

/** A name like this one that isn't taken; `taken` holds keys of names. */
function freeName(name: string, taken: ReadonlySet<string>): string {
  const anonymous = /^(\*[A-Z_]+)\d*$/i.exec(name)
  const stem = anonymous ? anonymous[1] : `${name}$`
  let number = anonymous ? 1 : 0
  while (taken.has(nameKey(`${stem}${number}`))) number++
  return `${stem}${number}`
}

/** The same for a block of the drawing. That of a dimension never takes a name that an undo could bring back. */
export function freeBlockName(doc: Document, name: string, taken: ReadonlySet<string>): string {
  if (!isDimensionBlock(name)) return freeName(name, taken)
  let free = anonBlockName(doc)
  while (taken.has(nameKey(free))) free = anonBlockName(doc)
  return free
}

/** Adds the fragment to the space shown, as one undo step. */
export function pasteFragment(
  s: Session,
  fragment: Document,
  options: PasteOptions = {},
): PasteResult {
  return drain(pasteFragmentSteps(s, fragment, options))
}

/**
 * Very many objects are added a few at a time, and become one undo step as they come. So between two steps
 * nothing else may change the drawing: whoever is about to runs the rest at once.
 */
export function* pasteFragmentSteps(
  s: Session,
  fragment: Document,
  { at = null, orig = false, asBlock = false, units, drawing = null }: PasteOptions = {},
): Steps<PasteResult> {
  const { doc } = s
  const scale = unitScale(fragment.units ?? 0, units ?? rootOf(doc).units ?? 0)
  const base = fragment.header.insbase ?? { x: 0, y: 0 }
  const to = at && !orig ? at : { x: base.x * scale, y: base.y * scale }
  const matrix: Matrix = [scale, 0, 0, scale, to.x - scale * base.x, to.y - scale * base.y]
  const leftOut = new Map<string, number>()
  const moved = yield* movedSteps(fragment.entities, matrix, leftOut)
  const known = yield* new KnownBlocks(fragment, doc, filesIn(doc, drawing)).findAll()
  const label = asBlock ? 'Paste as Block' : 'Paste'
  const { placed, result } = s.transact(label, (tx) => {
    const paste = new Paste(tx, fragment, known, drawing, leftOut, scale)
    const placed = paste.place(moved, matrix)
    const { renamed, references, notes } = paste
    const result: PasteResult = {
      entities: [],
      scale,
      renamed,
      references,
      notes,
      leftOut,
      block: null,
    }
    if (asBlock && placed.length) {
      result.block = freeName('A$C', paste.taken)
      tx.block(result.block, { name: result.block, base: { x: to.x, y: to.y }, entities: placed })
      result.entities = [tx.add(makeInsert(result.block, to))]
    } else {
      separateMarkups(doc, [placed])
      result.entities = placed
      for (const entity of placed.slice(0, ADDED_AT_ONCE)) tx.add(entity)
    }
    return { placed, result }
  })
  if (asBlock) return result
  const step = s.undoStack.at(-1)
  for (let next = ADDED_AT_ONCE; next < placed.length; next += ADDED_AT_ONCE) {
    yield next / placed.length
    s.transact(label, (tx) => {
      for (const entity of placed.slice(next, next + ADDED_AT_ONCE)) tx.add(entity)
    })
    s.fold(step)
  }
  return result
}

/** What is pasted names its files as the drawing `drawing` finds them. */
export function filesIn(doc: Document, drawing: string | null): Translation {
  return {
    isSameReference({ xref: copied }, { xref }) {
      if (!copied || !xref) return false
      const [there, here] = [copied, xref].map((reference) => pathFrom(drawing, reference))
      return samePath(there, here) || copied.path === xref.resolved
    },
    isSamePicture: (copied, path) => pictureIn(doc, drawing, copied) === path,
  }
}

/** The path of a picture as the drawing writes it already, if it shows the same file. */
export function pictureIn(doc: Document, drawing: string | null, path: string): string {
  for (const [written, { file }] of rootOf(doc).images ?? []) if (file === path) return written
  return relativePath(drawing, path)
}

/** One paste: what the drawing lacks is added, what it has under the same name stays as it is. */
class Paste {
  readonly renamed: [from: string, to: string][] = []
  readonly references: string[] = []
  notes: string[] = []
  /** The keys of the block names of both drawings. */
  readonly taken: Set<string>
  private readonly tx: Tx
  private readonly fragment: Document
  private readonly known: ReadonlyMap<string, string>
  private readonly drawing: string | null
  private readonly leftOut: Map<string, number>
  private readonly scale: number
  private readonly layerNames: ReadonlyMap<string, string>
  private readonly blockNames = new Map<string, string>()
  /** What the names of the fragment are in the drawing. */
  private readonly names: NewNames = {
    layer: (name) => this.layerNames.get(name) ?? name,
    mlineStyle: (handle) => adoptMlineStyle(this.tx, this.fragment, handle),
    block: (name) => this.blockNames.get(name) ?? name,
  }

  constructor(
    tx: Tx,
    fragment: Document,
    known: ReadonlyMap<string, string>,
    drawing: string | null,
    leftOut: Map<string, number>,
    scale: number,
  ) {
    this.tx = tx
    this.fragment = fragment
    this.known = known
    this.drawing = drawing
    this.leftOut = leftOut
    this.scale = scale
    const { blocks } = tx.doc
    this.taken = new Set([...blocks.keys(), ...fragment.blocks.keys()].map(nameKey))
    this.layerNames = addMissingTables(tx, withUsedStyles(fragment, scale))
    this.addBlocks()
  }

  private addBlocks(): void {
    const { tx, fragment } = this
    const existing = new NameFinder(new Map(tx.doc.blocks))
    const rebuilt = blocksOfRebuilt(fragment)
    const added = [...fragment.blocks].filter(([name]) => {
      if (rebuilt.has(nameKey(name))) return false
      const known = this.known.get(nameKey(name))
      if (known === undefined) return true
      this.blockNames.set(name, known)
      if (!name.startsWith('*') && nameKey(known) !== nameKey(name)) {
        this.renamed.push([name, known])
      }
      return false
    })
    for (const [name] of added) {
      if (!existing.find(name)) continue
      const free = freeBlockName(tx.doc, name, this.taken)
      this.taken.add(nameKey(free))
      this.blockNames.set(name, free)
      if (!name.startsWith('*')) this.renamed.push([name, free])
    }
    for (const [key, block] of added) {
      const name = this.blockNames.get(key) ?? key
      const copy: Block = { ...deepCopy(block), name }
      for (const entity of copy.entities) {
        rename(entity, this.names)
        moveFile(entity, this.picturePath)
        keepLook(tx.doc, fragment, entity)
      }
      tx.block(name, copy)
      if (!copy.xref) continue
      copy.xref.path = relativePath(this.drawing, copy.xref.path)
      this.references.push(name)
    }
  }

  private readonly picturePath = (path: string): string =>
    pictureIn(this.tx.doc, this.drawing, path)

  /** Entities in the drawing's coordinates under the drawing's names, not yet in it. */
  place(moved: readonly Entity[], matrix: Matrix): Entity[] {
    const { blocks } = this.tx.doc
    const pictures: string[] = []
    const redrawn: Entity[] = []
    try {
      const placed = moved.flatMap((entity): Entity[] => {
        const picture = isRebuilt(entity) ? blockNamed(this.fragment, entity.block) : null
        rename(entity, this.names)
        moveFile(entity, this.picturePath)
        if (!isRebuilt(entity)) {
          keepLook(this.tx.doc, this.fragment, entity, this.scale)
          return [entity]
        }
        try {
          const source = { ...entity, block: this.adopt(picture) }
          pictures.push(source.block)
          const { dimension, isRedrawn } = this.rebuilt(source, matrix)
          if (isRedrawn) redrawn.push({ ...entity, block: picture?.name ?? entity.block })
          return [{ ...dimension, id: 0 }]
        } catch {
          countLeftOut(this.leftOut, entity)
          return []
        }
      })
      // What they said, they said in the styles of their own drawing.
      this.notes = dimRegenNotes(this.fragment, redrawn)
      return placed
    } finally {
      for (const name of pictures) blocks.delete(name)
    }
  }

  /** Lets the drawing have the picture of a dimension while the dimension is placed; answers its name. */
  private adopt(picture: Block | null): string {
    const { doc } = this.tx
    const name = anonBlockName(doc)
    if (picture) {
      const copy: Block = { ...deepCopy(picture), name }
      for (const entity of copy.entities) rename(entity, this.names)
      doc.blocks.set(name, copy)
    }
    return name
  }

  /** The new block of the dimension goes through the journal, so that an undo takes it away. */
  private rebuilt(source: DefinedDimension, matrix: Matrix): PastedDimension {
    const { tx } = this
    const pasted = pastedDimension(tx.doc, this.fragment, source, matrix)
    const name = pasted.dimension.block
    const block = tx.doc.blocks.get(name)
    if (block) {
      tx.doc.blocks.delete(name)
      tx.block(name, block)
    }
    return pasted
  }
}

type DefinedDimension = Entity & { type: 'DIMENSION' }

/** A dimension with a definition gets a new block where it comes to lie. */
function isRebuilt(entity: Entity): entity is DefinedDimension {
  return entity.type === 'DIMENSION' && entity.def !== undefined && entity.def !== null
}

function countLeftOut(leftOut: Map<string, number>, entity: Entity): void {
  const name = entity.type === 'PROXY' ? entity.name : entity.type
  leftOut.set(name, (leftOut.get(name) ?? 0) + 1)
}

/**
 * Copies of entities in their new place, without those that can't be moved, which are counted. Dimensions to be
 * rebuilt stay where they are.
 */
function* movedSteps(
  entities: readonly Entity[],
  matrix: Matrix,
  leftOut: Map<string, number>,
): Steps<Entity[]> {
  const [scale, , , , dx, dy] = matrix
  const stays = scale === 1 && dx === 0 && dy === 0
  const moved: Entity[] = []
  for (const [position, source] of entities.entries()) {
    if (position % BATCH === 0) yield
    const copy = cloneEntity(source)
    try {
      const placed = stays || isRebuilt(copy) ? copy : transformEntity(copy, matrix)
      placed.id = 0
      moved.push(placed)
    } catch {
      countLeftOut(leftOut, source)
    }
  }
  return moved
}

/**
 * The blocks of dimensions that get a new one, in upper case. One that an INSERT shows as well, in
 * a block that once held such a dimension, is still needed.
 */
function blocksOfRebuilt({ entities, blocks }: Document): Set<string> {
  const names = new Set<string>()
  for (const entity of entities) {
    if (entity.type === 'DIMENSION' && entity.def) names.add(nameKey(entity.block))
  }
  const keepNamed = (list: readonly Entity[], isInBlock: boolean) => {
    for (const entity of list) {
      const isNamed =
        entity.type === 'INSERT' || (entity.type === 'DIMENSION' && (isInBlock || !entity.def))
      if (isNamed) names.delete(nameKey(entity.block))
    }
  }
  keepNamed(entities, false)
  for (const block of blocks.values()) keepNamed(block.entities, true)
  return names
}
