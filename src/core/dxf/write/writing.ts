/**
 * What one write knows while it runs: the names that stand in the file, the handles given so far, and
 * what the entities turned out to need from the tables and objects that are written after them.
 */
import { nameKey, spelledName } from '../../model/names.ts'
import type {
  Block,
  Color,
  Document,
  Entity,
  ImageDefinition,
  InsertEntity,
  Layer,
  MLineEntity,
  MLineStyle,
  TextStyle,
  ViewportEntity,
  WriteReport,
} from '../../model/types.ts'
import { mlineStyleLike, saysOfStyle } from '../../objects/mline.ts'
import { DYNAMIC_NAME, normHandle, UNLOADED } from '../read/readContext.ts'
import { Changes, type DefinedLinetypes, definedLinetypes } from './changes.ts'
import type { Out } from './output.ts'
import type { Association, TiedEntity } from './ties.ts'
import type { WriteOptions } from './unwritable.ts'

/** The handles that are always the same object. */
export const FIXED = {
  LAYER: 0x1,
  LTYPE: 0x2,
  APPID: 0x3,
  DIMSTYLE: 0x4,
  STYLE: 0x5,
  UCS: 0x6,
  VIEW: 0x7,
  VPORT: 0x8,
  BLOCK_RECORD: 0x9,
  root: 0xa,
  groups: 0xc,
  layouts: 0xd,
  mlineStyles: 0x10,
  plotStyles: 0x12,
  plotStyle: 0x13,
  modelRecord: 0x17,
  modelLayout: 0x1a,
  paperRecord: 0x1b,
  paperLayout: 0x1e,
  standardMline: 0x22,
} as const

const FIRST_FREE_HANDLE = 0x30
/** Longer handles than this are drawn anew: they would not stay exact. */
const MOST_HANDLE_DIGITS = 12

export interface ImageUse {
  handle: number
  definition: Partial<ImageDefinition>
  images: { image: number; reactor: number }[]
}

export interface MLineStyleUse {
  style: MLineStyle
  /** Null until it is needed, when the handle it was read with can't be kept. */
  handle: number | null
  /** The multiline that a missing style was made from: another one may say more of it. */
  like?: MLineEntity
}

export class Writing {
  readonly doc: Document
  readonly options: WriteOptions
  readonly report: WriteReport = {
    version: 'AC1015',
    entities: 0,
    blocks: 0,
    skipped: new Map(),
    notes: [],
    renamedBlocks: new Map(),
  }
  /** Set while the entities of layouts are written. */
  isPaper = false

  readonly changes = new Changes()
  readonly linetypes: DefinedLinetypes
  readonly textStyles = new Map<string, TextStyle>()
  /** The handles of the styles that stand for files of shapes. */
  readonly shapeStyles = new Map<string, number>()
  readonly applications = new Set<string>()
  /** Dimension styles that entities name: a file must define them. */
  readonly namedDimStyles = new Set<string>()
  readonly images = new Map<string, ImageUse>()
  readonly clippedInserts: { handle: number; dictionary: number; insert: InsertEntity }[] = []
  readonly mlineStyles = new Map<string, MLineStyleUse>()
  private readonly mlineStyleNames = new Map<string, MLineStyleUse>()
  readonly layerHandles = new Map<string, number>()
  /** Layers of nested references by the name that other programs give them, under which they are written. */
  readonly layersElsewhere = new Map<string, Layer>()
  /** What the file calls each layer, by the key of its name. */
  readonly layerNames = new Map<string, string>()
  private lastLayer = ''
  private knownPlaces: Writing['places'] | null = null
  readonly blockRecords = new Map<Block, number>()
  /** The handles of the records of the other tables, by table and name. */
  readonly tableRecords = new Map<string, number>()
  private readonly recordByName = new Map<string, number>()
  /** The boundary of each clipped VIEWPORT. */
  readonly clipBoundaries = new Map<ViewportEntity, Entity>()
  /** The numbers of the VIEWPORTs written so far on a sheet. */
  readonly viewportNumbers = new Set<number>()
  /** Entities that others or kept records name by their handles, which they get when they are written. */
  readonly namedEntities = new Map<Entity, number | null>()

  /** Entities that are tied to others, until they are written. */
  readonly tied = new Map<Entity, TiedEntity>()
  /** The ties of the dimensions written so far. */
  readonly associations: Association[] = []

  readonly mleaderDictionary: number
  readonly mleaderStyle: number
  hasMleaders = false
  hasWipeouts = false
  hasArcDimensions = false
  hasJoggedDimensions = false

  /** Of very long polylines, whose records come later. */
  readonly verticesAhead = new Map<Entity, Out>()

  private nextHandle = FIRST_FREE_HANDLE
  private readonly keptHandles = new Set<number>()

  constructor(doc: Document, options: WriteOptions) {
    this.doc = doc
    this.options = options
    // Hidden frames are a setting for wipeouts to come, too.
    this.hasWipeouts = doc.header.wipeoutFrame === 0
    this.collectMlineStyles()
    this.mleaderDictionary = this.handle()
    this.mleaderStyle = this.handle()
    this.linetypes = definedLinetypes(doc.linetypes)
    for (const name of doc.kept?.applications ?? []) this.applications.add(name)
    // What came with external references comes with them again.
    for (const [name, style] of doc.textStyles) {
      if (style.xrefDep === undefined) this.textStyles.set(nameKey(name), style)
    }
    if (!this.textStyles.has('STANDARD')) this.textStyles.set('STANDARD', PLAIN_STYLE)
  }

  /** A new handle. */
  handle(): number {
    while (this.keptHandles.has(this.nextHandle)) this.nextHandle++
    return this.nextHandle++
  }

