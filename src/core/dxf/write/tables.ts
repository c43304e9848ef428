/** The TABLES section: the view, linetypes, layers, styles and block records that the drawing names. */
import { DEG } from '../../geometry/matrix.ts'
import { decodeColor, indexBeside } from '../../model/colors.ts'
import { currentDimStyle, defaultDimStyle, dimStyleTags } from '../../model/dimensionStyles.ts'
import { makeLayer, printsByDefault } from '../../model/document.ts'
import { nameKey, spelledName } from '../../model/names.ts'
import { USUAL_SNAP_AND_GRID } from '../../model/snapAndGrid.ts'
import type {
  Block,
  Box,
  DimensionStyle,
  Layer,
  Linetype,
  LinetypeMark,
  Pair,
} from '../../model/types.ts'
import { viewToDxf } from '../../model/views.ts'
import { asInReference, ownSettingsText } from '../../xref/layerLooks.ts'
import { DYNAMIC_NAME, OWN_SETTINGS, UNLOADED } from '../read/readContext.ts'
import { type Sheet, xrefFlags } from './blocks.ts'
import { isDefined } from './changes.ts'
import { snapLw } from './numberText.ts'
import { type Out, STYLE_MARK } from './output.ts'
import { colorWord, FIXED, hex, type Writing } from './writing.ts'

type TableName =
  'VPORT' | 'LTYPE' | 'LAYER' | 'STYLE' | 'VIEW' | 'UCS' | 'APPID' | 'DIMSTYLE' | 'BLOCK_RECORD'

/**
 * UCS is left out because its table is written empty, and BLOCK_RECORD because `blockRecordTable`
 * writes its own records.
 */
const SUBCLASS: Record<Exclude<TableName, 'UCS' | 'BLOCK_RECORD'>, string> = {
  VPORT: 'AcDbViewportTableRecord',
  LTYPE: 'AcDbLinetypeTableRecord',
  LAYER: 'AcDbLayerTableRecord',
  STYLE: 'AcDbTextStyleTableRecord',
  VIEW: 'AcDbViewTableRecord',
  APPID: 'AcDbRegAppTableRecord',
  DIMSTYLE: 'AcDbDimStyleTableRecord',
}

/**
 * Bits of group 70 in a layer's record. They are distinct, so adding them is the same as combining
 * them: a frozen and locked layer gets 5.
 */
const FROZEN = 1
const LOCKED = 4
const FROM_XREF = 16
/**
 * Bits of group 70 in a STYLE record, apart from the layer bits above although the numbers
 * coincide.
 */
const SHAPES = 1
const VERTICAL = 4
/**
 * Kinds of mark for group 74 in a linetype; `markTags` adds 1 to them for an upright mark.
 */
const LETTERS_MARK = 2
const SHAPE_MARK = 4
/**
 * Width over height of the written view, used both to fit the drawing and as its group 41.
 */
const ASPECT = 1.34
const TRANSPARENCY = 'AcCmTransparency'
const DESCRIPTION = 'AcAecLayerStandard'
/**
 * Added to the alpha in group 1071: an alpha of 127 gives 0x0200007F.
 */
const ALPHA_GIVEN = 0x02000000

/** A name with a bar comes from an external reference, and its record has to say so. */
const referredFlag = (name: string): number => (name.includes('|') ? FROM_XREF : 0)

/** What the tables tell those that come after them. */
export interface TableHandles {
  /** The handle of each text style by its name in upper case. */
  textStyles: Map<string, number>
  /**
   * Null if the drawing has no layer states; otherwise the objects section has to write both
   * dictionaries, since the LAYER table already names the first.
   */
  layerStates: { extension: number; dictionary: number } | null
}

/**
 * The order of the calls matters. Layers and views add names to `writing.applications`, so the
 * APPID table must follow them, and the dimension styles need the text style handles that
 * `styleTable` returns.
 */
export function tablesSection(
  writing: Writing,
  o: Out,
  extents: Box | null,
  sheets: readonly Sheet[],
): TableHandles {
  o.ready('0\r\nSECTION\r\n2\r\nTABLES\r\n')
  viewportTable(writing, o, extents)
  linetypeTable(writing, o)
  const layerStates = layerTable(writing, o)
  const textStyles = styleTable(writing, o)
  viewTable(writing, o)
  tableHead(o, 'UCS', 0)
  o.p(0, 'ENDTAB')
  applicationTable(writing, o)
  dimensionStyleTable(writing, o, textStyles)
  blockRecordTable(writing, o, sheets)
  o.p(0, 'ENDSEC')
  return { textStyles, layerStates }
}

