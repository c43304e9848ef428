/** What every entity record says in the same groups: layer, colour, linetype, weight, transparency, extended data. */
import { aciToRgb, decodeColor, rgbToAci, trueColor } from '../../../model/colors.ts'
import { BYLAYER } from '../../../model/document.ts'
import type { HeadProperties } from '../../../model/entities.ts'
import { nameKey } from '../../../model/names.ts'
import type { Color, RawPair, TextStyle } from '../../../model/types.ts'
import { decodeU } from '../../escapes.ts'
import type { Rec } from '../../records.ts'
import { isStringCode } from '../../tokens.ts'
import { type ReadContext, XDATA_APPS } from '../readContext.ts'

export type CommonProperties = {
  [Property in keyof Required<HeadProperties>]: HeadProperties[Property]
}

/** One record for all entities: builders take what they need from it before the next one is read. */
const properties: CommonProperties = {
  layer: '0',
  color: BYLAYER,
  linetype: 'BYLAYER',
  lineweight: -1,
  ltscale: 1,
  alpha: undefined,
}

export function common(rec: Rec, context: ReadContext): Readonly<CommonProperties> {
  properties.layer = context.layerAsDefined(rec.name(8) || '0')
  properties.color = readColor(rec)
  properties.linetype = normLt(rec.name(6, 'BYLAYER'))
  properties.lineweight = readLineweight(rec, -1)
  properties.ltscale = rec.num(48, 1)
  properties.alpha = rec.has(440) ? readAlpha(rec.get(440)) : undefined
  return properties
}

/** Hundredths of a millimetre in the file, millimetres here; below 0 it is a name (by layer, default). */
export function readLineweight(rec: Rec, absent: number): number {
  const weight = rec.int(370, absent)
  return weight >= 0 ? weight / 100 : weight
}

function readColor(rec: Rec): Color {
  const index = rec.int(62, BYLAYER)
  if (rec.has(420)) {
    const word = rec.int(420)
    const beside = Math.abs(rec.int(62, 0))
    if (!isTransparencyWord(word, beside)) return trueColor(word, beside)
  }
  if (index >= -BYLAYER && index <= BYLAYER) return Math.abs(index)
  const color = decodeColor(index) ?? BYLAYER
  return typeof color === 'number' ? Math.abs(color) : color
}

/**
 * Some converters put an entity's transparency where its true colour belongs. It then reads as a pure
 * blue next to an index that is clearly another colour. The index of black is a dark red, the nearest there is.
 */
function isTransparencyWord(word: number, index: number): boolean {
  if (word < 0 || word > 255 || index < 1 || index > 255) return false
  if (index === rgbToAci([0, 0, word])) return false
  const [red, green] = aciToRgb(index)
  return red > 48 || green > 48
}

/** A transparency word as an opacity 0 to 255, -2 by block, or nothing by layer. */
export function readAlpha(value: string | undefined): number | undefined {
  const word = Number.parseInt(value ?? '', 10) >>> 0
  if (word & 0x02000000) return word & 255
  return word & 0x01000000 ? -2 : undefined
}

/** "ByLayer" and "ByBlock" in capitals; other names as they are. */
export function normLt(name: string): string {
  if (name.length !== 7 || name === 'BYLAYER') return name
  const upper = nameKey(name)
  return upper === 'BYLAYER' || upper === 'BYBLOCK' ? upper : name
}

/** The extended data of the applications that are kept, or null. */
export function readXData(rec: Rec): Record<string, [number, string][]> | null {
  if (!rec.has(1001)) return null
  const { tk, b } = rec
  const kept = new Map<string, [number, string][]>()
  let pairs: [number, string][] | null = null
  for (let i = rec.find(1001); i < b; i++) {
    const code = tk.codes[i]
    if (code === 1001) {
      const application = tk.name(i)
      pairs = XDATA_APPS.includes(application) ? [] : null
      if (pairs) kept.set(application, pairs)
    } else if (pairs && code >= 1000 && code <= 1071) {
      const value = tk.val(i)
      pairs.push([code, isStringCode(code) ? decodeU(value) : value])
    }
  }
  return kept.size ? Object.fromEntries(kept) : null
}

/** What the usual fonts are called whose files have other names. */
const FAMILIES: ReadonlyMap<string, string> = new Map([
  ['arialn', 'Arial Narrow'],
  ['consola', 'Consolas'],
  ['cour', 'Courier New'],
  ['segoeui', 'Segoe UI'],
  ['times', 'Times New Roman'],
])

/** The TrueType face that a STYLE record names in its extended data or by its font file. */
export function ttfFace(tags: readonly RawPair[], fontFile = ''): Partial<TextStyle> {
  let application = ''
  let family: string | undefined
  let flags: number | undefined
  for (const [code, value] of tags) {
    if (code === 1001) application = value
    else if (application !== 'ACAD') continue
    else if (code === 1000) family ??= decodeU(value).trim()
    else if (code === 1071) flags ??= Number.parseInt(value, 10) >>> 0
  }
  const face: Partial<TextStyle> = {}
  const file = fontFile.toLowerCase().replace(/\.ttf$/, '')
  const swiss = file.startsWith('swiss')
  if (!family && swiss) family = file.startsWith('swissc') ? 'Swis721 Cn BT' : 'Swis721 BT'
  family ||= FAMILIES.get(file)
  if (family) {
    if (flags !== undefined) face.acadFace = { family, flags }
    face.family = displayFamily(family)
  }
  if (flags === undefined) {
    if (swiss && file.includes('b', 5)) face.bold = true
  } else {
    if (flags & 0x2000000) face.bold = true
    if (flags & 0x1000000) face.italic = true
  }
  return face
}

/** Families that only CAD installs bring along, as the usual ones that look alike. */
function displayFamily(family: string): string {
  if (/^swis721 (\w*cn|cond)/i.test(family)) return 'Arial Narrow'
  if (/^swis721/i.test(family)) return 'Arial'
  if (/^dutch801/i.test(family)) return 'Times New Roman'
  return family
}
