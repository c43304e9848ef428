import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { KeyInput, Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const board = new Drafter(quillmere)

async function press(...keys: KeyInput[]): Promise<void> {
  const { keyboard } = board.page
  const held = keys.slice(0, -1)
  for (const key of held) await keyboard.down(key)
  await keyboard.press(keys.at(-1)!)
  for (const key of held.reverse()) await keyboard.up(key)
}

const isOpen = (page: Page) => page.evaluate(() => document.querySelector('.mtext-box') !== null)

/** A new drawing with one text, and a double click on it. */
async function openText(text: string, options: object = {}): Promise<void> {
  await board.draw()
  const { page } = board
  const at = await page.evaluate(
    (content, more) => {
      const text = entities.makeMText({ x: 0, y: 20 }, 2, content, { width: 30, ...more })
      app.session.transact('Before', (tx) => tx.add(text))
      const { left, top } = app.vp.canvas.getBoundingClientRect()
      const seen = app.vp.toScreen({ x: 2, y: 19 })
      return { x: seen.x + left, y: seen.y + top }
    },
    text,
    options,
  )
  await page.mouse.click(at.x, at.y, { count: 2 })
  expect(await isOpen(page)).toBe(true)
}

test('a text that is opened and left alone stays as it is', async () => {
  const texts = [
    '\\A1;Hello',
    '{\\fArial|b0|i0|c0|p34;One}\\N\\pi-3,l3,t3;\\~two^Jthree %%c \\S1#2;',
    'x\\U+2205 \\Kk\\k {\\C256;\\T1.1;wide}',
  ]
  for (const text of texts) {
    await openText(text)
    await board.click([60, 5])
    expect(await isOpen(board.page)).toBe(false)
    expect(await board.objects()).toEqual([`MTEXT 0,20 h2 ${text}`])
    expect(await board.steps()).toEqual([])
  }
})

/** Where there is ink in the text's part of the drawing, row by row and column by column. */
async function ink(): Promise<{ left: number; right: number; top: number; bottom: number }> {
  const { page } = board
  const clip = await page.evaluate(() => {
    const { left, top } = app.vp.canvas.getBoundingClientRect()
    const seen = app.vp.toScreen({ x: 0, y: 20 })
    return { x: Math.round(seen.x + left), y: Math.round(seen.y + top), width: 300, height: 130 }
  })
  await page.evaluate(async () => {
    await new Promise(requestAnimationFrame)
    await new Promise(requestAnimationFrame)
  })
  // By default the browser makes the window tiny for a moment, and the drawing moves.
  const captureBeyondViewport = false
  const picture = await page.screenshot({ clip, captureBeyondViewport, encoding: 'base64' })
  return page.evaluate(async (data) => {
    const bytes = Uint8Array.from(atob(data), (character) => character.charCodeAt(0))
    const bitmap = await createImageBitmap(new Blob([bytes], { type: 'image/png' }))
    const { width, height } = bitmap
    const context = new OffscreenCanvas(width, height).getContext('2d')!
    context.drawImage(bitmap, 0, 0)
    const pixels = context.getImageData(0, 0, width, height).data
    const bounds = { left: width, right: 0, top: height, bottom: 0 }
    for (let i = 0; i < pixels.length; i += 4) {
      if (pixels[i] > 100) continue
      const x = (i / 4) % width
      const y = Math.floor(i / 4 / width)
      bounds.left = Math.min(bounds.left, x)
      bounds.right = Math.max(bounds.right, x)
      bounds.top = Math.min(bounds.top, y)
      bounds.bottom = Math.max(bounds.bottom, y)
    }
    return bounds
  }, picture)
}

test.each([
  ['a wrapped text', 'Hall and corridor with a long name\\PHall', {}],
  ['sizes and faces', '{\\H3;Hall} and\\P{\\fTimes New Roman|b1;{\\H1.5;corridor}\\PHigh', {}],
  ['a narrow text', '{\\W0.7;Hall and corridor with a long name}\\PHall', {}],
  ['a wrapped narrow text', '{\\W0.6;Narrow words 0123 gypq in lines that wrap in the box}', {}],
  ['a line spacing', 'Hall\\PHall\\PHall', { lineSpacing: 1.5 }],
  ['a fraction', 'Hall\\P{\\H0.7x;\\A1;\\S1/2;} high\\PHall and corridor', {}],
  ['an attachment', 'Hall and corridor\\PHall', { attach: 5 }],
  ['letters that could be kerned', 'AVATAR To Ty. WAVE LT\\PHall', {}],
  ['a line as wide as its box', 'Hall and corridor\\PHall', { width: 20.35 }],
  ['a centred line as wide as its box', 'Hall and corridor\\PHall', { width: 20.35, attach: 2 }],
  ['a stroke font', '{\\Ftxt.shx;Hall and corridor}\\P{\\Ftxt.shx;Hall}', {}],
])('the editor shows %s where the drawing shows it', async (_, text, options) => {
  const { page } = board
  await openText(text, options)
  // The crosshair is no text.
  await page.mouse.move(700, 20)
  await page.evaluate(async () => {
    app.setCanvasDark(false)
    app.vp.setSelection([])
    const box = document.querySelector<HTMLElement>('.mtext-box')!
    box.style.background = '#ffffff'
    box.style.caretColor = 'transparent'
    box.style.outline = 'none'
  })
  const edited = await ink()
  await press('Escape')
  const drawn = await ink()
  for (const side of ['left', 'right', 'top', 'bottom'] as const) {
    expect(Math.abs(edited[side] - drawn[side]), side).toBeLessThanOrEqual(2)
  }
})

test('a new text is written between two corners', async () => {
  const { page } = board
  await board.draw()
  await board.type('mt')
  await board.click([30, 10], [5, 20])
  await page.keyboard.type('Hall  1/2')
  await press('Shift', 'ArrowLeft')
  await press('Shift', 'ArrowLeft')
  await press('Shift', 'ArrowLeft')
  await page.click('[data-cmd=stack]')
  await press('ArrowRight')
  await press('Enter')
  await page.keyboard.type('wide')
  await press('Shift', 'Home')
  await page.type('[data-cmd=height]', '5')
  // The number counts although it was not entered.
  await board.click([60, 5])
  const height = await page.evaluate(() => app.defaults.textHeight)
  const small = Number((0.7 * Number(height)).toFixed(6))
  expect(await board.objects()).toEqual([
    `MTEXT 5,20 h${height} Hall  {\\H${small};\\A1;\\S1/2;}\\P{\\H${height}5;wide}`,
  ])
  expect(await board.steps()).toEqual(['Draw'])

  await board.type('mt')
  await board.click([30, 10], [5, 20])
  await press('Enter')
  await press('Control', 'Enter')
  expect(await board.steps()).toEqual(['Draw'])
})

test('what is chosen before the first letter holds for it, and the height for the text and the next one', async () => {
  const { page } = board
  await board.draw()
  await board.type('mt')
  await board.click([5, 20], [30, 10])
  await page.click('[data-cmd=height]', { count: 3 })
  await page.keyboard.type('3')
  await press('Enter')
  await press('Control', 'i')
  await page.select('[data-cmd=attach]', '5')
  await page.keyboard.type('Hall')
  await press('Control', 'Enter')
  // In the middle of its rectangle.
  expect(await board.objects()).toEqual(['MTEXT 17.5,15 h3 {\\fArial|b0|i1;Hall}'])
  expect(await page.evaluate(() => app.defaults.textHeight)).toBe(3)
})

test('the height that all of a text is given is that of the object, whatever its codes said', async () => {
  const { page } = board
  await openText('\\H2;One')
  await page.click('[data-cmd=height]', { count: 3 })
  await page.keyboard.type('3')
  await press('Control', 'Enter')
  expect(await board.objects()).toEqual(['MTEXT 0,20 h3 One'])
})

test('formatting applies to what is selected, or to all', async () => {
  const { page } = board
  await openText('One\\PTwo')
  await press('Control', 'b')
  await press('Control', 'b')
  await press('ArrowRight')
  await press('Shift', 'Home')
  // The text keeps its selection while a field has the keyboard.
  for (const control of ['height', 'bold', 'bold']) await page.click(`[data-cmd=${control}]`)
  await page.select('[data-cmd=color]', '1')
  await page.click('[data-cmd=center]')
  await page.select('[data-cmd=attach]', '5')
  await press('Control', 'Enter')
  expect(await board.objects()).toEqual(['MTEXT 0,20 h2 One\\P\\pxqc;{\\C1;Two}'])
  expect(await page.evaluate(() => app.doc.entities[0])).toMatchObject({ attach: 5 })
  expect(await board.steps()).toEqual(['Edit text'])
})

test('a height entered again applies to other text, too', async () => {
  const { page } = board
  await openText('One\\PTwo\\PThree')
  for (const key of ['End', 'Home'] as const) {
    await press('Control', key)
    await press('Shift', key === 'End' ? 'Home' : 'End')
    await page.click('[data-cmd=height]', { count: 3 })
    await page.keyboard.type('3')
    await press('Enter')
  }
  await press('Control', 'Enter')
  expect(await board.objects()).toEqual(['MTEXT 0,20 h2 {\\H3;One}\\PTwo\\P{\\H3;Three}'])
})

test('an edited text keeps its tabs and takes more, and paragraphs that nobody aligned their place', async () => {
  const { page } = board
  await openText('1.\tWalls\\P2.\tm^2')
  await page.keyboard.type('^I')
  await press('Tab')
  await page.keyboard.type('Big')
  await press('Shift', 'Tab')
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('OK')
  await press('Tab')
  await press('Control', 'Home')
  await page.click('[data-cmd=center]')
  await press('Control', 'Enter')
  const text = '\\pxqc;1.\tWalls\\P\\pxq*;2.\tm^2^I\tBig'
  expect(await board.objects()).toEqual([`MTEXT 0,20 h2 ${text}`])
  await openText(text)
  await press('Control', 'Home')
  await press('ArrowRight')
  await press('ArrowRight')
  await press('Delete')
  await page.keyboard.type(' ')
  await press('Control', 'Enter')
  expect(await board.objects()).toEqual([`MTEXT 0,20 h2 ${text.replace('\t', ' ')}`])
})

test('typing goes on after the whole text was formatted, and while the view is moved', async () => {
  const { page } = board
  await openText('One\\PTwo')
  await press('Control', 'b')
  await page.keyboard.type(' th')
  await page.mouse.move(900, 500)
  await page.mouse.down({ button: 'middle' })
  await page.keyboard.type('re')
  await page.mouse.move(920, 500)
  await page.mouse.up({ button: 'middle' })
  await page.keyboard.type('e')
  await press('Control', 'Enter')
  const [text] = await board.objects()
  expect(text).toBe('MTEXT 0,20 h2 {\\fArial|b1|i0;One}\\P{\\fArial|b1|i0;Two three}')
})

function paste(text: string): Promise<void> {
  return board.page.evaluate((plain) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', plain)
    clipboardData.setData('text/html', '<b data-p="x">a</b>')
    const event = { clipboardData, bubbles: true, cancelable: true }
    document.querySelector('.mtext-box')?.dispatchEvent(new ClipboardEvent('paste', event))
  }, text)
}

