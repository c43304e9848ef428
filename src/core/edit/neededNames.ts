/**
 * What entities need by name: layers, linetypes, styles and blocks. Whoever brings entities into another
 * drawing takes these along, and never changes what the drawing has under the same name.
 */
import { normHandle } from '../dxf/read/readContext.ts'
import { deepCopy, textStyleOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Tx } from '../model/session.ts'
import type { Block, DimensionStyle, Document, Entity } from '../model/types.ts'
import {
  namesIn,
  namesInLinetype,
  namesInVariables,
  partsOf,
  type TellName,
} from '../objects/entityNames.ts'

/** Looks names up exactly, else in the first entry that differs only in letter case. */
export class NameFinder<Value> {
  private readonly table: ReadonlyMap<string, Value>
  private keys: Map<string, string> | null = null

  constructor(table: ReadonlyMap<string, Value> = new Map()) {
    this.table = table
  }

  key(name: string): string | null {
    if (this.table.has(name)) return name
    if (!this.keys) {
      this.keys = new Map()
      for (const key of this.table.keys()) {
        const folded = nameKey(key)
        if (!this.keys.has(folded)) this.keys.set(folded, key)
      }
    }
    return this.keys.get(nameKey(name)) ?? null
  }

  find(name: string): readonly [key: string, value: Value] | null {
    const key = this.key(name)
    return key === null ? null : [key, this.table.get(key) as Value]
  }
}

const isOwnLinetype = (name: string): boolean => !/^(bylayer|byblock|continuous)?$/i.test(name)

/** Collects what entities need by name, block contents included. */
export class Needs {
  readonly layers = new Set(['0'])
  readonly linetypes = new Set<string>()
  readonly textStyles = new Set<string>()
  readonly dimStyles = new Set<string>()
  /** By their handles. */
  readonly mlineStyles = new Set<string>()
  readonly blocks = new Map<string, Block>()
  private readonly doc: Document
  private readonly sources: NameFinder<Block>
  /** Still to be looked through: a list, because blocks can be nested deeper than calls. */
  private readonly open: (readonly Entity[])[] = []

  constructor(doc: Document) {
    this.doc = doc
    this.sources = new NameFinder(doc.blocks)
  }

  visit(entities: readonly Entity[]): void {
    this.open.push(entities)
    for (let list = this.open.pop(); list; list = this.open.pop()) {
      for (const entity of list) {
        namesIn(entity, this.add)
        for (const part of partsOf(entity)) namesIn(part, this.add)
      }
    }
  }

  /** Gives `target` copies of all that was found, but for the blocks. */
  copyTables(target: Document): void {
    const { doc } = this
    const dimStyles = new Map<string, DimensionStyle>()
    copyNamed(doc.dimStyles, this.dimStyles, dimStyles)
    if (dimStyles.size) target.dimStyles = dimStyles
    for (const style of dimStyles.values()) namesInVariables(style, this.add)
    this.visit([])
    for (const handle of this.mlineStyles) {
      const style = deepCopy(doc.mlineStyles?.get(handle))
      if (!style) continue
      delete style.xrefDep
      target.mlineStyles ??= new Map()
      target.mlineStyles.set(handle, style)
      for (const { linetype } of style.elements) this.addLinetype(linetype)
    }
    copyNamed(doc.layers, this.layers, target.layers)
    for (const { linetype } of target.layers.values()) this.addLinetype(linetype)
    copyNamed(doc.linetypes, this.linetypes, target.linetypes)
    for (const linetype of target.linetypes.values()) namesInLinetype(linetype, this.add)
    copyNamed(doc.textStyles, this.textStyles, target.textStyles)
    for (const name of this.textStyles) {
      // What the drawing lacks keeps its look elsewhere, too.
      const shown = target.textStyles.has(name) ? undefined : textStyleOf(doc, name)
      if (shown) target.textStyles.set(name, { ...deepCopy(shown), name, spelling: undefined })
    }
    // An external reference that brought some isn't there to bring them again.
    for (const table of [target.linetypes, target.textStyles]) {
      for (const record of table.values()) delete record.xrefDep
    }
  }

  private readonly add: TellName = (table, name) => {
    if (!name) return
    if (table === 'blocks') this.take(name)
    else if (table === 'linetypes') this.addLinetype(name)
    else this[table].add(table === 'textStyles' ? nameKey(name) : name)
  }

  private addLinetype(name: string): void {
    if (isOwnLinetype(name)) this.linetypes.add(nameKey(name))
  }

  private take(name: string): void {
    const found = this.sources.find(name)
    if (!found || this.blocks.has(found[0])) return
    this.blocks.set(found[0], found[1])
    // What an external reference shows comes with its file.
    if (!found[1].xref) this.open.push(found[1].entities)
  }
}

function copyNamed<Value>(
  source: ReadonlyMap<string, Value> | undefined,
  names: Iterable<string>,
  target: Map<string, Value>,
): void {
  const finder = new NameFinder(source)
  for (const name of names) {
    const found = finder.find(name)
    if (found) target.set(found[0], deepCopy(found[1]))
  }
}

/**
 * Adds the layers, linetypes and styles that the drawing lacks. Answers the layers that it has in other letter
 * case, each with the name that it has here.
 */
export function addMissingTables(tx: Tx, source: Document): Map<string, string> {
  const { doc } = tx
  const renamed = new Map<string, string>()
  const layers = new NameFinder(new Map(doc.layers))
  for (const [name, layer] of source.layers) {
    const existing = layers.key(name)
    if (existing === null) tx.layer(name, deepCopy(layer))
    else if (existing !== name) renamed.set(name, existing)
  }
  addMissing(tx, doc.linetypes, source.linetypes)
  addMissing(tx, doc.textStyles, source.textStyles)
  const dimStyles = new NameFinder(new Map(doc.dimStyles))
  for (const [name, style] of source.dimStyles ?? []) {
    if (dimStyles.key(name) === null) tx.dimStyle(name, deepCopy(style))
  }
  return renamed
}

function addMissing<Value>(
  tx: Tx,
  target: Map<string, Value>,
  source: ReadonlyMap<string, Value>,
): void {
  const existing = new NameFinder(new Map(target))
  for (const [name, value] of source) {
    if (existing.key(name) === null) tx.set(target, name, deepCopy(value))
  }
}

/**
 * The handle that a multiline from another drawing gives as its style here, where the same handle may be another
 * style's: that of the style with its name, which is added when there is none.
 */
export function adoptMlineStyle(tx: Tx, source: Document, handle: string): string {
  const { root } = tx
  const style = source.mlineStyles?.get(handle)
  if (!style) return ''
  const name = nameKey(style.name)
  const taken = new Set<string>()
  for (const [key, existing] of root.mlineStyles ?? []) {
    if (nameKey(existing.name) === name) return key
    taken.add(normHandle(key))
  }
  let free = normHandle(handle)
  for (let number = 1; taken.has(free); number++) free = number.toString(16).toUpperCase()
  if (!root.mlineStyles) tx.set(root, 'mlineStyles', new Map())
  tx.set(root.mlineStyles!, free, style)
  return free
}
