/**
 * The basic edit commands. Each looks its entities up in the space shown, takes the geometry from the
 * kernel, and makes all its changes as one labelled undo step.
 */
import { isAttributeDefinition, tagFrom } from '../blocks/attributes.ts'
import { isDimensionBlock } from '../dimension/blockNames.ts'
import { rebuildDimension, shiftDimension, transformInDrawing } from '../dimension/dimension.ts'
import { hasScale, scaledLike, withoutScale } from '../dimension/drawnStyle.ts'
import { dimRegenNote, dimRegenNotes, turnsWithPicture } from '../dimension/picture.ts'
import { numberOf } from '../dimension/variables.ts'
import { InsertCells, MAX_PIECES } from '../geometry/blockWalker.ts'
import { explodeSteps, inherited } from '../geometry/explode.ts'
import { insertMatrix } from '../geometry/insertMatrix.ts'
import { isSimilarity, isTranslation, matScale } from '../geometry/matrix.ts'
import { spaceDoc } from '../layouts/spaces.ts'
import { clipBoundaryIds, followBoundaries, relinkClipCopies } from '../layouts/viewports.ts'
import { separateMarkups } from '../markups/copies.ts'
import { markupData } from '../markups/metadata.ts'
import { ownDimStyle, resolveDimStyle } from '../model/dimensionStyles.ts'
import { copyEntity, getEntity, getLayer, rootOf } from '../model/document.ts'
import { type HeadOptions, headOptions } from '../model/entities.ts'
import { headerValues } from '../model/journal.ts'
import { isSameName } from '../model/names.ts'
import { notPossibleWith } from '../model/refusedKinds.ts'
import type { Session } from '../model/session.ts'
import { ShownContent } from '../model/shownContent.ts'
import { drain, type Steps } from '../model/steps.ts'
import type {
  DimensionEntity,
  DimensionStyle,
  Document,
  Entity,
  InsertEntity,
  LeaderEntity,
  Matrix,
  MTextEntity,
  Point,
  ViewportEntity,
} from '../model/types.ts'
import { asPart } from '../model/unfinishedWork.ts'
import { extendEntity, isWithoutEnds } from './engines/extend.ts'
import { offsetEntity } from './engines/offset/offset.ts'
import { trimEntity } from './engines/trim.ts'
import { withItsParts } from './layerChange.ts'
import { isZeroOrEmpty } from './purge.ts'
import { type EditFailure, failure, withWords } from './refusals.ts'
import type { EditOutcome } from './transformCommands.ts'

/** The result of a modify engine: what to change, remove and add. */
export interface EditSet {
  /** Changed copies that keep their ids. */
  change: readonly Entity[]
  remove: readonly number[]
  add: readonly Entity[]
  /** For each copy operation its [source, copy] pairs, the copies being members of `add`. */
  copies?: readonly (readonly (readonly [source: Entity, copy: Entity])[])[]
  /**
   * A dimension needs a block of its own in the drawing, which an engine doesn't touch. Until the set is
   * applied, a picture stands for it among the others; this makes the dimension itself.
   */
  dimensions?: ReadonlyMap<Entity, (doc: Document) => Entity>
}

/** What zooming and panning through a VIEWPORT change. */
export type ViewportView = Pick<ViewportEntity, 'viewCenter' | 'viewHeight'>

export type EntityProps = HeadOptions

export function addEntities<E extends Entity>(
  s: Session,
  entities: readonly E[],
  label = 'Draw',
): E[] {
  return s.transact(label, (tx) => entities.map((entity) => tx.add(entity)))
}

export function eraseEntities(s: Session, ids: Iterable<number>): number {
  return s.transact('Erase', (tx) => tx.remove(ids).length)
}

export interface Pieces {
  exploded: Set<number>
  /** What each of them is made of. */
  groups: Entity[][]
  failed: EditFailure[]
}

const EXPLODED_PER_STEP = 16
const PIECES_PER_STEP = 512

