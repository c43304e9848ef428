/**
 * The boundary that clips an INSERT hangs two dictionaries away from it: extension dictionary,
 * ACAD_FILTER, SPATIAL. Each dictionary is read once, however many INSERTs name it.
 */
import { bboxOf } from '../../geometry/bounds.ts'
import { boxesTouch } from '../../geometry/boxes.ts'
import { boxOfPoints } from '../../geometry/matrix.ts'
import type { Block, InsertClip, Point } from '../../model/types.ts'
import { decodeU } from '../escapes.ts'
import type { Rec } from '../records.ts'
import { clipFromSpatialFilter, type HiddenArea, hiddenAreaFromTags } from '../spatialFilter.ts'
import { normHandle } from './readContext.ts'

export class ClipObjects {
  private readonly objects = new Map<string, Rec>()
  private readonly entries = new Map<Rec, Map<string, string>>()
  /** A boundary belongs to one INSERT; a file that shares a long one among many gets no more points than it has pairs. */
  private pointsLeft: number

  constructor(pairCount: number) {
    this.pointsLeft = pairCount
  }

  get size(): number {
    return this.objects.size
  }

  add(object: Rec): void {
    this.objects.set(normHandle(object.get(5)), object)
  }

  /** The clip that hangs in an INSERT's extension dictionary; `block` is what the INSERT shows. */
  clipOf(dictionary: string, block: Block | undefined): InsertClip | null {
    const filters = this.entry(dictionary, 'ACAD_FILTER')
    const spatial = filters === undefined ? undefined : this.entry(filters, 'SPATIAL')
    const filter = spatial === undefined ? undefined : this.objects.get(normHandle(spatial))
    if (filter?.type !== 'SPATIAL_FILTER' || this.pointsLeft <= 0) return null
    const clip = clipFromSpatialFilter(
      filter.tags(),
      (boundary) => touches(boundary, block),
      this.hiddenArea(filter),
    )
    if (clip) this.pointsLeft -= clip.pts.length
    return clip
  }

  /** A boundary that hides its inside is stored a second time, as it was drawn, beside the filter. */
  private hiddenArea(filter: Rec): HiddenArea | null {
    const extension = filter.get(360)
    const handle = extension && this.entry(extension, 'ACAD_XREC_ROUNDTRIP')
    const record = handle ? this.objects.get(normHandle(handle)) : undefined
    return record?.type === 'XRECORD' ? hiddenAreaFromTags(record.tags()) : null
  }

  private entry(dictionary: string, key: string): string | undefined {
    const record = this.objects.get(normHandle(dictionary))
    if (record?.type !== 'DICTIONARY') return undefined
    let entries = this.entries.get(record)
    if (!entries) {
      entries = dictionaryEntries(record)
      this.entries.set(record, entries)
    }
    return entries.get(key)
  }
}

/** Enough of a block to tell where its content lies. */
const SAMPLED = 500

/** Whether any of the block's own entities comes near the boundary; true when that can't be told. */
function touches(boundary: readonly Point[], block: Block | undefined): boolean {
  const around = boxOfPoints(boundary)
  const sample = (block?.entities ?? [])
    .slice(0, SAMPLED)
    .filter(({ type }) => type !== 'INSERT' && type !== 'DIMENSION')
  if (!around || !sample.length) return true
  return sample.some((entity) => {
    const box = bboxOf(entity)
    return box !== null && boxesTouch(box, around)
  })
}

/** The handles in a DICTIONARY by their keys. */
function dictionaryEntries(record: Rec): Map<string, string> {
  const entries = new Map<string, string>()
  const { tk, a, b } = record
  for (let i = a + 1; i + 1 < b; i++) {
    const next = tk.codes[i + 1]
    if (tk.codes[i] !== 3 || (next !== 350 && next !== 360)) continue
    const key = decodeU(tk.val(i))
    if (!entries.has(key)) entries.set(key, tk.val(i + 1))
  }
  return entries
}
