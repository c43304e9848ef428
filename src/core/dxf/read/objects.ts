/** The OBJECTS section: definitions that entities refer to (first pass), and the layouts (second pass). */
import { markPaperViewport } from '../../layouts/viewports.ts'
import { readLayerStates } from '../../model/layerStates.ts'
import { parseLayoutObject } from '../../model/layouts.ts'
import { nameKey } from '../../model/names.ts'
import type { Entity, Layout, RawPair } from '../../model/types.ts'
import { imageDefFromTags } from '../../objects/image.ts'
import { mleaderStyleFromTags } from '../../objects/mleader.ts'
import { mlineStyleFromTags } from '../../objects/mline.ts'
import { eachRecord, type PairRange, type Rec } from '../records.ts'
import type { TokenStream } from '../tokens.ts'
import { type DrawOrderTable, readSortents } from './drawOrder.ts'
import { RecordKeeper } from './keptRecords.ts'
import { foreignEntries, lossOfObject } from './losses.ts'
import { oldSheet } from './oldSheet.ts'
import { PROPERTIES_COOKIE } from './properties.ts'
import { normHandle, type ReadContext } from './readContext.ts'
import { decodedTags } from './tables.ts'

/** Named as the owner of the dictionary that holds all others; some programs name none, and have it first. */
const ROOT_OWNER = '0'
/** The groups of a layer state that name a layer, and the handles that most programs write instead. */
const [LAYER, CURRENT_LAYER, LAYER_HANDLE] = [8, 302, 330]
const [LINETYPE, LINETYPE_HANDLE] = [6, 331]
/** Newer programs write the same filters into both. Empty ones are in most drawings. */
const LAYER_FILTERS = ['ACAD_LAYERFILTERS', 'ACLYDICTIONARY']

/** What is needed again at the end of the parse. */
interface Definitions {
  orderTables: DrawOrderTable[]
  keeper: RecordKeeper | null
}

/** Reads what entities refer to. */
export function readDefinitions(
  tk: TokenStream,
  parts: readonly PairRange[],
  layerDictionary: string | null,
  context: ReadContext,
): Definitions {
  const { doc, mleaderStyles } = context
  const orderTables: DrawOrderTable[] = []
  const layerStateObjects = new Map<string, Rec>()
  const variables = new Map<string, number>()
  let ofApplications: string[] = []
  const emptyDictionaries = new Set<string>()
  let root: Rec | null = null
  let clipFrame = ''
  let hasPageSetups = false
  for (const rec of eachRecord(tk, parts)) {
    const { type } = rec
    const loss = lossOfObject(rec)
    if (loss) context.lose(loss)
    if (type === 'DICTIONARY') {
      if (rec.str(330, ROOT_OWNER).trim() === ROOT_OWNER) root ??= rec
      clipFrame ||= entryNamed(rec, 'XCLIPFRAME')
      const foreign = foreignEntries(rec)
      if (foreign.length) {
        context.foreignDictionaries.add(Number.parseInt(rec.str(5), 16))
        if (rec === root) ofApplications = foreign
      } else if (!rec.has(3)) emptyDictionaries.add(normHandle(rec.get(5)))
    }
    if (type === 'DICTIONARY' || type === 'SPATIAL_FILTER' || type === 'XRECORD') {
      context.clipObjects.add(rec)
    }
    if (layerDictionary !== null && (type === 'DICTIONARY' || type === 'XRECORD')) {
      layerStateObjects.set(normHandle(rec.get(5)), rec)
    }
    if (type === 'DIMASSOC') context.ties.addAssociation(rec)
    else if (type === 'IMAGEDEF') {
      context.imageDefinitions.set(rec.str(5), imageDefFromTags(rec.tags()))
    } else if (type === 'WIPEOUTVARIABLES') {
      doc.header.wipeoutFrame = rec.int(70)
    } else if (type === 'RASTERVARIABLES') {
      doc.header.imageVariables = partOf(rec, 'AcDbRasterVariables')
    } else if (type === 'MLINESTYLE') {
      doc.mlineStyles ??= new Map()
      doc.mlineStyles.set(rec.str(5), mlineStyleFromTags(rec.tags()))
    } else if (type === 'PLOTSETTINGS') {
      hasPageSetups = true
    } else if (type === 'SORTENTSTABLE') {
      orderTables.push(readSortents(rec))
    } else if (type === 'DICTIONARYVAR') {
      variables.set(normHandle(rec.get(5)), rec.int(1))
    } else if (type === 'XRECORD' && rec.str(1) === PROPERTIES_COOKIE) {
      doc.header.properties ??= partOf(rec, 'AcDbXrecord')
    } else if (type === 'MLEADERSTYLE') {
      const style = mleaderStyleFromTags(rec.tags())
      mleaderStyles.set(rec.str(5), style)
      if (!mleaderStyles.has('*') || nameKey(style.name) === 'STANDARD') {
        mleaderStyles.set('*', style)
      }
    }
  }
  const used = ofApplications.filter((handle) => !emptyDictionaries.has(normHandle(handle)))
  const keeper =
    root && (used.length || hasPageSetups) ? new RecordKeeper(tk, parts, root, used, context) : null
  // Newer files have it in their header.
  doc.header.xclipframe ??= variables.get(clipFrame)
  if (doc.header.xclipframe === undefined) delete doc.header.xclipframe
  if (layerDictionary !== null) {
    // Each object is one state's; entries that all name the same long one end here.
    let pairsLeft = 2 * tk.count
    const states = readLayerStates(layerDictionary, (handle) => {
      const rec = layerStateObjects.get(normHandle(handle))
      if (!rec || pairsLeft < 0) return null
      pairsLeft -= rec.length
      return withNames(decodedTags(rec), context)
    })
    if (states?.size) doc.layerStates = states
    const dictionary = layerStateObjects.get(normHandle(layerDictionary))
    const filters = LAYER_FILTERS.map((name) => {
      const named = dictionary && layerStateObjects.get(entryNamed(dictionary, name))
      return named?.all(3).length ?? 0
    })
    for (let left = Math.max(...filters); left > 0; left--) context.lose('layerFilter')
  }
  if (orderTables.length) context.handles = new Map()
  return { orderTables, keeper }
}

