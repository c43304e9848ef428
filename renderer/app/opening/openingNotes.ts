/**
 * The sentences that tell what a drawing just opened shows otherwise than it is, or not at all. What only a save
 * would lose is no matter for whoever wants to look at it: the save tells that.
 */
import { unshownCounts } from '../../../src/core/dxf/losses.ts'
import { unwritable } from '../../../src/core/dxf/write/unwritable.ts'
import { unknownPatterns } from '../../../src/core/geometry/hatch/hatchPatterns.ts'
import { ownLists } from '../../../src/core/model/document.ts'
import type { Steps } from '../../../src/core/model/steps.ts'
import type {
  Document,
  Entity,
  OleFrameEntity,
  ProxyEntity,
} from '../../../src/core/model/types.ts'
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

  const found = yield* partlyShown(doc)
  if (found.frames) {
    const objects = found.frames === 1 ? 'object' : 'objects'
    notes.push(`${found.frames} OLE ${objects} shown as frames (no preview picture it can show).`)
  }
  if (found.boxes) {
    const [objects, their] = found.boxes === 1 ? ['object', 'its'] : ['objects', 'their']
    notes.push(
      `${grouped(found.boxes)} ${objects} of other programs shown as boxes (the file has no more of ${their} look).`,
    )
  }
  const patterns = unknownPatterns({ ...doc, entities: found.hatches, blocks: new Map() })
  if (patterns.length) {
    const list = patterns.map((name) => `unknown pattern ${name}`).join(', ')
    notes.push(
      `Hatches drawn as ANSI31 (${list}). Load the pattern with Format > Load patterns from .pat file…`,
    )
  }
  if (found.emptyTables) {
    const [tables, their] = found.emptyTables === 1 ? ['table', 'its'] : ['tables', 'their']
    notes.push(
      `${found.emptyTables} ${tables} without ${their} graphics block (nothing to show; left out when the drawing is saved).`,
    )
  }
  const hidden = found.missing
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
  const simplified = unshownCounts(doc)
  if (simplified.size) notes.push(`Shown more simply: ${listed(simplified)}.`)
  return { notes, hasImages: found.hasImages }
}

const CLASS_AND_MODULE = /^\w*Db\w+ \(.+\)$/

/** Some programs save only the box around an object, and in it the names of its class and of what would draw it. */
function isBareBox({ parts: [label, ...sides] }: ProxyEntity): boolean {
  if (label?.type !== 'TEXT' || !CLASS_AND_MODULE.test(label.text)) return false
  return sides.every(({ type }) => type === 'LWPOLYLINE')
}

const hasSize = ({ p1, p2 }: OleFrameEntity) => p1.x !== p2.x && p1.y !== p2.y

const isImage = (entity: Entity) => entity.type === 'IMAGE' && Boolean(entity.path)

interface PartlyShown {
  frames: number
  boxes: number
  emptyTables: number
  hatches: Entity[]
  hasImages: boolean
  /** Objects of other programs without saved graphics, by kind: those that are saved back, and the others. */
  undrawnKept: Counts
  undrawn: Counts
  /** Objects that were not read, and those whose block the file lacks. */
  missing: Counts
}

function* partlyShown(doc: Document): Steps<PartlyShown> {
  const found: PartlyShown = {
    frames: 0,
    boxes: 0,
    emptyTables: 0,
    hatches: [],
    hasImages: false,
    undrawnKept: new Map(),
    undrawn: new Map(),
    missing: new Map(doc.skipped),
  }
  for (const entities of ownLists(doc)) {
    for (let i = 0; i < entities.length; i++) {
      if (i % ENTITIES_PER_STEP === 0) yield
      note(entities[i], doc, found)
    }
  }
  return found
}

function note(entity: Entity, doc: Document, found: PartlyShown): void {
  switch (entity.type) {
    case 'PROXY':
      if (!entity.parts.length) count(entity.raw ? found.undrawnKept : found.undrawn, entity.name)
      else if (isBareBox(entity)) found.boxes++
      break
    case 'INSERT':
    case 'DIMENSION': {
      const lack = entity.invisible ? null : unwritable(entity, doc)
      if (lack && entity.type === 'INSERT' && entity.table) found.emptyTables++
      else if (lack) count(found.missing, lack)
      break
    }
    case 'OLE2FRAME':
      if (hasSize(entity) && 'error' in olePreviewOf(entity)) found.frames++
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

export function listed(counts: Iterable<readonly [string, number]>): string {
  return [...counts].map(([name, each]) => `${each} ${name}`).join(', ')
}
