/**
 * The drawings of the icons, on a grid of 24 by 24 units. Shapes stay between 2.5 and 21.5, a full one is
 * 16 to 17 wide, details lie 3 apart. Each shows what its command does to the drawing, with one accent at
 * most. Dotted is what was there before, a line of reference, or a markup.
 */
import type { AppCommandId, ToolId } from '../../src/core/toolPanel/commands.ts'

const stroke = (...shapes: string[]) => `<path d="${shapes.join('')}"/>`
const accent = (...shapes: string[]) => `<path class="accent" d="${shapes.join('')}"/>`

const DOTTED = 'stroke-dasharray="2.2 2.8"'
const dotted = (...shapes: string[]) => `<path ${DOTTED} d="${shapes.join('')}"/>`
const accentDotted = (...shapes: string[]) =>
  `<path class="accent" ${DOTTED} d="${shapes.join('')}"/>`

const FILLED = 'fill="currentColor"'
type Spot = readonly [x: number, y: number]
const gripDots = (spots: readonly Spot[]) => spots.map(([x, y]) => circle(x, y, 0.9)).join('')
const dots = (...spots: Spot[]) => `<path ${FILLED} d="${gripDots(spots)}"/>`
const accentDots = (...spots: Spot[]) => `<path class="accent" ${FILLED} d="${gripDots(spots)}"/>`

const rounded = (value: number) => Math.round(value * 100) / 100

function circle(x: number, y: number, r: number): string {
  return `M${rounded(x - r)} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0z`
}

const box = (x: number, y: number, width: number, height = width) =>
  `M${x} ${y}h${width}v${height}h${-width}z`

/** An open arrowhead with its tip at a place, pointing in a direction in degrees, clockwise from right. */
function arrow(x: number, y: number, direction: number, size = 4.5): string {
  const arm = (turn: number) => {
    const angle = ((direction + 180 + turn) * Math.PI) / 180
    return `${rounded(x + size * Math.cos(angle))} ${rounded(y + size * Math.sin(angle))}`
  }
  return `M${arm(45)}L${x} ${y}L${arm(-45)}`
}

/** The same shape at places around a centre, the first at the top. */
const around = (
  count: number,
  radius: number,
  y: number,
  shape: (x: number, y: number) => string,
) =>
  Array.from({ length: count }, (_, at) => {
    const angle = ((at / count) * 2 - 0.5) * Math.PI
    return shape(rounded(12 + radius * Math.cos(angle)), rounded(y + radius * Math.sin(angle)))
  })

const SLASHED = stroke('M4.5 3.5l15 17')
const FOLDED_PAGE = 'M8.5 20.5H4.5V3.5h8l5 5V11M12.5 3.5v5h5'
const CHAIN_LINK =
  'M13.75 14.5h-.5a2.75 2.75 0 0 0 0 5.5h.5M17.25 14.5h.5a2.75 2.75 0 0 1 0 5.5h-.5M14.25 17.25h2.5'
const MAGNIFIER = 'M15.6 15.6l4.9 4.9'
const BULB = 'M9 16.5c0-2.2-3-3.4-3-7a6 6 0 0 1 12 0c0 3.6-3 4.8-3 7zM10 20.5h4'
const PRINTER = 'M7 8.5v-5h10v5M7 16.5H3.5v-8h17v8H17M7 13.5h10v7H7z'
const PADLOCK = box(5, 11, 14, 9.5)

const copies = around(5, 6.8, 12.5, (x, y) => circle(x, y, 2))

