/*
 * Checks the guide as it is built from its real pages, and the build itself with a small set of
 * made-up ones. The real guide is built once before the tests and shared by the search questions
 * and the check of control names, which only read it. The last test needs no guide, because its
 * sources must make the build throw.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { buildGuide } from '../../../scripts/guide.js'
import { buildGuide as guideOf } from '../../../src/core/help/guide.ts'
import type { HelpData } from '../../../src/core/help/helpData.ts'
import { searchHelp } from '../../../src/core/help/search.ts'

let guide: HelpData
beforeAll(async () => {
  guide = await buildGuide()
})

test.each([
  ['how do I measure a room', 'measure'],
  ['how big is a room', 'measure'],
  ['floor area in square meters', 'measure'],
  ['how do I print to scale', 'plot-and-pdf'],
  ['get my lost drawing back', 'tabs-and-sessions'],
  ['computer crashed', 'tabs-and-sessions'],
  ['recover', 'tabs-and-sessions'],
  ['hide layer', 'layers'],
  ['wrong unit', 'open-and-units'],
  ['move', 'modify-objects'],
  ['undo too much', 'modify-objects'],
  ['duplicate', 'modify-objects'],
  ['copy four times in a row', 'arrays'],
  ['print on A3', 'plot-and-pdf'],
  ['correct text', 'text-mtext'],
  ['compare with previous version', 'compare-drawings'],
  ['dwg does not open', 'dwg-converter'],
])('whoever asks for "%s" finds the page that helps', (query, page) => {
  // Being among the results is not enough, the page has to come first. No result at all gives
  // undefined and fails too.
  const [first] = searchHelp(guide.index, query)
  expect(first?.id).toBe(page)
})

/** A renamed button or menu entry must not leave the guide behind. */
test('the guide calls every control by the name it has', async () => {
  const files = (
    await Promise.all(
      ['renderer', 'src/core'].map(async (folder) =>
        (await readdir(folder, { recursive: true })).map((file) => join(folder, file)),
      ),
    )
  ).flat()
  // Leaves out every path with "help" in it, or the guide's own words would count as proof that a
  // control exists.
  const isProgram = (file: string) => /(?<!\.test)\.ts$/.test(file) && !file.includes('help')
  const texts = await Promise.all(files.filter(isProgram).map((file) => readFile(file, 'utf8')))
  const program = texts.join('\n')
  // Bold text in a page is taken for the name of a control. A path is looked up part by part:
  // "File &gt; Open…" gives "File" and "Open…". After a colon it is split as well, and the colon
  // stays with the first part.
  const unknown = guide.topics.flatMap(({ id, html }) =>
    [...html.matchAll(/<strong>(.*?)<\/strong>/g)]
      .flatMap(([, name]) => name.replaceAll('&amp;', '&').split(/ &gt; |(?<=:) /))
      .filter((name) => !program.includes(name))
      .map((name) => `${id}: ${name}`),
  )
  expect(unknown).toEqual([])
})

const page = (text: string) => `# A page\n\nkeywords: a\n\n${text}`
/**
 * Three references are wrong: the heading in `b`, the control `tool:none` and the page `c`. '#x'
 * is right, as 'a/here' is the heading "Here".
 */
const sources = {
  pages: {
    a: page('## Here\n\n[There](b#no-such-heading) ([show me](show:tool:none))'),
    b: page(''),
  },
  sections: [{ id: 's', title: 'S', topics: ['a', 'b'] }],
  tours: [],
  targets: {},
  context: { '#x': 'a/here', '#y': 'c' },
}

test('a link that leads nowhere ends the build with its place', () => {
  expect(() => guideOf(sources)).toThrow(
    /a links to b#no-such-heading\na shows the unknown control tool:none\n#y leads to c$/,
  )
})
