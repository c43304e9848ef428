import { expect, test } from 'vitest'
import type { App } from '../renderer/app/app.ts'
import type * as Entities from '../src/core/model/entities.ts'
import type { Entity } from '../src/core/model/types.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

declare global {
  var app: App
  var entities: typeof Entities
  /** The drawing's objects as they were. */
  var drawn: Entity[]
}

/** On the objects drawn below, in the page; the first is the end of a line, and so a grip. */
const PLACES: readonly [number, number][] = [
  [300, 300],
  [450, 300],
  [600, 400],
  [500, 500],
  [350, 450],
]

/** Runs in the page. */
function draw(places: typeof PLACES): void {
  app.newDrawing()
  const { left, top } = app.vp.canvas.getBoundingClientRect()
  const [a, b, c, d] = places.map(([x, y]) => app.vp.toWorld(x - left, y - top))
  const { makeArc, makeCircle, makeLine, makePolyline, makeText } = entities
  const objects = [
    makeLine(a, b),
    makeLine(a, c),
    makePolyline([a, c, d], true),
    makeCircle(b, c.x - b.x),
    makeArc(d, c.x - d.x, 0, 90),
    makeText(d, 5, 'Room'),
  ]
  app.session.transact('Draw', (tx) => {
    for (const object of objects) tx.add(object)
  })
  app.session.undoStack = []
  globalThis.drawn = [...app.doc.entities]
}

/**
 * Runs in the page, where events don't wait for the browser. Interrupts the tool at each of its steps, with
 * and without a selection, and answers what is wrong after that.
 */
async function interrupted(id: string, places: typeof PLACES): Promise<string[]> {
  const { vp } = app
  const point = (type: string, [x, y]: readonly [number, number], button = 0, buttons = 0) =>
    document.elementFromPoint(x, y)?.dispatchEvent(
      new PointerEvent(type, {
        bubbles: true,
        cancelable: true,
        pointerId: 1,
        clientX: x,
        clientY: y,
        button,
        buttons,
      }),
    )
  const move = (at: readonly [number, number]) => point('pointermove', at, -1)
  const click = (at: readonly [number, number], button = 0) => {
    move(at)
    point('pointerdown', at, button, button ? 2 : 1)
    point('pointerup', at, button)
  }
  const press = (key: string, ctrlKey = false) => {
    const event = { bubbles: true, cancelable: true, key, ctrlKey }
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', event))
    document.activeElement?.dispatchEvent(new KeyboardEvent('keyup', event))
  }
  const frame = () => new Promise(requestAnimationFrame)
  const closeDialogs = async () => {
    for (let dialogs = 0; dialogs < 5; dialogs++) {
      const dialog = document.querySelector<HTMLDialogElement>('dialog[open]')
      if (!dialog) return
      dialog.close()
      await frame()
    }
  }

  const faults: string[] = []
  let isChosenBefore = false
  const interruptions: Record<string, () => void> = {
    undo: () => press('z', true),
    Escape: () => press('Escape'),
    'a tab switch': () => {
      press('Tab', true)
      press('Tab', true)
    },
    'a right click': () => click([700, 450], 2),
    'another command': () => {
      const { toolId, doc } = app
      const { length } = doc.entities
      app.setTool('erase')
      if (toolId === 'select' || isChosenBefore || doc.entities.length >= length) return
      faults.push(`ERASE takes what ${id} was given`)
    },
  }

  const { view } = vp
  const walk = async (interrupt: () => void, isSelected: boolean) => {
    isChosenBefore = isSelected
    const seen = new Set<string>()
    for (let steps = 0; steps <= places.length; steps++) {
      await closeDialogs()
      app.setTool('select')
      // ZOOM would leave nothing at these places.
      vp.view = view
      vp.setSelection(isSelected ? [app.doc.entities[0]?.id ?? 0] : [])
      const { topStep } = app.session
      app.setTool(id)
      for (const place of places.slice(0, steps)) click(place)
      // What it asks for tells the steps apart.
      const asked = `${app.toolId} ${app.tool?.prompt}`
      if (seen.has(asked)) return
      seen.add(asked)
      if (app.toolId === 'select' && app.session.topStep !== topStep && vp.selection.size) {
        faults.push(`${id} leaves something selected`)
      }
      move([520, 380])
      interrupt()
      // Whatever came of it, the user can go on, and sees how.
      click([500, 350])
      move([540, 390])
      vp.render()
    }
  }

  const remains = () => {
    const { session, doc, toolId } = app
    while (session.undo());
    if (toolId !== 'select') return `Escape does not end ${toolId}`
    const isLeft = vp.rubber || vp.lastPoint || vp.gripHot || vp.panTool
    if (isLeft) return 'something is left on the drawing'
    const isSame =
      drawn.length === doc.entities.length && drawn.every((e, i) => e === doc.entities[i])
    return isSame ? null : 'undo does not give the drawing back'
  }

  for (const [name, interrupt] of Object.entries(interruptions)) {
    await walk(interrupt, false)
    await walk(interrupt, true)
    await closeDialogs()
    press('Escape')
    press('Escape')
    const fault = remains()
    if (fault) faults.push(`${id}, ${name}: ${fault}`)
  }
  vp.view = view
  await frame()
  return faults
}

const shared = sharedQuillmere()

test('every tool survives undo, Escape, a tab switch and another command at each of its steps, and keeps what it was given to itself', async () => {
  const { page, addModule, checkErrors } = shared()
  await addModule('src/core/model/entities.ts', 'entities')
  await page.evaluate(draw, PLACES)
  // From here on the page knows the mouse, whose presses the canvas captures.
  await page.mouse.move(400, 400)
  const ids = await page.evaluate(() => Object.keys(app.tools))
  const faults: string[] = []
  for (const id of ids) {
    faults.push(...(await page.evaluate(interrupted, id, PLACES)))
    try {
      checkErrors()
    } catch (error) {
      faults.push(`${id}: ${error}`)
    }
  }
  expect(faults).toEqual([])
})
