import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const press = (label: string) =>
  hand.page.locator(`#dlg ::-p-aria([name="${label}"][role="button"])`).click()
const states = () =>
  hand.page.$$eval('#dlg .layer-states .row', (rows) =>
    rows.map((row) => row.textContent + (row.ariaSelected === 'true' ? ' selected' : '')),
  )
const heading = () => hand.page.$eval('#dlg[open] h2', ({ textContent }) => textContent)

beforeEach(async () => {
  await hand.draw()
  await hand.page.evaluate(() =>
    app.session.transact('Before', (tx) => {
      tx.layer('Walls', { frozen: true })
      tx.layer('Doors', {})
    }),
  )
  await hand.page.click('#layer-states')
  await press('New…')
  await hand.page.keyboard.type('Plan')
  await hand.page.keyboard.press('Tab')
  await hand.type('as printed')
  await expect.poll(states).toEqual(['Planas printed✓ selected'])
})

test('the keyboard alone restores a state, which never freezes the current layer', async () => {
  const { page } = hand
  await hand.press('Escape')
  await page.evaluate(() => {
    app.session.transact('Before', (tx) => {
      tx.layer('Walls', { frozen: false })
      tx.layer('Doors', { visible: false })
      tx.layer('New', {})
    })
    app.state.layer = 'Walls'
  })
  await page.keyboard.type('las')
  await hand.press('Enter')
  await expect.poll(states).toEqual(['Planas printed selected'])
  // The last box: layers that the state doesn't know go off.
  await page.focus('#dlg .layer-state-manager > label input')
  await page.keyboard.press('Space')
  await page.focus('#dlg .layer-states')
  await hand.press('Enter')
  expect(await hand.toast()).toBe(
    'Layer state Plan restored (2 layers changed). Layer Walls is current and was not frozen.',
  )
  expect(await hand.steps()).toEqual(['Save layer state Plan', 'Restore layer state Plan'])
  expect(await page.evaluate(() => app.doc.layers.get('New')?.visible)).toBe(false)
})

test('a name in use is given up only with a yes, and the boxes are kept however it ends', async () => {
  await press('New…')
  await hand.type('PLAN')
  expect(await heading()).toBe('Layer state exists')
  await hand.press('Escape')
  await expect.poll(states).toEqual(['Planas printed✓ selected'])
  await press('New…')
  await hand.type('Site')
  await press('Rename…')
  await hand.type('plan')
  expect(await hand.toast()).toBe('A layer state named "plan" already exists.')
  await press('Delete')
  await expect.poll(states).toEqual(['Planas printed✓ selected'])
  const boxes = await hand.page.$$('#dlg fieldset input')
  for (const box of boxes.slice(1)) await box.click()
  await hand.press('Escape')
  const mask = () => hand.page.evaluate(() => api.settingsGet('layerstates.restoreMask'))
  await expect.poll(mask).toBe(1 + 16 + 256 + 512)
})

test('states go out as a .las file and come back, and another file is refused', async () => {
  const { dialogs, folder } = quillmere()
  const path = join(folder, 'plan.las')
  dialogs.answerNext(path)
  await press('Export .las…')
  await expect.poll(() => readFile(path, 'utf8').catch(() => '')).toContain('as printed')
  await press('Delete')
  await expect.poll(states).toEqual([])
  dialogs.answerNext([path])
  await press('Import .las…')
  await expect.poll(states).toEqual(['Planas printed✓ selected'])
  expect(await hand.toast()).toBe('Imported: Plan')
  await writeFile(join(folder, 'other.las'), 'no layers')
  dialogs.answerNext([join(folder, 'other.las')])
  await press('Import .las…')
  await expect.poll(heading).toBe('Import layer states')
  await hand.press('Enter', 'Escape')
  expect(await hand.page.$('#dlg[open]')).toBeNull()
})
