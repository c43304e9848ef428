/**
 * What the readers of one parse share: the document being made, the look-up tables by handle that
 * entities refer to, and the paper-space lists found so far. It is dropped with the parse.
 */
import type { HandleNamer } from '../../model/dimensionStyles.ts'
import { nameKey } from '../../model/names.ts'
import type {
  DimensionEntity,
  Document,
  Entity,
  ImageDefinition,
  InsertEntity,
  Point,
  ProxyEntity,
} from '../../model/types.ts'
import type { MLeaderStyle } from '../../objects/mleader.ts'
import type { Loss } from '../losses.ts'
import type { ClipObjects } from './insertClips.ts'
import { TieReader } from './ties.ts'

/** The applications whose extended data stays with the entities. */
export const XDATA_APPS: readonly string[] = ['KELVANE_MARKUP']

/**
 * Extended data of our own on an anonymous block: the name of the dynamic block that it was made from, which
 * a save can't keep dynamic.
 */
export const DYNAMIC_NAME = 'QUILLMERE_DYNAMIC_BLOCK'

/** The same on a layer of an external reference: the settings in which the drawing shows it its own way. */
export const OWN_SETTINGS = 'QUILLMERE_LAYER_SETTINGS'

/** The same on an external reference that isn't shown, because somebody unloaded it: no group of DXF tells that. */
export const UNLOADED = 'QUILLMERE_UNLOADED'

/** Messages beyond this many would never be shown. */
const MOST_ERRORS = 20

/** Handles are written with or without leading zeros, in either case. */
export function normHandle(handle: string | null | undefined): string {
  return (handle ?? '')
    .trim()
    .toUpperCase()
    .replace(/^0+(?=.)/, '')
}

export class ReadContext {
  readonly doc: Document
  readonly clipObjects: ClipObjects
  /** Called now and then with the index of the pair being read. */
  readonly tick: ((pair: number) => void) | null
  readonly errors: string[] = []

  /** BLOCK_RECORD names by normalised handle. */
  readonly blockRecords = new Map<string, string>()
  /** $INSUNITS codes of blocks, by name. */
  readonly blockUnits = new Map<string, number>()
  readonly unloadedReferences = new Set<string>()
  /** Block names as written, by themselves and by their names in capitals. */
  readonly definedBlocks = new Map<string, string>()
  readonly emptyBlocks = new Set<string>()
  /**
   * Dimensions whose block the file lacks, and whether they lie on a sheet; then those of them that were read
   * before their turn, by first pair.
   */
  readonly withoutPicture = new Map<DimensionEntity, boolean>()
  readonly dimensionsAhead = new Map<number, DimensionEntity>()
  /** The blocks that draw tables, by the table's normalised handle. */
  readonly tableBlocks = new Map<string, string>()
  /** Tables whose blocks were made from pictures before their turn, by first pair. */
  readonly tablesAhead = new Map<number, InsertEntity | ProxyEntity>()
  /** The style of a dimension that names none. */
  usualDimensionStyle = 'Standard'
  /** Pictures of dimensions to be made from others, by what names them. */
  readonly movedPictures = new Map<string, { name: string; source: string; way: Point }>()
  /** STYLE names by normalised handle, and by handle as written. */
  readonly textStyles = new Map<string, string>()
  readonly textStylesAsWritten = new Map<string, string>()
  /** The files of shapes by the normalised handles of their STYLE records. */
  readonly shapeFiles = new Map<string, string>()
  /** LAYER names by handle as written. */
  readonly layerH = new Map<string, string>()
  /** The names of the LAYER table in its order: saved graphics refer to layers and linetypes by number. */
  layerNames: readonly string[] = []
  linetypeNames: readonly string[] = []
  /** The names of those that aren't continuous, by normalised handle. */
  readonly dashedLinetypes = new Map<string, string>()
  /** The width of the column that a text holds, by the text's normalised handle. */
  readonly columnWidths = new Map<string, number>()
  /** MLEADERSTYLE by handle as written; "*" is the default style. */
  readonly mleaderStyles = new Map<string, MLeaderStyle>()
  /** IMAGEDEF by handle as written. */
  readonly imageDefinitions = new Map<string, ImageDefinition>()

