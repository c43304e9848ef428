/*
 * Plays a user of the help window: searching and going back, F1 on controls and dialogs, links
 * that ring a control, and the offer of a first tour. The tests share one browser window, which is
 * renewed before each of them, because open dialogs, settings and the side panel's mode would
 * otherwise carry over. Most steps send real keys and clicks and then read the page; commands and
 * the targets of links are given directly through the page's globals.
 */
import { beforeEach, expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

beforeEach(async () => {
  await quillmere().page.setViewport({ width: 1024, height: 700 })
  await quillmere().renew()
  // Renewing lifts the fixed size, so it has to be set again for the test to run at 1024 by 700.
  await quillmere().page.setViewport({ width: 1024, height: 700 })
})

const openGuide = () => hand.page.evaluate(() => app.commands.run('help'))
const heading = () => hand.page.$eval('#help-window h1', (title) => title.textContent)
const isOpen = () => hand.page.$eval('#help-window', (help) => help.checkVisibility())
const focused = () => hand.page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
const press = (name: string) =>
  hand.page.locator(`#help-window ::-p-aria([name="${name}"][role="button"])`).click()

test('a search leads to a page, Back and Forward along the way, Escape out again', async () => {
  const { page } = hand
  // The focus starts here so that the end of the test can tell that closing the help gives it
  // back.
  await page.focus('#cmd')
  await openGuide()
  expect(await heading()).toBe('Quillmere help')
  await page.keyboard.type('quick select')
  await page.keyboard.press('ArrowDown')
  // Down goes from the field into the results, and Up from the first of them returns to the field.
  await page.keyboard.press('ArrowUp')
  expect(await focused()).toBe('Search help')
  await page.keyboard.press('Enter')
  const found = await heading()
  expect(found).toMatch(/select/i)
  // Contents adds a step to the history, so Back has the found page to return to and Forward the
  // contents.
  await press('Contents')
  await press('Back')
  expect(await heading()).toBe(found)
  await press('Forward')
  expect(await heading()).toBe('Quillmere help')
  // Nothing typed here reaches the drawing, but a shortcut that a page names works at once.
  await page.keyboard.type('l')
  expect(await page.evaluate(() => app.toolId)).toBe('select')
  await page.keyboard.press('F8')
  expect(await page.evaluate(() => app.vp.settings.ortho)).toBe(true)
  await page.focus('#help-window input')
  await page.keyboard.type('zzz')
  expect(await page.$eval('.help-body', (body) => body.textContent)).toBe('No topics match “zzz”.')
  // The first Escape only gives up the search and shows the contents; it takes a second to close
  // the window.
  await page.keyboard.press('Escape')
  expect(await heading()).toBe('Quillmere help')
  await page.keyboard.press('Escape')
  expect(await isOpen()).toBe(false)
  expect(await focused()).toBe('Command line')
})

test('F1 explains what is under the pointer, and a dialog without closing it', async () => {
  const { page } = hand
  // The pointer is over the icon, not the button, so the topic must be found from an element
  // around it.
  await page.hover('#tools [data-tool="line"] svg')
  await page.keyboard.press('F1')
  const article = () => page.$eval('#help-window article', (shown) => shown.textContent)
  const aboutLines = await article()
  await page.keyboard.press('Escape')
  await page.hover('#qat [data-cmd="line"] svg')
  await page.keyboard.press('F1')
  // The tool's button and the command's button lead to the same page.
  expect(await article()).toBe(aboutLines)
  await page.keyboard.press('Escape')

  // With `void` nothing is returned to wait for, as the command may last as long as its dialog is
  // open.
  await page.evaluate(() => void app.commands.run('purge'))
  await page.keyboard.press('F1')
  expect(await article()).not.toBe(aboutLines)
  // The help has moved into the dialog, and the Escape that follows closes the help alone.
  expect(await page.$('#dlg #help-window')).not.toBeNull()
  await page.keyboard.press('Escape')
  expect(await isOpen()).toBe(false)
  expect(await page.$('#dlg[open]')).not.toBeNull()
  await page.click('#dlg .help-button')
  expect(await isOpen()).toBe(true)
  // One Escape for the help, the next for the dialog.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  expect(await page.$('#dlg[open]')).toBeNull()
})

test('a question over a dialog takes the help along, and so does the drawing afterwards', async () => {
  const { page } = hand
  await page.evaluate(() => void app.commands.run('purge'))
  await page.keyboard.press('F1')
  await page.evaluate(() => void app.commands.run('about'))
  await page.waitForSelector('#dlg #help-window')
  // This answers the question on top, after which Purge is back with the help still inside.
  await page.click('#dlg .buttons .primary')
  await page.waitForSelector('#dlg #help-window')
  expect(await page.$eval('#dlg h2', (title) => title.textContent)).toBe('Purge')
  // The reader finds the place again.
  await page.$eval('.help-body', (body) => body.scrollTo(0, 40))
  const place = () => page.$eval('.help-body', (body) => body.scrollTop)
  const before = await place()
  // At 0 the comparison below would prove nothing, since an element moved within the document
  // ordinarily starts again at the top.
  expect(before).toBeGreaterThan(0)
  await page.click('#dlg .buttons button:last-child')
  await page.waitForSelector('body > #help-window')
  expect(await isOpen()).toBe(true)
  expect(await place()).toBe(before)
})

test('a link shows where a control is, or what hides it', async () => {
  const { page } = hand
  // The ring begins 4 pixels above its control. With no decimals asked for, it may be off by less
  // than half a pixel: for a control at 100, between 95.5 and 96.5.
  const ringed = async (selector: string) => {
    const [ring, control] = [await page.waitForSelector('.help-ring'), await page.$(selector)]
    expect((await ring?.boundingBox())?.y).toBeCloseTo(
      ((await control?.boundingBox())?.y ?? 0) - 4,
      0,
    )
  }
  // Puts a link of its own into the shown page, so that no topic has to have one for this target.
  // The function runs in the page and sees nothing of the test, hence the target as an argument.
  const showMe = (target: string) =>
    page.evaluate((target) => {
      const link = Object.assign(document.createElement('a'), { href: '#' })
      link.dataset.showme = target
      document.querySelector('.help-body')?.append(link)
      link.click()
    }, target)
  await openGuide()
  await showMe('measure')
  await ringed('#tools [data-tool="measure"]')
  expect(await page.$eval('.help-popover', (box) => box.textContent)).toBe('Here: Measure')
  await page.keyboard.press('Escape')
  expect(await page.$('.help-ring')).toBeNull()
  expect(await page.$eval('.help-body', (body) => body.checkVisibility())).toBe(true)

  // Ray has no button at first, so the head of its group stands for it.
  await showMe('tool:ray')
  await ringed('#tools [data-head="draw"]')
  // The press still does what it is meant for.
  await page.click('#tools [data-tool="line"]')
  expect(await page.$('.help-ring')).toBeNull()
  expect(await page.evaluate(() => app.toolId)).toBe('line')

  // The help leaves free what lies beneath it, until it is asked back.
  await showMe('el:z-fit')
  await ringed('#z-fit')
  const zoom = () => page.evaluate(() => app.vp.view.zoom)
  const before = await zoom()
  await page.mouse.wheel({ deltaY: 500 })
  await page.click('#z-fit')
  expect(await page.$('.help-ring')).toBeNull()
  await expect.poll(zoom).toBe(before)
  await page.click('.help-tab')

  // The same button is sought in both modes; what gets the ring is the control that would bring it
  // into view.
  for (const [mode, opener] of [
    ['collapsed', '#side [data-section="layers"]'],
    ['hidden', '#menubar [data-menu="View"]'],
  ] as const) {
    // The mode is set while the help is open, so the link has to go by the state at the click.
    await page.evaluate((mode) => app.sidePanel.setSideMode(mode), mode)
    await showMe('el:layer-add')
    await ringed(opener)
    await page.keyboard.press('Escape')
  }

  // This target is answered with a notice.
  await showMe('el:vpscale')
  await page.waitForSelector('.help-notice')
  await page.keyboard.press('Escape')
})

test('the first tour is offered until it is answered', async () => {
  const { page } = hand
  const welcome = () =>
    page.evaluate(async () => {
      // A reload drops the globals of the page, so this is set again at each call.
      Object.assign(window, { __kelvaneHelpWelcome: true })
      app.help.welcome()
      // The end of the start offers it, too.
      app.help.welcome()
      // The answer isn't used; waiting for it gives the calls above time to act before the page is
      // looked at.
      await api.settingsGet('help.welcomeShown')
    })
  await welcome()
  await page.locator('.help-welcome ::-p-text(Not now)').click()
  // One click is enough, so the two calls made only one offer.
  expect(await page.$('.help-welcome')).toBeNull()
  // The answer is stored some time after the click, and the reload must find it there. Renewing
  // instead would reset the setting.
  await expect.poll(() => page.evaluate(() => api.settingsGet('help.welcomeShown'))).toBe(true)
  await page.reload()
  await welcome()
  expect(await page.$('.help-welcome')).toBeNull()
})