test('what joins or comes in from outside is text alone', async () => {
  await openText('One\\P{\\H3;Two}')
  await press('Home')
  await press('Backspace')
  await paste(' a\r\nb\vc ')
  await press('Shift', 'Enter')
  await press('Control', 'Enter')
  expect(await board.objects()).toEqual(['MTEXT 0,20 h2 One a\\Pb\\Pc \\P{\\H3;Two}'])
})

test('every control is in reach in a small window', async () => {
  const { page } = board
  const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }))
  await page.setViewport({ width: 800, height: 600 })
  await openText('Hello')
  const right = await page.$eval('[data-cmd=ok]', (ok) => ok.getBoundingClientRect().right)
  expect(right).toBeLessThan(800)
  await page.click('[data-cmd=ok]')
  expect(await isOpen(page)).toBe(false)
  await page.setViewport(size)
})

test('a save writes what was typed', async () => {
  const { folder, dialogs, page } = quillmere()
  await openText('One')
  await page.keyboard.type(' two')
  const path = join(folder, 'typed.dxf')
  dialogs.answerNext(path)
  expect(await page.evaluate(() => app.save())).toBe(true)
  expect(await readFile(path, 'utf8')).toContain('One two')
})

test('a text being written in the block editor is asked about before a save', async () => {
  const { page } = board
  await board.draw()
  await page.evaluate(() => {
    const line = entities.makeLine({ x: 0, y: 0 }, { x: 9, y: 0 })
    const block = { name: 'DOOR', base: { x: 0, y: 0 }, entities: [line] }
    app.session.transact('Before', (tx) => tx.block('DOOR', block))
  })
  await board.type('be')
  await page.locator('#dlg[open] .buttons ::-p-text(OK)').click()
  await board.type('mt')
  await board.click([7, 1], [2, 2])
  await page.keyboard.type('One')
  const saved = page.evaluate(() => app.save())
  const question = () => page.evaluate(() => document.querySelector('#dlg[open] p')?.textContent)
  await expect.poll(question).toBe('Save changes to DOOR?')
  quillmere().dialogs.answerNext(null)
  await page.locator('#dlg[open] .buttons ::-p-text(Discard)').click()
  // While its native dialog is open, the window takes no keys.
  expect(await saved).toBe(false)
  expect(await page.evaluate(() => app.active.places.block)).toBeNull()
})

