/**
 * Markups of an earlier revision, or of another reviewer's copy, brought into a drawing. Those of the model
 * follow its content to where that lies now; those on a layout keep their place on the paper.
 */
import { transformFromPoints } from '../compare/alignment/alignment.ts'
import { alignQuality } from '../compare/clusters.ts'
import { compareSteps } from '../compare/compare.ts'
import { defaultTolerance } from '../compare/features.ts'
import { det, IDENTITY } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { cloneEntity, getLayer, rootOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Session, Tx } from '../model/session.ts'
import { drain, type Steps } from '../model/steps.ts'
import type { Document, Entity, Layout, Matrix, Point } from '../model/types.ts'
import { addMarkupLayer, DASHED } from './edits.ts'
import { drawnWords, MARKUP_LAYER, MARKUP_LINETYPE } from './markups.ts'
import { type MarkupData, markupData } from './metadata.ts'

/** The least share of the drawing, in per cent, that must be found again for its move to be believed. */
const IMPORT_MIN_QUALITY = 50

export interface ImportAlignment {
  transform: Matrix
  /** Whole per cent. */
  quality: number
  /** "none" when no move can be trusted; the transform then leaves everything where it is. */
  method: 'auto' | 'none'
}

export interface AlignOptions {
  tol?: number
  minQuality?: number
  rotations?: readonly number[]
}

/** How the content of `source` moved in `target`. */
export function* alignForImportSteps(
  source: Document,
  target: Document,
  { tol, minQuality = IMPORT_MIN_QUALITY, rotations }: AlignOptions = {},
): Steps<ImportAlignment> {
  const [a, b] = [withoutMarkups(source), withoutMarkups(target)]
  const none = (quality: number) => ({ transform: IDENTITY, quality, method: 'none' }) as const
  if (!a.entities.length || !b.entities.length) return none(0)
  const compared = yield* compareSteps(a, b, {
    tol: tol ?? defaultTolerance(target.units || source.units),
    align: 'auto',
    piecewise: false,
    ignoreLayers: [MARKUP_LAYER],
    ...(rotations && { rotations }),
  })
  const { pct } = alignQuality(compared)
  const { m, votes } = compared.offset
  return votes && pct >= minQuality ? { transform: m, quality: pct, method: 'auto' } : none(pct)
}

export function alignForImport(
  source: Document,
  target: Document,
  options?: AlignOptions,
): ImportAlignment {
  return drain(alignForImportSteps(source, target, options))
}

/** The transform that puts one or two points of the source on points of the target. */
export function pointsTransform(
  pairs: readonly [first: readonly [Point, Point], second?: readonly [Point, Point]],
): Matrix {
  const [[a1, b1], second] = pairs
  return transformFromPoints(a1, second?.[0], b1, second?.[1])
}

function withoutMarkups(doc: Document): Document {
  const isMarkup = (entity: Entity) =>
    nameKey(entity.layer) === MARKUP_LAYER || markupData(entity) !== null
  return { ...doc, entities: doc.entities.filter((entity) => !isMarkup(entity)) }
}

interface ImportedMarkup {
  /** What its shape says, else its text, else its first part; in the words that stand in the drawing. */
  data: MarkupData
  parts: Entity[]
}

const SPEAKERS = ['leader', 'text', 'shape']

function markupsOf(entities: readonly Entity[]): Map<string, ImportedMarkup> {
  const markups = new Map<string, ImportedMarkup>()
  const drawn = new Map<string, ReturnType<typeof drawnWords>>()
  for (const part of entities) {
    const data = markupData(part)
    if (!data) continue
    if (data.role === 'text') drawn.set(data.uid, drawnWords(part, data))
    const markup = markups.get(data.uid)
    if (!markup) markups.set(data.uid, { data, parts: [part] })
    else {
      markup.parts.push(part)
      if (SPEAKERS.indexOf(data.role) > SPEAKERS.indexOf(markup.data.role)) markup.data = data
    }
  }
  for (const [uid, words] of drawn) {
    const markup = markups.get(uid)
    if (markup) markup.data = { ...markup.data, ...words }
  }
  return markups
}