/** The groups of a layer state with the names that layers and linetypes have here; empty for a layer that is gone. */
function withNames(pairs: readonly RawPair[], context: ReadContext): RawPair[] {
  const { renamedLayers, layerH, dashedLinetypes } = context
  // The record's own head has handles of others.
  let isState = false
  return pairs.map(([code, value]) => {
    isState ||= code === 100
    if (code === LAYER || code === CURRENT_LAYER) return [code, renamedLayers.get(value) ?? value]
    if (isState && code === LAYER_HANDLE) return [LAYER, layerH.get(value) ?? '']
    if (isState && code === LINETYPE_HANDLE) {
      return [LINETYPE, dashedLinetypes.get(normHandle(value)) ?? 'Continuous']
    }
    return [code, value]
  })
}

/** The groups behind a marker. */
function partOf(rec: Rec, marker: string): RawPair[] | undefined {
  const tags = rec.tags()
  const start = tags.findIndex(([code, value]) => code === 100 && value.trim() === marker)
  return start < 0 ? undefined : tags.slice(start + 1)
}

/** The normalised handle of what a dictionary holds under a name; empty when it has no such entry. */
function entryNamed({ tk, a, b }: Rec, name: string): string {
  for (let i = a + 1; i + 1 < b; i++) {
    if (tk.codes[i] === 3 && tk.is(i, name)) return normHandle(tk.val(i + 1))
  }
  return ''
}

/** Joins the LAYOUT objects with the paper-space entities, which were read before. */
export function assembleLayouts(
  tk: TokenStream,
  parts: readonly PairRange[],
  context: ReadContext,
  header: readonly PairRange[] = [],
): void {
  const { doc } = context
  const layouts = readLayoutObjects(tk, parts, context)
  const sheet = layouts.length ? null : oldSheet(tk, header)
  nameMissingBlocks(layouts)
  for (const layout of layouts) {
    layout.entities = context.takePaperList(layout.block ?? '') ?? []
  }

  const names = new Set(layouts.map(({ name }) => nameKey(name)))
  for (const block of context.pendingPaperLists()) {
    const tab = layouts.length + 1
    let number = tab
    while (names.has(`LAYOUT${number}`)) number++
    names.add(`LAYOUT${number}`)
    const { blockHandle: _, ...defaults } = parseLayoutObject([])
    const entities = context.takePaperList(block) ?? []
    const plot = { ...defaults.plot, ...sheet?.plot }
    layouts.push({ ...defaults, ...sheet, plot, name: `Layout${number}`, tab, block, entities })
  }

  layouts.sort((a, b) => a.tab - b.tab)
  for (const { entities } of layouts) {
    markPaperViewport(entities)
    linkClipBoundaries(entities, context)
  }
  doc.layouts = layouts
  const active = layouts.find(({ block }) => nameKey(block ?? '') === '*PAPER_SPACE')
  if (active) doc.header.activeLayout = active.name
}

function readLayoutObjects(
  tk: TokenStream,
  parts: readonly PairRange[],
  context: ReadContext,
): Layout[] {
  const byName = new Map<string, Layout>()
  for (const rec of eachRecord(tk, parts)) {
    if (rec.type !== 'LAYOUT') continue
    const { blockHandle, ...layout } = parseLayoutObject(decodedTags(rec))
    const block = context.blockRecords.get(normHandle(blockHandle)) || null
    if (nameKey(block ?? '') === '*MODEL_SPACE' || nameKey(layout.name) === 'MODEL') {
      context.doc.modelPage = { ...layout, block }
      continue
    }
    const namesake = byName.get(nameKey(layout.name))
    // A damaged file may hold a layout twice.
    if (namesake && (!block || namesake.block === block)) continue
    const name = namesake ? freeName(layout.name, byName) : layout.name
    byName.set(nameKey(name), { ...layout, name, block, entities: [] })
  }
  return [...byName.values()]
}

/** Layouts are known by their names, so no two may share one. */
function freeName(name: string, taken: ReadonlyMap<string, Layout>): string {
  let number = 2
  while (taken.has(nameKey(`${name} (${number})`))) number++
  return `${name} (${number})`
}

/** A layout whose block is unknown takes the first usual name that no other layout has. */
function nameMissingBlocks(layouts: readonly Layout[]): void {
  const taken = new Set(layouts.map(({ block }) => nameKey(block ?? '')))
  let number = -1
  for (const layout of layouts) {
    if (layout.block !== null) continue
    const name = () => (number < 0 ? '*Paper_Space' : `*Paper_Space${number}`)
    while (taken.has(nameKey(name()))) number++
    layout.block = name()
    number++
  }
}

function linkClipBoundaries(entities: readonly Entity[], context: ReadContext): void {
  const members = new Set(entities)
  for (const entity of entities) {
    if (entity.type !== 'VIEWPORT' || !entity.clipHandle) continue
    const boundary = context.clipH.get(normHandle(entity.clipHandle))
    if (boundary && members.has(boundary)) entity.clipId = boundary.id
  }
}
