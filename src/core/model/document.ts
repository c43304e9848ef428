/** Making and looking up what a document holds: its tables, its entity lists, units and transparency. */
import { placeOf } from './entityPlaces.ts'
import { nameKey } from './names.ts'
import type { Block, Document, Entity, Layer, Linetype, Point, TextStyle } from './types.ts'

export const BYLAYER = 256
export const BYBLOCK = 0

/** A little longer than the foot of today: 2 parts in a million, which is a metre in a state's coordinates. */
const US_SURVEY_FOOT = 1_200_000 / 3937

const DRAWING_UNITS: readonly (readonly [code: number, millimetres: number])[] = [
  [1, 25.4],
  [2, 304.8],
  [3, 1609344],
  [4, 1],
  [5, 10],
  [6, 1000],
  [7, 1e6],
  [8, 25.4e-6],
  [9, 0.0254],
  [10, 914.4],
  [11, 1e-7],
  [12, 1e-6],
  [13, 1e-3],
  [14, 100],
  [15, 1e4],
  [16, 1e5],
  [17, 1e12],
  [18, 1.495978707e14],
  [19, 9.4607304725808e18],
  [20, 3.0856776e19],
  [21, US_SURVEY_FOOT],
  [22, US_SURVEY_FOOT / 12],
  [23, 3 * US_SURVEY_FOOT],
  [24, 5280 * US_SURVEY_FOOT],
]

/** $INSUNITS code to the millimetres in one drawing unit. */
export const MM_PER_UNIT: Readonly<Record<number, number>> = Object.freeze(
  Object.fromEntries(DRAWING_UNITS),
)

/** Unitless drawings and unknown codes count as millimetres. */
export function mmPerUnit(units: number): number {
  return Object.hasOwn(MM_PER_UNIT, units) ? MM_PER_UNIT[units] : 1
}

export function newDocument(): Document {
  const doc: Document = {
    units: 0,
    layers: new Map(),
    linetypes: new Map(),
    textStyles: new Map(),
    blocks: new Map(),
    entities: [],
    skipped: new Map(),
    header: {},
    nextId: 1,
    lastWriteReport: null,
  }
  addLayer(doc, { name: '0' })
  addLinetype(doc, { name: 'CONTINUOUS', description: 'Solid line' })
  addTextStyle(doc, { name: 'STANDARD' })
  return doc
}

/** The drawing a document belongs to: a layout or block seen as a document names it. */
export function rootOf(doc: Document): Document {
  return doc.modelDoc ?? doc
}

/** The lists of entities that the drawing itself holds, without what its references show. */
export function ownLists(doc: Document): Entity[][] {
  const blocks = [...doc.blocks.values()].filter(({ xref, xrefDep }) => !xref && !xrefDep)
  return [doc, ...blocks, ...(doc.layouts ?? [])].map(({ entities }) => entities)
}

/** Whether a layer prints unless it says otherwise. Other programs never print Defpoints, whatever it says. */
export function printsByDefault(layer: string): boolean {
  return nameKey(layer) !== 'DEFPOINTS'
}

/** A layer with the defaults where `props` is silent; not yet in a table. */
export function makeLayer(props: Partial<Layer> & { name: string }): Layer {
  const layer: Layer = {
    name: String(props.name),
    color: props.color ?? 7,
    linetype: props.linetype ?? 'CONTINUOUS',
    lineweight: props.lineweight ?? -3,
    visible: props.visible ?? true,
    frozen: props.frozen ?? false,
    locked: props.locked ?? false,
    plot: props.plot ?? printsByDefault(props.name),
  }
  if (props.alpha !== undefined && props.alpha >= 0) layer.alpha = props.alpha
  if (props.description) layer.description = props.description
  if (props.xrefDep !== undefined) layer.xrefDep = props.xrefDep
  if (props.asReferred) layer.asReferred = props.asReferred
  return layer
}

export function addLayer(doc: Document, props: Partial<Layer> & { name: string }): Layer {
  const layer = makeLayer(props)
  doc.layers.set(layer.name, layer)
  return layer
}

export function getLayer(doc: Document, name: string | number): Layer | null {
  return doc.layers.get(name as string) ?? doc.layers.get(String(name)) ?? null
}

function ensureLayer(doc: Document, name: string): Layer {
  return getLayer(doc, name) ?? addLayer(doc, { name })
}

export function addLinetype(
  doc: Document,
  props: { name: string; description?: string; pattern?: number[] },
): Linetype {
  const linetype: Linetype = {
    name: nameKey(String(props.name)),
    description: props.description ?? '',
    pattern: props.pattern ?? [],
  }
  doc.linetypes.set(linetype.name, linetype)
  return linetype
}

