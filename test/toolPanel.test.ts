import type { Page } from 'puppeteer-core'
import { beforeEach, expect, test } from 'vitest'
import { DRAWINGS } from '../renderer/chrome/iconDrawings.ts'
import { TOOL_BUTTONS } from '../src/core/toolPanel/commands.ts'
import { Drafter } from './harness/drafter.ts'
import { openQuillmere, sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const drafter = new Drafter(quillmere)

beforeEach(async () => {
  const { page } = quillmere()
  await page.setViewport({ width: 1280, height: 720 })
  await page.evaluate(() => {
    app.toolPanel.setToolPlacement('left')
    app.toolPanel.toolModes.setLayout('full')
    app.setTool('select')
  })
  await drafter.draw()
})

const tool = (id: string) => `#tools .tool[data-tool="${id}"]`
const current = (page: Page) => page.evaluate(() => app.toolId)
const isShown = (page: Page, selector: string) =>
  page.$eval(selector, (element) => element.getClientRects().length > 0)
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent)
const form = (page: Page) =>
  page.evaluate(() => [app.toolPanel.toolPlacement, app.toolPanel.toolModes.layoutChoice])

test('a line is drawn with the pointer alone', async () => {
  const { page } = quillmere()
  await page.click(tool('line'))
  await drafter.click([0, 0], [10, 5])
  await page.click('#qat [data-cmd="select"]')
  expect(await drafter.objects()).toEqual(['LINE 0,0 10,5'])
  expect(await current(page)).toBe('select')
})

test('every button has its tool and its icon', async () => {
  const built = new Set(await quillmere().page.evaluate(() => Object.keys(app.tools)))
  const ids = TOOL_BUTTONS.flatMap(({ tools }) => tools.map(([id]) => id))
  expect(ids.filter((id) => !built.has(id) || !Object.hasOwn(DRAWINGS, id))).toEqual([])
})

test('a group of the rail opens beside it, and its button repeats what was chosen there', async () => {
  const { page } = quillmere()
  const { keyboard } = page
  await page.evaluate(() => app.toolPanel.toolModes.setLayout('rail'))
  await page.focus('[data-rail="draw"] .group')
  await keyboard.press('Enter')
  expect(await focused(page)).toBe('Line')
  await keyboard.press('Escape')
  expect([await isShown(page, '#tools .flyout'), await focused(page)]).toEqual([
    false,
    'Draw tools',
  ])

  await page.click('[data-rail="draw"] .arrow')
  await page.click(tool('circle'))
  expect(await isShown(page, '#tools .flyout')).toBe(false)
  await keyboard.press('Escape')
  await page.evaluate(() => app.setTool('select'))
  await page.click('[data-rail="draw"] .group')
  expect(await current(page)).toBe('circle')

  await page.click('[data-rail="draw"] .arrow')
  await page.click('#tools .pin')
  await page.click(tool('line'))
  await drafter.click([0, 0])
  await keyboard.press('Escape')
  expect(await isShown(page, '#tools .flyout')).toBe(true)
  await page.click('#tools .pin')
})

test('a floating panel docks where it is dropped, and floats again where it was', async () => {
  const { page } = quillmere()
  const { mouse } = page
  await page.evaluate(() => app.toolPanel.toolModes.setLayout('float'))
  const place = () => page.$eval('#tools', (box) => box.getBoundingClientRect().toJSON())
  const first = await place()
  const drag = async (dx: number, dy: number) => {
    const { left, top } = await place()
    await mouse.move(left + 20, top + 10)
    await mouse.down()
    await mouse.move(left + 20 + dx, top + 10 + dy, { steps: 4 })
    await mouse.up()
  }
  await drag(200, 30)
  const second = await place()
  expect([second.left - first.left, second.top - first.top]).toEqual([200, 30])
  await drag(600, 0)
  expect(await form(page)).toEqual(['right', 'full'])
  await page.evaluate(() => app.toolPanel.toolModes.setLayout('float'))
  expect(await place()).toEqual(second)
  await page.evaluate(() => app.toolPanel.setToolPlacement('top'))
  expect(await form(page)).toEqual(['top', 'full'])
})

