/**
 * Pictures placed on the drawing and the areas masked in their likeness: a parallelogram of pixels, cut
 * to a boundary in pixels. The picture's file stands in a definition, of which each IMAGE has its copy.
 */
import { decodeU } from '../dxf/escapes.ts'
import { deepCopy } from '../model/document.ts'
import { decimalOf, integerOf } from '../model/pairValues.ts'
import type {
  EntityHead,
  ImageClip,
  ImageDefinition,
  ImageEntity,
  Pair,
  Point,
  RawPair,
  WipeoutEntity,
} from '../model/types.ts'

export type ImageFields = Omit<ImageEntity, keyof EntityHead | 'type'>

const POLYGON = 2

export function imageDefFromTags(tags: readonly RawPair[]): ImageDefinition {
  const definition: ImageDefinition = {
    path: '',
    size: { x: 0, y: 0 },
    pixel: { x: 1, y: 1 },
    units: 0,
    loaded: 1,
  }
  for (const [code, value] of tags) {
    if (code === 1) definition.path = decodeU(value)
    else if (code === 10) definition.size.x = decimalOf(value, 0)
    else if (code === 20) definition.size.y = decimalOf(value, 0)
    else if (code === 11) definition.pixel.x = decimalOf(value, 1)
    else if (code === 21) definition.pixel.y = decimalOf(value, 1)
    else if (code === 281) definition.units = integerOf(value, 0)
    else if (code === 280) definition.loaded = integerOf(value, 0)
  }
  return definition
}

/** Reads an IMAGE record, or a WIPEOUT record without a definition. */
export function imageFromTags(
  tags: readonly RawPair[],
  definition?: ImageDefinition | null,
): ImageFields {
  const clip: ImageClip = { on: false, type: 1, pts: [] }
  const fields: ImageFields = {
    p: { x: 0, y: 0 },
    u: { x: 1, y: 0 },
    v: { x: 0, y: 1 },
    size: { x: 1, y: 1 },
    flags: 7,
    clip,
    brightness: 50,
    contrast: 50,
    fade: 0,
    def: definition ? deepCopy(definition) : null,
    path: definition?.path ?? '',
  }
  const vectors: Record<number, Point> = { 0: fields.p, 1: fields.u, 2: fields.v, 3: fields.size }
  for (const [code, value] of tags) {
    if (code >= 10 && code <= 13) vectors[code - 10].x = decimalOf(value, 0)
    else if (code >= 20 && code <= 23) vectors[code - 20].y = decimalOf(value, 0)
    else if (code === 14) clip.pts.push({ x: decimalOf(value, 0), y: 0 })
    else if (code === 24 && clip.pts.length) clip.pts[clip.pts.length - 1].y = decimalOf(value, 0)
    else if (code === 70) fields.flags = integerOf(value, 0)
    else if (code === 71) clip.type = integerOf(value, 0) || 1
    else if (code === 280) clip.on = integerOf(value, 0) === 1
    else if (code === 290) clip.mode = integerOf(value, 0)
    else if (code === 281) fields.brightness = integerOf(value, 50)
    else if (code === 282) fields.contrast = integerOf(value, 50)
    else if (code === 283) fields.fade = integerOf(value, 0)
  }
  if (clip.type === POLYGON && clip.pts.length > 3 && endsMeet(clip.pts)) clip.pts.pop()
  return fields
}

function endsMeet(points: readonly Point[]): boolean {
  const last = points[points.length - 1]
  return points[0].x === last.x && points[0].y === last.y
}

/** The body of an IMAGE record, or of a WIPEOUT, which has no definition. */
export function imageTags(
  image: ImageEntity | WipeoutEntity,
  definitionH: string,
  reactorH = '0',
): Pair[] {
  const { p, u, v, size, clip } = image
  const pairs: Pair[] = [
    [100, image.type === 'WIPEOUT' ? 'AcDbWipeout' : 'AcDbRasterImage'],
    [90, 0],
    [10, p.x],
    [20, p.y],
    [30, 0],
    [11, u.x],
    [21, u.y],
    [31, 0],
    [12, v.x],
    [22, v.y],
    [32, 0],
    [13, size.x],
    [23, size.y],
    [340, definitionH],
    [70, image.flags ?? 7],
    [280, clip?.on ? 1 : 0],
    [281, image.brightness ?? 50],
    [282, image.contrast ?? 50],
    [283, image.fade ?? 0],
    [360, reactorH],
  ]
  const points = clip?.pts ?? []
  if (points.length < 2) return pairs
  const reopened = clip.type === POLYGON && points.length > 2 && !endsMeet(points)
  const written = reopened ? [...points, points[0]] : points
  pairs.push([71, clip.type || 1], [91, written.length])
  for (const { x, y } of written) pairs.push([14, x], [24, y])
  return pairs
}

/** The body of an IMAGEDEF object. */
export function imageDefTags(definition: Partial<ImageDefinition>): Pair[] {
  const { path = '', size, pixel, loaded = 1, units = 0 } = definition
  return [
    [100, 'AcDbRasterImageDef'],
    [90, 0],
    [1, path],
    [10, size?.x ?? 1],
    [20, size?.y ?? 1],
    [11, pixel?.x ?? 1],
    [21, pixel?.y ?? 1],
    [280, loaded],
    [281, units],
  ]
}