/** About how many objects exploding these would leave; what can't be exploded leaves none. */
export function countPieces(doc: Document, ids: Iterable<number>): number {
  let count = 0
  for (const id of new Set(ids)) {
    const entity = getEntity(doc, id)
    if (!entity || !canExplode(doc, entity)) continue
    if (entity.type === 'LWPOLYLINE') count += entity.vertices.length
    else {
      const block = doc.blocks.get((entity as InsertEntity | DimensionEntity).block)!
      const cells = entity.type === 'INSERT' ? new InsertCells(entity, block.base).count : 1
      const pieces = cells * block.entities.length
      // Such an array stays whole.
      if (cells === 1 || pieces <= MAX_PIECES) count += pieces
    }
  }
  return count
}

/** Works out ahead what exploding entities will leave; none of them changes. */
export function* piecesAhead(doc: Document, ids: Iterable<number>): Steps<Pieces> {
  const pieces: Pieces = { exploded: new Set(), groups: [], failed: [] }
  const wanted = new Set(ids)
  const boundaries = clipBoundaryIds(doc.entities)
  /** A dimension taken out of a block has a block of its own in the drawing. */
  const pictures: string[] = []
  let isWhole = false
  let seen = 0
  try {
    for (const id of wanted) {
      const share = seen / wanted.size
      if (seen++ % EXPLODED_PER_STEP === 0) yield share
      const entity = getEntity(doc, id)
      if (!entity) continue
      try {
        if (boundaries.has(id)) pieces.failed.push({ id, reason: 'CLIPS' })
        else if (!canExplode(doc, entity)) {
          const isXref = entity.type === 'INSERT' && doc.blocks.get(entity.block)?.xref
          pieces.failed.push({ id, reason: isXref ? 'XREF' : 'NOT_EXPLODABLE' })
        } else {
          pieces.groups.push(yield* asPart(explodedSteps(entity, doc, pictures), share, share))
          pieces.exploded.add(id)
        }
      } catch (error) {
        pieces.failed.push(failure(id, error))
      }
    }
    isWhole = true
    return pieces
  } finally {
    if (!isWhole) for (const name of pictures) doc.blocks.delete(name)
  }
}

/** Replaces blocks, dimensions and polylines by their pieces; `done` counts the pieces. */
export function explodeEntities(
  s: Session,
  ids: Iterable<number>,
  { exploded, groups, failed }: Pieces = drain(piecesAhead(s.doc, ids)),
): EditOutcome {
  const created = groups.flat()
  let thinned = 0
  s.transact('Explode', (tx) => {
    const pieces = new Map([...exploded].map((id, place) => [id, groups[place]]))
    thinned = tx.exchange(pieces).filter(hasWidth).length
    separateMarkups(s.doc, groups)
  })
  const pictures = created.filter((e) => e.type === 'INSERT' && isDimensionBlock(e.block)).length
  const notes = pictures
    ? [`${pictures} dimension(s) became blocks: drawn anew, they would look or measure otherwise.`]
    : []
  if (thinned) notes.push(`${thinned} polyline(s) lost their width: lines and arcs have none.`)
  return { done: created.length, failed, created, notes }
}

const hasWidth = (e: Entity): boolean =>
  e.type === 'LWPOLYLINE' && (!!e.width || e.vertices.some(({ sw, ew }) => sw || ew))

/** A reference, or a block that the drawing lacks, has no pieces to leave behind. */
function canExplode(doc: Document, entity: Entity): boolean {
  if (entity.type === 'LWPOLYLINE') return true
  if (entity.type !== 'INSERT' && entity.type !== 'DIMENSION') return false
  const block = doc.blocks.get(entity.block)
  return block !== undefined && !block.xref
}

/**
 * What an entity is made of, as new entities that look as they did in it. What a dynamic block hides stays
 * behind: nobody could select or erase it afterwards.
 */
export function explodedPieces(entity: Entity, doc: Document): Entity[] {
  return drain(explodedSteps(entity, doc, []))
}

