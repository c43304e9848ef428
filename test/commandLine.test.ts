import type { KeyInput, Page } from 'puppeteer-core'
import { beforeEach, expect, test } from 'vitest'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()

beforeEach(async () => {
  await quillmere().page.evaluate(() => {
    app.newDrawing()
    app.setTool('select')
  })
})

async function enter(page: Page, ...entries: string[]) {
  for (const entry of entries) {
    await page.keyboard.type(entry)
    await page.keyboard.press('Enter')
  }
}

const box = (page: Page) => page.$eval('#cmd', (input) => (input as HTMLInputElement).value)
const toast = (page: Page) => page.$eval('#toast', (area) => area.textContent)

test('points are typed absolute, relative, by angle and by distance along the cursor', async () => {
  const { page } = quillmere()
  await page.evaluate(() => {
    app.doc.units = 1
    app.vp.settings.snap = false
  })
  await enter(page, ' L ', '10;20,5', '@30,40', `@2'<90`)
  const right = await page.evaluate(() => {
    const at = app.vp.toScreen(app.vp.lastPoint ?? { x: 0, y: 0 })
    const { left, top } = app.vp.canvas.getBoundingClientRect()
    return { x: left + at.x + 150, y: top + at.y }
  })
  await page.mouse.move(right.x, right.y)
  await enter(page, '100', '')
  const ends = await page.evaluate(() =>
    app.doc.entities.map((line) => (line.type === 'LINE' ? [line.p2.x, line.p2.y] : [])),
  )
  expect(ends[0]).toEqual([40, 60.5])
  expect(ends[1]).toEqual([expect.closeTo(40, 9), 84.5])
  expect(ends[2][0]).toBeCloseTo(140, 0)
  expect(ends).toHaveLength(3)
})

test('a distance goes towards the resting pointer, and needs one that shows a direction', async () => {
  const { page } = quillmere()
  await page.evaluate(() => {
    app.vp.settings.snap = false
  })
  await enter(page, 'l', '1')
  expect(await toast(page)).toBe(`"1" doesn't say where: click there, or type x,y.`)
  await page.mouse.click(300, 300)
  await enter(page, '1')
  expect(await toast(page)).toBe('Move the pointer to show which way "1" goes.')
  await page.mouse.move(600, 350)
  await page.keyboard.press('F8')
  await enter(page, '2', '3', '')
  await page.keyboard.press('F8')
  const lengths = await page.evaluate(() =>
    app.doc.entities.map((line) => (line.type === 'LINE' ? line.p2.x - line.p1.x : 0)),
  )
  expect(lengths).toEqual([expect.closeTo(2, 6), expect.closeTo(3, 6)])
})

test('with ortho on, a distance stays level though the pointer rests on a snap beside its line', async () => {
  const { page } = quillmere()
  await enter(page, 'po', '50,2')
  await page.keyboard.press('Escape')
  await enter(page, 'l', '0,0')
  const point = await page.evaluate(() => {
    app.vp.settings.snap = true
    const { x, y } = app.vp.toScreen({ x: 50, y: 2 })
    const { left, top } = app.vp.canvas.getBoundingClientRect()
    return { x: left + x, y: top + y }
  })
  await page.mouse.move(point.x, point.y)
  await page.keyboard.press('F8')
  await enter(page, '10', '')
  await page.keyboard.press('F8')
  const line = await page.evaluate(() => app.doc.entities.at(-1))
  expect(line).toMatchObject({ p2: { x: 10, y: 0 } })
})

test('what is no command is told, and what was typed comes back with the arrow keys', async () => {
  const { page } = quillmere()
  for (const entry of ['constructor', '100']) {
    await enter(page, entry)
    expect(await toast(page)).toBe(`Unknown command "${entry}".`)
  }
  await enter(page, 'l', '0,0')
  await page.keyboard.type('50')
  await page.mouse.click(500, 320, { button: 'middle' })
  await page.keyboard.press('Tab')
  await enter(page, '45')
  expect(await toast(page)).toBe('Unknown command "50 45".')
  await page.keyboard.press('Escape')
  await enter(page, 'constructor', '100')
  await page.keyboard.type('x')
  await page.keyboard.press('Backspace')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('ArrowUp')
  expect(await box(page)).toBe('constructor')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  expect(await box(page)).toBe('')
  await page.keyboard.press('Escape')
})

