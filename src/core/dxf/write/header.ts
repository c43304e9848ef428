/** The HEADER and CLASSES sections. */
import { NOWHERE } from '../../geometry/boxes.ts'
import { DEG } from '../../geometry/matrix.ts'
import { aciField } from '../../model/colors.ts'
import { currentDimStyle, DIMVARS_OVERRIDE, resolveDimStyle } from '../../model/dimensionStyles.ts'
import type { Box, DimensionStyle, Pair } from '../../model/types.ts'
import type { Out } from './output.ts'
import type { Writing } from './writing.ts'

const USUAL_SETTINGS: readonly [name: string, pairs: readonly Pair[]][] = [
  ['$LUNITS', [[70, 2]]],
  ['$AUNITS', [[70, 0]]],
  ['$AUPREC', [[70, 2]]],
]

/** The gap that the first free handle goes into. */
export const SEED = 'seed'

/**
 * Each variable is a group 9 with its name, then its values. Missing header fields get their
 * defaults here, so an empty header still gives a whole section.
 */
export function headerSection(writing: Writing, o: Out, extents: Box | null): void {
  const { doc, options } = writing
  const { header } = doc
  const one = (name: string, code: number, value: number | string) => {
    o.p(9, name)
    o.p(code, value)
  }
  const point = (name: string, x: number, y: number, z = 0) => {
    o.p(9, name)
    o.pt(10, x, y, z)
  }
  o.ready('0\r\nSECTION\r\n2\r\nHEADER\r\n')
  one('$ACADVER', 1, writing.report.version)
  one('$DWGCODEPAGE', 3, 'ANSI_1252')
  point('$INSBASE', header.insbase?.x ?? 0, header.insbase?.y ?? 0)
  if (extents) {
    point('$EXTMIN', extents.minx, extents.miny)
    point('$EXTMAX', extents.maxx, extents.maxy)
  } else {
    point('$EXTMIN', NOWHERE, NOWHERE, NOWHERE)
    point('$EXTMAX', -NOWHERE, -NOWHERE, -NOWHERE)
  }
  // Zero counts as missing here, so a linetype scale of 0 is written as 1.
  one('$LTSCALE', 40, header.ltscale || 1)
  one('$PSLTSCALE', 70, header.psltscale === 0 ? 0 : 1)
  // When options.space is given it replaces the header wholly: if it has no tilemode, 1 is written
  // even where the header has 0.
  one('$TILEMODE', 70, (options.space ?? header).tilemode === 0 ? 0 : 1)
  one('$TEXTSTYLE', 7, writing.textStyleName(header.currentTextStyle))
  // The name has to lead to a layer in the table, so a current layer without a handle gives way to
  // layer 0.
  one(
    '$CLAYER',
    8,
    writing.layerHandles.has(header.currentLayer ?? '') ? header.currentLayer! : '0',
  )
  one('$PDMODE', 70, header.pdmode ?? 0)
  one('$PDSIZE', 40, header.pdsize ?? 0)
  one('$CELTYPE', 6, 'ByLayer')
  one('$CECOLOR', 62, 256)
  one('$DIMSTYLE', 2, currentDimStyle(doc))
  dimensionVariables(writing, o)
  one('$LUPREC', 70, header.luprec ?? 4)
  one('$ANGBASE', 50, (header.angbase ?? 0) / DEG)
  one('$ANGDIR', 70, header.angdir === 1 ? 1 : 0)
  one('$INSUNITS', 70, doc.units ?? 0)
  // The Map holds one value for each name, the last one given, at the place where the name first
  // came: a drawing's $AUPREC of 4 replaces the usual 2 and still stands third.
  for (const [name, pairs] of new Map([...USUAL_SETTINGS, ...(header.settings ?? [])])) {
    o.p(9, name)
    o.pairs(pairs)
  }
  for (const space of ['', 'P']) {
    point(`$${space}UCSORG`, 0, 0)
    point(`$${space}UCSXDIR`, 1, 0)
    point(`$${space}UCSYDIR`, 0, 1)
  }
  // The seed has to lie above all handles in use, which is known only after the last one is given
  // out, so the value is left open.
  o.p(9, '$HANDSEED')
  o.gap(5, SEED)
  o.p(0, 'ENDSEC')
}

const VARIABLE_CODES = { n: 40, i: 70, c: 70, s: 1, h: 1 }

/**
 * Keys of both styles are compared, so a variable that only one of them has counts as a
 * difference, unless its value is undefined.
 */
const isSameStyle = (one: DimensionStyle, other: DimensionStyle) =>
  [...new Set([...Object.keys(one), ...Object.keys(other)])].every((key) => one[key] === other[key])