test.each<[string, boolean, () => unknown]>([
  ['another drawing', false, () => app.newDrawing()],
  // Which may be put off.
  [
    'the end of the window',
    true,
    () => dispatchEvent(new Event('beforeunload', { cancelable: true })),
  ],
  ['an undo from elsewhere', false, () => app.commands.run(app.commands.withKey('Ctrl+Z')!)],
])('what was typed outlasts %s', async (name, goesOn, happen) => {
  const { page } = board
  await openText('One')
  await page.keyboard.type(' two')
  await page.evaluate(`{ globalThis.edited = app.active; void (${happen})() }`)
  const kept = await page.evaluate(() => {
    const { session } = (globalThis as unknown as { edited: typeof app.active }).edited
    const steps = [...session.undoStack, ...session.redoStack]
    return steps.map(({ label }) => label)
  })
  expect(kept, name).toContain('Edit text')
  expect(await isOpen(page)).toBe(goesOn)
})

test('undo stays in the text when nothing was typed there yet', async () => {
  const { page } = board
  await page.click('#layer-filter')
  await page.keyboard.type('wall')
  await openText('Room')
  await press('Control', 'z')
  expect(await page.$eval('#layer-filter', (field) => (field as HTMLInputElement).value)).toBe(
    'wall',
  )
  await page.keyboard.type(' 1')
  await press('Control', 'z')
  await press('Control', 'z')
  await page.keyboard.type(' 2')
  await press('Control', 'Enter')
  expect(await board.objects()).toEqual(['MTEXT 0,20 h2 Room 2'])
})

