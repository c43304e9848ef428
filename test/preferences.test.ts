import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

async function open(): Promise<void> {
  await hand.page.click('#menubar ::-p-text(Edit)')
  await hand.page.click('#menubar ::-p-text(Preferences…)')
  await hand.page.waitForSelector('#dlg[open]')
}
const press = (label: string) =>
  hand.page.locator(`#dlg ::-p-aria([name="${label}"][role="button"])`).click()
const stored = (key: 'view.zoomFactor' | 'dwg.allowSave') =>
  hand.page.evaluate((key) => api.settingsGet(key), key)

test('a refused zoom speed is told and keeps nothing else from being saved', async () => {
  await open()
  await hand.page.keyboard.type('200')
  await hand.page.keyboard.press('Tab')
  await hand.page.keyboard.press('Space')
  await press('Save')
  await expect.poll(() => stored('dwg.allowSave')).toBe(true)
  await expect.poll(() => hand.toast()).toMatch(/^ZOOMFACTOR not changed/)
  expect(await hand.page.evaluate(() => app.vp.settings.zoomFactor)).toBe(60)

  await open()
  await hand.page.keyboard.type('35')
  await hand.press('Enter')
  await expect.poll(() => stored('view.zoomFactor')).toBe(35)
  await expect.poll(() => hand.toast()).toBe('Preferences saved')
})

test('a program that is no converter is refused, and Cancel changes nothing', async () => {
  await open()
  quillmere().dialogs.answerNext(['/programs/other.exe'])
  await press('Browse…')
  await expect.poll(() => hand.toast()).toMatch(/^Not used: choose the program named/)
  await hand.press('Escape')
  expect(await hand.page.$('#dlg[open]')).toBeNull()
})
