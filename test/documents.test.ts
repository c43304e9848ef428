import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, onTestFinished, test } from 'vitest'
import type { App } from '../renderer/app/app.ts'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { addBlock, addEntity, newDocument } from '../src/core/model/document.ts'
import { makeInsert, makeLine } from '../src/core/model/entities.ts'
import { newLayout } from '../src/core/model/layouts.ts'
import { dwgFile } from './harness/dwgFile.ts'
import { holdersOf } from './harness/holders.ts'
import type { Quillmere } from './harness/launch.ts'
import { openQuillmere, sharedQuillmere } from './harness/quillmere.ts'

declare global {
  var app: App
  var closings: Promise<boolean[]>
  var closedDrawing: WeakRef<object>
}

const line = (x: number) => ['0', 'LINE', '8', '0', '10', x, '20', 0, '11', x + 100, '21', 50]
const drawing = (...lines: number[]) =>
  ['0', 'SECTION', '2', 'ENTITIES', ...lines.flatMap(line), '0', 'ENDSEC', '0', 'EOF', ''].join(
    '\n',
  )

async function press(page: Page, ...keys: Parameters<Page['keyboard']['press']>[0][]) {
  for (const key of keys.slice(0, -1)) await page.keyboard.down(key)
  await page.keyboard.press(keys.at(-1) as string as 'A')
  for (const key of keys.slice(0, -1)) await page.keyboard.up(key)
}

/** The name, the number of objects and the state of each tab, the one in front marked. */
const tabs = (page: Page) =>
  page.evaluate(() =>
    app.tabs.map((tab) => {
      const { doc, file, session } = tab
      const state = `${file.name} ${doc.entities.length}${session.dirty ? ' unsaved' : ''}`
      return tab === app.active ? `[${state}]` : state
    }),
  )

const shared = sharedQuillmere()

async function open({ page, dialogs, folder }: Quillmere, ...names: string[]) {
  const paths = names.map((name) => join(folder, name))
  for (const path of paths) await writeFile(path, drawing(0), { flag: 'wx' }).catch(() => {})
  dialogs.answerNext(paths)
  await press(page, 'Control', 'O')
  const shown = () => page.evaluate(() => app.file.name)
  await expect.poll(shown).toBe(names.at(-1))
}

async function enter(page: Page, ...entries: string[]) {
  for (const entry of entries) {
    await page.keyboard.type(entry)
    await page.keyboard.press('Enter')
  }
}

const drawLine = (page: Page) => enter(page, 'l', '0,0', '@30,40', '')

const answer = (page: Page, label: string) =>
  page.locator(`#dlg[open] .buttons ::-p-text(${label})`).click()

const question = (page: Page) =>
  page.evaluate(() => document.querySelector('#dlg[open] .body')?.textContent ?? null)

/** A drawing has been read, and waits for the dialog that is open. */
const isReady = (page: Page, name: string) =>
  expect
    .poll(() => page.$eval('#toast', (toast) => toast.textContent))
    .toBe(`${name} is ready and will show when you are done here.`)

/** The texts of a strip of tabs, the one in front marked. */
const strip = (page: Page, id: string) =>
  page.$$eval(`${id} [role=tab]`, (all) =>
    all.map((tab) => {
      const text = tab.querySelector('.name')?.textContent ?? tab.textContent
      return tab.ariaSelected === 'true' ? `[${text}]` : text
    }),
  )

test('a DXF and a DWG are opened; a line on a sheet is undone, saved, closed and found again', async () => {
  const quillmere = await shared().renew()
  const { page, folder } = quillmere
  const doc = newDocument()
  doc.layouts = [newLayout('Sheet', 1)]
  await writeFile(join(folder, 'plan.dxf'), writeDxf(doc))
  const [from, to] = [
    { x: 0, y: 0 },
    { x: 10, y: 5 },
  ]
  const dwg = dwgFile({ layers: [{ name: '0' }], lines: [[from, to]] })
  await writeFile(join(folder, 'part.dwg'), dwg)
  await open(quillmere, 'plan.dxf', 'part.dwg')
  expect(await strip(page, '#tabbar')).toEqual(['plan.dxf', '[part.dwg]'])
  expect(await tabs(page)).toEqual(['plan.dxf 0', '[part.dwg 1]'])

  await page.locator('#tabbar ::-p-text(plan.dxf)').click()
  await page.locator('#spacebar ::-p-text(Sheet)').click()
  await enter(page, 'L')
  await page.mouse.click(400, 300)
  await enter(page, '@30,40', '500,0', '')
  const lengths = () =>
    page.evaluate(() =>
      app.doc.entities.map((entity) =>
        entity.type === 'LINE'
          ? Math.hypot(entity.p2.x - entity.p1.x, entity.p2.y - entity.p1.y)
          : 0,
      ),
    )
  expect(await lengths()).toHaveLength(2)
  await press(page, 'Control', 'Z')
  expect(await lengths()).toEqual([expect.closeTo(50)])
  await press(page, 'Control', 'S')
  await expect.poll(() => page.evaluate(() => app.session.dirty)).toBe(false)
  await press(page, 'Control', 'W')
  await expect.poll(() => strip(page, '#tabbar')).toEqual(['[part.dwg]'])

  // Handed over twice at once, as a double click in a file manager does.
  await page.evaluate(
    async (path) => {
      const file = { path, name: 'plan.dxf' }
      await Promise.all([app.openFromFile(file), app.openFromFile(file)])
    },
    join(folder, 'plan.dxf'),
  )
  expect(await strip(page, '#tabbar')).toEqual(['part.dwg', '[plan.dxf]'])
  expect(await strip(page, '#spacebar')).toEqual(['Model', '[Sheet]'])
  expect(await lengths()).toEqual([expect.closeTo(50)])
})

