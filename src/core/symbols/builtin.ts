/**
 * The symbols that come with the program: plan symbols of building services, each drawn about its base point.
 * Air terminals, components and equipment have their real size in millimetres, devices the size that they have
 * on the printed sheet.
 */
import { makeAttdef } from '../blocks/attributes.ts'
import { makeArc, makeCircle, makeLine, makePolyline, makeText } from '../model/entities.ts'
import type { Entity, Point } from '../model/types.ts'
import { CENTER } from '../text/metrics.ts'
import type { LibrarySymbol } from './symbol.ts'

const MILLIMETRES = 4
/** The vertical alignment of a text in the middle of its letters. */
const MIDDLE = 2

type Pair = readonly [x: number, y: number]

const ORIGIN: Pair = [0, 0]
const at = ([x, y]: Pair): Point => ({ x, y })
const line = (from: Pair, to: Pair) => makeLine(at(from), at(to))
const circle = (r: number, centre = ORIGIN) => makeCircle(at(centre), r)
const arc = (r: number, from: number, to: number, centre = ORIGIN) =>
  makeArc(at(centre), r, from, to)
const closed = (...points: Pair[]) => makePolyline(points.map(at), true)

function rectangle(width: number, height: number, [x, y] = ORIGIN): Entity {
  const [w, h] = [width / 2, height / 2]
  return closed([x - w, y - h], [x + w, y - h], [x + w, y + h], [x - w, y + h])
}

function diagonals(width: number, height: number, [x, y] = ORIGIN): Entity[] {
  const [w, h] = [width / 2, height / 2]
  return [line([x - w, y - h], [x + w, y + h]), line([x - w, y + h], [x + w, y - h])]
}

const label = (text: string, height: number, centre = ORIGIN) =>
  makeText(at(centre), height, text, { hAlign: CENTER, vAlign: MIDDLE })

const tag = (value: string, height: number, y: number) =>
  makeAttdef({ x: 0, y }, height, 'TAG', { prompt: 'Tag', default: value })

/** The walls of a duct 400 wide. */
const duct = (length: number) => [-200, 200].map((y) => line([-length / 2, y], [length / 2, y]))

const acrossDuct = (...places: number[]) => places.map((x) => line([x, -200], [x, 200]))

const damperBlade = () => [
  ...duct(300),
  ...acrossDuct(-150, 150),
  line([-100, -150], [100, 150]),
  circle(25),
]

const valveBody = () => [
  closed([-2.5, -1.25], [-2.5, 1.25], ORIGIN),
  closed([2.5, -1.25], [2.5, 1.25], ORIGIN),
]

/** A device whose letter stands in a circle. */
const lettered = (letter: string) => () => [circle(2.5), label(letter, 1.8)]

type Recipe = readonly [name: string, draw: () => Entity[]]

const AIR_TERMINALS: readonly Recipe[] = [
  [
    'Ceiling Diffuser 4-Way',
    () => [
      rectangle(600, 600),
      rectangle(300, 300),
      ...[-1, 1].flatMap((x) => [-1, 1].map((y) => line([300 * x, 300 * y], [150 * x, 150 * y]))),
      line([-80, 0], [80, 0]),
      line([0, -80], [0, 80]),
    ],
  ],
  [
    'Linear Slot Diffuser',
    () => [rectangle(1200, 100), ...[-15, 15].map((y) => line([-580, y], [580, y]))],
  ],
  ['Return Grille', () => [rectangle(600, 300), ...diagonals(600, 300)]],
  ['Exhaust Grille', () => [rectangle(300, 300), ...diagonals(300, 300), circle(60)]],
  ['Round Diffuser', () => [circle(200), circle(130), circle(60)]],
]

const DUCT_COMPONENTS: readonly Recipe[] = [
  [
    'Fire Damper',
    () => [
      ...duct(300),
      ...acrossDuct(-150, 150),
      line([-150, -200], [150, 200]),
      label('FD', 100, [0, 300]),
    ],
  ],
  [
    'Motorised Damper',
    () => [
      ...damperBlade(),
      line([0, 200], [0, 300]),
      rectangle(150, 100, [0, 350]),
      label('M', 60, [0, 350]),
    ],
  ],
  ['Volume Control Damper', () => [...damperBlade(), label('VCD', 100, [0, 300])]],
  [
    'Flexible Connection',
    () => [
      ...duct(300),
      ...acrossDuct(-60, 60),
      ...[-150, -50, 50, 150].map((y) => line([-60, y - 50], [60, y + 50])),
    ],
  ],
  [
    'Turning Vanes',
    () => [
      line([-200, -200], [-200, 200]),
      line([-200, 200], [200, 200]),
      line([200, -200], [200, 200]),
      ...[100, 200, 300].map((r) => arc(r, 0, 90, [-200, -200])),
    ],
  ],
  [
    'Attenuator',
    () => [
      ...duct(900),
      rectangle(900, 520),
      ...[-300, -100, 100, 300].map((x) => rectangle(60, 400, [x, 0])),
    ],
  ],
]

