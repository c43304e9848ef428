/**
 * The Properties panel: what the selected objects have in common, or what new objects will be drawn with;
 * for a single object also its measures and texts. A change to the drawing is one undo step.
 */
import { builtHere } from '../../src/core/dimension/picture.ts'
import { setText } from '../../src/core/edit/editCommands.ts'
import { shownColor } from '../../src/core/model/colors.ts'
import { parseTransparency, transparencyText } from '../../src/core/model/document.ts'
import { nameKey } from '../../src/core/model/names.ts'
import type {
  Color,
  DimensionEntity,
  Document,
  Entity,
  EntityHead,
} from '../../src/core/model/types.ts'
import { editableText, storedText } from '../../src/core/text/plainText.ts'
import type { AppHost } from '../app/host.ts'
import { el, num } from '../dialogs/kit.ts'
import { ACI_CHOICES, applyProps, LW_CHOICES, sortedLayers } from '../dialogs/properties.ts'
import { viewportFields } from '../layouts/vpScale.ts'
import { dimTextEdit, editEntity } from '../tools/grips.ts'
import { describe, fieldNumber, measuresOf } from './entityFacts.ts'
import { linetypeNames } from './layerProps.ts'
import { type ChoiceLine, type PropertyLine, PropertyLines } from './propertyLines.ts'

type Common = Pick<EntityHead, 'layer' | 'color' | 'linetype' | 'lineweight' | 'alpha'>
type Property = keyof Common

/** Stands for a value in which the objects differ. */
const VARIES = Symbol('varies')

interface PropertiesView {
  title: HTMLElement
  lines: PropertyLines
}

let view: PropertiesView | null = null
/** The vertex shown of the polyline selected last. */
const shownVertex = { id: 0, index: 0 }

export function renderProperties(
  app: AppHost,
  entities: readonly Entity[] = app.vp.selectedEntities(),
): void {
  view ??= buildPanel()
  const [only] = entities.length === 1 ? entities : []
  view.title.textContent = titleOf(entities)
  view.lines.show(app.vp.selection, [
    ...generalLines(app, entities),
    ...(only
      ? [...factLines(only, app.fileDoc), ...geometryFields(app, only), ...textLines(app, only)]
      : []),
  ])
}

function buildPanel(): PropertiesView {
  const title = el('h2')
  const content = el('div', { class: 'content lines' })
  document.getElementById('props')?.append(el('header', null, title), content)
  return { title, lines: new PropertyLines(content) }
}

function titleOf(entities: readonly Entity[]): string {
  if (!entities.length) return 'Defaults for new objects'
  const [first] = entities
  if (entities.length > 1) return `${entities.length} selected`
  return `1 selected — ${first.type === 'INSERT' && first.table ? 'Table' : first.type}`
}

// What all kinds of objects have

/** Equal for equal values. */
function keyOf(value: Color | string | undefined): string {
  const shown = typeof value === 'object' ? shownColor(value) : value
  if (typeof shown !== 'object' || !shown) return String(shown)
  const hex = (part: number) => part.toString(16).padStart(2, '0')
  return `#${hex(shown.r)}${hex(shown.g)}${hex(shown.b)}`
}

function common(entities: readonly Entity[], property: Property): string | typeof VARIES {
  const first = entities[0][property]
  const key = keyOf(first)
  for (const entity of entities) {
    const value = entity[property]
    if (value !== first && keyOf(value) !== key) return VARIES
  }
  return key
}

function generalLines(app: AppHost, entities: readonly Entity[]): PropertyLine[] {
  const { state } = app
  const shared = (property: Property, fallback: string) => {
    if (entities.length) return common(entities, property)
    return state[property] === undefined ? fallback : keyOf(state[property])
  }
  const choice = (
    label: string,
    value: string | typeof VARIES,
    options: ChoiceLine['options'],
    props: (chosen: string) => Partial<Common>,
  ): ChoiceLine => ({
    kind: 'choice',
    label,
    options,
    value: value === VARIES ? null : value,
    set: (chosen) => applyProps(app, props(chosen)),
  })
  const layers = sortedLayers(app.fileDoc).map(({ name }) => [name, name] as const)
  const linetypes = linetypeNames(app).map((name) => [nameKey(name), name] as const)
  const linetype = shared('linetype', 'BYLAYER')
  return [
    choice('Layer', shared('layer', '0'), layers, (layer) => ({ layer })),
    choice('Colour', shared('color', '256'), texts(ACI_CHOICES), (key) => ({ color: Number(key) })),
    choice(
      'Linetype',
      linetype === VARIES ? VARIES : nameKey(linetype),
      [['BYLAYER', 'ByLayer'], ...linetypes],
      (name) => ({ linetype: name }),
    ),
    choice('Lineweight', shared('lineweight', '-1'), texts(LW_CHOICES), (key) => ({
      lineweight: Number(key),
    })),
    transparencyField(entities.length ? common(entities, 'alpha') : keyOf(state.alpha), (alpha) =>
      applyProps(app, { alpha }),
    ),
  ]
}