test('a value typed in a panel belongs to the drawing that is then saved or left', async () => {
  const quillmere = await shared().renew()
  const { page, dialogs, folder } = quillmere
  await press(page, 'Control', 'N')
  await enter(page, 'c', '0,0', '5')
  const type = async (diameter: string) => {
    await page.keyboard.press('Escape')
    await enter(page, 'all')
    await page.locator('::-p-xpath(//label[span="Diameter"]/input)').click({ count: 3 })
    await page.keyboard.type(diameter)
  }
  const radii = () =>
    page.evaluate(() => app.tabs.map(({ doc }) => doc.entities.map((e) => 'r' in e && e.r)))

  await type('20')
  await press(page, 'Control', 'Tab')
  expect(await radii()).toEqual([[], [10]])
  await press(page, 'Control', 'Tab')
  await type('30')
  await page.locator('#tabbar ::-p-text(Untitled.dxf)').click()
  expect(await radii()).toEqual([[], [15]])
  expect(await strip(page, '#tabbar')).toEqual(['[Untitled.dxf]', 'Drawing1.dxf'])
  // The drawing has the keyboard again, not its tab.
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => app.toolId)).toBe('circle')

  await press(page, 'Control', 'Tab')
  await type('40')
  dialogs.answerNext(join(folder, 'circle.dxf'))
  await press(page, 'Control', 'S')
  await expect.poll(() => tabs(page)).toEqual(['Untitled.dxf 0', '[circle.dxf 1]'])
  expect(await readFile(join(folder, 'circle.dxf'), 'utf8')).toMatch(
    /^CIRCLE\r?$[\s\S]*?^ *40\r?\n20\r?$/m,
  )
})

test('a drawing that was asked to close twice during a save is asked about once', async () => {
  const { page, dialogs, folder } = await shared().renew()
  await drawLine(page)
  let choosePlace = (_path: string) => {}
  dialogs.answerNext(new Promise<string>((resolve) => (choosePlace = resolve)))
  await press(page, 'Control', 'S')
  await expect.poll(() => dialogs.shown.length).toBe(1)
  await page.evaluate(() => {
    for (const entry of ['l', '0,0', '@30,40', '']) app.submit(entry)
    globalThis.closings = Promise.all([app.closeTab(), app.closeTab()])
  })
  choosePlace(join(folder, 'plan.dxf'))
  await expect.poll(() => question(page)).toBe('Save changes to plan.dxf?')
  await answer(page, "Don't save")
  expect(await page.evaluate(() => closings)).toEqual([true, true])
  expect(await tabs(page)).toEqual(['[Untitled.dxf 0]'])
})

test('what is drawn while a save runs stays unsaved, and the tab that began it is saved', async () => {
  const quillmere = await shared().renew()
  const { page, dialogs, folder } = quillmere
  await drawLine(page)
  let choosePlace = (_path: string) => {}
  dialogs.answerNext(new Promise<string>((resolve) => (choosePlace = resolve)))
  await press(page, 'Control', 'S')
  await expect.poll(() => dialogs.shown.length).toBe(1)
  // The window takes no input while a dialog of the desktop is open; a conversion leaves it free.
  await page.evaluate(() => {
    for (const entry of ['l', '0,0', '@30,40', '']) app.submit(entry)
    app.newDrawing()
  })
  choosePlace(join(folder, 'plan.dxf'))
  await expect.poll(() => tabs(page)).toEqual(['plan.dxf 2 unsaved', '[Drawing1.dxf 0]'])

  // The second line is not in the file, so closing has to ask.
  await press(page, 'Control', 'Tab')
  await press(page, 'Control', 'W')
  await expect.poll(() => question(page)).toBe('Save changes to plan.dxf?')
  await answer(page, 'Save')
  await expect.poll(() => tabs(page)).toEqual(['[Drawing1.dxf 0]'])
  await open(quillmere, 'plan.dxf')
  expect(await tabs(page)).toEqual(['[plan.dxf 2]'])
})

