/**
 * Dimension styles of files from before R2000. They lack what was added since: the units and decimals of
 * dimensions were those of the whole drawing, and the decimal separator came from the computer. What the
 * saved pictures say tells it.
 */
import { buildDimension } from '../../dimension/build.ts'
import { dimDefFromTags } from '../../dimension/codec.ts'
import { withLengthFactor } from '../../dimension/drawnStyle.ts'
import { type PictureText, saySame, textsIn } from '../../dimension/pictureTexts.ts'
import { DIMVARS_OVERRIDE, dimStyleFromTags } from '../../model/dimensionStyles.ts'
import { isSameName, nameKey } from '../../model/names.ts'
import type { DimensionDefinition, DimensionStyle, Header, RawPair } from '../../model/types.ts'
import { decodeU } from '../escapes.ts'
import { type PairRange, Rec, recordEnd } from '../records.ts'
import type { TokenStream } from '../tokens.ts'
import { isOnSheet } from './entities/dimensions.ts'
import { DIMENSIONS } from './entities/movedPictures.ts'
import type { ReadContext } from './readContext.ts'

const BEFORE_R2000 = /^(MC|AC[12]\.|AC100|AC101[0-4])/
const BEFORE_R13 = /^(MC|AC[12]\.|AC100)/

/** Enough to tell how a style writes its numbers. */
const MOST_SAMPLES = 50
const SEPARATORS = [46, 44]
const DECIMALS = [0, 1, 2, 3, 4, 5, 6, 7, 8]
/** DIMUNIT by DIMLUNIT: old codes tell fractions that stand over each other from others. */
const UNITS = [2, 1, 2, 3, 4, 5, 4, 5, 2]

interface Sample {
  def: DimensionDefinition
  isOnSheet: boolean
  texts: PictureText[]
}

/** Comes after the blocks, which hold the pictures, and before the first dimension is made. */
export function completeOldStyles(
  tk: TokenStream,
  parts: { header: readonly PairRange[]; entities: readonly PairRange[] },
  context: ReadContext,
): void {
  const { doc } = context
  const version = doc.header.version?.trim() ?? ''
  if (!BEFORE_R2000.test(version)) return
  const isBeforeR13 = BEFORE_R13.test(version)
  doc.dimStyles ??= new Map()
  if (isBeforeR13) {
    const usual = usualStyle(tk, parts.header, context)
    context.usualDimensionStyle = usual
    if (doc.dimStyles.has(usual)) doc.header.currentDimStyle ??= usual
  }
  const samples = samplesByStyle(tk, parts.entities, context)
  for (const style of doc.dimStyles.values()) {
    if (isBeforeR13) Object.assign(style, unitsOfDrawing(doc.header))
    else if (style.G270 !== undefined) style.DIMLUNIT = UNITS[Number(style.G270)] ?? 2
    Object.assign(style, waySaid(style, samples.get(nameKey(style.name)) ?? [], isBeforeR13))
  }
}

/** The style of dimensions that name none: the current one, or else the variables of the drawing itself. */
function usualStyle(tk: TokenStream, header: readonly PairRange[], { doc }: ReadContext): string {
  const styles = doc.dimStyles!
  const known = (style: string) => [...styles.keys()].find((name) => isSameName(name, style))
  // "*UNNAMED" stands for the variables, which new dimensions follow, too; as a style it needs a real name.
  const wanted = doc.header.currentDimStyle?.replace(/^\*/, '')
  if (wanted) doc.header.currentDimStyle = wanted
  const current = wanted && known(wanted)
  if (current) return current
  const variables = variablesOf(tk, header)
  for (const name of [wanted, 'Standard']) {
    if (!name || known(name) || !variables.length) continue
    styles.set(
      name,
      dimStyleFromTags([[2, name], ...variables], (_variable, value) => value),
    )
  }
  return known('Standard') ?? 'Standard'
}

/** The dimension variables of the drawing, as a style holds them. */
function variablesOf(tk: TokenStream, header: readonly PairRange[]): RawPair[] {
  const pairs: RawPair[] = []
  for (const { from, to } of header) {
    for (let i = from; i + 1 < to; i++) {
      const variable = tk.codes[i] === 9 ? DIMVARS_OVERRIDE.get(tk.val(i).slice(1)) : undefined
      if (variable) pairs.push([variable.code, decodeU(tk.val(i + 1))])
    }
  }
  return pairs
}

function unitsOfDrawing({ luprec = 4, settings }: Header): Partial<DimensionStyle> {
  const setting = (name: string, absent: number) => Number(settings?.get(name)?.[0][1] ?? absent)
  return {
    DIMLUNIT: setting('$LUNITS', 2),
    DIMDEC: luprec,
    DIMTDEC: luprec,
    DIMALTU: 2,
    DIMAUNIT: setting('$AUNITS', 0),
    DIMADEC: setting('$AUPREC', 0),
  }
}

function samplesByStyle(
  tk: TokenStream,
  parts: readonly PairRange[],
  context: ReadContext,
): Map<string, Sample[]> {
  const byStyle = new Map<string, Sample[]>()
  for (const { from, to } of parts) {
    for (let i = from; i < to; i++) {
      if (tk.codes[i] !== 0 || !DIMENSIONS.some((type) => tk.is(i, type))) continue
      const rec = new Rec(tk, i, recordEnd(tk, i, to))
      const style = nameKey(rec.name(3, context.usualDimensionStyle))
      const samples = byStyle.get(style) ?? []
      byStyle.set(style, samples)
      const picture = context.doc.blocks.get(context.blockAsDefined(rec.str(2)) ?? '')
      const def = samples.length < MOST_SAMPLES && picture && dimDefFromTags(rec.tags())
      // Text without the measurement tells nothing of the style, nor do the variables of a single dimension.
      if (def && (!def.text || def.text.includes('<>')) && !rec.has(1001)) {
        const texts = textsIn(context.doc, picture)
        samples.push({ def, texts, isOnSheet: isOnSheet(rec) })
      }
    }
  }
  return byStyle
}

/** The separator, and with `anyDecimals` the decimals, with which most of the pictures say what they say. */
function waySaid(
  style: DimensionStyle,
  samples: readonly Sample[],
  anyDecimals: boolean,
): Partial<DimensionStyle> {
  const own = Number(style.DIMDEC)
  let best: Partial<DimensionStyle> = {}
  let most = 0
  for (const DIMDEC of anyDecimals ? [own, ...DECIMALS] : [own]) {
    for (const DIMDSEP of SEPARATORS) {
      const way = { DIMDEC, DIMDSEP }
      const count = samples.filter((sample) => isSaid(sample, { ...style, ...way }))
      if (count.length > most) [best, most] = [way, count.length]
    }
  }
  return best
}

function isSaid({ def, texts, isOnSheet }: Sample, style: DimensionStyle): boolean {
  try {
    return saySame(texts, buildDimension(def, withLengthFactor(style, isOnSheet)).text)
  } catch {
    return false
  }
}
