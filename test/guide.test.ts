/** The guide speaks of the program as it is: its commands, keys, menus and controls, and every tour. */
import { beforeAll, expect, test } from 'vitest'
import { buildGuide } from '../scripts/guide.js'
import type { HelpData } from '../src/core/help/helpData.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)
let guide: HelpData
beforeAll(async () => {
  guide = await buildGuide()
  await quillmere().page.setViewport({ width: 1024, height: 700 })
})

const marked = (tag: string, pattern: RegExp) => [
  ...new Set(
    guide.topics.flatMap(({ html }) =>
      [...html.matchAll(new RegExp(`<${tag}>(.*?)</${tag}>`, 'g'))]
        .map(([, text]) => text.replaceAll('&gt;', '>'))
        .filter((text) => pattern.test(text)),
    ),
  ),
]

test('every command has its line in the reference, and the guide names no other', async () => {
  const known = await hand.page.evaluate(() => [...app.commands.names])
  const reference = guide.topics.find(({ id }) => id === 'command-reference')?.html ?? ''
  const listed = [...reference.matchAll(/<code>(.*?)<\/code>/g)].map(([, name]) => name)
  expect(listed.toSorted()).toEqual(known.map((name) => name.toUpperCase()).toSorted())
  expect(marked('code', /^[A-Z]{3,}$/).filter((name) => !listed.includes(name))).toEqual([])
})

test('keys and menu entries are those of the program', async () => {
  const keys = marked('kbd', /^(Ctrl\+|F\d)/)
  const entries = marked('strong', / > /)
  const unknown = await hand.page.evaluate(
    (keys, entries) => {
      const ofMenu = (label: string) =>
        [...document.querySelectorAll(`[data-menu="${label}"] + .drop button`)].map(
          (button) => button.textContent ?? '',
        )
      return [
        ...keys.filter((key) => key !== 'F1' && !app.commands.withKey(key)),
        ...entries.filter((entry) => {
          const [menu, ...path] = entry.split(' > ')
          return !path.every((name) => ofMenu(menu).some((label) => label.startsWith(name)))
        }),
      ]
    },
    keys,
    entries,
  )
  expect(unknown).toEqual([])
})

/** Not in the window until it is needed. */
const LATER = /^#(beditbar|sym-palette|measure-panel)/

test('every control that the guide shows, or F1 explains, is in the window', async () => {
  const explained = Object.keys(guide.context ?? {}).filter(
    (key) => !key.startsWith('dialog:') && !LATER.test(key),
  )
  const missing = await hand.page.evaluate(
    (selectors) => {
      const { toolPanel } = app
      toolPanel.setToolLayout({ ...toolPanel.toolLayout, hidden: [] }, false)
      return selectors.filter((selector) => !document.querySelector(selector))
    },
    [...Object.values(guide.targets ?? {}), ...explained],
  )
  expect(missing).toEqual([])
})

test('each tour leads from control to control, by doing what it asks for', async () => {
  const { page } = hand
  // Not all tools have room here.
  const height = 500
  await page.setViewport({ width: 1024, height })
  for (const { id, steps } of guide.tours ?? []) {
    await page.evaluate(() => app.help.open())
    await page.click('#help-window [aria-label="Contents"]')
    await page.click(`#help-window [data-tour="${id}"]`)
    for (const [place, { target, title, advanceOn }] of steps.entries()) {
      const step = await page.waitForSelector(`.help-popover ::-p-text(${title})`)
      expect(await page.$eval('.help-popover', (box) => box.textContent)).not.toContain(
        'not visible',
      )
      const control = await page.$(guide.targets?.[target] ?? '')
      const ring = await page.$('.help-ring')
      const [shown, around] = [await control?.boundingBox(), await ring?.boundingBox()]
      expect(around?.x, title).toBeCloseTo((shown?.x ?? 0) - 4, 0)
      expect(around?.y, title).toBeCloseTo((shown?.y ?? 0) - 4, 0)
      expect(around?.y, title).toBeLessThan(height - 20)
      if (advanceOn) await control?.click({ count: 2 })
      else await page.click('.help-popover .primary')
      if (place < steps.length - 1) await page.waitForFunction((old) => !old?.isConnected, {}, step)
    }
    await page.waitForFunction(() => !document.querySelector('.help-popover'))
    await page.keyboard.press('Escape')
  }
})
