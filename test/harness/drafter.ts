/** A hand at the drawing board: clicks at points of the drawing, types, and reads what came of it. */
import type { Page } from 'puppeteer-core'
import { expect } from 'vitest'
import type { App } from '../../renderer/app/app.ts'
import type * as Entities from '../../src/core/model/entities.ts'
import type { Entity, Point } from '../../src/core/model/types.ts'
import type { Quillmere } from './launch.ts'

declare global {
  var app: App
  var entities: typeof Entities
}

export class Drafter {
  private readonly quillmere: () => Quillmere

  constructor(quillmere: () => Quillmere) {
    this.quillmere = quillmere
  }

  get page(): Page {
    return this.quillmere().page
  }

  /**
   * A new drawing of these objects without object snaps, ten pixels to a unit, (0, 0) at (300, 400) of
   * the canvas.
   */
  async draw(make: () => Entity[] = () => []): Promise<void> {
    if (!(await this.page.evaluate(() => 'entities' in globalThis))) {
      await this.quillmere().addModule('src/core/model/entities.ts', 'entities')
    }
    await this.page.evaluate(`(async () => {
      const before = app.active
      app.newDrawing()
      before?.session.markSaved()
      if (before) await app.closeTab(before)
      const made = (${make})()
      if (made.length) app.session.transact('Before', (tx) => { for (const e of made) tx.add(e) })
      const { vp } = app
      vp.settings.snap = false
      const { width, height } = vp.view
      vp.view = { ...vp.view, zoom: 10, cx: (width / 2 - 300) / 10, cy: (400 - height / 2) / 10 }
      vp.requestRender()
      vp.emit('view')
    })()`)
  }

  /** Where a point of the drawing is in the page. */
  place(x: number, y: number): Promise<Point> {
    return this.page.evaluate(
      (p) => {
        const { left, top } = app.vp.canvas.getBoundingClientRect()
        const seen = app.vp.toScreen(p)
        return { x: seen.x + left, y: seen.y + top }
      },
      { x, y },
    )
  }

  async move(x: number, y: number): Promise<void> {
    const at = await this.place(x, y)
    await this.page.mouse.move(at.x, at.y)
  }

  async click(...points: [x: number, y: number][]): Promise<void> {
    for (const [x, y] of points) {
      const at = await this.place(x, y)
      await this.page.mouse.click(at.x, at.y)
    }
  }

  async doubleClick(x: number, y: number): Promise<void> {
    const at = await this.place(x, y)
    await this.page.mouse.click(at.x, at.y, { count: 2 })
  }

  async drag(from: [number, number], to: [number, number]): Promise<void> {
    await this.move(...from)
    await this.page.mouse.down()
    await this.move((from[0] + to[0]) / 2, (from[1] + to[1]) / 2)
    await this.move(...to)
    await this.page.mouse.up()
  }

  /** Each entry followed by Enter. */
  async type(...entries: string[]): Promise<void> {
    for (const entry of entries) {
      await this.page.keyboard.type(entry)
      await this.page.keyboard.press('Enter')
    }
  }

  async press(...keys: ('Enter' | 'Escape')[]): Promise<void> {
    for (const key of keys) await this.page.keyboard.press(key)
  }

  undo(): Promise<void> {
    return this.withControl('z')
  }

  redo(): Promise<void> {
    return this.withControl('y')
  }

  private async withControl(key: 'y' | 'z'): Promise<void> {
    const { keyboard } = this.page
    await keyboard.down('Control')
    await keyboard.press(key)
    await keyboard.up('Control')
  }

  /** The objects as short texts, such as "LINE 0,0 10,5". */
  objects(): Promise<string[]> {
    return this.page.evaluate(() => {
      const n = (value: number) => Number(value.toFixed(3)) + 0
      const point = (p: { x: number; y: number }) => `${n(p.x)},${n(p.y)}`
      return app.doc.entities.map((e) => {
        switch (e.type) {
          case 'LINE':
            return `LINE ${point(e.p1)} ${point(e.p2)}`
          case 'CIRCLE':
            return `CIRCLE ${point(e.c)} r${n(e.r)}`
          case 'ARC':
            return `ARC ${point(e.c)} r${n(e.r)} ${n(e.a0)}..${n(e.a1)}`
          case 'ELLIPSE':
            return `ELLIPSE ${point(e.c)} ${point(e.major)} ${n(e.ratio)}`
          case 'LWPOLYLINE': {
            const vertices = e.vertices.map((v) => point(v) + (v.bulge ? `b${n(v.bulge)}` : ''))
            return `${e.closed ? 'CLOSED' : 'OPEN'} ${vertices.join(' ')}`
          }
          case 'XLINE':
          case 'RAY':
            return `${e.type} ${point(e.p)} ${point(e.dir)}`
          case 'TEXT':
          case 'MTEXT':
            return `${e.type} ${point(e.p)} h${n(e.height)} ${e.text}`
          default:
            return e.type
        }
      })
    })
  }

  prompt(): Promise<string> {
    return this.page.evaluate(async () => {
      // The prompt follows a click a moment later.
      await new Promise((resolve) => setTimeout(resolve))
      return document.getElementById('prompt')?.textContent ?? ''
    })
  }

  toast(): Promise<string> {
    return this.page.evaluate(() => document.getElementById('toast')?.textContent ?? '')
  }

  /** Waits until a copy is made, and answers what the user reads. */
  async copied(): Promise<string> {
    await expect.poll(() => this.toast()).toMatch('copied')
    return this.toast()
  }

  /** The labels of the undo steps made since the drawing was shown. */
  steps(): Promise<string[]> {
    return this.page.evaluate(() =>
      app.session.undoStack.map(({ label }) => label).filter((label) => label !== 'Before'),
    )
  }
}