test('undo and redo go through all that was done to a text', async () => {
  const { page } = board
  await openText('One {\\C1;red}')
  const now = () =>
    page.evaluate(() => {
      const draft = app.session.draft?.()?.entity as { text: string; attach: number } | undefined
      return draft ? `${draft.attach} ${draft.text}` : ''
    })
  const states = [await now()]
  const steps = [
    () => page.click('[data-cmd=center]'),
    () => press('Control', 'Shift', 'ArrowLeft'),
    // What replaces a whole run stays as that was.
    () => page.keyboard.type('blue'),
    () => press('Tab'),
    () => page.keyboard.type('x'),
    () => paste('\t'),
    () => press('Control', 'b'),
    () => page.select('[data-cmd=attach]', '5'),
    () => press('Enter'),
  ]
  for (const step of steps) {
    await step()
    const state = await now()
    if (state !== states.at(-1)) states.push(state)
  }
  expect(states.slice(1, 5)).toEqual([
    '1 \\pxqc;One {\\C1;red}',
    '1 \\pxqc;One {\\C1;blue}',
    '1 \\pxqc;One {\\C1;blue\t}',
    '1 \\pxqc;One {\\C1;blue\tx}',
  ])
  expect(states).toHaveLength(steps.length)
  for (const state of states.slice(0, -1).reverse()) {
    await press('Control', 'z')
    expect(await now()).toBe(state)
  }
  for (const state of states.slice(1)) {
    await press('Control', 'y')
    expect(await now()).toBe(state)
  }
})