test('a drawing that finishes loading while a question is open does not take its answer', async () => {
  const quillmere = await shared().renew()
  const { page, folder } = quillmere
  await open(quillmere, 'a.dxf')
  await drawLine(page)
  await press(page, 'Control', 'W')
  await expect.poll(() => question(page)).toBe('Save changes to a.dxf?')
  const bytes = [...new TextEncoder().encode(drawing(0, 10, 20))]
  await page.evaluate((content) => {
    void app.openFromFile({ path: null, name: 'b.dxf', bytes: new Uint8Array(content) })
  }, bytes)
  await isReady(page, 'b.dxf')
  expect(await tabs(page)).toEqual(['[a.dxf 2 unsaved]'])
  await answer(page, 'Save')
  await expect.poll(() => tabs(page)).toEqual(['[b.dxf 3]'])
  const saved = await readFile(join(folder, 'a.dxf'), 'utf8')
  expect(saved.match(/^LINE$/gm)).toHaveLength(2)
})

test('what is typed while a drawing loads goes to the one in front, and answers no message unread', async () => {
  const { page } = await shared().renew()
  await enter(page, 'l', '0,0')
  await page.keyboard.type('1')
  const load = (name: string, text: string) =>
    page.evaluate(
      (name, text) => {
        void app.openFromFile({ path: null, name, bytes: new TextEncoder().encode(text) })
      },
      name,
      text,
    )
  await load('b.dxf', drawing(0))
  await isReady(page, 'b.dxf')
  await enter(page, '0,20')
  await expect.poll(() => tabs(page)).toEqual(['Untitled.dxf 1 unsaved', '[b.dxf 1]'])
  const ends = () => app.tabs[0].doc.entities.map((e) => (e.type === 'LINE' ? e.p2 : null))
  expect(await page.evaluate(ends)).toEqual([{ x: 10, y: 20 }])

  // A letter that is left on the command line holds nothing up.
  await page.keyboard.press('Escape')
  await page.keyboard.type('x')
  await load('c.dxf', 'no drawing')
  await expect.poll(() => question(page)).toContain('c.dxf')
  await enter(page, '30,40')
  expect(await question(page)).toContain('c.dxf')
  await page.keyboard.press('Enter')
  expect(await question(page)).toBe(null)

  await page.keyboard.press('Escape')
  await enter(page, 'mtext', '0,0', '90,30')
  await page.keyboard.type('Fire ')
  await load('d.dxf', drawing(0))
  await isReady(page, 'd.dxf')
  await press(page, 'Control', 'B')
  await page.keyboard.type('door')
  expect(await tabs(page)).toContain('[b.dxf 1]')
  await press(page, 'Control', 'Enter')
  await expect.poll(() => tabs(page)).toContain('[d.dxf 1]')
  expect(await page.evaluate(() => JSON.stringify(app.tabs[1].doc.entities))).toContain('door')
})

test('a dialog keeps the drawing that it asks about, whatever comes in and asks meanwhile', async () => {
  const quillmere = await shared().renew()
  const { page, folder } = quillmere
  await open(quillmere, 'a.dxf', 'b.dxf')
  await drawLine(page)
  await press(page, 'Control', 'Tab')
  await enter(page, 'layout')

  await page.close({ runBeforeUnload: true })
  await expect.poll(() => question(page)).toBe('Save changes to b.dxf?')
  await page.keyboard.press('Escape')
  await expect.poll(() => question(page)).toContain('Choose an option')

  const bytes = [...new TextEncoder().encode(drawing(0))]
  await page.evaluate(
    (content, path) => {
      void app.openFromFile({ path: null, name: 'c.dxf', bytes: new Uint8Array(content) })
      void app.openFromFile({ path, name: 'b.dxf' })
    },
    bytes,
    join(folder, 'b.dxf'),
  )
  await isReady(page, 'c.dxf')
  await answer(page, 'New')
  await page.keyboard.type('Roof')
  await page.keyboard.press('Enter')
  await expect.poll(() => tabs(page)).toEqual(['a.dxf 1 unsaved', '[b.dxf 2 unsaved]', 'c.dxf 1'])
  const sheets = () => app.tabs.map(({ doc }) => doc.layouts?.map(({ name }) => name) ?? [])
  expect(await page.evaluate(sheets)).toEqual([['Roof'], [], []])
})

