import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { newDocument } from '../src/core/model/document.ts'
import { entityHead, makeCircle, makeInsert, makeLine } from '../src/core/model/entities.ts'
import { imageFromTags } from '../src/core/objects/image.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const inserts = () =>
  hand.page.evaluate(() =>
    app.doc.entities.flatMap((e) => {
      if (e.type !== 'INSERT') return []
      const n = (value: number) => Number(value.toFixed(6))
      const texts = (e.attribs ?? []).map(({ text }) => ` ${text}`).join('')
      return [`${e.block} ${n(e.p.x)},${n(e.p.y)} x${n(e.sx)} r${n(e.rot)}${texts}`]
    }),
  )

const text = (selector: string) => hand.page.$eval(selector, (element) => element.textContent)
const cell = (name: string, root = '#sym-grid') => `${root} .symbol-cell[title="${name}"]`

async function fill(selector: string, value: string): Promise<void> {
  await hand.page.$eval(selector, (input) => (input as HTMLInputElement).select())
  await hand.page.type(selector, value)
}

test('a fire plan gets its symbols at their size, in millimetres and in metres', async () => {
  const { page } = hand
  await hand.draw()
  await page.evaluate(() => {
    app.fileDoc.units = 4
  })
  await hand.type('symbols')
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('sym-search')
  await page.keyboard.type('detector')
  expect(await text('#sym-panel [role="status"]')).toBe('2 of 38 symbols')
  await page.waitForSelector(`${cell('Smoke Detector')} img`)
  const drawingScale = '#sym-panel ::-p-aria([name="Drawing scale 1:"])'
  const box = await page.$(drawingScale)
  await box?.click({ count: 3 })
  await hand.type('-2')
  expect(await hand.toast()).toBe('Symbols: the scale must be a number above 0.')
  await box?.click({ count: 3 })
  await hand.type('2,5')

  await page.click(cell('Smoke Detector'))
  expect(await hand.prompt()).toBe(
    'SYMBOLINSERT  Smoke Detector: specify insertion point (Esc to end)',
  )
  await hand.click([10, 10], [10, 15])
  await hand.click([20, 10])
  await hand.type('east')
  expect(await hand.toast()).toContain('type the rotation angle in degrees')
  await hand.type('12,5')
  await hand.press('Escape')
  await hand.press('Enter')
  await hand.click([30, 10])
  await page.mouse.click(600, 300, { button: 'right' })
  expect(await inserts()).toEqual([
    'Smoke Detector 10,10 x2.5 r90',
    'Smoke Detector 20,10 x2.5 r12.5',
    'Smoke Detector 30,10 x2.5 r0',
  ])
  await page.evaluate(() => {
    app.fileDoc.units = 6
  })
  await hand.type('40,10', '0')
  expect((await inserts()).at(-1)).toBe('Smoke Detector 40,10 x0.0025 r0')
  await hand.press('Escape')

  // One with a tag asks for it; cancelled, nothing is placed.
  await fill('#sym-search', 'vav')
  await page.click(cell('VAV Box'))
  for (const button of ['Cancel', 'OK']) {
    await hand.type('5,5', '0')
    await page.waitForSelector('dialog[open]')
    await page.click(`dialog ::-p-aria([name="${button}"][role="button"])`)
  }
  await hand.press('Escape')
  expect((await inserts()).slice(4)).toEqual(['VAV Box 5,5 x0.001 r0 VAV-01'])
  expect(await hand.steps()).toEqual(Array(5).fill('Insert symbol'))

  // On the paper itself a device has the size that it was drawn at.
  await page.click('#spacebar button:last-child', { button: 'right' })
  await page.click('.pop-up ::-p-text(New layout)')
  await page.waitForSelector('dialog[open]')
  await page.keyboard.press('Enter')
  await page.waitForFunction(() => app.vp.layout)
  await fill('#sym-search', 'smoke')
  await page.click(cell('Smoke Detector'))
  await hand.type('10,10', '0')
  await hand.press('Escape')
  expect(await inserts()).toEqual(['Smoke Detector 10,10 x1 r0'])
  await page.click('#spacebar ::-p-text(Model)')
  await page.waitForFunction(() => !app.vp.layout)

  await page.click('#sym-count')
  await page.waitForSelector('dialog[open]')
  expect(await text('dialog')).toMatch(/Smoke Detector\s*4/)
  await hand.press('Escape')
})

