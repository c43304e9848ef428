/**
 * Colour numbers: the 256-entry index palette, every form in which a colour arrives from a file, and
 * the colour an entity is drawn and plotted with after its layer and the INSERT around it are applied.
 */
import { BYBLOCK, BYLAYER } from './document.ts'
import type { Color, Entity, TrueColor } from './types.ts'

export type Rgb = readonly [r: number, g: number, b: number]

/** A colour to draw with; `auto` is the foreground: white on a dark background, black on a light one. */
export interface ResolvedColor {
  rgb: Rgb
  auto: boolean
}

/** Anything that has a colour: an entity or a layer. */
export interface Colored {
  readonly color: Color
}

/** The colour of a run of MTEXT: an index (256 by layer) or a true colour. */
export type RunColor = { aci: number; rgb?: undefined } | { rgb: Rgb; aci?: undefined }

/** What a run of MTEXT takes from the whole text: its plotted index and the colour of its layer. */
export interface RunStyle {
  aci?: number | null
  byLayer?: ResolvedColor | null
  byLayerAci?: number | null
}

const WHITE: Rgb = [255, 255, 255]

const FIXED: readonly (readonly [index: number, color: Rgb])[] = [
  [1, [255, 0, 0]],
  [2, [255, 255, 0]],
  [3, [0, 255, 0]],
  [4, [0, 255, 255]],
  [5, [0, 0, 255]],
  [6, [255, 0, 255]],
  [7, WHITE],
  [8, [128, 128, 128]],
  [9, [192, 192, 192]],
  [250, [51, 51, 51]],
  [251, [91, 91, 91]],
  [252, [132, 132, 132]],
  [253, [173, 173, 173]],
  [254, [214, 214, 214]],
  [255, WHITE],
]

/** Brightness of the five pairs that each hue runs through; the second of a pair is half as saturated. */
const LEVELS = [255, 204, 153, 127, 76]

const palette = buildPalette()

function buildPalette(): (Rgb | undefined)[] {
  const colors: (Rgb | undefined)[] = new Array(256).fill(undefined)
  for (const [index, color] of FIXED) colors[index] = color
  for (let index = 10; index < 250; index++) {
    const step = index - 10
    const shade = step % 10
    colors[index] = fromHsv(
      15 * Math.floor(step / 10),
      shade % 2 ? 0.5 : 1,
      LEVELS[Math.floor(shade / 2)],
    )
  }
  return colors
}

function fromHsv(hue: number, saturation: number, value: number): Rgb {
  const h = (hue % 360) / 60
  const sector = Math.floor(h)
  const f = h - sector
  const p = value * (1 - saturation)
  const q = value * (1 - saturation * f)
  const t = value * (1 - saturation * (1 - f))
  const [r, g, b] = [
    [value, t, p],
    [q, value, p],
    [p, value, t],
    [p, q, value],
    [t, p, value],
    [value, p, q],
  ][sector]
  const channel = (level: number) => Math.floor(level + 1e-9)
  return [channel(r), channel(g), channel(b)]
}

export function aciToRgb(index: number): Rgb {
  return palette[index] ?? WHITE
}

/**
 * A colour as a file or a converter gives it: a number, its text, a record, or a 32-bit colour word.
 * Null when it can't be read.
 */
export function decodeColor(value: unknown): Color | null {
  if (value === null || value === undefined) return null
  if (typeof value === 'object') return value as TrueColor
  const number = Number(value)
  if (!Number.isInteger(number)) return null
  if (number >= -256 && number <= 256) return number
  return decodeColorWord(number >>> 0)
}

function decodeColorWord(word: number): Color | null {
  switch (word >>> 24) {
    case 0xc0:
      return 256
    case 0xc1:
    case 0xc8:
      return 0
    case 0xc2:
      return trueColor(word)
    case 0xc3:
      return word & 255
    default:
      return null
  }
}

/** The colour in the lower three bytes of a word; a file may have a palette index beside it. */
export function trueColor(word: number, index = 0): TrueColor {
  const r = (word >> 16) & 255
  const g = (word >> 8) & 255
  const b = word & 255
  const isOwn = index >= 1 && index <= 255 && (index !== rgbToAci([r, g, b]) || index === 7)
  // Copying a colour takes many times longer than making one, and every object may have its own.
  return isOwn ? { r, g, b, index } : { r, g, b }
}

const isWhite = ({ r, g, b }: TrueColor): boolean => (r & g & b) === 255

/**
 * What a colour is to the eye. Some programs write white beside number 7 on whatever is white on a dark
 * background and black on a light one: it is 7.
 */
