/*
 * Exports small drawings built in code and compares the SVG text that comes out. `drawing` makes
 * the document, `svgOf` exports and decodes it, `elements` cuts out the lines that draw something,
 * and `attribute` picks one value from such a line. Expected coordinates have y turned round,
 * since SVG counts downwards, and sheets are larger than the drawing by the default margin of 2 %
 * of its longer side.
 */
import { describe, expect, test } from 'vitest'
import { addBlock, addEntity, newDocument } from '../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeHatch,
  makeInsert,
  makeLine,
  makeMText,
  makePoint,
  makePolyline,
  makeText,
  makeXline,
} from '../model/entities.ts'
import type { Document, Entity, Point } from '../model/types.ts'
import type { SceneImage } from '../scene/sceneItems.ts'
import { BUILTIN_TABLES } from './plotStyleTable.ts'
import { exportSvg, type SvgOptions } from './svg.ts'
import { svgPathData } from './svgText.ts'

const at = (x: number, y: number) => ({ x, y })

function drawing(...entities: Entity[]): Document {
  const doc = newDocument()
  for (const entity of entities) addEntity(doc, entity)
  return doc
}

const svgOf = async (doc: Document, options?: SvgOptions) =>
  new TextDecoder().decode(await exportSvg(doc, options))

/** The elements of the drawing, without the sheet. */
async function elements(doc: Document, options: SvgOptions = {}): Promise<string[]> {
  const lines = (await svgOf(doc, options)).split('\n')
  // The group's opening tag is searched for because the sheet before it may be missing. The three
  // lines dropped at the end are the two closing tags and the empty string after the last line
  // break.
  return lines.slice(lines.findIndex((line) => line.startsWith('<g fill="none"')) + 1, -3)
}

/**
 * The lookbehind keeps "width" from matching inside "stroke-width". The result is undefined when
 * the element lacks the attribute.
 */
const attribute = (element: string, name: string) =>
  new RegExp(`(?<![\\w-])${name}="([^"]*)"`).exec(element)?.[1]

test('a drawing in metres has its size in millimetres and a white sheet', async () => {
  const doc = drawing(makeLine(at(0, 0), at(10, 5)))
  // The margin is 2 % of 10, so 0.2 on each side makes 10.4 by 5.4 units; at 0.001 units to the
  // millimetre that is 10400 by 5400 mm.
  expect((await svgOf(doc, { unitsPerMm: 0.001 })).split('\n')).toEqual([
    '<?xml version="1.0" encoding="UTF-8" standalone="no"?>',
    '<svg xmlns="http://www.w3.org/2000/svg" version="1.1" width="10400mm" height="5400mm" viewBox="-0.2 -5.2 10.4 5.4" style="font-kerning:none">',
    '<rect x="-0.2" y="-5.2" width="10.4" height="5.4" fill="#ffffff"/>',
    '<g fill="none" stroke-linecap="round" stroke-linejoin="round">',
    '<path d="M0 0L10 -5" stroke="rgb(0,0,0)" stroke-width="0.0003"/>',
    '</g>',
    '</svg>',
    '',
  ])
})

// A point has no size, so its margin is taken from 1: 0.02 on each side. The far site is written
// from its middle, (500050, 5400025), so its left edge of 500000 less a margin of 2 becomes -52.
test.each([
  ['an empty drawing', [], '0 0 1 1'],
  ['a point', [makePoint(at(5, 5))], '4.98 -5.02 0.04 0.04'],
  [
    'a site far from the origin',
    [makeLine(at(5e5, 5.4e6), at(5e5 + 100, 5.4e6 + 50))],
    '-52 -27 104 54',
  ],
])('%s has a sheet around it', async (_, entities, viewBox) => {
  expect(attribute(await svgOf(drawing(...entities)), 'viewBox')).toBe(viewBox)
})

// "black" is a dark colour, but only six hexadecimal digits are judged by their luminance; any
// other way of writing it counts as light.
test.each([
  ['#000000', 'rgb(255,255,255)'],
  ['#1b1f23', 'rgb(255,255,255)'],
  ['black', 'rgb(0,0,0)'],
  [null, 'rgb(0,0,0)'],
])('on %s automatic colours are %s', async (background, colour) => {
  const svg = await svgOf(drawing(makeLine(at(0, 0), at(1, 0))), { background })
  expect(attribute(svg.slice(svg.indexOf('<path')), 'stroke')).toBe(colour)
  expect(svg.includes('<rect')).toBe(background !== null)
})

test('lines are never too thin to be seen, not even in a drawing in kilometres', async () => {
  const thin = { ...makeLine(at(0, 0), at(1, 0)), lineweight: 0.13 }
  const width = async (options: SvgOptions) =>
    attribute((await elements(drawing(thin), options))[0], 'stroke-width')
  // The weight of 0.13 is raised to 0.18 mm and then scaled to drawing units, by 1e-6 in the third
  // case. In the last one `unitsPerPenMm` decides over `unitsPerMm`: 0.18 × 50 = 9.
  expect([
    await width({}),
    await width({ lineweights: false }),
    await width({ unitsPerMm: 1e-6 }),
    await width({ unitsPerMm: 1, unitsPerPenMm: 50 }),
  ]).toEqual(['0.18', '0.25', '0.00000018', '9'])
})

