import { expect, test } from 'vitest'
import { mleaderParts, transformMLeader } from '../geometry/parts/mleaders.ts'
import type { RawPair } from '../model/types.ts'
import {
  makeMLeader,
  mleaderFromTags,
  mleaderStyleFromTags,
  mleaderStyleTags,
  mleaderTags,
} from './mleader.ts'

const raw = (pairs: readonly (readonly [number, string | number])[]): RawPair[] =>
  pairs.map(([code, value]) => [code, String(value)])

const style = { name: 'S', arrowSize: 0.18, textHeight: 3, landingGap: 1, doglegLen: 8 }
const context = (...pairs: [number, string | number][]): RawPair[] =>
  raw([[300, 'CONTEXT_DATA{'], [290, 1], [304, 'A\\U+00B0'], ...pairs, [301, '}']])

test('a record reads back as written', () => {
  const mleader = makeMLeader({ x: 0, y: 0 }, { x: 10, y: 5 }, 'one\ntwo')
  Object.assign(mleader, { dogleg: false, textFrame: true, textRot: 90, scale: 3 })
  Object.assign(mleader, {
    textColor: { r: 255, g: 128, b: 0 },
    lineColor: 5,
    lineLineweight: 0.13,
    landings: { left: 6, right: 5 },
  })
  const tags = raw(mleaderTags(mleader, { style: '50', textStyle: '11' }, (text) => text))
  const { id, type, layer, color, linetype, lineweight, ltscale, ...fields } = mleader
  expect(mleaderFromTags(tags, style)).toEqual({
    ...fields,
    text: 'one\\Ptwo',
    style: 'S',
    textStyleH: '11',
  })
  expect(mleaderStyleFromTags(raw(mleaderStyleTags('11')))).toMatchObject({
    name: 'Standard',
    doglegLen: 8,
  })
})

test.each([
  [
    'sizes of no style are scaled',
    context([40, 2]),
    null,
    { textHeight: 5, arrowSize: 8, landingGap: 4 },
  ],
  ['sizes of the context are final', context([40, 2], [41, 3.5]), null, { textHeight: 3.5 }],
  [
    'the style has the arrow',
    [...context([140, 400]), ...raw([[90, 0]])],
    style,
    { arrowSize: 0.18 },
  ],
  ['unless overridden', [...context([140, 400]), ...raw([[90, 512]])], style, { arrowSize: 400 }],
  [
    'the style has the look of the lines',
    [
      ...context([90, -1023410174]),
      ...raw([
        [90, 512],
        [91, -1023410175],
        [171, 50],
      ]),
    ],
    { ...style, lineColor: '-1073741824', lineLineweight: '13' },
    { textColor: 2, lineColor: 256, lineLineweight: 0.13 },
  ],
  ['text is decoded', context([13, 0], [23, 1]), null, { text: 'A°', textRot: 90 }],
])('%s', (_, tags, given, expected) => {
  expect(mleaderFromTags(tags, given)).toMatchObject(expected)
})

test('text and lines are shown in colours of their own', () => {
  const mleader = makeMLeader({ x: 0, y: 0 }, { x: 10, y: 5 }, 'A')
  const parts = mleaderParts({ ...mleader, textColor: 1, lineColor: 256, lineLineweight: 0.5 })
  const line = { color: 256, lineweight: 0.5 }
  expect(parts).toMatchObject([line, line, { color: 1, lineweight: -2 }])
})

test('neither text nor a leader line makes no multileader', () => {
  const empty: RawPair[] = raw([
    [302, 'LEADER{'],
    [304, 'LEADER_LINE{'],
    [305, '}'],
    [303, '}'],
  ])
  expect(mleaderFromTags([...context([290, 0]), ...empty])).toBeNull()
})

test('an arrowhead longer than its segment is left out', () => {
  const mleader = makeMLeader({ x: 0, y: 0 }, { x: 10, y: 0 }, '', { arrowSize: 3 })
  expect(mleaderParts(mleader)[1]).toMatchObject({
    pts: [{ x: 0 }, { x: 3, y: 0.5 }, { x: 0 }, { x: 3, y: -0.5 }],
  })
  expect(mleaderParts({ ...mleader, arrowSize: 12 })).toHaveLength(1)
})

test('a mirrored multileader equals one drawn towards the other side', () => {
  const options = { textHeight: 5, arrowSize: 5, landingGap: 2, doglegLen: 5 }
  const right = makeMLeader({ x: 1, y: 1 }, { x: 10, y: 5 }, 'A')
  const left = makeMLeader({ x: -2, y: 2 }, { x: -20, y: 10 }, 'A', options)
  const mirrored = transformMLeader(right, [-2, 0, 0, 2, 0, 0])
  expect(mirrored).toEqual({ ...left, scale: 2, leaders: mirrored.leaders })
  const underlined = { ...right, landings: { left: 6, right: 1 } }
  expect(transformMLeader(underlined, [-1, 0, 0, 1, 0, 0]).landings).toEqual({ left: 1, right: 6 })
  expect(mleaderParts(mirrored)[0]).toEqual(mleaderParts(left)[0])
  expect(transformMLeader(right, [1, 0, 0, -1, 0, 0]).textAttach).toBe(7)
  const turned = { ...right, textRot: 30 }
  expect(transformMLeader(turned, [1, 0, 0, 1, 500000.3, 5400000.7])).toMatchObject({
    textHeight: 2.5,
    textRot: 30,
  })
})
