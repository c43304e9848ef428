import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { App } from '../renderer/app/app.ts'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { addEntity, newDocument } from '../src/core/model/document.ts'
import { makeText } from '../src/core/model/entities.ts'
import type * as Scenes from '../src/core/scene/scene.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'
import { Chance } from './shake/random.ts'

declare global {
  var app: App
  var scenes: typeof Scenes
}

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

/** More than are edited at once. */
const COUNT = 60_000

beforeEach(async () => {
  await quillmere().addModule('src/core/scene/scene.ts', 'scenes')
  await hand.draw(() =>
    Array.from({ length: 60_000 }, (_, i) => {
      const p = { x: i % 300, y: Math.floor(i / 300) }
      return entities.makeLine(p, { x: p.x + 0.5, y: p.y })
    }),
  )
  await hand.page.evaluate(() => {
    app.session.undoStack = []
  })
})

const prompt = () => hand.prompt()
const steps = () => hand.steps()
const isBuilding = () => hand.page.evaluate(() => app.vp.isBuilding)

/** What is seen and found, beside what a new picture of the same drawing shows; the first objects. */
const state = () =>
  hand.page.evaluate(() => {
    const { vp, doc } = app
    const shown = (scene: typeof vp.scene) =>
      scene.items
        .map(({ id, bbox }) => `${id} ${bbox?.minx.toFixed(6)} ${bbox?.maxy.toFixed(6)}`)
        .sort()
        .join()
    const far = { minx: -1e6, miny: -1e6, maxx: 1e6, maxy: 1e6 }
    const found = new Set(vp.index.query(far))
    return {
      count: doc.entities.length,
      isShown: shown(vp.scene) === shown(scenes.buildScene(doc)),
      isFound: doc.entities.every((e) => found.delete(e) === vp.index.isVisible(e)) && !found.size,
    }
  })

/** Until nothing goes on and nothing waits any more. */
const idle = () =>
  hand.page.evaluate(async () => {
    for (let calm = 0; calm < 3; calm++) {
      await new Promise((resolve) => setTimeout(resolve, 10))
      if (app.longEdits.isRunning || app.vp.isBuilding) calm = 0
    }
  })

async function startRotating(): Promise<void> {
  await hand.page.evaluate(() => app.selectAll())
  await hand.type('ro', '0,0')
  await hand.page.keyboard.type('90')
  // The next slice begins when this is over.
  await hand.page.keyboard.press('Enter')
}

test('an edit of very many objects can be cancelled until it is made, and is then one step', async () => {
  await hand.page.evaluate(() => app.selectAll())
  await hand.type('ro', '0,0')
  const toast = await hand.page.evaluate(() => {
    app.submit('90')
    const text = document.getElementById('toast')?.textContent
    document.querySelector<HTMLElement>('#toast button')?.click()
    return text
  })
  expect(toast).toBe('ROTATE…Cancel')
  expect(await hand.toast()).toBe('ROTATE was cancelled. Nothing has changed.')
  expect(await steps()).toEqual([])
  expect(await state()).toEqual({ count: COUNT, isShown: true, isFound: true })

  await startRotating()
  await expect.poll(steps).toEqual(['Rotate'])
  await expect.poll(isBuilding).toBe(false)
  expect(await prompt()).toContain('Select objects')
  expect(await state()).toEqual({ count: COUNT, isShown: true, isFound: true })
})

test('a few blocks that fall apart into very many objects are exploded in steps, far too many not at all', async () => {
  const explode = async (inserts: number) => {
    await hand.draw()
    return hand.page.evaluate((count) => {
      const parts = Array.from({ length: 1000 }, (_, i) =>
        entities.makeLine({ x: i, y: 0 }, { x: i, y: 1 }),
      )
      app.session.transact('Before', (tx) => {
        tx.block('B', { name: 'B', base: { x: 0, y: 0 }, entities: parts })
        for (let i = 0; i < count; i++) tx.add(entities.makeInsert('B', { x: 0, y: 2 * i }))
      })
      app.selectAll()
      app.submit('x')
      return document.getElementById('toast')?.textContent
    }, inserts)
  }
  expect(await explode(60)).toBe('EXPLODE…Cancel')
  await expect.poll(steps).toEqual(['Explode'])
  await expect.poll(isBuilding).toBe(false)
  expect(await state()).toEqual({ count: 60_000, isShown: true, isFound: true })

  expect(await explode(2001)).toMatch('2,001,000 objects, more than the 2,000,000')
  expect(await steps()).toEqual([])
})

test('blocks that hold very many objects are shown in steps, unless far more would be built anew with them', async () => {
  const add = (inserts: number) =>
    hand.page.evaluate((count) => {
      app.session.transact('Array', (tx) => {
        for (let y = 0; y < count; y++) tx.add(entities.makeInsert('B', { x: 0, y }))
      })
      return app.vp.isBuilding
    }, inserts)
  await hand.page.evaluate(() => {
    const parts = Array.from({ length: 400 }, (_, x) => entities.makePoint({ x, y: 0 }))
    app.session.transact('Block', (tx) => {
      tx.block('B', { name: 'B', base: { x: 0, y: 0 }, entities: parts })
    })
    app.vp.finishBuilding()
  })
  expect(await add(1000)).toBe(true)
  await expect.poll(isBuilding).toBe(false)
  expect(await add(501)).toBe(false)
})