test('a band narrower than the thinnest line gets an edge of that width', async () => {
  const band = (width: number) => ({ ...makePolyline([at(0, 0), at(9, 0)]), width })
  const edges = (await elements(drawing(band(0.1), band(1)))).map((line) => [
    attribute(line, 'stroke'),
    attribute(line, 'stroke-width'),
  ])
  expect(edges).toEqual([
    ['rgb(0,0,0)', '0.18'],
    ['none', undefined],
  ])
})

describe('an arc', () => {
  // An SVG arc whose end is its start draws nothing, so a whole turn needs two halves. The flags
  // before the end point tell the long way (1 beyond half a turn) and the direction, which is 0
  // for a positive sweep.
  test.each([
    ['of a whole turn is two', 0, 2 * Math.PI, 'M1 0A1 1 0 0 0 -1 0A1 1 0 0 0 1 0'],
    ['takes the long way round', 0, 1.5 * Math.PI, 'M1 0A1 1 0 1 0 0 1'],
    ['turns as it is drawn', 0, -Math.PI / 2, 'M1 0A1 1 0 0 1 0 1'],
  ])('%s', (_, from, sweep, data) => expect(svgPathData([2, 0, 0, 1, from, sweep])).toBe(data))

  // Once rounded, the end of this arc falls on its start, and a single arc would vanish.
  test('that all but closes is still drawn', async () => {
    const [element] = await elements(drawing(makeArc(at(0, 0), 1, 0, 359.998)))
    expect(attribute(element, 'd')).toMatch(/^M1 0A1 1 0 0 0 -1 0A1 1 0 0 0 1 0$/)
  })
})

test('what has no end is cut to the sheet, and left out where it misses it', async () => {
  const ray = (x: number) => makeXline('RAY', at(x, 5), at(1, 0))!
  const lines = await elements(drawing(makeCircle(at(5, 5), 5), ray(5), ray(50)))
  // The sheet follows from the circle alone and ends at 10 + 0.2, where the first ray is cut. The
  // second starts beyond that edge and leads away from it.
  expect(lines.slice(1).map((line) => attribute(line, 'd'))).toEqual(['M5 -5L10.2 -5'])
})

test('patterns are clipped to their hatch; one too dense is a tint, and told', async () => {
  const square = [at(0, 0), at(10, 0), at(10, 10), at(0, 10)].map((p) => ({ ...p, bulge: 0 }))
  const hatch = (scale: number) =>
    makeHatch([{ pts: square, closed: true }], { solid: false, pattern: 'ANSI31', scale })
  const warnings: string[] = []
  const lines = await elements(drawing(hatch(1), hatch(1), hatch(1e-4)), { warnings })
  const clips = lines.map((line) => attribute(line, 'clip-path')).filter(Boolean)
  // Equal hatches still get a clip of their own each, numbered in turn. The tint has none.
  expect(clips).toEqual(['url(#hatch1)', 'url(#hatch2)'])
  expect(attribute(lines.at(-1)!, 'fill-opacity')).toBe('0.3')
  expect(warnings).toEqual(['1 dense hatch was printed as a tint'])
})

test('a wipeout covers what was drawn before it with the colour of the sheet', async () => {
  const place = { p: at(0, 0), u: at(1, 0), v: at(0, 1), size: at(2, 1), clip: { pts: [] } }
  const wipeout = { ...makePoint(at(0, 0)), ...place, type: 'WIPEOUT' } as never
  const doc = drawing(makeLine(at(0, 0), at(2, 1)), wipeout, makeLine(at(0, 1), at(2, 0)))
  doc.header.wipeoutFrame = 0
  const fills = async (background: string | null) =>
    (await elements(doc, { background }))
      .filter((line) => line.startsWith('<path'))
      .map((line) => attribute(line, 'fill'))
  // The lines have no fill of their own and take "none" from the group. Without a sheet the
  // wipeout still needs a colour to cover with, which is then white.
  expect(await fills('#123456')).toEqual([undefined, '#123456', undefined])
  expect(await fills(null)).toEqual([undefined, '#ffffff', undefined])
})

test.each([
  ['notfound', 1],
  ['unloaded', 0],
] as const)('the path of a reference that is %s is written %d times', async (status, times) => {
  const doc = drawing(makeLine(at(0, 0), at(10, 5)), makeInsert('SITE', at(0, 0)))
  addBlock(doc, 'SITE').xref = { path: 'site.dwg', flags: 0, overlay: false, status }
  // Splitting at the path gives one part more than the times it occurs.
  expect((await svgOf(doc)).split('site.dwg')).toHaveLength(times + 1)
})

