import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

test('a drafter makes a plate with slots and a bolt circle', async () => {
  const { page } = quillmere()
  await hand.draw()

  // The outline, made longer at its right end.
  await hand.type('rec', '0,0', '40,30', 'str')
  await hand.drag([38, 32], [42, -2])
  await hand.type('0,0', '@10,0')

  // A slot of two lines and two arcs, and another above it.
  await hand.type('l', '38,6', '44,6', '', 'l', '38,10', '44,10', '')
  await hand.type('a', '44,6', '46,8', '44,10', 'a', '38,10', '36,8', '38,6')
  await hand.press('Escape')
  await hand.type('j')
  await hand.drag([34, 4], [48, 12])
  await hand.press('Enter')
  expect(await hand.toast()).toBe('4 objects joined into 1')
  await hand.click([41, 6])
  await hand.type('ar')
  for (const value of ['2', '1', '14']) {
    await page.keyboard.type(value)
    await page.keyboard.press('Tab')
  }
  await page.keyboard.press('Enter')

  // The bore and its bolts.
  await hand.type('c', '17,15', '6', 'c', '27,15', '1')
  await hand.press('Escape')
  await hand.click([28, 15])
  await hand.type('arraypolar', '17,15', '8')

  // The outline loses a corner.
  await hand.type('pe')
  await hand.click([20, 0])
  await hand.type('w', '0.2', 'e', 'm', '@5,0', 'p', 'i', '0,5', 'x')
  await hand.press('Enter')

  const objects = await hand.objects()
  expect(objects.slice(0, 3)).toEqual([
    'CLOSED 5,0 50,0 50,30 0,30 0,5',
    'CLOSED 38,10b1 38,6 44,6b1 44,10',
    'CLOSED 38,24b1 38,20 44,20b1 44,24',
  ])
  expect(objects).toHaveLength(12)
  expect(objects).toContain('CIRCLE 17,25 r1')
  const steps = await hand.steps()
  expect(steps.filter((label) => label !== 'Draw')).toEqual([
    'Stretch',
    'Join',
    'Array',
    'Array',
    'Pedit',
  ])
  await hand.undo()
  expect((await hand.objects())[0]).toBe('CLOSED 0,0 50,0 50,30 0,30')
})
