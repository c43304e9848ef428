/** The TABLES section: layers, linetypes, styles, and the names behind the handles used elsewhere. */
import { decodeColor, trueColor } from '../../model/colors.ts'
import { dimStyleFromTags } from '../../model/dimensionStyles.ts'
import { addTextStyle, makeLayer, printsByDefault } from '../../model/document.ts'
import { freeNames, nameKey } from '../../model/names.ts'
import { readSnapAndGrid } from '../../model/snapAndGrid.ts'
import type { Color, Document, Layer, Linetype, RawPair, TextStyle } from '../../model/types.ts'
import { withOwnSettings } from '../../xref/layerLooks.ts'
import { decodeU } from '../escapes.ts'
import { eachRecord, type PairRange, type Rec } from '../records.ts'
import { isStringCode, type TokenStream } from '../tokens.ts'
import { readActiveView } from './drawOrder.ts'
import { normLt, readAlpha, readLineweight, ttfFace } from './entities/commonProperties.ts'
import { nameMarkStyles, readLinetype } from './linetypes.ts'
import { noteForeignData } from './losses.ts'
import {
  DYNAMIC_NAME,
  normHandle,
  OWN_SETTINGS,
  type ReadContext,
  UNLOADED,
} from './readContext.ts'

const XREF_DEPENDENT = 16
const SHAPES = 1
const VERTICAL = 4
/** Tables whose names count in any letter case. */
const STYLES: ReadonlySet<string> = new Set(['LTYPE', 'STYLE', 'DIMSTYLE'])

/** What later steps need of the tables. */
export interface TableFindings {
  /** The extension dictionary of the layer table, which holds the layer states. */
  layerDictionary: string | null
  /** VIEW records, read once the layouts are known. */
  views: Rec[]
  /** Anonymous blocks with the name or the BLOCK_RECORD handle of the dynamic block they were made from. */
  dynamicBlocks: { name: string; from?: string; source?: string }[]
}

/** A record's pairs with the escapes of its texts decoded. */
export function decodedTags(rec: Rec): RawPair[] {
  return rec.tags().map(([code, value]) => [code, isStringCode(code) ? decodeU(value) : value])
}

