/** The OBJECTS section: the dictionaries that tie the file together and what they name. */
import { boxAround } from '../../geometry/bounds.ts'
import { layerStateTags } from '../../model/layerStates.ts'
import { nameKey } from '../../model/names.ts'
import type { Box, Pair } from '../../model/types.ts'
import { imageDefTags } from '../../objects/image.ts'
import { mleaderStyleTags } from '../../objects/mleader.ts'
import { STANDARD_MLINE } from '../../objects/mline.ts'
import { decodeU, withoutCarets } from '../escapes.ts'
import { hiddenArea, hiddenAreaTags, spatialFilterTags } from '../spatialFilter.ts'
import type { Sheet } from './blocks.ts'
import { isDefined } from './changes.ts'
import type { WrittenRecords } from './keptRecords.ts'
import { layoutObjects } from './layoutObjects.ts'
import { type Out, STYLE_MARK } from './output.ts'
import { FIXED, hex, type Writing } from './writing.ts'

/** The handles of objects that tables or other objects name before they are written. */
export interface ObjectHandles {
  /**
   * Names the ACAD_IMAGE_DICT dictionary, which is written only when at least one picture was
   * recorded.
   */
  images: number
  /**
   * Names the WIPEOUTVARIABLES object, written only when a wipeout has set `hasWipeouts`.
   */
  wipeoutVariables: number
  /** The LAYER table's extension dictionary and the dictionary of layer states in it. */
  layerStates: { extension: number; dictionary: number } | null
}

const PROPERTIES = 'DWGPROPS'

/**
 * Pairs in the order in which they are to be listed; `dictionary` neither sorts them nor drops
 * equal names.
 */
export type Entries = readonly (readonly [name: string, handle: number])[]

/**
 * Entries go out under 350, the soft owner code, whereas `extension` uses 360 for hard ownership.
 * No reactors are written, so this also suits the root, whose owner is 0. An empty list gives a
 * valid dictionary without entries, as for the groups.
 */
export function dictionary(o: Out, handle: number, owner: number, entries: Entries): void {
  o.p(0, 'DICTIONARY')
  o.p(5, hex(handle))
  o.p(330, hex(owner))
  o.p(100, 'AcDbDictionary')
  o.p(281, 1)
  for (const [name, object] of entries) {
    o.p(3, name)
    o.p(350, hex(object))
  }
}

/** The head of an object that its owner is told about, and whoever else is named. */
function ownedObject(
  o: Out,
  type: string,
  handle: number,
  owner: number,
  reactors: readonly number[] = [],
  dictionary: number | null = null,
): void {
  // The owner's handle is written twice: among the reactors, which are told of changes, and after
  // the braces as the owner proper. The order counts, since a 330 inside the braces is read as a
  // reactor. The caller goes on with the subclass marker and the body.
  o.p(0, type)
  o.p(5, hex(handle))
  o.p(102, '{ACAD_REACTORS')
  o.p(330, hex(owner))
  for (const reactor of reactors) o.p(330, hex(reactor))
  o.p(102, '}')
  if (dictionary !== null) {
    o.p(102, '{ACAD_XDICTIONARY')
    o.p(360, hex(dictionary))
    o.p(102, '}')
  }
  o.p(330, hex(owner))
}

/** A dictionary that owns its one entry. */
function extension(o: Out, handle: number, owner: number, name: string, object: number): void {
  // The 280 marks the dictionary as hard owner of its entry, in keeping with the 360 that names
  // it. The entry's object has to be written by the caller, with `handle` as its owner.
  ownedObject(o, 'DICTIONARY', handle, owner)
  o.p(100, 'AcDbDictionary')
  o.p(280, 1)
  o.p(281, 1)
  o.p(3, name)
  o.p(360, hex(object))
}

