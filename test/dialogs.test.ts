import { beforeAll, expect, test } from 'vitest'
import type * as Kit from '../renderer/dialogs/kit.ts'
import type { QuickShell } from './harness/quickShell.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

declare global {
  var kit: typeof Kit
  /** What the dialogs of a test answered, by name. */
  var answers: Record<string, unknown>
}

const quillmere = sharedQuillmere()
beforeAll(() => quillmere().addModule('renderer/dialogs/kit.ts', 'kit'))

/** Opens dialogs in the page without waiting for them; their answers land in `answers`. */
async function show(open: () => Record<string, Promise<unknown>>) {
  await quillmere().page.evaluate(`answers = {};
    for (const [name, answer] of Object.entries((${open})()))
      answer.then((value) => { answers[name] = value });
    undefined`)
}
const answered = () => quillmere().page.evaluate('answers')
const title = () =>
  quillmere().page.$eval('#dlg', (dialog) => dialog.querySelector('h2')?.textContent)
const press = async (label: string) => quillmere().page.locator(`#dlg ::-p-text(${label})`).click()

test('a question answers its button, or null for Escape and Cancel', async () => {
  const { page } = quillmere()
  const ask = () => show(() => ({ answer: kit.confirmDialog('Save?', 'Unsaved', 'Save', 'Drop') }))
  await ask()
  await press('Drop')
  expect(await answered()).toEqual({ answer: 'no' })
  await ask()
  await page.keyboard.press('Enter')
  expect(await answered()).toEqual({ answer: 'yes' })
  for (const cancel of [() => press('Cancel'), () => page.keyboard.press('Escape')]) {
    await ask()
    await cancel()
    await expect.poll(answered).toEqual({ answer: null })
  }
})

test('the buttons of a long dialog are in reach in a small window', async () => {
  const { page } = quillmere()
  const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }))
  await page.setViewport({ width: 800, height: 600 })
  await show(() => {
    const body = [kit.el('input'), kit.el('p', { text: 'Line\n'.repeat(50) })]
    return { answer: kit.modal('Long', body, [{ label: 'Yes', value: true, primary: true }]) }
  })
  const bottom = await page.$eval(
    '#dlg .primary',
    (button) => button.getBoundingClientRect().bottom,
  )
  expect(bottom).toBeLessThan(600)
  await press('Yes')
  await page.setViewport(size)
})

test('a prompt gives the text as typed', async () => {
  const { page } = quillmere()
  await show(() => ({ name: kit.promptDialog('Name', 'old') }))
  await page.keyboard.press('End')
  // A click beside the field doesn't take the keyboard from it.
  await page.mouse.click(5, 5)
  await page.keyboard.type(' and')
  await page.click('#dlg h2')
  await page.keyboard.type(' new ')
  await page.keyboard.press('Enter')
  expect(await answered()).toEqual({ name: 'old and new ' })
})

test('a click on a label types into its field, or goes on where that one is off', async () => {
  const { page } = quillmere()
  await show(() => ({
    answer: kit.modal('Fields', [
      kit.labelled('One', kit.el('input', { value: 'a' })),
      kit.labelled('Two', kit.el('input')),
      kit.labelled('Off', kit.el('input', { disabled: true })),
    ]),
  }))
  await press('Two')
  await page.keyboard.type('b')
  await press('Off')
  await page.keyboard.type('c')
  expect(await page.$$eval('#dlg input', (all) => all.map(({ value }) => value))).toEqual([
    'a',
    'bc',
    '',
  ])
  await page.keyboard.press('Escape')
})

test.each(['', '0', '-2'])('the text height "%s" counts as the one offered', async (height) => {
  const { page } = quillmere()
  await show(() => ({ answer: kit.textDialog({ title: 'Text', value: 'a', height: 2.5 }) }))
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await page.keyboard.type('b')
  await page.$eval(
    '#dlg input',
    (field, typed) => void Object.assign(field, { value: typed }),
    height,
  )
  await press('OK')
  expect(await answered()).toEqual({ answer: { text: 'a\nb', height: 2.5 } })
})

test('a number may have a decimal comma, and goes up and down with the arrow keys', async () => {
  const { page } = quillmere()
  await show(() => ({ answer: kit.textDialog({ title: 'Text', value: 'a', height: 2.5 }) }))
  await page.keyboard.press('Tab')
  await page.keyboard.type('200,5')
  for (const key of ['ArrowUp', 'ArrowUp', 'ArrowDown', 'Enter'] as const) {
    await page.keyboard.press(key)
  }
  expect(await answered()).toEqual({ answer: { text: 'a', height: 201.5 } })
})

