/**
 * The saved graphics of a proxy object name layers and linetypes by their place in the tables of their file.
 * Other layers may stand there once the drawing was edited, so the names are kept beside the graphics, and a
 * save gives them the numbers of its own tables.
 */
import type { ProxyEntity, RawPair } from '../model/types.ts'
import {
  graphicsRecords,
  LAYER_RECORD,
  LINETYPE_RECORD,
  proxyGraphicsBytes,
} from './proxyGraphics.ts'

type Names = NonNullable<ProxyEntity['names']>

/** What the graphics name, with the tables of their file; null when they name nothing. */
export function namesInGraphics(
  graphics: Uint8Array,
  layers: readonly string[],
  linetypes: readonly string[],
): Names | null {
  const names: Names = { layers: {}, linetypes: {} }
  let isEmpty = true
  for (const { type, number } of numbersIn(graphics)) {
    const isLayer = type === LAYER_RECORD
    const name = (isLayer ? layers : linetypes)[number]
    if (name === undefined) continue
    names[isLayer ? 'layers' : 'linetypes'][number] = name
    isEmpty = false
  }
  return isEmpty ? null : names
}

function* numbersIn(graphics: Uint8Array): Generator<{ type: number; number: number; at: number }> {
  const view = new DataView(graphics.buffer, graphics.byteOffset, graphics.byteLength)
  for (const { type, start, end } of graphicsRecords(graphics)) {
    if ((type !== LAYER_RECORD && type !== LINETYPE_RECORD) || end - start < 4) continue
    yield { type, number: view.getInt32(start, true), at: start }
  }
}

/** The pairs of the object with the numbers of other tables; a name that isn't in them keeps its number. */
export function renumberedPairs(
  { raw, names }: ProxyEntity,
  layers: ReadonlyMap<string, number>,
  linetypes: ReadonlyMap<string, number>,
): readonly RawPair[] {
  const graphics = names && raw && proxyGraphicsBytes(raw)
  if (!graphics) return raw ?? []
  const first = raw.findIndex(([code], i) => code === 310 && i > 0 && raw[i - 1][0] !== 310)
  let last = first
  while (raw[last]?.[0] === 310) last++
  const chunks = raw.slice(first, last).map(([, value]) => value.trim())
  const digits = chunks.join('')
  let written = ''
  let done = 0
  for (const { type, number, at } of numbersIn(graphics)) {
    const isLayer = type === LAYER_RECORD
    const name = names[isLayer ? 'layers' : 'linetypes'][number]
    const other = name === undefined ? undefined : (isLayer ? layers : linetypes).get(name)
    if (other === undefined || other === number) continue
    written += digits.slice(done, 2 * at) + hexOf(other)
    done = 2 * at + 8
  }
  if (!done) return raw
  written += digits.slice(done)
  let from = 0
  const changed = chunks.map(({ length }): RawPair => {
    from += length
    return [310, written.slice(from - length, from)]
  })
  return [...raw.slice(0, first), ...changed, ...raw.slice(last)]
}

/** A whole number of four bytes, the lowest first. */
const hexOf = (number: number): string =>
  [0, 8, 16, 24]
    .map((shift) => ((number >>> shift) & 255).toString(16).padStart(2, '0'))
    .join('')
    .toUpperCase()

/** What changes in a proxy object when layers are called something else. */
export function withLayerNames(
  { parts, names }: ProxyEntity,
  nameOf: (layer: string) => string,
): Pick<ProxyEntity, 'parts' | 'names'> {
  const renamed: Pick<ProxyEntity, 'parts' | 'names'> = {
    parts: parts.map((part) => ({ ...part, layer: nameOf(part.layer) })),
  }
  if (names) {
    const layers = Object.entries(names.layers).map(([number, name]) => [number, nameOf(name)])
    renamed.names = { ...names, layers: Object.fromEntries(layers) }
  }
  return renamed
}
