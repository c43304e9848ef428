/**
 * Groups changes into clusters, each of which a reviewer would mark with one rectangle, and numbers them as a
 * page is read.
 */
import { BlockWalker } from '../geometry/blockWalker.ts'
import { boxOrNull } from '../geometry/bounds.ts'
import { finiteBox, longerSide, widened } from '../geometry/boxes.ts'
import { unionBox } from '../geometry/matrix.ts'
import { drain, type Steps } from '../model/steps.ts'
import type { Box, Document, Entity } from '../model/types.ts'
import { drawnBox } from '../scene/textItems.ts'
import { type ChangedPair, defaultTolerance } from './features.ts'
import { phase, sortSteps } from './pace.ts'
import type { Changes, Cluster, ClusterMember, CompareResult } from './result.ts'

/** The longest side of a cluster, in group distances. */
const CLUSTER_SPAN = 10
/** How many changes in one cell are measured; more are near enough. */
const CELL_CHECKS = 64
const SMALLEST_GAP = 1e-9
const BOXES_PER_STEP = 512

/** Changes closer than this belong together: 1.5 m in the drawing's units. */
export function defaultClusterGap(units: number): number {
  return 1500 * defaultTolerance(units)
}

/** The clusters of the groups that moved, then those of all other changes. */
export function* clusterResultSteps(
  a: Document,
  b: Document,
  result: Omit<CompareResult, 'clusters'>,
  clusterProps: boolean,
): Steps<Cluster[]> {
  const { groups, gap, groupA, realigned } = result.clusterCtx
  const ofGroups = groups.map(({ name }): Cluster => ({ ...newCluster([]), moved: name }))
  const movedGroup = (e: Entity): Cluster | undefined => {
    const group = groupA.get(e)
    return group !== undefined && realigned[group].moved ? ofGroups[group] : undefined
  }
  const others: Changes = { added: result.added, removed: [], changed: [] }
  for (const a of result.removed) {
    const cluster = movedGroup(a)
    if (cluster) addMember(cluster, { k: 'removed', a, b: null })
    else others.removed.push(a)
  }
  for (const pair of clusterProps ? result.changed : result.changedGeometry) {
    const cluster = movedGroup(pair.a)
    if (cluster) addMember(cluster, changedMember(pair))
    else others.changed.push(pair)
  }
  const moved = ofGroups.flatMap((cluster, group) => {
    const { box } = groups[group]
    return box && cluster.members.length ? [{ ...cluster, box }] : []
  })
  return moved.concat(yield* clusterSteps(a, b, others, gap))
}

/** The clusters anew, with or without changes of properties alone; those of the result stay. */
export function reclusterCompare(
  a: Document,
  b: Document,
  result: CompareResult,
  clusterProps: boolean,
): Cluster[] {
  return drain(clusterResultSteps(a, b, result, clusterProps))
}

const NO_BOX: Readonly<Box> = { minx: 0, miny: 0, maxx: 0, maxy: 0 }

function newCluster(members: readonly ClusterMember[], box: Box = { ...NO_BOX }): Cluster {
  const cluster: Cluster = { box, added: 0, removed: 0, changed: 0, members: [] }
  for (const member of members) addMember(cluster, member)
  return cluster
}

function addMember(cluster: Cluster, member: ClusterMember): void {
  cluster.members.push(member)
  cluster[member.k] += 1
}

interface Boxed {
  member: ClusterMember
  box: Box
}

function* clusterSteps(
  a: Document,
  b: Document,
  changes: Changes,
  givenGap: number,
): Steps<Cluster[]> {
  const members: ClusterMember[] = [
    ...changes.added.map((b): ClusterMember => ({ k: 'added', a: null, b })),
    ...changes.removed.map((a): ClusterMember => ({ k: 'removed', a, b: null })),
    ...changes.changed.map(changedMember),
  ]
  if (!members.length) return []
  const boxed: Boxed[] = []
  const unbounded: ClusterMember[] = []
  const walker = new BlockWalker()
  for (const [i, member] of members.entries()) {
    if (i % BOXES_PER_STEP === 0) yield (0.4 * i) / members.length
    const box = boxOfMember(a, b, member, walker)
    if (box) boxed.push({ member, box })
    else unbounded.push(member)
  }
  const gap = Math.max(givenGap, SMALLEST_GAP)
  const limit = CLUSTER_SPAN * gap
  const linked = yield* phase(linkSteps(boxed, gap, limit), 0.4, 0.8)
  const cut = yield* cutSteps(linked, gap, limit)
  const clusters = yield* readingOrderSteps(
    cut.map((parts) =>
      newCluster(
        parts.map(({ member }) => member),
        boxOfAll(parts),
      ),
    ),
    gap,
  )
  if (unbounded.length) {
    const last = newCluster(unbounded, yield* extentSteps(a, b, limit))
    clusters.push({ ...last, unbounded: unbounded.length })
  }
  return clusters
}

