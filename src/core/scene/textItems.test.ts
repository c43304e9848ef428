/*
 * Runs `emitText` on one text at a time and checks what comes out: paths for strokes, canvas text
 * for the rest, with their styles, boxes and placement. The tests go through `itemsOf`, which
 * collects the pushed items, and share one document and one dashed blue style. Expected widths of
 * canvas text rest on letters that measure 0.8 of their height.
 */
import { expect, test } from 'vitest'
import { compose, rotation, scaling } from '../geometry/matrix.ts'
import { IN_PLACE, Placement } from '../geometry/outlines/pen.ts'
import { addTextStyle, newDocument } from '../model/document.ts'
import { makeMText, makeText } from '../model/entities.ts'
import type { Matrix, MTextEntity, TextEntity } from '../model/types.ts'
import { shownLayout } from './drawn/texts.ts'
import type { PathItem, ResolvedStyle, SceneItem, TextItem } from './sceneItems.ts'
import { emitText } from './textItems.ts'

const doc = newDocument()
addTextStyle(doc, { name: 'STROKES', font: 'romans.shx' })
addTextStyle(doc, { name: 'NARROW', font: 'Arial', widthFactor: 0.5 })
const style: ResolvedStyle = {
  color: { rgb: [0, 0, 255], auto: false },
  lw: 0,
  lt: 'DASHED',
  lts: 1,
  layerName: '0',
  aci: 5,
}

function itemsOf(e: TextEntity | MTextEntity, matrix?: Matrix, isPlaceholder = false): SceneItem[] {
  const items: SceneItem[] = []
  const place = matrix ? new Placement(matrix) : IN_PLACE
  // Were `putOff` to answer true, canvas text and single lines of strokes would return without
  // pushing an item.
  emitText(
    { doc, push: (item) => items.push(item), putOff: () => false },
    e,
    place,
    style,
    1,
    isPlaceholder,
  )
  return items
}

const origin = { x: 0, y: 0 }
const STROKES = { style: 'STROKES' }

test.each<[string, TextEntity | MTextEntity, string[]]>([
  ['nothing for an empty text', makeText(origin, 1, ''), []],
  ['strokes in a shape font', makeText(origin, 1, 'Ab', STROKES), ['path']],
  [
    'canvas text where the stroke font lacks a character',
    makeText(origin, 1, 'é', STROKES),
    ['text'],
  ],
  [
    'strokes and canvas text by run',
    makeMText(origin, 1, 'a{\\fArial;b}', STROKES),
    ['path', 'text'],
  ],
  ['one canvas text', makeMText(origin, 1, 'a\\Pb'), ['text']],
])('%s', (_, e, kinds) => {
  expect(itemsOf(e).map(({ kind }) => kind)).toEqual(kinds)
})

test('the label of missing content is canvas text in any style', () => {
  expect(itemsOf(makeText(origin, 1, 'a', STROKES), undefined, true)[0].kind).toBe('text')
})

test('stroke runs take their own colour and ignore the linetype', () => {
  // Strokes are pushed first, one path for each colour on a line; the canvas text with the
  // remaining glyphs follows.
  const [red, own, rest] = itemsOf(makeMText(origin, 2, '{\\C1;a}b{\\fArial;c}', STROKES))
  expect(red.style).toMatchObject({ color: { rgb: [255, 0, 0] }, aci: 1, lt: 'CONTINUOUS' })
  expect(own.style).toMatchObject({ color: style.color, aci: 5, lt: 'CONTINUOUS' })
  expect((rest as TextItem).lay?.glyphs.map(({ text }) => text)).toEqual(['c'])
  // Canvas text keeps the very record it was given, dashes included; only strokes get a restyled
  // one.
  expect(rest.style).toBe(style)
})

test('backward text in strokes runs the other way from its point', () => {
  const [item] = itemsOf(makeText(origin, 1, 'ab', { ...STROKES, genFlags: 2 })) as PathItem[]
  expect(item.strokeText?.p).toEqual({ x: expect.closeTo(0), y: expect.closeTo(0) })
  // The angle comes from `atan2` along a reversed baseline, where rounding can give either pi or
  // -pi.
  expect(Math.abs(item.strokeText!.rot)).toBeCloseTo(Math.PI)
  expect(item.bbox!.maxx).toBeCloseTo(0)
})

test('a block scales its text, heights and indents named in the content too', () => {
  const matrix = compose(rotation(Math.PI / 2), scaling(2))
  const text = makeMText({ x: 1, y: 0 }, 1, '\\pi1,l2;a{\\H3;b}\\P\\pxi3;c', { width: 10 })
  const [item] = itemsOf(text, matrix) as TextItem[]
  expect(item).toMatchObject({ h: 2, boxW: 20, rot: Math.PI / 2, p: { y: 2 } })
  const glyphs = shownLayout(item).glyphs.map(({ text, x, h }) => [text, x, h])
  // Before scaling, a starts at 1 + 2 = 3 and c at 3 + 2 = 5, as the left indent carries over to
  // the second paragraph; doubled, that is 6 and 10. b follows a, which is 0.8 * 2 = 1.6 wide.
  expect(glyphs).toEqual([
    ['a', 6, 2],
    ['b', expect.closeTo(7.6), 6],
    ['c', 10, 2],
  ])
})

test('a paragraph is as narrow as its style, but for what has a width factor of its own', () => {
  const text = makeMText(origin, 1, 'ab{\\W2;cd}', { style: 'NARROW' })
  const [item] = itemsOf(text) as TextItem[]
  expect(item.mt!.paras[0].runs.map((run) => 'props' in run && run.props.wf)).toEqual([0.5, 2])
  // ab takes 2 * 0.8 * 0.5 = 0.8 and cd 2 * 0.8 * 2 = 3.2: a run's own factor replaces that of the
  // style rather than multiplying it.
  expect(item.bbox!.maxx).toBeCloseTo(0.8 + 3.2)
})

test('the box of a paragraph holds its letters, however wide the frame is that they wrap in', () => {
  const boxOf = (width: number) => itemsOf({ ...makeMText(origin, 1, 'a\\Pbc'), width })[0].bbox
  expect(boxOf(1000)).toEqual(boxOf(0))
})

test('fitted text arrives placed at the start of its baseline', () => {
  const p2 = { x: 12, y: 0 }
  const [item] = itemsOf(makeText(origin, 1, 'abcd', { hAlign: 5, vAlign: 3, p2 })) as TextItem[]
  // Four letters of height 1 measure 3.2, so reaching `p2` takes a factor of 12 / 3.2 = 3.75.
  expect(item).toMatchObject({ hAlign: 0, vAlign: 0, wf: expect.closeTo(3.75), h: 1, p: origin })
})
