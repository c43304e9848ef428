import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { generateDrawing } from '../bench/generateDrawing.ts'
import type { App } from '../renderer/app/app.ts'
import type { Gesture } from '../src/core/view/frameCache.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

declare global {
  var app: App
  var kept: Uint8ClampedArray
}

const quillmere = sharedQuillmere()

/** Large enough to be drawn in slices. */
const PLAN = generateDrawing(40_000)

async function open(content: string | Uint8Array) {
  const { page, dialogs, folder } = quillmere()
  const path = join(folder, `${crypto.randomUUID()}.dxf`)
  await writeFile(path, content)
  dialogs.answerNext([path])
  await page.keyboard.down('Control')
  await page.keyboard.press('O')
  await page.keyboard.up('Control')
  await page.waitForFunction((name) => app.file.name === name && !app.vp.busy, {}, path.slice(-40))
  await rest()
}

/** Waits for the whole picture; the exact one follows when the hand has let go. */
const rest = (gesture: Gesture = null) =>
  quillmere().page.waitForFunction(
    (expected) => app.vp.gesture === expected && app.vp.isDrawn,
    {},
    gesture,
  )

/** Keeps the picture as it is, to compare later ones with. */
const keepPicture = () =>
  quillmere().page.evaluate(() => {
    const { canvas, ctx } = app.vp
    globalThis.kept = ctx.getImageData(0, 0, canvas.width, canvas.height).data
  })

/** The share of pixels that clearly differ from the picture kept; edges are smoothed in more than one way. */
const difference = () =>
  quillmere().page.evaluate(() => {
    const { canvas, ctx } = app.vp
    const now = ctx.getImageData(0, 0, canvas.width, canvas.height).data
    const changed = now.filter((value, i) => Math.abs(value - kept[i]) > 40)
    return changed.length / kept.length
  })

const toWindow = (p: { x: number; y: number }) =>
  quillmere().page.evaluate((point) => {
    const { left, top } = app.vp.canvas.getBoundingClientRect()
    const { x, y } = app.vp.toScreen(point)
    return { x: x + left, y: y + top }
  }, p)

test('a picture moved by the hand is the one that is drawn when it rests', async () => {
  const { page } = quillmere()
  await open(PLAN)
  await page.mouse.move(600, 400)
  await page.mouse.wheel({ deltaY: -400 })
  await page.mouse.wheel({ deltaY: -400 })
  await rest()
  await keepPicture()

  await page.mouse.down({ button: 'middle' })
  for (let step = 1; step <= 12; step++) await page.mouse.move(600 + 20 * step, 400 - 9 * step)
  await rest('pan')
  expect(await difference()).toBeGreaterThan(0.01)
  await keepPicture()
  await page.mouse.up({ button: 'middle' })
  await rest()
  expect(await difference()).toBeLessThan(0.001)
})

test('what was selected, edited and undone looks as if drawn anew', async () => {
  const { page } = quillmere()
  await open(PLAN)
  const isExact = async () => {
    await rest()
    await keepPicture()
    await page.evaluate(() => app.vp.invalidate())
    await rest()
    return (await difference()) === 0
  }
  const ids = await page.evaluate(() => app.doc.entities.slice(2000, 2040).map(({ id }) => id))
  await page.evaluate((some) => app.vp.setSelection(some), ids)
  expect(await isExact()).toBe(true)
  await page.keyboard.press('Delete')
  expect(await isExact()).toBe(true)
  await page.keyboard.down('Control')
  await page.keyboard.press('Z')
  await page.keyboard.up('Control')
  expect(await isExact()).toBe(true)
})

test('the wheel zooms about the pointer, and a snap takes the cursor to the exact point', async () => {
  const { page } = quillmere()
  const line = ['0', 'LINE', '8', '0', '10', 500000, '20', 5400000, '11', 500100, '21', 5400050]
  await open(['0', 'SECTION', '2', 'ENTITIES', ...line, '0', 'ENDSEC', '0', 'EOF', ''].join('\n'))
  const end = { x: 500100, y: 5400050 }
  // The wheel tells its place in whole pixels.
  await page.evaluate((p) => {
    const { vp } = app
    const { left, top } = vp.canvas.getBoundingClientRect()
    const { x, y } = vp.toScreen(p)
    vp.panPixels(Math.round(x + left) - x - left, Math.round(y + top) - y - top)
  }, end)
  const before = await toWindow(end)
  await page.mouse.move(before.x, before.y)
  for (let turn = 0; turn < 5; turn++) await page.mouse.wheel({ deltaY: -100 })
  await rest()
  const after = await toWindow(end)
  expect(after.x).toBeCloseTo(before.x, 3)
  expect(after.y).toBeCloseTo(before.y, 3)

  const pointed = (dx: number, dy: number) =>
    page.mouse
      .move(after.x + dx, after.y + dy)
      .then(() => rest())
      .then(() => page.evaluate(() => ({ ...app.vp.cursor, kind: app.vp.snapMarker?.kind })))
  expect(await pointed(5, -6)).toEqual({ ...end, kind: 'end' })
  await page.evaluate(() => Object.assign(app.vp.settings, { snap: false }))
  expect((await pointed(4, -6)).kind).toBeUndefined()
})

