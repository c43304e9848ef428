import type { Page } from 'puppeteer-core'
import { beforeEach, expect, test } from 'vitest'
import { DRAWINGS } from '../renderer/chrome/iconDrawings.ts'
import { Drafter } from './harness/drafter.ts'
import { openQuillmere, sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const drafter = new Drafter(quillmere)

beforeEach(() => drafter.draw())

const menuButton = (page: Page, label: string) => page.$(`[data-menu="${label}"]`)
const openMenu = (page: Page) =>
  page.evaluate(() => document.querySelector('#menubar .open > button')?.textContent ?? null)
const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent)
const lit = (page: Page) =>
  page.$$eval('#status [data-key][aria-pressed="true"]', (toggles) =>
    toggles.map(({ textContent }) => textContent),
  )

test('a menu opened with the pointer leaves the keyboard to the command line', async () => {
  const { page } = quillmere()
  await page.keyboard.type('lin')
  await (await menuButton(page, 'View'))?.click()
  expect(await openMenu(page)).toBe('View')
  await page.keyboard.type('e')
  expect(await page.$eval('#cmd', (box) => (box as HTMLInputElement).value)).toBe('line')
  await page.keyboard.press('Escape')
  expect(await openMenu(page)).toBeNull()
  // The command under way, or the line begun, is not cancelled with the menu.
  expect(await page.$eval('#cmd', (box) => (box as HTMLInputElement).value)).toBe('line')
  await page.keyboard.press('Escape')
  expect(await page.$eval('#cmd', (box) => (box as HTMLInputElement).value)).toBe('')
})

test('a submenu stays open on its click, and its entries run with the menu closed', async () => {
  const { page } = quillmere()
  await (await menuButton(page, 'View'))?.click()
  await (await page.$('.submenu ::-p-text(Panels)'))?.click()
  const history = '.submenu.open > .drop > button:last-child'
  await (await page.waitForSelector(history, { visible: true }))?.click()
  expect(await openMenu(page)).toBeNull()
  expect(await page.evaluate(() => app.historyView.open)).toBe(true)
  await page.keyboard.press('F2')
})

test('the menus are worked with the keyboard alone', async () => {
  const { page } = quillmere()
  const { keyboard } = page
  const downTo = async (label: string) => {
    const seen = new Set<string>()
    for (let entry = ''; !entry.startsWith(label); entry = String(await focused(page))) {
      if (seen.has(entry)) throw new Error(`No entry "${label}" among ${[...seen].join(', ')}`)
      seen.add(entry)
      await keyboard.press('ArrowDown')
    }
  }
  await page.focus('[data-menu="View"]')
  await keyboard.press('Enter')
  const last = await page.$$eval(
    '.open > .drop > button',
    (all) => all.filter((entry) => entry.checkVisibility()).at(-1)?.textContent,
  )
  await keyboard.press('ArrowUp')
  expect(await focused(page)).toBe(last)
  await keyboard.press('ArrowDown')
  expect(await focused(page)).toContain('Zoom to fit')
  await downTo('Panels')
  await keyboard.press('ArrowRight')
  await keyboard.press('End')
  expect(await focused(page)).toContain('Command history')
  await keyboard.press('Escape')
  expect(await focused(page)).toContain('Panels')
  await keyboard.press('Escape')
  expect([await openMenu(page), await focused(page)]).toEqual([null, 'View'])

  await keyboard.press('Enter')
  await downTo('Grid')
  await keyboard.press('Enter')
  expect(await lit(page)).toContain('GRID')
  await keyboard.press('F7')
})

test('a press on a switch leaves the keyboard to the command that runs', async () => {
  const { page } = quillmere()
  await drafter.type('line', '0,0', '10,0')
  await page.click('[data-key="ortho"]')
  await drafter.type('10,5', '')
  expect(await drafter.objects()).toEqual(['LINE 0,0 10,0', 'LINE 10,0 10,5'])
  expect(await lit(page)).toContain('ORTHO')
  await page.keyboard.press('F10')
  expect(await lit(page)).toEqual(['POLAR', 'TPY'])
  await page.keyboard.press('F10')
  expect(await lit(page)).toEqual(['TPY'])
})