const EQUIPMENT: readonly Recipe[] = [
  [
    'VAV Box',
    () => [
      rectangle(600, 400),
      circle(125, [-300, 0]),
      ...acrossDuct(-150),
      label('VAV', 100, [80, 0]),
      tag('VAV-01', 80, -320),
    ],
  ],
  [
    'Fan Coil Unit',
    () => [
      rectangle(1000, 600),
      line([-500, -200], [500, -200]),
      circle(120, [-200, 50]),
      circle(120, [200, 50]),
      // Clear of the outline and of each other.
      label('FCU', 100, [0, -380]),
      tag('FCU-01', 80, -540),
    ],
  ],
  [
    'Air Handling Unit',
    () => [
      rectangle(4000, 1500),
      ...[-1200, -400, 400, 1200].map((x) => line([x, -750], [x, 750])),
      ...diagonals(800, 1500, [-1600, 0]),
      circle(500, [800, 0]),
      label('AHU', 200, [0, 900]),
      tag('AHU-01', 150, -1050),
    ],
  ],
  [
    'Axial Fan',
    () => [
      rectangle(600, 500),
      circle(220),
      closed(ORIGIN, [-150, 150], [-60, 200]),
      closed(ORIGIN, [150, -150], [60, -200]),
    ],
  ],
  [
    'Centrifugal Fan',
    () => [
      circle(300),
      makePolyline([
        { x: 0, y: 300 },
        { x: 500, y: 300 },
        { x: 500, y: 100 },
        { x: 280, y: 100 },
      ]),
      circle(60),
    ],
  ],
]

const FIRE: readonly Recipe[] = [
  ['Smoke Detector', lettered('S')],
  ['Heat Detector', lettered('H')],
  ['Sprinkler Pendent', () => [circle(1.5), line([-2.5, 0], [2.5, 0]), line([0, -2.5], ORIGIN)]],
  ['Sprinkler Upright', () => [circle(1.5), line([-2.5, 0], [2.5, 0]), line(ORIGIN, [0, 2.5])]],
  ['Fire Extinguisher', () => [closed([-2, -3], [2, -3], [0, 3]), label('E', 1.5, [0, -1])]],
  ['Hose Reel', () => [rectangle(5, 5), circle(1.8), circle(0.6)]],
  ['Manual Call Point', () => [rectangle(5, 5), circle(1.5), line([-2.5, -2.5], [2.5, 2.5])]],
  [
    'Sounder Beacon',
    () => [circle(2.5), closed([-1.2, -1], [0, -1], [1.2, -2], [1.2, 2], [0, 1], [-1.2, 1])],
  ],
]

const ELECTRICAL: readonly Recipe[] = [
  ['Light Fitting', () => [circle(2.5), ...diagonals(3.5, 3.5)]],
  ['Socket Outlet', () => [arc(2.5, 0, 180), line([-2.5, 0], [2.5, 0]), line([0, 2.5], [0, 4])]],
  ['Isolator', () => [rectangle(5, 5), line([-1.8, -1.2], [1.8, 1.2]), circle(0.4, [-1.8, -1.2])]],
  ['Thermostat', lettered('T')],
]

const PIPEWORK: readonly Recipe[] = [
  ['Gate Valve', () => [...valveBody(), line(ORIGIN, [0, 2.5]), line([-1, 2.5], [1, 2.5])]],
  ['Globe Valve', () => [...valveBody(), circle(0.6)]],
  [
    // A flap across the body would lie on its edges, where nobody sees it.
    'Check Valve',
    () => [
      ...valveBody(),
      line([-1.5, 2], [1.5, 2]),
      line([0.7, 2.5], [1.5, 2]),
      line([0.7, 1.5], [1.5, 2]),
    ],
  ],
  [
    'Butterfly Valve',
    () => [
      line([-2.5, -1.5], [-2.5, 1.5]),
      line([2.5, -1.5], [2.5, 1.5]),
      line([-2.5, -1.5], [2.5, 1.5]),
      circle(0.5),
    ],
  ],
  ['Ball Valve', () => [...valveBody(), circle(1)]],
  [
    'Strainer',
    () => [
      line([-2.5, 0], [2.5, 0]),
      closed([-1.5, 0], [1.5, 0], [0, -2.5]),
      line([-0.8, -1.2], [0.8, -1.2]),
    ],
  ],
  [
    'Pump',
    () => [
      circle(2.5),
      line([0, 2.5], [2.5, 2.5]),
      line([-2.5, 0], [-4, 0]),
      line([2.5, 2.5], [4, 2.5]),
    ],
  ],
  ['Pressure Gauge', () => [circle(1.8, [0, 4]), line(ORIGIN, [0, 2.2]), line([0, 4], [1, 5])]],
  [
    'Thermometer',
    () => [
      line(ORIGIN, [0, 2]),
      circle(0.6, [0, 2.6]),
      line([-0.4, 3.2], [-0.4, 6]),
      line([0.4, 3.2], [0.4, 6]),
      arc(0.4, 0, 180, [0, 6]),
    ],
  ],
  [
    'Flow Switch',
    () => [circle(1.8, [0, 2.5]), line(ORIGIN, [0, 0.7]), label('FS', 1.4, [0, 2.5])],
  ],
]

const SET: readonly (readonly [category: string, paper: boolean, recipes: readonly Recipe[]])[] = [
  ['Air terminals', false, AIR_TERMINALS],
  ['Ductline components', false, DUCT_COMPONENTS],
  ['Equipment', false, EQUIPMENT],
  ['Fire', true, FIRE],
  ['Electrical', true, ELECTRICAL],
  ['Pipework', true, PIPEWORK],
]

export const BUILTIN_CATEGORIES: readonly string[] = SET.map(([category]) => category)

/** All of them, made anew each time. */
export function builtinSymbols(): LibrarySymbol[] {
  return SET.flatMap(([category, paper, recipes]) =>
    recipes.map(([name, draw]) => ({
      id: `builtin:${name}`,
      category,
      name,
      base: { x: 0, y: 0 },
      units: MILLIMETRES,
      entities: draw(),
      blocks: new Map(),
      paper,
    })),
  )
}
