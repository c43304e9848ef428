/**
 * The icons of the window, all of one hand: line drawings in the colour of the text around them, with one
 * accent that the style sheet colours.
 */
import { DRAWINGS } from './iconDrawings.ts'

const SVG = 'http://www.w3.org/2000/svg'

/** What every icon has besides its size. The name is on the button that holds it. */
const SVG_ATTRS: Readonly<Record<string, string>> = {
  viewBox: '0 0 24 24',
  fill: 'none',
  stroke: 'currentColor',
  'stroke-width': '1.75',
  'stroke-linecap': 'round',
  'stroke-linejoin': 'round',
  class: 'icon',
  'aria-hidden': 'true',
}

/** The inner markup of each icon. */
export const ICONS = DRAWINGS

/** A framed question mark for what has no drawing. */
const FALLBACK_ICON =
  '<path d="M5 5h14v14H5zM9.5 10a2.5 2.5 0 1 1 3.6 2.2q-1.1.6-1.1 1.5M12 16.25v.1"/>'

const isDrawn = (id: string) => Object.hasOwn(ICONS, id)

function iconMarkup(id: string): string {
  return isDrawn(id) ? ICONS[id] : FALLBACK_ICON
}

export function iconSvg(id: string, size = 20): SVGSVGElement {
  const icon = document.createElementNS(SVG, 'svg')
  for (const [name, value] of Object.entries(SVG_ATTRS)) icon.setAttribute(name, value)
  icon.setAttribute('width', String(size))
  icon.setAttribute('height', String(size))
  icon.innerHTML = iconMarkup(id)
  if (!isDrawn(id)) icon.dataset.fallback = ''
  return icon
}

/** The same as text, for panels that are built from text. */
export function iconHtml(id: string, width = 20, height = width): string {
  const attributes = Object.entries({ ...SVG_ATTRS, width, height })
  const written = attributes.map(([name, value]) => `${name}="${value}"`)
  return `<svg ${written.join(' ')}>${iconMarkup(id)}</svg>`
}
