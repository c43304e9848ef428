/** GRID and SNAP: the drawing grid, and the points on it that the cursor keeps to. */
import { cleanMajor, cleanSpacing, GRID_STYLES } from '../../src/core/scene/draw/draftingGrid.ts'
import { type GridPatch, setGrid } from './draftingSettings.ts'
import { Tool, type ToolKey } from './tool.ts'
import type { ToolFamily } from './toolFamily.ts'

const NUMBER = /^\+?(\d+(\.\d+)?|\.\d+)(e[+-]?\d+)?$/
const OPTIONS = ['spacing', 'major', 'style'] as const
type Option = (typeof OPTIONS)[number]

function numberIn(entry: string): number | null {
  const text = entry.replace(',', '.')
  return NUMBER.test(text) ? Number(text) : null
}

class GridTool extends Tool {
  override readonly withSelected = 'leaves'
  /** The option that waits for its value. */
  protected ask: Option | null = null

  /** Millimetres on the sheet are set, not drawing units. Inside its window, the grid is the model's. */
  protected get paper(): boolean {
    return this.vp.layout !== null && !this.vp.mspace
  }

  protected get spacing(): number {
    const { gridPaperSpacing, gridSpacing } = this.vp.settings
    return this.paper ? gridPaperSpacing : gridSpacing
  }

  protected get onPaper(): string {
    return this.paper ? ' on paper (mm)' : ''
  }

  override get prompt(): string {
    const { grid, gridMajor, gridStyle } = this.vp.settings
    const { ask, spacing, onPaper } = this
    if (ask === 'spacing') return `GRID  grid spacing${onPaper} <${spacing}>`
    if (ask === 'major') return `GRID  grid lines per major line, 1 to 100 <${gridMajor}>`
    if (ask === 'style') {
      return `GRID  grid style [Lines/Dots] <${gridStyle === 'dots' ? 'Dots' : 'Lines'}>`
    }
    const options = '[ON/OFF/Spacing/Major/Style]'
    const state = `(grid is ${grid ? 'on' : 'off'})`
    return `GRID  specify grid spacing or ${options} <${spacing}> ${state}`
  }

  override activate(): void {
    super.activate()
    this.ask = null
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Escape' && key !== 'Enter') return false
    this.cancel()
    return true
  }

  protected finish(patch: GridPatch, message: string): void {
    const { paper } = this
    this.cancel()
    setGrid(this.h, { ...patch, paper })
    this.h.toast(message, 2500)
  }

  override text(typed: string): boolean {
    const entry = typed.trim().toLowerCase()
    if (!entry) return false
    if (this.ask) this.answer(this.ask, entry)
    else this.choose(entry)
    this.h.refreshPrompt()
    return true
  }

  private answer(option: Option, entry: string): void {
    const number = numberIn(entry)
    if (option === 'spacing') {
      if (!this.takeSpacing(number)) {
        this.h.toast('GRID: the spacing must be a number greater than 0.')
      }
    } else if (option === 'major') {
      const major = cleanMajor(number)
      if (major) this.finish({ major, on: true }, `Major grid line every ${major} lines`)
      else this.h.toast('GRID: requires a whole number from 1 to 100.')
    } else {
      const style = GRID_STYLES.find((name) => name.startsWith(entry))
      if (style) this.finish({ style, on: true }, `Grid style = ${style}`)
      else this.h.toast('GRID: type Lines or Dots.')
    }
  }

  private takeSpacing(number: number | null): boolean {
    const spacing = cleanSpacing(number)
    if (!spacing) return false
    this.finish({ spacing, on: true }, `Grid spacing = ${spacing}${this.paper ? ' mm' : ''}`)
    return true
  }

  private choose(entry: string): void {
    if (entry === 'on') this.finish({ on: true }, 'Grid on')
    else if (entry === 'off') this.finish({ on: false }, 'Grid off')
    else if (!this.takeSpacing(numberIn(entry))) {
      this.ask = OPTIONS.find((option) => option.startsWith(entry)) ?? null
      if (!this.ask) {
        this.h.toast('GRID: type a spacing, ON, OFF, Spacing, Major or Style.')
      }
    }
  }
}

class SnapTool extends GridTool {
  override get prompt(): string {
    const { ask, spacing, onPaper } = this
    if (ask) return `SNAP  snap spacing${onPaper} <${spacing}>`
    const state = `(grid snap is ${this.vp.settings.gridSnap ? 'on' : 'off'})`
    return `SNAP  specify snap spacing or [ON/OFF/Spacing] <${spacing}> ${state}`
  }

  override text(typed: string): boolean {
    const entry = typed.trim().toLowerCase()
    if (!entry) return false
    const spacing = cleanSpacing(numberIn(entry))
    if (spacing) {
      const unit = this.paper ? ' mm' : ''
      this.finish(
        { spacing, snap: true },
        `Snap spacing = ${spacing}${unit} (shared with the grid)`,
      )
    } else if (this.ask) this.h.toast('SNAP: the spacing must be a number greater than 0.')
    else if (entry === 'on') this.finish({ snap: true }, 'Grid snap on')
    else if (entry === 'off') this.finish({ snap: false }, 'Grid snap off')
    else if ('spacing'.startsWith(entry)) this.ask = 'spacing'
    else this.h.toast('SNAP: type a spacing, ON, OFF or Spacing.')
    this.h.refreshPrompt()
    return true
  }
}

export const gridTools = {
  create: (host) => ({ grid: new GridTool(host), gsnap: new SnapTool(host) }),
  names: { grid: [], gsnap: ['sn', 'snap'] },
} satisfies ToolFamily
