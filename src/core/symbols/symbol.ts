/**
 * A symbol of the library: a plain value with everything that it takes to draw it, and to make it a block of any
 * drawing. Nothing changes one, so what several symbols of a file need may be the same object in all of them.
 */
import { unitScale } from '../edit/fragments.ts'
import type { Block, Document, Entity, Point } from '../model/types.ts'

export interface LibrarySymbol {
  /** "builtin:" and the name, for a symbol that comes with the program. */
  id?: string
  /** Of a symbol from a folder, the subfolder that holds its file. */
  category?: string
  name: string
  /** What lands on the insertion point. */
  base: Point
  /** $INSUNITS code of its coordinates. */
  units: number
  entities: Entity[]
  /** Every block that the entities show, at any depth. */
  blocks: Map<string, Block>
  /** Drawn at its size on the printed sheet, and so enlarged by the scale of the drawing. */
  paper: boolean
  /** Has the layers, linetypes and styles of the file that it comes from. */
  source?: Document
}

export const MAX_SYMBOL_BYTES = 8 * 1024 * 1024
export const MAX_SYMBOL_ENTITIES = 20_000
/** Symbols taken from one file, and blocks that one symbol may need. */
export const MAX_LIBRARY_SYMBOLS = 500

/** What a person reads for a file such as "Elec_Power_Outlets_DoubleSocket-Outlet.dxf". */
export function cleanSymbolName(file: string): string {
  const name = file.replace(/^.*[\\/]/s, '').replace(/\.(dxf|dwg)$/i, '')
  const pieces = name.split('_').filter(Boolean)
  // Systematic names begin with discipline, system and category.
  const own = pieces.length >= 4 ? pieces.slice(3) : pieces
  const words = own
    .join(' ')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/[-\s]+/g, ' ')
  return words.trim() || 'Symbol'
}

interface SymbolScales {
  scale?: number
  /** N of a sheet at 1:N. */
  drawingScale?: number
}

/** The scale of an INSERT that shows the symbol in its true size, for a drawing in these units. */
export function symbolScale(
  { units, paper }: Pick<LibrarySymbol, 'units' | 'paper'>,
  docUnits: number,
  { scale, drawingScale }: SymbolScales = {},
): number {
  return unitScale(units, docUnits) * (scale || 1) * (paper ? drawingScale || 1 : 1)
}
