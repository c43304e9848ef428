/** What the window knows of compares: the one that runs, and what each result tab shows. */
import type { CompareView } from '../../src/core/compare/drawing/statusLayers.ts'
import type { Cluster, CompareResult } from '../../src/core/compare/result.ts'
import type { Document } from '../../src/core/model/types.ts'

export type Alignment = 'auto' | 'pick' | 'none'

/** Kept by the tab of a result as long as that lives. */
export interface CompareState {
  r: CompareResult
  /** The drawings as they were compared. */
  a: Document
  b: Document
  nameA: string
  nameB: string
  /** The file of A: the change list is offered beside it. */
  pathA: string | null
  /** The external references whose files differ. */
  otherReferences: string[]
  align: Alignment
  view: CompareView
  showProps: boolean
  clusterProps: boolean
  /** Those before the last change of `clusterProps`. */
  earlierClusters?: Cluster[]
  legend: boolean
}

/** For this run of the window. */
export const compares = {
  /** The drawings of the compare that runs. */
  running: null as readonly [a: Document, b: Document] | null,
  /** Whether the next result shows changes of properties alone, as the last one did. */
  showProps: false,
}

/** Whether a compare runs that needs the drawing. */
export function compareUses(doc: Document): boolean {
  return compares.running?.includes(doc) ?? false
}