test('the status bar counts what is there or selected, and names the units', async () => {
  const { page } = quillmere()
  const status = () => page.$eval('#status', ({ textContent }) => textContent)
  await page.evaluate(() => {
    app.doc.units = 3
    app.doc.header.angbase = Math.PI / 2
    app.doc.header.angdir = 1
  })
  await drafter.type('line', '0,0', '10,0', '')
  expect(await status()).toContain('1 objectUnits: mi, angle base 90°, clockwise')
  await page.evaluate(() => {
    app.doc.units = 0
    app.active.assumedUnits = 4
    app.selectAll()
  })
  expect(await status()).toContain('1 selectedUnits: unitless (taken as mm), ')
})

test('a narrow window keeps the status bar on one line, with the whole position in it', async () => {
  const { page } = quillmere()
  await page.setViewport({ width: 640, height: 720 })
  await page.mouse.move(250, 300)
  const cursor = '#status .cursor'
  await expect.poll(() => page.$eval(cursor, ({ textContent }) => textContent)).toMatch(/^X .*Y /)
  const [height, ...overflow] = await page.evaluate(() =>
    ['#status', '#status .cursor'].flatMap((selector, index) => {
      const box = document.querySelector(selector) as HTMLElement
      const over = box.scrollWidth > box.clientWidth
      return index ? [over] : [box.offsetHeight, over]
    }),
  )
  expect([height, ...overflow]).toEqual([24, false, false])
  await page.setViewport({ width: 1280, height: 720 })
})

test('a narrow window keeps the name of the current layer in sight', async () => {
  const { page } = quillmere()
  await page.setViewport({ width: 721, height: 720 })
  const nameRoom = () =>
    page.$eval('.layer-combo .name', (name) => {
      const { left, right, top } = name.getBoundingClientRect()
      const isSeen = [left + 1, right - 1].every(
        (x) => document.elementFromPoint(x, top + 5) === name,
      )
      return isSeen ? right - left : 0
    })
  await expect.poll(nameRoom).toBeGreaterThan(60)
  await page.setViewport({ width: 1280, height: 720 })
})

test('a dark window is dark from its first picture on, and the switches outlast the run', async () => {
  const first = await openQuillmere()
  await first.page.evaluate(() => app.setTheme('dark'))
  await first.page.keyboard.press('F11')
  await first.page.keyboard.press('F8')
  const settings = () => first.host.services.settings
  await expect.poll(() => settings().get('otrack.on')).toBe(true)
  await first.host.end()

  const { page } = await openQuillmere({ userData: first.userData })
  expect(page.url()).toMatch(/\?theme=dark$/)
  expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark')
  await expect.poll(() => lit(page)).toEqual(['SNAP', 'OTRACK', 'TPY'])
})

test('every icon is drawn inside its grid, with one accent at most', async () => {
  const icons = Object.entries(DRAWINGS).map(([id, drawn]) => [id, `<svg>${drawn}</svg>`] as const)
  const faults = await quillmere().page.evaluate((drawn) => {
    const place = document.createElement('div')
    document.body.append(place)
    const wrong = drawn.filter(([, markup]) => {
      place.innerHTML = markup
      const shapes = [...place.querySelectorAll('path')]
      const isInside = shapes.every((shape) => {
        const { x, y, width, height } = shape.getBBox()
        const half = 1.75 / 2
        const least = Math.min(x, y) - half
        const most = Math.max(x + width, y + height) + half
        return width + height > 0 && least >= 2.49 && most <= 21.51
      })
      return !isInside || place.querySelectorAll('.accent').length > 1
    })
    place.remove()
    return wrong.map(([id]) => id)
  }, icons)
  expect(faults).toEqual([])
})
