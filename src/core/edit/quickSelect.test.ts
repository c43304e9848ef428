import { describe, expect, it } from 'vitest'
import { newDocument } from '../model/document.ts'
import {
  type HeadOptions,
  makeCircle,
  makeInsert,
  makeLine,
  makeMText,
  makePolyline,
  makeText,
} from '../model/entities.ts'
import type { Entity } from '../model/types.ts'
import {
  matches,
  type Operator,
  type Property,
  parseColor,
  quickSelect,
  selectSimilar,
  valueChoices,
  wildcard,
} from './quickSelect.ts'

const origin = { x: 0, y: 0 }
const line = (o: HeadOptions = {}) => makeLine(origin, { x: 3, y: 4 }, o)
const text = (height: number) => makeText(origin, height, 'A')
/** A square whose first side bulges out by half a circle. */
const square = (closed: boolean) =>
  makePolyline(
    [
      { x: 5e5, y: 5e6, bulge: 1 },
      { x: 5e5 + 10, y: 5e6 },
      { x: 5e5 + 10, y: 5e6 + 10 },
      { x: 5e5, y: 5e6 + 10 },
    ],
    closed,
  )
/** Closed in all but its flag. */
const parcel = makePolyline([origin, { x: 5, y: 0 }, { x: 5, y: 4 }, { x: 0, y: 4 }, origin], false)

describe('comparing', () => {
  it.each([
    [line({ color: 1 }), 'Color', '=', 'Red', true],
    [line(), 'Color', '=', 'red', false],
    [line(), 'Color', '=', 'ByLayer', true],
    [line({ color: { r: 255, g: 0, b: 0 } }), 'Color', '=', '255, 0, 0', true],
    [line({ color: { r: 255, g: 0, b: 0 } }), 'Color', '>', '0', false],
    [line({ color: { r: 255, g: 0, b: 0 } }), 'Color', '<>', '1', true],
    [line(), 'Color', '>', '5', true],
    [line({ color: 0 }), 'Color', '>', '5', false],
    [line(), 'Lineweight', '<', '0.3', true],
    [line({ lineweight: -3 }), 'Lineweight', '=', 'Default', true],
    [text(2.499999957), 'Height', '=', '2,5', true],
    [text(2.499999957), 'Height', '<', '2.5', false],
    [makeMText(origin, 5, '{\\H2.5;A}'), 'Height', '=', '2.5', true],
    // In metres.
    [makeCircle(origin, 0.002), 'Area', '<', '0.000013', true],
    [text(0), 'Height', '=', '', false],
    [line(), 'Transparency', '=', 'bylayer', true],
    [line({ alpha: 127 }), 'Transparency', '>', '40', true],
    [line(), 'Transparency', '>', '40', false],
    [line(), 'Length', '=', '5', true],
    [square(true), 'Area', '=', String(100 + 12.5 * Math.PI), true],
    [square(true), 'Length', '=', String(30 + 5 * Math.PI), true],
    [square(false), 'Length', '=', String(20 + 5 * Math.PI), true],
    [square(false), 'Area', '<>', '1', false],
    [parcel, 'Area', '=', '20', true],
    [square(false), 'Closed', '=', 'no', true],
    [line({ layer: 'wall_1' }), 'Layer', '*', 'W?LL*', true],
    [line(), 'Radius', '<>', '1', false],
  ] as [Entity, Property, Operator, string, boolean][])(
    '%o: %s %s %j',
    (e, prop, op, value, hit) => {
      expect(matches(e, prop, op, value)).toBe(hit)
    },
  )
})

it.each([
  ['W?LL*', 'WLL', false],
  ['~A*', 'beam', true],
  ['~A*', 'axis', false],
  ['D#', 'D1', true],
  ['D#', 'DX', false],
  ['@.*', 'a.b', true],
  ['*ab*b', 'aabxabb', true],
  ['a*', 'a\nb', false],
  ['', '', true],
])('matches the pattern %j with %j: %s', (pattern, given, hit) => {
  expect(wildcard(pattern, given)).toBe(hit)
})

it('takes no time over a pattern of many stars', () => {
  const started = process.cpuUsage()
  expect(wildcard('*a*a*a*a*a*a*a*a*b', 'a'.repeat(20_000))).toBe(false)
  expect(process.cpuUsage(started).user).toBeLessThan(10_000_000)
})

it.each([
  ['white', 7],
  ['256', 256],
  ['257', null],
  ['', null],
  ['1,2', null],
])('reads the colour %j', (typed, color) => {
  expect(parseColor(typed)).toBe(color)
})

it('selects within the selection, excludes and appends', () => {
  const list = [1, 3, 5, 7].map((id) => ({ ...line({ color: id === 5 ? 2 : 1 }), id }))
  const red = { applyTo: 'all', prop: 'Color', value: 'Red' } as const
  expect(quickSelect(list, [5, 3], red)).toEqual([1, 3, 7])
  expect(quickSelect(list, [5, 3], { ...red, append: true })).toEqual([5, 3, 1, 7])
  expect(quickSelect(list, [5, 3], { ...red, applyTo: 'selection', exclude: true })).toEqual([5])
  expect(quickSelect(list, [], { applyTo: 'all', exclude: true })).toEqual([])
  expect(quickSelect(list, [], { applyTo: 'all', type: 'ARC' })).toEqual([])
})

it('finds what is like the seeds', () => {
  const list: Entity[] = [
    makeText(origin, 1, 'a', { layer: 'A', style: 'Standard' }),
    makeText(origin, 2, 'b', { layer: 'A', style: 'STANDARD' }),
    makeText(origin, 2, 'b', { layer: 'a' }),
    makeMText(origin, 1, 'a', { layer: 'A' }),
    makeCircle(origin, 1, { layer: 'A' }),
  ].map((e, i) => ({ ...e, id: i + 1 }))
  expect(selectSimilar(list, [1, 99])).toEqual([1, 2])
  expect(selectSimilar(list, [99])).toEqual([])
})

it('takes a dynamic block for one symbol in all its shapes', () => {
  const doc = newDocument()
  const shape = { base: origin, entities: [], effectiveName: 'DOOR' }
  for (const name of ['*U1', '*U2']) doc.blocks.set(name, { ...shape, name })
  const doors = ['*U1', 'DOOR', '*U2', 'WINDOW'].map((name, i) => ({
    ...makeInsert(name, origin),
    id: i + 1,
  }))
  expect(valueChoices(doc, doors, 'Name')).toEqual(['DOOR', 'WINDOW'])
  const named = { applyTo: 'all', prop: 'Name', value: 'door' } as const
  expect(quickSelect(doors, [], named, doc.blocks)).toEqual([1, 2, 3])
  expect(selectSimilar(doors, [3], doc.blocks)).toEqual([1, 2, 3])
})

it('offers the values that a property can have', () => {
  const doc = newDocument()
  expect(valueChoices(doc, [], 'Linetype')).toEqual(['ByLayer', 'ByBlock', 'CONTINUOUS'])
  expect(valueChoices(doc, [], 'Height')).toBeNull()
})
