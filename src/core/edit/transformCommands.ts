/**
 * Moving, copying, turning, scaling and mirroring entities, each as one undo step. A clipped VIEWPORT
 * and its boundary go together.
 */
import { transformInDrawing } from '../dimension/dimension.ts'
import { dimRegenNotes } from '../dimension/picture.ts'
import { BlockWalker } from '../geometry/blockWalker.ts'
import { bboxOf } from '../geometry/bounds.ts'
import { finiteBox, longerSide } from '../geometry/boxes.ts'
import {
  isTranslation,
  matScale,
  mirrorLine,
  rotation,
  scaling,
  translation,
  unionBox,
} from '../geometry/matrix.ts'
import { transformViewport } from '../geometry/transform.ts'
import {
  fitViewportToBoundary,
  relinkClipCopies,
  viewportBoundary,
  viewportClipEntity,
  withClipPartners,
} from '../layouts/viewports.ts'
import { separateMarkups } from '../markups/copies.ts'
import { getEntity } from '../model/document.ts'
import { inDrawOrder } from '../model/entityPlaces.ts'
import type { Session, Tx } from '../model/session.ts'
import type { Steps } from '../model/steps.ts'
import type { Box, Document, Entity, Matrix, Point, ViewportEntity } from '../model/types.ts'
import { type EditFailure, failure } from './refusals.ts'

export interface EditOutcome {
  done: number
  failed: EditFailure[]
  created: Entity[]
  /** What else to tell: a dimension that was turned, say, may look another way. */
  notes?: string[]
}

export interface TransformOptions {
  copy?: boolean
  label?: string
  ready?: TransformedAhead
}

/** What entities are about to become, each at the place in the drawing order of the one it is made of. */
export type TransformedAhead = readonly (Entity | undefined)[]

interface Transformed {
  entity: Entity
  /** The corners of a VIEWPORT that no longer lies along the axes. */
  ring: Point[] | null
}

function transformed(doc: Document, entity: Entity, m: Matrix): Transformed {
  if (entity.type === 'VIEWPORT') {
    const { sheetWindow, ring } = transformViewport(entity, m)
    return { entity: sheetWindow, ring }
  }
  return { entity: transformInDrawing(doc, entity, m), ring: null }
}

export function transformEntities(
  s: Session,
  ids: Iterable<number>,
  m: Matrix,
  { copy = false, label = 'Transform', ready }: TransformOptions = {},
): EditOutcome {
  const { doc } = s
  // Copies cover each other as their sources do.
  const wanted = copy
    ? new Set(inDrawOrder(doc.entities, [...ids]))
    : withClipPartners(doc.entities, ids)
  return s.transact(label, (tx) => {
    const outcome: EditOutcome = { done: 0, failed: [], created: [] }
    const copies: [source: Entity, copy: Entity][] = []
    const rebuilt: Entity[] = []
    const viewports: [ViewportEntity, ring: Point[] | null][] = []
    const isMove = !copy && canMoveTogether(doc, wanted, m)
    const put = (source: Entity, entity: Entity): void => {
      // One that keeps its picture is still written as it was read.
      if (entity.type === 'DIMENSION' && !entity.raw) rebuilt.push(source)
      if (copy) {
        entity.id = 0
        tx.add(entity)
        copies.push([source, entity])
        outcome.created.push(entity)
      } else tx.replace(entity)
      outcome.done++
    }
    let left: Iterable<number> = wanted
    if (isMove) {
      left = moveTogether(tx, wanted, m, ready)
      outcome.done = tx.moved?.entities.length ?? 0
    } else if (ready) left = putReady(doc, wanted, ready, put)
    for (const id of left) {
      const source = getEntity(doc, id)
      if (!source) continue
      let result: Transformed
      try {
        result = transformed(doc, source, m)
      } catch (error) {
        outcome.failed.push(failure(id, error))
        continue
      }
      const { entity, ring } = result
      put(source, entity)
      if (entity.type === 'VIEWPORT') viewports.push([entity, ring])
    }
    if (!isTranslation(m)) {
      const windows = viewports.map(([sheetWindow]) => sheetWindow)
      outcome.notes = [...dimRegenNotes(doc, rebuilt), ...rescaledNotes(windows, m)]
    }
    relinkClipCopies(copies)
    separateMarkups(doc, [copies.map(([, entity]) => entity)])
    for (const [sheetWindow, ring] of viewports) {
      const added = clipTransformed(tx, sheetWindow, ring)
      if (added) outcome.created.push(added)
    }
    return outcome
  })
}

/** A window shows what it did, in another size; a lock is there to keep that. */
function rescaledNotes(windows: readonly ViewportEntity[], m: Matrix): string[] {
  const factor = Number(matScale(m).toPrecision(4))
  if (factor === 1 || !windows.some(({ locked }) => locked)) return []
  return [`The model is now printed ${factor} times as large in locked viewports.`]
}

/** Puts what is ready into the drawing, and answers the ids of the others. */
function putReady(
  { entities }: Document,
  ids: ReadonlySet<number>,
  ready: TransformedAhead,
  put: (source: Entity, entity: Entity) => void,
): number[] {
  const others: number[] = []
  // Copies are added behind these.
  for (let place = 0; place < ready.length; place++) {
    const source = entities[place]
    const entity = ready[place]
    if (entity) put(source, entity)
    else if (ids.has(source.id)) others.push(source.id)
  }
  return others
}

/** Entities, or points of polylines. */
const TRANSFORMED_PER_STEP = 64

