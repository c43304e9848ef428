/**
 * Turns the entity records of one list into entities. What can't be shown is counted, and a record
 * that fails never stops the ones after it.
 */
import { buildAttribute, linkAttribs } from '../../../blocks/attributes.ts'
import { readViewport } from '../../../layouts/viewports.ts'
import { fillColor, isFill } from '../../../model/colors.ts'
import { addEntity } from '../../../model/document.ts'
import { drain, type Steps } from '../../../model/steps.ts'
import type { AttributeText, Entity, EntityType } from '../../../model/types.ts'
import { type PairRange, Rec, recordEnd } from '../../records.ts'
import type { TokenStream } from '../../tokens.ts'
import { isSideView, noteEntityLosses } from '../losses.ts'
import { normHandle, type ReadContext } from '../readContext.ts'
import {
  buildArc,
  buildCircle,
  buildEllipse,
  buildFace,
  buildLeader,
  buildLine,
  buildPoint,
  buildSolid,
  buildXline,
} from './builders.ts'
import { type CommonProperties, common, readXData } from './commonProperties.ts'
import { readDimension } from './dimensions.ts'
import { buildHatch } from './hatch.ts'
import { buildInsert, buildTable, tableFromPicture } from './inserts.ts'
import {
  buildImage,
  buildMleader,
  buildMline,
  buildOleFrame,
  buildWipeout,
} from './objectEntities.ts'
import { OCS_ELEVATION, ocsToPlan } from './planProjection.ts'
import { buildLwpolyline, buildPolyline, buildSpline } from './polylines.ts'
import { proxyEntity } from './proxyEntity.ts'
import { buildAttributeLines, buildMText, buildText, ownPart, textPart } from './texts.ts'

/** Progress is reported once for this many records. */
const RECORDS_PER_TICK = 4096
const POLYLINE_3D = 8

const CLIP_CANDIDATES: ReadonlySet<EntityType> = new Set([
  'LWPOLYLINE',
  'CIRCLE',
  'ELLIPSE',
  'SPLINE',
])

const NO_RECORDS: readonly Rec[] = []

export function readEntityList(
  tk: TokenStream,
  range: PairRange,
  target: Entity[],
  context: ReadContext,
): void {
  drain(entityListSteps(tk, range, target, context))
}

/**
 * Reads the records of a range into `target`, pausing now and then with whole entities in it. In the
 * ENTITIES section some belong to the layout that was current when the file was saved.
 */
export function* entityListSteps(
  tk: TokenStream,
  range: PairRange,
  target: Entity[],
  context: ReadContext,
): Steps<void> {
  const { doc, tick } = context
  const { to } = range
  const isModel = target === doc.entities
  let start = range.from
  while (start < to && tk.codes[start] !== 0) start++
  if (start >= to) return

  const rec = new Rec(tk, start, start + 1)
  for (let record = 0; start < to; record++) {
    if (record % RECORDS_PER_TICK === 0) {
      tick?.(start)
      yield
    }
    rec.moveTo(start, recordEnd(tk, start, to))
    start = rec.b
    const { type } = rec
    // These belong to the POLYLINE or INSERT before them.
    if (type === 'VERTEX' || type === 'SEQEND' || type === 'ATTRIB') continue

    let followers = NO_RECORDS
    if (type === 'POLYLINE') followers = following(tk, start, to, 'VERTEX')
    // Some writers leave out the flag that announces attributes.
    else if (type === 'INSERT') followers = following(tk, start, to, 'ATTRIB')
    if (followers.length) start = followers[followers.length - 1].b

    const list = isModel && rec.int(67) === 1 ? context.paperList('*PAPER_SPACE') : target
    if (type === 'VIEWPORT') {
      if (list === doc.entities) context.skip(type)
      else {
        const viewport = readViewport(rec, context.layerH)
        viewport.layer = context.layerAsDefined(viewport.layer)
        viewport.frozen = viewport.frozen.map((name) => context.renamedLayers.get(name) ?? name)
        addEntity(doc, viewport, list)
        noteHandle(rec, list, context)
        noteReferred(rec, viewport, list, context)
        if (isSideView(rec)) context.lose('sideView')
        else context.ties.note(rec, viewport, list)
      }
      continue
    }

    const entity = buildOrReport(rec, context, followers)
    if (showsNothing(rec, entity)) continue
    if (!entity) {
      context.skip(entity === null ? `${type} (unusable)` : type)
      continue
    }
    addEntity(doc, entity, list)
    noteEntityLosses(rec, start, entity, context)
    context.ties.note(rec, entity, list)
    if (context.handles) noteHandle(rec, list, context)
    if (context.referred.size) noteReferred(rec, entity, list, context)
    if (CLIP_CANDIDATES.has(entity.type) && context.isPaper(list)) {
      context.clipH.set(normHandle(rec.get(5)), entity)
    }
    if (type === 'INSERT' && followers.length) {
      const attributes = followers.map((attribute) => buildOrReport(attribute, context, NO_RECORDS))
      linkAttribs(entity, attributes as (AttributeText | null | undefined)[])
    }
  }
}

