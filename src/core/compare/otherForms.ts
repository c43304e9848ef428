/**
 * Some converters keep less of an object than others: of a spline only the points that it passes through, of a
 * table only its picture. Such a plain form and a full one compare by what both say. Two splines through the same
 * points are the same, whatever controls each program made of them, and so are filled corners in any order that
 * gives their outline.
 */
import { DEG } from '../geometry/matrix.ts'
import { makePolyline, makeText } from '../model/entities.ts'
import type { Document, Entity, Point, SolidEntity, SplineEntity } from '../model/types.ts'
import { mtextPlain } from '../text/mtext.ts'
import { type Feature, feature, type within } from './features.ts'
import type { Piece } from './pieces.ts'

export interface OtherForm {
  /** Where the object stands in the lists of its drawing. */
  at: number
  form: Feature
  /** For what stands in a table: where in its row it starts, or may start. */
  span: Span
}

type Span = readonly [from: number, to: number]

const ANYWHERE: Span = [-Infinity, Infinity]

export const mayMeet = (a: OtherForm, b: OtherForm, tol: number): boolean =>
  a.span[0] <= b.span[1] + tol && b.span[0] <= a.span[1] + tol

interface OtherForms {
  plain: OtherForm[]
  full: OtherForm[]
  passing: OtherForm[]
  outlines: OtherForm[]
}

/** What has no twin yet and may be stored otherwise in the other file. */
export function otherForms(
  doc: Document,
  pieces: readonly Piece[],
  features: readonly Feature[],
): OtherForms {
  const forms: OtherForms = { plain: [], full: [], passing: [], outlines: [] }
  for (const [at, { hid, isTaken }] of features.entries()) {
    if (isTaken) continue
    const piece = pieces[at]
    if (piece.e.type === 'SOLID') {
      forms.outlines.push({ at, span: ANYWHERE, form: outlineOf(piece.e, doc, hid) })
      continue
    }
    if (piece.e.type === 'SPLINE' && piece.e.ctrl.length && piece.e.fit.length > 1) {
      forms.passing.push({ at, span: ANYWHERE, form: feature(uncontrolled(piece.e), doc, hid) })
    }
    const form = formOf(piece)
    if (!form) continue
    const { e, isPlain, span = ANYWHERE } = form
    forms[isPlain ? 'plain' : 'full'].push({ at, span, form: feature(e, doc, hid) })
  }
  return forms
}

/** The corners and, between them, the middles of the sides, from a place that doesn't depend on their order. */
function outlineOf({ pts: corners, type: _, ...head }: SolidEntity, doc: Document, hid: boolean) {
  const [a, b, c, d = c] = corners
  const outline = feature({ ...makePolyline([a, b, d, c], true), ...head }, doc, hid)
  outline.ax = Math.min(a.x, b.x, c.x, d.x)
  outline.ay = Math.min(a.y, b.y, c.y, d.y)
  return outline
}

/** Whether each point of one outline is one of the other, too. A triangle may have any of its corners twice. */
export const sameOutline: typeof within = (f, g, tol) =>
  isCovered(f.pts, g.pts, tol) && isCovered(g.pts, f.pts, tol)

function isCovered(pts: readonly number[], by: readonly number[], tol: number): boolean {
  const isAt = (i: number, j: number) =>
    Math.abs(pts[i] - by[j]) <= tol && Math.abs(pts[i + 1] - by[j + 1]) <= tol
  for (let i = 0; i < pts.length; i += 2) {
    let j = 0
    while (j < by.length && !isAt(i, j)) j += 2
    if (j >= by.length) return false
  }
  return true
}

function formOf({ e, isInTable }: Piece): { e: Entity; isPlain: boolean; span?: Span } | null {
  switch (e.type) {
    case 'SPLINE': {
      if (e.fit.length < 2) return null
      const { startTan: _, endTan: __, ...own } = e
      return { e: uncontrolled(own), isPlain: !e.ctrl.length }
    }
    case 'TEXT': {
      if (!isInTable) return null
      const start = alongRow(e)
      return { e: textInRow(e, e.text, 0), isPlain: true, span: [start, start] }
    }
    case 'MTEXT': {
      if (!isInTable) return null
      const row = Math.floor((e.attach - 1) / 3)
      const start = alongRow(e) - (((e.attach - 1) % 3) / 2) * e.width
      const span: Span = e.width > 0 ? [start, start + e.width] : ANYWHERE
      return { e: textInRow(e, mtextPlain(e.text), (1 - row / 2) * e.height), isPlain: false, span }
    }
    default:
      return null
  }
}

/** The spline by the points that it passes through. */
const uncontrolled = (e: SplineEntity): SplineEntity => ({
  ...e,
  degree: 3,
  ctrl: [],
  knots: [],
  weights: null,
})

const alongRow = ({ p, rot }: { p: Point; rot: number }): number =>
  p.x * Math.cos(rot * DEG) + p.y * Math.sin(rot * DEG)

/** The text with its baseline so far below its place. Where it starts in its cell depends on the font. */
function textInRow(
  e: { p: Point; height: number; rot: number; layer: string; color: Entity['color'] },
  text: string,
  below: number,
): Entity {
  const { p, height, rot, layer, color } = e
  const row = p.y * Math.cos(rot * DEG) - p.x * Math.sin(rot * DEG) - below
  return makeText({ x: 0, y: row }, height, text, { layer, color, linetype: 'CONTINUOUS', rot })
}