/** Works out ahead what transforming very many entities will make of them; the drawing stays as it is. */
export function* transformedAhead(
  doc: Document,
  ids: ReadonlySet<number>,
  m: Matrix,
): Steps<TransformedAhead> {
  const { entities } = doc
  const ready: (Entity | undefined)[] = []
  /** A transformed dimension has a block of its own in the drawing. */
  const pictures: string[] = []
  let isWhole = false
  let done = 0
  try {
    for (let i = 0; i < entities.length; i++) {
      const entity = entities[i]
      done += entity.type === 'LWPOLYLINE' ? entity.vertices.length : 1
      if (done >= TRANSFORMED_PER_STEP) {
        yield i / entities.length
        done = 0
      }
      const made = ids.has(entity.id) ? transformedAlone(doc, entity, m) : undefined
      ready.push(made)
      if (made?.type !== 'DIMENSION' || entity.type !== 'DIMENSION') continue
      if (made.block !== entity.block) pictures.push(made.block)
    }
    isWhole = true
    return ready
  } finally {
    if (!isWhole) for (const name of pictures) doc.blocks.delete(name)
  }
}

/** Undefined for what needs more than itself, or fails: that is tried again, and told. */
function transformedAlone(doc: Document, entity: Entity, m: Matrix): Entity | undefined {
  // It goes with its boundary.
  if (entity.type === 'VIEWPORT') return undefined
  try {
    return transformInDrawing(doc, entity, m)
  } catch {
    return undefined
  }
}

/** From here on, and from a tenth of the drawing on, entities are moved as one. */
const MANY = 1000

/** Boxes moved further than so many times what they take up together would come back blurred. */
const FARTHEST = 1e4
const SAMPLES = 100

function canMoveTogether(doc: Document, ids: ReadonlySet<number>, m: Matrix): boolean {
  const { entities } = doc
  if (!isTranslation(m) || ids.size <= MANY || 10 * ids.size <= entities.length) return false
  let extent: Box | null = null
  const walker = new BlockWalker()
  for (let i = 0; i < SAMPLES; i++) {
    const entity = entities[Math.floor((i * entities.length) / SAMPLES)]
    const box = ids.has(entity.id) ? bboxOf(entity, doc, walker) : null
    if (finiteBox(box)) extent = unionBox(extent, box)
  }
  if (!extent) return false
  const size = longerSide(extent)
  return Math.max(Math.abs(m[4]), Math.abs(m[5])) <= FARTHEST * size
}

/** Moves as one what needs nothing more than that, and answers the ids of the others. */
function moveTogether(
  tx: Tx,
  ids: ReadonlySet<number>,
  m: Matrix,
  ready: TransformOptions['ready'],
): number[] {
  const { doc } = tx
  const { entities } = doc
  const others: number[] = []
  const indexes: number[] = []
  const moved: Entity[] = []
  entities.forEach((entity, index) => {
    if (!ids.has(entity.id)) return
    // A VIEWPORT goes with its boundary.
    const isMerelyMoved =
      entity.type === 'DIMENSION' ? entity.def !== undefined : entity.type !== 'VIEWPORT'
    if (isMerelyMoved) {
      try {
        moved.push(ready?.[index] ?? transformInDrawing(doc, entity, m))
        indexes.push(index)
        return
      } catch {
        // Tried again with the others, whose failures are told.
      }
    }
    others.push(entity.id)
  })
  if (moved.length) tx.move(Int32Array.from(indexes), moved, { x: m[4], y: m[5] })
  return others
}

/** Brings a VIEWPORT and its boundary together again; one turned off the axes gets a boundary. */
function clipTransformed(tx: Tx, sheetWindow: ViewportEntity, ring: Point[] | null): Entity | null {
  const boundary = viewportClipEntity(sheetWindow, tx.doc.entities)
  if (boundary) {
    if (tx.ids.has(boundary.id)) fitViewportToBoundary(sheetWindow, boundary)
    return null
  }
  if (!ring) return null
  const added = tx.add(viewportBoundary(sheetWindow, ring))
  sheetWindow.clipId = added.id
  return added
}

export function moveEntities(
  s: Session,
  ids: Iterable<number>,
  dx: number,
  dy: number,
  options: TransformOptions = {},
): EditOutcome {
  const label = options.copy ? 'Copy' : 'Move'
  return transformEntities(s, ids, translation(dx, dy), { label, ...options })
}

/** Turns by `rad` radians, counter-clockwise. */
export function rotateEntities(
  s: Session,
  ids: Iterable<number>,
  base: Point,
  rad: number,
  options: TransformOptions = {},
): EditOutcome {
  return transformEntities(s, ids, rotation(rad, base.x, base.y), { label: 'Rotate', ...options })
}

export function scaleEntities(
  s: Session,
  ids: Iterable<number>,
  base: Point,
  factor: number,
  options: TransformOptions = {},
): EditOutcome {
  const m = scaling(factor, factor, base.x, base.y)
  return transformEntities(s, ids, m, { label: 'Scale', ...options })
}

/** Adds mirrored copies, or mirrors the entities themselves with `deleteSource`. */
export function mirrorEntities(
  s: Session,
  ids: Iterable<number>,
  p1: Point,
  p2: Point,
  {
    deleteSource = false,
    ready,
  }: Pick<TransformOptions, 'ready'> & { deleteSource?: boolean } = {},
): EditOutcome {
  const options = { copy: !deleteSource, label: 'Mirror', ready }
  return transformEntities(s, ids, mirrorLine(p1, p2), options)
}
