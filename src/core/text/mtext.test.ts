import fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { mtextPlain, parseMText, serializeMText } from './mtext.ts'
import {
  formatMText,
  insertLines,
  insertMText,
  listMText,
  stackMText,
  toggleMText,
  unstackMText,
} from './mtextEditing.ts'
import { DEFAULT_PROPS, type MTextModel, type RunProps } from './mtextModel.ts'
import { editableText, mbcsChar, storedText, textPlain } from './plainText.ts'

const props = (changes: Partial<RunProps> = {}): RunProps => ({ ...DEFAULT_PROPS, ...changes })
const runsOf = (raw: string, height = 1) => parseMText(raw, { height }).paras.flatMap((p) => p.runs)

describe('reading format codes', () => {
  test.each<[string, unknown[]]>([
    [
      '{\\H2;a}b',
      [
        { text: 'a', props: props({ h: 2 }) },
        { text: 'b', props: props() },
      ],
    ],
    ['\\H;a', [{ text: 'a', props: props() }]],
    ['\\C0;a', [{ text: 'a', props: props() }]],
    ['\\C;a', [{ text: 'a', props: props({ color: { aci: 256 } }) }]],
    ['\\c255;a', [{ text: 'a', props: props({ color: { rgb: [255, 0, 0] } }) }]],
    [
      '{\\C1red}\\H2.5xBig\\W.5;',
      [
        { text: 'red', props: props({ color: { aci: 1 } }) },
        { text: 'Big', props: props({ h: 2.5 }) },
      ],
    ],
    ['90%%127 %%1282 %%1295', [{ text: '90° ±2 Ø5', props: props() }]],
    ['\\fArial|b1|i0|c0|p34;a', [{ text: 'a', props: props({ font: 'Arial', bold: true }) }]],
    ['\\S1/2;', [{ stack: { a: '1', b: '2', type: '/' }, props: props() }]],
    ['\\S+0.1^ -0.2;', [{ stack: { a: '+0.1', b: '-0.2', type: '^' }, props: props() }]],
    ['\\S1\\/2#3\\;4;', [{ stack: { a: '1/2', b: '3;4', type: '#' }, props: props() }]],
    ['\\S1/2', [{ raw: '\\S' }, { text: '1/2', props: props() }]],
    ['\\Xabc;d', [{ raw: '\\Xabc;' }, { text: 'd', props: props() }]],
    [
      '\\Xab{c;d',
      [{ raw: '\\X' }, { text: 'ab', props: props() }, { text: 'c;d', props: props() }],
    ],
    [
      '%%ua%%ub',
      [
        { text: 'a', props: props({ u: true }) },
        { text: 'b', props: props() },
      ],
    ],
  ])('%s', (raw, runs) => {
    expect(runsOf(raw)).toEqual(runs)
  })

  test('a height with an x multiplies the height in force', () => {
    expect(runsOf('\\H2x;a', 2.5)).toEqual([{ text: 'a', props: props({ h: 5 }) }])
  })

  test('paragraphs keep the alignment before them until they set their own', () => {
    const alignments = (raw: string) => parseMText(raw).paras.map((p) => p.align)
    expect(alignments('a\\P\\pxqc;b\\Pc\\Pd\\pqr;')).toEqual([null, 1, 1, 2])
    expect(alignments('')).toEqual([null])
  })

  test('an alignment leaves the indents written beside it', () => {
    const [paragraph] = parseMText('\\pxi-3,l3,qc,t3;a').paras
    expect(paragraph).toMatchObject({ align: 1, runs: [{ raw: '\\pxi-3,l3,t3;' }, { text: 'a' }] })
  })

  test('300000 unfinished stacks take seconds at most', () => {
    const started = process.cpuUsage()
    parseMText('\\S'.repeat(300000))
    parseMText(`${'\\S'.repeat(300000)};`)
    expect(process.cpuUsage(started).user).toBeLessThan(10_000_000)
  }, 60_000)
})

