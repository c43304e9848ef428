/**
 * What a reference brings along: copies of another drawing's tables and entities under names of their own,
 * "<reference>|<name>", so that they look as in that drawing whatever this one has under the same name.
 */
import { nameKey } from '../model/names.ts'
import type { Steps } from '../model/steps.ts'
import type {
  Block,
  Document,
  Entity,
  Layer,
  Linetype,
  LinetypeMark,
  MLineStyle,
  TextStyle,
} from '../model/types.ts'
import { type NewNames, rename } from '../objects/entityNames.ts'

/** By their names in the drawing that holds the reference. */
export interface Content {
  linetypes: Map<string, Linetype>
  textStyles: Map<string, TextStyle>
  /** By handles made up for them. */
  mlineStyles: Map<string, MLineStyle>
  layers: Map<string, Layer>
  blocks: Map<string, Block>
}

/** Layers name linetypes, which therefore come first. */
export const TABLES = ['linetypes', 'textStyles', 'mlineStyles', 'layers', 'blocks'] as const

/** Entities copied between two pauses. */
const COPY_TICK = 5000
const COMMON_LINETYPE = /^(continuous|bylayer|byblock)$/i

export class ReferenceCopier {
  readonly linetypes = new Map<string, Linetype>()
  readonly textStyles = new Map<string, TextStyle>()
  readonly mlineStyles = new Map<string, MLineStyle>()
  private readonly reference: string
  private readonly linetypeNames = new Map<string, string>()
  private readonly styleNames = new Map<string, string>()
  private readonly names: NewNames = {
    layer: (name) => (!name || name === '0' ? '0' : this.own(name)),
    linetype: (name) => this.linetype(name),
    textStyle: (name) =>
      this.styleNames.get(nameKey(name || 'STANDARD')) ??
      this.styleNames.get('STANDARD') ??
      name ??
      '',
    mlineStyle: (handle) => this.own(handle),
    // Also when there is no such block: the drawing's own block of that name is another one.
    block: (name) => name && this.own(name),
  }

  constructor(reference: string, source: Document) {
    this.reference = reference
    const xrefDep = reference
    for (const [key, style] of source.textStyles) {
      const name = nameKey(this.own(key))
      this.styleNames.set(nameKey(key), name)
      this.textStyles.set(name, { ...style, name, spelling: undefined, xrefDep })
    }
    for (const [key, linetype] of source.linetypes) {
      if (COMMON_LINETYPE.test(key)) continue
      const name = nameKey(this.own(key))
      const copy: Linetype = { ...linetype, name, spelling: undefined, xrefDep }
      if (copy.marks) copy.marks = copy.marks.map((mark) => this.mark(mark))
      this.linetypeNames.set(nameKey(key), name)
      this.linetypes.set(name, copy)
    }
    for (const [handle, style] of source.mlineStyles ?? []) {
      const elements = style.elements.map((element) => ({
        ...element,
        linetype: this.linetype(element.linetype),
      }))
      this.mlineStyles.set(this.own(handle), {
        ...style,
        name: this.own(style.name),
        elements,
        xrefDep,
      })
    }
  }

  private mark(mark: LinetypeMark): LinetypeMark {
    const style = this.styleNames.get(mark.style)
    return mark.isShape || style === undefined ? mark : { ...mark, style }
  }

  private own(name: string): string {
    return `${this.reference}|${name}`
  }

  /** What the other drawing lacks as well is looked for in this one. */
  linetype(name: string): string {
    if (!name || name === 'BYLAYER') return name
    return this.linetypeNames.get(nameKey(name)) ?? name
  }

  *entities(entities: readonly Entity[]): Steps<Entity[]> {
    const copies: Entity[] = []
    for (const entity of entities) {
      // Entities are values, so all that isn't renamed can be shared with the original.
      copies.push(rename({ ...entity }, this.names))
      if (copies.length % COPY_TICK === 0) yield
    }
    return copies
  }
}