/** The clusters of all changes of a result, groups that moved among them. */
export function clusterChanges(a: Document, b: Document, changes: Changes, gap: number): Cluster[] {
  return drain(clusterSteps(a, b, changes, gap))
}

const changedMember = (pair: ChangedPair): ClusterMember => ({
  k: 'changed',
  a: pair.a,
  b: pair.b,
  pair,
})

function boxOfMember(
  a: Document,
  b: Document,
  member: ClusterMember,
  walker: BlockWalker,
): Box | null {
  const before = member.a && drawnBox(member.a, a, walker)
  return unionBox(before, member.b && drawnBox(member.b, b, walker))
}

function boxOfAll(parts: readonly Boxed[]): Box {
  const all = { ...parts[0].box }
  for (const { box } of parts) {
    if (box.minx < all.minx) all.minx = box.minx
    if (box.miny < all.miny) all.miny = box.miny
    if (box.maxx > all.maxx) all.maxx = box.maxx
    if (box.maxy > all.maxy) all.maxy = box.maxy
  }
  return all
}

/** What lies in one cell: the first few one by one, and one of all that came later. */
interface Cell {
  first: number[]
  later: number
}

/** Joins changes that lie at most `gap` apart. One larger than `limit` stays alone, or it would join all it spans. */
function* linkSteps(boxed: readonly Boxed[], gap: number, limit: number): Steps<Boxed[][]> {
  const parents = Int32Array.from(boxed, (_, i) => i)
  const rootOf = (i: number): number => {
    while (parents[i] !== i) {
      parents[i] = parents[parents[i]]
      i = parents[i]
    }
    return i
  }
  const cells = new Map<number, Map<number, Cell>>()
  const cellAt = (column: number, row: number): Cell => {
    const rows = cells.get(column) ?? new Map<number, Cell>()
    const cell = rows.get(row) ?? { first: [], later: -1 }
    cells.set(column, rows)
    rows.set(row, cell)
    return cell
  }
  const alone: Boxed[][] = []
  const isAlone = new Uint8Array(boxed.length)
  for (const [i, each] of boxed.entries()) {
    if (i % 256 === 0) yield i / boxed.length
    const { minx, miny, maxx, maxy } = widened(each.box, gap / 2)
    const [column, row] = [Math.floor(minx / gap), Math.floor(miny / gap)]
    const columns = Math.floor(maxx / gap) - column
    const rows = Math.floor(maxy / gap) - row
    const farthest = Math.max(...[column, row, column + columns, row + rows].map(Math.abs))
    // Too far out for its cells to be told apart.
    if (longerSide(each.box) > limit || farthest > Number.MAX_SAFE_INTEGER) {
      alone.push([each])
      isAlone[i] = 1
      continue
    }
    for (let x = 0; x <= columns; x++) {
      for (let y = 0; y <= rows; y++) joinCell(i, cellAt(column + x, row + y))
    }
  }

  function joinCell(i: number, cell: Cell): void {
    for (const other of cell.first) {
      if (rootOf(other) === rootOf(i)) continue
      if (gapBetween(boxed[i].box, boxed[other].box) <= gap) parents[rootOf(i)] = rootOf(other)
    }
    if (cell.first.length < CELL_CHECKS) {
      cell.first.push(i)
      return
    }
    if (cell.later >= 0) parents[rootOf(i)] = rootOf(cell.later)
    cell.later = i
  }

  const byRoot = new Map<number, Boxed[]>()
  for (const [i, each] of boxed.entries()) {
    if (i % 16_384 === 0) yield 1
    if (isAlone[i]) continue
    const root = rootOf(i)
    const linked = byRoot.get(root)
    if (linked) linked.push(each)
    else byRoot.set(root, [each])
  }
  return alone.concat([...byRoot.values()])
}

function gapBetween(a: Box, b: Box): number {
  return Math.max(0, a.minx - b.maxx, b.minx - a.maxx, a.miny - b.maxy, b.miny - a.maxy)
}

