/** What the Compare panel says about an alignment, its groups and its clusters. */
import { MODEL_GROUP } from '../../src/core/compare/alignment/alignment.ts'
import { alignQuality } from '../../src/core/compare/clusters.ts'
import type { Cluster, CompareResult } from '../../src/core/compare/result.ts'
import { DEG } from '../../src/core/geometry/matrix.ts'
import { formatNumber, unitLabel } from '../../src/core/geometry/measure.ts'
import type { CompareState } from './compareState.ts'

/**
 * In degrees. A turn up to this size is left out of the texts, so that rounding doesn't show as a
 * rotation.
 */
const STILL = 1e-9

export function offsetText({ r, align }: Pick<CompareState, 'r' | 'align'>): string {
  const { dx, dy, m, votes } = r.offset
  // Without votes there is nothing an automatic alignment could rest on, so this is settled before
  // the offset is looked at.
  if (align === 'auto' && !votes) {
    return 'Not aligned: no common objects found to align A to B.'
  }
  // `m[0]` and `m[1]` serve as cosine and sine of the turn: 0 and 1 give atan2(1, 0), which is
  // 90°.
  const rotation = Math.atan2(m[1], m[0]) / DEG
  // Picked points that neither move nor turn A read as not aligned, while an automatic alignment
  // of zero still reports its quality below.
  if (align === 'none' || (align !== 'auto' && !dx && !dy && !rotation)) {
    return 'Not aligned (A compared where it is).'
  }
  const moved = `A aligned to B: moved ${formatNumber(dx)}, ${formatNumber(dy)}`
  const turned = Math.abs(rotation) > STILL ? `; rotated ${formatNumber(rotation)}°` : ''
  if (align === 'pick') return `${moved}${turned} (picked points)`
  const { pct, label } = alignQuality(r)
  return `${moved}${turned} (automatic; ${pct} % of A unchanged — ${label})`
}

/** A line for each part of A that has an alignment of its own. */
export function realignedLines({ realigned }: Pick<CompareResult, 'realigned'>): string[] {
  return realigned.map(({ name, pieces, moved, rel, ref = [] }) => {
    const isRest = name === MODEL_GROUP
    const group = `${isRest ? 'The other objects' : `Block ${name}`} (${pieces} pieces)`
    if (!moved) return `${group} lined up with B on their own (within tolerance of the rest).`
    const turned = Math.abs(rel.rot) > STILL ? ` (rotated ${formatNumber(rel.rot)}°)` : ''
    // Two names in `ref`, say D1 and D2, give "blocks D1, D2"; an empty or absent `ref` gives "the
    // blocks".
    const blocks = ref.length ? `block${ref.length > 1 ? 's' : ''} ${ref.join(', ')}` : 'the blocks'
    // The remaining objects are described against the blocks, a block against the remaining
    // objects.
    const others = isRest ? blocks : 'the rest'
    const by = `${formatNumber(rel.dx)}, ${formatNumber(rel.dy)}`
    return `${group} moved by ${by}${turned} relative to ${others} — shown as moved`
  })
}

export function clusterText({ added, removed, changed, moved, unbounded }: Cluster): string {
  const group =
    moved === MODEL_GROUP ? 'Other objects moved: ' : moved ? `Block ${moved} moved: ` : ''
  // A cluster with unbounded objects is told by their number alone; its other counts are not
  // shown.
  if (unbounded) return `${group}${unbounded} unbounded objects (XLINE/RAY…)`
  // Zero counts are falsy and drop out: 2 added, 0 removed and 1 changed give "+2 added, ~1
  // changed".
  const counts = [
    added && `+${added} added`,
    removed && `−${removed} removed`,
    changed && `~${changed} changed`,
  ]
  return group + counts.filter(Boolean).join(', ')
}

/** Nothing when both drawings have the same units, or one has none. */
export function unitsText({ a, b }: Pick<CompareState, 'a' | 'b'>): string | null {
  if (!a.units || !b.units || a.units === b.units) return null
  const [unitsA, unitsB] = [a, b].map(({ units }) => unitLabel(units) || 'other units')
  return `A is in ${unitsA}, B in ${unitsB}: their coordinates were compared as they are, not converted.`
}

/** Nothing when no layout of either drawing holds more than windows on the model. */
export function layoutsText({ a, b }: Pick<CompareState, 'a' | 'b'>): string | null {
  // A layout without entities counts as empty; a single entity other than a VIEWPORT, in either
  // drawing, is enough.
  const holdsMore = [a, b].some(({ layouts = [] }) =>
    layouts.some(({ entities = [] }) => entities.some(({ type }) => type !== 'VIEWPORT')),
  )
  return holdsMore ? 'Only the model was compared, not what stands on the layouts.' : null
}

export function referencesText(names: readonly string[]): string {
  return `A reference is one piece. What ${names.join(', ')} ${names.length === 1 ? 'holds' : 'hold'} was not compared.`
}

export function otherReferencesText(names: readonly string[]): string {
  return `The files of these references differ: ${names.join(', ')}`
}

/**
 * Falls through from clusters to geometry, properties and references, so each later text appears
 * only when the earlier kinds are empty.
 */
export function positionText(
  { r, otherReferences }: Pick<CompareState, 'r' | 'otherReferences'>,
  current: number | null,
): string {
  const { clusters, added, removed, changedGeometry, changedProps } = r
  // `current` counts from 0: the first of 5 clusters reads "1 of 5", and null reads "– of 5".
  if (clusters.length) return `${current === null ? '–' : current + 1} of ${clusters.length}`
  const differences = added.length + removed.length + changedGeometry.length
  if (differences) return `${differences} differences`
  if (changedProps.length) return `${changedProps.length} property-only changes`
  return otherReferences.length ? 'No differences but in references' : 'No differences'
}
