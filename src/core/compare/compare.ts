/**
 * Compares the models of two drawings: what was added, removed or changed between an earlier one, A, and a
 * later one, B. Neither is changed, and neither may change until the compare ends.
 */
import { compose, IDENTITY, translation } from '../geometry/matrix.ts'
import { nameKey } from '../model/names.ts'
import { drain, type Steps } from '../model/steps.ts'
import type { Document, Entity, Matrix } from '../model/types.ts'
import { alignSteps, QUARTER_TURNS, type Realignment, realignSteps } from './alignment/alignment.ts'
import { moveSteps, placed } from './alignment/moving.ts'
import { isSanePlace, rotationOf } from './alignment/signatures.ts'
import { clusterResultSteps, defaultClusterGap } from './clusters.ts'
import { anchorOf, equalSteps, type Likeness, SAME_SHAPE } from './equal.ts'
import {
  type ChangedPair,
  changedPair,
  type Feature,
  feature,
  KnownTexts,
  sameIdentity,
  within,
  withStandardOf,
} from './features.ts'
import { mayMeet, otherForms, sameOutline } from './otherForms.ts'
import { phase } from './pace.ts'
import { partnersSteps } from './partners.ts'
import { expandSteps, hiddenIn, MAX_PIECES, makePiece, type Piece } from './pieces.ts'
import type { CompareResult, MovedGroup, Offset } from './result.ts'

export interface CompareOptions {
  /** In drawing units. */
  tol?: number
  /** False compares the entities of the model as they are stored. */
  expand?: boolean
  ignoreLayers?: readonly string[]
  /** How many objects both drawings may draw together. */
  maxPieces?: number
  /** Without it, A is moved by `transform`, then by (`dx`, `dy`). */
  align?: 'auto'
  rotations?: readonly number[]
  /** Whether large blocks may have an alignment of their own. */
  piecewise?: boolean
  transform?: Matrix
  dx?: number
  dy?: number
  /** How far an object may have moved to count as changed, not as removed and added. */
  moveRadius?: number
  clusterGap?: number
  /** Whether changes of properties alone are grouped with the others. */
  clusterProps?: boolean
}

const SMALLEST_TOLERANCE = 1e-12
const MOVE_SHARE = 0.05

const identityOf = ({ s, props }: Feature) => `${s}|${props}`

/** What both drawings show, without ignored layers and what neither shows. */
interface Shown {
  a: Piece[]
  b: Piece[]
  ignored: number
  /** Entities of the models of which a part was left out. */
  partial: Set<Entity>
}

