/**
 * What an entity names in the tables of its drawing, and which entities it holds. Whoever counts what is in
 * use, takes entities to another drawing or renames what they refer to asks here.
 */
import { ARROW_VARIABLES } from '../model/dimensionStyles.ts'
import type { Entity, EntityOf, Linetype } from '../model/types.ts'
import { withLayerNames } from './proxyNames.ts'

/** Multiline styles are named by their handles. */
export type NamedTable =
  'layers' | 'linetypes' | 'textStyles' | 'dimStyles' | 'mlineStyles' | 'blocks'
/** Takes down one name that is in use; it may be missing or empty. */
export type TellName = (table: NamedTable, name: string | undefined) => void

/** Entities that name a layer and a linetype at most. */
type NamelessType =
  | 'LINE'
  | 'XLINE'
  | 'RAY'
  | 'CIRCLE'
  | 'ARC'
  | 'ELLIPSE'
  | 'LWPOLYLINE'
  | 'SPLINE'
  | 'POINT'
  | 'SOLID'
  | '3DFACE'
  | 'HATCH'
  | 'IMAGE'
  | 'WIPEOUT'
  | 'OLE2FRAME'

const NONE: readonly Entity[] = []

/** The entities that are a part of another: attributes, and what a proxy object is drawn from. */
export function partsOf(e: Entity): readonly Entity[] {
  if (e.type === 'INSERT') return e.attribs ?? NONE
  return e.type === 'PROXY' ? e.parts : NONE
}

/** The name of the block that an entity is drawn from. */
export function blockShownBy(e: Entity): string | undefined {
  return 'block' in e ? e.block : undefined
}

const NAMING_VARIABLES: readonly (readonly [NamedTable, readonly string[]])[] = [
  ['textStyles', ['DIMTXSTY']],
  ['blocks', ARROW_VARIABLES],
  ['linetypes', ['DIMLTYPE', 'DIMLTEX1', 'DIMLTEX2']],
]

/** The names among the variables of a dimension style, or of a single dimension. */
export function namesInVariables(
  variables: Readonly<Record<string, unknown>> | undefined,
  tell: TellName,
): void {
  if (!variables) return
  for (const [table, keys] of NAMING_VARIABLES) {
    for (const key of keys) {
      const name = variables[key]
      if (typeof name === 'string') tell(table, name)
    }
  }
}

/** The text styles of the letters along a linetype. */
export function namesInLinetype(linetype: Linetype | undefined, tell: TellName): void {
  for (const { isShape, style } of linetype?.marks ?? []) if (!isShape) tell('textStyles', style)
}

/** The names that an entity gives, without those of its parts. */
export function namesIn(e: Entity, tell: TellName): void {
  tell('layers', e.layer || '0')
  tell('linetypes', e.linetype)
  switch (e.type) {
    case 'TEXT':
    case 'MTEXT':
      tell('textStyles', e.style ?? 'STANDARD')
      return
    case 'MLEADER':
      tell('textStyles', e.textStyle)
      return
    case 'MLINE':
      tell('mlineStyles', e.styleH)
      return
    case 'INSERT':
      tell('blocks', e.block)
      return
    case 'LEADER':
      tell('dimStyles', e.style ?? 'Standard')
      namesInVariables(e.dimOverrides, tell)
      return
    case 'DIMENSION':
      tell('dimStyles', e.style)
      tell('blocks', e.block)
      namesInVariables(e.dimOverrides, tell)
      return
    case 'VIEWPORT':
      for (const layer of e.frozen ?? []) tell('layers', layer)
      return
    case 'PROXY':
      return
    default:
      e satisfies EntityOf<NamelessType>
  }
}

/** What names are called elsewhere. Without a function for them, linetypes and text styles keep theirs. */
export interface NewNames {
  layer(name: string): string
  linetype?(name: string): string
  textStyle?(name: string | undefined): string
  mlineStyle(handle: string): string
  block(name: string): string
}

/** Gives an entity new names, in place. Its parts are replaced by copies, so they may be shared until then. */
export function rename<E extends Entity>(entity: E, names: NewNames): E {
  const e: Entity = entity
  const renamed = <Part extends Entity>(part: Part): Part => rename({ ...part }, names)
  e.layer = names.layer(e.layer)
  if (names.linetype) e.linetype = names.linetype(e.linetype)
  switch (e.type) {
    case 'TEXT':
    case 'MTEXT':
      if (names.textStyle) e.style = names.textStyle(e.style)
      break
    case 'MLEADER':
      if (names.textStyle) e.textStyle = names.textStyle(e.textStyle)
      break
    case 'MLINE':
      e.styleH = names.mlineStyle(e.styleH)
      break
    case 'PROXY':
      Object.assign(e, withLayerNames(e, names.layer), { parts: e.parts.map(renamed) })
      break
    case 'DIMENSION':
      e.block = names.block(e.block)
      break
    case 'INSERT':
      e.block = names.block(e.block)
      if (e.attribs) e.attribs = e.attribs.map(renamed)
      break
    // Dimension styles, and the layers that a window on the model freezes, keep their names.
    case 'LEADER':
    case 'VIEWPORT':
      break
    default:
      e satisfies EntityOf<NamelessType>
  }
  return entity
}
