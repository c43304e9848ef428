/** The menu of the tool panel's forms, which also offers the groups that have no room in the row. */
import { LAYOUT_LABELS, LAYOUTS } from '../../../src/core/toolPanel/placement.ts'
import { groupLabel } from '../../../src/core/toolPanel/toolLayout.ts'
import { choosing, el, popUp } from '../../dialogs/kit.ts'
import { EDGE } from '../../dialogs/popMenu.ts'
import { iconSvg } from '../icons.ts'
import type { ToolModes } from './toolModes.ts'

const GAP = 2

const tick = (isOn: boolean) =>
  el('span', { class: 'tick', 'aria-hidden': true, text: isOn ? '✓' : '' })

export function openLayoutMenu(modes: ToolModes): void {
  const { dots } = modes
  const groups = modes.wrapped.map((key) =>
    el(
      'button',
      {
        type: 'button',
        role: 'menuitem',
        'data-hue': key,
        title: `${groupLabel(key)} tools`,
        onclick: choosing(() => {
          modes.close()
          modes.toggleFlyout(key, dots, true)
        }),
      },
      el('span', { class: 'tick' }, iconSvg(modes.railIcon(key), 16)),
      groupLabel(key),
    ),
  )
  const layouts = LAYOUTS.map((layout) => {
    const isCurrent = layout === modes.layoutChoice
    const choose = () => {
      modes.setLayout(layout)
      dots.focus()
    }
    return el(
      'button',
      {
        type: 'button',
        role: 'menuitemradio',
        'aria-checked': String(isCurrent),
        onclick: choosing(choose),
      },
      tick(isCurrent),
      LAYOUT_LABELS[layout],
    )
  })
  // The focus comes back here.
  dots.focus()
  const menu = popUp(
    dotsPlace(dots),
    groups,
    groups.length > 0 && el('hr'),
    layouts,
    modes.mode !== 'full' && [el('hr'), ...opacityItems(modes)],
  )
  menu.ariaLabel = 'Tool panel layout'
  place(menu, modes)
  menu.querySelector<HTMLElement>('[aria-checked="true"]')?.focus()
}

function dotsPlace(dots: HTMLElement) {
  const { left, bottom } = dots.getBoundingClientRect()
  return { clientX: left, clientY: bottom + GAP }
}

function opacityItems(modes: ToolModes): HTMLElement[] {
  const shown = el('span', { class: 'value', text: `${modes.opacity} %` })
  const slider = el('input', {
    type: 'range',
    min: 30,
    max: 100,
    step: 5,
    value: modes.opacity,
    'aria-label': 'Tool panel opacity over the drawing',
    oninput: () => {
      modes.setOpacity(slider.valueAsNumber, modes.opHover, false)
      shown.textContent = `${modes.opacity} %`
    },
    onchange: () => modes.setOpacity(slider.valueAsNumber),
  })
  const title =
    modes.mode === 'float'
      ? 'Opacity of the floating tool panel'
      : 'Opacity of the tool flyouts over the drawing'
  const mark = tick(modes.opHover)
  const hover = el(
    'button',
    {
      type: 'button',
      role: 'menuitemcheckbox',
      'aria-checked': String(modes.opHover),
      title: 'Show the tools fully opaque while the pointer is over them',
      onclick: () => {
        modes.setOpacity(modes.opacity, !modes.opHover)
        mark.textContent = modes.opHover ? '✓' : ''
        hover.ariaChecked = String(modes.opHover)
      },
    },
    mark,
    'Opaque on hover',
  )
  return [el('label', { class: 'opacity', title }, 'Opacity', slider, shown), hover]
}

/** Beside a floating panel, so that its opacity can be watched. */
function place(menu: HTMLElement, { mode, panel }: ToolModes): void {
  if (mode !== 'float') return
  const { left, right, top } = panel.box.getBoundingClientRect()
  const { width, height } = menu.getBoundingClientRect()
  const fits = right + EDGE + width <= innerWidth
  menu.style.left = `${fits ? right + EDGE : Math.max(EDGE, left - EDGE - width)}px`
  menu.style.top = `${Math.max(EDGE, Math.min(top, innerHeight - EDGE - height))}px`
}