test('a drawing that is saved to be closed stays while a dialog asks about it, and what that changed is asked about', async () => {
  const quillmere = await shared().renew()
  const { page, dialogs, folder } = quillmere
  await drawLine(page)
  let choosePlace = (_path: string) => {}
  dialogs.answerNext(new Promise<string>((resolve) => (choosePlace = resolve)))
  await press(page, 'Control', 'W')
  await answer(page, 'Save')
  await expect.poll(() => dialogs.shown.length).toBe(1)
  // As it can be opened during a conversion.
  await page.evaluate(() => app.submit('layout'))
  choosePlace(join(folder, 'a.dxf'))
  await expect.poll(() => tabs(page)).toEqual(['[a.dxf 1]'])
  await answer(page, 'New')
  await enter(page, 'Roof')
  await expect.poll(() => question(page)).toBe('Save changes to a.dxf?')
  await answer(page, 'Save')
  await expect.poll(() => tabs(page)).toEqual(['[Untitled.dxf 0]'])
  expect(await readFile(join(folder, 'a.dxf'), 'utf8')).toContain('Roof')
})

test('a file opened by two names has one tab, and what another program wrote to it is kept', async () => {
  const quillmere = await shared().renew()
  const { page, dialogs, folder } = quillmere
  await open(quillmere, 'plan.dxf')
  await symlink(join(folder, 'plan.dxf'), join(folder, 'link.dxf'))
  dialogs.answerNext([join(folder, 'link.dxf')])
  await page.evaluate(async () => {
    for (const file of await api.openFiles()) await app.openFromFile(file)
  })
  expect(await tabs(page)).toEqual(['[plan.dxf 1]'])

  const foreign = drawing(0, 10, 20)
  await writeFile(join(folder, 'plan.dxf'), foreign)
  await open(quillmere, 'plan.dxf')
  const told = () => page.$eval('#toast', (toast) => toast.textContent)
  await expect.poll(told).toMatch('Another program has changed plan.dxf since')
  // Whoever changed nothing doesn't mean to bring back the old state.
  await press(page, 'Control', 'S')
  await expect.poll(told).toMatch('Nothing here needed saving.')
  expect(await readFile(join(folder, 'plan.dxf'), 'utf8')).toBe(foreign)
  for (let saves = 0; saves < 2; saves++) {
    await drawLine(page)
    await press(page, 'Control', 'S')
    await expect.poll(() => page.evaluate(() => app.session.dirty)).toBe(false)
  }
  const kept = (await readdir(folder)).filter((name) => name.includes('(previous '))
  expect(kept).toHaveLength(1)
  expect(await readFile(join(folder, kept[0]), 'utf8')).toBe(foreign)
})

test('no two tabs have one name: not new drawings, nor one whose file another was saved over', async () => {
  const quillmere = await shared().renew()
  const { page, dialogs, folder } = quillmere
  await open(quillmere, 'plan.dxf')
  await page.evaluate(async () => {
    const first = app.newDrawing()
    app.newDrawing()
    await app.closeTab(first)
    app.newDrawing()
  })
  expect(await tabs(page)).toEqual(['plan.dxf 1', 'Drawing2.dxf 0', '[Drawing3.dxf 0]'])
  dialogs.answerNext(join(folder, 'plan.dxf'))
  await page.evaluate(() => app.saveAs('dxf'))
  expect(await tabs(page)).toEqual(['plan (copy).dxf 1 unsaved', 'Drawing2.dxf 0', '[plan.dxf 0]'])
  dialogs.answerNext(join(folder, 'plan.dxf'))
  await page.evaluate(() => {
    app.switchTo(app.tabs[1])
    return app.saveAs('dxf')
  })
  expect((await tabs(page)).slice(1)).toEqual(['[plan.dxf 0]', 'plan (copy) (copy).dxf 0 unsaved'])
})

test('a damaged drawing is saved beside its original, never over it', async () => {
  const { page, dialogs, folder } = await shared().renew()
  const plan = join(folder, 'plan.dxf')
  const damaged = drawing(0, 10).replace(/0\nENDSEC[\s\S]*/, '')
  await writeFile(plan, damaged)
  dialogs.answerNext([plan])
  await press(page, 'Control', 'O')
  await answer(page, 'Open anyway')
  await expect.poll(() => tabs(page)).toEqual(['[plan.dxf 2]'])
  await press(page, 'Control', 'S')
  for (const name of ['plan.dxf', 'plan (copy)']) dialogs.answerNext(join(folder, name))
  await answer(page, 'Save as new file…')
  await expect.poll(() => tabs(page)).toEqual(['[plan (copy).dxf 2]'])
  const suggested = { path: join(folder, 'plan (copy).dxf') }
  expect(dialogs.shown[1]).toMatchObject({ kind: 'saveFile', options: suggested })
  expect(await readFile(plan, 'utf8')).toBe(damaged)
})