export function shownColor(value: unknown): Color | null {
  const color = decodeColor(value)
  return typeof color === 'object' && color?.index === 7 && isWhite(color) ? 7 : color
}

/** The colour that a file gives a fill: there white is white beside any number, as in drawings made from a PDF. */
export function fillColor(color: Color): Color {
  return typeof color === 'object' && shownColor(color) === 7 ? { r: 255, g: 255, b: 255 } : color
}

export function isFill(entity: Entity): boolean {
  switch (entity.type) {
    case 'SOLID':
    case 'IMAGE':
    case 'WIPEOUT':
      return true
    case 'HATCH':
      return entity.solid
    default:
      return false
  }
}

/** The index to write beside a true colour. White has 255: beside 7 it would come back as that. */
export function indexBeside(color: Color | null): number {
  const isOwnWhite = typeof color === 'object' && color && !color.index && isWhite(color)
  return isOwnWhite ? 255 : aciField(color)
}

/** A drawing has few colours, on very many objects. */
const nearestIndexes = new Map<number, number>()
const MOST_NEAREST = 4096

/** The nearest palette index; the lowest of equally near ones, so white is 7. */
export function rgbToAci(color: Rgb): number {
  const word = color[0] * 65536 + color[1] * 256 + color[2]
  let index = nearestIndexes.get(word)
  if (index === undefined) {
    index = nearestIndex(color)
    if (nearestIndexes.size === MOST_NEAREST) nearestIndexes.clear()
    nearestIndexes.set(word, index)
  }
  return index
}

function nearestIndex([r, g, b]: Rgb): number {
  let nearest = 7
  let smallest = Infinity
  for (let index = 1; index < 256; index++) {
    const [pr, pg, pb] = aciToRgb(index)
    const distance = (pr - r) ** 2 + (pg - g) ** 2 + (pb - b) ** 2
    if (distance < smallest) [nearest, smallest] = [index, distance]
  }
  return nearest
}

/** A colour for a file field that can hold only an index: 0 to 256. */
export function aciField(value: unknown, fallback = 0): number {
  const color = decodeColor(value)
  if (color === null) return fallback
  if (typeof color === 'number') return Math.abs(color)
  return color.index ?? rgbToAci(channels(color))
}

/** The colour an entity is drawn with, inside an INSERT drawn in `insertColor`. */
export function resolveColor(
  entity: Colored,
  layer?: Colored | null,
  insertColor?: ResolvedColor | null,
): ResolvedColor {
  const color = ownOrLayerColor(entity, layer)
  if (typeof color === 'object') return { rgb: channels(color), auto: false }
  if (color === BYBLOCK) return insertColor ?? { rgb: WHITE, auto: true }
  const index = plottedIndex(color)
  return { rgb: aciToRgb(index), auto: index === 7 }
}

/**
 * The palette index an entity plots with, null for a true colour. `insertAci` is the index of the
 * INSERT around it, null when that has a true colour.
 */
export function aciOf(
  entity: Colored,
  layer?: Colored | null,
  insertAci: number | null = 7,
): number | null {
  const color = ownOrLayerColor(entity, layer)
  if (typeof color === 'object') return null
  return color === BYBLOCK ? insertAci : plottedIndex(color)
}

function ownOrLayerColor(entity: Colored, layer: Colored | null | undefined): Color {
  const own = shownColor(entity.color)
  if (own !== null && own !== 256) return own
  return layer ? (shownColor(layer.color) ?? 7) : 7
}

function plottedIndex(color: number): number {
  const index = Math.abs(color)
  return index >= 1 && index <= 255 ? index : 7
}

function channels({ r, g, b }: TrueColor): Rgb {
  return [r, g, b]
}

/** The colour of a run of MTEXT, or null when it is that of the whole text. */
export function runColor(
  color: RunColor | null | undefined,
  style: RunStyle,
): ResolvedColor | null {
  if (!color) return null
  if (color.rgb) return { rgb: color.rgb, auto: false }
  if (color.aci === BYLAYER) return style.byLayer ?? null
  return color.aci === BYBLOCK ? null : resolveColor({ color: color.aci })
}

/** The palette index a run of MTEXT plots with, or null for a true colour. */
export function runAci(color: RunColor | null | undefined, style: RunStyle): number | null {
  if (!color || color.aci === BYBLOCK) return style.aci ?? null
  if (color.rgb) return null
  if (color.aci === BYLAYER) return style.byLayerAci ?? style.aci ?? null
  return aciOf({ color: color.aci })
}

export function sameColor(a: Color, b: Color): boolean {
  const [one, other] = [shownColor(a), shownColor(b)]
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return one === other
  return one.r === other.r && one.g === other.g && one.b === other.b
}
