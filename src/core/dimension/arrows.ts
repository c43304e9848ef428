/** Arrowheads: the ones drawn here by name, and blocks of the drawing that serve as arrowheads. */
import { DEG } from '../geometry/matrix.ts'
import { type HeadOptions, makeHatch, makeInsert, makeLine, makeSolid } from '../model/entities.ts'
import { nameKey } from '../model/names.ts'
import type { Block, Entity, Point } from '../model/types.ts'

/** The drawing's block of a name, or nothing. */
export type BlockLookup = (name: string) => Block | null | undefined

/** The arrow names drawn here; "_", the empty name, is the closed filled arrow. */
export const DRAWN_ARROWS: ReadonlySet<string> = new Set([
  '_',
  '_CLOSEDFILLED',
  '_ARCHTICK',
  '_OBLIQUE',
  '_OPEN',
  '_DOT',
  '_DOTSMALL',
  '_NONE',
])

/** An arrow name as `DRAWN_ARROWS` lists it. */
export function arrowKey(name: string): string {
  const upper = nameKey(name)
  return upper.startsWith('_') ? upper : `_${upper}`
}

/** One arrowhead of this size with its tip at `tip`, pointing along the unit vector `dir`. */
export function arrowEntities(
  kind: string,
  tip: Point,
  dir: Point,
  size: number,
  props: HeadOptions = {},
  blockOf: BlockLookup | null = null,
): Entity[] {
  const key = arrowKey(kind)
  const block = DRAWN_ARROWS.has(key) ? null : blockOf?.(kind)
  if (block) {
    const rot = Math.atan2(dir.y, dir.x) / DEG
    return [makeInsert(block.name, tip, { ...props, sx: size, sy: size, rot })]
  }

  /** A point in arrow sizes, `along` the arrow from its tip and to its left. */
  const at = (along: number, left: number): Point => ({
    x: tip.x + (dir.x * along - dir.y * left) * size,
    y: tip.y + (dir.y * along + dir.x * left) * size,
  })
  const disc = (radius: number) => {
    const ends = [at(-radius, 0), at(radius, 0)].map((p) => ({ ...p, bulge: 1 }))
    return makeHatch([{ pts: ends, closed: true }], { ...props, solid: true, pattern: 'SOLID' })
  }
  switch (key) {
    case '_ARCHTICK':
    case '_OBLIQUE':
      return [makeLine(at(-0.5, -0.5), at(0.5, 0.5), props)]
    case '_OPEN':
      return [makeLine(at(-1, 1 / 6), tip, props), makeLine(at(-1, -1 / 6), tip, props)]
    case '_DOT':
      return [disc(0.25)]
    case '_DOTSMALL':
      return [disc(0.0625)]
    case '_NONE':
      return []
    default: {
      const corner = at(-1, -1 / 6)
      return [makeSolid([tip, at(-1, 1 / 6), corner, corner], props)]
    }
  }
}