test('what a save would lose is told before it replaces the file, and only then', async () => {
  const { page, dialogs, folder } = await shared().renew()
  const plan = join(folder, 'survey.dxf')
  const survey = drawing(0).replace('\n21\n50', '\n21\n50\n31\n7')
  await writeFile(plan, survey)
  const loss = "1 object's height (saved flat)"
  const toast = () => page.$eval('#toast', (shown) => shown.textContent)
  const recoveredAs = () =>
    page.evaluate(async () => {
      await app.autosave.now()
      return (await api.autosaveList?.())?.map(({ name }) => name)
    })
  dialogs.answerNext([plan])
  await press(page, 'Control', 'O')
  await expect.poll(() => tabs(page)).toEqual(['[survey.dxf 1]'])

  await drawLine(page)
  expect(await recoveredAs()).toEqual(['survey (copy).dxf'])
  // Another file takes nothing from the original, which may still be chosen there.
  for (const place of [plan, false, join(folder, 'other.dxf')]) dialogs.answerNext(place)
  await enter(page, 'saveas')
  await expect.poll(toast).toBe(`Saved. Not written: ${loss}`)
  const asked = dialogs.shown.find(({ kind }) => kind === 'confirm')?.options
  expect(asked).toMatchObject({ message: expect.stringContaining(`cannot keep: ${loss}.`) })
  expect(await readFile(plan, 'utf8')).toBe(survey)

  const choices = [['Save as new file…', join(folder, 'new.dxf')], ['Overwrite original']]
  for (const [choice, ...places] of choices) {
    await page.evaluate(() => app.closeTab())
    dialogs.answerNext([plan])
    await press(page, 'Control', 'O')
    await expect.poll(() => tabs(page)).toEqual(['[survey.dxf 1]'])
    await drawLine(page)
    await press(page, 'Control', 'S')
    await expect.poll(() => question(page)).toContain(loss)
    for (const place of places) dialogs.answerNext(place)
    await answer(page, choice)
    await expect.poll(toast).toBe('Saved')
  }
  await drawLine(page)
  expect(await recoveredAs()).toEqual(['survey.dxf'])
  await press(page, 'Control', 'S')
  await expect.poll(() => tabs(page)).toEqual(['[survey.dxf 3]'])
})

test('a window that closes waits until somebody has read what its last saves left out', async () => {
  const { page, dialogs, folder } = await shared().renew()
  const survey = drawing(0).replace('\n21\n50', '\n21\n50\n31\n7')
  await page.evaluate(async (text) => {
    const bytes = new TextEncoder().encode(text)
    await app.openFromFile({ path: null, name: 'survey.dxf', bytes })
  }, survey)
  await drawLine(page)
  await page.evaluate(() => void app.newDrawing())
  await drawLine(page)
  const place = join(folder, 'survey.dxf')
  dialogs.answerNext(place)
  await page.evaluate(() => void app.closeAll())
  await answer(page, 'Save')
  const told = "survey.dxf was saved. Not written: 1 object's height (saved flat)"
  await expect.poll(() => question(page)).toBe(told)
  await answer(page, 'OK')
  await expect.poll(() => question(page)).toContain('Save changes to Drawing')
  await answer(page, 'Cancel')
})

test('a recovered copy replaces a file that may hold more only after a question', async () => {
  const { page, dialogs, folder } = await shared().renew()
  const plan = join(folder, 'survey.dxf')
  const survey = drawing(0).replace('\n21\n50', '\n21\n50\n31\n7')
  await writeFile(plan, survey)
  dialogs.answerNext([plan])
  await press(page, 'Control', 'O')
  await expect.poll(() => tabs(page)).toEqual(['[survey.dxf 1]'])
  await drawLine(page)
  await page.evaluate(async () => {
    await app.autosave.now()
    void app.autosave.recover()
  })
  await answer(page, 'Recover')
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('survey (copy) (recovered).dxf')
  for (const place of [plan, false, null]) dialogs.answerNext(place)
  await press(page, 'Control', 'S')
  const asked = () => dialogs.shown.find(({ kind }) => kind === 'confirm')?.options
  await expect
    .poll(asked)
    .toMatchObject({ message: expect.stringContaining("that the recovered copy doesn't have") })
  expect(await readFile(plan, 'utf8')).toBe(survey)
})