describe('plain readings', () => {
  test.each([
    ['a\\P{\\C1;b} \\S1^ 2;\\pi3;', 'a\nb 1/2'],
    ['1.\tWalls x^2^I', '1.    Walls x^2^I'],
    ['a\\M+18140b; \\M+4ABCDrest;', 'a\u3000b; rest;'],
    ['%%%', '%%%'],
    ['%%123', '{'],
    ['%%D45 %%c \\U+00e9\\~', '°45 Ø é\u00a0'],
    ['a}b', 'ab'],
  ])('MTEXT %s', (raw, shown) => {
    expect(mtextPlain(raw)).toBe(shown)
  })

  test.each([
    ['C:\\Work\\plan.dwg', 'C:\\Work\\plan.dwg'],
    ['%%uA%%o {5%%p1}', 'A {5±1}'],
    ['\\U+00E9\\M+182A0\\M+4ABCD', 'éあ\\M+4ABCD'],
  ])('TEXT %s', (raw, shown) => {
    expect(textPlain(raw)).toBe(shown)
  })

  test('multibyte characters decode strictly', () => {
    expect([
      mbcsChar('1', '82A0'),
      mbcsChar(5, 'C4E3'),
      mbcsChar(1, 'FFFF'),
      mbcsChar(4, '82A0'),
    ]).toEqual(['あ', '你', null, null])
  })

  test('the Properties box shows paragraphs as lines, and an escaped backslash as it is', () => {
    expect(editableText('MTEXT', 'a\\Pb \\\\Plan')).toBe('a\nb \\\\Plan')
    expect(storedText('MTEXT', 'a\nb')).toBe('a\\Pb')
    expect(storedText('TEXT', 'a\r\nb\r\n')).toBe('a b')
  })
})

describe('writing', () => {
  test.each([
    '',
    '\\pxqc;Title\\PBody',
    '\\pxqc;Title\\P\\pxq*;Body\\Pmore',
    'x^2^I\t\\M+4ABCDb;',
    'Text\\pi3;more{\\fArial|b1|i0;\\C1;\\H2;\\Lx\\\\\\{}',
    '\\S+0.1^ -0.2;\\~\\Xab;',
  ])('%s is written as it was read', (raw) => {
    expect(serializeMText(parseMText(raw))).toBe(raw)
  })

  test.each([
    ['abc\\', 3, 'Plan', 'abcPlan'],
    ['\\Xab', 3, ';', 'ab;'],
    ['a\\pi3', 2, 'b', 'ab'],
    ['\\S1/2', 4, ';', '1/2;'],
  ])('typing after the unfinished code in %s loses no text', (raw, at, typed, shown) => {
    const { model } = insertMText(parseMText(raw), at, at, typed)
    expect(mtextPlain(serializeMText(model))).toBe(shown)
  })

  test('the text that shows survives reading and writing whatever the codes', () => {
    const piece = fc.constantFrom(
      ...['\\', '{', '}', ';', '\\S', '/', '^', '#', ' ', 'a', 'U', '+', '0041', '\\P', '\\H2x;'],
      ...['\\px', 'qc', '\\X', '\\C1;', '%%u', '\\L', 'i3,', '\\U', '\u00a0', '1', 'J'],
    )
    fc.assert(
      fc.property(fc.array(piece, { maxLength: 12 }), (pieces) => {
        const once = serializeMText(parseMText(pieces.join('')))
        expect(mtextPlain(once)).toBe(mtextPlain(pieces.join('')))
      }),
      { numRuns: 3000 },
    )
  })
})

