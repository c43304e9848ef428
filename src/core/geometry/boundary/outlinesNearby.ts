/**
 * The outlines of a large drawing by their place. They are collected as somebody looks there, so that a
 * search costs what lies around it and not the whole drawing.
 */
import type { Box, Document, Entity, Point } from '../../model/types.ts'
import { around, boxesTouch, widened } from '../boxes.ts'
import { unionBox } from '../matrix.ts'
import { cellKey, doTouch } from './arrangement.ts'
import { collect, type Outline, outlineWalker } from './boundaryOutlines.ts'
import { type Effort, SHAPES } from './effort.ts'

/** What finds visible entities by their boxes. */
export interface EntityIndex {
  readonly doc: Document
  /** The drawing without what its blocks hide. */
  readonly shown: { readonly doc: Document }
  /** About the room that one entity has. */
  readonly cellSize: number
  query(box: Box): Entity[]
  /** The box around all that touches `view`; a block counts at most as the view. */
  extentAround(view: Box): Box | null
}

/** An outline over more cells is looked at in every search instead. */
const MOST_CELLS = 256
/** A search over more cells looks at every outline. */
const MOST_SEARCHED = 10_000

/** The rays that leave a point: whatever surrounds it crosses all of them. */
function sidesOf({ x, y }: Point): Box[] {
  return [
    { minx: x, miny: y, maxx: Infinity, maxy: y },
    { minx: -Infinity, miny: y, maxx: x, maxy: y },
    { minx: x, miny: -Infinity, maxx: x, maxy: y },
    { minx: x, miny: y, maxx: x, maxy: Infinity },
  ]
}

export class OutlinesNearby {
  private readonly index: EntityIndex
  private readonly view: Box
  private readonly effort: Effort
  private readonly walker = outlineWalker()
  private readonly collected = new Set<Entity>()
  private readonly cells = new Map<number, Outline[]>()
  private readonly all: Outline[] = []
  private readonly large: Outline[] = []

  /** Only outlines that touch `view` are found. */
  constructor(index: EntityIndex, view: Box, effort: Effort) {
    this.index = index
    this.view = view
    this.effort = effort
  }

  /** The outlines whose box touches `box`. */
  in(box: Box): Outline[] {
    this.collect(box)
    const touches = (outline: Outline) => boxesTouch(outline.box, box)
    const keys = this.cellsOf(box, MOST_SEARCHED)
    this.effort.spend(keys ? this.large.length : this.all.length)
    if (!keys) return this.all.filter(touches)
    const found = new Set(this.large.filter(touches))
    for (const key of keys) {
      const cell = this.cells.get(key) ?? []
      this.effort.spend(1 + cell.length)
      for (const outline of cell) if (touches(outline)) found.add(outline)
    }
    return [...found]
  }

  /**
   * The outlines that can surround a point: of those to one side, each with all that it is connected with,
   * the groups that reach around it. On the emptiest side the fewest must be followed that don't.
   */
  around(p: Point, tolerance: number): Outline[] {
    const found: Outline[] = []
    const seen = new Set<Outline>()
    const sides = sidesOf(p)
    const counts = sides.map((side) => this.index.query(side).length)
    const emptiest = sides[counts.indexOf(Math.min(...counts))]
    for (const start of this.in(emptiest)) {
      if (seen.has(start)) continue
      seen.add(start)
      const group = [start]
      let box: Box | null = null
      // The group grows while it is looked through.
      for (const outline of group) {
        box = unionBox(box, outline.box)
        for (const other of this.in(widened(outline.box, tolerance))) {
          if (seen.has(other)) continue
          this.effort.spend(SHAPES)
          if (!doTouch(outline, other, tolerance)) continue
          seen.add(other)
          group.push(other)
        }
      }
      if (box && boxesTouch(box, around(p, 0))) {
        for (const outline of group) found.push(outline)
      }
    }
    return found
  }

  private collect(box: Box): void {
    const { index, view, effort, walker, collected } = this
    const entities = index.query(box).filter((entity) => !collected.has(entity))
    if (!entities.length) return
    for (const entity of entities) collected.add(entity)
    for (const outline of collect(index.shown.doc, entities, view, effort, walker)) {
      this.all.push(outline)
      const keys = this.cellsOf(outline.box, MOST_CELLS)
      if (!keys) this.large.push(outline)
      for (const key of keys ?? []) {
        const cell = this.cells.get(key)
        if (cell) cell.push(outline)
        else this.cells.set(key, [outline])
      }
    }
  }

  /** The keys of the cells that a box touches; null when they are more than `most`. */
  private cellsOf({ minx, miny, maxx, maxy }: Box, most: number): number[] | null {
    const { cellSize } = this.index
    const column = Math.floor(minx / cellSize)
    const row = Math.floor(miny / cellSize)
    const columns = Math.floor(maxx / cellSize) - column + 1
    const rows = Math.floor(maxy / cellSize) - row + 1
    if (!(columns * rows <= most)) return null
    return Array.from({ length: columns * rows }, (_, cell) =>
      cellKey(column + (cell % columns), row + Math.floor(cell / columns)),
    )
  }
}