/** Every button has one; the others are named by what they show. */
export const DRAWINGS: Readonly<Record<ToolId | AppCommandId, string> & Record<string, string>> = {
  // Selecting
  select: stroke('M4.5 4.5l15.5 6-6.4 3.1-3.1 6.4z'),
  pan: stroke(
    'M8 14V6.5a1.5 1.5 0 0 1 3 0v5M11 11.5V5a1.5 1.5 0 0 1 3 0v6.5M14 11.5V6a1.5 1.5 0 0 1 3 0v5.5',
    'M17 11.5v-3a1.5 1.5 0 0 1 3 0v6a6 6 0 0 1-6 6h-1.6a6 6 0 0 1-4.9-2.5l-3.3-4.6a1.5 1.5 0 0 1 2.4-1.8L8 14',
  ),

  // Drawing
  line: stroke('M5 19L19 5') + accentDots([5, 19], [19, 5]),
  xline: stroke('M4 20L20 4', arrow(20, 4, -45), arrow(4, 20, 135)) + accentDots([12, 12]),
  ray: stroke('M5 19L20 4', arrow(20, 4, -45)) + accentDots([5, 19]),
  pline:
    stroke('M4.5 18.5l5-12 5 9 5-10') +
    accentDots([4.5, 18.5], [9.5, 6.5], [14.5, 15.5], [19.5, 5.5]),
  rect: stroke(box(4.5, 6, 15, 12)) + accentDots([4.5, 18], [19.5, 6]),
  circle: stroke(circle(12, 12, 8)) + accentDots([12, 12]),
  arc: stroke('M5 19A14 14 0 0 1 19 5') + accentDots([5, 19], [9.1, 9.1], [19, 5]),
  ellipse: stroke('M3.5 12a8.5 5.5 0 1 0 17 0a8.5 5.5 0 1 0-17 0z') + accentDots([12, 12]),
  polygon: stroke('M12 4l8.1 5.9L17 19.4H7L3.9 9.9z') + accentDots([12, 12.5]),
  spline:
    stroke('M4.5 16.5C6.5 3.5 10.5 5 12 12s5.5 8.5 7.5-4.5') +
    accentDots([4.5, 16.5], [12, 12], [19.5, 7.5]),
  donut: stroke(circle(12, 12, 8)) + accent(circle(12, 12, 3.5)),
  divide:
    stroke('M3.5 16.5a10 10 0 0 1 17 0') + accent('M12 8.5v6M6.1 10l2.7 5.5M17.9 10l-2.7 5.5'),
  point: stroke('M12 4v4M12 16v4M4 12h4M16 12h4') + accentDots([12, 12]),
  text: stroke('M12 5v14.5M9 19.5h6') + accent('M5 8.5V5h14v3.5'),
  mtext: stroke('M7 6v12M14.5 6h6M14.5 12h6M14.5 18h6') + accent('M3.5 6h7'),
  hatch: stroke(box(4, 4, 16)) + accent('M7.5 11.5l4-4M7.5 16.5l9-9M12.5 16.5l4-4'),

  // Modifying
  move:
    dotted(box(3.5, 14, 6.5)) +
    stroke('M6.75 17.25L12.75 11.25', arrow(12.75, 11.25, -45, 4)) +
    accent(box(14.5, 3.5, 6)),
  copy: stroke('M6 14.5H3.5v-11h11V6') + accent(box(9.5, 9.5, 11)),
  rotate: stroke('M4.5 13a7.5 7.5 0 1 0 2.2-5.3L4.5 9.9M4.5 4.9v5h5') + accentDots([12, 13]),
  align: dotted('M3.5 20h17') + stroke(box(5, 4, 5, 12.5)) + accent(box(14, 9.5, 5, 7)),
  scale:
    stroke(box(3.5, 14, 6.5), 'M12 12l4.5-4.5', arrow(16.5, 7.5, -45, 4)) +
    accent('M3.5 10.5v-7h17v17h-7'),
  mirror: dotted('M12 3.5v17') + stroke('M8.5 6.5v11h-5z') + accent('M15.5 6.5v11h5z'),
  offset: stroke('M3.5 20.5a17 17 0 0 1 17-17') + accent('M10.5 20.5a10 10 0 0 1 10-10'),
  trim: stroke('M10.5 3.5v17M3.5 12h7') + dotted('M13.5 12h7') + accent('M14.5 9l6 6M20.5 9l-6 6'),
  extend: stroke('M20.5 3.5v17M3.5 12h5') + accent('M8.5 12h8.5', arrow(17, 12, 0, 5)),
  explode: stroke('M5 19.5h14') + accent('M9 4.5l-5 10M15 4.5l5 10'),
  erase: stroke('M8 17l-4.5-4.5 9-9 7 7L13 17zM3.5 20.5h17') + accent('M8 8l7 7'),
  fillet:
    dotted('M4.5 11.5v-7h7') +
    stroke('M4.5 20.5v-4M16.5 4.5h4') +
    accent('M4.5 16.5a12 12 0 0 1 12-12'),
  chamfer: dotted('M4.5 11.5v-7h7') + stroke('M4.5 20.5v-4M16.5 4.5h4') + accent('M4.5 16.5l12-12'),
  break: stroke('M3.5 12H7M17 12h3.5') + accent('M9 17l2-10M13 17l2-10'),
  breakatpoint: stroke('M3.5 12h3.5M17 12h3.5') + accent(circle(12, 12, 2.25)),
  pedit: stroke('M3.5 19.5L8 10M12 10l3.5 6.5 5-11') + accent(box(7.5, 4.5, 5)),
  join: stroke('M3.5 12h6M20.5 12h-6') + accent(arrow(9.75, 12, 0, 5), arrow(14.25, 12, 180, 5)),
  lengthen:
    stroke('M3.5 17.5h8M3.5 8h17', arrow(20.5, 8, 0, 5)) + accent('M11.5 14.5v6M11.5 17.5h9'),
  stretch: dotted('M11 7v10') + accent(box(3.5, 7, 17, 10)),
  arrayrect: stroke(box(4, 4, 6)) + accent(box(14, 4, 6), box(4, 14, 6), box(14, 14, 6)),
  arraypolar: stroke(copies[0]) + dots([12, 12.5]) + accent(...copies.slice(1)),
  arraypath:
    stroke('M3.5 20.5c5 0 14-2 17-9') + accent(box(3.5, 11.5, 5), box(9.5, 8, 5), box(15, 3.5, 5)),
  matchprop:
    stroke('M20.5 3.5l-8 8') +
    accent(
      'M9.5 11.5a3.5 3.5 0 0 1 3.5 3.5c0 4-4.5 5.5-9.5 5.5 1.5-1 2.5-2.5 2.5-5.5a3.5 3.5 0 0 1 3.5-3.5z',
    ),

  // Blocks and references
  block:
    stroke('M4.5 7.75v8.5l7.5 4.25 7.5-4.25v-8.5M12 12v8.5') +
    accent('M12 3.5l7.5 4.25L12 12 4.5 7.75z'),
  insert:
    stroke('M4.5 11.5v5l7.5 4 7.5-4v-5l-7.5 4zM12 15.5v5') +
    accent('M12 3.5v8', arrow(12, 11.5, 90)),
  attdef: stroke('M3.5 12l5-7h12v14h-12z') + accent('M11 15.5l3.25-7.5 3.25 7.5M12 13.25h4.5'),
  eattedit:
    stroke('M10.5 19h-2l-5-7 5-7h12v4.5') + accent('M12.5 20.5l.7-3.2 4.8-4.8 2.5 2.5-4.8 4.8z'),
  xattach: stroke(FOLDED_PAGE) + accent(CHAIN_LINK),

  // Dimensions and leaders
  dimlinear:
    stroke('M4 7v13M20 7v13M4 13.5h16', arrow(4, 13.5, 180), arrow(20, 13.5, 0)) +
    accent('M9.5 6.5h5'),
  dimaligned:
    stroke('M5 14.5l6 6M14.5 5l6 6M7 16.5L16.5 7', arrow(7, 16.5, 135, 4), arrow(16.5, 7, -45, 4)) +
    accent('M6 9.5L9.5 6'),
  dimangular:
    stroke('M20.5 19.5h-17L13 3.5M15.5 19.5a12 12 0 0 0-5.85-10.3', arrow(15.5, 19.5, 86, 4)) +
    accent('M16.5 9l3 3.5'),
  dimarc:
    stroke('M3.6 10.5a13 13 0 0 1 16.8 0', arrow(3.6, 10.5, 140, 4), arrow(20.4, 10.5, 40, 4)) +
    accent('M5.5 19a8.5 8.5 0 0 1 13 0'),
  dimradius: stroke('M12 12l5.65-5.65', arrow(17.65, 6.35, -45)) + accent(circle(12, 12, 8)),
  dimjogged:
    stroke('M3.5 20.5l6-6v-3.5h3.5l3-3', arrow(16, 8, -45, 4)) +
    accent('M7.5 3.5a15 15 0 0 1 13 13'),
  dimcenter: stroke('M12 9v6M9 12h6') + accent(circle(12, 12, 8)),
  dimdiameter:
    stroke('M6.35 17.65l11.3-11.3', arrow(17.65, 6.35, -45, 4), arrow(6.35, 17.65, 135, 4)) +
    accent(circle(12, 12, 8)),
  dimordinate: stroke('M8 18h12.5M12.5 11h3l3-4.5h2M4.5 14.5v-11') + accentDots([4.5, 18], [9, 11]),
  dimcontinue:
    stroke('M4 9v11M12 9v11M20 9v11M4 14.5h16', arrow(4, 14.5, 180, 4), arrow(20, 14.5, 0, 4)) +
    accent('M6.5 5h3M14.5 5h3'),
  dimbaseline:
    stroke('M4 5v15.5M20 5v15.5M12 14v6.5M4 8.5h16M4 16.5h8', arrow(20, 8.5, 0, 4)) +
    accent('M7 12.5h4'),
  mleader: stroke('M5 20l6-12h1.5', arrow(5, 20, 117)) + accent('M15 5.5h5.5M15 10.5h5.5'),
  dimstyle:
    stroke('M4 4v7M20 4v7M4 7.5h16', arrow(4, 7.5, 180, 4), arrow(20, 7.5, 0, 4)) +
    stroke('M3.5 17.5h7.5M17 17.5h3.5') +
    accent(circle(14, 17.5, 2.25)),

  // Inquiry
  measure: stroke(box(3.5, 7.5, 17, 9)) + accent('M7.75 7.5v3.5M12 7.5v5M16.25 7.5v3.5'),
  area:
    stroke('M4 8.5l9-5 7.5 7.5-4 9.5h-11z') + accent('M8 13l4.5-4.5M9 16.5l6.5-6.5M13.5 16.5l3-3'),

  // Markups
  mkc: accentDotted(circle(12, 12, 8)),
  mkr: accentDotted(box(4, 5.5, 16, 13)),
  mkt: stroke('M8 8.5h8M8 12h5') + accent('M4 4.5h16V16h-9l-4 4v-4H4z'),

  // Layouts and files
  layout: stroke(box(3.5, 5, 17, 14)) + accent('M12.5 19v-5h8'),
  viewport: stroke(box(3.5, 5, 17, 14)) + accent(box(7.5, 9, 9, 6)),
  compare:
    stroke('M6.5 16.5h-3v-13h10V4.5', box(9, 7.5, 11.5, 13)) + accent('M14.75 11.5l3 5.5h-6z'),
  xref: stroke(FOLDED_PAGE, 'M8 8h1M8 12h4') + accent(CHAIN_LINK),

  // Files and views
  new: stroke('M10.5 20.5h-6v-17h8.5l5 5V11M13 3.5v5h5') + accent('M17 14.5v6M14 17.5h6'),
  open: stroke('M3.5 18.5v-13H9l2 2.5h7v2.5') + accent('M3.5 18.5l3.5-8h13.5l-3.5 8z'),
  save: stroke('M4 4h12l4 4v12H4zM8 4v4.5h6V4') + accent('M8 20v-7h8v7'),
  undo: stroke('M4 9h10.5a5.5 5.5 0 0 1 0 11H9', arrow(4, 9, 180, 6.5)),
  redo: stroke('M20 9H9.5a5.5 5.5 0 0 0 0 11H15', arrow(20, 9, 0, 6.5)),
  layers:
    stroke('M3.5 12l8.5 4.5 8.5-4.5M3.5 16l8.5 4.5 8.5-4.5') +
    accent('M12 3.5L20.5 8 12 12.5 3.5 8z'),
  zoomin: stroke(circle(10.5, 10.5, 7), MAGNIFIER) + accent('M10.5 7.5v6M7.5 10.5h6'),
  zoomout: stroke(circle(10.5, 10.5, 7), MAGNIFIER) + accent('M7.5 10.5h6'),
  zoomfit:
    stroke('M3.5 8.5v-5h5M15.5 3.5h5v5M20.5 15.5v5h-5M8.5 20.5h-5v-5') + accent(box(8.5, 8.5, 7)),

  // Layer states: both states of a property share an outline
  'layer-on': stroke(BULB),
  'layer-off': stroke(BULB) + SLASHED,
  'layer-freeze': stroke(
    'M12 3.5v17M4.64 7.75l14.72 8.5M4.64 16.25l14.72-8.5',
    ...Array.from({ length: 6 }, (_, at) => {
      const angle = (at * Math.PI) / 3 + Math.PI / 2
      const tip = (along: (angle: number) => number) => rounded(12 + 5 * along(angle))
      return arrow(tip(Math.cos), tip(Math.sin), at * 60 + 270, 3.2)
    }),
  ),
  'layer-thaw': stroke(
    circle(12, 12, 4),
    'M12 3.5v1.5M12 19v1.5M3.5 12H5M19 12h1.5M6 6l1 1M17 17l1 1M6 18l1-1M17 7l1-1',
  ),
  'layer-lock': stroke(PADLOCK, 'M8 11V7.5a4 4 0 0 1 8 0V11'),
  'layer-unlock': stroke(PADLOCK, 'M8 11V7.5a4 4 0 0 1 7.9-1'),
  'layer-plot': stroke(PRINTER),
  'layer-noplot': stroke(PRINTER) + SLASHED,

  // Panels
  'rail-symbols':
    stroke(circle(7, 7, 3.25), box(14, 4, 6), 'M7 13.5l3.5 6.5h-7z') +
    accent('M14 14l6 6M20 14l-6 6'),
  'rail-props':
    stroke('M3.5 6h8M16.5 6h4M3.5 12h2M10.5 12h10M3.5 18h9M17.5 18h3') +
    accent(circle(14, 6, 2), circle(8, 12, 2), circle(15, 18, 2)),
  pin: stroke('M8.5 3.5h7M10 3.5v6L6.5 14.5h11L14 9.5v-6M12 14.5v6'),
  dots: dots([5, 12], [12, 12], [19, 12]),
  chevron: stroke('M9 5l7 7-7 7'),
  'view-grid': stroke(box(4, 4, 6.5), box(13.5, 4, 6.5), box(4, 13.5, 6.5), box(13.5, 13.5, 6.5)),
  'view-list': stroke(box(4, 4.5, 5.5), box(4, 14, 5.5), 'M13.5 7.25h7M13.5 16.75h7'),
  'view-float': stroke('M7 16.5H3.5v-13h14V8M3.5 7.5h14') + accent(box(10, 11.5, 10.5, 9)),
}