export function addTextStyle(
  doc: Document,
  props: Partial<TextStyle> & { name: string },
): TextStyle {
  const style: TextStyle = {
    name: nameKey(String(props.name)),
    font: props.font ?? 'Arial',
    height: props.height ?? 0,
    widthFactor: props.widthFactor ?? 1,
    oblique: props.oblique ?? 0,
  }
  doc.textStyles.set(style.name, style)
  return style
}

/** The style that a text is drawn in: one that the drawing lacks looks like its standard one, as in other programs. */
export function textStyleOf(
  { textStyles }: Pick<Document, 'textStyles'>,
  name: string | undefined,
): TextStyle | undefined {
  return textStyles.get(nameKey(name || 'STANDARD')) ?? textStyles.get('STANDARD')
}

/** Stores the entity list as given, without copying it. */
export function addBlock(
  doc: Document,
  name: string,
  base: Point = { x: 0, y: 0 },
  entities: Entity[] = [],
): Block {
  const block: Block = { name, base: { x: base.x, y: base.y }, entities }
  doc.blocks.set(name, block)
  return block
}

/** Gives the entity an id when it has none, makes sure that its layer exists, and appends it. */
export function addEntity<E extends Entity>(
  doc: Document,
  entity: E,
  list: Entity[] = doc.entities,
): E {
  if (!entity.id) entity.id = doc.nextId++
  else if (entity.id >= doc.nextId) doc.nextId = entity.id + 1
  ensureLayer(doc, entity.layer)
  list.push(entity)
  return entity
}

/** The entity with this id in the space shown. */
export function getEntity(doc: Document, id: number): Entity | null {
  const list = doc.entities
  return list[placeOf(list, id)] ?? null
}

/** Takes the entities with these ids out of the list, which stays the same list. */
export function removeEntities(doc: Document, ids: Iterable<number>): Entity[] {
  const wanted = ids instanceof Set ? ids : new Set(ids)
  const removed: Entity[] = []
  const list = doc.entities
  let kept = 0
  for (const entity of list) {
    if (wanted.has(entity.id)) removed.push(entity)
    else list[kept++] = entity
  }
  list.length = kept
  return removed
}

/** A deep copy with the document's next id, or 0 when no document is given. */
export function cloneEntity<E extends Entity>(entity: E, doc?: Document): E {
  const copy = copyEntity(entity, 'parent')
  copy.id = doc ? doc.nextId++ : 0
  return copy
}

/** A deep copy of an entity, id and all, without one of its fields if one is named. */
export function copyEntity<E extends Entity>(entity: E, skip?: keyof E): E {
  const copy = { ...entity }
  if (skip !== undefined && skip in copy) delete copy[skip]
  return separate(copy, entity)
}

/** Gives `copy` records of its own where it still has those of `source`. */
export function separate<E extends Entity>(copy: E, source: E): E {
  for (const key in copy) {
    const field = copy[key]
    if (typeof field !== 'object' || field === null || field !== source[key]) continue
    // The bytes of an embedded object never change, and its picture is found by their list.
    if (key !== 'data') copy[key] = deepCopy(field)
  }
  return copy
}

/** A deep copy of plain data. Spreading first keeps a record's shape, which makes this the fast way. */
export function deepCopy<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(deepCopy) as T
  const prototype = Object.getPrototypeOf(value)
  if (prototype !== Object.prototype && prototype !== null) return structuredClone(value)
  const copy = { ...value }
  for (const key in copy) {
    const field = copy[key]
    if (typeof field === 'object' && field !== null) setField(copy, key, deepCopy(field))
  }
  return copy
}

/** Names from files may be `__proto__`, which an assignment would not store. */
function setField<T extends object, K extends keyof T>(record: T, key: K, value: T[K]): void {
  if (key !== '__proto__') record[key] = value
  else Object.defineProperty(record, key, { value, writable: true, enumerable: true })
}

/** A transparency of 0 to 90 percent as an opacity byte. */
export function alphaFromPercent(percent: number): number {
  return Math.floor(((100 - percent) * 255) / 100)
}

export function percentFromAlpha(alpha: number): number {
  return Math.floor(((255 - alpha) * 100) / 255 + 0.5)
}

export function transparencyText(alpha: number | null | undefined): string {
  if (alpha === undefined || alpha === null) return 'ByLayer'
  return alpha === -2 ? 'ByBlock' : String(percentFromAlpha(alpha))
}

/** What a person typed as a transparency; null when it is none. */
export function parseTransparency(text: string): { alpha?: number } | null {
  const typed = text.trim().toLowerCase().replace(',', '.').replace(/%$/, '')
  if (typed === 'bylayer') return {}
  if (typed === 'byblock') return { alpha: -2 }
  if (!typed.trim()) return null
  const percent = Number(typed)
  return percent >= 0 && percent <= 90 ? { alpha: alphaFromPercent(percent) } : null
}
