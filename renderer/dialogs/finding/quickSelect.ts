/** Selecting what lies in the space shown: all of it, or by what it is like with QSELECT and SELECTSIMILAR. */
import {
  type Operator,
  operatorsFor,
  type Property,
  propsFor,
  type QuickSelectQuery,
  quickSelect,
  selectSimilar,
  typesPresent,
  valueChoices,
} from '../../../src/core/edit/quickSelect.ts'
import { isPaperViewport } from '../../../src/core/layouts/viewports.ts'
import type { Document, Entity } from '../../../src/core/model/types.ts'
import { entitiesLeft } from '../../../src/core/scene/scene.ts'
import { isIdle } from '../../app/commands/commandLine.ts'
import type { AppHost } from '../../app/host.ts'
import { el, labelled, modal, orCancel, toastAfter } from '../kit.ts'

const OPS: Readonly<Record<Operator, string>> = {
  '=': '= Equals',
  '<>': '<> Not equal',
  '>': '> Greater than',
  '<': '< Less than',
  '*': '* Wildcard match',
}

const COLOR_NOTE =
  'Colour compares the stored value: ByLayer is a value of its own (an object that is ByLayer on a red layer is not "Red").'

/** Answers the ids of the new selection; null when cancelled. */
export async function qselectDialog(app: AppHost): Promise<number[] | null> {
  const { doc, vp } = app
  const selection = new Set(vp.selection)
  const entities = present(app)
  const { form, query } = queryForm(doc, entities, selection)
  const isAccepted = await app.answerHere(modal('Quick Select', form, orCancel('OK')))
  if (!isAccepted) return null
  select(app, quickSelect(entities, selection, query(), doc.blocks))
  return [...vp.selection]
}

/**
 * Takes what is selected as the example; without a selection, what is selected by the next Enter. A command that is
 * being given objects gets all that are like them; any other ends, as its clicks would do something else than select.
 */
export function selectSimilarCommand(app: AppHost): void {
  const { tool } = app
  const isGiven = tool?.choosesObjects && tool.markedAt === null && app.vp.selection.size > 0
  if (!isIdle(app) && !isGiven) app.setTool('select')
  const run = () => select(app, selectSimilar(present(app), app.vp.selection, app.doc.blocks))
  if (app.vp.selection.size) {
    run()
    return
  }
  toastAfter('SELECTSIMILAR: select objects, then press Enter.', 4000)
  app.pendingEnter = () => {
    app.pendingEnter = null
    if (app.vp.selection.size) run()
  }
}

/** All there is here, also hidden or locked; through a window of a sheet only what that shows. */
function present({ vp, doc }: AppHost): readonly Entity[] {
  if (!vp.mspace) {
    return doc.entities.filter((entity) => entity.type !== 'VIEWPORT' || !isPaperViewport(entity))
  }
  const { minx, miny, maxx, maxy } = vp.mspace.frame
  const ids = vp.box({ x: minx, y: miny }, { x: maxx, y: maxy }, true, { skipLocked: false })
  return entitiesLeft(vp.entities, ids)
}

function select(app: AppHost, found: readonly number[]): void {
  tellSelected(app, app.vp.selectWithinReach(found))
}

/** Tells how many are left out: moving the others would tear the drawing apart. */
export function selectAll(app: AppHost): void {
  const { vp } = app
  const all = present(app)
  const withinReach = all.filter((entity) => vp.isSelectable(entity))
  const drawn = withinReach.filter((entity) => vp.index.bboxOf(entity))
  vp.setSelection(drawn.map(({ id }) => id))
  const leftOut = all.length - withinReach.length
  if (leftOut) tellSelected(app, leftOut)
}

function tellSelected(app: AppHost, leftOut: number): void {
  // Whoever counts by selecting would take the number for all there are.
  const left = leftOut ? `, ${leftOut} hidden or on locked layers left out` : ''
  const done = `${app.vp.selection.size} objects selected${left}`
  app.toast(done, 2500)
  app.log(done)
}

/** The controls of a query: each offers what the ones above it leave, and keeps its choice where it can. */
function queryForm(doc: Document, entities: readonly Entity[], selection: ReadonlySet<number>) {
  const list = (onchange: () => void) => el('select', { onchange })
  const applyTo = list(() => fillTypes())
  const type = list(() => fillProperties())
  const property = list(() => fillOperators())
  const operator = list(() => fillValue())
  let value: HTMLInputElement | HTMLSelectElement = el('input')
  const valueRow = labelled('Value', value)
  const note = el('p', { class: 'note', text: COLOR_NOTE })
  const exclude = el('input', { type: 'radio', name: 'how-to-apply' })
  const append = el('input', { type: 'checkbox' })
  const chosen = () => property.value as Property

  function fillTypes(): void {
    const isAll = applyTo.value === 'all'
    const pool = isAll ? entities : entities.filter(({ id }) => selection.has(id))
    fill(type, [['*', 'Multiple'], ...same(typesPresent(pool))])
    fillProperties()
  }
  function fillProperties(): void {
    fill(property, same(propsFor(type.value)))
    fillOperators()
  }
  function fillOperators(): void {
    fill(
      operator,
      operatorsFor(chosen()).map((sign) => [sign, OPS[sign]]),
    )
    fillValue()
  }
  function fillValue(): void {
    const choices = operator.value === '*' ? null : valueChoices(doc, entities, chosen())
    const next = choices ? el('select') : el('input', { type: 'text' })
    if (choices) fill(next as HTMLSelectElement, same(choices))
    value.replaceWith(next)
    value = next
    note.hidden = chosen() !== 'Color'
  }

  fill(applyTo, [
    ['all', 'Entire drawing'],
    ...(selection.size ? [['selection', 'Current selection'] as const] : []),
  ])
  if (selection.size) applyTo.value = 'selection'
  fillTypes()
  const form = el(
    'div',
    { class: 'quick-select' },
    el(
      'div',
      { class: 'form' },
      labelled('Apply to', applyTo),
      labelled('Object type', type),
      labelled('Properties', property),
      labelled('Operator', operator),
      valueRow,
    ),
    note,
    el(
      'fieldset',
      null,
      el('legend', { text: 'How to apply' }),
      el(
        'label',
        null,
        el('input', { type: 'radio', name: 'how-to-apply', checked: true }),
        'Include in new selection set',
      ),
      el('label', null, exclude, 'Exclude from new selection set'),
    ),
    el('label', null, append, 'Append to current selection set'),
  )
  const query = (): QuickSelectQuery => ({
    applyTo: applyTo.value as QuickSelectQuery['applyTo'],
    type: type.value,
    prop: chosen(),
    op: operator.value as Operator,
    value: value.value,
    exclude: exclude.checked,
    append: append.checked,
  })
  return { form, query }
}

type Option = readonly [value: string, label: string]

const same = (values: readonly string[]) => values.map((value): Option => [value, value])

function fill(list: HTMLSelectElement, options: readonly Option[]): void {
  const before = list.value
  list.replaceChildren(...options.map(([value, label]) => el('option', { value, text: label })))
  if (options.some(([value]) => value === before)) list.value = before
}