/** A polyline of one point, or an endless line without a direction: no program shows them, so nobody misses them. */
function showsNothing({ type }: Rec, entity: Entity | null | undefined): boolean {
  if (entity) return entity.type === 'LWPOLYLINE' && entity.vertices.length === 1
  return entity === null && (type === 'XLINE' || type === 'RAY')
}

/** The records of one type that follow without a gap. */
function following(tk: TokenStream, from: number, to: number, type: string): Rec[] {
  const found: Rec[] = []
  let start = from
  while (start < to && tk.is(start, type)) {
    const rec = new Rec(tk, start, recordEnd(tk, start, to))
    found.push(rec)
    start = rec.b
  }
  return found
}

function noteHandle(rec: Rec, list: Entity[], { handles }: ReadContext): void {
  if (!handles) return
  let noted = handles.get(list)
  if (!noted) {
    noted = []
    handles.set(list, noted)
  }
  const pair = rec.find(5)
  noted.push(pair < 0 || rec.type === 'VIEWPORT' ? Number.NaN : rec.tk.handle(pair))
}

function noteReferred(rec: Rec, entity: Entity, list: Entity[], { referred }: ReadContext): void {
  const pair = rec.find(5)
  const handle = pair < 0 ? Number.NaN : rec.tk.handle(pair)
  if (referred.has(handle)) referred.set(handle, { id: entity.id, list })
}

function buildOrReport(
  rec: Rec,
  context: ReadContext,
  followers: readonly Rec[],
): Entity | null | undefined {
  try {
    return buildEntity(rec, context, followers)
  } catch (error) {
    context.fail(rec.type, error)
    return undefined
  }
}

/**
 * The entity of one record; null when its type is known but its data can't make an entity, undefined
 * when the type can't be shown. `verts` are the VERTEX records of a POLYLINE.
 */
function buildEntity(
  rec: Rec,
  context: ReadContext,
  verts: readonly Rec[] = NO_RECORDS,
): Entity | null | undefined {
  const isAttribute = rec.type === 'ATTRIB' || rec.type === 'ATTDEF'
  const o = common(isAttribute ? textPart(rec) : rec, context)
  const entity = dispatch(rec, o, context, verts)
  if (!entity) return entity
  if (rec.int(60) === 1) entity.invisible = true
  if (isFill(entity)) entity.color = fillColor(entity.color)
  if (entity.type === 'PROXY') return entity
  if (o.alpha !== undefined) entity.alpha = o.alpha
  const xdata = readXData(rec)
  if (xdata) entity.xdata = xdata
  // A text in several lines is brought into the plan where it is built.
  if (!OCS_ELEVATION.has(rec.type) || entity.type === 'MTEXT') return entity
  // Its picture is made in the plan.
  if (entity.type === 'DIMENSION' && context.withoutPicture.has(entity)) return entity
  if (rec.type === 'POLYLINE' && rec.int(70) & POLYLINE_3D) return entity
  return ocsToPlan(rec, entity, context)
}

function dispatch(
  rec: Rec,
  o: CommonProperties,
  context: ReadContext,
  verts: readonly Rec[],
): Entity | null | undefined {
  switch (rec.type) {
    case 'LINE':
      return buildLine(rec, o)
    case 'LWPOLYLINE':
      return buildLwpolyline(rec, o)
    case 'ARC':
      return buildArc(rec, o)
    case 'CIRCLE':
      return buildCircle(rec, o)
    case 'TEXT':
      return buildText(rec, o)
    case 'INSERT':
      return buildInsert(rec, o, context)
    case 'MTEXT':
      return buildMText(rec, o, context)
    case 'POINT':
      return buildPoint(rec, o)
    case 'HATCH':
      return buildHatch(rec, o)
    case 'POLYLINE':
      return buildPolyline(rec, verts, o)
    case 'SPLINE':
      return buildSpline(rec, o)
    case 'ELLIPSE':
      return buildEllipse(rec, o)
    case 'SOLID':
    case 'TRACE':
      return buildSolid(rec, o)
    case '3DFACE':
      return buildFace(rec, o)
    case 'ATTDEF':
    case 'ATTRIB':
      return buildAttribute(
        ownPart(rec),
        buildAttributeLines(rec, o, context) ?? buildText(textPart(rec), o),
      )
    case 'DIMENSION':
    case 'ARC_DIMENSION':
    case 'LARGE_RADIAL_DIMENSION':
      return readDimension(rec, o, context)
    case 'LEADER':
      return buildLeader(rec, o, context)
    case 'MLEADER':
    case 'MULTILEADER':
      return buildMleader(rec, o, context)
    case 'XLINE':
    case 'RAY':
      return buildXline(rec, o)
    case 'ACAD_TABLE':
      return tableFromPicture(rec, o, context) ?? buildTable(rec, o, context)
    case 'IMAGE':
      return buildImage(rec, o, context)
    case 'WIPEOUT':
      return buildWipeout(rec, o)
    case 'MLINE':
      return buildMline(rec, o)
    case 'OLE2FRAME':
      return buildOleFrame(rec, o)
    default:
      return proxyEntity(rec, o, context)
  }
}
