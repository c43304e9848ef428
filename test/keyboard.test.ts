import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { makeViewport } from '../src/core/layouts/viewports.ts'
import { addEntity, newDocument } from '../src/core/model/document.ts'
import { makeText } from '../src/core/model/entities.ts'
import { newLayout } from '../src/core/model/layouts.ts'
import { openQuillmere } from './harness/quillmere.ts'
import { hand, hasPrograms, startScreen, startWindowManager } from './harness/screen.ts'

declare global {
  /** What was used since the last look, by its label. */
  var used: string[]
  /** Controls that had their turn. */
  var done: Set<string>
  /** The button of the mouse was let go since the last look. */
  var isReleased: boolean
  var restore: () => void
}

/** A sheet with a window on the model, and a text. */
function drawing(): string {
  const doc = newDocument()
  doc.units = 4
  const sheet = newLayout('Sheet', 1)
  doc.layouts = [sheet]
  const paper = makeViewport({ x: 0, y: 0 }, { x: 420, y: 297 }, null, 1)
  addEntity(doc, { ...paper, viewCenter: paper.c, viewHeight: 297, paper: true }, sheet.entities)
  const seen = { minx: 0, miny: 0, maxx: 400, maxy: 400 }
  addEntity(doc, makeViewport({ x: 50, y: 50 }, { x: 250, y: 150 }, seen), sheet.entities)
  addEntity(doc, makeText({ x: 300, y: 200 }, 5, 'Hello'), sheet.entities)
  doc.header.tilemode = 0
  doc.header.activeLayout = 'Sheet'
  return writeDxf(doc)
}

/** Runs in the page: has it show all it can, and again after each control. */
function prepare(): void {
  const tab = app.active
  app.session.transact('Unsaved', (tx) => tx.layer('Walls', {}))
  const window = app.doc.entities.find((e) => e.type === 'VIEWPORT' && !e.paper)!
  globalThis.restore = () => {
    if (app.active !== tab) app.switchTo(tab)
    app.spaceBar.querySelector<HTMLElement>(':last-child')?.click()
    while (app.session.undoStack.length > 1) app.session.undo()
    app.setTool('select')
    app.vp.setSelection([window.id])
    app.sidePanel.setSideMode('expanded')
    for (const key of app.sidePanel.folded) app.sidePanel.foldSideSection(key, false)
    app.toolPanel.setFolded([])
    if (!app.find.isOpen) app.find.open()
    app.historyView.toggle(true)
    app.vp.canvas.focus()
  }
  globalThis.done = new Set()
  globalThis.used = []
  const released = () => {
    globalThis.isReleased = true
  }
  addEventListener('pointerup', released, { capture: true })
  for (const type of ['click', 'input', 'change']) {
    const note = ({ target }: Event) => {
      const { id, title, textContent } = target as HTMLElement
      if (id !== 'cmd') used.push(`${type} ${id || title || textContent}`)
    }
    addEventListener(type, note, { capture: true })
  }
}

/** Runs in the page: the next control in view, and where it is on the screen. */
function nextControl(): { name: string; x: number; y: number } | null {
  restore()
  globalThis.isReleased = false
  const all = document.querySelectorAll<HTMLElement>(
    'button, select, input:not([type=text]), [tabindex="0"], [role=tab], [role=option]',
  )
  for (const control of all) {
    const { id, title, ariaLabel, textContent, type } = control as HTMLInputElement
    const row = control.parentElement?.closest('[aria-label], [id]')
    // Of the tools of a group, and of the symbols, one stands for all.
    const label = control.matches('.tool, .symbol-cell')
      ? ''
      : ariaLabel || title || id || textContent
    const name = [row?.ariaLabel ?? row?.id, label, type].join(' ')
    if (done.has(name) || !control.getClientRects().length) continue
    control.scrollIntoView({ block: 'nearest' })
    const { left, top, width, height } = control.getBoundingClientRect()
    const [x, y] = [left + width / 2, top + height / 2]
    if (!control.contains(document.elementFromPoint(x, y))) continue
    done.add(name)
    const border = (outerWidth - innerWidth) / 2
    return { name, x: screenX + border + x, y: screenY + outerHeight - innerHeight - border + y }
  }
  return null
}

test.skipIf(!hasPrograms('Xvfb', 'openbox', 'xdotool'))(
  'whatever was used with the mouse, the next keys are for the drawing',
  async () => {
    await startScreen()
    startWindowManager()
    const answers = {
      openFiles: async () => [],
      saveFile: async () => null,
      openFolder: async () => null,
      confirm: async () => false,
      inform: async () => {},
    }
    const { page, folder, host } = await openQuillmere({ visible: true, ownBrowser: true, answers })
    const path = join(folder, 'sheet.dxf')
    await writeFile(path, drawing())
    host.services.grants.grant(path)
    await page.evaluate((file) => app.openFromFile(file), { path, name: 'sheet.dxf' })
    await page.evaluate(prepare)
    const isOpen = () =>
      page.evaluate(
        () => document.querySelector('dialog[open], select:open, .pop-up, .menu.open') !== null,
      )
    const clicked = () => isReleased || document.querySelector('select:open') !== null
    const arrived = () => app.history.last(2).join() === 'Command:,POINT  location: po'

    let controls = 0
    const astray: unknown[] = []
    for (;;) {
      const control = await page.evaluate(nextControl)
      if (!control) break
      controls += 1
      await hand('mousemove', control.x, control.y, 'click', 1)
      await page.waitForFunction(clicked, { polling: 10 })
      while (await isOpen()) await hand('key', 'Escape')
      await page.evaluate(() => {
        app.resumeTool('select')
        app.lastCommand = 'point'
        app.log('Now typing')
        used = []
      })
      await hand('key', 'Return', 'p', 'o', 'Return')
      const isLost = await page.waitForFunction(arrived, { polling: 10, timeout: 10_000 }).then(
        () => false,
        () => true,
      )
      const wrong = await page.evaluate(() => used)
      if (isLost || wrong.length) astray.push([control.name, wrong])
    }
    expect(astray).toEqual([])
    expect(controls).toBeGreaterThan(90)
  },
)