/** Adds to `pictures` the names of the blocks that it makes for dimensions. */
function* explodedSteps(entity: Entity, doc: Document, pictures: string[]): Steps<Entity[]> {
  const dimensions = new Map<string, DimensionEntity>()
  if (entity.type === 'INSERT') {
    for (const e of doc.blocks.get(entity.block)?.entities ?? []) {
      if (e.type === 'DIMENSION') dimensions.set(e.block, e)
    }
  }
  const pieces: Entity[] = []
  const scale = entity.type === 'INSERT' ? matScale(insertMatrix(entity)) : 1
  for (const piece of yield* explodeSteps(entity, doc)) {
    if (piece.invisible) continue
    if (piece.type === 'LEADER' && Math.abs(scale - 1) > 1e-9) scaleArrow(doc, piece, scale)
    const dimension = piece.type === 'INSERT' && dimensions.get(piece.block)
    const whole = dimension && takenOut(doc, dimension, insertMatrix(piece))
    if (whole && whole.type === 'DIMENSION') pictures.push(whole.block)
    if (pieces.push(ownPiece(whole || piece, entity)) % PIECES_PER_STEP === 0) yield
  }
  return pieces
}

/** The style gives an arrowhead its size, in whatever scale the block was shown. */
function scaleArrow(doc: Document, leader: LeaderEntity, scale: number): void {
  const style = ownDimStyle(doc, leader)
  leader.dimOverrides = { ...leader.dimOverrides, DIMASZ: numberOf(style, 'DIMASZ', 0) * scale }
}

/**
 * A dimension of a block as one of the drawing. Null when it would look another way there, or measure
 * something else because the block is scaled: then its picture remains.
 */
function takenOut(doc: Document, e: DimensionEntity, matrix: Matrix): Entity | null {
  if (!e.def) return null
  if (isTranslation(matrix)) return shiftDimension(doc, e, matrix)
  const isTurned = isSimilarity(matrix) && Math.abs(matScale(matrix) - 1) < 1e-9
  if (!isTurned) return null
  if (!turnsWithPicture(doc, e, matrix) && dimRegenNote(doc, e)) return null
  return transformInDrawing(doc, e, matrix)
}

/** The piece by itself, with what it took from its source. */
export function ownPiece(piece: Entity, source: Entity): Entity {
  delete piece.parent
  return Object.assign(piece, inherited(piece, source), { id: 0 })
}

/** Applies what a modify engine worked out and returns the added entities. */
export function applyEditSet(s: Session, label: string, set: EditSet): Entity[] {
  return s.transact(label, (tx) => {
    const made = new Map<Entity, Entity>()
    for (const [picture, make] of set.dimensions ?? []) made.set(picture, make(s.doc))
    const whole = (entity: Entity): Entity => made.get(entity) ?? entity
    for (const entity of set.change) tx.replace(whole(entity))
    if (set.remove.length) tx.remove(set.remove)
    followBoundaries(tx)
    const added = set.add.map((entity) => tx.add(Object.assign(whole(entity), { id: 0 })))
    for (const pairs of set.copies ?? []) relinkClipCopies(pairs)
    separateMarkups(
      s.doc,
      (set.copies ?? []).map((pairs) => pairs.map(([, copy]) => whole(copy))),
    )
    return added
  })
}

export function offsetCommand(s: Session, id: number, d: number, sidePt: Point): EditOutcome {
  const source = getEntity(s.doc, id)
  if (!source) return { done: 0, failed: [{ id, reason: 'NOT_FOUND' }], created: [] }
  try {
    const parallels = offsetEntity(source, d, sidePt)
    for (const parallel of parallels) parallel.id = 0
    return { done: 1, failed: [], created: addEntities(s, parallels, 'Offset') }
  } catch (error) {
    return { done: 0, failed: [failure(id, error)], created: [] }
  }
}

export type CutOutcome = Omit<EditOutcome, 'created'>

const refused = (error: EditFailure): CutOutcome => ({ done: 0, failed: [error] })

function edges({ doc }: Session, ids: Iterable<number>, id: number, shown: ShownContent): Entity[] {
  const found: Entity[] = []
  for (const edge of new Set(ids)) {
    const entity = edge === id ? null : getEntity(doc, edge)
    if (entity) found.push(shown.seen(entity))
  }
  return found
}