function texts(choices: readonly (readonly [number, string])[]): [string, string][] {
  return choices.map(([value, text]) => [String(value), text])
}

/** `set` gets undefined for ByLayer. */
function transparencyField(
  shown: string | typeof VARIES,
  set: (alpha: number | undefined) => void,
): PropertyLine {
  const alpha = shown === 'undefined' ? undefined : Number(shown.toString())
  return {
    kind: 'field',
    label: 'Transparency',
    title: 'ByLayer, ByBlock or 0-90 (%)',
    text: shown === VARIES ? '*varies*' : transparencyText(alpha),
    set(text) {
      const parsed = parseTransparency(text)
      if (parsed) set(parsed.alpha)
      return parsed !== null
    },
  }
}

// What one object has

function factLines(entity: Entity, doc: Document): PropertyLine[] {
  return describe(entity, doc).map(([label, text]) => ({ kind: 'fact', label, text }))
}

function geometryFields(app: AppHost, entity: Entity): PropertyLine[] {
  const { session } = app
  const { id } = entity
  const fields = measuresOf(entity, vertexOf(entity), app.fileDoc.header).map(
    ({ label, value, change }): PropertyLine => ({
      kind: 'field',
      label,
      text: fieldNumber(value),
      set(text) {
        const typed = num(text)
        const changed = typed === null ? null : change(typed)
        if (changed) editEntity(session, id, (copy) => Object.assign(copy, changed))
        return changed !== null
      },
    }),
  )
  if (entity.type === 'VIEWPORT') return [...viewportFields(app, entity), ...fields]
  return entity.type === 'LWPOLYLINE'
    ? [vertexStepper(app, entity.vertices.length), ...fields]
    : fields
}

function vertexOf(entity: Entity): number {
  if (entity.type !== 'LWPOLYLINE') return 0
  if (shownVertex.id !== entity.id || shownVertex.index >= entity.vertices.length) {
    Object.assign(shownVertex, { id: entity.id, index: 0 })
  }
  return shownVertex.index
}

function vertexStepper(app: AppHost, count: number): PropertyLine {
  return {
    kind: 'stepper',
    label: 'Vertex',
    text: ` ${shownVertex.index + 1} / ${count} `,
    titles: ['Previous vertex', 'Next vertex'],
    step(by) {
      shownVertex.index = (shownVertex.index + by + count) % count
      app.refreshPanels(true)
    },
  }
}

function textLines(app: AppHost, entity: Entity): PropertyLine[] {
  const { type, id } = entity
  if (type === 'TEXT' || type === 'MTEXT') {
    const set = (text: string) => void setText(app.session, id, { text: storedText(type, text) })
    const text = editableText(type, entity.text)
    return [{ kind: 'field', label: 'Text', rows: 3, isOneLine: type === 'TEXT', text, set }]
  }
  return type === 'DIMENSION' ? dimensionLines(app, entity) : []
}

function dimensionLines(app: AppHost, entity: DimensionEntity): PropertyLine[] {
  const { id, def } = entity
  if (!def) return []
  // Files may lack it, or say -1 for one that was never measured. On a sheet, it may be that of the model.
  const isMeasured = (entity.measurement ?? -1) !== -1
  const measurement = isMeasured ? entity.measurement : builtHere(app.doc, entity)?.measurement
  const isAngle = def.kind === 'angular' || def.kind === 'angular3'
  let text = ''
  if (measurement !== undefined && Number.isFinite(measurement)) {
    text = isAngle ? `${fieldNumber((measurement * 180) / Math.PI)}°` : fieldNumber(measurement)
  }
  return [
    {
      kind: 'field',
      label: 'Text override',
      text: def.text ?? '',
      set: (typed) => void dimTextEdit(app.session, id, typed),
    },
    { kind: 'fact', label: 'Measurement', text },
  ]
}