describe('editing', () => {
  const text = (model: MTextModel) => mtextPlain(serializeMText(model))

  test('a format covers the range only, and toggling makes the range uniform', () => {
    const red = formatMText(parseMText('abc'), 1, 2, { color: { aci: 1 } })
    expect(serializeMText(red.model)).toBe('a{\\C1;b}c')
    const bold = toggleMText(parseMText('a{\\fArial|b1|i0;b}'), 0, 2, 'bold')
    expect(bold.model.paras[0].runs.map((run) => 'props' in run && run.props.bold)).toEqual([
      true,
      true,
    ])
    const { model } = toggleMText(parseMText('ab'), 0, 1, 'bold')
    expect(serializeMText(model, { font: 'Calibri' })).toBe('{\\fCalibri|b1|i0;a}b')
    const own = { font: 'Calibri', bold: true }
    const titles = (key: 'bold' | 'italic') =>
      serializeMText(toggleMText(parseMText('ab', own), 0, 1, key).model, own)
    expect(titles('bold')).toBe('{\\fCalibri|b0|i0;a}b')
    expect(titles('italic')).toBe('{\\fCalibri|b1|i1;a}b')
  })

  test('in another height, a fraction stays as much smaller as the text chosen with it, which new text follows', () => {
    const model = parseMText('a{\\H0.7;\\S3/4;}')
    const written = (a: number, b: number) => {
      const formatted = formatMText(model, a, b, { h: 5 }).model
      return serializeMText(formatted, { height: formatted.base!.h })
    }
    expect(written(0, 0)).toBe('a{\\H3.5;\\S3/4;}')
    expect(written(1, 2)).toBe('a{\\H5;\\S3/4;}')
    const empty = formatMText(parseMText('\\P'), 0, 0, { h: 5 }).model
    expect(insertMText(empty, 1, 1, 'x').model.paras[1].runs).toMatchObject([{ props: { h: 5 } }])
  })

  test('typed text takes the properties before it, at the head of a paragraph the defaults', () => {
    const model = parseMText('{\\C1;a}\\P{\\C1;b}', { height: 2 })
    expect(serializeMText(insertMText(model, 1, 1, 'x').model, { height: 2 })).toBe(
      '{\\C1;ax}\\P{\\C1;b}',
    )
    expect(serializeMText(insertMText(model, 2, 2, 'x').model, { height: 2 })).toBe(
      '{\\C1;a}\\Px{\\C1;b}',
    )
  })

  test.each([
    [3, 3, '{\\fSymbol|b0|i0;·\t}{\\C1;xab}'],
    [3, 5, '{\\fSymbol|b0|i0;·\t}{\\C1;x}'],
    [1, 5, '{\\C1;x}'],
    [1, 2, '{\\fSymbol|b0|i0;x\t}{\\C1;ab}'],
  ])(
    'text typed from %d to %d of a list is in the font of its bullet only in its place',
    (a, b, written) => {
      const list = parseMText('\\pi-3,l3,t3;{\\fSymbol|b0|i0;·\t}{\\C1;ab}')
      const { model } = insertLines(list, a, b, 'x')
      expect(serializeMText(model)).toBe(`\\pi-3,l3,t3;${written}`)
    },
  )

  test('a fraction is stacked in smaller digits, and unstacked in place', () => {
    const stacked = stackMText(parseMText('a3/4b'), 4, 1)!
    expect(stacked).toMatchObject({ a: 1, b: 2 })
    expect(serializeMText(stacked.model)).toBe('a{\\H0.7;\\A1;\\S3/4;}b')
    const back = unstackMText(stacked.model, 1, 2)
    expect(back).toMatchObject({ a: 1, b: 4 })
    expect(serializeMText(back.model)).toBe('a3/4b')
    expect(stackMText(parseMText('1\\P/2'), 0, 4)).toBeNull()
  })

  test('lists number on from their neighbours and are removed by the same call', () => {
    const numbered = listMText(parseMText('a\\Pb\\Pc'), 0, 0, 'number')
    expect(text(numbered.model)).toBe('1. a\n2. b\n3. c')
    const middle = listMText(numbered.model, 7, 7 + 1, 'bullet')
    expect(text(middle.model)).toBe('1. a\n• b\n1. c')
    expect(text(listMText(numbered.model, 0, 0, 'number').model)).toBe('a\nb\nc')
  })

  test('a list ends its indents for the paragraph after it, as long as there is a list', () => {
    const { model, a, b } = listMText(parseMText('a\\Pb\\Pc'), 0, 1, 'bullet')
    const listed = '\\pxi-0.9,l0.9,t0.9;• a\\P\\pxi0,l0,t0;b\\Pc'
    expect(serializeMText(model)).toBe(listed)
    const whole = listMText(model, 0, 0, 'bullet')
    expect(serializeMText(whole.model)).not.toContain('l0,')
    expect(serializeMText(listMText(model, a, b, 'bullet').model)).toBe('a\\Pb\\Pc')
  })
})
