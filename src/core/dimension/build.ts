/**
 * From what a dimension measures and its style to what its block shows: lines, arrows and text in
 * world coordinates. Pure: nothing is added to a drawing.
 */
import type { DimensionDefinition, DimensionStyle, Entity, Point } from '../model/types.ts'
import { drawAngular, drawArcLength } from './angular.ts'
import type { BlockLookup } from './arrows.ts'
import { dimTypeBits } from './codec.ts'
import { type Measured, Sketch } from './sketch.ts'
import { drawJogged, drawLinear, drawOrdinate, drawRadius } from './straight.ts'
import { onOneSide } from './text.ts'

export interface DimensionBuild {
  /** A length times DIMLFAC, or an angle in radians. */
  measurement: number
  /** Empty when the dimension shows none. */
  text: string
  textMid: Point
  /** Degrees. */
  textRot: number
  dimType: number
  entities: Entity[]
  /** The definition point that group 10 holds. */
  P10: Point
}

/** `style` has the dimension's own overrides applied; `blockOf` finds blocks that serve as arrows. */
export function buildDimension(
  def: DimensionDefinition,
  style: DimensionStyle,
  blockOf: BlockLookup | null = null,
): DimensionBuild {
  const sketch = new Sketch(style, blockOf)
  const { measurement, text, placement, P10 } = draw(sketch, def)
  sketch.text(text, placement)
  return {
    measurement,
    text: onOneSide(text),
    textMid: placement.mid,
    textRot: placement.rot,
    dimType: dimTypeBits(def),
    entities: sketch.entities,
    P10,
  }
}

function draw(sketch: Sketch, def: DimensionDefinition): Measured {
  switch (def.kind) {
    case 'linear':
    case 'aligned':
      return drawLinear(sketch, def)
    case 'angular':
    case 'angular3':
      return drawAngular(sketch, def)
    case 'radius':
    case 'diameter':
      return drawRadius(sketch, def)
    case 'arc':
      return drawArcLength(sketch, def)
    case 'jogged':
      return drawJogged(sketch, def)
    case 'ordinate':
      return drawOrdinate(sketch, def)
    default:
      throw new Error(
        `unsupported dimension kind "${(def satisfies never as { kind: string }).kind}"`,
      )
  }
}
