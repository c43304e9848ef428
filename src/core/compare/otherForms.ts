/**
 * Some converters keep less of an object than others: of a spline only the points that it passes through, of a
 * table only its picture. Such a plain form and a full one compare by what both say.
 */
import { DEG } from '../geometry/matrix.ts'
import { makeText } from '../model/entities.ts'
import type { Document, Entity, Point } from '../model/types.ts'
import { mtextPlain } from '../text/mtext.ts'
import { type Feature, feature } from './features.ts'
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
}

/** What has no twin yet and may be stored otherwise in the other file. */
export function otherForms(
  doc: Document,
  pieces: readonly Piece[],
  features: readonly Feature[],
): OtherForms {
  const forms: OtherForms = { plain: [], full: [] }
  for (const [at, { hid, isTaken }] of features.entries()) {
    const form = isTaken ? null : formOf(pieces[at])
    if (!form) continue
    const { e, isPlain, span = ANYWHERE } = form
    forms[isPlain ? 'plain' : 'full'].push({ at, span, form: feature(e, doc, hid) })
  }
  return forms
}

function formOf({ e, isInTable }: Piece): { e: Entity; isPlain: boolean; span?: Span } | null {
  switch (e.type) {
    case 'SPLINE': {
      if (e.fit.length < 2) return null
      const { startTan: _, endTan: __, ...own } = e
      const passing = { ...own, degree: 3, ctrl: [], knots: [], weights: null }
      return { e: passing, isPlain: !e.ctrl.length }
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