/** Cuts away the part at `pick` between the nearest cutting edges, of which only what shows counts. */
export function trimCommand(
  s: Session,
  id: number,
  cutterIds: Iterable<number>,
  pick: Point,
  shown = new ShownContent(s.doc),
): CutOutcome {
  const entity = getEntity(s.doc, id)
  if (!entity) return refused({ id, reason: 'NOT_FOUND' })
  try {
    const cut = trimEntity(entity, edges(s, cutterIds, id, shown), pick, shown.doc)
    if (!cut) {
      const none = { id, reason: 'NO_INTERSECTION' }
      const isText = entity.type === 'TEXT' || entity.type === 'MTEXT'
      return refused(isText ? withWords(none, notPossibleWith(entity.type)) : none)
    }
    const [first, ...others] = cut.replace
    s.transact('Trim', (tx) => {
      if (first) tx.replace({ ...first, id })
      else tx.remove([id])
      for (const piece of others) tx.add({ ...piece, id: 0 })
      followBoundaries(tx)
    })
    return { done: 1, failed: [] }
  } catch (error) {
    return refused(failure(id, error))
  }
}

/** Lengthens the end nearer to `pick` to the first boundary it meets. */
export function extendCommand(
  s: Session,
  id: number,
  boundaryIds: Iterable<number>,
  pick: Point,
  shown = new ShownContent(s.doc),
): CutOutcome {
  const entity = getEntity(s.doc, id)
  if (!entity) return refused({ id, reason: 'NOT_FOUND' })
  try {
    const extended = extendEntity(entity, edges(s, boundaryIds, id, shown), pick, shown.doc)
    if (!extended) {
      const none = { id, reason: 'NO_BOUNDARY' }
      return refused(isWithoutEnds(entity) ? withWords(none, 'it is closed') : none)
    }
    s.transact('Extend', (tx) => {
      tx.replace({ ...extended, id })
      followBoundaries(tx)
    })
    return { done: 1, failed: [] }
  } catch (error) {
    return refused(failure(id, error))
  }
}

const CHANGED_PER_STEP = 256

/** Works out ahead what entities will be with other properties; the drawing stays as it is. */
export function* propertiesAhead(
  doc: Document,
  ids: Iterable<number>,
  props: EntityProps,
): Steps<Entity[]> {
  const known = Object.entries(headOptions(props))
  const values: EntityProps = Object.fromEntries(known.filter(([key]) => key in props))
  const changed: Entity[] = []
  const wanted = new Set(ids)
  let seen = 0
  for (const id of wanted) {
    if (seen++ % CHANGED_PER_STEP === 0) yield seen / wanted.size
    const entity = getEntity(doc, id)
    if (entity) changed.push(withProperties(doc, entity, values))
  }
  return changed
}

function withProperties(doc: Document, entity: Entity, values: EntityProps): Entity {
  // Geometry is never changed in place, so the copy shares it.
  const copy = Object.assign({ ...entity }, values)
  if ('alpha' in copy && copy.alpha === undefined) delete copy.alpha
  if (copy.type === 'MLEADER') {
    // What is chosen for the whole of it counts for its parts, too.
    if ('color' in values) {
      delete copy.lineColor
      delete copy.textColor
    }
    if ('lineweight' in values) delete copy.lineLineweight
  }
  return withItsParts(doc, entity, copy)
}

/** An `alpha` given as undefined stands for ByLayer. Returns how many entities changed. */
export function setEntityProps(
  s: Session,
  ids: Iterable<number>,
  props: EntityProps,
  changed: readonly Entity[] = drain(propertiesAhead(s.doc, ids, props)),
): number {
  return s.transact('Properties', (tx) => {
    const { layer } = props
    if (layer !== undefined && !getLayer(s.doc, layer)) tx.layer(layer, {})
    for (const entity of changed) tx.replace(entity)
    return changed.length
  })
}

