import { crc32 as checksum } from 'node:zlib'
import { expect, test } from 'vitest'
import { csvCell, csvText } from './csv.ts'
import { colName, xlsxBytes, xlsxParts } from './xlsx.ts'
import { crc32, zipStored } from './zip.ts'

test.each([
  ['=SUM(A1)', "'=SUM(A1)"],
  ['-5', "'-5"],
  [-5, '-5'],
  ['\t5', "'\t5"],
  ['\n=5', '"\n=5"'],
  ['x;=A1', "x;'=A1"],
  ['\n=A1;x', '"\n\'=A1;x"'],
  ['+a,b', '"\'+a,b"'],
  ['3" pipe', '"3"" pipe"'],
  [null, ''],
])('%j stands in a CSV file as %j', (value, written) => {
  expect(csvCell(value)).toBe(written)
})

test('a CSV file tells its encoding and ends each line', () => {
  expect(csvText(['Symbol', 'Count'], [['باب', 2]])).toBe('\uFEFFSymbol,Count\r\nباب,2\r\n')
})

const part = (parts: [string, string][], path: string) =>
  parts.find(([name]) => name === path)?.[1] ?? ''

test('sheets have valid names, each its own', () => {
  const long = 'x'.repeat(40)
  const wanted = ['Plan [rev 2]', "'Quoted'", 'history', ' \t', 'MODEL', 'Model', long, long, 'a<b']
  const names = part(xlsxParts(wanted.map((name) => ({ name }))), 'xl/workbook.xml').matchAll(
    /<sheet name="(.*?)"/g,
  )
  expect([...names].map(([, name]) => name)).toEqual([
    'Plan _rev 2_',
    'Quoted',
    'History_1',
    'Sheet',
    'MODEL',
    'Model_2',
    'x'.repeat(31),
    `${'x'.repeat(29)}_2`,
    'a&lt;b',
  ])
})

test('cells keep their kind and look', () => {
  const red = { v: 'x', style: { fill: 'ff0000' } }
  const sheet = {
    name: 'A',
    colWidths: [36, 0],
    rows: [
      ['Name', null, { v: 'plain', style: { bold: false } }],
      [0, '0', null, NaN, '<\u0001>'],
      [
        red,
        { v: { runs: [{ text: 'no', color: '#00ff00', bold: false }] }, style: { wrap: true } },
      ],
    ],
    validations: [{ sqref: 'A2:A3', list: ['Open', 'In progress'] }],
  }
  const parts = xlsxParts([sheet, { name: 'B', boldRows: [], rows: [[red, '']] }])
  const text = (value: string) => `t="inlineStr"><is><t xml:space="preserve">${value}</t></is></c>`
  const cells = part(parts, 'xl/worksheets/sheet1.xml')
  for (const cell of [
    '<cols><col min="1" max="1" width="36" customWidth="1"/><col min="2" max="2" width="10" customWidth="1"/></cols>',
    `<row r="1"><c r="A1" s="1" ${text('Name')}<c r="B1" s="1"/><c r="C1" ${text('plain')}</row>`,
    `<row r="2"><c r="A2"><v>0</v></c><c r="B2" ${text('0')}<c r="D2" ${text('NaN')}<c r="E2" ${text('&lt;&gt;')}</row>`,
    `<c r="A3" s="2" ${text('x')}`,
    '<r><rPr><rFont val="Calibri"/><b val="0"/><color rgb="FF00FF00"/><sz val="11"/></rPr>',
    '<formula1>&quot;Open,In progress&quot;</formula1>',
  ]) {
    expect(cells).toContain(cell)
  }
  expect(part(parts, 'xl/worksheets/sheet2.xml')).toContain(
    `<row r="1"><c r="A1" s="2" ${text('x')}</row>`,
  )
  const styles = part(parts, 'xl/styles.xml')
  expect(styles).toContain('<fills count="3">')
  expect(styles).toContain('<cellXfs count="4">')
  expect(xlsxBytes([sheet])).toEqual(xlsxBytes([sheet]))
})

test('an archive has exactly its size and the checksums that other programs expect', () => {
  const data = new TextEncoder().encode('Straße')
  expect(crc32(data)).toBe(checksum(data))
  expect(zipStored([['a', data]])).toHaveLength(data.length + 76 + 2 + 22)
})

test.each([
  [25, 'Z'],
  [26, 'AA'],
  [701, 'ZZ'],
  [702, 'AAA'],
])('column %i is %s', (index, name) => {
  expect(colName(index)).toBe(name)
})
