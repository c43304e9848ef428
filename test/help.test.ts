import { beforeEach, expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

beforeEach(async () => {
  await quillmere().page.setViewport({ width: 1024, height: 700 })
  await quillmere().renew()
  await quillmere().page.setViewport({ width: 1024, height: 700 })
})

const openGuide = () => hand.page.evaluate(() => app.commands.run('help'))
const heading = () => hand.page.$eval('#help-window h1', (title) => title.textContent)
const isOpen = () => hand.page.$eval('#help-window', (help) => help.checkVisibility())
const focused = () => hand.page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
const press = (name: string) =>
  hand.page.locator(`#help-window ::-p-aria([name="${name}"][role="button"])`).click()

test('a search leads to a page, Back and Forward along the way, Escape out again', async () => {
  const { page } = hand
  await page.focus('#cmd')
  await openGuide()
  expect(await heading()).toBe('Quillmere help')
  await page.keyboard.type('quick select')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowUp')
  expect(await focused()).toBe('Search help')
  await page.keyboard.press('Enter')
  const found = await heading()
  expect(found).toMatch(/select/i)
  await press('Contents')
  await press('Back')
  expect(await heading()).toBe(found)
  await press('Forward')
  expect(await heading()).toBe('Quillmere help')
  // Nothing typed here reaches the drawing.
  await page.keyboard.type('l')
  expect(await page.evaluate(() => app.toolId)).toBe('select')
  await page.focus('#help-window input')
  await page.keyboard.type('zzz')
  expect(await page.$eval('.help-body', (body) => body.textContent)).toBe('No topics match “zzz”.')
  await page.keyboard.press('Escape')
  expect(await heading()).toBe('Quillmere help')
  await page.keyboard.press('Escape')
  expect(await isOpen()).toBe(false)
  expect(await focused()).toBe('Command line')
})

test('F1 explains what is under the pointer, and a dialog without closing it', async () => {
  const { page } = hand
  await page.hover('#tools [data-tool="line"] svg')
  await page.keyboard.press('F1')
  const article = () => page.$eval('#help-window article', (shown) => shown.textContent)
  const aboutLines = await article()
  await page.keyboard.press('Escape')

  await page.evaluate(() => void app.commands.run('purge'))
  await page.keyboard.press('F1')
  expect(await article()).not.toBe(aboutLines)
  expect(await page.$('#dlg #help-window')).not.toBeNull()
  // A question over the dialog takes the help along, and gives it back.
  await page.keyboard.press('Escape')
  expect(await isOpen()).toBe(false)
  expect(await page.$('#dlg[open]')).not.toBeNull()
  await page.click('#dlg .help-button')
  expect(await isOpen()).toBe(true)
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  expect(await page.$('#dlg[open]')).toBeNull()
})