export interface ImportOptions {
  /** For the markups of the model. */
  transform?: Matrix
  /** "open" leaves out what the review is done with. */
  only?: 'all' | 'open'
  /** "model" leaves out the layouts. */
  space?: 'all' | 'model'
}

/** How many markups were brought in, and why others were not. */
export interface ImportResult {
  imported: number
  skippedClosed: number
  /** Markups that the drawing has already, and the numbers here of those that say something else there. */
  skippedDuplicate: number
  answeredOtherwise: number[]
  skippedNoLayout: number
  /** Numbers that the drawing had already used. */
  numberCollisions: number[]
}

export function importMarkups(
  s: Session,
  source: Document,
  { transform = IDENTITY, only = 'all', space = 'all' }: ImportOptions = {},
): ImportResult {
  const target = rootOf(s.doc)
  const present = new Map<string, MarkupData>()
  for (const { entities } of [target, ...(target.layouts ?? [])]) {
    for (const [uid, { data }] of markupsOf(entities)) present.set(uid, data)
  }
  const numbers = new Set([...present.values()].map(({ no }) => no))
  const result: ImportResult = {
    imported: 0,
    skippedClosed: 0,
    skippedDuplicate: 0,
    answeredOtherwise: [],
    skippedNoLayout: 0,
    numberCollisions: [],
  }

  const copies: [space: Document | Layout, parts: Entity[]][] = []
  const bring = (entities: readonly Entity[], to: Document | Layout | undefined, m: Matrix) => {
    const added: Entity[] = []
    for (const { data, parts } of markupsOf(entities).values()) {
      const known = present.get(data.uid)
      if (only === 'open' && (data.status === 'Closed' || data.code === 'A')) {
        result.skippedClosed += 1
      } else if (known) {
        result.skippedDuplicate += 1
        if (saying(known) !== saying(data)) result.answeredOtherwise.push(known.no)
      } else if (!to) result.skippedNoLayout += 1
      else {
        for (const part of parts) added.push(placed(part, m))
        present.set(data.uid, data)
        if (numbers.has(data.no)) result.numberCollisions.push(data.no)
        numbers.add(data.no)
        result.imported += 1
      }
    }
    if (to && added.length) copies.push([to, added])
  }
  bring(source.entities, target, transform)
  if (space === 'all') {
    for (const { name, entities } of source.layouts ?? []) {
      const key = nameKey(name)
      const layout = target.layouts?.find((one) => nameKey(one.name) === key)
      bring(entities, layout, IDENTITY)
    }
  }
  if (!copies.length) return result

  s.transact('Import markups', (tx) => {
    const { linetypes } = target
    if (!linetypes.has(MARKUP_LINETYPE)) tx.set(linetypes, MARKUP_LINETYPE, { ...DASHED })
    addMarkupLayer(tx)
    for (const [to, parts] of copies) addTo(tx, to, parts)
  })
  return result
}

/** What reviewers said in a markup. */
const saying = ({ comment, status, code, followUps }: MarkupData) =>
  JSON.stringify([comment, status, code, followUps])

function placed(part: Entity, m: Matrix): Entity {
  if (m.every((value, i) => value === IDENTITY[i])) return cloneEntity(part)
  const moved = transformEntity(cloneEntity(part), m)
  moved.id = 0
  moved.ltscale *= Math.sqrt(Math.abs(det(m)))
  return moved
}

function addTo(tx: Tx, to: Document | Layout, parts: readonly Entity[]): void {
  if (to === tx.doc) {
    for (const part of parts) tx.add(part)
    return
  }
  const { root } = tx
  for (const part of parts) {
    part.id = root.nextId++
    if (!getLayer(root, part.layer)) tx.layer(part.layer, {})
  }
  tx.set(to, 'entities', [...to.entities, ...parts])
}
