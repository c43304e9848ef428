/** MATCHPROP: one object is picked, and others take its properties until the command ends. */
import {
  defaultMatchSettings,
  MATCH_SETTINGS,
  matchPropsEdit,
} from '../../src/core/edit/matchProps.ts'
import type { Entity, Point } from '../../src/core/model/types.ts'
import { el, modal, orCancel } from '../dialogs/kit.ts'
import { TO_READ, type ToolEvent } from '../viewport/types.ts'
import { Selector } from './modifyTool.ts'
import { Tool, type ToolKey } from './tool.ts'
import type { ToolFamily } from './toolFamily.ts'

class MatchPropTool extends Tool {
  private readonly sel = new Selector(this.vp)
  /** The object as it was when it was picked. */
  private src: Entity | null = null
  /** Kept from one run to the next. */
  private settings = defaultMatchSettings()

  override get prompt(): string {
    return this.src
      ? 'MATCHPROP  select destination object(s) (click or window, S = settings, Enter = done)'
      : 'MATCHPROP  select source object'
  }

  override get choosesObjects(): boolean {
    return true
  }

  override activate(): void {
    super.activate()
    this.src = null
    this.sel.drop()
  }

  override down(p: Point, ev: ToolEvent): void {
    if (this.src) this.sel.down(p, ev)
  }

  override move(p: Point, ev: ToolEvent): void {
    if (this.src) this.sel.move(p, ev)
  }

  override up(p: Point, ev: ToolEvent): void {
    const { vp, src } = this
    if (!src) {
      this.src = vp.pick(ev.raw, { ...TO_READ, byPattern: true })
      if (this.src) this.mark(this.src)
      this.h.refreshPrompt()
      return
    }
    this.sel.up(p, ev)
    const chosen = [...vp.selection]
    vp.selectWithinReach([src.id])
    // A clipped window of a layout and its boundary are only ever selected together.
    const others = chosen.filter((id) => !vp.selection.has(id))
    if (!others.length) return
    const notes = matchPropsEdit(this.h.session, src, others, this.settings)
    if (notes.length) this.h.toast(notes.join(' '))
  }

  override text(typed: string): boolean {
    const entry = typed.trim().toLowerCase()
    if (!this.src || (entry !== 's' && entry !== 'settings')) return false
    void this.editSettings()
    return true
  }

  private async editSettings(): Promise<void> {
    const boxes = MATCH_SETTINGS.map(([key, label]) => {
      const box = el('input', { type: 'checkbox', checked: this.settings[key] })
      return { key, box, row: el('label', null, box, ` ${label}`) }
    })
    const isAccepted = await modal(
      'Property Settings',
      boxes.map(({ row }) => row),
      orCancel('OK'),
    )
    if (isAccepted) for (const { key, box } of boxes) this.settings[key] = box.checked
    this.vp.canvas.focus()
  }

  override key({ key }: ToolKey): boolean {
    if (key !== 'Escape' && key !== 'Enter') return false
    this.cancel()
    return true
  }
}

export const matchTools = {
  create: (host) => ({ matchprop: new MatchPropTool(host) }),
  names: { matchprop: ['ma', 'painter'] },
} satisfies ToolFamily