/** Changes a TEXT or MTEXT; false for any other entity. One that is emptied goes: nobody could see or choose it. */
export function setText(
  s: Session,
  id: number,
  patch: Partial<Pick<MTextEntity, 'text' | 'height' | 'attach' | 'p'>>,
): boolean {
  const entity = getEntity(s.doc, id)
  if (entity?.type !== 'TEXT' && entity?.type !== 'MTEXT') return false
  const copy = copyEntity(entity)
  if (patch.text !== undefined) {
    const text = String(patch.text)
    if (isAttributeDefinition(copy)) {
      // It shows its tag, which can't be empty.
      const tag = tagFrom(text) || copy.attdef.tag
      copy.text = tag
      copy.attdef.tag = tag
    } else copy.text = text
  }
  if (patch.height !== undefined && patch.height > 0) copy.height = patch.height
  if (patch.p) copy.p = patch.p
  const { attach } = patch
  if (copy.type === 'MTEXT' && Number.isInteger(attach) && attach! >= 1 && attach! <= 9) {
    copy.attach = attach!
  }
  const isEmptied = patch.text !== undefined && isZeroOrEmpty(copy)
  const markup = isEmptied && markupData(copy)
  // Only its comment is gone: it stays in the lists, and in the drawing as its number.
  if (markup) copy.text = String(markup.no)
  s.transact('Edit text', (tx) => {
    if (isEmptied && !markup) tx.remove([id])
    else tx.replace(copy)
  })
  return true
}

/** The drawing's spaces as documents, with the working copy of a block while that is edited. */
function spacesAround(shown: Document): Document[] {
  const root = rootOf(shown)
  const spaces = [root, ...(root.layouts ?? []).map((layout) => spaceDoc(root, layout))]
  return spaces.some(({ entities }) => entities === shown.entities) ? spaces : [shown, ...spaces]
}

/**
 * Stores a dimension style and rebuilds the dimensions of every space that use it: a sheet shows those of the
 * model. Answers what those that another program drew lose by that.
 */
export function setDimStyle(s: Session, name: string, style: DimensionStyle): string[] {
  // Until now, each dimension brought its own.
  const getsScale = !hasScale(resolveDimStyle(s.doc, name)) && hasScale(style)
  const users: { doc: Document; place: number; scaled: DimensionEntity }[] = []
  const notes = new Set<string>()
  for (const doc of spacesAround(s.doc)) {
    const found: Entity[] = []
    for (const [place, e] of doc.entities.entries()) {
      if (e.type !== 'DIMENSION' || !e.def || !isSameName(e.style ?? '', name)) continue
      found.push(e)
      // The old pictures show their scale only beside the old style.
      users.push({ doc, place, scaled: getsScale ? withoutScale(e) : scaledLike(doc, e, e) })
    }
    for (const note of dimRegenNotes(doc, found)) notes.add(note)
  }
  s.transact('Dimension Style', (tx) => {
    tx.dimStyle(name, { ...style, name })
    for (const { doc, place, scaled } of users) {
      try {
        tx.replaceAt(doc.entities, place, rebuildDimension(doc, scaled))
      } catch {
        // A definition that can't be built keeps the block it has, and the style is still stored.
      }
    }
  })
  return [...notes]
}

/** Labels the drawing's units; no geometry is scaled. False when nothing changes. */
export function setDrawingUnits(
  s: Session,
  { units, luprec }: { units: number; luprec: number },
  target: Document = s.doc,
): boolean {
  const now = headerValues(target)
  if (now.units === units && now.luprec === luprec) return false
  s.transact('Units', (tx) => tx.header({ units, luprec }, target))
  return true
}

export function viewportView(v: ViewportEntity): ViewportView {
  return { viewCenter: { x: v.viewCenter.x, y: v.viewCenter.y }, viewHeight: v.viewHeight }
}

/**
 * Records a zoom or pan that was made in place through a VIEWPORT. `before` is its view when that began,
 * `doc` the space of its layout. False when the view is back where it was.
 */
export function recordViewportView(
  s: Session,
  v: ViewportEntity,
  before: ViewportView,
  doc: Document = s.doc,
): boolean {
  s.viewPending = false
  const after = viewportView(v)
  const tolerance = 1e-12 * Math.max(Math.abs(before.viewHeight), Math.abs(after.viewHeight))
  const same = (a: number, b: number) => Math.abs(a - b) <= tolerance
  if (
    same(before.viewHeight, after.viewHeight) &&
    same(before.viewCenter.x, after.viewCenter.x) &&
    same(before.viewCenter.y, after.viewCenter.y)
  ) {
    return false
  }
  v.viewCenter = { ...before.viewCenter }
  v.viewHeight = before.viewHeight
  s.transactIn(doc, 'Viewport view', (tx) => tx.props(v, after))
  return true
}
