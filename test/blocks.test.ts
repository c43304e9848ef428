import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

/** Fills in the fields with these labels and presses a button. */
async function answer(button: string, fields: Record<string, string> = {}): Promise<void> {
  const { page } = hand
  await page.waitForSelector('dialog[open]')
  for (const [label, value] of Object.entries(fields)) {
    const field = await page.waitForSelector(`dialog ::-p-aria([name="${label}"][role="textbox"])`)
    await field?.evaluate((input) => (input as HTMLInputElement).select())
    await page.keyboard.type(value)
  }
  await page.click(`dialog ::-p-aria([name="${button}"][role="button"])`)
}

const inserts = () =>
  hand.page.evaluate(() =>
    app.doc.entities.flatMap((e) =>
      e.type === 'INSERT'
        ? [{ p: `${e.p.x},${e.p.y}`, sx: e.sx, texts: e.attribs?.map(({ text }) => text) }]
        : [],
    ),
  )

test('BLOCK keeps what was typed until it can be defined', async () => {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })])
  await hand.type('b')
  await answer('OK', { Name: 'DOOR', X: '1,5', Y: 'abc' })
  expect(await hand.toast()).toBe('BLOCK: Select objects for the block.')
  await answer('Select objects')
  await hand.click([5, 0])
  expect(await hand.prompt()).toBe('BLOCK  select objects (1 selected, Enter = done)')
  await hand.press('Enter')
  await answer('OK')
  expect(await inserts()).toEqual([{ p: '1.5,0', sx: 1 }])
  expect(await hand.steps()).toEqual(['Block'])
  await hand.type('b')
  await answer('OK', { Name: 'door' })
  expect(await hand.toast()).toBe('BLOCK: A block named "DOOR" already exists.')
  await answer('Pick point')
  await hand.press('Escape')
  expect(await hand.steps()).toEqual(['Block'])
})

test('attributes are asked for, and edited one by one even when two have the same tag', async () => {
  await hand.draw()
  for (const [prompt, y] of [
    ['First', 0],
    ['Second', 3],
  ] as const) {
    await hand.type('att')
    await answer('OK', { Tag: 'no', Prompt: prompt, Default: '-', 'Text height': '2' })
    await hand.click([0, y])
  }
  await hand.type('all', 'b')
  await answer('OK', { Name: 'TAG' })
  await hand.type('i')
  await answer('OK', { 'Scale X': '0' })
  expect(await hand.toast()).toContain('scale must be a non-zero number')
  await answer('OK', { 'Scale X': '-1' })
  await hand.click([20, 0])
  await answer('Cancel')
  await hand.click([30, 0])
  await answer('OK')
  expect((await inserts())[1]).toEqual({ p: '30,0', sx: -1, texts: ['-', '-'] })

  await hand.click([0.5, 1])
  await hand.type('ate')
  await answer('OK', { First: '1', Second: '2' })
  await hand.type('ate')
  await answer('OK')
  expect((await inserts())[0].texts).toEqual(['1', '2'])
  expect(await hand.steps()).toEqual(['Draw', 'Draw', 'Block', 'Insert', 'Edit attributes'])
})
