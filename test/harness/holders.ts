/** Tells what keeps an object in the memory of the page, for tests of what should have left it. */
import type { CDPSession } from 'puppeteer-core'

/** As the browser writes it: the fields of all nodes, and of all edges, one after another. */
interface HeapSnapshot {
  snapshot: { meta: { node_fields: string[]; edge_fields: string[]; edge_types: [string[]] } }
  nodes: number[]
  edges: number[]
  strings: string[]
}

interface Edge {
  from: number
  to: number
  name: string
  isWeak: boolean
}

async function takeSnapshot(devtools: CDPSession): Promise<HeapSnapshot> {
  const chunks: string[] = []
  const take = ({ chunk }: { chunk: string }) => void chunks.push(chunk)
  devtools.on('HeapProfiler.addHeapSnapshotChunk', take)
  await devtools.send('HeapProfiler.takeHeapSnapshot')
  devtools.off('HeapProfiler.addHeapSnapshotChunk', take)
  return JSON.parse(chunks.join(''))
}

/** The shortest way from the roots to what the page's global WeakRef of this name refers to, a line for each step. */
export async function holdersOf(devtools: CDPSession, reference: string): Promise<string> {
  const { snapshot, nodes, edges, strings } = await takeSnapshot(devtools)
  const { node_fields: nodeFields, edge_fields: edgeFields, edge_types: edgeTypes } = snapshot.meta
  const nodeField = (node: number, field: string) => nodes[node + nodeFields.indexOf(field)]
  const nameOf = (node: number) => strings[nodeField(node, 'name')]

  const leaving = new Map<number, Edge[]>()
  let at = 0
  for (let from = 0; from < nodes.length; from += nodeFields.length) {
    const own: Edge[] = []
    for (let left = nodeField(from, 'edge_count'); left > 0; left--) {
      const [type, name, to] = edges.slice(at, at + edgeFields.length)
      const kind = edgeTypes[0][type]
      const isNumbered = kind === 'element' || kind === 'hidden'
      own.push({
        from,
        to,
        name: isNumbered ? `[${name}]` : strings[name],
        isWeak: kind === 'weak',
      })
      at += edgeFields.length
    }
    leaving.set(from, own)
  }
  /** An entry of a WeakMap is told as held by the map, too, but only its key holds it. */
  const holds = ({ from, name, isWeak }: Edge) => {
    const key = /^\d+ \/ part of key .*? @(\d+)\) -> value/.exec(name)?.[1]
    return !isWeak && (key === undefined || Number(key) === nodeField(from, 'id'))
  }

  const all = [...leaving.values()].flat()
  const weakRef = all.find(({ name, to }) => name === reference && nameOf(to) === 'WeakRef')?.to
  const sought = leaving.get(weakRef ?? -1)?.find(({ isWeak }) => isWeak)?.to
  const reachedBy = new Map<number, Edge | null>([[0, null]])
  for (const [node] of reachedBy) {
    if (node === sought) break
    for (const edge of leaving.get(node) ?? [])
      if (holds(edge) && !reachedBy.has(edge.to)) reachedBy.set(edge.to, edge)
  }
  const steps: string[] = []
  for (let edge = reachedBy.get(sought ?? -1); edge; edge = reachedBy.get(edge.from))
    steps.unshift(`${edge.name} → ${nameOf(edge.to).slice(0, 100)}`)
  return steps.join('\n') || 'nothing'
}