test('a copy of changes that were undone goes, and the window with it', async () => {
  const { page } = await shared().renew()
  const isHeld = () =>
    page.evaluate(() => !dispatchEvent(new Event('beforeunload', { cancelable: true })))
  await drawLine(page)
  expect(await page.evaluate(() => app.autosave.now())).toBe(1)
  await press(page, 'Control', 'Z')
  expect(await tabs(page)).toEqual(['[Untitled.dxf 0]'])
  expect(await isHeld()).toBe(true)
  expect(await page.evaluate(() => app.autosave.now())).toBe(0)
  expect(await page.evaluate(() => api.autosaveList?.())).toEqual([])
  expect(await isHeld()).toBe(false)
})

test('a full disk is told once for all copies that fail, and again after one that worked', async () => {
  const { page, host } = await shared().renew()
  const { autosave } = host.services
  const { write } = autosave
  onTestFinished(() => void Object.assign(autosave, { write }))
  const full = () => Promise.reject(new Error('ENOSPC: no space left on device, write'))
  const told: (string | undefined)[] = []
  for (const works of [false, false, true, false]) {
    autosave.write = works ? write : full
    await drawLine(page)
    const shown = await page.evaluate(async () => {
      app.toast('-')
      await app.autosave.now()
      return document.querySelector('#toast')?.textContent
    })
    told.push(shown?.slice(0, 60))
  }
  const failed = 'No autosave copy of Untitled.dxf could be written (the disk is full)'.slice(0, 60)
  expect(told).toEqual([failed, '-', '-', failed])
})

test('a drawing is copied while the user draws on', async () => {
  const { page } = await shared().renew()
  await drawLine(page)
  const copied = await page.evaluate(async () => {
    const copying = app.autosave.now()
    for (const entry of ['l', '0,0', '7,7', '']) app.submit(entry)
    await copying
    const [{ id }] = (await api.autosaveList?.()) ?? []
    const copy = new TextDecoder().decode(await api.autosaveRead?.(id))
    return [copy.match(/^LINE\r?$/gm)?.length, await app.autosave.now()]
  })
  expect(copied).toEqual([1, 1])
})

test('closing the window settles each of three changed drawings, and Cancel keeps them all', async () => {
  const quillmere = await openQuillmere()
  const { page, host, folder } = quillmere
  await open(quillmere, 'a.dxf', 'b.dxf', 'c.dxf')
  for (let count = 0; count < 3; count++) {
    await drawLine(page)
    await press(page, 'Control', 'Tab')
  }
  const close = () => page.close({ runBeforeUnload: true })
  const asked = (name: string) =>
    expect.poll(() => question(page)).toBe(`Save changes to ${name}.dxf?`)

  await page.mouse.click(300, 300)
  await close()
  await asked('a')
  await close()
  await answer(page, 'Save')
  await asked('b')
  await page.keyboard.press('Escape')
  await expect.poll(() => question(page)).toBeNull()
  expect(await tabs(page)).toEqual(['a.dxf 2', '[b.dxf 2 unsaved]', 'c.dxf 2 unsaved'])

  await close()
  await asked('b')
  await answer(page, "Don't save")
  await asked('c')
  await answer(page, 'Save')
  await host.ended
  const lines = await Promise.all(
    ['a', 'b', 'c'].map(async (name) => {
      const text = await readFile(join(folder, `${name}.dxf`), 'utf8')
      return text.match(/^LINE$/gm)?.length
    }),
  )
  expect(lines).toEqual([2, 1, 2])
})

test('after a crash the changes are there again, and are not lost by undoing', async () => {
  const userData = await mkdtemp(join(tmpdir(), 'quillmere-crash-'))
  onTestFinished(() => rm(userData, { recursive: true, force: true, maxRetries: 5 }))
  const first = await openQuillmere({ userData, ownBrowser: true })
  await open(first, 'plan.dxf')
  await drawLine(first.page)
  await first.page.evaluate(() => app.markupPanel.useRound(app.active, 'Rev.07'))
  expect(await first.page.evaluate(() => app.autosave.now())).toBe(1)
  first.page.browser().process()?.kill('SIGKILL')
  await first.host.ended

  const plan = join(first.folder, 'plan.dxf')
  await writeFile(plan, drawing(0, 10, 20))
  const { page, dialogs } = await openQuillmere({ userData })
  await expect.poll(() => question(page)).toContain('The file itself was last saved')
  await answer(page, 'Recover')
  await expect.poll(() => tabs(page)).toEqual(['[plan (recovered).dxf 2 unsaved]'])
  const rounds = () => page.$$eval('input', (fields) => fields.map(({ value }) => value))
  expect(await rounds()).toContain('Rev.07')
  await drawLine(page)
  await press(page, 'Control', 'Z')
  expect(await tabs(page)).toEqual(['[plan (recovered).dxf 2 unsaved]'])

  dialogs.answerNext(plan)
  await press(page, 'Control', 'S')
  await expect.poll(() => tabs(page)).toEqual(['[plan.dxf 2]'])
  expect(dialogs.shown.at(-1)?.options).toMatchObject({ path: plan })
  await expect.poll(() => page.evaluate(() => api.autosaveList?.())).toEqual([])
  // Another program had written the file since, and the next backup must not take the place of that.
  expect((await readdir(first.folder)).join()).toContain('plan.dxf (previous')
})