test('a letter composed over pieces of different looks is one step, and looks like the first', async () => {
  const { page } = board
  const client = await page.createCDPSession()
  await openText('{\\C1;red}{\\C3;green} one')
  await press('Control', 'Home')
  for (const _ of 'redgr') await press('Shift', 'ArrowRight')
  for (const text of ['´', 'é']) {
    await client.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 })
  }
  await client.send('Input.insertText', { text: 'é' })
  await page.keyboard.type('t')
  await press('Control', 'z')
  expect(await page.evaluate(() => app.session.draft?.())).toBeNull()
  await press('Control', 'y')
  await press('Control', 'Enter')
  expect(await board.objects()).toEqual(['MTEXT 0,20 h2 {\\C1;ét}{\\C3;een} one'])
  await client.detach()
})

test('a double click for the second corner leaves no text open without the keys', async () => {
  await board.draw()
  await board.type('mtext')
  await board.click([0, 20])
  await board.doubleClick(30, 10)
  expect(await isOpen(board.page)).toBe(false)
})

const copiedText = () =>
  board.page.evaluate(async () => {
    const written = await app.autosave.now()
    const [entry] = (await api.autosaveList?.()) ?? []
    const copy = entry ? new TextDecoder().decode(await api.autosaveRead?.(entry.id)) : ''
    return [written, copy.match(/Fire door.*(?=\r)/)?.[0]]
  })

test.each([
  ['the model', []],
  ['a layout', ['layout1']],
  ['a block', ['be']],
])('an autosave copy holds a text that is being typed in %s, which goes on', async (_, [place]) => {
  await quillmere().renew()
  const { page } = board
  await board.draw()
  if (place === 'be') {
    await page.evaluate(() => {
      const block = { name: 'DOOR', base: { x: 0, y: 0 }, entities: [] }
      app.session.transact('Before', (tx) => tx.block('DOOR', block))
    })
    await board.type('be')
    await page.locator('#dlg[open] .buttons ::-p-text(OK)').click()
  } else if (place) {
    await board.type('layout')
    await page.locator('#dlg[open] .buttons ::-p-text(New)').click()
    await page.locator('#dlg[open] .buttons ::-p-text(OK)').click()
    await expect.poll(() => page.evaluate(() => app.active.places.shown.kind)).toBe('layout')
  }
  await board.type('mt')
  await board.click([7, 5], [20, 2])
  await page.keyboard.type('Fire door')
  expect(await copiedText()).toEqual([1, 'Fire door'])
  expect(await copiedText()).toEqual([0, 'Fire door'])
  await page.keyboard.type(' T30')
  expect(await copiedText()).toEqual([1, 'Fire door T30'])
  expect(await isOpen(page)).toBe(true)
})

test('Ctrl+S takes a text in and saves the drawing with it, and the typing goes on', async () => {
  const { page, dialogs, folder } = await quillmere().renew()
  const path = join(folder, 'noted.dxf')
  await openText('One')
  await page.keyboard.type(' two')
  dialogs.answerNext(path)
  await press('Control', 's')
  await expect.poll(() => readFile(path, 'utf8').catch(() => '')).toContain('\r\nOne two\r\n')
  await expect.poll(() => page.evaluate(() => app.session.dirty)).toBe(false)
  await page.keyboard.type(' three')
  const isClosed = page.evaluate(() => app.closeTab())
  await page.locator('#dlg[open] .buttons ::-p-text(Cancel)').click()
  expect(await isClosed).toBe(false)
  await page.keyboard.type(' four')
  await press('Control', 'Enter')
  expect(await board.objects()).toEqual(['MTEXT 0,20 h2 One two three four'])
})

test('a text that is emptied goes in one step, and comes back with what is typed after a save', async () => {
  const { page } = board
  const empty = async () => {
    await openText('One')
    await press('Control', 'a')
    await press('Delete')
  }
  await empty()
  await press('Control', 'Enter')
  expect([await board.objects(), await board.steps()]).toEqual([[], ['Edit text']])
  await board.undo()
  expect(await board.objects()).toEqual(['MTEXT 0,20 h2 One'])

  await empty()
  await page.evaluate(() => app.handOver('save'))
  expect(await board.objects()).toEqual([])
  await page.keyboard.type('Two')
  await press('Control', 'Enter')
  expect(await board.objects()).toEqual(['MTEXT 0,20 h2 Two'])
  expect(await page.evaluate(() => app.doc.entities[0])).toMatchObject({ width: 30 })
})