export function objectsSection(
  writing: Writing,
  o: Out,
  sheets: readonly Sheet[],
  handles: ObjectHandles,
  kept: WrittenRecords,
): void {
  // The entities must have been written before this: `imageRecord`, `wipeoutRecord`, `mlineRecord`
  // and `dimensionRecord` fill the lists and flags that are read below.
  o.ready('0\r\nSECTION\r\n2\r\nOBJECTS\r\n')
  // The root names its objects before they are written, so each optional one gets its handle here,
  // and the same condition decides further down whether its body follows. An entry without a body
  // would point at nothing.
  const root: [string, number][] = [
    ['ACAD_GROUP', FIXED.groups],
    ['ACAD_LAYOUT', FIXED.layouts],
  ]
  if (writing.images.size) root.push(['ACAD_IMAGE_DICT', handles.images])
  if (writing.hasWipeouts) root.push(['ACAD_WIPEOUT_VARS', handles.wipeoutVariables])
  if (writing.hasMleaders) root.push(['ACAD_MLEADERSTYLE', writing.mleaderDictionary])
  root.push(['ACAD_MLINESTYLE', FIXED.mlineStyles], ['ACAD_PLOTSTYLENAME', FIXED.plotStyles])
  const { xclipframe } = writing.doc.header
  // Compared with undefined and not by truth, because 0 is a setting of its own and has to be
  // written too.
  const variables = xclipframe === undefined ? null : writing.handle()
  if (variables !== null) root.push(['AcDbVariableDictionary', variables])
  const { properties, imageVariables } = writing.doc.header
  const imageRecord = imageVariables ? writing.handle() : null
  if (imageRecord !== null) root.push(['ACAD_IMAGE_VARS', imageRecord])
  const propertyRecord = properties ? writing.handle() : null
  if (propertyRecord !== null) root.push([PROPERTIES, propertyRecord])
  dictionary(o, FIXED.root, 0, [...root, ...kept.entries])
  dictionary(o, FIXED.groups, FIXED.root, [])
  dictionary(o, FIXED.layouts, FIXED.root, [
    ['Model', FIXED.modelLayout],
    ...sheets.map(({ name, handle }) => [name, handle] as const),
  ])
  // Must come before `mlineStyles`, which relies on the handles that are completed here.
  mlineStyleDictionary(writing, o)
  if (writing.hasMleaders) {
    dictionary(o, writing.mleaderDictionary, FIXED.root, [['Standard', writing.mleaderStyle]])
  }
  if (writing.images.size) imageObjects(writing, o, handles.images)
  if (writing.hasWipeouts) {
    ownedObject(o, 'WIPEOUTVARIABLES', handles.wipeoutVariables, FIXED.root)
    o.p(100, 'AcDbWipeoutVariables')
    // A frame setting of 0 is kept; 1 stands in only where the header has none.
    o.p(70, writing.doc.header.wipeoutFrame ?? 1)
  }
  if (imageVariables && imageRecord !== null) {
    ownedObject(o, 'RASTERVARIABLES', imageRecord, FIXED.root)
    o.p(100, 'AcDbRasterVariables')
    o.pairs(imageVariables)
  }
  if (variables !== null) {
    const clipFrame = writing.handle()
    dictionary(o, variables, FIXED.root, [['XCLIPFRAME', clipFrame]])
    ownedObject(o, 'DICTIONARYVAR', clipFrame, variables)
    o.p(100, 'DictionaryVariables')
    o.p(280, 0)
    o.p(1, String(xclipframe))
  }
  if (properties && propertyRecord !== null) {
    ownedObject(o, 'XRECORD', propertyRecord, FIXED.root)
    o.p(100, 'AcDbXrecord')
    // Escapes are undone first because `Out` encodes carets itself; a kept `^` would otherwise be
    // escaped a second time.
    o.pairs(withoutCarets(properties))
  }
  plotStyles(o)
  layoutObjects(o, sheets, writing.doc.modelPage)
  mlineStyles(writing, o)
  if (writing.hasMleaders) {
    ownedObject(o, 'MLEADERSTYLE', writing.mleaderStyle, writing.mleaderDictionary)
    // The marked name becomes a gap where it stands under a handle code, and gets the text style's
    // handle when the pieces are collected.
    o.pairs(mleaderStyleTags(`${STYLE_MARK}STANDARD`))
  }
  if (handles.layerStates) layerStates(writing, o, handles.layerStates)
  clipFilters(writing, o)
  // Collected by `dimensionRecord`, which passed the same dictionary handle to the head of the
  // dimension. The chain is dimension, extension dictionary, DIMASSOC, each owned by the one
  // before.
  for (const { dimension, dictionary: own, handle, groups } of writing.associations) {
    extension(o, own, dimension, 'ACAD_DIMASSOC', handle)
    ownedObject(o, 'DIMASSOC', handle, own)
    o.pairs(groups)
  }
  // Links the buffers of the kept records without copying them. It has to stand before ENDSEC to
  // lie within the section, and nothing may be added to `kept.content` afterwards.
  o.append(kept.content)
  o.p(0, 'ENDSEC')
}