test('dialogs asked for together are each answered once, with what was typed kept', async () => {
  const { page } = quillmere()
  await show(() => ({ first: kit.promptDialog('First'), second: kit.message('Second', 'text') }))
  expect(await title()).toBe('Second')
  await page.keyboard.press('Escape')
  await expect.poll(title).toBe('First')
  await page.keyboard.type('kept')
  await page.evaluate(() => {
    void kit.message('Third', 'text').then((value) => Object.assign(answers, { third: value }))
  })
  await press('OK')
  expect(await title()).toBe('First')
  await page.keyboard.press('Enter')
  expect(await answered()).toEqual({ first: 'kept', second: null, third: true })
})

test('a dialog opened on the answer of another stays open', async () => {
  await show(() => ({ last: kit.message('One', '').then(() => kit.message('Two', '')) }))
  await press('OK')
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect([await title(), await answered()]).toEqual(['Two', {}])
  await press('OK')
  expect(await answered()).toEqual({ last: true })
})

test('a report is copied as it stands', async () => {
  const { page, host } = quillmere()
  await show(() => ({ list: kit.listDialog('LINE  1\n  <b>layer</b>') }))
  await press('Copy')
  await page.waitForFunction(
    () => document.getElementById('toast')?.textContent === 'Copied to the clipboard.',
  )
  const shell = host.services.shell as QuickShell
  shell.usesSystemClipboard = true
  expect(await shell.clipboard.readText()).toBe('LINE  1\n  <b>layer</b>')
  await press('Close')
})

test('a new message takes the place of progress', async () => {
  const { page } = quillmere()
  const shown = () => page.$eval('#toast', (area) => [area.textContent, area.className])
  await page.evaluate(() => {
    const progress = kit.progressToast('Reading…', () =>
      Object.assign(answers, { cancelled: true }),
    )
    progress.set(0.456)
    Object.assign(globalThis, { progress })
  })
  expect(await shown()).toEqual(['Reading… 46%Cancel', 'shown busy'])
  await page.click('#toast button')
  expect(await answered()).toMatchObject({ cancelled: true })
  const after = await page.evaluate(() => {
    kit.toast('Done.', 50)
    ;(globalThis as unknown as { progress: { set(done: number): void } }).progress.set(0.9)
    const area = document.getElementById('toast') as HTMLElement
    return [area.textContent, area.className]
  })
  expect(after).toEqual(['Done.', 'shown'])
  await expect.poll(shown).toEqual(['Done.', ''])
})

test('a menu at the pointer runs its item, or goes at a press elsewhere', async () => {
  const { page } = quillmere()
  const open = () =>
    page.evaluate(() => {
      answers = {}
      addEventListener(
        'contextmenu',
        (event) => {
          const run = () => Object.assign(answers, { ran: true })
          kit.popMenu(event, [['Rename', run]])
        },
        { once: true },
      )
    })
  await open()
  await page.mouse.click(300, 200, { button: 'right' })
  await page.locator('.pop-up ::-p-text(Rename)').click()
  expect([await answered(), await page.$('.pop-up')]).toEqual([{ ran: true }, null])
  await open()
  await page.mouse.click(300, 200, { button: 'right' })
  await page.waitForSelector('.pop-up')
  // The menu heeds presses from the turn after it opened.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
  await page.mouse.click(100, 400)
  expect([await answered(), await page.$('.pop-up')]).toEqual([{}, null])
})

test('Enter takes the first of several equal buttons, not the help', async () => {
  const { page } = quillmere()
  await page.keyboard.type('layout')
  await page.keyboard.press('Enter')
  await page.waitForSelector('#dlg[open]')
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('New')
  await page.keyboard.press('Escape')
})

test.each(['beside it', 'h2', 'pre'])(
  'Enter and Escape still answer a message after a click: %s',
  async (place) => {
    const { page } = quillmere()
    await page.keyboard.type('l')
    await page.keyboard.press('Enter')
    await page.keyboard.press('Escape')
    const keys = { Enter: true, Escape: null }
    for (const [key, answer] of Object.entries(keys)) {
      await show(() => ({
        answer: kit.message('Done', 'Skipped:', kit.el('pre', { tabindex: 0, text: 'a' })),
      }))
      if (place === 'beside it') await page.mouse.click(5, 5)
      else await page.click(`#dlg ${place}`)
      await page.keyboard.press(key as 'Enter')
      await expect.poll(answered).toEqual({ answer })
      // Enter was no wish to repeat the last command.
      expect(await page.evaluate(() => app.toolId)).toBe('select')
    }
  },
)

test('a choice offers the current value even when no option has it', async () => {
  const control = await quillmere().page.evaluate(() => {
    const { value, options } = kit.select(kit.LW_CHOICES, 0.3, () => {})
    return [value, options.length, options[options.length - 1].label]
  })
  expect(control).toEqual(['0.3', 12, '0.3'])
})