/** Elsewhere new dimensions go by these, not by the style they name. */
function dimensionVariables(writing: Writing, o: Out): void {
  const { doc } = writing
  const current = resolveDimStyle(doc, currentDimStyle(doc))
  // A DIMSCALE that is missing, 0 or no number gives way to the header's scale, and without that
  // to 0.
  const scale = Number(current.DIMSCALE) || doc.header.dimScale || 0
  const style: DimensionStyle = { ...current, DIMSCALE: scale }
  const { dimVariables, dimVariablesStyle } = doc.header
  // Variables as read hold only while the current style still equals the one noted with them;
  // after an edit or a change of style they would bring back old values. The comparison takes the
  // style before the header's scale is mixed in.
  const asRead = dimVariablesStyle && isSameStyle(current, dimVariablesStyle) ? dimVariables : null
  for (const [variable, { kind }] of DIMVARS_OVERRIDE) {
    // A value as read wins, even 0, and also over the scale worked out above; a variable that
    // neither source has is left out.
    const value = asRead?.get(variable) ?? style[variable]
    if (value === undefined) continue
    o.p(9, `$${variable}`)
    if (variable === 'DIMTXSTY') o.p(7, writing.textStyleName(String(value)))
    else o.p(VARIABLE_CODES[kind], kind === 'c' ? aciField(value) : value)
  }
}

/**
 * The last column tells whether the drawing needs the class, and only those rows are written. What
 * it looks at in writing must be settled before this runs, or a class could be missing.
 */
export function classesSection(writing: Writing, o: Out): void {
  const { header } = writing.doc
  const general = 'ObjectDBX Classes'
  // Kept records need their classes too: a drawing with no xclipframe but a kept DICTIONARYVAR
  // record still declares that class.
  const keeps = (kind: string) => writing.doc.kept?.types.includes(kind) ?? false
  const hasImages = writing.images.size > 0
  const classes: [name: string, type: string, application: string, flags: number, used: boolean][] =
    [
      ['ACDBDICTIONARYWDFLT', 'AcDbDictionaryWithDefault', general, 0, true],
      ['SPATIAL_FILTER', 'AcDbSpatialFilter', general, 1153, writing.clippedInserts.length > 0],
      ['ACDBPLACEHOLDER', 'AcDbPlaceHolder', general, 0, true],
      ['LAYOUT', 'AcDbLayout', general, 0, true],
      [
        'DICTIONARYVAR',
        'AcDbDictionaryVar',
        general,
        0,
        header.xclipframe !== undefined || keeps('DICTIONARYVAR'),
      ],
      ['PLOTSETTINGS', 'AcDbPlotSettings', general, 0, keeps('PLOTSETTINGS')],
      ['DIMASSOC', 'AcDbDimAssoc', 'AcDbDimAssoc', 0, writing.associations.length > 0],
      ['MLEADERSTYLE', 'AcDbMLeaderStyle', 'ACDB_MLEADERSTYLE_CLASS', 4095, writing.hasMleaders],
      ['MULTILEADER', 'AcDbMLeader', 'ACDB_MLEADER_CLASS', 1025, writing.hasMleaders],
      ['RASTERVARIABLES', 'AcDbRasterVariables', 'ISM', 0, header.imageVariables !== undefined],
      ['IMAGEDEF', 'AcDbRasterImageDef', 'ISM', 0, hasImages],
      ['IMAGEDEF_REACTOR', 'AcDbRasterImageDefReactor', 'ISM', 1, hasImages],
      ['IMAGE', 'AcDbRasterImage', 'ISM', 127, hasImages],
      ['WIPEOUTVARIABLES', 'AcDbWipeoutVariables', 'WipeOut', 0, writing.hasWipeouts],
      ['WIPEOUT', 'AcDbWipeout', 'WipeOut', 127, writing.hasWipeouts],
      ['ARC_DIMENSION', 'AcDbArcDimension', general, 1025, writing.hasArcDimensions],
      [
        'LARGE_RADIAL_DIMENSION',
        'AcDbRadialDimensionLarge',
        general,
        1025,
        writing.hasJoggedDimensions,
      ],
    ]
  o.ready('0\r\nSECTION\r\n2\r\nCLASSES\r\n')
  for (const [name, type, application, flags, used] of classes) {
    if (!used) continue
    o.pairs([
      [0, 'CLASS'],
      [1, name],
      [2, type],
      [3, application],
      [90, flags],
      [280, 0],
      [281, 0],
    ])
  }
  o.p(0, 'ENDSEC')
}