test('a folder with damaged and hostile files offers what is sound in it', async () => {
  const { page } = hand
  const { dialogs, folder } = quillmere()
  const symbols = join(folder, 'site symbols')
  await mkdir(join(symbols, 'Mech/Valves'), { recursive: true })
  const put = async (name: string, draw: (doc: ReturnType<typeof newDocument>) => void) => {
    const doc = newDocument()
    draw(doc)
    await writeFile(join(symbols, name), writeDxf(doc))
  }
  const line = makeLine({ x: 0, y: 0 }, { x: 1, y: 1 })
  const block = (name: string, ...entities: ReturnType<typeof makeInsert | typeof makeLine>[]) =>
    [name, { name, base: { x: 0, y: 0 }, entities }] as const
  await put('Arrow_North.dxf', (doc) => doc.entities.push(makeCircle({ x: 0, y: 0 }, 5)))
  await put('Mech/Valves/Library.dxf', (doc) => {
    for (const name of ['One', '__proto__']) doc.blocks.set(...block(name, line))
  })
  await put('Bomb.dxf', (doc) => {
    doc.blocks.set(...block('b0', line))
    for (let level = 1; level < 10; level++) {
      const inner = makeInsert(
        `b${level - 1}`,
        { x: 0, y: 0 },
        { cols: 9000, rows: 9000, colSp: 1 },
      )
      doc.blocks.set(...block(`b${level}`, inner, inner))
    }
    doc.entities.push(makeInsert('b9', { x: 0, y: 0 }))
  })
  await writeFile(join(symbols, 'Broken.dxf'), 'no drawing')
  await writeFile(join(symbols, '<img src=x onerror=alert(1)>.dxf'), '')

  await hand.draw()
  await fill('#sym-search', ' ')
  dialogs.answerNext(symbols)
  await page.click('#sym-panel [title="Symbol folders: add or remove"]')
  await page.click('::-p-aria([name="Add folder…"])')
  await expect.poll(() => text('#sym-panel [role="status"]')).toBe('5 symbols')
  await page.waitForSelector(`${cell('Broken.dxf')}.blank`)
  await page.waitForSelector(`${cell('Arrow_North.dxf')} img`)
  await page.waitForSelector('#sym-grid:not(:has(.loading))')
  await page.click(cell('Broken.dxf'))
  await expect.poll(() => hand.toast()).toContain('Symbols: unreadable DXF (')

  const categories = () =>
    page.$$eval('#sym-cat option', (options) => options.map(({ textContent }) => textContent))
  expect(await categories()).toEqual(['All categories', '(top level)', 'Mech › Valves'])
  await page.select('#sym-cat', '/top')
  expect(await text('#sym-panel [role="status"]')).toBe('4 of 5 symbols')
  await page.select('#sym-cat', 'Mech/Valves')

  await page.click(cell('Library.dxf'))
  await page.waitForSelector('dialog[open] option')
  expect(await text('dialog h2')).toBe('Library.dxf: 2 symbols')
  await page.select('dialog select', '1')
  await page.click('dialog .primary')
  await expect.poll(() => hand.prompt()).toContain('__proto__: specify')
  await hand.type('1,1', '0')
  await hand.press('Escape')
  expect(await inserts()).toEqual(['__proto__ 1,1 x1 r0'])

  await page.click('#sym-panel [title="Symbol folders: add or remove"]')
  await page.click('::-p-aria([name="Remove folder"])')
  await expect.poll(() => text('#sym-panel [role="status"]')).toBe('38 symbols')
})

