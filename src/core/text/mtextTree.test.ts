import { expect, test } from 'vitest'
import { serializeMText } from './mtext.ts'
import { DEFAULT_PROPS } from './mtextModel.ts'
import { domPointAt, readEditor, type TreeItem } from './mtextTree.ts'

interface FakeItem extends TreeItem {
  parentNode: FakeItem | null
  childNodes: FakeItem[]
}

function made(fields: object, children: (FakeItem | string)[] = []): FakeItem {
  const item = {
    nodeValue: null,
    parentNode: null,
    childNodes: [],
    ...fields,
  } as unknown as FakeItem
  item.childNodes = children.map((child) =>
    typeof child === 'string' ? made({ nodeType: 3, nodeValue: child }) : child,
  )
  for (const child of item.childNodes) child.parentNode = item
  return item
}

const tag =
  (tagName: string, marks: Record<string, string> = {}) =>
  (...children: (FakeItem | string)[]) =>
    made({ nodeType: 1, tagName, getAttribute: (name: string) => marks[name] ?? null }, children)

const base = { ...DEFAULT_PROPS, h: 2 }
const json = JSON.stringify
const root = tag('DIV')
const div = tag('DIV')
const br = tag('BR')
const run = tag('SPAN', { 'data-p': json(base) })
const tall = tag('SPAN', { 'data-p': json({ ...base, h: 5 }) })
const blank = () => tag('SPAN', { 'data-nbsp': '' })('\u00a0')
const raw = () => tag('SPAN', { 'data-raw': '\\X;' })('\\X;')
const stack = () =>
  tag('SPAN', { 'data-stack': json({ stack: { a: '1', b: '2', type: '/' }, props: base }) })('1/2')

test.each<[string, FakeItem, string]>([
  ['an empty editor', root(), ''],
  [
    'a line break inside a paragraph',
    root(tag('DIV', { 'data-align': '1' })('a', br(), 'b')),
    '\\pxqc;a\\Pb',
  ],
  ['a line break that only gives height', root(div('a', br()), div(br())), 'a\\P'],
  ['text beside the paragraphs', root(div('a'), 'b', run('c'), div('d')), 'a\\Pbc\\Pd'],
  ['a paragraph in a paragraph', root(div('a', div('b'))), 'a\\Pb'],
  ['blanks typed by the page and real ones', root(div(run('a\u00a0 b', blank()))), 'a  b\\~'],
  ['line ends in a text piece', root(div(run('a\r\nb'))), 'ab'],
  ['kept codes and stacks', root(div(raw(), run('a'), stack())), '\\X;a\\S1/2;'],
  ['runs of one look', root(div(tall('a'), tall('b'))), '{\\H5;ab}'],
  [
    'marks that nobody can read',
    root(
      div(
        tag('SPAN', { 'data-p': 'x' })('a'),
        tag('SPAN', { 'data-p': '{"h":3}' })('b'),
        tag('SPAN', { 'data-stack': '{' })('c'),
      ),
    ),
    'abc',
  ],
])('reads %s', (_, tree, text) => {
  expect(serializeMText({ paras: readEditor(tree, base).paras }, { height: 2 })).toBe(text)
})

test('each position has its point, which reads as that position', () => {
  const tree = root(
    div(run('ab', blank(), 'c'), stack(), tall('d')),
    div(br()),
    div(raw(), raw()),
    div(run('e')),
  )
  const cells = 12
  const positions = Array.from({ length: cells + 1 }, (_, i) => i)
  expect(
    readEditor(
      tree,
      base,
      positions.map((i) => domPointAt(tree, i)),
    ).at,
  ).toEqual(positions)
  expect(readEditor(tree, base, [domPointAt(tree, 99)]).at).toEqual([cells])
})

test('a boundary in or on something that can not be typed in lies beside it', () => {
  const atom = stack()
  const tree = root(div('a', atom, 'b'))
  const inside = atom.childNodes[0]
  expect(
    readEditor(tree, base, [
      [inside, 2],
      [atom, 0],
      [atom, 1],
    ]).at,
  ).toEqual([1, 1, 2])
  const piece = root(div('a\r\nb'))
  expect(readEditor(piece, base, [[piece.childNodes[0].childNodes[0], 4]]).at).toEqual([2])
})
