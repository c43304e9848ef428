/** Entities as DXF records, with what they bring along: attributes, extended data, the parts of a multileader. */
import { STRAIGHT_BULGE } from '../../geometry/matrix.ts'
import { viewportTags } from '../../layouts/viewports.ts'
import { dimOverridesXData } from '../../model/dimensionStyles.ts'
import { nameKey } from '../../model/names.ts'
import type {
  DimensionOverrides,
  Entity,
  EntityType,
  FaceEntity,
  InsertEntity,
  LeaderEntity,
  MLeaderEntity,
  OleFrameEntity,
  Pair,
  PolylineEntity,
  SolidEntity,
  Vertex,
  ViewportEntity,
} from '../../model/types.ts'
import { mleaderTags } from '../../objects/mleader.ts'
import { oleDataWithCorners } from '../../objects/oleFrame.ts'
import { mleaderAsGeometry } from '../../scene/mleaderFrame.ts'
import { literalU } from '../escapes.ts'
import { changesOf, isMLeaderGeometry, staysDimension } from './changes.ts'
import { hatchBody, longerAxisFirst, splineBody } from './curveRecords.ts'
import { head } from './entityHead.ts'
import {
  dimensionRecord,
  imageRecord,
  mlineRecord,
  proxyRecord,
  wipeoutRecord,
} from './objectRecords.ts'
import { Out, STYLE_MARK } from './output.ts'
import { attributeLinesBody, mtextBody, textBody, textRecordType } from './textRecords.ts'
import { unwritable } from './unwritable.ts'
import { hex, type Writing } from './writing.ts'

/** Whether the extended data of a type is written. */
export const KEEPS_XDATA: Readonly<Record<EntityType, boolean>> = {
  LINE: true,
  CIRCLE: true,
  ARC: true,
  ELLIPSE: true,
  LWPOLYLINE: true,
  SPLINE: true,
  TEXT: true,
  MTEXT: true,
  POINT: true,
  LEADER: true,
  HATCH: true,
  XLINE: false,
  RAY: false,
  SOLID: false,
  '3DFACE': false,
  INSERT: false,
  DIMENSION: false,
  MLEADER: false,
  MLINE: false,
  IMAGE: false,
  WIPEOUT: false,
  OLE2FRAME: false,
  VIEWPORT: false,
  PROXY: false,
}

const FULL_TURN = 2 * Math.PI

/** Writes an entity into the block record `owner`; false when it is left out, and counted as such. */
export function writeEntity(writing: Writing, o: Out, entity: Entity, owner: string): boolean {
  // Asked before anything is written, so an entity that is left out leaves no half record and uses
  // up no handle here.
  const key = unwritable(entity, writing.doc, writing.options)
  if (key !== null) {
    writing.skip(key)
    return false
  }
  changesOf(entity, writing, writing.changes.add)
  writeRecord(writing, o, entity, owner)
  // Extended data belongs to the record written last, so it has to follow writeRecord directly.
  // After an INSERT with attributes that last record is the SEQEND, not the INSERT.
  if (entity.xdata && KEEPS_XDATA[entity.type]) {
    for (const [application, pairs] of Object.entries(entity.xdata)) {
      const kept = pairs.map(([code, value]): Pair => [code, literalU(value)])
      writeExtendedData(writing, o, application, kept)
    }
  }
  // A dimension that goes out as a reference to its block has no dimension variables left to
  // override.
  const keepsVariables =
    entity.type === 'LEADER' ||
    (entity.type === 'DIMENSION' && staysDimension(entity, writing.options))
  if (keepsVariables && entity.dimOverrides) writeOverrides(writing, o, entity.dimOverrides)
  return true
}

function writeExtendedData(
  writing: Writing,
  o: Out,
  application: string,
  pairs: readonly Pair[],
): void {
  // An application name used under 1001 has to be registered in the file's APPID table, so each
  // one used is gathered here.
  writing.applications.add(application)
  o.p(1001, application)
  o.pairs(pairs)
}