export function readTables(
  tk: TokenStream,
  parts: readonly PairRange[],
  context: ReadContext,
): TableFindings {
  const { doc } = context
  const found: TableFindings = { layerDictionary: null, views: [], dynamicBlocks: [] }
  const dimensionStyles: Rec[] = []
  const layerNames: string[] = []
  /** Layers that differ from an earlier one only in the letter case of their names, by their places in the table. */
  const namesakes = new Map<number, Rec>()
  const styles = new Map<string, Rec>()
  let hasActiveView = false
  for (const rec of eachRecord(tk, parts)) {
    const name = rec.str(2)
    if (rec.has(1001)) noteForeignData(rec, context)
    if (name && STYLES.has(rec.type)) {
      const key = `${rec.type} ${nameKey(name)}`
      const namesake = styles.get(key)
      if (namesake && namesake.str(2) !== name && contentOf(namesake) !== contentOf(rec)) {
        context.lose('styleName')
      }
      styles.set(key, rec)
    }
    switch (rec.type) {
      case 'BLOCK_RECORD':
        context.blockRecords.set(normHandle(rec.get(5)), name)
        noteBlockUnits(rec, name, context)
        if (xdataValues(rec, UNLOADED, 1070).length) context.unloadedReferences.add(name)
        if (/^\*t/i.test(name)) {
          for (const table of rec.all(331)) context.tableBlocks.set(normHandle(table), name)
        }
        if (name.startsWith('*')) {
          const [source] = xdataValues(rec, 'AcDbBlockRepBTag', 1005)
          const [saved] = xdataValues(rec, DYNAMIC_NAME, 1000)
          if (saved !== undefined) found.dynamicBlocks.push({ name, from: decodeU(saved) })
          else if (source !== undefined) {
            found.dynamicBlocks.push({ name, source: normHandle(source) })
          }
        }
        break
      case 'STYLE':
        context.textStyles.set(normHandle(rec.get(5)), name)
        context.textStylesAsWritten.set(rec.str(5), name)
        if (rec.int(70) & SHAPES) context.shapeFiles.set(normHandle(rec.get(5)), rec.str(3))
        if (name) readTextStyle(rec, name, context)
        break
      case 'TABLE':
        if (name === 'LAYER' && rec.has(360)) found.layerDictionary = rec.str(360)
        break
      case 'VIEW':
        found.views.push(rec)
        break
      case 'VPORT': {
        if (hasActiveView || nameKey(name) !== '*ACTIVE') break
        hasActiveView = true
        const view = readActiveView(rec)
        if (view) doc.activeView = view
        doc.snapAndGrid = readSnapAndGrid((group, usual) => rec.num(group, usual))
        break
      }
      case 'LAYER': {
        const known = context.layerAsDefined(name)
        const isNamesake = known !== name && doc.layers.has(known) && !name.includes('|')
        if (isNamesake) namesakes.set(layerNames.length, rec)
        else if (name) readLayer(rec, known, context)
        layerNames.push(name)
        break
      }
      case 'LTYPE':
        if (isDashed(name)) context.dashedLinetypes.set(normHandle(rec.str(5)), name)
        if (name && !/^by(layer|block)$/i.test(name)) {
          spell(readLinetype(rec, name, context), name)
        }
        break
      case 'UCS':
        context.lose('ucs')
        break
      case 'DIMSTYLE':
        if (name) dimensionStyles.push(rec)
        break
    }
  }
  nameMarkStyles(context)
  if (namesakes.size) readNamesakes(namesakes, layerNames, context)
  const { header } = doc
  if (header.currentLayer !== undefined) {
    header.currentLayer = context.layerAsDefined(header.currentLayer)
  }
  if (dimensionStyles.length) readDimensionStyles(dimensionStyles, context)
  context.layerNames = layerNames
  context.linetypeNames = [...doc.linetypes.keys()]
  return found
}

/** All of a style but its name and handle; of a text style what its letters look like: each text has a height. */
function contentOf(rec: Rec): string {
  if (rec.type === 'STYLE') {
    const files = [3, 4].map((code) => rec.str(code).toLowerCase())
    const shape = [rec.num(41, 1), rec.num(50), rec.int(70) & VERTICAL]
    return JSON.stringify([files, shape, ttfFace(rec.tags())])
  }
  const handle = rec.type === 'DIMSTYLE' ? 105 : 5
  return JSON.stringify(rec.tags().filter(([code]) => code !== 2 && code !== handle))
}

/** Since R2007 in a group of its own; before that the second number behind a title in extended data. */
function noteBlockUnits(rec: Rec, name: string, context: ReadContext): void {
  const { tk, b } = rec
  let units = rec.int(70)
  let numbers = Number.NEGATIVE_INFINITY
  for (let i = rec.find(1001); !units && i >= 0 && i < b; i++) {
    if (tk.codes[i] === 1000 && tk.is(i, 'DesignCenter Data')) numbers = 0
    else if (tk.codes[i] === 1070 && ++numbers === 2) units = tk.int(i)
  }
  if (units > 0) context.blockUnits.set(name, units)
}

/** The values with this code in one application's extended data. */
function xdataValues(rec: Rec, application: string, code: number): string[] {
  const { tk, b } = rec
  const values: string[] = []
  const first = rec.find(1001)
  if (first < 0) return values
  let inside = false
  for (let i = first; i < b; i++) {
    if (tk.codes[i] === 1001) inside = tk.is(i, application)
    else if (inside && tk.codes[i] === code) values.push(tk.val(i))
  }
  return values
}