  /** The handles of each list's entities in its order; only kept when the file orders its entities. */
  handles: Map<Entity[], number[]> | null = null
  /** What a VIEWPORT may name as its clip boundary, by normalised handle. */
  readonly clipH = new Map<string, Entity>()

  /** A small file could otherwise grow a hundredfold when its curves become chords. */
  chordsLeft = 2_000_000

  /** What kept records refer to, by its handle as a number: an entity's id and list once it is read. */
  readonly referred = new Map<number, { id: number; list: Entity[] } | null>()

  readonly ties = new TieReader()

  /** Dictionaries with data of other applications, by their handles as numbers. */
  readonly foreignDictionaries = new Set<number>()

  /** Layers that had the name of another in other letter case, by that name. */
  readonly renamedLayers = new Map<string, string>()
  /** Layer names as written, by their names in capitals. */
  private layersByUpper: Map<string, string> | null = null
  private readonly paperLists = new Map<string, Entity[]>()
  private readonly paperSet = new Set<Entity[]>()

  constructor(doc: Document, clipObjects: ClipObjects, tick: ((pair: number) => void) | null) {
    this.doc = doc
    this.clipObjects = clipObjects
    this.tick = tick
  }

  /** A layer's name as the LAYER table has it: an entity may name it in another letter case. */
  layerAsDefined(name: string): string {
    const { layers, referenceLayers } = this.doc
    if (layers.has(name)) return name
    const renamed = this.renamedLayers.get(name)
    if (renamed !== undefined) return renamed
    // Something of the drawing's own lies on a layer of a reference, which may not be there to load.
    const referred = referenceLayers?.get(nameKey(name))
    if (referred && !layers.has(referred.name)) layers.set(referred.name, { ...referred })
    this.layersByUpper ??= new Map([...layers.keys()].reverse().map((key) => [nameKey(key), key]))
    const upper = nameKey(name)
    const known = this.layersByUpper.get(upper)
    if (known === undefined) this.layersByUpper.set(upper, name)
    return known ?? name
  }

  /** A block's name as it is defined, or nothing when the file has no such block. */
  blockAsDefined(name: string): string | undefined {
    return this.definedBlocks.get(name) ?? this.definedBlocks.get(nameKey(name))
  }

  /** The entities of a layout's block, by the block's name in any case. */
  paperList(name: string): Entity[] {
    const key = nameKey(name)
    let list = this.paperLists.get(key)
    if (!list) {
      list = []
      this.paperLists.set(key, list)
      this.paperSet.add(list)
    }
    return list
  }

  isPaper(list: Entity[]): boolean {
    return this.paperSet.has(list)
  }

  /** Hands a layout's entities over, or nothing when they are taken already. */
  takePaperList(name: string): Entity[] | undefined {
    const key = nameKey(name)
    const list = this.paperLists.get(key)
    this.paperLists.delete(key)
    return list
  }

  /** The names of the paper-space lists that nobody took and that hold something. */
  pendingPaperLists(): string[] {
    return [...this.paperLists].filter(([, list]) => list.length > 0).map(([name]) => name)
  }

  /** Names what a handle in a dimension's own variables stands for. */
  readonly nameOfHandle: HandleNamer = (variable, handle) =>
    variable === 'DIMTXSTY'
      ? this.textStylesAsWritten.get(handle)
      : this.blockRecords.get(normHandle(handle))

  fail(type: string, error: unknown): void {
    if (this.errors.length >= MOST_ERRORS) return
    this.errors.push(`${type}: ${error instanceof Error ? error.message : String(error)}`)
  }

  /** Counts something that the drawing doesn't keep. */
  lose(loss: Loss): void {
    this.doc.losses ??= new Map()
    this.doc.losses.set(loss, (this.doc.losses.get(loss) ?? 0) + 1)
  }

  skip(type: string): void {
    const { skipped } = this.doc
    skipped.set(type, (skipped.get(type) ?? 0) + 1)
  }
}
