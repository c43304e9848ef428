/** Entities whose records have a codec of their own: pictures, embedded objects, multilines, multileaders. */
import { widened } from '../../../geometry/boxes.ts'
import { clipPolygon } from '../../../geometry/clip/clipPolygon.ts'
import { boxOfPoints, unionBox } from '../../../geometry/matrix.ts'
import { entityHead } from '../../../model/entities.ts'
import { nameKey } from '../../../model/names.ts'
import type {
  ImageClip,
  ImageEntity,
  MLeaderEntity,
  MLineEntity,
  OleFrameEntity,
  Point,
  WipeoutEntity,
} from '../../../model/types.ts'
import { type ImageFields, imageFromTags } from '../../../objects/image.ts'
import { mleaderFromTags } from '../../../objects/mleader.ts'
import { mlineFromTags } from '../../../objects/mline.ts'
import { oleFrameCorners } from '../../../objects/oleFrame.ts'
import type { Rec } from '../../records.ts'
import { boundaryAround } from '../../spatialFilter.ts'
import { normHandle, type ReadContext } from '../readContext.ts'
import type { CommonProperties } from './commonProperties.ts'
import { pointAt } from './points.ts'

/** The clip mode of a picture without the area in its boundary. */
const HIDES_INSIDE = 1

export function buildImage(rec: Rec, o: CommonProperties, context: ReadContext): ImageEntity {
  const definition = context.imageDefinitions.get(rec.str(340)) ?? null
  const fields = imageFromTags(rec.tags(), definition)
  if (fields.clip.mode === HIDES_INSIDE) fields.clip = clipAround(fields, 1)
  return Object.assign(entityHead('IMAGE', o), fields)
}

/**
 * Older files know no clips that hide what is inside: such a clip is kept as a boundary around that area. It keeps
 * so many pixels beyond the area where that reaches to the edge of the picture or farther.
 */
function clipAround({ clip, size }: Pick<ImageFields, 'clip' | 'size'>, beyond: number): ImageClip {
  const outline = clipPolygon(clip)
  if (outline.length < 3) return clip
  const picture = { minx: -0.5, miny: -0.5, maxx: size.x - 0.5, maxy: size.y - 0.5 }
  const shown = unionBox(picture, widened(boxOfPoints(outline)!, beyond))!
  return { on: clip.on, type: 2, pts: boundaryAround(outline, shown) }
}

export function buildWipeout(rec: Rec, o: CommonProperties): WipeoutEntity {
  const { def: _def, path: _path, ...frame } = imageFromTags(rec.tags(), null)
  // Its frame is mostly a single pixel, beyond which nothing must be hidden.
  if (frame.clip.mode === HIDES_INSIDE) frame.clip = clipAround(frame, 0)
  return Object.assign(entityHead('WIPEOUT', o), frame)
}

export function buildMline(rec: Rec, o: CommonProperties): MLineEntity | null {
  const fields = mlineFromTags(rec.tags())
  return fields && Object.assign(entityHead('MLINE', o), fields)
}

export function buildMleader(
  rec: Rec,
  o: CommonProperties,
  context: ReadContext,
): MLeaderEntity | null {
  const { mleaderStyles, textStyles } = context
  const styleHandle = rec.all(340).find((handle) => handle !== '*' && mleaderStyles.has(handle))
  const style = mleaderStyles.get(styleHandle ?? '*') ?? null
  const read = mleaderFromTags(rec.tags(), style)
  if (!read) return null
  const { textStyleH, ...fields } = read
  const mleader: MLeaderEntity = Object.assign(entityHead('MLEADER', o), fields)
  const textStyle = textStyleH === undefined ? undefined : textStyles.get(normHandle(textStyleH))
  if (textStyle && nameKey(textStyle) !== 'STANDARD') mleader.textStyle = textStyle
  return mleader
}

/** Corners that one converter writes into every frame, whatever its real place. */
const PLACEHOLDER: readonly [Point, Point] = [
  { x: 30.136, y: -18.989 },
  { x: 35.272, y: -22.393 },
]

export function buildOleFrame(rec: Rec, o: CommonProperties): OleFrameEntity {
  const data = rec.all(310)
  const own: [Point, Point] = [pointAt(rec, 10), pointAt(rec, 11)]
  const inData = areUsable(rec, own) ? null : oleFrameCorners(data)
  return Object.assign(entityHead('OLE2FRAME', o), {
    p1: inData?.p1 ?? own[0],
    p2: inData?.p2 ?? own[1],
    version: rec.int(70),
    desc: rec.str(3),
    kind: rec.int(71),
    tile: rec.int(72),
    data,
  })
}

function areUsable(rec: Rec, [q1, q2]: [Point, Point]): boolean {
  if (!rec.has(10) || !rec.has(11)) return false
  const near = (p: Point, q: Point) => Math.abs(p.x - q.x) < 0.001 && Math.abs(p.y - q.y) < 0.001
  if (near(q1, PLACEHOLDER[0]) && near(q2, PLACEHOLDER[1])) return false
  return q1.x !== q2.x && q1.y !== q2.y
}
