import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const shared = sharedQuillmere()

/** The picture of the README is a screenshot of this test. */
test('a drafter draws, saves, opens, copies and measures a floor plan on five layers', async () => {
  const quillmere = shared()
  const { page, dialogs, folder, screenshot } = quillmere
  const hand = new Drafter(() => quillmere)
  await page.setViewport({ width: 1280, height: 800 })

  const control = async (key: 's' | 'o' | 'w' | 'a' | 'c' | 'n' | 'v') => {
    await page.keyboard.down('Control')
    await page.keyboard.press(key)
    await page.keyboard.up('Control')
  }
  const newLayer = async (name: string, colour: string) => {
    await page.click('#layers [title="New layer"]')
    await hand.type(name)
    await page.click(`#layers [data-layer="${name}"] .swatch`)
    await page.locator(`.pop-up ::-p-text(${colour})`).click()
  }
  /** What is drawn, and how many objects of which colour each layer has. */
  const drawing = async () => ({
    objects: await hand.objects(),
    layers: await page.evaluate(() =>
      [...app.fileDoc.layers.values()].map(({ name, color }) => {
        const on = app.doc.entities.filter(({ layer }) => layer === name)
        return `${name} ${color}: ${on.length}`
      }),
    ),
  })

  // In millimetres on paper at 1:50. The outline and its inner face, partitions and windows.
  await newLayer('Walls', '7 White/Black')
  await hand.type('rec', '0,0', '240,160', 'ze', 'o', '6')
  await hand.click([0, 80], [20, 80])
  await hand.press('Escape')
  for (const [from, to] of [
    ['140,6', '143,28'],
    ['140,46', '143,100'],
    ['140,118', '143,154'],
    ['143,80', '160,83'],
    ['178,80', '234,83'],
    ['30,154', '100,160'],
    ['170,154', '210,160'],
    ['0,50', '6,90'],
    ['234,20', '240,50'],
  ]) {
    await hand.type('rec', from, to)
  }
  for (const [from, to] of [
    ['30,157', '100,157'],
    ['170,157', '210,157'],
    ['3,50', '3,90'],
    ['237,20', '237,50'],
    ['80,0', '80,6'],
    ['100,0', '100,6'],
  ]) {
    await hand.type('l', from, to, '')
  }
  // The entrance is cut out of both faces.
  await hand.type('tr')
  await hand.click([90, 0], [90, 6])
  await hand.press('Escape')

  await newLayer('Doors', '4 Cyan')
  for (const [hinge, leaf, swing, jamb] of [
    ['80,6', '80,26', '94.142,20.142', '100,6'],
    ['140,28', '122,28', '127.272,40.728', '140,46'],
    ['143,118', '161,118', '155.728,105.272', '143,100'],
    ['178,80', '178,62', '165.272,67.272', '160,80'],
  ]) {
    await hand.type('l', hinge, leaf, '', 'a', leaf, swing, jamb)
  }
  await hand.press('Escape')

  await newLayer('Masonry', '8 Grey')
  await hand.type('h')
  await hand.click([15, 157], [135, 157], [230, 157], [200, 3], [40, 3])
  await hand.click([141.5, 15], [141.5, 60], [141.5, 140], [150, 81.5], [200, 81.5])
  await hand.press('Escape')

  await newLayer('Rooms', '2 Yellow')
  await hand.type('t')
  for (const [place, name] of [
    ['50,78', 'LIVING ROOM'],
    ['176,120', 'BEDROOM'],
    ['176,36', 'KITCHEN'],
    ['168,-18', 'GROUND FLOOR 1:50'],
  ]) {
    await hand.type(place)
    await page.keyboard.type(name)
    await page.keyboard.press('Tab')
    await page.keyboard.type('6')
    await page.locator('#dlg ::-p-text(OK)').click()
  }
  await hand.press('Escape')

  // The paper's millimetres are measured at the scale of the plan.
  await newLayer('Dimensions', '3 Green')
  const press = (label: string) => page.locator(`#dlg ::-p-text(${label})`).click()
  const fill = async (label: string, value: string) => {
    await page.locator(`#dlg label ::-p-text(${label})`).click()
    await page.keyboard.press('End')
    await page.keyboard.press('Backspace')
    await page.keyboard.type(value)
  }
  await hand.type('d')
  await press('New…')
  await hand.type('Plan 50')
  await fill('Overall scale', '1.6')
  await fill('Linear scale factor', '50')
  await press('OK')
  await press('Set current')
  await press('Close')
  const corners = ['30,160', '100,160', '170,160', '210,160', '240,160']
  await hand.type('dli', '0,160', corners[0], '15,172', 'dco', ...corners.slice(1), '')
  await hand.type('dli', '0,160', '240,160', '120,182', 'dli', '0,0', '0,160', '-12,80')
  await hand.type('mld', '237,40', '222,54')
  await page.keyboard.type('Double glazing')
  await page.keyboard.press('Tab')
  await page.keyboard.type('5')
  await press('OK')
  await hand.type('ze')

  const drawn = await drawing()
  expect(drawn.layers).toEqual([
    '0 7: 0',
    'Walls 7: 17',
    'Doors 4: 8',
    'Masonry 8: 10',
    'Rooms 2: 4',
    'Dimensions 3: 8',
  ])

  const path = join(folder, 'ground floor.dxf')
  dialogs.answerNext(path)
  await control('s')
  await expect.poll(() => page.evaluate(() => app.session.dirty)).toBe(false)
  expect(await readdir(folder)).toEqual(['ground floor.dxf'])
  await control('w')
  await expect.poll(() => page.evaluate(() => app.doc.entities.length)).toBe(0)
  dialogs.answerNext([path])
  await control('o')
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('ground floor.dxf')
  expect(await drawing()).toEqual(drawn)

  await control('a')
  await control('c')
  await hand.copied()
  await control('n')
  await hand.type('pasteorig')
  await expect.poll(drawing).toEqual(drawn)
  await page.locator('#tabbar ::-p-text(ground floor)').click()
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('ground floor.dxf')
  await hand.press('Escape')

  // The results need room in the corner.
  await hand.move(-15, -25)
  await page.mouse.wheel({ deltaY: 100 })
  await hand.type('di', '6,100', '140,100')
  const measured = await page.$eval('#measure-panel pre', ({ textContent }) => textContent)
  expect(measured).toContain('Distance = 134 mm')
  await hand.press('Escape')
  await hand.click([195, 122])
  await page.waitForSelector('#toast:not(.shown)')
  await page.evaluate(() => Promise.all(document.getAnimations().map(({ finished }) => finished)))
  await screenshot('floor-plan')
})