test('recovered drawings find their references and stay in their rounds, also after another crash', async () => {
  const userData = await mkdtemp(join(tmpdir(), 'quillmere-crash-'))
  onTestFinished(() => rm(userData, { recursive: true, force: true, maxRetries: 5 }))
  const first = await openQuillmere({ userData, ownBrowser: true })
  const doc = newDocument()
  for (const name of ['door', 'gone']) {
    addBlock(doc, name).xref = { path: `parts\\${name}.dxf`, status: 'pending' }
    addEntity(doc, makeInsert(name, { x: 0, y: 0 }))
  }
  const at = (name: string) => join(first.folder, name)
  await mkdir(at('parts'))
  await writeFile(at('parts/door.dxf'), drawing(0))
  await writeFile(at('plan.dxf'), writeDxf(doc))
  await drawLine(first.page)
  await first.page.evaluate(() => app.markupPanel.useRound(app.active, 'Rev.07'))
  await open(first, 'plan.dxf')
  await answer(first.page, 'OK')
  await drawLine(first.page)
  expect(await first.page.evaluate(() => app.autosave.now())).toBe(2)
  first.page.browser().process()?.kill('SIGKILL')
  await first.host.ended

  const recover = async (options: Parameters<typeof openQuillmere>[0]) => {
    const next = await openQuillmere({ userData, ...options })
    await expect.poll(() => question(next.page)).toContain('These drawings had unsaved changes')
    await answer(next.page, 'Recover')
    await expect.poll(() => question(next.page)).toContain('1 external reference not found')
    return next
  }
  const second = await recover({ ownBrowser: true })
  expect(await second.page.evaluate(() => app.autosave.now())).toBe(1)
  second.page.browser().process()?.kill('SIGKILL')
  await second.host.ended

  const { page, dialogs } = await recover({})
  await answer(page, 'OK')
  const recovered = ['plan (recovered).dxf 3 unsaved', '[Untitled (recovered).dxf 1 unsaved]']
  await expect.poll(() => tabs(page)).toEqual(recovered)
  await expect.poll(() => page.evaluate(() => app.markupPanel.round())).toBe('Rev.07')
  await press(page, 'Control', 'Tab')
  const door = () => page.evaluate(() => app.doc.blocks.get('door')?.xref?.resolved)
  expect(await door()).toBe(at('parts/door.dxf'))
  await writeFile(at('parts/door.dxf'), drawing(0, 10))
  dialogs.answerNext(at('plan.svg'))
  await page.evaluate(() => void app.commands.run('exportsvg'))
  await expect.poll(() => question(page)).toContain('door.dxf has changed since')
  await answer(page, 'OK')

  dialogs.answerNext(at('parts/plan.dxf'))
  await press(page, 'Control', 'S')
  await expect.poll(() => page.evaluate(() => app.file.path)).toBe(at('parts/plan.dxf'))
})

test('who leaves the window, as for a logout, or merely rests leaves copies of what is unsaved', async () => {
  const quillmere = await openQuillmere()
  const { page } = quillmere
  await open(quillmere, 'a.dxf')
  await drawLine(page)
  const copies = () => page.evaluate(async () => (await api.autosaveList?.())?.length)
  expect(await copies()).toBe(0)
  await page.evaluate(() => void dispatchEvent(new Event('blur')))
  await expect.poll(copies).toBe(1)
  // Removed while one copy is written and another waits for that.
  await page.evaluate(async () => {
    for (const entry of ['l', '0,0', '7,7', '']) app.submit(entry)
    const copying = [app.autosave.keepCopies(), app.autosave.keepCopies()]
    await app.autosave.discard(app.active)
    await Promise.all(copying)
  })
  expect(await copies()).toBe(0)
  await drawLine(page)
  await page.evaluate(() => {
    handMoves = false
  })
  await expect.poll(copies).toBe(1)
})