test('on a screen with another scale the drawing is as sharp as that screen at once', async () => {
  const { page } = quillmere()
  const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }))
  const pixels = () => page.evaluate(() => app.vp.canvas.width / app.vp.canvas.clientWidth)
  await page.setViewport({ ...size, deviceScaleFactor: 2 })
  await expect.poll(pixels).toBe(2)
  await page.setViewport({ ...size, deviceScaleFactor: 1 })
  // Put back, the simulated scale is told to nobody, unlike that of a screen.
  await page.evaluate(() => app.vp.requestRender())
  await expect.poll(pixels).toBe(1)
})

test('a pan whose release another window took is over', async () => {
  const { page } = quillmere()
  await page.mouse.move(500, 300)
  await page.mouse.down({ button: 'middle' })
  await page.mouse.move(520, 300)
  await page.evaluate(() => dispatchEvent(new Event('blur')))
  const view = await page.evaluate(() => app.vp.view.cx)
  await page.mouse.move(600, 300)
  expect(await page.evaluate(() => app.vp.view.cx)).toBe(view)
  await page.mouse.up({ button: 'middle' })
})

test('Space makes the left button move the view, and types nothing', async () => {
  const { page } = quillmere()
  const centre = () => page.evaluate(() => app.vp.view.cx * app.vp.view.zoom)
  const before = await centre()
  await page.mouse.move(500, 300)
  await page.keyboard.down('Space')
  await page.keyboard.down('Space')
  await page.mouse.down()
  await page.mouse.move(540, 300)
  await page.mouse.up()
  await page.keyboard.up('Space')
  expect(await centre()).toBeCloseTo(before - 40, 6)
  expect(await page.$eval('#cmd', (box) => (box as HTMLInputElement).value)).toBe('')
})

test('picking follows blocks that change, and layers frozen from another space', async () => {
  const { page } = quillmere()
  const line = ['0', 'LINE', '8', 'WALLS', '10', 0, '20', 0, '11', 10, '21', 0]
  const block = ['0', 'BLOCK', '2', 'DOOR', '10', 0, '20', 0, ...line, '0', 'ENDBLK']
  const insert = ['0', 'INSERT', '2', 'DOOR', '8', 'WALLS', '10', 0, '20', 0]
  const section = (name: string, content: (string | number)[]) =>
    ['0', 'SECTION', '2', name, ...content, '0', 'ENDSEC'].join('\n')
  await open(`${section('BLOCKS', block)}\n${section('ENTITIES', insert)}\n0\nEOF\n`)
  const picked = await page.evaluate(() => {
    const { vp, session, doc } = app
    const at = (y: number) => vp.pick({ x: 5, y })?.type ?? null
    const found = [at(0)]
    const door = doc.blocks.get('DOOR')!
    session.transact('Redefine', (tx) => tx.block('DOOR', { ...door, base: { x: 0, y: -3 } }))
    found.push(at(0), at(3))
    session.undo()
    found.push(at(0))

    session.doc = { ...doc, entities: [], modelDoc: doc }
    session.transact('Freeze', (tx) => tx.layer('WALLS', { frozen: true }))
    session.doc = doc
    found.push(at(0))
    session.undo()
    return [...found, at(0)]
  })
  expect(picked).toEqual(['INSERT', null, 'INSERT', 'INSERT', null, 'INSERT'])
})

test('what is locked or frozen now is no longer selected', async () => {
  const { page } = quillmere()
  const line = ['0', 'LINE', '8', 'WALLS', '10', 0, '20', 0, '11', 10, '21', 0]
  await open(['0', 'SECTION', '2', 'ENTITIES', ...line, '0', 'ENDSEC', '0', 'EOF', ''].join('\n'))
  const selected = await page.evaluate(() => {
    const { vp, session, doc } = app
    return [{}, { locked: true }, { frozen: true }].map((change) => {
      vp.setSelection([doc.entities[0].id])
      session.transact('Layer', (tx) => tx.layer('WALLS', change))
      const { size } = vp.selection
      session.undo()
      return size
    })
  })
  expect(selected).toEqual([1, 0, 0])
})