test('a symbol that was saved again is placed as it is now', async () => {
  const { page } = hand
  const { dialogs, folder } = quillmere()
  const symbols = join(folder, 'own symbols')
  await mkdir(symbols)
  const save = (radius: number) => {
    const doc = newDocument()
    const one = { x: 1, y: 1 }
    doc.entities.push(makeCircle({ x: 0, y: 0 }, radius))
    for (const path of [`logo${radius}.png`, `photo${radius}.tif`]) {
      const def = { path, size: one, pixel: one, units: 0, loaded: 1 }
      doc.entities.push({ ...entityHead('IMAGE'), ...imageFromTags([], def) })
    }
    return writeFile(join(symbols, 'Ring.dxf'), writeDxf(doc))
  }
  await save(5)
  await hand.draw()
  dialogs.answerNext(symbols)
  await page.click('#sym-panel [title="Symbol folders: add or remove"]')
  await page.click('::-p-aria([name="Add folder…"])')
  await page.waitForSelector(cell('Ring.dxf'))
  for (const radius of [5, 70]) {
    await save(radius)
    await page.click(cell('Ring.dxf'))
    await expect.poll(() => hand.prompt()).toContain('Ring: specify')
    await hand.type('0,0', '0')
    await hand.press('Escape')
  }
  await expect
    .poll(() => hand.toast())
    .toMatch(/^Placed as "Ring \(2\)": .* not loaded: logo70.* can't be shown .*: photo70.tif\.$/)
  const radii = await page.evaluate(() =>
    [...app.doc.blocks.values()].map(({ entities: [e] }) => e.type === 'CIRCLE' && e.r),
  )
  expect(radii).toEqual([5, 70])

  await page.evaluate((ring) => {
    document.querySelector<HTMLElement>(ring)?.click()
    app.setTool('line')
  }, cell('Ring.dxf'))
  await expect.poll(() => hand.toast()).toMatch(/Ring.* is not inserted: something else began/)
})

test('the palette finds a symbol with the keyboard and shows the latest ones', async () => {
  const { page } = hand
  await hand.draw()
  await page.evaluate(() => app.symbolsPanel.setDock('hidden'))
  for (const wanted of ['valve', 'pump']) {
    await page.click('#sym-combo')
    await page.waitForSelector(cell('Gate Valve', '#sym-palette .symbol-grid'))
    await page.keyboard.type(wanted)
    await page.keyboard.press('Enter')
    await expect.poll(() => page.evaluate(() => app.toolId)).toBe('symbolinsert')
    await hand.press('Escape')
  }
  await page.click('#sym-combo')
  await page.waitForSelector('#sym-palette .recent:not([hidden]) .symbol-cell')
  const focused = () => page.evaluate(() => (document.activeElement as HTMLElement).title)
  const seen: string[] = []
  for (const key of ['ArrowDown', 'ArrowRight', 'ArrowDown', 'ArrowUp', 'ArrowUp'] as const) {
    await page.keyboard.press(key)
    seen.push(await focused())
  }
  expect([seen[0], seen[1], seen[4]]).toEqual(['Pump', 'Gate Valve', ''])
  await page.keyboard.type('xyz')
  expect(await text('#sym-palette .symbol-grid')).toBe('No symbol matches "xyz".')
  await page.keyboard.press('Escape')
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('sym-combo')
})

test('the panel moves between its places and finds back', async () => {
  const { page } = hand
  const place = () =>
    page.$eval('#sym-panel', (panel) => {
      const { parentElement: parent } = panel
      const { left, width } = (parent as HTMLElement).getBoundingClientRect()
      const drawing = document.getElementById('drawing')?.getBoundingClientRect()
      if (parent?.id === 'side-sections') return 'side'
      if (parent?.matches('.symbols-float')) return `floating ${width}`
      return `${left < (drawing?.left ?? 0) ? 'left' : 'right'} ${width}`
    })
  const move = async (label: string) => {
    await page.click('#sym-panel [aria-label="Symbols panel position"]')
    await page.click(`.pop-up ::-p-aria([name="${label}"])`)
  }
  await page.evaluate(() => app.symbolsPanel.setDock('side'))
  await page.evaluate(() => app.sidePanel.foldSideSection('symbols', true))
  await page.evaluate(() => app.commands.run('symbols-right'))
  expect([await place(), await page.evaluate(() => app.sidePanel.folded)]).toEqual([
    'right 280',
    [],
  ])
  const grip = await page.$('.symbols-column .grip')
  const { x = 0, y = 0 } = (await grip?.boundingBox()) ?? {}
  await page.mouse.move(x + 2, y + 100)
  await page.mouse.down()
  await page.mouse.move(x - 48, y + 100)
  await page.mouse.up()
  expect(await place()).toMatch(/^right 3(29|30|31)$/)

  await move('Float')
  expect(await place()).toBe('floating 320')
  // With its value taken, a field gives the keyboard back.
  await page.click('.symbols-float .scales input', { count: 2 })
  await hand.type('1', 'l')
  expect(await hand.prompt()).toBe('LINE  first point')
  await hand.press('Escape')
  const title = await page.$('.symbols-float h2')
  const at = await title?.clickablePoint()
  await page.mouse.move(at?.x ?? 0, at?.y ?? 0)
  await page.mouse.down()
  await page.mouse.move(0, 0)
  await page.mouse.up()
  expect(await page.$eval('.symbols-float', (float) => (float as HTMLElement).offsetLeft)).toBe(0)
  expect(await page.$eval('#sym-panel', ({ className }) => className)).toBe('panel')
  await page.click('.symbols-float [title="Close: dock the symbols back on the right"]')
  expect(await place()).toMatch(/^right/)

  await page.click('.symbols-column .fold')
  await page.evaluate(() => app.commands.run('symbols-hidden'))
  await hand.type('symbols')
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('sym-search')
  await move('Dock in side panel')
  expect(await place()).toBe('side')
})