test('a band without room opens its last groups as lists', async () => {
  const { page } = quillmere()
  await page.evaluate(() => {
    app.toolPanel.setToolPlacement('top')
    app.toolPanel.setFolded(['modify'])
  })
  await page.setViewport({ width: 330, height: 720 })
  const more = '[data-group="modify"] .gmore'
  await page.waitForSelector(more, { visible: true })
  await page.click(more)
  await page.keyboard.press('ArrowDown')
  expect(await focused(page)).toBe('Copy')
  await page.keyboard.press('Enter')
  expect([await current(page), await isShown(page, tool('copy'))]).toEqual(['copy', false])
  await page.evaluate(() => app.toolPanel.setFolded([]))
  await page.setViewport({ width: 1280, height: 720 })
  await page.waitForSelector(more, { hidden: true })
  expect(await isShown(page, tool('copy'))).toBe(true)
})

test('a command typed while the menu of a button is open starts', async () => {
  const { page } = quillmere()
  await page.click(tool('move'), { button: 'right' })
  expect(await focused(page)).toBe('Hide Move')
  await page.keyboard.type('circle\n')
  expect([await current(page), await page.$('.pop-up')]).toEqual(['circle', null])
})

test('the tools are arranged with the keyboard alone', async () => {
  const { page } = quillmere()
  const { keyboard } = page
  const polar = () => page.evaluate(() => app.vp.settings.polar)
  const wasPolar = await polar()
  await page.focus(tool('pline'))
  await keyboard.down('Shift')
  await keyboard.press('F10')
  await keyboard.up('Shift')
  expect(await focused(page)).toBe('Hide Polyline')
  await keyboard.press('Enter')
  expect([await focused(page), await polar()]).toEqual(['Rectangle', wasPolar])

  await keyboard.down('Shift')
  await keyboard.press('F10')
  await keyboard.up('Shift')
  await keyboard.press('End')
  await keyboard.press('Enter')
  await page.waitForSelector('#dlg[open] .customize')
  await page.focus('[data-control="up circle"]')
  await keyboard.press('Space')
  await keyboard.press('Space')
  expect(await focused(page)).toBe('Move Circle up')
  await page.focus('[data-control="shown pline"]')
  await keyboard.press('Space')
  await page.click('#dlg .primary')
  await expect.poll(() => focused(page)).toBe('Rectangle')
  const draw = await page.$$eval('[data-group="draw"] .tool', (buttons) =>
    buttons.slice(0, 4).map(({ ariaLabel }) => ariaLabel),
  )
  expect(draw).toEqual(['Line', 'Polyline', 'Circle', 'Rectangle'])
})

test('the window starts as it was left, and nothing in it moves', async () => {
  const first = await openQuillmere()
  await first.page.evaluate(() => {
    app.toolPanel.setToolPanel('labels', true)
    app.toolPanel.setFolded(['draw'])
    app.toolPanel.setToolPlacement('right')
  })
  const { settings } = first.host.services
  await expect.poll(() => settings.get('tools.placement')).toBe('right')
  await first.host.end()

  const { page } = await openQuillmere({ userData: first.userData })
  await page.evaluate(() => api.settingsGet('tools.placement'))
  const moved = await page.evaluate(
    () =>
      new Promise((resolve) => {
        const seen: string[] = []
        const observer = new PerformanceObserver((list) => {
          for (const entry of list.getEntries()) seen.push(JSON.stringify(entry))
        })
        observer.observe({ type: 'layout-shift', buffered: true })
        setTimeout(() => resolve(seen), 300)
      }),
  )
  expect(moved).toEqual([])
  expect(await form(page)).toEqual(['right', 'full'])
  expect([await isShown(page, tool('line')), await isShown(page, tool('move'))]).toEqual([
    false,
    true,
  ])
})
