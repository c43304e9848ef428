import { expect, test } from 'vitest'
import { newDocument } from '../model/document.ts'
import { makeLine, makeXline } from '../model/entities.ts'
import type { Entity } from '../model/types.ts'
import { alignQuality, clusterChanges } from './clusters.ts'

const GAP = 1500

/** The numbers of changes in the clusters around these horizontal lines. */
function grouped(...spans: [x1: number, x2: number, y?: number][]): number[] {
  const added = spans.map(([x1, x2, y = 0]) => makeLine({ x: x1, y }, { x: x2, y }))
  return clustersOf(added).map((cluster) => cluster.added)
}

function clustersOf(added: Entity[]) {
  const doc = newDocument()
  doc.entities = added
  return clusterChanges(doc, doc, { added, removed: [], changed: [] }, GAP)
}

test.each<[string, Parameters<typeof grouped>, number[]]>([
  [
    'a metre apart',
    [
      [0, 10],
      [1010, 1020],
    ],
    [2],
  ],
  [
    'two metres apart',
    [
      [0, 10],
      [2010, 2020],
    ],
    [1, 1],
  ],
  [
    'a long one stays alone',
    [
      [0, 20_000],
      [100, 200],
      [300, 400],
    ],
    [1, 2],
  ],
  [
    'a long chain is cut at its largest gap',
    [
      [0, 7000],
      [7100, 9000],
      [10_000, 17_000],
    ],
    [2, 1],
  ],
  [
    'numbered by rows',
    [
      [9000, 9100, 100],
      [0, 10, 0],
      [0, 10, -9000],
      [20, 30, -9000],
    ],
    [1, 1, 2],
  ],
])('%s', (_, spans, expected) => {
  expect(grouped(...spans)).toEqual(expected)
})

test('a wall of changes without gaps is cut into parts no longer than ten gaps', () => {
  const spans = Array.from({ length: 400 }, (_, i): [number, number] => [i * 100, i * 100 + 150])
  const sizes = grouped(...spans)
  expect(sizes).toHaveLength(3)
  expect(sizes.reduce((sum, size) => sum + size)).toBe(400)
})

test('endless lines come last, within the extent of both drawings', () => {
  const endless = makeXline('XLINE', { x: 0, y: 0 }, { x: 1, y: 1 }) as Entity
  const clusters = clustersOf([endless, makeLine({ x: 5, y: 5 }, { x: 7, y: 9 })])
  expect(clusters).toMatchObject([
    { added: 1 },
    { unbounded: 1, box: { minx: 5, miny: 5, maxx: 7, maxy: 9 } },
  ])
})

test.each([
  [40, 10, 40, 20, 50, 'good'],
  [496, 0, 0, 504, 50, 'fair'],
  [0, 0, 0, 0, 0, 'poor — check the alignment or pick points'],
])('%i unchanged, %i with other properties', (same, props, changed, removed, pct, label) => {
  const list = (length: number) => new Array(length).fill(null)
  const r = {
    same: list(same),
    changedProps: list(props),
    changed: list(changed),
    removed: list(removed),
  }
  expect(alignQuality(r)).toEqual({ pct, label })
})
