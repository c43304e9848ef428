/** The tool panel as a small window over the drawing, dragged by its title and docked at a side. */
import { clampPos, DOCK_SNAP, dockSideAt } from '../../../src/core/toolPanel/placement.ts'
import { storeSetting } from '../../app/settings.ts'
import { el, followDrag } from '../../dialogs/kit.ts'
import type { ToolModes } from './toolModes.ts'

export class FloatingPanel {
  /** Its corner in the window; null until it floats for the first time. */
  pos: { x: number; y: number } | null = null
  readonly strip: HTMLElement
  private readonly hint = el('div', { class: 'dock-hint', hidden: true })
  private readonly stage = document.getElementById('stage') as HTMLElement
  private readonly modes: ToolModes

  constructor(modes: ToolModes) {
    this.modes = modes
    const isOwn = ({ target }: Event) =>
      modes.mode === 'float' && !(target as Element).closest('button')
    this.strip = el(
      'div',
      {
        class: 'strip',
        title:
          'Drag to move the tool panel. Drop it on the left or right edge of the drawing, or double-click here, to dock it.',
        onpointerdown: (event: PointerEvent) => {
          if (event.button === 0 && isOwn(event)) this.drag(event)
        },
        ondblclick: (event: MouseEvent) => {
          if (isOwn(event)) modes.dock(modes.panel.toolPlacement)
        },
      },
      el('span', { class: 'name', text: 'Tools' }),
    )
    this.stage.append(this.hint)
  }

  /** Keeps the panel in the window, where it was or at its first place. */
  stay(): void {
    if (!this.pos) {
      const { left, top } = this.stage.getBoundingClientRect()
      this.pos = { x: left + DOCK_SNAP + 16, y: top + 8 }
    }
    this.moveTo(this.pos.x, this.pos.y)
  }

  leave(): void {
    const { style } = this.modes.panel.box
    style.left = ''
    style.top = ''
  }

  private moveTo(x: number, y: number): void {
    const { box } = this.modes.panel
    const held = clampPos(x, y, box.offsetWidth, box.offsetHeight, innerWidth, innerHeight)
    this.pos = { x: Math.round(held.x), y: Math.round(held.y) }
    box.style.left = `${this.pos.x}px`
    box.style.top = `${this.pos.y}px`
  }

  private drag(press: PointerEvent): void {
    const { modes, strip } = this
    const { box } = modes.panel
    const before = this.pos
    const start = box.getBoundingClientRect()
    const grab = { x: press.clientX - start.left, y: press.clientY - start.top }
    let side: 'left' | 'right' | null = null
    modes.close()
    const moved = ({ clientX, clientY }: PointerEvent, isDragged: boolean) => {
      this.moveTo(clientX - grab.x, clientY - grab.y)
      if (!isDragged) return
      side = dockSideAt(box.getBoundingClientRect(), this.stage.getBoundingClientRect())
      this.hint.hidden = side === null
      this.hint.dataset.side = side ?? ''
      this.hint.classList.toggle('narrow', modes.floatLayout === 'rail')
    }
    const ended = (event: PointerEvent) => {
      this.hint.hidden = true
      const docksAt = event.type === 'pointerup' ? side : null
      // The next time it floats, it is where it was before it was dragged away to dock.
      if (docksAt && before) this.moveTo(before.x, before.y)
      storeSetting('tools.floatPos', this.pos)
      if (docksAt) modes.dock(docksAt, 'full')
    }
    followDrag(press, strip, { moved, ended })
  }
}