function writeOverrides(writing: Writing, o: Out, overrides: DimensionOverrides): void {
  // The callback turns names into references: a text style becomes STYLE_MARK with its key, or
  // null if this file has no such style; the other variables name blocks and get a block's handle.
  const pairs = dimOverridesXData(overrides, (variable, name) => {
    if (variable !== 'DIMTXSTY') return writing.blockHandle(name)
    const key = nameKey(name)
    return writing.textStyles.has(key) ? STYLE_MARK + key : null
  })
  // Without pairs, no ACAD heading is written, as it would stand there with nothing under it.
  if (pairs.length) writeExtendedData(writing, o, 'ACAD', pairs)
}

/**
 * The head must come before the body, since it holds the record's type, handle and owner. Where a
 * case doesn't call head itself, the function it hands over to sees to the whole record; a
 * multileader saved as geometry gets no record of its own, only its parts.
 */
function writeRecord(writing: Writing, o: Out, e: Entity, owner: string): void {
  switch (e.type) {
    case 'LINE':
      head(writing, o, e, 'LINE', owner)
      o.ready('100\r\nAcDbLine\r\n')
      o.pt(10, e.p1.x, e.p1.y)
      o.pt(11, e.p2.x, e.p2.y)
      break
    case 'XLINE':
    case 'RAY':
      head(writing, o, e, e.type, owner)
      o.p(100, e.type === 'XLINE' ? 'AcDbXline' : 'AcDbRay')
      o.pt(10, e.p.x, e.p.y)
      o.pt(11, e.dir.x, e.dir.y)
      break
    case 'CIRCLE':
    case 'ARC':
      head(writing, o, e, e.type, owner)
      o.ready('100\r\nAcDbCircle\r\n')
      o.pt(10, e.c.x, e.c.y)
      o.p(40, e.r)
      // An arc is a circle's groups followed by a subclass with its two angles, so a circle ends
      // here.
      if (e.type === 'CIRCLE') break
      o.ready('100\r\nAcDbArc\r\n')
      o.p(50, e.a0)
      o.p(51, e.a1)
      break
    case 'ELLIPSE': {
      head(writing, o, e, 'ELLIPSE', owner)
      const { major, ratio, a0, a1 } = longerAxisFirst(e)
      // A full ellipse is always written from 0 to 2π, wherever it started: longerAxisFirst turns
      // 0 to 2π into 3π/2 to 7π/2 when it swaps the axes. The margin allows for rounding in the
      // difference.
      const isFull = Math.abs(a1 - a0) >= FULL_TURN - 1e-9
      o.ready('100\r\nAcDbEllipse\r\n')
      o.pt(10, e.c.x, e.c.y)
      o.pt(11, major.x, major.y)
      o.ready('210\r\n0\r\n220\r\n0\r\n230\r\n1\r\n')
      o.p(40, ratio)
      o.p(41, isFull ? 0 : a0)
      o.p(42, isFull ? FULL_TURN : a1)
      break
    }
    case 'LWPOLYLINE':
      head(writing, o, e, 'LWPOLYLINE', owner)
      polylineBody(writing, o, e)
      break
    case 'SPLINE':
      head(writing, o, e, 'SPLINE', owner)
      splineBody(o, e)
      break
    case 'TEXT':
      head(writing, o, e, textRecordType(e), owner)
      textBody(writing, o, e)
      break
    case 'MTEXT':
      head(writing, o, e, textRecordType(e), owner)
      if (e.attdef || e.attrib) attributeLinesBody(writing, o, e)
      else mtextBody(writing, o, e)
      break
    case 'POINT':
      head(writing, o, e, 'POINT', owner)
      o.ready('100\r\nAcDbPoint\r\n')
      o.pt(10, e.p.x, e.p.y)
      break
    case 'SOLID':
    case '3DFACE':
      head(writing, o, e, e.type, owner)
      cornersBody(o, e)
      break
    case 'INSERT':
      insertRecord(writing, o, e, owner)
      break
    case 'HATCH': {
      // The tie has to be fetched before head, which deletes the entity from `tied`; afterwards
      // the hatch would lose its link to the objects it follows.
      const tie = writing.tied.get(e)?.groups
      head(writing, o, e, 'HATCH', owner)
      // Such a parameter is what a DWG holds, and dxf2dwg takes what it finds.
      hatchBody(o, e, tie, writing.options.forDxf2dwg ? (parameter) => parameter : undefined)
      break
    }
    case 'DIMENSION':
      dimensionRecord(writing, o, e, owner)
      break
    case 'LEADER': {
      // Fetched before head for the same reason as with a hatch: head removes the entry.
      const tie = writing.tied.get(e)?.groups
      head(writing, o, e, 'LEADER', owner)
      leaderBody(writing, o, e, tie)
      break
    }
    case 'MLEADER':
      mleaderRecord(writing, o, e, owner)
      break
    case 'MLINE':
      mlineRecord(writing, o, e, owner)
      break
    case 'IMAGE':
      imageRecord(writing, o, e, owner)
      break
    case 'WIPEOUT':
      wipeoutRecord(writing, o, e, owner)
      break
    case 'OLE2FRAME':
      head(writing, o, e, 'OLE2FRAME', owner)
      oleFrameBody(o, e)
      break
    case 'VIEWPORT':
      viewportRecord(writing, o, e, owner)
      break
    case 'PROXY':
      proxyRecord(writing, o, e, owner)
      break
    default:
      // Fails to compile when an entity type is added without a case above.
      e satisfies never
  }
}