/** Chosen in the Properties panel; answers what the window says at that moment. */
async function giveColour(): Promise<string | null | undefined> {
  await hand.page.evaluate(() => app.selectAll())
  const list = await hand.page.waitForSelector('#props select::-p-aria([name="Colour"])')
  return list?.evaluate((element) => {
    const select = element as HTMLSelectElement
    select.value = '3'
    select.dispatchEvent(new Event('change'))
    return document.getElementById('toast')?.textContent
  })
}

test('a colour for very many objects is worked out in steps, too, and is one step', async () => {
  const green = () => hand.page.evaluate(() => app.doc.entities.filter((e) => e.color === 3).length)
  expect(await giveColour()).toBe('Changing properties…Cancel')
  await expect.poll(steps).toEqual(['Properties'])
  expect(await green()).toBe(COUNT)
  await hand.page.evaluate(() => app.undo())
  expect(await green()).toBe(0)
})

test('what is typed and clicked beside a large edit waits for it and is then done in its order', async () => {
  await startRotating()
  await hand.type('l', '1000,0', '@30,40')
  await hand.click([12, 14])
  await hand.press('Enter')
  await hand.type('c', '0,0', '5')
  await expect.poll(steps).toEqual(['Rotate', 'Draw', 'Draw', 'Draw'])
  expect((await hand.objects()).slice(COUNT)).toEqual([
    'LINE 1000,0 1030,40',
    'LINE 1030,40 12,14',
    'CIRCLE 0,0 r5',
  ])
})

test('what waited for a large edit goes where the hand led by then: into a text, another drawing, a click', async () => {
  const { page } = hand
  await startRotating()
  await page.keyboard.press('Space')
  await hand.type('mt', '2,2', '30,10')
  await page.keyboard.type('Two words')
  await page.keyboard.down('Control')
  await page.keyboard.press('Enter')
  await page.keyboard.press('n')
  await page.keyboard.up('Control')
  await hand.type('l', '0,0', '5,5', '')
  await expect.poll(steps).toEqual(['Draw'])
  // Space is no longer held: a click is a point.
  await hand.click([1, 1], [2, 1])
  await expect.poll(steps).toEqual(['Draw', 'Draw'])
  const [text, labels] = await page.evaluate(() => {
    const { doc, session } = app.tabs[0]
    return [doc.entities.at(-1), session.undoStack.map(({ label }) => label)]
  })
  expect(text).toMatchObject({ type: 'MTEXT', text: 'Two words' })
  expect(labels).toEqual(['Rotate', 'Draw'])
})

test('whatever is done while a large edit is worked out and shown finds the drawing whole', async () => {
  const { page } = hand
  const { dialogs } = quillmere()
  const chance = new Chance(7)
  const press = async (key: 'z' | 'y') => {
    await page.keyboard.down('Control')
    await page.keyboard.press(key)
    await page.keyboard.up('Control')
  }
  const acts: Record<string, () => Promise<unknown>> = {
    undo: () => press('z'),
    redo: () => press('y'),
    escape: () => hand.press('Escape'),
    click: () => page.mouse.click(400 + 50 * chance.next(), 300),
    line: () => hand.type('l', '0,0', '5,5', ''),
    copy: async () => {
      await page.evaluate(() => app.selectAll())
      await hand.type('co', '0,0', '0,300', '')
    },
    rotate: startRotating,
    colour: giveColour,
    layer: () =>
      page.evaluate(() => {
        const { visible } = app.doc.layers.get('0')!
        app.session.transact('Layer', (tx) => tx.layer('0', { visible: !visible }))
        app.session.undo()
      }),
    tab: () =>
      page.evaluate(async () => {
        const { active } = app
        const other = app.newDrawing()
        await new Promise(requestAnimationFrame)
        app.switchTo(active)
        await app.closeTab(other)
      }),
    save: async () => {
      dialogs.answerNext(null)
      await page.evaluate(() => app.save())
    },
  }
  const names = Object.keys(acts)
  for (let run = 0; run < 8; run++) {
    const done: string[] = []
    for (let i = 0; i < 5; i++) {
      const name = names[Math.floor(chance.next() * names.length)]
      done.push(name)
      await acts[name]()
      if (chance.next() < 0.5)
        await new Promise((resolve) => setTimeout(resolve, 60 * chance.next()))
    }
    await hand.press('Escape', 'Escape')
    await idle()
    const { isShown, isFound } = await state()
    expect({ done, isShown, isFound }).toEqual({ done, isShown: true, isFound: true })
    // Copies of copies would only take longer.
    await page.evaluate(() => {
      while (app.session.undo());
    })
    expect(await state()).toEqual({ count: COUNT, isShown: true, isFound: true })
  }
})

test('a plan is attached without waiting for the picture, and told to be out of sight though it holds only text', async () => {
  const notes = newDocument()
  addEntity(notes, makeText({ x: 0, y: 0 }, 3, 'Notes'))
  const path = join(quillmere().folder, 'notes.dxf')
  await writeFile(path, writeDxf(notes))
  quillmere().dialogs.answerNext([path])
  await hand.type('xa')
  await expect.poll(prompt).toContain('specify insertion point')
  const [wasBuilding, toast] = await hand.page.evaluate(() => {
    app.submit('5000,0')
    return [app.vp.isBuilding, document.getElementById('toast')?.textContent]
  })
  expect(wasBuilding).toBe(true)
  expect(toast).toContain('type ZOOM and OBJECT to see it')
})
