import { afterEach, expect, test } from 'vitest'
import { addEntity, newDocument } from '../../model/document.ts'
import { makeHatch } from '../../model/entities.ts'
import { hasPattern, patternLines, setLoadedPatterns, unknownPatterns } from './hatchPatterns.ts'
import { parsePat } from './patFile.ts'

afterEach(() => setLoadedPatterns(null))

test('lines are scaled, and turned by their own angle and that of the hatch', () => {
  const [line] = patternLines('ansi31', 2, 30)!
  expect(line).toEqual({
    angle: 75,
    base: { x: 0, y: 0 },
    offset: { x: expect.closeTo(-6.134, 3), y: expect.closeTo(1.644, 3) },
    dashes: [],
  })
})

test('a loaded pattern stands before the built-in one; what nothing defines is named', () => {
  const doc = newDocument()
  for (const pattern of ['BRICK', 'ANSI31', 'BRICK', 'SOLID']) {
    addEntity(doc, makeHatch([], { solid: false, pattern }))
  }
  expect(unknownPatterns(doc)).toEqual(['BRICK'])
  const text = '*ansi31, mine\n0,0,0,0,7\n*Brick\n0,0,0,0,1'
  setLoadedPatterns(parsePat(text).patterns)
  expect(patternLines('ANSI31')![0].offset.y).toBe(7)
  expect([hasPattern('brick'), hasPattern('SOLID'), unknownPatterns(doc)]).toEqual([
    true,
    false,
    [],
  ])
})

test('a .pat file is read past its faults, each reported by line', () => {
  const text = [
    '\ufeff;%UNITS=MM',
    '*BRICK, Bricks',
    '0, 0,0, 0,6.35 ; courses',
    '90, 0,0, 6.35,6.35, 6.35,-6.35,',
    '*EMPTY',
    '*BRICK',
    '1,2,3,4,5',
    '*FAULTY',
    '45, 0,0, 0',
    '45, 0,0, 0,0',
    '45, 0,0, 0,1,,2',
    '45, 0,1e999, 0,1',
    '45, 0,0, 0,.5e1',
    '*',
  ].join('\r\n')
  const { patterns, errors } = parsePat(text)
  expect(patterns.map(({ name, units, lines }) => [name, units, lines.length])).toEqual([
    ['BRICK', 'MM', 2],
    ['FAULTY', 'MM', 1],
  ])
  expect(patterns[0].lines[1]).toEqual({
    angle: 90,
    base: [0, 0],
    delta: [6.35, 6.35],
    dashes: [6.35, -6.35],
  })
  expect(errors).toEqual([
    { line: 5, message: 'Pattern EMPTY has no definition lines.' },
    { line: 6, message: 'Pattern BRICK is defined again; the first definition is kept.' },
    {
      line: 9,
      message:
        'A definition line needs angle, x-origin, y-origin, delta-x, delta-y (found 4 values).',
    },
    { line: 10, message: 'Line spacing (delta-y) is zero.' },
    { line: 11, message: 'Not a number in field 6: "".' },
    { line: 12, message: 'Not a number in field 3: "1e999".' },
    { line: 14, message: 'Pattern header without a name.' },
  ])
})

test('a .pat file is cut at its limits', () => {
  const text = '*A\n0,0,0,0,1\n0,0,0,0,2\n0,0,0,0,3\n*B\n0,0,0,0,1\n*C\nnonsense'
  const { patterns, errors } = parsePat(text, { maxPatterns: 2, maxLinesPerPattern: 1 })
  expect(patterns.map((pattern) => pattern.lines.length)).toEqual([1, 1])
  expect(errors.map((error) => error.line)).toEqual([3, 7])
})
