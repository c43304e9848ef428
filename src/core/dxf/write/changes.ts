/**
 * What objects become in a file that can't hold them as they are. Nobody else decides on it: the question
 * before a file is overwritten and the writer, which tells it after any other save, count by the same function,
 * each in its own words of the one list.
 */
import { hasPattern } from '../../geometry/hatch/hatchPatterns.ts'
import { nameKey } from '../../model/names.ts'
import type {
  Block,
  DimensionEntity,
  Document,
  Entity,
  HatchEntity,
  Linetype,
} from '../../model/types.ts'
import type { WriteOptions } from './unwritable.ts'

interface Words {
  /** For one of them and for several, after their number. */
  counted: readonly [one: string, several: string]
  /** Sentences for after the save; `names` are those of what was missing. */
  notes(names: readonly string[], count: number): string[]
}

/** What changes the kind of an object comes first: after a save only the first few notes are shown. */
const CHANGES = {
  table: {
    counted: ['table (saved as a block)', 'tables (saved as blocks)'],
    notes: () => [
      'Tables are saved as blocks: their look is kept, but they are no longer editable as tables (edit cell text in AutoCAD).',
    ],
  },
  dwgDimension: {
    counted: ['dimension (saved as plain geometry)', 'dimensions (saved as plain geometry)'],
    notes: () => [
      'Dimensions are saved as plain geometry in DWG files (they stay visible but are no longer editable as dimensions).',
    ],
  },
  dimension: {
    counted: [
      'dimension without full source data (saved as plain geometry)',
      'dimensions without full source data (saved as plain geometry)',
    ],
    notes: () => ['A dimension without full source data was saved as plain geometry.'],
  },
  mleader: {
    counted: ['multileader (saved as plain geometry)', 'multileaders (saved as plain geometry)'],
    notes: () => [
      'Multileaders are saved as plain geometry in DWG files (they stay visible but are no longer editable as multileaders).',
    ],
  },
  attributeLines: {
    counted: [
      'attribute in several lines (saved in a single one)',
      'attributes in several lines (saved in a single one)',
    ],
    notes: () => ['Attributes in several lines are saved in a single one in DWG files.'],
  },
  pattern: {
    counted: [
      'hatch without the lines of its pattern (saved by name only)',
      'hatches without the lines of their patterns (saved by name only)',
    ],
    notes: (names) =>
      names.map(
        (name) =>
          `Hatch pattern "${name}" has no pattern lines in this drawing; saved by name only.`,
      ),
  },
  linetype: {
    counted: [
      'object with a linetype that is not defined (saved as BYLAYER)',
      'objects with linetypes that are not defined (saved as BYLAYER)',
    ],
    notes: (names) => [`Linetypes not defined, written as BYLAYER: ${firstOf(names)}`],
  },
  styleLinetype: {
    counted: [
      'layer or multiline style with a linetype that is not defined (saved as Continuous)',
      'layers or multiline styles with linetypes that are not defined (saved as Continuous)',
    ],
    notes: (names) => [
      `Linetypes of layers or multiline styles not defined, written as Continuous: ${firstOf(names)}`,
    ],
  },
  blockName: {
    counted: [
      'block name that differs from another only in capital letters (saved with a number added)',
      'block names that differ from others only in capital letters (saved with numbers added)',
    ],
    notes: (names) => [
      `Block names that differ from others only in capital letters, written with a number added: ${firstOf(names)}`,
    ],
  },
} as const satisfies Record<string, Words>

const firstOf = (names: readonly string[]): string =>
  names.slice(0, 5).join(', ') + (names.length > 5 ? ` and ${names.length - 5} more` : '')

export type Change = keyof typeof CHANGES

export const TABLE_NOTE: string = CHANGES.table.notes()[0]

/** How often each change came, and the names that are missing. */
export class Changes {
  private readonly found = new Map<Change, { count: number; names: Set<string> }>()

  /** A change is no loss where the file that was read has no more than the one that is written. */
  readonly add = (change: Change, name?: string, isLoss = true): void => {
    let found = this.found.get(change)
    if (!found) {
      found = { count: 0, names: new Set() }
      this.found.set(change, found)
    }
    if (isLoss) found.count++
    if (name !== undefined) found.names.add(name)
  }

  /** "<what>" with its number, as the losses of reading are counted. */
  get counts(): [what: string, count: number][] {
    return this.listed(({ counted }, { count }) =>
      count ? [[counted[count === 1 ? 0 : 1], count]] : [],
    )
  }

  get notes(): string[] {
    return this.listed(({ notes }, { names, count }) => notes([...names], count))
  }

  private listed<Item>(
    of: (words: Words, found: { count: number; names: Set<string> }) => Item[],
  ): Item[] {
    return Object.entries(CHANGES).flatMap(([change, words]) => {
      const found = this.found.get(change as Change)
      return found ? of(words, found) : []
    })
  }
}