  /** The first handle that no object of the file has. */
  get handleSeed(): number {
    return [...this.keptHandles].reduce((seed, kept) => Math.max(seed, kept + 1), this.nextHandle)
  }

  private collectMlineStyles(): void {
    const fixed = new Set<number>(Object.values(FIXED))
    for (const [read, style] of this.doc.mlineStyles ?? []) {
      if (style.xrefDep !== undefined) continue
      const key = normHandle(read)
      if (this.mlineStyles.has(key)) continue
      const value = /^[0-9A-F]+$/.test(key) ? Number.parseInt(key, 16) : 0
      const isKept = value > 0 && key.length <= MOST_HANDLE_DIGITS && !fixed.has(value)
      if (isKept) this.keptHandles.add(value)
      this.addMlineStyle(key, { style, handle: isKept ? value : null })
      for (const [code, text] of style.tags) if (code === 1001) this.applications.add(text.trim())
    }
  }

  /**
   * The style that a multiline names in the file, undefined for the usual one. Other programs draw multilines
   * anew by their styles, so a missing one is written with the lines that it has here.
   */
  mlineStyleOf(mline: MLineEntity): MLineStyleUse | undefined {
    const { styleH, styleName, verts } = mline
    const use =
      this.mlineStyles.get(normHandle(styleH)) ?? this.mlineStyleNames.get(nameKey(styleName))
    if (!verts[0].params.length) return use
    if (use) {
      if (use.like && saysOfStyle(mline) > saysOfStyle(use.like)) {
        Object.assign(use, { style: mlineStyleLike(mline), like: mline })
      }
      return use
    }
    if (!styleName || isStandard(styleName)) return undefined
    const added = { style: mlineStyleLike(mline), handle: this.handle(), like: mline }
    this.addMlineStyle(hex(added.handle), added)
    return added
  }

  /** The multiline style named Standard that the file holds, when the drawing brings one. */
  get standardMlineStyle(): MLineStyleUse | undefined {
    return this.mlineStyleNames.get('STANDARD')
  }

  private addMlineStyle(handle: string, use: MLineStyleUse): void {
    this.mlineStyles.set(handle, use)
    const name = nameKey(use.style.name)
    if (!this.mlineStyleNames.has(name)) this.mlineStyleNames.set(name, use)
  }

  /** Where the drawing's own layers and its linetypes stand in their tables. */
  get places(): { layers: ReadonlyMap<string, number>; linetypes: ReadonlyMap<string, number> } {
    this.knownPlaces ??= {
      layers: placesOf(this.layerHandles),
      linetypes: placesOf(
        new Map([...this.doc.linetypes].filter(([, { xrefDep }]) => xrefDep === undefined)),
      ),
    }
    return this.knownPlaces
  }

  addBlockRecord(block: Block): void {
    const handle = this.handle()
    this.blockRecords.set(block, handle)
    const key = nameKey(block.name)
    if (!this.recordByName.has(key)) this.recordByName.set(key, handle)
    this.recordByName.set(block.name, handle)
    if (block.effectiveName) this.applications.add(DYNAMIC_NAME)
    if (block.xref?.status === 'unloaded') this.applications.add(UNLOADED)
  }

  /** The handle of the block with this name in any letter case, as text. */
  blockHandle(name: string): string | null {
    const handle = this.recordByName.get(name) ?? this.recordByName.get(nameKey(name))
    return handle === undefined ? null : hex(handle)
  }

  /** The name a block has in the file. */
  blockName(name: string): string {
    return this.report.renamedBlocks.get(name) ?? name
  }

  /** The name a layer has in the file, where a window may spell it as its reference did before. */
  layerName(name: string): string {
    return this.layerNames.get(nameKey(name)) ?? name
  }

  /** The key of a text style, which a file must define: what the drawing lacks is written as it looks here. */
  textStyleKey(style: string | undefined): string {
    const key = nameKey(style || 'STANDARD')
    if (!this.textStyles.has(key)) {
      const look = this.doc.textStyles.get(key) ?? this.textStyles.get('STANDARD')
      this.textStyles.set(key, { ...PLAIN_STYLE, ...look, name: key, spelling: undefined })
    }
    return key
  }

  shapeStyle(file: string): number {
    let handle = this.shapeStyles.get(file)
    if (handle === undefined) {
      handle = this.handle()
      this.shapeStyles.set(file, handle)
    }
    return handle
  }

  textStyleName(style: string | undefined): string {
    const record = this.textStyles.get(this.textStyleKey(style))
    return record ? spelledName(record) : 'Standard'
  }

  /** A file must define every layer that an entity names. */
  useLayer(name: string): void {
    if (name === this.lastLayer) return
    this.lastLayer = name
    if (!name.includes('|')) return
    if (!this.layerHandles.has(name)) this.layerHandles.set(name, this.handle())
  }

  skip(key: string): void {
    this.report.skipped.set(key, (this.report.skipped.get(key) ?? 0) + 1)
  }
}

const PLAIN_STYLE: TextStyle = {
  name: 'STANDARD',
  font: 'Arial',
  height: 0,
  widthFactor: 1,
  oblique: 0,
}

const isStandard = (name: string): boolean => nameKey(name) === 'STANDARD'

const placesOf = (table: ReadonlyMap<string, unknown>) =>
  new Map(Array.from(table.keys(), (name, place) => [name, place] as const))

export const hex = (handle: number): string => handle.toString(16).toUpperCase()

/** A true colour as one number, null for an index. */
export const colorWord = (color: Color | null): number | null =>
  typeof color === 'object' && color !== null ? color.r * 65536 + color.g * 256 + color.b : null
