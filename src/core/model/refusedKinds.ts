/** Says that an edit doesn't handle entities of some kind, in words that stand behind the name of the command. */
import type { EntityType } from './types.ts'

const KINDS: Readonly<Record<EntityType, string>> = {
  LINE: 'lines',
  XLINE: 'construction lines',
  RAY: 'rays',
  CIRCLE: 'circles',
  ARC: 'arcs',
  ELLIPSE: 'ellipses',
  LWPOLYLINE: 'polylines',
  SPLINE: 'splines',
  TEXT: 'texts',
  MTEXT: 'paragraph texts',
  POINT: 'points',
  SOLID: 'solids',
  '3DFACE': 'faces',
  INSERT: 'blocks',
  HATCH: 'hatches',
  DIMENSION: 'dimensions',
  LEADER: 'leaders',
  MLEADER: 'multileaders',
  MLINE: 'multilines',
  IMAGE: 'images',
  WIPEOUT: 'wipeouts',
  OLE2FRAME: 'embedded objects',
  VIEWPORT: 'viewports',
  PROXY: 'objects of other programs',
}

export function notPossibleWith(kind: EntityType): string {
  return `not possible with ${KINDS[kind]}`
}
