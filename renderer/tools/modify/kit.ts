/** What the modify commands share: applying what an engine worked out, previewing it, asking for values. */
import { applyEditSet, type EditSet } from '../../../src/core/edit/editCommands.ts'
import { codeOf } from '../../../src/core/model/errors.ts'
import type { AppHost } from '../../app/host.ts'
import { el, modal } from '../../dialogs/kit.ts'
import type { Viewport } from '../../viewport/viewport.ts'
import { num } from '../basic.ts'
import { previewOutline, previewStroke, strokePoints } from '../tool.ts'

/** Previews show no more entities than this. */
const PREVIEW_ENTITIES = 400

/** Applies what `compute` answers as one step; null when it refused, which the user is told. */
export function applyOrRefuse<Set extends EditSet>(
  h: AppHost,
  label: string,
  compute: () => Set,
): Set | null {
  let set: Set
  try {
    set = compute()
  } catch (error) {
    if (!codeOf(error)) throw error
    h.toast(`${label}: ${(error as Error).message}`)
    return null
  }
  applyEditSet(h.session, label, set)
  return set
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
  previewStroke(ctx, vp)
  for (const entity of [...set.change, ...set.add].slice(0, PREVIEW_ENTITIES)) {
    for (const points of quiet(() => previewOutline(vp, entity)) ?? [])
      strokePoints(ctx, vp, points)
  }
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

/** Asks for values, telling `onChange` of each valid state; null when cancelled or not valid. */
export async function paramsDialog(
  title: string,
  fields: readonly ParamField[],
  onChange: (values: ParamValues) => void = () => {},
): Promise<ParamValues | null> {
  const rows = fields.map(([key, label, value, kind]) => {
    const input =
      kind === 'bool'
        ? el('input', { type: 'checkbox', checked: value === true })
        : el('input', { type: 'text', size: 8, value: value ?? '' })
    return { key, label, kind, input }
  })
  const read = (): ParamValues | null => {
    const values: ParamValues = {}
    for (const { key, kind, input } of rows) {
      values[key] = kind === 'bool' ? input.checked : num(input.value)
      if (kind === 'num' && values[key] === null) return null
    }
    return values
  }
  const tell = () => {
    const values = read()
    if (values) onChange(values)
  }
  const pressOk = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    form.closest('dialog')?.querySelector<HTMLElement>('.buttons .primary')?.click()
  }
  const form = el(
    'div',
    { class: 'form', oninput: tell, onkeydown: pressOk },
    rows.map(({ label, input }) => el('label', null, label, input)),
  )
  const answer = modal(title, form, [
    { label: 'OK', value: true, primary: true },
    { label: 'Cancel', value: null },
  ])
  tell()
  return (await answer) ? read() : null
}
