/** SYMBOLINSERT: places the symbol picked in the Symbols panel or the palette, again and again until Escape. */
import { placeableBlocks } from '../../../src/core/blocks/blocks.ts'
import { selfReference } from '../../../src/core/blocks/nesting.ts'
import { longerSide } from '../../../src/core/geometry/boxes.ts'
import { boxOfPoints, DEG } from '../../../src/core/geometry/matrix.ts'
import { isSameName } from '../../../src/core/model/names.ts'
import type { Point } from '../../../src/core/model/types.ts'
import { insertSymbol } from '../../../src/core/symbols/insertSymbol.ts'
import { symbolPolylines } from '../../../src/core/symbols/linework.ts'
import type { LibrarySymbol } from '../../../src/core/symbols/symbol.ts'
import { homePath } from '../../app/docState.ts'
import { imagePaths } from '../../app/opening/images.ts'
import { num } from '../../dialogs/numberField.ts'
import { pastePictures } from '../clipboard.ts'
import { isNews } from '../news.ts'
import { hintSymbolScale } from '../scaleHints.ts'
import { previewStroke, Tool, type ToolKey, tracePoints } from '../tool.ts'
import { askedOnPlacing, attribValuesDialog } from './attributeDialog.ts'

/** The preview shows no more lines and points than this: it follows every move of the hand. */
const PREVIEW_OUTLINES = 2000
const PREVIEW_POINTS = 50_000

export class SymbolInsertTool extends Tool {
  /** Stays when the tool ends, so that the last command can be repeated. */
  private symbol: LibrarySymbol | null = null
  private outlines: Point[][] | null = null
  /** The insertion point, once chosen. */
  private at: Point | null = null
  private cursor: Point | null = null
  private isAsking = false

  /** The symbol that is placed from now on. */
  use(symbol: LibrarySymbol): void {
    this.symbol = symbol
    this.outlines = null
  }

  override get prompt(): string {
    if (!this.symbol) return 'SYMBOLINSERT  pick a symbol in the Symbols panel'
    const question = this.at ? 'rotation angle <0>' : 'specify insertion point (Esc to end)'
    return `SYMBOLINSERT  ${this.symbol.name}: ${question}`
  }

  override activate(): void {
    super.activate()
    this.forget()
    if (this.symbol) return
    this.h.toast('Pick a symbol in the Symbols panel (SYMBOLS).')
    this.cancel()
  }

  override deactivate(): void {
    super.deactivate()
    this.forget()
  }

  private forget(): void {
    this.at = null
    this.cursor = null
    this.isAsking = false
  }

  override move(p: Point): void {
    if (!this.symbol) return
    this.cursor = { x: p.x, y: p.y }
    this.vp.requestRender()
  }

  override click(p: Point): void {
    if (!this.symbol || this.isAsking) return
    if (this.at) {
      void this.place(this.angleTo(p))
      return
    }
    this.at = { x: p.x, y: p.y }
    this.vp.lastPoint = this.at
    this.h.refreshPrompt()
  }

  override takeBack(): Point | null {
    const { at } = this
    if (!at || this.isAsking) return null
    this.at = null
    this.vp.lastPoint = null
    return at
  }

  override text(typed: string): boolean {
    if (!this.at) return false
    const angle = num(typed)
    if (angle === null) {
      this.h.toast('SYMBOLINSERT: type the rotation angle in degrees (Enter = 0).')
    } else void this.place(angle)
    return true
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Escape' && key !== 'Enter' && key !== ' ') return false
    if (this.at && key !== 'Escape') void this.place(0)
    else this.cancel()
    return true
  }

  /** Degrees, counter-clockwise from the x axis. */
  private angleTo(p: Point): number {
    return this.at ? Math.atan2(p.y - this.at.y, p.x - this.at.x) / DEG : 0
  }

  private async place(rot: number): Promise<void> {
    const { h, vp, symbol, at } = this
    if (!symbol || !at || this.isAsking) return
    const asked = askedOnPlacing(symbol.entities)
    let values: Map<number, string> | null = new Map()
    if (asked.length) {
      this.isAsking = true
      const question = attribValuesDialog(`Attributes — ${symbol.name}`, asked)
      const answer = await h.answerHere(question.then((typed) => ({ typed })))
      // The tool may run again by now, for something else.
      if (!answer) return
      this.isAsking = false
      values = answer.typed
    }
    if (values) {
      const scale = h.symbolsPanel.scaleOf(symbol)
      const drawing = homePath(h.active)
      const options = { ...this.props(), rot, scale, values, drawing }
      const placed = insertSymbol(h.session, symbol, at, options)
      this.added([placed.insert])
      const box = boxOfPoints((this.outlines ?? previewOf(symbol)).flat())
      const isTold = box !== null && hintSymbolScale(h, symbol, scale * longerSide(box))
      const told = placed.isRenamed
        ? this.newName(symbol.name, placed.block)
        : `${placed.block} placed`
      if (placed.isRenamed && !isTold && isNews(told, vp.doc)) h.toast(told, 9000)
      if (imagePaths(symbol).size) void pastePictures(h, [placed.insert], told)
    }
    this.at = null
    vp.lastPoint = null
    h.refreshPrompt()
    vp.requestRender()
  }

  /** Who changed the block may expect the changed one, and would find two symbols in the count. */
  private newName(name: string, block: string): string {
    const { doc } = this.vp
    const isPlaceable = placeableBlocks(doc).some((own) => isSameName(own, name))
    const reason = isPlaceable
      ? `this drawing has a "${name}" of its own, which INSERT places.`
      : selfReference(doc.blockEdit?.name ?? name)
    return `Placed as "${block}": ${reason}`
  }

  override draw(ctx: CanvasRenderingContext2D): void {
    const { symbol, cursor, at, vp } = this
    if (!symbol || !cursor) return
    this.outlines ??= previewOf(symbol)
    const { x, y } = at ?? cursor
    const scale = this.h.symbolsPanel.scaleOf(symbol)
    const angle = this.angleTo(cursor) * DEG
    const [cos, sin] = [Math.cos(angle) * scale, Math.sin(angle) * scale]
    const { base } = symbol
    const placed = (p: Point): Point => {
      const [dx, dy] = [p.x - base.x, p.y - base.y]
      return { x: x + dx * cos - dy * sin, y: y + dx * sin + dy * cos }
    }
    previewStroke(ctx, vp)
    ctx.beginPath()
    for (const outline of this.outlines) tracePoints(ctx, vp, outline.map(placed))
    ctx.stroke()
    if (!at) return
    ctx.setLineDash([])
    this.line(ctx, at, cursor)
  }
}

function previewOf(symbol: LibrarySymbol): Point[][] {
  let points = 0
  return symbolPolylines(symbol)
    .slice(0, PREVIEW_OUTLINES)
    .filter((outline) => {
      points += outline.length
      return points <= PREVIEW_POINTS
    })
}
