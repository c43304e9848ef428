/**
 * A user without a plan: random clicks, keys, commands, undo, tab switches and saves as real events. The walk
 * stops at the first error of the page, lost edit or frozen window. The same seed takes the same way.
 */
import { copyFileSync, readdirSync } from 'node:fs'
import { basename, extname, join } from 'node:path'
import type { KeyInput, Page } from 'puppeteer-core'
import type { Dialogs } from '../../host/shell/shell.ts'
import type { App } from '../../renderer/app/app.ts'
import type { Quillmere } from '../harness/launch.ts'
import { openDrawing } from './openDrawing.ts'
import { Chance } from './random.ts'
import type * as Witness from './witness.ts'

declare global {
  var app: App
  var witness: typeof Witness
}

/** Far longer than anything takes on small drawings, even on a busy machine. */
const FROZEN_MS = 30_000
/** So often everything is ended, and what was done is looked over. */
const EVENTS_BETWEEN_RESTS = 40
/** Lines on their edges may be smoothed in another way. */
const STALE_PIXELS = 60

/** How often each comes; a command is given the points and entries it asks for. */
const EVENTS = {
  command: 30,
  click: 12,
  move: 6,
  drag: 10,
  wheel: 4,
  pan: 2,
  rightClick: 2,
  entry: 6,
  key: 6,
  undo: 12,
  control: 8,
  save: 2,
  tab: 2,
  go: 4,
}
const ANSWERS = { click: 12, entry: 5, drag: 1, move: 2, enter: 3 }

const KEYS: readonly KeyInput[] = ['Enter', 'Escape', 'Delete', ' ', 'Tab', 'ArrowUp', 'F3', 'F8']
const CHORDS: readonly KeyInput[] = ['a', 'c', 'v', 'x', 'y', 'z']
/** What leads into the places of a drawing and out of them, beside the tabs of the layouts. */
const WAYS = ['ms', 'ms', 'ps', 'bedit', 'bsave', 'bclose', 'compare'] as const
/** With these a walk would end, or leave the program. */
const FORBIDDEN = /\b(exit|quit|download)\b/i

/** Answers native dialogs as the same chance has it. */
export class RandomDialogs implements Dialogs {
  folder = ''
  private readonly chance: Chance

  constructor(seed: number) {
    this.chance = new Chance(seed)
  }

  openFiles: Dialogs['openFiles'] = async ({ filters }) => {
    const endings = new Set(filters?.flatMap(({ extensions }) => extensions))
    const files = readdirSync(this.folder)
      .filter((name) => endings.has(extname(name).slice(1).toLowerCase()))
      .sort()
      .map((name) => join(this.folder, name))
    return files.length && this.chance.below(5) ? [this.chance.pick(files)] : []
  }

  saveFile: Dialogs['saveFile'] = async ({ path }) => {
    const extension = /\.\w+$/.exec(path)?.[0] ?? '.dxf'
    if (!this.chance.below(5)) return null
    return join(this.folder, `saved-${this.chance.below(4)}${extension}`)
  }

  openFolder: Dialogs['openFolder'] = async () => (this.chance.below(2) ? this.folder : null)
  confirm: Dialogs['confirm'] = async () => this.chance.below(2) === 1
  inform: Dialogs['inform'] = async () => {}
}

export class Walk {
  /** What was done, one line for each event. */
  readonly done: string[] = []
  private readonly quillmere: Quillmere
  private readonly page: Page
  private readonly chance: Chance
  private readonly places: [x: number, y: number][] = []
  private tools: string[] = []
  private commands: string[] = []
  private answersDue = 0
  /** Opened when only empty ones are left. */
  private readonly drawings: readonly string[]
  private opened = 0

  constructor(quillmere: Quillmere, seed: number, drawings: readonly string[]) {
    this.quillmere = quillmere
    this.drawings = drawings
    this.page = quillmere.page
    this.chance = new Chance(seed)
  }

  /** Answers how many undo steps were made. */
  async run(events: number): Promise<number> {
    await this.quillmere.addModule('test/shake/witness.ts', 'witness')
    this.tools = await this.page.evaluate(() => Object.keys(app.tools))
    this.commands = await this.page.evaluate(() => [...app.commands.names])
    try {
      for (let i = 1; i <= events; i++) {
        await this.unfrozen(this.event())
        this.quillmere.checkErrors()
        await this.expectNothing(() => witness.lostEdit())
        if (i % EVENTS_BETWEEN_RESTS === 0 || i === events) await this.unfrozen(this.rest())
      }
      return await this.page.evaluate(() => witness.stepsMade())
    } catch (error) {
      const last = this.done.slice(-60).join('\n  ')
      throw new Error(`After ${this.done.length} events:\n  ${last}\n${(error as Error).message}`)
    }
  }

  private async expectNothing(look: () => string | null | Promise<string | null>): Promise<void> {
    const fault = await this.unfrozen(this.page.evaluate(look))
    if (fault) throw new Error(fault)
  }

