/**
 * Plot style tables: how objects are printed. A colour-dependent table has a pen for each colour index, a
 * named one a list of pens by name.
 */
import type { Rgb } from '../model/colors.ts'

export interface PlotPen {
  readonly name: string
  readonly localizedName: string
  readonly description: string
  /** Null here and below: what the object has itself. */
  readonly color: Rgb | null
  /** 100 is full colour, 0 white. */
  readonly screening: number
  /** Millimetres. */
  readonly lineweight: number | null
  readonly linetype: number | null
  readonly linetypeScale: number
  readonly adaptive: boolean
  readonly lineEnd: number
  readonly lineJoin: number
  readonly fill: number
  readonly grayscale: boolean
  readonly dither: boolean
  readonly penNumber: number
  readonly virtualPen: number
}

export interface PlotStyleTable {
  readonly kind: 'ctb' | 'stb'
  readonly description: string
  readonly scaleFactor: number
  readonly applyGlobalScale: boolean
  /** Millimetres by index; 0 stands for the object's own. */
  readonly lineweights: readonly number[]
  /** In a colour-dependent table that of colour index 1 comes first. */
  readonly styles: readonly PlotPen[]
}

export const STANDARD_LINEWEIGHTS: readonly number[] = [
  0, 0.05, 0.09, 0.1, 0.13, 0.15, 0.18, 0.2, 0.25, 0.3, 0.35, 0.4, 0.45, 0.5, 0.53, 0.6, 0.65, 0.7,
  0.8, 0.9, 1, 1.06, 1.2, 1.4, 1.58, 2, 2.11,
]

/** A pen that prints every object as it is. */
export const OBJECT_PEN: PlotPen = {
  name: '',
  localizedName: '',
  description: '',
  color: null,
  screening: 100,
  lineweight: null,
  linetype: null,
  linetypeScale: 0.5,
  adaptive: true,
  lineEnd: 4,
  lineJoin: 5,
  fill: 73,
  grayscale: false,
  dither: true,
  penNumber: 0,
  virtualPen: 0,
}

function builtIn(pen: Partial<PlotPen>): PlotStyleTable {
  return {
    kind: 'ctb',
    description: '',
    scaleFactor: 1,
    applyGlobalScale: false,
    lineweights: STANDARD_LINEWEIGHTS,
    styles: Array.from({ length: 255 }, (_, i) => {
      const name = `Color_${i + 1}`
      return { ...OBJECT_PEN, name, localizedName: name, ...pen }
    }),
  }
}

export const BUILTIN_TABLES: ReadonlyMap<string, PlotStyleTable> = new Map([
  ['acad.ctb', builtIn({})],
  ['monochrome.ctb', builtIn({ color: [0, 0, 0] })],
  ['grayscale.ctb', builtIn({ grayscale: true })],
])

/** The brightness of a colour, from 0 to 255. */
export function luma([r, g, b]: Rgb): number {
  return Math.round(0.299 * r + 0.587 * g + 0.114 * b)
}