test('a line begun is entered from the drawing too, and an emptied one leaves its keys to it', async () => {
  const { page } = quillmere()
  await page.evaluate(() => {
    app.vp.settings.snap = false
  })
  const lengths = () =>
    page.evaluate(() =>
      app.doc.entities.map((e) =>
        e.type === 'LINE' ? Math.round(Math.hypot(e.p2.x - e.p1.x, e.p2.y - e.p1.y)) : 0,
      ),
    )
  await enter(page, 'l', '0,0')
  await page.mouse.move(500, 300)
  await page.keyboard.type('30')
  await page.mouse.click(500, 320, { button: 'middle' })
  await page.keyboard.press('Enter')
  await page.keyboard.type('20')
  await page.mouse.click(600, 300, { button: 'right' })
  expect(await lengths()).toEqual([30, 20])
  // Clicked instead of typed.
  await page.keyboard.type('10')
  await page.mouse.click(400, 400)
  await page.keyboard.press('Enter')
  expect(await lengths()).toHaveLength(3)
  await page.keyboard.type('ci')
  await page.focus('#cv')
  await page.keyboard.press('Escape')
  expect(await box(page)).toBe('')
  await page.keyboard.press('ArrowUp')
  expect(await box(page)).toBe('20')

  await page.keyboard.press('Backspace')
  await page.keyboard.press('Backspace')
  for (const [key, left] of [
    ['a', 3],
    ['Delete', 0],
    ['z', 3],
  ] as const) {
    if (key !== 'Delete') await page.keyboard.down('Control')
    await page.keyboard.press(key)
    await page.keyboard.up('Control')
    expect(await lengths()).toHaveLength(left)
  }
  await page.keyboard.press('Escape')

  // One Delete more than there are characters.
  await page.evaluate(() => app.selectAll())
  await page.keyboard.type('ab')
  await page.keyboard.press('Home')
  for (let time = 0; time < 3; time++) await page.keyboard.press('Delete')
  expect(await lengths()).toHaveLength(3)

  const middle = () => page.evaluate(() => app.vp.view.cx)
  const before = await middle()
  for (let time = 0; time < 3; time++) await page.keyboard.down('Space')
  await page.mouse.down()
  await page.mouse.move(500, 400)
  await page.mouse.up()
  await page.keyboard.up('Space')
  expect(await middle()).not.toBe(before)
  expect(await box(page)).toBe('')

  await page.keyboard.type('ci')
  await page.click('#qat [data-cmd="line"]')
  expect(await box(page)).toBe('')
  // Objects are pasted into the drawing, not as their text.
  const isTextTaken = await page.evaluate(() => {
    app.selectAll()
    app.commands.run('copyclip')
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', '0\nSECTION\n')
    return ['sym-search', 'cmd'].map((id) => {
      const event = new ClipboardEvent('paste', { clipboardData, cancelable: true })
      return document.getElementById(id)?.dispatchEvent(event)
    })
  })
  expect(isTextTaken).toEqual([false, false])
  await expect.poll(() => page.$eval('#prompt', ({ textContent }) => textContent)).toMatch(/^PASTE/)
  await page.keyboard.type('50')
  await page.evaluate(() => void app.newDrawing())
  expect(await box(page)).toBe('')
})

test('a key held down does once what it does, but for undo', async () => {
  const { page } = quillmere()
  const hold = async (key: KeyInput) => {
    for (let time = 0; time < 4; time++) await page.keyboard.down(key)
    await page.keyboard.up(key)
  }
  const state = () =>
    page.evaluate(() => [app.vp.settings.ortho, app.tool?.prompt, app.doc.entities.length])
  await hold('F8')
  await enter(page, 'po', '1,1', '2,2', '3,3', 'l')
  await page.keyboard.type('5,5')
  await hold('Enter')
  expect(await state()).toEqual([true, expect.stringContaining('LINE  next point'), 3])
  await page.keyboard.press('F8')
  await page.keyboard.press('Escape')
  await page.evaluate(() => app.selectAll())
  await page.keyboard.type('b')
  await hold('Enter')
  expect(await toast(page)).not.toContain('Enter a block name')
  await page.keyboard.press('Escape')
  await enter(page, 't')
  await page.keyboard.type('0,0')
  await hold('Enter')
  const written = () => page.$eval('#dlg textarea', ({ value }) => value)
  expect(await written()).toBe('')
  await hold('Enter')
  expect(await written()).toBe('\n\n\n\n')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  const grip = await page.evaluate(() => {
    app.selectAll()
    const { x, y } = app.vp.toScreen({ x: 1, y: 1 })
    const { left, top } = app.vp.canvas.getBoundingClientRect()
    return [left + x, top + y] as const
  })
  await page.mouse.click(...grip)
  await hold('Space')
  expect(await state()).toContainEqual(expect.stringContaining('** MOVE **'))
  await page.keyboard.press('Escape')
  await page.keyboard.down('Control')
  await hold('z')
  await page.keyboard.up('Control')
  expect(await state()).toEqual([false, expect.any(String), 0])
})

