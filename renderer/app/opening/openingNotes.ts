/** The sentences that tell what a drawing just opened shows only in part, or not at all. */
import { hasMajorLosses, lossCounts } from '../../../src/core/dxf/losses.ts'
import { Unkept, writtenLists } from '../../../src/core/dxf/write/unwritable.ts'
import { unknownPatterns } from '../../../src/core/geometry/hatch/hatchPatterns.ts'
import type { Steps } from '../../../src/core/model/steps.ts'
import type { Document, Entity } from '../../../src/core/model/types.ts'
import { olePreviewOf } from '../../../src/core/objects/oleFrame.ts'
import { grouped } from '../../dialogs/counted.ts'

type Counts = Map<string, number>

const ENTITIES_PER_STEP = 4096

export function incompleteText({ section, objects }: { section: string | null; objects: number }) {
  const where = section ? `it ends inside ${section} without ENDSEC/EOF` : 'it ends without EOF'
  const read = `${grouped(objects)} ${objects === 1 ? 'object' : 'objects'} read`
  return `This DXF file is incomplete (${where}; ${read}). It may have been cut by a download or e-mail.`
}

export interface OpeningNotes {
  /** Sentences on what the drawing shows only in part. */
  notes: string[]
  /** Whether it shows raster pictures, which lie in files of their own. */
  hasImages: boolean
}

/** Looks through the whole drawing, so it pauses now and then. */
export function* openingNotesSteps(
  doc: Document,
  warnings: readonly string[],
): Steps<OpeningNotes> {
  const notes: string[] = []
  if (warnings.length) {
    notes.push(
      'The DWG file has checksum/format errors (reported by the converter); the drawing was recovered — check it before relying on it.',
    )
  }
  const repaired = doc.header.repairedValues ?? 0
  if (repaired) {
    const what = repaired === 1 ? 'value was' : 'values were'
    notes.push(`${repaired} damaged text ${what} repaired (split over several lines in the file).`)
  }

  const drawn = doc.header.drawnDimensions ?? 0
  if (drawn) {
    notes.push(
      drawn === 1
        ? '1 dimension came without its picture and was drawn from its points.'
        : `${drawn} dimensions came without their pictures and were drawn from their points.`,
    )
  }

  const found = yield* partlyShown(doc)
  if (found.previews) {
    notes.push(
      found.previews === 1
        ? '1 OLE object drawn from its saved preview.'
        : `${found.previews} OLE objects drawn from their saved preview.`,
    )
  }
  if (found.frames) {
    const objects = found.frames === 1 ? 'object' : 'objects'
    notes.push(`${found.frames} OLE ${objects} shown as frames (no preview picture it can show).`)
  }
  const patterns = unknownPatterns({ ...doc, entities: found.hatches, blocks: new Map() })
  if (patterns.length) {
    const list = patterns.map((name) => `unknown pattern ${name}`).join(', ')
    notes.push(
      `Hatches drawn as ANSI31 (${list}). Load the pattern with Format > Load patterns from .pat file…`,
    )
  }
  if (found.kept.size) notes.push(savedGraphicsNote(found.kept, 'are saved back as read'))
  if (found.lost.size) {
    notes.push(savedGraphicsNote(found.lost, 'are left out when the drawing is saved'))
  }
  if (found.emptyTables) {
    const [tables, their] = found.emptyTables === 1 ? ['table', 'its'] : ['tables', 'their']
    notes.push(
      `${found.emptyTables} ${tables} without ${their} graphics block (nothing to show; left out when the drawing is saved).`,
    )
  }
  const hidden = new Map(doc.skipped)
  for (const [name, count] of found.undrawn) {
    // Those that were not read share this fate, so that a kind is told once.
    const unread = hidden.get(name) ?? 0
    hidden.delete(name)
    hidden.set(`${name} (not drawn; left out when saving)`, count + unread)
  }
  for (const [name, count] of found.undrawnKept) {
    hidden.set(`${name} (not drawn; saved back as read)`, count)
  }
  if (hidden.size) notes.push(`Not displayed (unsupported object types): ${listed(hidden)}.`)
  const losses = [...found.unkept.counts, ...lossCounts(doc)]
  const isWorthIt = notes.length > 0 || found.unkept.counts.size > 0 || hasMajorLosses(doc)
  if (losses.length && isWorthIt)
    notes.push(`Not kept when the drawing is saved: ${listed(losses)}.`)
  return { notes, hasImages: found.hasImages }
}

const isImage = (entity: Entity) => entity.type === 'IMAGE' && Boolean(entity.path)

interface PartlyShown {
  previews: number
  frames: number
  emptyTables: number
  hatches: Entity[]
  hasImages: boolean
  /** Objects shown from their saved graphics, by kind: saved back and left out; then those with nothing to show. */
  kept: Counts
  lost: Counts
  undrawnKept: Counts
  undrawn: Counts
  /** What a save leaves out or changes of the others. */
  unkept: Unkept
}

function* partlyShown(doc: Document): Steps<PartlyShown> {
  const found: PartlyShown = {
    previews: 0,
    frames: 0,
    emptyTables: 0,
    hatches: [],
    hasImages: false,
    kept: new Map(),
    lost: new Map(),
    undrawnKept: new Map(),
    undrawn: new Map(),
    unkept: new Unkept(doc),
  }
  for (const entities of writtenLists(doc)) {
    for (let i = 0; i < entities.length; i++) {
      if (i % ENTITIES_PER_STEP === 0) yield
      note(entities[i], doc, found)
    }
  }
  return found
}

function note(entity: Entity, doc: Document, found: PartlyShown): void {
  const isEmptyTable = entity.type === 'INSERT' && !!entity.table && !doc.blocks.has(entity.block)
  if (entity.type !== 'PROXY' && !isEmptyTable) found.unkept.add(entity)
  switch (entity.type) {
    case 'OLE2FRAME':
      if ('error' in olePreviewOf(entity)) found.frames++
      else found.previews++
      break
    case 'PROXY': {
      const [shown, undrawn] = entity.raw
        ? [found.kept, found.undrawnKept]
        : [found.lost, found.undrawn]
      count(entity.parts.length ? shown : undrawn, entity.name)
      break
    }
    case 'INSERT':
      if (isEmptyTable) found.emptyTables++
      break
    case 'HATCH':
      found.hatches.push(entity)
      break
    case 'IMAGE':
      found.hasImages ||= isImage(entity)
  }
}

function count(counts: Counts, name: string): void {
  counts.set(name, (counts.get(name) ?? 0) + 1)
}

function savedGraphicsNote(kinds: Counts, whenSaved: string): string {
  const total = [...kinds.values()].reduce((sum, each) => sum + each, 0)
  return (
    `Shown from ${total === 1 ? 'its' : 'their'} saved graphics, read-only ` +
    `(they can be erased but not moved or edited, and ${whenSaved}): ${listed(kinds)}.`
  )
}

export function listed(counts: Iterable<readonly [string, number]>): string {
  return [...counts].map(([name, each]) => `${each} ${name}`).join(', ')
}