function mlineStyleDictionary(writing: Writing, o: Out): void {
  // The built-in Standard is listed only if the drawing brings no standard style of its own;
  // `mlineStyles` makes the same choice for the body.
  const entries: [string, number][] = writing.standardMlineStyle
    ? []
    : [['Standard', FIXED.standardMline]]
  for (const use of writing.mlineStyles.values()) {
    // A style that a multiline uses got its handle in `mlineRecord`, and that one must stay, since
    // the entity already names it. The others get theirs now.
    use.handle ??= writing.handle()
    entries.push([use.style.name, use.handle])
  }
  dictionary(o, FIXED.mlineStyles, FIXED.root, entries)
}

function mlineStyles(writing: Writing, o: Out): void {
  if (!writing.standardMlineStyle) {
    ownedObject(o, 'MLINESTYLE', FIXED.standardMline, FIXED.mlineStyles)
    o.pairs(STANDARD_MLINE.tags)
  }
  for (const { style, handle } of writing.mlineStyles.values()) {
    ownedObject(o, 'MLINESTYLE', handle as number, FIXED.mlineStyles)
    const tags = withoutCarets(style.tags).map(([code, value]): Pair => {
      // The tags hold names in their escaped form, so the name is decoded before it is looked up.
      // An undefined linetype would be a reference to nothing and becomes Continuous; an empty
      // value stays as it is.
      const isMissing = code === 6 && value && !isDefined(writing.linetypes, decodeU(value))
      return [code, isMissing ? 'Continuous' : value]
    })
    o.pairs(tags)
  }
}

/** Pictures are listed by file name; equal names are numbered. */
function imageNames(paths: Iterable<string>): string[] {
  // Holds keys and not spellings, so names that differ only in capitals count as equal.
  // `a/door.png` and `b\Door.jpg` become `door` and `Door_2`.
  const taken = new Set<string>()
  return Array.from(paths, (path) => {
    // Either slash may separate folders. Without any, both searches give -1 and the slice starts
    // at 0, which keeps the whole path.
    const file = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)
    const dot = file.lastIndexOf('.')
    // A file such as `.png` has nothing before its dot and would leave an empty name, hence IMAGE.
    const base = (dot < 0 ? file : file.slice(0, dot)) || 'IMAGE'
    let name = base
    for (let number = 2; taken.has(nameKey(name)); number++) name = `${base}_${number}`
    taken.add(nameKey(name))
    return name
  })
}

function imageObjects(writing: Writing, o: Out, images: number): void {
  // Both lists come from the same map and so share its order, which lets the index pair a name
  // with its definition.
  const uses = [...writing.images.values()]
  const names = imageNames(writing.images.keys())
  dictionary(
    o,
    images,
    FIXED.root,
    uses.map(({ handle }, i) => [names[i], handle]),
  )
  for (const use of uses) {
    // `imageRecord` drew these handles, one for each picture that uses the definition, and the
    // IMAGE records name them already.
    const reactors = use.images.map(({ reactor }) => reactor)
    ownedObject(o, 'IMAGEDEF', use.handle, images, reactors)
    o.pairs(imageDefTags(use.definition))
  }
  // Each reactor belongs to its picture and names it again as the object it watches, so it ties
  // the IMAGE to the definition above.
  for (const { image, reactor } of uses.flatMap((use) => use.images)) {
    o.p(0, 'IMAGEDEF_REACTOR')
    o.p(5, hex(reactor))
    o.p(330, hex(image))
    o.p(100, 'AcDbRasterImageDefReactor')
    o.p(90, 2)
    o.p(330, hex(image))
  }
}

