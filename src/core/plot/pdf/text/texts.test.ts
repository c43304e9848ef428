import { readFileSync } from 'node:fs'
import { inflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { addEntity, newDocument } from '../../../model/document.ts'
import { makeMText, makeText } from '../../../model/entities.ts'
import type { Document } from '../../../model/types.ts'
import { textAdvance } from '../../../text/metrics.ts'
import { exportPdf } from '../exportPdf.ts'
import type { FontFiles, PdfOptions } from '../options.ts'
import { PdfFile } from '../pdfFile.ts'
import { HELVETICA } from './helvetica.ts'
import { Shaper } from './shaper.ts'
import { UnicodeFont } from './unicodeFont.ts'

const fontFile = (name: string) =>
  new Uint8Array(readFileSync(`renderer/assets/fonts/${name}-Regular.ttf`))
const FONTS = ['NotoSans', 'NotoSansArabic', 'NotoSansMath'].map(fontFile)

const file = new PdfFile()
const shaper = new Shaper(FONTS.map((bytes, i) => new UnicodeFont(file, bytes, i + 1)))

/** Each run by its font and what it shows from left to right. */
const runs = (text: string) =>
  shaper
    .shape(text, HELVETICA)
    .runs.map((run) => [
      run.font.key,
      'clusters' in run ? run.clusters.map((cluster) => cluster.text).join('') : run.text,
    ])

test.each([
  [
    'Ω 5',
    [
      ['U1', 'Ω '],
      ['H', '5'],
    ],
  ],
  [
    'a ≥ b',
    [
      ['H', 'a '],
      ['U3', '≥'],
      ['H', ' b'],
    ],
  ],
  // A number stands to the left of the word before it.
  [
    'غرفة 123',
    [
      ['H', '123'],
      ['U2', ' ةفرغ'],
    ],
  ],
  [
    '(غرفة)',
    [
      ['H', '('],
      ['U2', 'ةفرغ'],
      ['H', ')'],
    ],
  ],
  ['漢', [['H', '?']]],
  // Written as letters and marks: "ä" is one character, and a circumflex has to stand on its x.
  [
    'a\u0308 x\u0302y',
    [
      ['H', 'ä '],
      ['U1', 'x\u0302'],
      ['H', 'y'],
    ],
  ],
])('%s is shown in order, in fonts that have it', (text, expected) => {
  expect(runs(text)).toEqual(expected)
})

test('a pile of marks is placed in pieces, which is many times faster, and stays whole', () => {
  const pile = `\u0101${'\u0301'.repeat(100)}`
  const pieces = runs(pile).map(([, text]) => text)
  expect(pieces.join('')).toBe(pile)
  expect(Math.max(...pieces.map((text) => text.length))).toBeLessThan(40)
})

/** In millimetres, all text in Arial or another face. */
function drawing(face = {}): Document {
  const doc = newDocument()
  doc.units = 4
  const style = { name: 'STANDARD', font: 'Arial', family: 'Arial', ...face }
  doc.textStyles.set('STANDARD', style as never)
  return doc
}

async function contentOf(doc: Document, options: PdfOptions) {
  const { bytes, warnings } = await exportPdf(doc, options)
  const pdf = Buffer.from(bytes)
  return { content: String(inflateSync(pdf.subarray(pdf.indexOf('stream\n') + 7))), warnings }
}

const FULL_SIZE: PdfOptions = { pageSize: 'A4', scale: 1 }
const POINTS = 72 / 25.4

function plotted(text: string, options: PdfOptions = {}, face = {}) {
  const doc = drawing(face)
  addEntity(doc, makeText({ x: 0, y: 0 }, 10, text))
  addEntity(doc, makeMText({ x: 0, y: 20 }, 10, text))
  return contentOf(doc, options)
}

test('a line and a paragraph have capitals as high as their text, in the face of their style', async () => {
  const { content } = await plotted('Ha\u00adll', FULL_SIZE, { bold: true, italic: true })
  expect(content.match(/\(Hall\) Tj/g)).toHaveLength(2)
  const fonts = Array.from(content.matchAll(/\/(\w+) (\S+) Tf/g), ([, key, size]) => [key, +size])
  const size = expect.closeTo((10 * POINTS) / 0.718)
  expect(fonts).toEqual([
    ['HBI', size],
    ['HBI', size],
  ])
})

test('text between two points reaches from one to the other', async () => {
  const doc = drawing()
  addEntity(doc, makeText({ x: 0, y: 0 }, 10, 'Hall', { hAlign: 5, p2: { x: 100, y: 0 } }))
  const { content } = await contentOf(doc, FULL_SIZE)
  const [, size, stretch] = /H (\S+) Tf\n(\S+) /.exec(content)!
  expect(Number(size) * Number(stretch) * HELVETICA.width('Hall')).toBeCloseTo(100 * POINTS, 2)
})

const SHX = { font: 'txt.shx', family: '' }

test.each([
  ['a line', makeText({ x: 0, y: 0 }, 10, 'Wien')],
  ['a paragraph', makeMText({ x: 0, y: 0 }, 10, 'Wien')],
  ['a fraction', makeMText({ x: 0, y: 0 }, 10, '\\SWien^ ;')],
  ['words among strokes', makeMText({ x: 0, y: 0 }, 10, 'Hall {\\fArial|b0;Wien}'), SHX],
])(
  'the letters of %s fill the room that they have on the screen',
  async (_, text, face?: object) => {
    const doc = drawing(face)
    addEntity(doc, text)
    const { content } = await contentOf(doc, FULL_SIZE)
    const [, size, stretch] = /H (\S+) Tf\n(\S+) .*\n\(Wien\)/.exec(content)!
    const room = textAdvance('Wien', 'Arial') * 10 * POINTS
    expect(Number(size) * Number(stretch) * HELVETICA.width('Wien')).toBeCloseTo(room, 2)
  },
)

test('only ligatures and letters with marks need to be told apart from their glyphs', async () => {
  const { content, warnings } = await plotted('Ωψ سلام بُ', { unicodeFonts: FONTS as FontFiles })
  const told = [...content.matchAll(/ActualText<FEFF(\w+)>/g)].map(([, hex]) => hex)
  // Lam and alef, and beh with its damma, each as it is seen from left to right; once in each text.
  expect(told.slice(0, told.length / 2).sort()).toEqual(['06270644', '064F0628'])
  expect(warnings).toEqual([])
})

test('letters that Helvetica lacks lean and are thick as those beside them', async () => {
  const doc = drawing({ bold: true, italic: true })
  addEntity(doc, makeText({ x: 0, y: 0 }, 10, 'Щ5'))
  // Its outlines would be seen twice.
  addEntity(doc, makeText({ x: 0, y: 20 }, 10, 'Щ5', { alpha: 100 }))
  const { content } = await contentOf(doc, { ...FULL_SIZE, unicodeFonts: FONTS as FontFiles })
  const [, stretch, lean] = /BT\n.*\n2 Tr\n(\S+) 0 (\S+) .*\n.* TJ\n0 Tr\n\/HBI/.exec(content)!
  expect(Number(lean) / Number(stretch)).toBeCloseTo(Math.tan((12 * Math.PI) / 180))
  expect(content.match(/2 Tr/g)).toHaveLength(1)
})

test('outlines are thin on narrow letters, and fill no gaps of wide ones', async () => {
  const doc = drawing({ bold: true })
  const factors = [0.5, 2, 4]
  factors.forEach((widthFactor, i) => {
    addEntity(doc, makeText({ x: 0, y: 20 * i }, 10, '№', { widthFactor, color: i + 1 }))
  })
  const { content } = await contentOf(doc, { ...FULL_SIZE, unicodeFonts: FONTS as FontFiles })
  const widths = Array.from(content.matchAll(/ RG\n(\S+) w/g), ([, width]) => Number(width))
  expect(widths[0]).toBeLessThan(widths[1])
  expect(widths[2]).toBe(widths[1])
})

test('fonts are asked for only when a text needs them', async () => {
  let asked = 0
  const unicodeFonts = async () => {
    asked++
    return FONTS as FontFiles
  }
  await plotted('Été 5 €', { unicodeFonts })
  expect(asked).toBe(0)
  await plotted('Ω', { unicodeFonts })
  expect(asked).toBe(1)
})

const failing = () => Promise.reject(new Error('offline'))
const partly = Object.assign([FONTS[0]], { failed: ['NotoSansArabic-Regular.ttf'] })

test.each<[string, string, PdfOptions['unicodeFonts']]>([
  ['no font has them', '漢', FONTS as FontFiles],
  ['no Unicode font', 'Ω', null],
  ['the Unicode font could not be loaded', 'Ω', failing],
  ['the Unicode font could not be loaded', 'ب', partly],
  ['the Unicode font could not be loaded', 'Ω', [Uint8Array.of(1, 2, 3)]],
])('what is missing is told: %s', async (reason, character, unicodeFonts) => {
  const { content, warnings } = await plotted(character, { unicodeFonts })
  const code = character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')
  expect(content).toContain('(?) Tj')
  expect(warnings).toEqual([
    `2 text characters could not be drawn (${reason}): ${character} (U+${code})`,
  ])
})