function layerOf(rec: Rec, name: string): Layer {
  const flags = rec.int(70)
  const index = rec.int(62, 7)
  const [word] = xdataValues(rec, 'AcCmTransparency', 1071)
  const [, description = ''] = xdataValues(rec, 'AcAecLayerStandard', 1000)
  return makeLayer({
    name,
    color: rec.has(420) ? trueColor(rec.int(420), Math.abs(rec.int(62))) : layerColor(index),
    visible: !(index < 0 && index >= -256),
    linetype: normLt(rec.name(6, 'CONTINUOUS')),
    lineweight: readLineweight(rec, -3),
    frozen: (flags & 1) !== 0,
    locked: (flags & 4) !== 0,
    plot: rec.int(290, printsByDefault(name) ? 1 : 0) !== 0,
    alpha: word === undefined ? undefined : readAlpha(word),
    description: decodeU(description),
  })
}

function readLayer(rec: Rec, name: string, context: ReadContext): void {
  context.layerH.set(rec.str(5), name)
  const layer = layerOf(rec, name)
  const { doc } = context
  if (!(rec.int(70) & XREF_DEPENDENT)) doc.layers.set(name, layer)
  else if (keepsReferenceLayers(doc)) {
    doc.referenceLayers ??= new Map()
    const [own] = xdataValues(rec, OWN_SETTINGS, 1000)
    doc.referenceLayers.set(nameKey(name), own === undefined ? layer : withOwnSettings(layer, own))
  }
}

/** In other programs they would be the same layers: those that look otherwise get names of their own. */
function readNamesakes(
  namesakes: ReadonlyMap<number, Rec>,
  layerNames: string[],
  context: ReadContext,
): void {
  const { layers } = context.doc
  const freeName = freeNames(layers.keys())
  for (const [place, rec] of namesakes) {
    const name = layerNames[place]
    let own = context.layerAsDefined(name)
    if (JSON.stringify(layerOf(rec, own)) !== JSON.stringify(layers.get(own))) {
      own = freeName(name)
      context.renamedLayers.set(name, own)
      context.lose('layerName')
    }
    readLayer(rec, own, context)
    layerNames[place] = own
  }
}

/** Otherwise layers of external references always look as in their own files. */
function keepsReferenceLayers({ header }: Document): boolean {
  const [value] = header.settings?.get('$VISRETAIN') ?? []
  return !value || Number(value[1]) !== 0
}

/** A layer always has a colour of its own. */
function layerColor(index: number): Color {
  const color = decodeColor(index)
  return typeof color === 'number' ? Math.abs(color) % 256 || 7 : (color ?? 7)
}

/** "Standard" and "Continuous" go by their usual spelling everywhere. */
function spell(record: Linetype | TextStyle, name: string): void {
  if (name !== record.name && !/^(standard|continuous)$/i.test(name)) record.spelling = name
}

function readTextStyle(rec: Rec, name: string, context: ReadContext): void {
  const fontFile = rec.str(3)
  const style = addTextStyle(context.doc, {
    name,
    font: fontFile.replace(/\.(ttf|shx|otf)$/i, '') || 'Arial',
    height: rec.num(40),
    widthFactor: rec.num(41, 1) || 1,
    oblique: rec.num(50),
  })
  spell(style, name)
  Object.assign(style, { fontFile }, ttfFace(rec.tags(), fontFile))
  if (rec.str(4)) style.bigFont = rec.str(4)
  if (rec.int(70) & VERTICAL) style.vertical = true
  if (rec.int(71)) style.genFlags = rec.int(71)
}

/** What a dimension style has for its line and its two extension lines. */
const LINETYPES = [345, 346, 347]
const isDashed = (linetype: string) => !/^(by(layer|block)|continuous)?$/i.test(linetype)

/** Read last: they name blocks and text styles by handle. */
function readDimensionStyles(records: readonly Rec[], context: ReadContext): void {
  const { doc } = context
  doc.dimStyles = new Map()
  doc.header.dimStyles = records.map((rec) => rec.str(2))
  for (const rec of records) {
    const style = dimStyleFromTags(
      decodedTags(rec),
      (variable, handle) => context.nameOfHandle(variable, handle) ?? '',
    )
    doc.dimStyles.set(style.name, style)
    if (
      LINETYPES.some(
        (code) => rec.has(code) && context.dashedLinetypes.has(normHandle(rec.str(code))),
      )
    )
      context.lose('styleLines')
  }
}
