/** What a compare answers, and what its parts say to each other about it. */
import type { Box, Entity, Matrix } from '../model/types.ts'
import type { RealignedGroup } from './alignment/alignment.ts'
import type { ChangedPair } from './features.ts'

/** The move of the whole earlier drawing; `votes` and `confidence` when it was found automatically. */
export interface Offset {
  m: Matrix
  /** Degrees. */
  rot: number
  dx: number
  dy: number
  votes?: number
  confidence?: number
}

export interface MovedGroup extends RealignedGroup {
  /** How many objects it holds. */
  pieces: number
  /** Its place differs from where the whole drawing's move would put it. */
  moved: boolean
  /** How far its centre lies from there. */
  rel: { dx: number; dy: number; rot: number }
}

export interface ClusterMember {
  k: 'added' | 'removed' | 'changed'
  /** The object of the earlier drawing, moved onto the later one; null for an addition. */
  a: Entity | null
  /** Null for a removal. */
  b: Entity | null
  /** Set for a change. */
  pair?: ChangedPair
}

/** Changes that a reviewer would mark with one rectangle. */
export interface Cluster {
  box: Box
  added: number
  removed: number
  changed: number
  /** Names the group that moved as a whole. */
  moved?: string
  /** How many of its objects have no end; only the last cluster has such. */
  unbounded?: number
  /** The rectangle drawn around it. */
  mark?: Box
  members: ClusterMember[]
}

export interface Changes {
  /** Objects of the later drawing. */
  added: Entity[]
  /** Objects of the earlier one, moved onto the later. */
  removed: Entity[]
  changed: ChangedPair[]
}

export interface CompareResult extends Changes {
  /** All but those that changed only their properties, and those. */
  changedGeometry: ChangedPair[]
  changedProps: ChangedPair[]
  same: { a: Entity; b: Entity }[]
  clusters: Cluster[]
  /** Objects left out because of their layer. */
  ignored: number
  /** Objects of kinds that have no picture here, or can't be moved onto the other drawing. */
  leftOut: number
  /** The names of external references among the objects: each is one, whatever its file holds. */
  references: string[]
  /** How far what is the same may lie apart. */
  tol: number
  offset: Offset
  realigned: MovedGroup[]
  topM: ReadonlyMap<Entity, Matrix>
  /** The entity of the model that an object comes from, for those drawn by a block. */
  topOf: Map<Entity, Entity>
  /** Entities of the models of which a part was left out. */
  partial: ReadonlySet<Entity>
  /** The objects that are only the boundary of a clipped block. */
  clips: ReadonlySet<Entity>
  clusterCtx: {
    groups: { name: string; box: Box | null }[]
    gap: number
    /** The realigned group of an object of the earlier drawing. */
    groupA: ReadonlyMap<Entity, number>
    realigned: readonly MovedGroup[]
  }
}
