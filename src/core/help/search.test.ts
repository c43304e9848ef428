import { expect, test } from 'vitest'
import { indexEntry, searchHelp, tokens } from './search.ts'

test.each([
  ['Add a text box', ['add', 'a', 'text', 'box']],
  ['Café x² Ctrl+Shift+V 3DFACE', ['cafe', 'x2', 'ctrl', 'shift', 'v', '3dface']],
  ['Straße', ['stra', 'e']],
  [undefined, []],
])('the words of "%s"', (text, words) => {
  expect(tokens(text)).toEqual(words)
})

const index = [
  indexEntry({
    id: 'layers',
    title: 'Layers panel',
    keywords: ['layer', 'freeze', 'lock'],
    text: 'Layers group objects. Freeze a layer.',
  }),
  indexEntry({
    id: 'layer-states',
    title: 'Layer states',
    keywords: ['layer state', 'las'],
    text: 'Save layer states, restore',
  }),
  indexEntry({
    id: 'hatch',
    title: 'Hatch a closed area',
    keywords: ['hatch pattern'],
    text: 'Hatch fills a closed area on a layer',
  }),
]

test.each<[query: string, found: [id: string, score: number][]]>([
  [
    'layer',
    [
      ['layer-states', 16],
      ['layers', 12],
      ['hatch', 1],
    ],
  ],
  ['LAYÉR states', [['layer-states', 37]]],
  [
    'lay',
    [
      ['layer-states', 9.6],
      ['layers', 9.6],
      ['hatch', 0.6],
    ],
  ],
  ['closed area', [['hatch', 32]]],
  ['hatch hatch', [['hatch', 32]]],
  ['layer unheard', []],
  [' +, ', []],
])('"%s" finds the best first', (query, found) => {
  const results = searchHelp(index, query)
  expect(results.map(({ id, score }) => [id, Number(score.toFixed(6))])).toEqual(found)
})

test('a limit keeps the best', () => {
  expect(searchHelp(index, 'layer', { limit: 1 })).toEqual([{ id: 'layer-states', score: 16 }])
})