test('a program that is told to end keeps copies before anybody answers its question', async () => {
  const quillmere = await openQuillmere()
  const { page, host, dialogs } = quillmere
  await open(quillmere, 'a.dxf', 'b.dxf')
  await drawLine(page)
  await press(page, 'Control', 'Tab')
  await drawLine(page)
  // A save that stands at its dialog is no save yet.
  dialogs.answerNext(new Promise(() => {}))
  await page.evaluate(() => {
    app.cycleTab(1)
    void app.saveAs('dxf')
  })
  await expect.poll(() => dialogs.shown.length).toBe(2)
  await host.quit()
  const copies = () => page.evaluate(async () => (await api.autosaveList?.())?.map((c) => c.name))
  await expect.poll(async () => (await copies())?.sort()).toEqual(['a.dxf', 'b.dxf'])
  expect(await question(page)).toContain('Save changes to')
})

/** Closes the drawing in front, just changed, in a window that is no longer drawn: nothing may wait for that to let go. */
async function closeForGood(page: Page) {
  const devtools = await page.createCDPSession()
  const { windowId } = await devtools.send('Browser.getWindowForTarget')
  const show = async (isShown: boolean) => {
    const windowState = isShown ? 'normal' : 'minimized'
    await page.emulateFocusedPage(isShown)
    await devtools.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    await expect.poll(() => page.evaluate(() => document.hidden)).toBe(!isShown)
  }
  onTestFinished(() => show(true))
  await show(false)
  await page.evaluate(async () => {
    globalThis.closedDrawing = new WeakRef(app.fileDoc)
    for (const entry of ['l', '0,0', '7,7', '']) app.submit(entry)
    app.session.markSaved()
    await app.closeTab()
  })
  const isHeld = async () => {
    await devtools.send('HeapProfiler.collectGarbage')
    return page.evaluate(() => globalThis.closedDrawing.deref() !== undefined)
  }
  await expect
    .poll(isHeld)
    .toBe(false)
    .catch(async (cause) => {
      const holders = await holdersOf(devtools, 'closedDrawing')
      throw new Error(`The closed drawing is held by\n${holders}`, { cause })
    })
}

test('a closed drawing leaves the memory, though Find has searched it', async () => {
  const { page } = shared()
  await open(shared(), 'closed.dxf')
  await press(page, 'Control', 'F')
  await page.keyboard.type('a')
  await press(page, 'Escape')
  await closeForGood(page)
})

test('neither its sheet, nor a text written in it, nor a hint about it keeps a closed drawing', async () => {
  const { page, folder } = await shared().renew()
  const doc = newDocument()
  // Millimetres, where metres are meant.
  doc.units = 4
  addEntity(doc, makeLine({ x: 500_000, y: 5_400_000 }, { x: 500_100, y: 5_400_050 }))
  doc.layouts = [newLayout('Sheet', 1)]
  await writeFile(join(folder, 'survey.dxf'), writeDxf(doc))
  await open(shared(), 'survey.dxf')
  expect(await page.$eval('#units-hint', (hint) => hint.textContent)).toContain('metres')
  for (const space of ['Sheet', 'Model']) {
    await page.locator(`#spacebar ::-p-text(${space})`).click()
    await expect.poll(() => page.evaluate(() => app.vp.isDrawn)).toBe(true)
  }
  await enter(page, 'mtext', '500000,5400000', '500090,5400030')
  await page.keyboard.type('Fire')
  await press(page, 'Control', 'Enter')
  await closeForGood(page)
})

test('the current layer is that of the file, and goes back as the window has it', async () => {
  const quillmere = await shared().renew()
  const { page, folder, dialogs } = quillmere
  const path = join(folder, 'layers.dxf')
  const layers = ['0', 'WALLS', 'DOORS'].map(
    (name) => `0\nLAYER\n2\n${name}\n70\n0\n62\n7\n6\nCONTINUOUS\n`,
  )
  await writeFile(
    path,
    `0\nSECTION\n2\nHEADER\n9\n$CLAYER\n8\nWALLS\n0\nENDSEC\n0\nSECTION\n2\nTABLES\n0\nTABLE\n2\nLAYER\n${layers.join('')}0\nENDTAB\n0\nENDSEC\n0\nSECTION\n2\nENTITIES\n0\nLINE\n8\n0\n10\n0\n20\n0\n11\n5\n21\n5\n0\nENDSEC\n0\nEOF\n`,
  )
  dialogs.answerNext([path])
  await page.evaluate(() => app.open())
  expect(await page.evaluate(() => app.state.layer)).toBe('WALLS')
  await page.evaluate(() => {
    app.state.layer = 'DOORS'
    return app.save()
  })
  expect(await readFile(path, 'utf8')).toContain('$CLAYER\r\n8\r\nDOORS')
})