function plotStyles(o: Out): void {
  // One placeholder serves both as the entry Normal and as the default of the dictionary.
  // `layerBody` names the same handle for its layers.
  const style = hex(FIXED.plotStyle)
  o.p(0, 'ACDBDICTIONARYWDFLT')
  o.p(5, hex(FIXED.plotStyles))
  o.p(330, hex(FIXED.root))
  o.p(100, 'AcDbDictionary')
  o.p(281, 1)
  o.p(3, 'Normal')
  o.p(350, style)
  o.p(100, 'AcDbDictionaryWithDefault')
  o.p(340, style)
  o.p(0, 'ACDBPLACEHOLDER')
  o.p(5, style)
  o.p(330, hex(FIXED.plotStyles))
}

function layerStates(
  writing: Writing,
  o: Out,
  { extension: owner, dictionary: states }: { extension: number; dictionary: number },
): void {
  // Handles are drawn for all states first, because the dictionary lists them before their records
  // follow. Owner and dictionary come from `layerTable`, whose head already names the extension
  // dictionary.
  const written = Array.from(writing.doc.layerStates?.values() ?? [], (state) => ({
    state,
    handle: writing.handle(),
  }))
  extension(o, owner, FIXED.LAYER, 'ACAD_LAYERSTATES', states)
  ownedObject(o, 'DICTIONARY', states, owner)
  o.p(100, 'AcDbDictionary')
  o.p(281, 1)
  for (const { state, handle } of written) {
    o.p(3, state.name)
    o.p(350, hex(handle))
  }
  for (const { state, handle } of written) {
    ownedObject(o, 'XRECORD', handle, states)
    o.p(100, 'AcDbXrecord')
    o.p(280, 1)
    o.pairs(layerStateTags(state))
  }
}

/** The clip of an INSERT hangs two dictionaries below it. */
function clipFilters(writing: Writing, o: Out): void {
  const { doc } = writing
  // Boxes are kept by block name, so a block inserted many times is measured once.
  const contents = new Map<string, Box | null>()
  const contentOf = (name: string): Box | null => {
    // Asks `has` and not the value, because null is a result too and would be computed anew each
    // time.
    if (!contents.has(name))
      contents.set(name, boxAround(doc.blocks.get(name)?.entities ?? [], doc))
    return contents.get(name)!
  }
  for (const { handle, dictionary: own, insert } of writing.clippedInserts) {
    const clip = insert.clip!
    const filters = writing.handle()
    const filter = writing.handle()
    // ACAD_FILTER leads to a second dictionary, whose entry SPATIAL is the filter itself; `own`
    // was drawn earlier.
    extension(o, own, handle, 'ACAD_FILTER', filters)
    extension(o, filters, own, 'SPATIAL', filter)
    if (!clip.inverted) {
      ownedObject(o, 'SPATIAL_FILTER', filter, filters)
      o.pairs(spatialFilterTags(clip))
      continue
    }
    // For an inverted clip the filter is written with `hidden.around`, and the hidden area itself
    // goes into a record beside it, so both must come from the same computation.
    const hidden = hiddenArea(clip, contentOf(insert.block))
    const beside = writing.handle()
    const record = writing.handle()
    // The filter names `beside` as its extension dictionary, which is what makes the round-trip
    // record below reachable from it.
    ownedObject(o, 'SPATIAL_FILTER', filter, filters, [], beside)
    o.pairs(spatialFilterTags(clip, hidden.around))
    extension(o, beside, filter, 'ACAD_XREC_ROUNDTRIP', record)
    ownedObject(o, 'XRECORD', record, beside)
    o.p(100, 'AcDbXrecord')
    o.p(280, 1)
    o.pairs(hiddenAreaTags(hidden))
  }
}
