import { expect, test } from 'vitest'
import { headingId, markupOf, textOf } from './markup.ts'

test.each([
  ["What's new", 'whats-new'],
  ['Save (Ctrl+S)', 'save-ctrl-s'],
  ["Files outside the drawing's folder", 'files-outside-the-drawings-folder'],
])('the heading "%s" is reached as %s', (heading, id) => {
  expect(headingId(heading)).toBe(id)
})

test.each([
  ['## Use `A` & **B**', '<h2 id="use-a-b">Use <code>A</code> &amp; <strong>B</strong></h2>'],
  ['- one\n- two', '<ul><li>one</li><li>two</li></ul>'],
  ['3. three\n4. four', '<ol start="3"><li>three</li><li>four</li></ol>'],
  [
    '| A | B |\n|---|---|\n| {Esc} | <b> |',
    '<table><thead><tr><th>A</th><th>B</th></tr></thead><tbody><tr><td><kbd>Esc</kbd></td><td>&lt;b&gt;</td></tr></tbody></table>',
  ],
  [
    '[Here](layers#new), [show me](show:el:x)',
    '<p><a href="#topic:layers" data-topic="layers" data-anchor="new">Here</a>, <a class="help-showme" role="button" href="#showme:el:x" data-showme="el:x">show me</a></p>',
  ],
])('%s', (page, html) => {
  expect(markupOf(page)).toBe(html)
})

test('the text of a page is what a reader sees', () => {
  expect(textOf(markupOf('# A\n\nSee `@5<3` & *more*'))).toBe('A See @5<3 & more')
})
