/** What the modify commands share: applying what an engine worked out, previewing it, asking for values. */
import { applyEditSet, type EditSet } from '../../../src/core/edit/editCommands.ts'
import { refusalInWords } from '../../../src/core/edit/refusals.ts'
import { boxOrNull } from '../../../src/core/geometry/bounds.ts'
import { insertMatrix } from '../../../src/core/geometry/insertMatrix.ts'
import { apply, compose, invert } from '../../../src/core/geometry/matrix.ts'
import { codeOf } from '../../../src/core/model/errors.ts'
import type { Entity, Point } from '../../../src/core/model/types.ts'
import { entityLookup } from '../../../src/core/scene/scene.ts'
import type { AppHost } from '../../app/host.ts'
import { el, modal, num, numberField, orCancel, toast } from '../../dialogs/kit.ts'
import type { Viewport } from '../../viewport/viewport.ts'
import { GHOST_POINTS, piecesOf, ringOf } from '../ghost.ts'
import { lookOf } from '../grips.ts'
import { previewOutline, previewStroke, tracePoints } from '../tool.ts'

/** Previews show no more entities than this. */
export const PREVIEW_ENTITIES = 400

/** What `compute` answers; null when it refused, which the user is told. */
export function orRefuse<Result>(h: AppHost, prefix: string, compute: () => Result): Result | null {
  try {
    return compute()
  } catch (error) {
    if (!codeOf(error)) throw error
    h.toast(`${prefix}: ${refusalInWords(error)}`)
    return null
  }
}

/** Applies what `compute` answers as one step; null when it refused. */
export function applyOrRefuse<Set extends EditSet>(
  h: AppHost,
  label: string,
  compute: () => Set,
  prefix = label,
): Set | null {
  return orRefuse(h, prefix, () => {
    const set = compute()
    applyEditSet(h.session, label, set)
    return set
  })
}

/** Says what was joined, and how many of the objects chosen for it are still there by themselves. */
export function tellJoined(h: AppHost, joined: string, left: number): void {
  if (left) h.toast(`${joined}; ${left} left over`)
  else h.toast(joined, 2000)
}

/** For previews: whatever goes wrong there shows nothing. */
export function quiet<Result>(compute: () => Result): Result | null {
  try {
    return compute()
  } catch {
    return null
  }
}

/** Paints in dashes what an edit set would change and add. */
export function drawSet(vp: Viewport, ctx: CanvasRenderingContext2D, set: EditSet | null): void {
  if (!set) return
  const count = Math.min(PREVIEW_ENTITIES, set.change.length + set.add.length)
  let budget = GHOST_POINTS
  previewStroke(ctx, vp)
  ctx.beginPath()
  let seen = 0
  for (const [entity, source] of shownOf(vp, set)) {
    if (seen++ >= count || budget < 0) break
    const outline = quiet(() => outlineOf(vp, entity, source, GHOST_POINTS / count))
    for (const points of outline ?? []) {
      tracePoints(ctx, vp, points)
      budget -= points.length
    }
  }
  ctx.stroke()
}

/** Each entity with the one in the drawing that it comes from. */
function* shownOf(vp: Viewport, set: EditSet): Generator<[Entity, Entity | null]> {
  const inDrawing = entityLookup(vp.entities)
  for (const entity of set.change) yield [entity, inDrawing(entity.id)]
  if (!set.copies) for (const entity of set.add) yield [entity, null]
  for (const item of set.copies ?? []) for (const [source, copy] of item) yield [copy, source]
}

/** Text, and a block with more than `most` lines, show as a frame. */
function outlineOf(vp: Viewport, e: Entity, source: Entity | null, most: number): Point[][] {
  if (e.type === 'INSERT' && source?.type === 'INSERT' && piecesOf(vp, e) > most) {
    const box = vp.index.bboxOf(source)
    const moved = compose(insertMatrix(e), invert(insertMatrix(source)))
    return box ? [ringOf(box).map((corner) => apply(moved, corner))] : []
  }
  if (e.type === 'TEXT' || e.type === 'MTEXT') {
    const box = boxOrNull(e, vp.doc)
    return box ? [ringOf(box)] : []
  }
  return lookOf(e, vp.doc).flatMap((part) => previewOutline(vp, part))
}

/** `num` must be given, `opt` may be left blank. */
type FieldKind = 'num' | 'opt' | 'bool'
export type ParamField = readonly [
  key: string,
  label: string,
  value: number | boolean | null,
  kind: FieldKind,
]
export type ParamValues = Record<string, number | boolean | null>

/** Asks for values until they are valid, telling `onChange` of each valid state; null when cancelled. */
export async function paramsDialog(
  title: string,
  fields: readonly ParamField[],
  onChange: (values: ParamValues) => void = () => {},
): Promise<ParamValues | null> {
  const rows = fields.map(([key, label, value, kind]) => {
    const input =
      kind === 'bool'
        ? el('input', { type: 'checkbox', checked: value === true })
        : numberField({ size: 8, value: value ?? '' })
    return { key, label, kind, input }
  })
  const read = (): ParamValues | null => {
    const values: ParamValues = {}
    for (const { key, kind, input } of rows) {
      if (isUnusable(kind, input)) return null
      values[key] = kind === 'bool' ? input.checked : num(input.value)
    }
    return values
  }
  const tell = () => {
    const values = read()
    if (values) onChange(values)
  }
  const form = el(
    'div',
    { class: 'form', oninput: tell },
    rows.map(({ label, input }) => el('label', null, label, input)),
  )
  for (;;) {
    const answer = modal(title, form, orCancel('OK'))
    tell()
    if (!(await answer)) return null
    const values = read()
    if (values) return values
    const unusable = rows.find(({ kind, input }) => isUnusable(kind, input))
    toast(`${unusable?.label}: enter a number.`)
  }
}

function isUnusable(kind: FieldKind, { value }: HTMLInputElement): boolean {
  return kind !== 'bool' && num(value) === null && (kind === 'num' || value.trim() !== '')
}