/**
 * The count must match the records that the caller writes next. The handle is a fixed one, and
 * `record` names it as the owner.
 */
function tableHead(o: Out, name: TableName, count: number, extension: number | null = null): void {
  o.p(0, 'TABLE')
  o.p(2, name)
  o.p(5, hex(FIXED[name]))
  if (extension !== null) {
    o.p(102, '{ACAD_XDICTIONARY')
    o.p(360, hex(extension))
    o.p(102, '}')
  }
  o.p(330, '0')
  o.p(100, 'AcDbSymbolTable')
  o.p(70, count)
  // This table alone has a second subclass marker, which follows the count.
  if (name === 'DIMSTYLE') o.p(100, 'AcDbDimStyleTable')
}

/** Returns the record's handle. */
function record(
  writing: Writing,
  o: Out,
  table: keyof typeof SUBCLASS,
  name: string,
  handle = writing.handle(),
): number {
  o.p(0, table)
  // DXF keeps the handle of a dimension style under 105 instead of 5.
  o.p(table === 'DIMSTYLE' ? 105 : 5, hex(handle))
  o.p(330, hex(FIXED[table]))
  o.p(100, 'AcDbSymbolTableRecord')
  o.p(100, SUBCLASS[table])
  o.p(2, name)
  // Remembers the handle under table and name key, so that it can be found by either spelling of
  // the name. The shape styles, all written with an empty name, share one key.
  writing.tableRecords.set(`${table} ${nameKey(name)}`, handle)
  return handle
}

/** One view that shows the whole drawing, turned as the model view was left. */
function viewportTable(writing: Writing, o: Out, extents: Box | null): void {
  const { doc } = writing
  // In radians: it goes straight into the cosine and is divided by `DEG` for group 51.
  const twist = doc.viewTwist ?? doc.activeView?.twist ?? 0
  // An empty drawing gets a square of 100 units around the origin.
  const box = extents ?? { minx: -50, miny: -50, maxx: 50, maxy: 50 }
  const [width, height] = [box.maxx - box.minx, box.maxy - box.miny]
  const [x, y] = [(box.minx + box.maxx) / 2, (box.miny + box.maxy) / 2]
  const [cos, sin] = [Math.cos(twist), Math.sin(twist)]
  // Width and height of the upright box around the turned extents. At a quarter turn the two
  // simply change places.
  const turnedWidth = Math.abs(cos) * width + Math.abs(sin) * height
  const turnedHeight = Math.abs(sin) * width + Math.abs(cos) * height
  // The larger need wins, with a tenth to spare. For 100 by 100 without a turn, the width asks for
  // 100 / 1.34, about 74.6, the height for 100, and the view becomes 110 high. The tiny minimum
  // keeps a drawing of a single point from giving a height of 0.
  const viewHeight = Math.max(turnedHeight, turnedWidth / ASPECT, 1e-6) * 1.1
  const { snapAndGrid = USUAL_SNAP_AND_GRID } = doc
  const set = (group: number) => snapAndGrid.get(group) ?? 0
  tableHead(o, 'VPORT', 1)
  record(writing, o, 'VPORT', '*Active')
  o.p(70, 0)
  o.pt(10, 0, 0, 0, false)
  o.pt(11, 1, 1, 0, false)
  // The centre is given in the turned coordinates of the view, so it is rotated by the same angle.
  o.pt(12, cos * x - sin * y, sin * x + cos * y, 0, false)
  // The settings are kept by group code, x under 13 to 15 and y ten higher, just as `pt` writes
  // them.
  for (const group of [13, 14, 15]) o.pt(group, set(group), set(group + 10), 0, false)
  o.pt(16, 0, 0, 1)
  o.pt(17, 0, 0)
  o.pairs([
    [42, 50],
    [43, 0],
    [44, 0],
    [50, set(50)],
    [51, twist / DEG],
    [71, 0],
    [72, 100],
    [73, 1],
    [74, 3],
    [75, set(75)],
    [76, set(76)],
    [77, set(77)],
    [78, set(78)],
    [40, viewHeight],
    [41, ASPECT],
  ])
  o.p(0, 'ENDTAB')
}