test('texts are data: nothing in them or in the name of their font ends up as markup', async () => {
  const doc = drawing(makeText(at(1, 2), 3.58, '<A & \u00adB>\u0001', { rot: 90, style: 'ODD' }))
  const odd = { name: 'ODD', font: `x"'><script>.ttf`, bold: true, italic: true }
  doc.textStyles.set('ODD', odd as never)
  const [text] = await elements(doc)
  // The soft hyphen and the control character are gone, and so are the quotes in the font's name,
  // which would end the quoted family. A height of 3.58 becomes a font size of 5 because it
  // measures capitals, 0.716 of the size in Arial. The rotation changes its sign with y.
  expect(text).toBe(
    '<text transform="translate(1 -2) rotate(-90)" font-family="&apos;x&gt;&lt;script&gt;&apos;, Arial, sans-serif" font-size="5" font-weight="bold" font-style="italic" text-anchor="start" fill="rgb(0,0,0)" stroke="none" xml:space="preserve"><tspan x="0" y="0">&lt;A &amp; B&gt;</tspan></text>',
  )
})

test('the words of an MTEXT stand where they are laid out, each in its colour', async () => {
  const doc = drawing(makeMText(at(0, 0), 1, 'ab {\\C1;\\Lcd}'))
  doc.textStyles.set('STANDARD', { name: 'STANDARD', font: 'Arial' } as never)
  const lines = await elements(doc)
  // Elements that hold nothing but a space are passed over.
  const words = lines.filter((line) => line.startsWith('<text') && !line.includes('> <'))
  expect(words.map((word) => [attribute(word, 'transform'), attribute(word, 'fill')])).toEqual([
    ['translate(0 1)', 'rgb(0,0,0)'],
    ['translate(2.4 1)', 'rgb(255,0,0)'],
  ])
  expect(lines.at(-2)).toBe(
    '<line x1="2.4" y1="1.2" x2="4" y2="1.2" stroke="rgb(255,0,0)" stroke-width="0.06"/>',
  )
})

test('the words of right-to-left text follow each other from the right', async () => {
  const lines = await elements(drawing(makeMText(at(0, 0), 1, 'אב {\\C1;גד}')))
  const places = ['אב', 'גד'].map((word) => {
    const element = lines.find((line) => line.includes(word))!
    return [attribute(element, 'transform'), attribute(element, 'text-anchor')]
  })
  // The word that is read first has the larger x.
  expect(places).toEqual([
    ['translate(2.4 1)', 'end'],
    ['translate(0 1)', 'end'],
  ])
})

test('a pen decides over dashes and dots of an object, and transparency can be left out', async () => {
  const doc = drawing({ ...makePolyline([at(0, 0), at(9, 0)]), linetype: 'CENTER', alpha: 127 })
  doc.linetypes.set('CENTER', { name: 'CENTER', description: '', pattern: [1, -0.5, 0, -0.5] })
  const table = BUILTIN_TABLES.get('acad.ctb')!
  const solid = { ...table, styles: table.styles.map((pen) => ({ ...pen, linetype: 0 })) }
  const [own] = await elements(doc)
  // SVG dashes can't be negative, so gaps lose their sign, and the dot becomes a dash of 0.0018
  // taken from the gap after it: 0.0018 + 0.4982 = 0.5, which keeps the pattern 2 long. The
  // opacity is 127 / 255.
  expect([attribute(own, 'stroke-dasharray'), attribute(own, 'opacity')]).toEqual([
    '1,0.5,0.0018,0.4982',
    '0.498',
  ])
  const [penned] = await elements(doc, { plotStyle: solid, transparency: false })
  expect(penned).not.toMatch(/dasharray|opacity/)
})

test('a picture is stored once and shown where it lies; one without pixels is told', async () => {
  const picture = (path: string, p: Point) => {
    const image = { p, u: at(2, 0), v: at(0, 2), size: at(20, 10), path }
    return { ...makePoint(p), ...image, type: 'IMAGE' } as unknown as Entity
  }
  const doc = drawing(picture('a', at(0, 0)), picture('a', at(50, 5)), picture('b', at(0, 0)))
  doc.images = new Map(['a', 'b'].map((path) => [path, { status: 'loaded', bitmap: {} }]))
  const warnings: string[] = []
  const pictureAddress = async ({ path }: SceneImage) => (path === 'a' ? 'data:,"' : null)
  const svg = await svgOf(doc, { warnings, pictureAddress })
  expect(svg.match(/<image id="picture1".*href="data:,&quot;"/g)).toHaveLength(1)
  const shown = svg.matchAll(/<use transform="([^"]*)".*href="#picture1"/g)
  // The picture is 20 by 10 pixels of 2 units each, hence the scales 40 and 20. The last number is
  // its upper edge with y turned round: 0 + 20 gives -20, and 5 + 20 gives -25.
  expect(Array.from(shown, ([, place]) => place)).toEqual([
    'matrix(40 0 0 20 0 -20)',
    'matrix(40 0 0 20 50 -25)',
  ])
  expect(warnings).toEqual(['1 picture is left out'])
})