export function* compareSteps(
  givenA: Document,
  givenB: Document,
  options: CompareOptions = {},
): Steps<CompareResult> {
  // What is looked up in a drawing is remembered by its record, and holds for this compare only.
  const [a, b] = [withStandardOf(givenB, givenA), { ...givenB }]
  const tol = Math.max(options.tol ?? 1e-6, SMALLEST_TOLERANCE)
  const shown = yield* shownSteps(a, b, options)
  const { offset, ...alignment } = yield* placingSteps(shown, tol, options)
  const moving = moveSteps(a, shown.a, offset.m, alignment, tol)
  const { unmovable, realigned, boxes } = yield* phase(moving, 0.66, 0.7)
  const isComparable = ({ e }: Piece) =>
    !unmovable.has(e.type) && (e.type !== 'PROXY' || e.parts.length > 0)
  const [piecesA, piecesB] = [shown.a.filter(isComparable), shown.b.filter(isComparable)]
  const leftOut = shown.a.length + shown.b.length - piecesA.length - piecesB.length

  const topOf = new Map<Entity, Entity>()
  const texts = new KnownTexts()
  const fa = yield* phase(featuresSteps(a, piecesA, texts, topOf), 0.7, 0.74)
  const fb = yield* phase(featuresSteps(b, piecesB, texts, topOf), 0.74, 0.78)
  const twins = yield* phase(equalSteps(fa, fb, tol, { keyOf: identityOf }), 0.78, 0.825)
  yield* phase(storedOtherwiseSteps([a, piecesA, fa], [b, piecesB, fb], tol, twins), 0.825, 0.831)
  const hidden = yield* phase(hiddenTwinsSteps(fa, fb, tol), 0.831, 0.84)
  // What only one drawing has, and hides, nobody sees.
  const unseen = [...fa, ...fb].filter(({ hid, isTaken }) => hid && !isTaken)
  for (const { e } of unseen) shown.partial.add(topOf.get(e) ?? e)
  const [leftA, leftB] = [fa, fb].map((all) => all.filter(({ hid, isTaken }) => !hid && !isTaken))
  yield
  const moveRadius = Math.max(options.moveRadius ?? MOVE_SHARE * anchorExtent(fa, fb), tol)
  const partners = yield* phase(partnersSteps(leftA, leftB, tol, moveRadius), 0.84, 0.95)

  const groupA = new Map<Entity, number>()
  for (const { e, group } of piecesA) if (group >= 0) groupA.set(e, group)
  const clips = new Set<Entity>()
  const references = new Set<string>()
  for (const [doc, pieces] of [
    [a, piecesA],
    [b, piecesB],
  ] as const) {
    for (const { e, isClip } of pieces) {
      if (isClip) clips.add(e)
      if (e.type === 'INSERT' && doc.blocks.get(e.block)?.xref) references.add(e.block)
    }
  }
  const movedPairs: ChangedPair[] = []
  const same: CompareResult['same'] = []
  const recheck = new GroupCheck(a, offset.m, realigned, tol, texts)
  for (const [i, f] of fa.entries()) {
    if (i % 1024 === 0) yield 0.95
    const g = twins[i]
    if (!g) continue
    const elsewhere = recheck.changedWithGroup(piecesA[i], g)
    if (!elsewhere) {
      same.push({ a: f.e, b: g.e })
      continue
    }
    movedPairs.push({ a: elsewhere, b: g.e, why: 'moved with group' })
    topOf.set(elsewhere, piecesA[i].top)
    groupA.set(elsewhere, piecesA[i].group)
  }

  const changed = [...partners, ...hidden, ...movedPairs]
  const without = (features: readonly Feature[]) =>
    features.filter(({ isTaken }) => !isTaken).map(({ e }) => e)
  const gap = options.clusterGap ?? defaultClusterGap(b.units || a.units)
  const result: CompareResult = {
    added: without(leftB),
    removed: without(leftA),
    changed,
    changedGeometry: changed.filter(({ why }) => why !== 'props'),
    changedProps: changed.filter(({ why }) => why === 'props'),
    same,
    clusters: [],
    ignored: shown.ignored,
    leftOut,
    references: [...references],
    tol,
    offset,
    realigned,
    topM: alignment.topM,
    topOf,
    partial: shown.partial,
    clips,
    clusterCtx: {
      groups: realigned.map(({ name }, i) => ({ name, box: boxes[i] })),
      gap,
      groupA,
      realigned,
    },
  }
  const clustering = clusterResultSteps(a, b, result, options.clusterProps ?? false)
  result.clusters = yield* phase(clustering, 0.95, 1)
  return result
}

export function compareDocs(a: Document, b: Document, options?: CompareOptions): CompareResult {
  return drain(compareSteps(a, b, options))
}

function* shownSteps(a: Document, b: Document, options: CompareOptions): Steps<Shown> {
  const { expand = true, ignoreLayers = [], maxPieces = MAX_PIECES } = options
  const whole = ({ entities }: Document): Piece[] => entities.map((e) => makePiece(e))
  const piecesA = expand ? yield* phase(expandSteps(a, a.entities, maxPieces), 0, 0.08) : whole(a)
  const left = maxPieces - piecesA.length
  const piecesB = expand ? yield* phase(expandSteps(b, b.entities, left), 0.08, 0.16) : whole(b)
  const ignoredNames = new Set(ignoreLayers.map(nameKey))
  const isIgnored = ({ layer }: Entity) => ignoredNames.has(nameKey(layer || '0'))
  const shown: Shown = { a: [], b: [], ignored: 0, partial: new Set() }
  const sides = [
    ['a', piecesA, a, b],
    ['b', piecesB, b, a],
  ] as const
  for (const [side, pieces, own, other] of sides) {
    for (const [i, piece] of pieces.entries()) {
      if (i % 2048 === 0) yield 0.16
      if (ignoredNames.size && (isIgnored(piece.e) || isIgnored(piece.top))) {
        shown.ignored += 1
        shown.partial.add(piece.top)
        continue
      }
      piece.isHidden = hiddenIn(own, piece)
      if (piece.isHidden && hiddenIn(other, piece)) shown.partial.add(piece.top)
      else shown[side].push(piece)
    }
  }
  return shown
}

function* placingSteps(
  { a, b }: Shown,
  tol: number,
  options: CompareOptions,
): Steps<Realignment & { offset: Offset }> {
  if (options.align !== 'auto') {
    const { transform = IDENTITY, dx = 0, dy = 0 } = options
    const m = dx || dy ? compose(translation(dx, dy), transform) : transform
    const offset = { m, rot: rotationOf(m), dx: m[4], dy: m[5] }
    return { offset, realigned: [], topM: new Map() }
  }
  const { rotations = QUARTER_TURNS, piecewise = true } = options
  const aligning = alignSteps(a, b, tol, rotations)
  const { context, transform: offset } = yield* phase(aligning, 0.16, 0.42)
  if (!piecewise) return { offset, realigned: [], topM: new Map() }
  const realigning = realignSteps(context, a, offset.m, rotations)
  return { offset, ...(yield* phase(realigning, 0.42, 0.66)) }
}

