/*
 * Loads pattern files through the Format menu of the real window and reads back the list in the
 * toolbar, the stored setting and the dialog that removes patterns. Each load writes the file and
 * queues the answer to the file dialog before the menu opens it. Both tests share one window that
 * is renewed only once, before the first, so what one leaves behind the other would find.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

/**
 * Gives the chosen pattern, the number of all options, and the names in the group of loaded ones.
 */
const offered = () =>
  hand.page.$eval('#tools [title="Hatch pattern"]', (list) => {
    const { value, options } = list as HTMLSelectElement
    const group = list.querySelector('optgroup')
    const loaded = [...(group?.children ?? [])].map(({ textContent }) => textContent)
    return [value, options.length, loaded.join()]
  })

async function load(text: string): Promise<void> {
  const path = join(quillmere().folder, 'bricks.pat')
  await writeFile(path, text)
  quillmere().dialogs.answerNext([path])
  await hand.page.click('#menubar ::-p-text(Format)')
  await hand.page.click('#menubar ::-p-text(Load patterns)')
}

test('patterns come from a file, stay for the next run, and go again', async () => {
  await load('*BRICK, Brick wall\n0, 0,0, 0,5\n*ansi31, Own\n45, 0,0, 0,9\n')
  await expect.poll(() => hand.toast()).toBe('2 patterns loaded: BRICK, ANSI31.')
  expect(await offered()).toEqual(['ANSI31', 8, 'BRICK,ANSI31'])
  await hand.page.select('#tools [title="Hatch pattern"]', 'BRICK')
  // The reload below must not come before the setting holds both patterns.
  await expect
    .poll(() => hand.page.evaluate(() => api.settingsGet('hatch.patterns')))
    .toHaveLength(2)

  await hand.page.reload()
  // The patterns outlast the reload, but the choice of BRICK does not.
  await expect.poll(offered).toEqual(['ANSI31', 8, 'BRICK,ANSI31'])
  await hand.page.select('#tools [title="Hatch pattern"]', 'BRICK')
  await hand.page.click('#menubar ::-p-text(Format)')
  await hand.page.click('#menubar ::-p-text(Hatch patterns…)')
  await hand.page.focus('#dlg [aria-label="Remove BRICK"]')
  await hand.press('Enter')
  // Removing the chosen pattern falls back to ANSI31 and leaves 8 - 1 = 7 options.
  expect(await offered()).toEqual(['ANSI31', 7, 'ANSI31'])
  // Nothing is focused anew: after a removal the focus is already on the next button, and at last
  // on one that closes the dialog.
  await hand.press('Enter')
  expect(await hand.page.$eval('#dlg .patterns', ({ textContent }) => textContent)).toMatch(
    /^No pat/,
  )
  await hand.press('Enter')
  expect(await hand.page.$('#dlg[open]')).toBeNull()
})

test('what a file holds beside patterns is told', async () => {
  await load('*GOOD\n0, 0,0, 0,5\n0, 0,0, 0,0\nwords\n')
  await hand.page.waitForSelector('#dlg[open]')
  const text = await hand.page.$eval('#dlg .body', ({ textContent }) => textContent)
  expect(text).toContain('1 pattern loaded: GOOD.')
  expect(text).toContain('bricks.pat, line 3: Line spacing (delta-y) is zero.')
  await hand.press('Enter')
})