function linetypeTable(writing: Writing, o: Out): void {
  // The 3 stands for the built-in linetypes below, which are written ahead of the drawing's own.
  tableHead(o, 'LTYPE', 3 + writing.linetypes.size)
  const builtIn = ['ByBlock', 'ByLayer', 'Continuous'].map(
    (name): Linetype => ({
      name,
      description: name === 'Continuous' ? 'Solid line' : '',
      pattern: [],
    }),
  )
  for (const linetype of [...builtIn, ...writing.linetypes.values()]) {
    const { name, description, pattern, marks } = linetype
    record(writing, o, 'LTYPE', spelledName(linetype))
    o.p(70, referredFlag(name))
    o.p(3, description ?? '')
    o.p(72, 65)
    o.p(73, pattern.length)
    // Gaps are negative, so the length of one repeat is the sum of absolute values: the pattern 1,
    // -1 gives 2.
    o.p(
      40,
      pattern.reduce((length, element) => length + Math.abs(element), 0),
    )
    pattern.forEach((length, element) => {
      o.p(49, length)
      // Marks refer to elements by index. An element without one still needs its 74, with 0.
      const mark = marks?.find((each) => each.element === element)
      if (mark) o.pairs(markTags(writing, mark))
      else o.p(74, 0)
    })
  }
  o.p(0, 'ENDTAB')
}

function markTags(writing: Writing, mark: LinetypeMark): Pair[] {
  const { isShape, isUpright, style, offset } = mark
  // An upright shape gives 4 + 1 = 5 in group 74, plain letters 2. The shape's style handle is
  // known here, but text styles get theirs later in `styleTable`, so letters leave a marked name
  // that `Out.pairs` turns into a gap. The text itself is written for letters only.
  return [
    [74, (isShape ? SHAPE_MARK : LETTERS_MARK) + (isUpright ? 1 : 0)],
    [75, mark.shape],
    [340, isShape ? hex(writing.shapeStyle(style)) : STYLE_MARK + writing.textStyleKey(style)],
    [46, mark.scale],
    [50, mark.rotation],
    [44, offset.x],
    [45, offset.y],
    ...(isShape ? [] : [[9, mark.text] as const]),
  ]
}

function layerTable(writing: Writing, o: Out): TableHandles['layerStates'] {
  const hasStates = !!writing.doc.layerStates?.size
  // Drawn before the table's head, which has to name the extension dictionary; the dictionaries
  // themselves follow in the objects section.
  const layerStates = hasStates
    ? { extension: writing.handle(), dictionary: writing.handle() }
    : null
  tableHead(o, 'LAYER', writing.layerHandles.size, layerStates?.extension)
  for (const [name, handle] of writing.layerHandles) {
    record(writing, o, 'LAYER', name, handle)
    const { layers, referenceLayers } = writing.doc
    // Looks first in the drawing, then among layers found elsewhere, then in the references by
    // name key. A name found nowhere still gets a record from a newly made layer, because its
    // handle is already counted in the head.
    const layer =
      layers.get(name) ??
      writing.layersElsewhere.get(name) ??
      referenceLayers?.get(nameKey(name)) ??
      asInReference(makeLayer({ name }))
    layerBody(writing, o, layer)
  }
  o.p(0, 'ENDTAB')
  return layerStates
}