/** The linetypes that a file defines, by their names in capitals. */
export type DefinedLinetypes = ReadonlyMap<string, Linetype>

const BUILT_IN_LINETYPES: ReadonlySet<string> = new Set(['CONTINUOUS', 'BYLAYER', 'BYBLOCK'])

export function definedLinetypes(linetypes: ReadonlyMap<string, Linetype>): Map<string, Linetype> {
  const defined = new Map<string, Linetype>()
  for (const [name, linetype] of linetypes) {
    const key = nameKey(name)
    // What came with external references comes with them again.
    if (linetype.xrefDep === undefined && !BUILT_IN_LINETYPES.has(key)) defined.set(key, linetype)
  }
  return defined
}

/** Whether a file with these linetypes can name this one. */
export function isDefined(linetypes: DefinedLinetypes, name: string): boolean {
  const key = nameKey(name)
  return linetypes.has(key) || BUILT_IN_LINETYPES.has(key)
}

/** Tells what the drawing's own layers, styles and blocks lose in a file. */
export function changesOfTables(
  doc: Document,
  linetypes: DefinedLinetypes,
  tell: Changes['add'],
): void {
  const { layers, mlineStyles, blocks } = doc
  const check = (names: readonly string[]) => {
    const missing = names.filter((name) => name && !isDefined(linetypes, name))
    if (missing.length) {
      tell(
        'styleLinetype',
        missing[0],
        missing.some((name) => isDashed(doc.linetypes, name)),
      )
    }
  }
  for (const { linetype, xrefDep } of layers.values()) if (xrefDep === undefined) check([linetype])
  for (const { elements, xrefDep } of mlineStyles?.values() ?? []) {
    if (xrefDep === undefined) check(elements.map(({ linetype }) => linetype))
  }
  const own = [...blocks.values()].filter(({ xrefDep }) => !xrefDep)
  for (const name of namesakes(own)) if (!name.startsWith('*')) tell('blockName', name)
}

/** The blocks that differ from another only in letter case, which other programs would take for the same one. */
export function namesakes(blocks: Iterable<Block>): string[] {
  const taken = new Set<string>()
  const later: string[] = []
  // The layers of an external reference bear its name, so that it keeps its own.
  const inOrder = [...blocks].sort((a, b) => Number(!a.xref) - Number(!b.xref))
  for (const { name } of inOrder) {
    const key = nameKey(name)
    if (taken.has(key)) later.push(name)
    taken.add(key)
  }
  return later
}

/** Whether a linetype gives dashes: one that is missing shows solid lines. */
const isDashed = (linetypes: DefinedLinetypes, name = ''): boolean =>
  !!linetypes.get(nameKey(name))?.pattern.length

export interface Target {
  doc: Document
  options: WriteOptions
  linetypes: DefinedLinetypes
}

/** Tells what an entity that is written loses by it. */
export function changesOf(
  entity: Entity,
  { doc, options, linetypes }: Target,
  tell: Changes['add'],
): void {
  const { linetype } = entity
  if (linetype && linetype !== 'BYLAYER' && !isDefined(linetypes, linetype)) {
    const byLayer = doc.layers.get(entity.layer)?.linetype
    tell('linetype', linetype, isDashed(doc.linetypes, linetype) || isDashed(linetypes, byLayer))
  }
  switch (entity.type) {
    case 'INSERT':
      if (entity.table) tell('table')
      break
    case 'DIMENSION':
      if (staysDimension(entity, options)) break
      tell(options.dimensionsAsGeometry ? 'dwgDimension' : 'dimension')
      break
    case 'MLEADER':
      if (isMLeaderGeometry(options)) tell('mleader')
      break
    case 'MTEXT':
      if ((entity.attrib || entity.attdef) && !keepsAttributeLines(options)) tell('attributeLines')
      break
    case 'HATCH':
      if (!isSolid(entity) && !entity.patLines?.length && !hasPattern(entity.pattern)) {
        // A hatch that was read has the lines that its file has.
        tell('pattern', entity.pattern, !entity.patLines)
      }
  }
}

/** Whether a dimension is written as one; else as a reference to its block, which holds its geometry. */
export function staysDimension({ raw, def }: DimensionEntity, options: WriteOptions): boolean {
  return !options.dimensionsAsGeometry && !!(raw?.length || def)
}

export function isMLeaderGeometry(options: WriteOptions): boolean {
  return !!(options.dimensionsAsGeometry || options.mleadersAsGeometry)
}

/** Converters don't read the lines of an attribute in the version of DXF that is written. */
export function keepsAttributeLines(options: WriteOptions): boolean {
  return !isMLeaderGeometry(options)
}

export function isSolid({ solid, pattern }: HatchEntity): boolean {
  return solid === true || (solid !== false && pattern === 'SOLID')
}