function polylineBody(writing: Writing, o: Out, e: PolylineEntity): void {
  const { vertices, closed, runningPattern, width = 0 } = e
  // Decided once for the whole polyline, so that either all vertices carry widths or none do.
  const withWidths = isTapered(e)
  o.ready('100\r\nAcDbPolyline\r\n')
  o.p(90, vertices.length)
  // 1 is closed, and 128 runs the linetype pattern on across the vertices; both together give 129.
  o.p(70, (closed ? 1 : 0) + (runningPattern ? 128 : 0))
  // Readers take a constant width alone, so widths by segment stand without one.
  if (width > 0 && !withWidths) o.p(43, width)
  // EntityWriter.list prepares the vertices of very long polylines beforehand. One that reaches
  // writeEntity by another way, such as a part of a multileader, has nothing prepared and is
  // written here in one go.
  const ahead = writing.verticesAhead.get(e)
  if (ahead) o.append(ahead)
  else writeVertices(o, e, vertices, withWidths)
}

const isTapered = ({ vertices }: PolylineEntity): boolean =>
  vertices.some(({ sw, ew }) => sw !== undefined || ew !== undefined)

function writeVertices(
  o: Out,
  { width = 0 }: PolylineEntity,
  vertices: readonly Vertex[],
  withWidths: boolean,
): void {
  // A vertex that lacks one of its widths takes the polyline's: with width 2, a vertex with only
  // sw = 5 goes from 5 to 2.
  for (const { x, y, bulge, sw = width, ew = width } of vertices) {
    o.pt(10, x, y, 0, false)
    if (withWidths) {
      o.p(40, sw)
      o.p(41, ew)
    }
    // Left out for a straight segment, as readers take a missing bulge for 0.
    if (Math.abs(bulge) > STRAIGHT_BULGE) o.p(42, bulge)
  }
}

const VERTICES_PER_STEP = 1 << 12

/**
 * A polyline of exactly 4096 vertices still goes in one piece; from 4097 on it is prepared in
 * steps.
 */
export const isVeryLong = (e: Entity): e is PolylineEntity =>
  e.type === 'LWPOLYLINE' && e.vertices.length > VERTICES_PER_STEP

/** Writes the vertices of a very long polyline before its record, with pauses. */
export function* verticesAheadSteps(
  writing: Writing,
  e: PolylineEntity,
): Generator<undefined, void, void> {
  // An output of its own, because the record's head isn't written yet and these lines must come
  // after it.
  const o = new Out()
  // Judged by all vertices, not by each slice: a slice without widths in a tapered polyline must
  // write them too.
  const withWidths = isTapered(e)
  // 10,000 vertices go in slices of 4096, 4096 and 1808, with a pause after each.
  for (let from = 0; from < e.vertices.length; from += VERTICES_PER_STEP) {
    writeVertices(o, e, e.vertices.slice(from, from + VERTICES_PER_STEP), withWidths)
    yield
  }
  // Stored only when complete. polylineBody finds it by the entity object itself, so the same
  // object has to be passed to writeEntity.
  writing.verticesAhead.set(e, o)
}