function layerBody(writing: Writing, o: Out, layer: Layer): void {
  const color = decodeColor(layer.color)
  const word = colorWord(color)
  // Indexes 0 and 256 both come out as 0 here and are replaced by 7. The next group shows why 0
  // will not do: a hidden layer is told by the minus sign, which 0 cannot carry.
  const index = indexBeside(color) % 256 || 7
  o.p(70, referredFlag(layer.name) + (layer.frozen ? FROZEN : 0) + (layer.locked ? LOCKED : 0))
  o.p(62, layer.visible === false ? -index : index)
  if (word !== null) o.p(420, word)
  const linetype = writing.linetypes.get(nameKey(layer.linetype))
  // An undefined linetype is written as Continuous, so the record never names a linetype that the
  // table lacks.
  o.p(6, linetype ? spelledName(linetype) : 'Continuous')
  // Printing is stated when it is off, or when it is on for a layer whose name would make it not
  // print by default. Otherwise the group is left out.
  if (layer.plot === false) o.p(290, 0)
  else if (!printsByDefault(layer.name)) o.p(290, 1)
  // -3 means the default lineweight; any negative weight ends up as that.
  o.p(370, layer.lineweight >= 0 ? snapLw(layer.lineweight) : -3)
  o.p(390, hex(FIXED.plotStyle))
  if (layer.alpha !== undefined && layer.alpha >= 0) {
    // Extended data needs its application in the APPID table, so the name is registered along with
    // the data, here and below.
    writing.applications.add(TRANSPARENCY)
    o.p(1001, TRANSPARENCY)
    o.p(1071, ALPHA_GIVEN + layer.alpha)
  }
  // Applies to layers of an external reference, recognised by the bar in their name. Null means
  // that there are no settings to note.
  if (referredFlag(layer.name)) {
    const own = ownSettingsText(layer, (name) => isDefined(writing.linetypes, name))
    if (own !== null) {
      writing.applications.add(OWN_SETTINGS)
      o.p(1001, OWN_SETTINGS)
      o.p(1000, own)
    }
  }
  if (layer.description) {
    writing.applications.add(DESCRIPTION)
    o.p(1001, DESCRIPTION)
    // The description is the second string; the first has to be there, though empty, to keep its
    // place.
    o.p(1000, '')
    o.p(1000, layer.description)
  }
}

function styleTable(writing: Writing, o: Out): Map<string, number> {
  const handles = new Map<string, number>()
  tableHead(o, 'STYLE', writing.textStyles.size + writing.shapeStyles.size)
  for (const [file, handle] of writing.shapeStyles) {
    // Shape files have no style name, so the record's name is empty and the file in group 3 tells
    // them apart. Their handles were drawn earlier, as linetypes name them, and they are not in
    // the returned map.
    record(writing, o, 'STYLE', '', handle)
    o.pairs([
      [70, SHAPES],
      [40, 0],
      [41, 1],
      [50, 0],
      [71, 0],
      [42, 2.5],
      [3, file],
      [4, ''],
    ])
  }
  for (const [key, style] of writing.textStyles) {
    const name = style.name === 'STANDARD' ? 'Standard' : spelledName(style)
    // Kept under the key of the map and not the written spelling, since `dimensionStyleTable`
    // looks them up by name key.
    handles.set(key, record(writing, o, 'STYLE', name))
    o.p(70, (style.vertical ? VERTICAL : 0) + referredFlag(name))
    o.p(40, style.height ?? 0)
    // A width factor of 0 would flatten the text and is replaced by 1, whereas a height of 0 is
    // kept in the line above.
    o.p(41, style.widthFactor || 1)
    o.p(50, style.oblique ?? 0)
    o.p(71, style.genFlags ?? 0)
    o.p(42, 2.5)
    // Without a font file the name is built from the font: a style with neither is written with
    // `Arial.ttf`.
    o.p(3, style.fontFile ?? `${style.font ?? 'Arial'}.ttf`)
    o.p(4, style.bigFont ?? '')
    if (!style.acadFace) continue
    o.p(1001, 'ACAD')
    o.p(1000, style.acadFace.family)
    o.p(1071, style.acadFace.flags)
  }
  o.p(0, 'ENDTAB')
  return handles
}

function viewTable(writing: Writing, o: Out): void {
  const views = [...(writing.doc.views?.values() ?? [])]
  tableHead(o, 'VIEW', views.length)
  for (const view of views) {
    record(writing, o, 'VIEW', view.name)
    // The callback registers the applications that a view's data names, which is why this table
    // precedes APPID.
    o.pairs(viewToDxf(view, (name) => writing.applications.add(name)))
  }
  o.p(0, 'ENDTAB')
}

function applicationTable(writing: Writing, o: Out): void {
  // A set, so that ACAD is listed once even if it was registered as well. It is a copy taken now:
  // names added later do not reach this table.
  const names = new Set(['ACAD', ...writing.applications])
  tableHead(o, 'APPID', names.size)
  for (const name of names) {
    record(writing, o, 'APPID', name)
    o.p(70, 0)
  }
  o.p(0, 'ENDTAB')
}

/**
 * Every style that the drawing has or names. One that it lacks is written as dimensions look in it here, so that
 * they look the same after the drawing is opened again.
 */
