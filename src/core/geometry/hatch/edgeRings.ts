/**
 * The boundary of a hatch, edge after edge. A file may hold the edges in any order and direction, and several rings
 * among one another. They may also be those of the objects that the hatch lies between: then there are gaps from
 * one edge to the next, and lines that run on beyond their neighbours.
 */
import type { HatchEdge, Point } from '../../model/types.ts'
import { nurbsOf } from '../curves/nurbs.ts'
import { domain, pointAt } from '../curves/nurbsCurve.ts'
import { reversedCurve } from '../curves/reversedCurve.ts'
import { boxOfPoints, DEG, dist, ellipsePoint, roundOff } from '../matrix.ts'
import { polar } from '../vectors.ts'

/** Edges that follow one another. */
interface Chain {
  edges: HatchEdge[]
  start: Point
  end: Point
}

/** Gaps up to this share of the boundary's size are rounding. */
const SAME_PLACE = 1e-4
/** Each open chain is compared with all others. */
const MOST_OPEN = 1000

/** The edges as rings, each in the order and direction in which they run. */
export function edgeRings(edges: readonly HatchEdge[]): HatchEdge[][] {
  const { chains, reach } = chainsOf(edges)
  const isRing = ({ start, end }: Chain) => dist(start, end) <= reach
  const open = new Set(chains.filter((chain) => !isRing(chain)))
  if (chains.length < 2 || open.size > MOST_OPEN) return [[...edges]]
  const rings: Chain[] = []
  for (const chain of chains) {
    if (isRing(chain)) rings.push(chain)
    // It may be part of an earlier ring by now.
    else if (open.delete(chain)) rings.push(continued(chain, open))
  }
  // A line that is left over encloses nothing.
  const areas = rings.filter(({ edges: [first, second] }) => second || first.type !== 'line')
  return (areas.length ? areas : rings).map((ring) => ring.edges)
}

/** Goes on along others, which are taken, until it is back at its start. */
function continued(chain: Chain, others: Set<Chain>): Chain {
  const ring = { ...chain, edges: [...chain.edges] }
  for (let next = nearest(ring, others); next; next = nearest(ring, others)) {
    others.delete(next.chain)
    const { edges, end } = next.isReversed ? reversed(next.chain) : next.chain
    ring.edges.push(...edges)
    ring.end = end
  }
  return ring
}

/** Whether each edge begins where the one before it ends. */
export function isClosedRing(edges: readonly HatchEdge[]): boolean {
  const { chains, reach } = chainsOf(edges)
  return chains.length === 1 && dist(chains[0].start, chains[0].end) <= reach
}

function chainsOf(edges: readonly HatchEdge[]): { chains: Chain[]; reach: number } {
  const ends = edges.map(endsOf)
  const box = boxOfPoints(ends.flat())
  const chains: Chain[] = []
  if (!box) return { chains, reach: 0 }
  const [low, high] = [
    { x: box.minx, y: box.miny },
    { x: box.maxx, y: box.maxy },
  ]
  // The ends of a circle alone lie in one place, but for rounding.
  const rounding = 1e-9 + roundOff(low) + roundOff(high)
  const reach = Math.max(SAME_PLACE * dist(low, high), rounding)
  ends.forEach(([start, end], i) => {
    const chain = chains.at(-1)
    // The next ring may begin in the corner where this one has closed.
    const isOpen = chain && dist(chain.start, chain.end) > rounding
    if (isOpen && dist(chain.end, start) <= reach) {
      chain.edges.push(edges[i])
      chain.end = end
    } else chains.push({ edges: [edges[i]], start, end })
  })
  return { chains, reach }
}

/** The chain that goes on closest to the end of this one; null when it is closer to its own start. */
function nearest(
  { edges, start, end }: Chain,
  others: Iterable<Chain>,
): { chain: Chain; isReversed: boolean } | null {
  const isLine = edges.length === 1 && edges[0].type === 'line'
  let gap = isLine ? Infinity : dist(end, start)
  let found: { chain: Chain; isReversed: boolean } | null = null
  for (const chain of others) {
    const [toStart, toEnd] = [dist(end, chain.start), dist(end, chain.end)]
    if (Math.min(toStart, toEnd) >= gap) continue
    gap = Math.min(toStart, toEnd)
    found = { chain, isReversed: toEnd < toStart }
  }
  return found
}

function reversed({ edges, start, end }: Chain): Chain {
  return { edges: edges.map(reversedEdge).reverse(), start: end, end: start }
}

function reversedEdge(edge: HatchEdge): HatchEdge {
  switch (edge.type) {
    case 'line':
      return { ...edge, p1: edge.p2, p2: edge.p1 }
    case 'arc':
    case 'ellipse':
      // A clockwise edge has the angles of its mirror image.
      return { ...edge, a0: -edge.a1, a1: -edge.a0, ccw: !edge.ccw }
    case 'spline':
      return { ...edge, ...reversedCurve(edge) }
    default:
      return edge satisfies never
  }
}

function endsOf(edge: HatchEdge): [Point, Point] {
  switch (edge.type) {
    case 'line':
      return [edge.p1, edge.p2]
    case 'arc': {
      const turn = edge.ccw ? DEG : -DEG
      return [polar(edge.c, edge.r, edge.a0 * turn), polar(edge.c, edge.r, edge.a1 * turn)]
    }
    case 'ellipse': {
      const side = edge.ccw ? 1 : -1
      return [ellipsePoint(edge, side * edge.a0), ellipsePoint(edge, side * edge.a1)]
    }
    case 'spline': {
      const curve = nurbsOf(edge)
      if (!curve)
        return [
          { x: 0, y: 0 },
          { x: 0, y: 0 },
        ]
      const [from, to] = domain(curve)
      return [pointAt(curve, from), pointAt(curve, to, true)]
    }
    default:
      return edge satisfies never
  }
}
