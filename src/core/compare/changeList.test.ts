import { expect, test } from 'vitest'
import { newDocument } from '../model/document.ts'
import { makeCircle, makeInsert, makeLine, makeText, makeXline } from '../model/entities.ts'
import type { Entity } from '../model/types.ts'
import { compareChangeFileName, compareChangeRows, compareChangeTsv } from './changeList.ts'
import type { ChangedPair } from './features.ts'
import type { Cluster, ClusterMember } from './result.ts'

const p = (x: number, y: number) => ({ x, y })
const line = (x: number, layer = 'A-WALL', dy = 0) => makeLine(p(x, -dy), p(x + 10, dy), { layer })
const words = (text: string) => makeText(p(0, 0), 1, text)
const ray = makeXline('XLINE', p(0, 0), p(1, 0)) as Entity

function rowOf(member: ClusterMember) {
  const clusters: Cluster[] = [
    {
      box: { minx: 0, miny: 0, maxx: 0, maxy: 0 },
      added: 0,
      removed: 0,
      changed: 0,
      members: [member],
    },
  ]
  const result = { clusters, clips: new Set<Entity>(), tol: 1e-3 }
  return compareChangeRows(newDocument(), newDocument(), result)[0]
}

test.each<[string, Entity, Entity, Partial<ChangedPair>, string]>([
  ['a new shape', line(0), line(0, 'A-WALL', 2), {}, 'shape changed'],
  ['lengthened', line(0), makeLine(p(0, 0), p(14, 0), { layer: 'A-WALL' }), {}, 'shape changed'],
  ['other words', words('1'), words('1.10 m'), {}, 'text "1" → "1.10 m"'],
  ['moved to another layer', line(0), line(10, 'NEW'), {}, 'moved 10, 0; layer A-WALL → NEW'],
  ['properties', line(0), line(0, 'NEW'), { why: 'props', props: ['layer'] }, 'properties: layer'],
  [
    'with its group',
    line(0),
    line(1200),
    { why: 'moved with group' },
    'moved with its group; moved 1200, 0',
  ],
  ['another block', makeInsert('A', p(0, 0)), makeInsert('B', p(0, 0)), {}, 'block A → B'],
  ['nothing to say', ray, ray, {}, ''],
])('%s', (_, a, b, pair, details) => {
  expect(rowOf({ k: 'changed', a, b, pair: { a, b, ...pair } })[6]).toBe(details)
})

test('a row tells what and where; cells never break a row', () => {
  const text = makeText(p(0, 0), 1, 'one\ttwo')
  const circle = makeCircle(p(1234.56789, -0.0004), 1)
  expect(rowOf({ k: 'added', a: null, b: circle })).toEqual([
    1,
    'added',
    '0',
    'CIRCLE',
    1234.568,
    0,
    '',
  ])
  const row = rowOf({ k: 'removed', a: text, b: null })
  expect(compareChangeTsv([row]).split('\n')[1]).toMatch(
    /^1\tremoved\t0\tTEXT\t.*\ttext "one two"$/,
  )
})

test.each([
  ['C:\\jobs\\plan rev1.dwg', 'plan:rev2.dxf', 'plan rev1-vs-plan_rev2-changes.csv'],
  ['.dxf', 'B', 'drawing-vs-B-changes.csv'],
])('%s and %s name the file', (a, b, name) => {
  expect(compareChangeFileName(a, b)).toBe(name)
})