function dimensionStyles(writing: Writing): { name: string; style: DimensionStyle }[] {
  const { header, dimStyles = new Map<string, DimensionStyle>() } = writing.doc
  const styles = new Map<string, { name: string; style?: DimensionStyle }>()
  // Gathered for their names alone; the settings are attached in a second pass. Names that differ
  // only in capitals fall together under one key.
  const named = [
    ...(header.dimStyles ?? []),
    ...dimStyles.keys(),
    currentDimStyle(writing.doc),
    ...writing.namedDimStyles,
  ]
  for (const name of ['Standard', ...named]) {
    const key = nameKey(name)
    if (!styles.has(key)) styles.set(key, { name })
  }
  for (const [name, style] of dimStyles) {
    const entry = styles.get(nameKey(name))
    // The drawing's own spelling replaces the one found first. If a dimension names `iso` and the
    // drawing has `ISO`, one record `ISO` with its settings results. Of two styles with the same
    // key, the first is kept.
    if (entry && !entry.style) Object.assign(entry, { name, style })
  }
  return Array.from(styles.values(), ({ name, style = defaultDimStyle(name) }) => ({ name, style }))
}

function dimensionStyleTable(
  writing: Writing,
  o: Out,
  textStyles: ReadonlyMap<string, number>,
): void {
  const styles = dimensionStyles(writing)
  tableHead(o, 'DIMSTYLE', styles.length)
  for (const { name, style } of styles) {
    record(writing, o, 'DIMSTYLE', name)
    const pairs = dimStyleTags(style, (variable, named) => {
      // DIMTXSTY names a text style; the other variables that are asked about name blocks. A text
      // style that is not in the table gives null instead of a handle.
      if (variable !== 'DIMTXSTY') return writing.blockHandle(named)
      const handle = textStyles.get(nameKey(named))
      return handle === undefined ? null : hex(handle)
    })
    o.pairs(pairs)
  }
  o.p(0, 'ENDTAB')
}

function blockRecordTable(writing: Writing, o: Out, sheets: readonly Sheet[]): void {
  const blockRecord = (
    handle: number,
    name: string,
    layout: number | null,
    { units = 0, effectiveName = '', xref }: Partial<Block> = {},
  ) => {
    o.p(0, 'BLOCK_RECORD')
    o.p(5, hex(handle))
    o.p(330, hex(FIXED.BLOCK_RECORD))
    o.p(100, 'AcDbSymbolTableRecord')
    o.p(100, 'AcDbBlockTableRecord')
    o.p(2, name)
    // Model space and sheets point to their layout; ordinary blocks pass null and have no such
    // group.
    if (layout !== null) o.p(340, hex(layout))
    // The converter looks for a reference here, and makes an empty block of one that only BLOCK tells of.
    if (xref && writing.options.forDxf2dwg) {
      o.p(70, xrefFlags(xref))
      o.p(1, xref.path)
    }
    // Units of 0 mean none are set, and the whole block of extended data is left out.
    if (units) {
      o.pairs([
        [1001, 'ACAD'],
        [1000, 'DesignCenter Data'],
        [1002, '{'],
        [1070, 1],
        [1070, units],
        [1002, '}'],
      ])
    }
    if (effectiveName) {
      o.p(1001, DYNAMIC_NAME)
      // Goes through `blockName`, as the block meant may itself be written under a changed name.
      o.p(1000, writing.blockName(effectiveName))
    }
    if (xref?.status === 'unloaded') {
      o.p(1001, UNLOADED)
      o.p(1070, 1)
    }
  }
  tableHead(o, 'BLOCK_RECORD', 1 + sheets.length + writing.blockRecords.size)
  blockRecord(FIXED.modelRecord, '*Model_Space', FIXED.modelLayout)
  // Sorts a copy, because sorting works in place and the caller's list is read-only. The active
  // sheet comes first and the others keep their order.
  const activeFirst = [...sheets].sort((a, b) => Number(b.isActive) - Number(a.isActive))
  for (const { record: handle, blockName, handle: layout } of activeFirst) {
    blockRecord(handle, blockName, layout)
  }
  // These handles were given out earlier, so that records can name a block before this table is
  // written.
  for (const [block, handle] of writing.blockRecords) {
    blockRecord(handle, writing.blockName(block.name), null, block)
  }
  o.p(0, 'ENDTAB')
}