function* featuresSteps(
  doc: Document,
  pieces: readonly Piece[],
  texts: KnownTexts,
  topOf: Map<Entity, Entity>,
): Steps<Feature[]> {
  const features: Feature[] = []
  for (const [i, { e, top, isHidden }] of pieces.entries()) {
    if (i % 512 === 0) yield i / pieces.length
    if (e !== top) topOf.set(e, top)
    features.push(feature(e, doc, isHidden, texts))
  }
  return features
}

/** Pairs what one drawing shows with the same in the other, which hides it. */
function* hiddenTwinsSteps(
  earlier: readonly Feature[],
  later: readonly Feature[],
  tol: number,
): Steps<ChangedPair[]> {
  const pairs: ChangedPair[] = []
  for (const hid of [true, false]) {
    const own = earlier.filter((f) => f.hid === hid)
    const others = later.filter((g) => g.hid !== hid)
    const from = hid ? 0 : 0.5
    const twins = yield* phase(equalSteps(own, others, tol, SAME_SHAPE), from, from + 0.5)
    for (const [i, twin] of twins.entries()) if (twin) pairs.push(changedPair(own[i], twin, tol))
  }
  return pairs
}

/** Finds twins among what one file stores in another form than the other does. */
function* storedOtherwiseSteps(
  [a, piecesA, earlier]: readonly [Document, readonly Piece[], readonly Feature[]],
  [b, piecesB, later]: readonly [Document, readonly Piece[], readonly Feature[]],
  tol: number,
  twins: (Feature | null)[],
): Steps<void> {
  const formsA = otherForms(a, piecesA, earlier)
  const formsB = otherForms(b, piecesB, later)
  yield
  for (const [allOfA, allOfB, agree] of [
    [formsA.passing, formsB.passing, within],
    [formsA.plain, formsB.full, within],
    [formsA.full, formsB.plain, within],
    [formsA.outlines, formsB.outlines, sameOutline],
  ] as const) {
    const plain = allOfA.filter(({ at }) => !earlier[at].isTaken)
    const full = allOfB.filter(({ at }) => !later[at].isTaken)
    if (!plain.length || !full.length) continue
    const forms = (side: typeof plain) => side.map(({ form }) => form)
    const others = new Map([...plain, ...full].map((other) => [other.form, other]))
    const likeness: Likeness = {
      keyOf: identityOf,
      // Outlines may list their points in any order.
      placeOf: anchorOf,
      agree: (f, g, reach) => {
        const [a, b] = [others.get(f), others.get(g)]
        return !!a && !!b && mayMeet(a, b, tol) && agree(f, g, reach)
      },
    }
    const found = yield* equalSteps(forms(plain), forms(full), tol, likeness)
    for (const [i, form] of found.entries()) {
      if (!form) continue
      const { at } = plain[i]
      const twin = later[others.get(form)?.at ?? 0]
      twins[at] = twin
      twin.isTaken = true
      earlier[at].isTaken = true
    }
  }
}

/** The diagonal around the first points of all objects, but for damaged ones. */
function anchorExtent(...lists: (readonly Feature[])[]): number {
  let [minx, miny, maxx, maxy] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const features of lists) {
    for (const { ax, ay } of features) {
      if (!isSanePlace(ax, ay)) continue
      if (ax < minx) minx = ax
      if (ax > maxx) maxx = ax
      if (ay < miny) miny = ay
      if (ay > maxy) maxy = ay
    }
  }
  return maxx > -Infinity ? Math.hypot(maxx - minx, maxy - miny) : 0
}

/** An equal object of a group that moved is a change, unless it also fits where the others put it. */
class GroupCheck {
  private readonly doc: Document
  private readonly global: Matrix
  private readonly groups: readonly MovedGroup[]
  private readonly tol: number
  private readonly texts: KnownTexts

  constructor(
    doc: Document,
    global: Matrix,
    groups: readonly MovedGroup[],
    tol: number,
    texts: KnownTexts,
  ) {
    this.doc = doc
    this.global = global
    this.groups = groups
    this.tol = tol
    this.texts = texts
  }

  /** The object where it would be without its group's move; null when nothing changed. */
  changedWithGroup({ group, still, isHidden }: Piece, g: Feature): Entity | null {
    if (!still || !this.groups[group].moved) return null
    const e = placed(still, this.global)
    if (!e) return null
    const f = feature(e, this.doc, isHidden, this.texts)
    return sameIdentity(f, g) && within(f, g, this.tol) ? null : e
  }
}