test('Enter repeats the last command over the drawing, and presses a button that has the focus', async () => {
  const { page } = quillmere()
  const tool = () => page.evaluate(() => app.toolId)
  await enter(page, 'po')
  await page.keyboard.press('Escape')
  expect(await tool()).toBe('select')
  const zoom = await page.evaluate(() => app.vp.view.zoom)
  await page.focus('#z-in')
  await page.keyboard.press('Enter')
  expect(await tool()).toBe('select')
  expect(await page.evaluate(() => app.vp.view.zoom)).toBeCloseTo(zoom * 1.4, 6)
  await page.click('#z-out')
  await page.keyboard.press('Enter')
  expect(await tool()).toBe('point')
})

test('Enter repeats LAYFRZ and undo, not the ERASE before them on what is selected now', async () => {
  const { page } = quillmere()
  const frozen = () =>
    page.evaluate(() => [...app.doc.layers.values()].filter((l) => l.frozen).map((l) => l.name))
  await enter(page, 'po', '5,5')
  await page.keyboard.press('Escape')
  await enter(page, 'e')
  await page.keyboard.press('Escape')
  await enter(page, 'layfrz', 'all', '')
  expect(await frozen()).toEqual(['0'])
  expect(await page.evaluate(() => app.doc.entities.length)).toBe(1)
  await enter(page, 'u', '')
  expect([await frozen(), await page.evaluate(() => app.doc.entities.length)]).toEqual([[], 0])
})

test('Enter repeats ERASE, but not on what a panel has changed since it was chosen', async () => {
  const { page } = quillmere()
  const left = () => page.evaluate(() => [app.toolId, app.doc.entities.length])
  await enter(page, 'po', '5,5')
  await page.keyboard.press('Escape')
  await enter(page, 'e', '', 'all')
  await page.select('#props select:has([value="1"])', '1')
  await page.keyboard.press('Enter')
  expect(await left()).toEqual(['erase', 1])
  await page.keyboard.press('Escape')
  await enter(page, 'all', '')
  expect(await left()).toEqual(['select', 0])
})

test('a Mac types characters with its Option key, and its "delete" key erases what is selected', async () => {
  const { page } = quillmere()
  const cdp = await page.createCDPSession()
  const userAgent = await page.evaluate(() => navigator.userAgent)
  const as = (system: string) =>
    cdp.send('Network.setUserAgentOverride', {
      userAgent: userAgent.replace(/\(.*?\)/, `(${system})`),
    })
  const withAlt = async (text: string, code: string) => {
    const stroke = { key: text, code, modifiers: 1 }
    await cdp.send('Input.dispatchKeyEvent', { type: 'keyDown', text, ...stroke })
    await cdp.send('Input.dispatchKeyEvent', { type: 'keyUp', ...stroke })
  }
  await as('Macintosh; Intel Mac OS X 10_15_7')
  await enter(page, 'l', '1,2')
  await page.focus('#cv')
  await withAlt('@', 'KeyL')
  await enter(page, '5,0', '')
  const lines = () =>
    page.evaluate(() => app.doc.entities.map((line) => (line.type === 'LINE' ? line.p2 : null)))
  expect(await lines()).toEqual([{ x: 6, y: 2 }])

  // Command and Q, H or M quit, hide and minimise; the browser's own shortcuts stay out.
  const left = await page.evaluate(() => {
    const keys = ['q', 'h', 'm', 'r', 't'].map((key) => {
      const event = new KeyboardEvent('keydown', { key, metaKey: true, cancelable: true })
      return document.body.dispatchEvent(event) ? key : ''
    })
    return keys.join('')
  })
  expect(left).toBe('qhm')

  await page.evaluate(() => {
    app.setTool('select')
    app.selectAll()
  })
  // A line begun on the command line is mended first.
  await page.keyboard.type('x')
  await page.focus('#cv')
  await page.keyboard.press('Backspace')
  expect(await box(page)).toBe('')
  await page.focus('#cv')
  expect(await lines()).toHaveLength(1)
  await as('X11; Linux x86_64')
  await page.keyboard.press('Backspace')
  expect(await lines()).toHaveLength(1)
  await as('Macintosh; Intel Mac OS X 10_15_7')
  await page.keyboard.press('Backspace')
  expect(await lines()).toHaveLength(0)
  await cdp.send('Network.setUserAgentOverride', { userAgent })
})