function cornersBody(o: Out, e: SolidEntity | FaceEntity): void {
  o.p(100, e.type === 'SOLID' ? 'AcDbTrace' : 'AcDbFace')
  for (let i = 0; i < 4; i++) {
    // A shape with three corners repeats the third as its fourth, since the record has four, under
    // codes 10 to 13.
    const { x, y } = e.pts[i] ?? e.pts[2]
    o.pt(10 + i, x, y)
  }
  if (e.type === '3DFACE' && e.inv) o.p(70, e.inv)
}

const TEXT = 340
/** How a leader meets its text, when it has none. */
const WITHOUT_TEXT: readonly Pair[] = [
  [73, 3],
  [74, 1],
  ...[75, 40, 41].map((code): Pair => [code, 0]),
  [211, 1],
  ...[221, 231, 212, 222, 232, 213, 223, 233].map((code): Pair => [code, 0]),
]

/** `tie` tells of a text that the leader follows. */
function leaderBody(
  writing: Writing,
  o: Out,
  { pts, arrow, curved, style }: LeaderEntity,
  tie: readonly Pair[] = [],
): void {
  // Pairs of the tie replace the defaults of the same code but keep their place in the Map, so the
  // order of the groups stays fixed. A tie with 73 = 0 overrides the 3 and is still written first.
  // Of a code that comes twice, the last value stays.
  const ending = new Map([...WITHOUT_TEXT, ...tie])
  const text = ending.get(TEXT)
  o.ready('100\r\nAcDbLeader\r\n')
  if (style) writing.namedDimStyles.add(style)
  o.p(3, style || 'Standard')
  o.p(71, arrow === false ? 0 : 1)
  o.p(72, curved ? 1 : 0)
  // The groups are split by code: those below 100 go before the points, those above 210 after the
  // normal. The text's handle is written on its own in between, so the last loop skips it.
  for (const [code, value] of ending) if (code < 100) o.p(code, value)
  o.p(76, pts.length)
  for (const { x, y } of pts) o.pt(10, x, y)
  o.p(77, 256)
  if (text !== undefined) o.p(TEXT, text)
  o.pt(210, 0, 0, 1)
  for (const [code, value] of ending) if (code > 210 && code !== TEXT) o.p(code, value)
}

function oleFrameBody(o: Out, frame: OleFrameEntity): void {
  const { p1, p2, version = 2, desc = 'OLE', kind = 2, tile = 0, data = [] } = frame
  // The corners are also held inside the data, so they are brought in line with p1 and p2 first;
  // the size below has to be that of the result.
  const chunks = oleDataWithCorners(data, p1, p2)
  o.p(100, 'AcDbOle2Frame')
  o.p(70, version)
  o.p(3, desc)
  o.pt(10, p1.x, p1.y)
  o.pt(11, p2.x, p2.y)
  o.p(71, kind)
  o.p(72, tile)
  // The size is in bytes while the chunks are hex text with two digits to a byte: a chunk of 254
  // characters counts as 127.
  o.p(
    90,
    chunks.reduce((bytes, chunk) => bytes + (chunk.length >> 1), 0),
  )
  for (const chunk of chunks) o.p(310, chunk)
  // This closing text marks the end of the OLE data.
  o.p(1, 'OLE')
}

function viewportRecord(writing: Writing, o: Out, viewport: ViewportEntity, owner: string): void {
  head(writing, o, viewport, 'VIEWPORT', owner)
  // The boundary's handle is known only once its own record is written, which is why paperOrder
  // puts it ahead of the viewport. If it was left out as unwritable, its entry is still null and
  // the viewport is written without a clip boundary.
  const boundary = writing.clipBoundaries.get(viewport)
  const handle = boundary && writing.namedEntities.get(boundary)
  const layerHandle = (name: string) => {
    const layer = writing.layerHandles.get(writing.layerName(name))
    return layer === undefined ? null : hex(layer)
  }
  // The number goes into a copy, so the drawing's own viewport keeps the vpId it had.
  const numbered = { ...viewport, vpId: viewportNumber(writing, viewport) }
  const tags = viewportTags(numbered, layerHandle, handle ? hex(handle) : null)
  const { forDxf2dwg } = writing.options
  o.pairs(forDxf2dwg ? tags.map(([code, value]) => [code === 331 ? 341 : code, value]) : tags)
}