  private unfrozen<Result>(work: Promise<Result>): Promise<Result> {
    let timer: ReturnType<typeof setTimeout>
    const frozen = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error('The window is frozen.')), FROZEN_MS)
    })
    return Promise.race([work, frozen]).finally(() => clearTimeout(timer))
  }

  /** Escape must end whatever goes on; then every drawing, file and picture is looked at. */
  private async rest(): Promise<void> {
    const { page } = this
    this.done.push('rest')
    const isQuiet = () =>
      !document.querySelector('dialog[open], .mtext-box') &&
      app.toolId === 'select' &&
      !app.vp.busy &&
      !app.tabs.some(({ saving }) => saving) &&
      // A drawing that waited for a dialog shows only now.
      Promise.race([
        app.documents.openings.run(() => true),
        new Promise<boolean>((resolve) => setTimeout(resolve, 100, false)),
      ])
    for (let presses = 0; !(await page.evaluate(isQuiet)); presses++) {
      if (presses > 100) {
        const left = await page.evaluate(
          () => `${app.toolId}, ${document.querySelector('dialog[open]')?.textContent}`,
        )
        throw new Error(`Escape does not end it: ${left}`)
      }
      await page.keyboard.press('Escape')
      // Something may be opening or being saved.
      if (presses > 5) await new Promise((resolve) => setTimeout(resolve, 100))
    }
    await this.expectNothing(() => witness.lostEdit())
    await this.expectNothing(() => witness.unsavedEdit())
    // Else the walk soon loses sight of the drawing.
    if (this.chance.below(2)) await this.type('ze')
    const stale = await page.evaluate(() => witness.stalePixels())
    if (stale.count > STALE_PIXELS) {
      throw new Error(`The picture was stale in ${stale.count} pixels: ${stale.places}`)
    }
    this.quillmere.checkErrors()
    const isEmpty = () => app.tabs.every(({ doc }) => !doc.entities.length)
    if (await page.evaluate(isEmpty)) await this.openAnother()
  }

  /** A copy with a name of its own: nothing that was saved before stands in its place. */
  private async openAnother(): Promise<void> {
    const drawing = this.chance.pick(this.drawings)
    const copy = join(this.quillmere.folder, `${++this.opened}-${basename(drawing)}`)
    copyFileSync(drawing, copy)
    this.done.push(`open ${basename(copy)}`)
    await openDrawing(this.quillmere, copy)
  }

  private async event(): Promise<void> {
    const { page, chance } = this
    const dialog = await page.evaluate(() => document.querySelector('dialog[open]') !== null)
    let kind: keyof typeof EVENTS | keyof typeof ANSWERS
    if (dialog && chance.below(3)) kind = 'control'
    else if (this.answersDue > 0) kind = chance.weighted(ANSWERS)
    else kind = chance.weighted(EVENTS)
    this.answersDue--
    const done = await this[kind]()
    this.done.push(done)
    // What was asked for a moment later, such as a frame, belongs to this event.
    await page.evaluate(
      () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve))),
    )
  }

  /** Somewhere on the canvas, mostly on an object, or where the hand has been. */
  private async place(): Promise<[x: number, y: number]> {
    const { chance, places } = this
    if (places.length && chance.below(5) === 0) return chance.pick(places)
    if (chance.below(5) < 3) {
      const at = await this.page.evaluate((luck) => witness.gripPlace(luck), chance.next())
      if (at) return at
    }
    const { left, top, width, height } = await this.page.evaluate(() =>
      app.vp.canvas.getBoundingClientRect().toJSON(),
    )
    const at = [left + chance.below(width), top + chance.below(height)].map(Math.round)
    places.push([at[0], at[1]])
    if (places.length > 12) places.shift()
    return [at[0], at[1]]
  }

  private async move(): Promise<string> {
    const at = await this.place()
    await this.page.mouse.move(...at)
    return `move ${at}`
  }

  private async click(): Promise<string> {
    const at = await this.place()
    const count = this.chance.below(12) ? 1 : 2
    await this.page.mouse.click(...at, { count })
    return `click ${at}${count > 1 ? ' twice' : ''}`
  }

  private async rightClick(): Promise<string> {
    const at = await this.place()
    await this.page.mouse.click(...at, { button: 'right' })
    return `right click ${at}`
  }

  private async drag(button: 'left' | 'middle' = 'left'): Promise<string> {
    const { mouse } = this.page
    const from = await this.place()
    const to = await this.place()
    await mouse.move(...from)
    await mouse.down({ button })
    await mouse.move(...to, { steps: 3 })
    await mouse.up({ button })
    return `drag ${button} ${from} to ${to}`
  }

  private pan(): Promise<string> {
    return this.drag('middle')
  }

  private async wheel(): Promise<string> {
    const at = await this.place()
    const deltaY = this.chance.pick([-300, -100, 100, 300])
    await this.page.mouse.move(...at)
    await this.page.mouse.wheel({ deltaY })
    return `wheel ${deltaY} at ${at}`
  }

  private async type(text: string): Promise<string> {
    await this.page.keyboard.type(text)
    await this.page.keyboard.press('Enter')
    return `type ${text}`
  }

  private async command(): Promise<string> {
    const { chance } = this
    const isTool = chance.below(4) > 0
    if (isTool && chance.below(3) === 0) await this.chord('a')
    this.answersDue = isTool ? 1 + chance.below(7) : 0
    return this.type(chance.pick(isTool ? this.tools : this.commands))
  }

  /** What a command may ask for: a point, a number, an option, a text, or nothing more. */
  private entry(): Promise<string> {
    const { chance } = this
    const number = () => String(chance.below(400) / 4 - 20)
    const letters = 'abcdefghijklmnopqrstuvwxyz'
    const entries = [
      '',
      '',
      number(),
      `${number()},${number()}`,
      `@${number()},${number()}`,
      `@${number()}<${chance.below(24) * 15}`,
      letters[chance.below(letters.length)],
      chance.pick(['Room 12', '0', '-1', '1e9', 'all', 'p', '%%c12']),
    ]
    return this.type(chance.pick(entries))
  }

  private async enter(): Promise<string> {
    await this.page.keyboard.press('Enter')
    return 'press Enter'
  }

  private async key(): Promise<string> {
    const key = this.chance.pick(KEYS)
    await this.page.keyboard.press(key)
    return `press ${key}`
  }

  private async chord(key: KeyInput): Promise<string> {
    const { keyboard } = this.page
    await keyboard.down('Control')
    await keyboard.press(key)
    await keyboard.up('Control')
    return `press Ctrl+${key}`
  }

  private undo(): Promise<string> {
    return this.chord(this.chance.below(3) ? 'z' : this.chance.pick(CHORDS))
  }

  /** Into a layout, one of its windows, a block or a comparison, or back. */
  private async go(): Promise<string> {
    const { page, chance } = this
    if (chance.below(2)) {
      const tabs = await page.$$('#spacebar:not([hidden]) [role=tab]')
      // A drawing without a sheet has nowhere to go.
      if (tabs.length < 2) return this.chord('Tab')
      const tab = chance.pick(tabs)
      await tab.click()
      return `layout ${await tab.evaluate(({ textContent }) => textContent)}`
    }
    const way = await this.type(chance.pick(WAYS))
    // Whatever dialog asks is content with its first answer.
    if (await page.$('dialog[open]')) await page.keyboard.press('Enter')
    return way
  }

  private save(): Promise<string> {
    return this.chord('s')
  }

  private tab(): Promise<string> {
    return this.chord(this.chance.pick(['Tab', 'Tab', 'Tab', 'Tab', 'n', 'o', 'w']))
  }

  /** Anything that can be clicked, in a dialog or menu when one is open; a menu is followed for `most` clicks. */
  private async control(most = 3): Promise<string> {
    if (!most) return 'no more'
    const { page, chance } = this
    const found = await page.evaluate(() => {
      const menus = [...document.querySelectorAll<HTMLElement>('.drop')]
      const menu = menus.find((drop) => drop.checkVisibility())
      const root = document.querySelector('dialog[open]') ?? menu ?? document
      const all = root.querySelectorAll<HTMLElement>(
        'button, select, input, textarea, summary, [role=tab], [role=menuitem], [tabindex="0"]',
      )
      return [...all].flatMap((element) => {
        const { left, top, width, height } = element.getBoundingClientRect()
        const [x, y] = [left + width / 2, top + height / 2]
        const isReached = width > 0 && element.contains(document.elementFromPoint(x, y))
        if (!isReached || element === app.vp.canvas) return []
        const text = element.textContent || element.title || element.ariaLabel || element.id
        const isField = element.matches('textarea, input:not([type=checkbox], [type=radio])')
        const isList = element.matches('select')
        return [{ x, y, text: text.trim().slice(0, 40), isField, isList }]
      })
    })
    const controls = found.filter(({ text }) => !FORBIDDEN.test(text))
    if (!controls.length) return 'no control'
    const { x, y, text, isField, isList } = chance.pick(controls)
    await page.mouse.click(x, y)
    if (isList) {
      for (let i = chance.below(4); i > 0; i--) await page.keyboard.press('ArrowDown')
      await page.keyboard.press('Enter')
    }
    const done = `control "${text}"${isField ? `, ${await this.entry()}` : ''}`
    // Any other event would close a menu that has opened.
    const isMenu = () =>
      [...document.querySelectorAll('.drop')].some((drop) => drop.checkVisibility())
    return (await page.evaluate(isMenu)) ? `${done}, ${await this.control(most - 1)}` : done
  }
}