/** Cuts clusters across until none is longer than `limit`, but for single changes. */
function* cutSteps(clusters: Boxed[][], gap: number, limit: number): Steps<Boxed[][]> {
  const open = [...clusters]
  const final: Boxed[][] = []
  for (let cluster = open.pop(); cluster; cluster = open.pop()) {
    if (final.length % 256 === 0) yield 0.8
    const box = boxOfAll(cluster)
    if (cluster.length === 1 || longerSide(box) <= limit) {
      final.push(cluster)
      continue
    }
    const isWide = box.maxx - box.minx >= box.maxy - box.miny
    const cut = yield* (isWide ? alongX : alongY).cutSteps(cluster, gap, limit)
    if (cut.far.length) open.push(cut.near, cut.far)
    else final.push(cut.near)
  }
  return final
}

interface Cut {
  near: Boxed[]
  /** Empty when the cluster can't be cut. */
  far: Boxed[]
}

class Axis {
  private readonly low: 'minx' | 'miny'
  private readonly high: 'maxx' | 'maxy'

  constructor(low: 'minx' | 'miny', high: 'maxx' | 'maxy') {
    this.low = low
    this.high = high
  }

  /** At the largest empty gap; without one worth it, into equal parts. */
  *cutSteps(cluster: readonly Boxed[], gap: number, limit: number): Steps<Cut> {
    const { low, high } = this
    const byLow = yield* sortSteps(cluster, (a, b) => a.box[low] - b.box[low])
    const start = byLow[0].box[low]
    let end = byLow[0].box[high]
    let widest = 0
    let at = 0
    for (const [i, { box }] of byLow.entries()) {
      if (box[low] - end > widest) {
        widest = box[low] - end
        at = i
      }
      if (box[high] > end) end = box[high]
    }
    if (widest >= gap / 4) return { near: byLow.slice(0, at), far: byLow.slice(at) }

    const centre = ({ box }: Boxed) => (box[low] + box[high]) / 2
    const byCentre = yield* sortSteps(byLow, (a, b) => centre(a) - centre(b))
    if (centre(byCentre[0]) === centre(byCentre[byCentre.length - 1])) {
      return { near: byCentre, far: [] }
    }
    const side = end - start
    const border = start + side / Math.ceil(side / limit)
    const beyond = byCentre.findIndex((each) => centre(each) > border)
    const cut = beyond > 0 ? beyond : Math.floor(byCentre.length / 2)
    return { near: byCentre.slice(0, cut), far: byCentre.slice(cut) }
  }
}

const alongX = new Axis('minx', 'maxx')
const alongY = new Axis('miny', 'maxy')

/** Rows from the top, each from left to right. */
function* readingOrderSteps(clusters: Cluster[], gap: number): Steps<Cluster[]> {
  const fromTop = yield* sortSteps(
    clusters,
    ({ box: a }, { box: b }) => b.maxy - a.maxy || a.minx - b.minx,
  )
  const ordered: Cluster[] = []
  let start = 0
  while (start < fromTop.length) {
    const { miny, maxy } = fromTop[start].box
    const lowestTop = Math.min((miny + maxy) / 2, maxy - 2 * gap)
    let end = start + 1
    while (end < fromTop.length && fromTop[end].box.maxy >= lowestTop) end += 1
    const row = yield* sortSteps(
      fromTop.slice(start, end),
      ({ box: a }, { box: b }) => a.minx - b.minx || b.maxy - a.maxy,
    )
    for (const cluster of row) ordered.push(cluster)
    start = end
  }
  return ordered
}

/** The box of both drawings as they are stored. */
function* extentSteps(a: Document, b: Document, limit: number): Steps<Box> {
  let extent: Box | null = null
  for (const doc of [a, b]) {
    for (const [i, entity] of doc.entities.entries()) {
      if (i % BOXES_PER_STEP === 0) yield 1
      const box = boxOrNull(entity, doc)
      if (finiteBox(box)) extent = unionBox(extent, box)
    }
  }
  return extent ?? { minx: 0, miny: 0, maxx: limit, maxy: limit }
}

/** The rectangle drawn around a cluster, a little larger than it. */
export function clusterMark({ box }: Pick<Cluster, 'box'>): Box {
  return widened(box, 0.15 * Math.max(longerSide(box), 0.001) + 0.001)
}

export interface AlignQuality {
  /** Whole per cent of A that was found again on B. */
  pct: number
  label: string
}

export function alignQuality(
  r: Pick<CompareResult, 'same' | 'changed' | 'changedProps' | 'removed'>,
): AlignQuality {
  const total = r.same.length + r.changed.length + r.removed.length
  const share = total ? (r.same.length + r.changedProps.length) / total : 0
  const poor = 'poor — check the alignment or pick points'
  const label = share >= 0.5 ? 'good' : share >= 0.1 ? 'fair' : poor
  return { pct: Math.round(100 * share), label }
}