/** Its own, unless another one of the sheet has that: copies do, and what came from a DWG often has none. */
function viewportNumber({ viewportNumbers }: Writing, { vpId, paper }: ViewportEntity): number {
  // 1 is kept for the sheet's view of the paper, so the others start at 2. When 2 and 3 are taken,
  // a copy that also has 3 gets 4. EntityWriter.sheets clears the set before each sheet, so
  // numbers are unique within a sheet only.
  if (paper) return 1
  let number = vpId
  if (number < 2 || viewportNumbers.has(number)) {
    number = 2
    while (viewportNumbers.has(number)) number++
  }
  viewportNumbers.add(number)
  return number
}

function insertRecord(writing: Writing, o: Out, insert: InsertEntity, owner: string): void {
  const { p, sx = 1, sy = 1, rot, cols = 1, rows = 1, attribs = [], clip } = insert
  // Drawn before the head, because the head already names the dictionary. A clip with fewer than
  // two points gets none.
  const dictionary = clip && clip.pts.length >= 2 ? writing.handle() : null
  const handle = head(writing, o, insert, 'INSERT', owner, dictionary)
  // The dictionary is only named in this record; its handle is noted with the insert's, so that
  // its content can be written under the same number.
  if (dictionary !== null) writing.clippedInserts.push({ handle, dictionary, insert })
  o.ready('100\r\nAcDbBlockReference\r\n')
  if (attribs.length) o.p(66, 1)
  o.p(2, writing.blockName(insert.block))
  o.pt(10, p.x, p.y)
  if (sx !== 1) o.p(41, sx)
  if (sy !== 1) o.p(42, sy)
  // The scale in z is written as 1 as soon as either of the others differs from 1.
  if (sx !== 1 || sy !== 1) o.p(43, 1)
  if (rot) o.p(50, rot)
  // One direction that repeats is enough to write both counts and both spacings, with 0 for a
  // spacing that isn't given.
  if (cols > 1 || rows > 1) {
    o.p(70, cols)
    o.p(71, rows)
    o.p(44, insert.colSp ?? 0)
    o.p(45, insert.rowSp ?? 0)
  }
  if (!attribs.length) return
  // Attributes are owned by the insert, not by the block that holds it. They pass through
  // writeEntity like other entities, so they can be left out and their changes are told, but list
  // counts only the insert.
  for (const attribute of attribs) writeEntity(writing, o, attribute, hex(handle))
  // Ends the run that group 66 announced, so it is written even when every attribute was left out.
  o.ready(`0\r\nSEQEND\r\n5\r\n${hex(writing.handle())}\r\n330\r\n${hex(handle)}\r\n`)
  o.p(100, 'AcDbEntity')
  o.p(8, insert.layer || '0')
}

function mleaderRecord(writing: Writing, o: Out, mleader: MLeaderEntity, owner: string): void {
  if (isMLeaderGeometry(writing.options)) {
    // The parts take the multileader's place under the same owner. Each goes through writeEntity,
    // with its own checks and handle, while list counts the multileader as one entity.
    for (const part of mleaderAsGeometry(mleader, writing.doc)) writeEntity(writing, o, part, owner)
    return
  }
  head(writing, o, mleader, 'MULTILEADER', owner)
  // Notes that the file holds a multileader, whose record refers to the style under
  // `mleaderStyle`.
  writing.hasMleaders = true
  const style = writing.textStyleKey(mleader.textStyle)
  // The text style goes by STYLE_MARK and its key, as in writeOverrides, while the multileader
  // style has its handle already.
  const handles = { style: hex(writing.mleaderStyle), textStyle: STYLE_MARK + style }
  o.pairs(mleaderTags(mleader, handles, (text) => text))
}
